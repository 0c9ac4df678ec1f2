// The runs of set bits in a row of words, leftmost pixel in bit 31.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

namespace rip {

// Calls run(first, last) for every run of set bits between the pixels `left` and `right`, ends
// included.
template <typename Function>
inline void for_bit_runs(const uint32_t* words, int32_t left, int32_t right, Function&& run) {
  constexpr int32_t kNone = -1;
  int32_t start = kNone;
  for (int32_t x = left & ~31; x <= right; x += 32) {
    uint32_t word = words[x >> 5];
    if (x < left) word &= ~0u >> (left - x);
    if (right - x < 31) word &= ~0u << (31 - (right - x));
    // Whole words of one kind go on with what is under way.
    if (word == 0 && start == kNone) continue;
    if (word == ~0u) {
      if (start == kNone) start = x;
      continue;
    }
    int32_t at = 0;
    if (start != kNone) {
      at = std::countl_one(word);
      run(start, x + at - 1);
      start = kNone;
    }
    while (at < 32) {
      uint32_t rest = word << at;
      if (!rest) break;
      at += std::countl_zero(rest);
      int32_t length = std::countl_one(word << at);
      if (at + length == 32) {
        start = x + at;
        break;
      }
      run(x + at, x + at + length - 1);
      at += length;
    }
  }
  if (start != kNone) run(start, right);
}

}  // namespace rip
