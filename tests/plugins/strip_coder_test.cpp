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
