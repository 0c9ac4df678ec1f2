// Rows of one bit a pixel: setting, clearing and copying stretches of them, a word at a time.
#pragma once

#include <cstdint>

namespace rip {

// How a word of the row takes the bits of `ink` under `mask`.
struct SetBits {
  static void apply(uint32_t& word, uint32_t mask) { word |= mask; }
};
struct ClearBits {
  static void apply(uint32_t& word, uint32_t mask) { word &= ~mask; }
};

// Calls apply(word index, mask) for the words that hold the bits first..last.
template <typename Function>
inline void for_words(int32_t first, int32_t last, Function&& apply) {
  int32_t word = first >> 5, end = last >> 5;
  uint32_t left = ~0u >> (first & 31), right = ~0u << (31 - (last & 31));
  if (word == end) return apply(word, left & right);
  apply(word, left);
  while (++word < end) apply(word, ~0u);
  apply(end, right);
}

template <typename Bits>
inline void change_bits(uint32_t* row, int32_t first, int32_t last) {
  for_words(first, last, [row](int32_t word, uint32_t mask) { Bits::apply(row[word], mask); });
}
// Only where `through` has set bits.
template <typename Bits>
inline void change_bits_through(uint32_t* row, const uint32_t* through, int32_t first,
                                int32_t last) {
  for_words(first, last, [row, through](int32_t word, uint32_t mask) {
    Bits::apply(row[word], mask & through[word]);
  });
}

}  // namespace rip
