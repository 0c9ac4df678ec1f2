// Compression modes and the differencing of lines.
#include "core/pagedev/buffers/band_compression.h"

#include <string>

#include "core/host_services.h"
#include "core/pagedev/buffers/band_coders.h"

namespace rip {

namespace {

// Only coding goes by this mode. Decoding takes the mode from the first byte of the data, so bands
// that were coded before a change can still be read.
int compress_mode = kCompressBytes;

void alert(const std::string& text) {
  if (host_services.alert) host_services.alert(text);
}

// In pieces of fixed size, which the compiler makes vector code of.
void add_line(uint8_t* line, const uint8_t* above, size_t count) {
  constexpr size_t kPiece = 64;
  for (; count >= kPiece; count -= kPiece, line += kPiece, above += kPiece) {
    uint8_t sum[kPiece];
    for (size_t i = 0; i < kPiece; ++i) sum[i] = line[i] ^ above[i];
    std::copy_n(sum, kPiece, line);
  }
  for (size_t i = 0; i < count; ++i) line[i] ^= above[i];
}

// Goes from the top down, as each line needs the one above already restored; the first is stored
// as it is. A column coded as 5, 3, 0 becomes 5, 5^3 = 6, 6^0 = 6. `row_bytes` must not be 0, or
// the loop would never advance.
void restore_lines(std::span<uint8_t> band, size_t row_bytes) {
  for (size_t line = row_bytes; line < band.size(); line += row_bytes) {
    add_line(&band[line], &band[line - row_bytes], std::min(row_bytes, band.size() - line));
  }
}

}  // namespace

void set_compress_mode(int mode) {
  compress_mode = mode;
}

std::optional<size_t> compress1PageBuffer(std::span<const uint8_t> band, size_t row_bytes,
                                          std::span<uint8_t> destination) {
  // These modes stay in force and alert at each call, while another unknown one is replaced below
  // and so alerts once.
  if (compress_mode >= 2 && compress_mode <= 6) {
    alert("warning: old compress function called now null\n");
    return std::nullopt;
  }
  if (compress_mode != kCompressWords && compress_mode != kCompressBytes) {
    alert("compress1PageBuffer() - Bad compression mode " + std::to_string(compress_mode));
    compress_mode = kCompressWords;
  }
  // The ratio is not read by compress(), so the 1 has no effect here.
  return BandCoding{compress_mode, row_bytes, 1}.compress(band, destination);
}

std::optional<size_t> BandCoding::compress(std::span<const uint8_t> band,
                                           std::span<uint8_t> destination) const {
  // The mode byte needs room, and with lines of 0 bytes each byte would be XORed with itself,
  // which leaves nothing of the band.
  if (destination.empty() || row_bytes == 0) return std::nullopt;
  DifferencedBand differences(band, row_bytes);
  destination[0] = static_cast<uint8_t>(mode);
  return mode == kCompressWords ? encode_band_words(differences, destination)
                                : encode_band_bytes(differences, destination);
}

std::optional<BandCoding> band_coding(size_t row_bytes, double ratio) {
  if (compress_mode != kCompressWords && compress_mode != kCompressBytes) return std::nullopt;
  return BandCoding{compress_mode, row_bytes, ratio};
}

bool decompress1PageBuffer(std::span<const uint8_t> coded, size_t row_bytes,
                           std::span<uint8_t> band) {
  // Empty data has no mode byte to read. It passes as mode 7, whose decoder refuses anything
  // shorter than 2 bytes, and so ends in the alert below.
  int mode = coded.empty() ? kCompressBytes : coded[0];
  if (mode >= 2 && mode <= 6) {
    alert("warning: old de-compress function called now null\n");
    return false;
  }
  if (mode != kCompressWords && mode != kCompressBytes) {
    alert("decompress1PageBuffer() - Bad compression mode " + std::to_string(mode));
    return false;
  }
  if (decompress_quietly(coded, row_bytes, band)) return true;
  alert("Error during decompression. Pagebuffer may be corrupt or an incompatible version");
  return false;
}

bool decompress_quietly(std::span<const uint8_t> coded, size_t row_bytes, std::span<uint8_t> band) {
  const int mode = coded.empty() ? kCompressBytes : coded[0];
  // The decoders write into the band as they go. After a failure it may hold a part of the data,
  // with its lines still differenced.
  const bool whole = row_bytes > 0 && (mode == kCompressWords ? decode_band_words(coded, band)
                                                              : mode == kCompressBytes &&
                                                                    decode_band_bytes(coded, band));
  if (whole) restore_lines(band, row_bytes);
  return whole;
}

}  // namespace rip
