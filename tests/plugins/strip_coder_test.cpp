// The bytes of coded rows where readers would accept others too, so that files stay the same.
#include "plugins/tiffout/strip_coder.h"

#include <gtest/gtest.h>

namespace rip::plugin::tiffout {
namespace {

using Bytes = std::vector<uint8_t>;

Bytes coded(StripCoder& coder, const Bytes& row, bool end_strip = true) {
  Bytes out;
  coder.code_row(row.data(), out);
  if (end_strip) coder.end_strip(out);
  return out;
}

TEST(PackBits, KeepsLonePairsWithinLiterals) {
  const auto pack = [](const Bytes& row) { return coded(*make_packbits_coder(row.size()), row); };
  EXPECT_EQ(pack({1, 2, 2, 3, 4}), (Bytes{4, 1, 2, 2, 3, 4}));
  EXPECT_EQ(pack({1, 2, 2, 3}), (Bytes{0, 1, 0xFF, 2, 0, 3}));
  EXPECT_EQ(pack(Bytes(129, 7)), (Bytes{uint8_t(-63), 7, uint8_t(-64), 7}));
  EXPECT_EQ(pack(Bytes(130, 7)), (Bytes{uint8_t(-127), 7, uint8_t(-1), 7}));
}

// Reads codes up to the end code, as the format has it: the table grows with every code, and a code
// has one bit more as soon as the table holds the last number of the old width.
Bytes unpack_lzw(const Bytes& coded) {
  std::vector<Bytes> table;
  Bytes out, last;
  size_t bit = 0, width = 9;
  for (;;) {
    uint32_t code = 0;
    for (size_t i = 0; i < width; i++, bit++) {
      code = code << 1 | (coded.at(bit / 8) >> (7 - bit % 8) & 1);
    }
    if (code == 257) return bit + 7 < coded.size() * 8 ? Bytes{} : out;
    if (code == 256) {
      table.assign(258, {});
      for (int i = 0; i < 256; i++) table[size_t(i)] = {uint8_t(i)};
      width = 9;
      last.clear();
      continue;
    }
    if (!last.empty()) {
      table.push_back(last);
      table.back().push_back(code < table.size() - 1 ? table[code][0] : last[0]);
    }
    last = table.at(code);
    out.insert(out.end(), last.begin(), last.end());
    if (table.size() == 511 || table.size() == 1023 || table.size() == 2047) width++;
  }
}

TEST(Lzw, StripsOfEveryLengthEndWithTheEndCode) {
  Bytes noise;
  uint32_t random = 1;
  while (noise.size() < 4000)
    noise.push_back(uint8_t((random = random * 1664525 + 1013904223) >> 24));
  // Around the lengths at which codes get wider and the table is full.
  const std::pair<int, int> ranges[] = {
      {1, 10}, {250, 265}, {760, 790}, {1780, 1850}, {3830, 4000}};
  for (const auto& [first, last] : ranges) {
    for (int length = first; length < last; length++) {
      const Bytes row(noise.begin(), noise.begin() + length);
      const auto coder = make_lzw_coder(row.size());
      coded(*coder, row);
      ASSERT_EQ(unpack_lzw(coded(*coder, row)), row) << length << " bytes";
    }
  }
}

TEST(Fax, Codes) {
  // White 2560 and 1: a long make-up code, then the run of one.
  EXPECT_EQ(coded(*make_fax_coder(TiffCompression::huffman, 2561), Bytes(321)),
            (Bytes{0b00000001, 0b11110001, 0b11000000}));
  // An empty white run before black.
  EXPECT_EQ(coded(*make_fax_coder(TiffCompression::huffman, 2), {0xC0}),
            (Bytes{0b00110101, 0b11000000}));
  // Two equal rows: each change of the second is one bit; then the end of the block.
  const auto group4 = make_fax_coder(TiffCompression::group4, 8);
  coded(*group4, {0x0F}, false);
  EXPECT_EQ(coded(*group4, {0x0F}), (Bytes{0b11110000, 0b00000001, 0b00000000, 0b00010000}));
  // Each strip's first row stands for itself.
  const auto group3 = make_fax_coder(TiffCompression::group3, 2);
  const Bytes first = coded(*group3, {0x00});
  EXPECT_EQ(first, (Bytes{0b00000000, 0b00011011, 0b10000000}));
  EXPECT_EQ(coded(*group3, {0x00}), first);
}

}  // namespace
}  // namespace rip::plugin::tiffout
