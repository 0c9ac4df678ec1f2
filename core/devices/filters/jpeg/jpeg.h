// What the JPEG decoder and encoder share: markers, the order of coefficients, Huffman codes.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace rip {

namespace jpeg {

enum Marker : uint8_t {
  kSof0 = 0xC0,  // baseline
  kSof1 = 0xC1,  // extended sequential
  kSof2 = 0xC2,  // progressive
  kDht = 0xC4,
  kRst0 = 0xD0,
  kRst7 = 0xD7,
  kSoi = 0xD8,
  kEoi = 0xD9,
  kSos = 0xDA,
  kDqt = 0xDB,
  kDnl = 0xDC,
  kDri = 0xDD,
  kApp0 = 0xE0,
  kApp13 = 0xED,
  kApp14 = 0xEE,
  kApp15 = 0xEF,
  kCom = 0xFE,
};

// Where in a block, row by row, the coefficients of a stream go.
constexpr uint8_t kZigzag[64] = {0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,
                                 12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6,  7,  14, 21, 28,
                                 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51,
                                 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

struct Component {
  uint8_t id = 0;
  int h = 1, v = 1;               // sampling factors
  int quant = 0, dc = 0, ac = 0;  // tables
  int prediction = 0;             // the DC value of the last block
};

// A Huffman code as a stream describes it.
struct HuffmanSpec {
  std::array<uint8_t, 16> counts{};  // of the codes of 1 to 16 bits
  std::array<uint8_t, 256> symbols{};
  int size = 0;  // of symbols

  // False when there are more codes of a length than bits for them.
  bool valid() const;
};

class HuffmanDecoder {
 public:
  static constexpr int kLookBits = 9;

  void build(const HuffmanSpec& spec);
  bool defined() const { return defined_; }

  // The code at the top of 16 bits; its length is 0 when there is none.
  struct Code {
    uint8_t length;
    uint8_t symbol;
  };
  Code find(uint32_t bits) const {
    Code code = look_[bits >> (16 - kLookBits)];
    return code.length ? code : find_long(bits);
  }

 private:
  Code find_long(uint32_t bits) const;

  bool defined_ = false;
  std::array<Code, 1 << kLookBits> look_;
  // For each longer length: the first code beyond it, at the top of 16 bits, and where its symbols
  // begin.
  std::array<uint32_t, 17> limit_;
  std::array<int32_t, 17> offset_;
  std::array<uint8_t, 256> symbols_;
};

struct HuffmanEncoder {
  std::array<uint16_t, 256> codes{};
  std::array<uint8_t, 256> lengths{};  // 0: no code

  void build(const HuffmanSpec& spec);
};

// Sums up a block from the coefficients that are there.
class InverseDct {
 public:
  void start(uint32_t dc);  // dequantised; all arithmetic wraps
  void add(int zigzag, uint32_t value);
  void output(uint8_t* samples, size_t stride) const;  // clamped, 128 being the middle

 private:
  std::array<uint32_t, 64> sums_;
};

}  // namespace jpeg

}  // namespace rip
