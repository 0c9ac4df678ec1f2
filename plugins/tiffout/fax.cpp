// The CCITT codings of bilevel images: Modified Huffman, Group 3 and Group 4.
//
// A row is first turned into the positions where its colour changes; everything else works on
// those, so that long runs cost nothing and the row above need not be kept as pixels.
#include <algorithm>
#include <bit>
#include <cstring>

#include "framework/fax_codes.h"
#include "plugins/tiffout/bit_writer.h"
#include "plugins/tiffout/strip_coder.h"

namespace rip::plugin::tiffout {
namespace {

// Where the colour changes, from white at the left edge. Even entries turn black, odd ones white.
// Enough entries at the row's end follow for a reader to look ahead without asking.
using Changes = std::vector<int32_t>;
constexpr int kLookAhead = 4;

void find_changes(const uint8_t* row, int32_t width, Changes& changes) {
  changes.clear();
  const size_t bytes = (size_t(width) + 7) / 8;
  uint64_t last = 0;  // the pixel before this word, in bit 63
  for (size_t at = 0; at < bytes; at += 8) {
    uint64_t word = 0;
    std::memcpy(&word, row + at, std::min<size_t>(8, bytes - at));
    word = __builtin_bswap64(word);
    uint64_t edges = word ^ (word >> 1 | last);
    last = word << 63;
    while (edges) {
      const int bit = std::countl_zero(edges);
      changes.push_back(int32_t(at * 8) + bit);
      edges ^= 1ull << (63 - bit);
    }
  }
  // The last byte may hold more than the row.
  while (!changes.empty() && changes.back() >= width) changes.pop_back();
  changes.insert(changes.end(), kLookAhead, width);
}

class FaxCoder : public StripCoder {
 public:
  FaxCoder(TiffCompression compression, int32_t width)
      : compression_(compression), width_(width), above_(kLookAhead, width) {}

  void code_row(const uint8_t* row, std::vector<uint8_t>& out) override {
    find_changes(row, width_, changes_);
    switch (compression_) {
      case TiffCompression::huffman:
        code_runs(out);
        bits_.align(out);
        break;
      case TiffCompression::group3:
        put(kEndOfLine, out);
        bits_.put(first_row_, 1, out);
        first_row_ ? code_runs(out) : code_against_above(out);
        break;
      default:
        code_against_above(out);
        break;
    }
    std::swap(changes_, above_);
    first_row_ = false;
  }

  void end_strip(std::vector<uint8_t>& out) override {
    if (compression_ == TiffCompression::group4) {
      put(kEndOfLine, out);
      put(kEndOfLine, out);
    }
    bits_.align(out);
    above_.assign(kLookAhead, width_);  // the first row is coded as if a white one came before
    first_row_ = true;
  }

 private:
  void put(FaxCode code, std::vector<uint8_t>& out) { bits_.put(code.bits, code.length, out); }

  void put_run(bool black, int32_t length, std::vector<uint8_t>& out) {
    const int32_t longest = length > 2560 ? (length - 1) / 2560 : 0;
    for (int32_t i = 0; i < longest; i++) put(kLongMakeUp[12], out);
    const int32_t rest = length - longest * 2560;
    if (rest >= 1792) {
      put(kLongMakeUp[(rest - 1792) / 64], out);
    } else if (rest >= 64) {
      put((black ? kBlackMakeUp : kWhiteMakeUp)[rest / 64 - 1], out);
    }
    put((black ? kBlackRuns : kWhiteRuns)[rest % 64], out);
  }

  void code_runs(std::vector<uint8_t>& out) {
    int32_t from = 0;
    bool black = false;
    for (const int32_t* change = changes_.data(); from < width_; change++, black = !black) {
      put_run(black, *change - from, out);
      from = *change;
    }
  }

  void code_against_above(std::vector<uint8_t>& out) {
    const int32_t* change = changes_.data();  // the next in this row
    const int32_t* above = above_.data();     // and above, one that turns to the same colour
    int32_t at = -1;
    bool black = false;
    while (at < width_) {
      while (*above <= at && *above < width_) above += 2;
      const int32_t distance = change[0] - above[0];
      if (above[1] < change[0]) {
        put(kPassMode, out);
        at = above[1];
      } else if (distance >= -3 && distance <= 3) {
        put(kVerticalMode[distance + 3], out);
        at = *change++;
        black = !black;
        above += above == above_.data() ? 1 : -1;
      } else {
        put(kHorizontalMode, out);
        put_run(black, change[0] - std::max(at, 0), out);
        put_run(!black, change[1] - change[0], out);
        at = change[1];
        change += 2;
      }
    }
  }

  TiffCompression compression_;
  int32_t width_;
  bool first_row_ = true;
  BitWriter bits_;
  Changes changes_, above_;
};

}  // namespace

std::unique_ptr<StripCoder> make_fax_coder(TiffCompression compression, int32_t width) {
  return std::make_unique<FaxCoder>(compression, width);
}

}  // namespace rip::plugin::tiffout
