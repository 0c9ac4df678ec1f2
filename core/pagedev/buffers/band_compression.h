// How bands are stored in page buffers. Each line is first XORed with the one above it, which turns
// what repeats into zeros; the rest is coded by one of two coders.
//
// The first byte of a coded band is the mode of its coder. What is coded has an even length.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace rip {

constexpr int kCompressWords = 0;  // repeats and literals of 16 bits
constexpr int kCompressBytes = 7;  // runs of 0 and 255, and bytes among zeros

// The mode in force for every page buffer.
void set_compress_mode(int mode);

// Answers how much of the destination was filled, or nothing when the band does not fit: it is then
// to be stored as it is. `row_bytes` is the length of a line, a multiple of 4.
std::optional<size_t> compress1PageBuffer(std::span<const uint8_t> band, size_t row_bytes,
                                          std::span<uint8_t> destination);

// How a page buffer compresses its bands, for those who do that for it on threads of their own.
struct BandCoding {
  int mode = kCompressBytes;
  size_t row_bytes = 0;
  double ratio = 0;  // the share of its size that a band may keep; 0: none is compressed

  // The room that a band of this size gets.
  size_t capacity(size_t band_bytes) const {
    return static_cast<size_t>(static_cast<double>(band_bytes) * ratio) & ~size_t{3};
  }
  std::optional<size_t> compress(std::span<const uint8_t> band,
                                 std::span<uint8_t> destination) const;
  bool operator==(const BandCoding&) const = default;
};
// Nothing when the mode in force is none that works: compress1PageBuffer has to say so.
std::optional<BandCoding> band_coding(size_t row_bytes, double ratio);

// A band as it is stored.
struct CodedBand {
  std::span<const uint8_t> bytes;
  bool compressed;
};

// False, after an alert, when the data is not exactly a band of that size.
[[nodiscard]] bool decompress1PageBuffer(std::span<const uint8_t> coded, size_t row_bytes,
                                         std::span<uint8_t> band);
// The same without an alert, for any thread.
[[nodiscard]] bool decompress_quietly(std::span<const uint8_t> coded, size_t row_bytes,
                                      std::span<uint8_t> band);

}  // namespace rip
