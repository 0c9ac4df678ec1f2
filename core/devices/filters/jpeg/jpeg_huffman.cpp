// The Huffman codes of JPEG streams.
#include <algorithm>

#include "core/devices/filters/jpeg/jpeg.h"

namespace rip::jpeg {

// Checks a canonical Huffman code given as counts per length, and turns it into lookup tables for
// decoding and a code per symbol for encoding. Neither build() checks its spec, so it must already
// have passed valid(), which refuses more codes than a length has room for.
bool HuffmanSpec::valid() const {
  int code = 0;
  int total = 0;
  for (int length = 1; length <= 16; ++length) {
    code = (code << 1) + counts[length - 1];
    total += counts[length - 1];
    if (code > 1 << length) return false;
  }
  return total == size && total <= 256;
}

void HuffmanDecoder::build(const HuffmanSpec& spec) {
  defined_ = true;
  look_.fill({0, 0});
  symbols_ = spec.symbols;
  uint32_t code = 0;  // at the top of 16 bits
  int index = 0;
  for (int length = 1; length <= 16; ++length) {
    const uint32_t step = 1u << (16 - length);
    // Makes offset plus code the symbol's index: with counts 0, 1, 5, length 3 starts at code 2
    // and index 1, so its offset is -1.
    offset_[length] = index - static_cast<int32_t>(code / step);
    for (int i = 0; i < spec.counts[length - 1]; ++i, ++index, code += step) {
      if (length > kLookBits) continue;
      std::fill_n(look_.begin() + (code >> (16 - kLookBits)), 1u << (kLookBits - length),
                  Code{static_cast<uint8_t>(length), spec.symbols[index]});
    }
    limit_[length] = code;
  }
}

HuffmanDecoder::Code HuffmanDecoder::find_long(uint32_t bits) const {
  for (int length = kLookBits + 1; length <= 16; ++length) {
    // The limit lies one past the last code of this length, so shorter lengths must be tried
    // first.
    if (bits >= limit_[length]) continue;
    int32_t index = offset_[length] + static_cast<int32_t>(bits >> (16 - length));
    if (index < 0) break;
    return {static_cast<uint8_t>(length), symbols_[static_cast<size_t>(index) & 0xff]};
  }
  return {0, 0};
}

void HuffmanEncoder::build(const HuffmanSpec& spec) {
  uint32_t code = 0;
  int index = 0;
  for (int length = 1; length <= 16; ++length, code <<= 1) {
    for (int i = 0; i < spec.counts[length - 1]; ++i, ++index, ++code) {
      uint8_t symbol = spec.symbols[index];
      codes[symbol] = static_cast<uint16_t>(code);
      lengths[symbol] = static_cast<uint8_t>(length);
    }
  }
}

}  // namespace rip::jpeg
