// Rows of mask bits from rows of samples.
#include "core/images/mask_bits.h"

#include <algorithm>

#include "core/interp/access.h"
#include "core/interp/errors.h"

namespace rip {

namespace {

// Asks next_bit() once for each pixel.
template <typename Function>
void collect_bits(int32_t pixels, uint8_t* mask, Function&& next_bit) {
  // next_bit() has to be called once for each pixel and in order, as the callers' functions move
  // their pointers on. Bits behind the last pixel stay 0: 10 pixels make two bytes, the second
  // with only its two highest bits in use.
  for (; pixels > 0; pixels -= 8) {
    unsigned byte = 0;
    for (int i = 0; i < std::min(pixels, 8); ++i) byte |= unsigned{next_bit()} << (7 - i);
    *mask++ = static_cast<uint8_t>(byte);
  }
}

}  // namespace

bool mask_color_create(int32_t components, const ps_object& value, mask_color& key) {
  if (value.is_array() && !readable(value)) return raise_error(PsError::invalidaccess);
  const ps_object* values = value.is_array() ? value.array : &value;
  int32_t count = value.is_array() ? value.length : 1;
  // One value for each component stands for a single colour, two for a range. A lone integer
  // counts as one value, so it fits only one component.
  if (count != components && count != 2 * components) return raise_error(PsError::rangecheck);
  if (!std::all_of(values, values + count, [](auto& one) { return one.is(PsType::integer); })) {
    return raise_error(PsError::typecheck);
  }
  key = {components, pool_array<mask_color::Range>(mm_pool_temp, size_t(components))};
  if (!key.ranges) return false;
  int32_t each = count / components;
  for (size_t i = 0; i < size_t(components); ++i, values += each) {
    // With one value each, low and high are the same. For three components, 10 20 30 40 50 60
    // gives 10 to 20, 30 to 40 and 50 to 60.
    key.ranges[i] = {values[0].integer, values[each - 1].integer};
  }
  return true;
}

bool mask_color_copy(const mask_color& from, mask_color& to) {
  const auto count = size_t(from.components);
  to = {from.components, pool_array<mask_color::Range>(mm_pool_temp, count)};
  if (to.ranges) std::copy_n(from.ranges.get(), count, to.ranges.get());
  return to.ranges != nullptr;
}

void mask_color_row(const mask_color& key, const uint16_t* samples, int32_t pixels, uint8_t* mask) {
  collect_bits(pixels, mask, [&] {
    bool matches = true;
    // Goes on after a mismatch, because `samples` has to reach the next pixel. Both bounds belong
    // to the range.
    for (size_t i = 0; i < size_t(key.components); ++i, ++samples) {
      matches &= *samples >= key.ranges[i].low && *samples <= key.ranges[i].high;
    }
    return matches;
  });
}

void split_interleaved_mask(uint16_t* samples, int32_t pixels, int32_t components, int bits,
                            uint8_t* mask) {
  // Some write 1 for all bits.
  unsigned highest = 0;
  for (int32_t i = 0; i < pixels; ++i)
    highest = std::max(highest, unsigned{samples[size_t(i) * size_t(components + 1)]});
  // With 8 bits the limit is 128, but 1 if no mask sample of the row is above 1. Each row is
  // judged on its own.
  const unsigned least = highest > 1 ? 1u << (bits - 1) : 1;
  const uint16_t* from = samples;
  collect_bits(pixels, mask, [&] {
    bool set = *from++ >= least;
    // Reading stays ahead of writing, so nothing unread is overwritten: with three components, the
    // second pixel is read from 5 to 7 and written to 3 to 5.
    for (int32_t i = 0; i < components; ++i) *samples++ = *from++;
    return set;
  });
}

}  // namespace rip
