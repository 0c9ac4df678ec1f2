// Bytes swapped, or tones turned back.
#include "plugins/tiffout/row_form.h"

#include <algorithm>
#include <cstring>
#include <functional>

namespace rip::plugin::tiffout {
namespace {

// Four words at a time, which the compiler does not think of.
void swap_bytes(const uint32_t* words, size_t count, uint32_t* to) {
  using Halves = uint16_t __attribute__((vector_size(16)));
  for (Halves halves; count >= 4; count -= 4, words += 4, to += 4) {
    std::memcpy(&halves, words, sizeof halves);
    halves = halves << 8 | halves >> 8;
    halves = __builtin_shufflevector(halves, halves, 1, 0, 3, 2, 5, 4, 7, 6);
    std::memcpy(to, &halves, sizeof halves);
  }
  while (count-- > 0) *to++ = __builtin_bswap32(*words++);
}

}  // namespace

const uint8_t* RowConverter::convert(const uint8_t* row) {
  if (form_ == RowForm::as_in_file) return row;
  converted_.resize(words());
  const auto* from = reinterpret_cast<const uint32_t*>(row);
  if (form_ == RowForm::words) {
    swap_bytes(from, words(), converted_.data());
  } else {
    std::transform(from, from + words(), converted_.begin(), std::bit_not());
  }
  return reinterpret_cast<const uint8_t*>(converted_.data());
}

}  // namespace rip::plugin::tiffout
