// The CCITT codings of bilevel images: Modified Huffman, Group 3 and Group 4.
//
// A row is first turned into the positions where its colour changes; everything else works on
// those, so that long runs cost nothing and the row above need not be kept as pixels.
#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "framework/fax_codes.h"
#include "plugins/tiffout/bit_writer.h"
#include "plugins/tiffout/strip_coder.h"

namespace rip::plugin::tiffout {
namespace {

// Where the colour changes, from white at the left edge. Even entries turn black, odd ones white.
// Enough entries at the row's end follow for a reader to look ahead without asking.
class Changes {
 public:
  explicit Changes(int32_t width)
      : width_(width),
        room_(std::make_unique_for_overwrite<int32_t[]>(size_t(width) + kLookAhead)) {
    std::fill_n(end(), kLookAhead, width);
  }

  const int32_t* data() const { return end() - count_; }
  size_t size() const { return count_; }
  void clear() { count_ = 0; }

  // From right to left, since the lowest bit of a word is the quickest to find.
  void find(const uint8_t* row) {
    int32_t* change = end();
    int32_t x = (width_ - 1) & ~63;
    uint64_t word = 0, within = ~uint64_t{0} << (x + 64 - width_);
    std::memcpy(&word, row + x / 8, size_t(width_ - x + 7) / 8);
    for (; x >= 0; x -= 64, within = ~uint64_t{0}) {
      const uint64_t pixels = __builtin_bswap64(word);
      word = 0;
      if (x > 0) std::memcpy(&word, row + x / 8 - 8, 8);
      const uint64_t before = pixels >> 1 | __builtin_bswap64(word) << 63;
      for (uint64_t edges = (pixels ^ before) & within; edges; edges &= edges - 1) {
        *--change = x + 63 - std::countr_zero(edges);
      }
    }
    count_ = size_t(end() - change);
  }

 private:
  static constexpr int kLookAhead = 8;

  int32_t* end() const { return room_.get() + width_; }

