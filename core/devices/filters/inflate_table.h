// Deflate's Huffman codes as tables that a run of bits looks its symbol up in.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace rip {

struct InflateEntry {
  enum Kind : uint8_t { kInvalid, kLiteral, kBase, kEnd, kLink };

  uint16_t value;  // the literal, the base of a length or distance, or where a second table starts
  Kind kind;
  uint8_t bits : 4;   // of the code; with kLink, how many the second table is looked up with
  uint8_t extra : 4;  // bits that follow and are added to the base
};
static_assert(sizeof(InflateEntry) == 4);

// Codes longer than `root` bits go on in a second table. Bits come lowest first.
template <int root, int symbols, int longest = 15>
struct InflateTable {
  static constexpr int kRoot = root;
  static constexpr int kLongest = longest;
  std::array<InflateEntry, (1 << root) + symbols*(1 << (kLongest - root))> entries;
};

using LengthTable = InflateTable<10, 288>;
using DistanceTable = InflateTable<8, 32>;
using CodeLengthTable = InflateTable<7, 19, 7>;  // small: filters below may stand on the same stack

// False when the lengths ask for more codes than there are.
[[nodiscard]] bool build_length_table(std::span<const uint8_t> lengths, LengthTable& table);
[[nodiscard]] bool build_distance_table(std::span<const uint8_t> lengths, DistanceTable& table);
[[nodiscard]] bool build_code_length_table(std::span<const uint8_t> lengths,
                                           CodeLengthTable& table);

}  // namespace rip
