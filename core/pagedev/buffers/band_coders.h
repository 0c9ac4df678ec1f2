// The coders of bands.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>

namespace rip {

// A band as it is coded, each line XORed with the one above it. Nothing is stored: the lines above
// are still in the cache when they are needed, and the band stays as it is.
class DifferencedBand {
 public:
  DifferencedBand(std::span<const uint8_t> band, size_t row_bytes)
      : band_(band), row_bytes_(std::min(row_bytes, band.size())) {}

  size_t size() const { return band_.size(); }

  uint8_t operator[](size_t at) const {
    return at < row_bytes_ ? band_[at] : uint8_t(band_[at] ^ band_[at - row_bytes_]);
  }

  // A piece of fixed size, so that the compiler can make vector code of it.
  template <size_t kCount>
  void copy(size_t at, uint8_t* to) const {
    const uint8_t* data = band_.data() + at;
    if (at >= row_bytes_) {
      const uint8_t* above = data - row_bytes_;
#pragma GCC unroll 4
      for (size_t i = 0; i < kCount; ++i) to[i] = data[i] ^ above[i];
    } else {
      for (size_t i = 0; i < kCount; ++i) to[i] = (*this)[at + i];
    }
  }

 private:
  std::span<const uint8_t> band_;
  size_t row_bytes_;
};

// Each fills the destination behind the mode byte. The encoders answer the whole length, or nothing
// when the destination is too small; the decoders answer false when the data is no band of that
// size.
std::optional<size_t> encode_band_words(const DifferencedBand& band, std::span<uint8_t> out);
bool decode_band_words(std::span<const uint8_t> coded, std::span<uint8_t> band);
std::optional<size_t> encode_band_bytes(const DifferencedBand& band, std::span<uint8_t> out);
bool decode_band_bytes(std::span<const uint8_t> coded, std::span<uint8_t> band);

}  // namespace rip