  int32_t width_;
  std::unique_ptr<int32_t[]> room_;
  size_t count_ = 0;
};

void put(FaxCode code, Bits& bits) {
  bits.put(code.bits, code.length);
}

void put_run(bool black, int32_t length, Bits& bits) {
  const FaxCode* make_up = black ? kBlackMakeUp : kWhiteMakeUp;
  const FaxCode* runs = black ? kBlackRuns : kWhiteRuns;
  for (; length > 2560; length -= 2560) put(kLongMakeUp[12], bits);
  if (length >= 1792) {
    put(kLongMakeUp[(length - 1792) / 64], bits);
  } else if (length >= 64) {
    put(make_up[length / 64 - 1], bits);
  }
  put(runs[length % 64], bits);
}

void code_runs(const int32_t* change, int32_t width, Bits& bits) {
  bool black = false;
  for (int32_t from = 0; from < width; from = *change++, black = !black) {
    put_run(black, *change - from, bits);
  }
}

struct CodePair {
  uint16_t bits;
  uint8_t length;
};

// Two codes of the vertical mode, by their places in its table: the first and 8 times the second.
constexpr auto kVerticalPairs = [] {
  std::array<CodePair, 64> pairs = {};
  for (size_t first = 0; first < 7; ++first) {
    for (size_t second = 0; second < 7; ++second) {
      const FaxCode a = kVerticalMode[first], b = kVerticalMode[second];
      pairs[first + 8 * second] = {uint16_t(a.bits << b.length | b.bits),
                                   uint8_t(a.length + b.length)};
    }
  }
  return pairs;
}();

// In a screen nearly every change lies close to its own in the row above. This codes four at once
// if each does, and lies between the neighbours of that one, so that no other mode comes first.
bool put_four_vertical(const int32_t* change, const int32_t* above, Bits& bits) {
  using Four = int32_t __attribute__((vector_size(16)));
  using Two = uint64_t __attribute__((vector_size(16)));
  const auto four = [](const int32_t* from) {
    Four loaded;
    std::memcpy(&loaded, from, sizeof loaded);
    return loaded;
  };
  const Four changes = four(change), places = changes - four(above) + 3;
  const auto unfit =
      Two((places < 0) | (places > 6) | (changes < four(above - 1)) | (changes >= four(above + 1)));
  if (unfit[0] | unfit[1]) return false;
  const Two pairs = (Two(places) | Two(places) >> 29) & 63;
  const CodePair a = kVerticalPairs[pairs[0]], b = kVerticalPairs[pairs[1]];
  bits.put(uint32_t{a.bits} << b.length | b.bits, a.length + b.length);
  return true;
}

// `change` is the next in this row, and `above` one of the row before that turns to the same
// colour.
void code_against_above(const int32_t* change, const int32_t* above, int32_t width, Bits& bits) {
  const int32_t* const first_above = above;
  int32_t at = -1;
  bool black = false;
  while (at < width) {
    while (*above <= at) above += 2;
    while (above != first_above && put_four_vertical(change, above, bits)) {
      at = change[3];
      change += 4;
      above += 4;
    }
    const int32_t distance = change[0] - above[0];
    if (above[1] < change[0]) {
      put(kPassMode, bits);
      at = above[1];
      above += 2;
    } else if (distance >= -3 && distance <= 3) {
      put(kVerticalMode[distance + 3], bits);
      at = *change++;
      black = !black;
      // Nearly always the next one; it is told without a loop, whose end would be guessed wrong.
      above += above != first_above && above[-1] > at ? -1 : 1;
    } else {
      put(kHorizontalMode, bits);
      put_run(black, change[0] - std::max(at, 0), bits);
      put_run(!black, change[1] - change[0], bits);
      at = change[1];
      change += 2;
    }
  }
}

class FaxCoder : public StripCoder {
 public:
  FaxCoder(TiffCompression compression, int32_t width)
      : compression_(compression), width_(width), changes_(width), above_(width) {}

  // Flat, so that the bits lie in registers: any byte that is stored might be one of them.
  [[gnu::flatten]] void code_row(const uint8_t* row, std::vector<uint8_t>& out) override {
    changes_.find(row);
    // No change takes more than four bytes, but for those of very long runs.
    const size_t most = 4 * (changes_.size() + above_.size() + 4) + size_t(width_) / 1024;
    writer_.write(most, out, [&](Bits& bits) {
      const bool group3 = compression_ == TiffCompression::group3;
      if (group3) {
        put(kEndOfLine, bits);
        bits.put(first_row_, 1);
      }
      if (compression_ == TiffCompression::huffman || (group3 && first_row_)) {
        code_runs(changes_.data(), width_, bits);
      } else {
        code_against_above(changes_.data(), above_.data(), width_, bits);
      }
      if (compression_ == TiffCompression::huffman) bits.align();
    });
    std::swap(changes_, above_);
    first_row_ = false;
  }

  int end_strip(std::vector<uint8_t>& out) override {
    if (compression_ == TiffCompression::group4) {
      writer_.write(4, out, [](Bits& bits) {
        put(kEndOfLine, bits);
        put(kEndOfLine, bits);
      });
    }
    return break_off(out);
  }

  void resume(const uint8_t* above) override {
    above_.find(above);
    first_row_ = false;
  }
  int break_off(std::vector<uint8_t>& out) override {
    above_.clear();  // the first row is coded as if a white one came before
    first_row_ = true;
    return writer_.align(out);
  }

 private:
  TiffCompression compression_;
  int32_t width_;
  bool first_row_ = true;
  BitWriter writer_;
  Changes changes_, above_;
};

}  // namespace

std::unique_ptr<StripCoder> make_fax_coder(TiffCompression compression, int32_t width) {
  return std::make_unique<FaxCoder>(compression, width);
}

}  // namespace rip::plugin::tiffout
