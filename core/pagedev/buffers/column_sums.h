// Adds up the bytes that stand below one another in some lines. Reducing a page is mostly this.
#pragma once

#include <cstddef>
#include <cstdint>

namespace rip {

struct LineBlock {
  static constexpr size_t kMostLines = 31;  // their bits still fit into a byte

  const uint8_t* first;
  size_t step, lines;
  size_t bytes;  // of each line, and the number of sums
};

void add_column_values(const LineBlock& block, uint32_t* sums);
// Counts the set bits of each byte, as far as the mask has them.
void add_column_bits(const LineBlock& block, uint8_t mask, uint32_t* sums);

}  // namespace rip
