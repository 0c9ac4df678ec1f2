// PCL's methods of compressing a row.
#pragma once

#include <cstddef>
#include <cstdint>

namespace rip::plugin::jetprint {

enum class Compression {
  none = 0,
  run_length = 1,
  packbits = 2,
  delta_row = 3,
  replacement_delta_row = 9,
};

// Rows are read in words: behind each stand so many zeros.
constexpr size_t kRowSlack = 64;

constexpr size_t longest_encoded_row(size_t size) {
  return 2 * size + kRowSlack;
}

// Answers the length of what it has written. Only the delta methods look at the seed, which is the
// row before.
size_t encode_row(Compression method, const uint8_t* row, const uint8_t* seed, size_t size,
                  uint8_t* out);

}  // namespace rip::plugin::jetprint
