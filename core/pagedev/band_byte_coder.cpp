// Mode 7: runs of the bytes 0 and 255, and between them literals, of which those with many zeros
// leave the zeros out.
//
//   00-25  c + 3 zeros, then a byte        26-4B  c - 35 zeros, then 2 bytes
//   4C-71  c - 73 zeros, then 3 bytes      72-97  c - 111 times 255, then a byte
//   98-C8  c - 151 bytes in groups of 8: a mask of those that are not zero, and these
//   C9-F9  c - 200 bytes
//   FB, FC zeros, FD, FE 255s; their count follows in one or two bytes
//   FF     the end, and A3 after it where the length would be odd
#include <bit>

#include "core/pagedev/band_coders.h"

namespace rip {

namespace {

constexpr uint8_t kEnd = 0xFF, kPadding = 0xA3;
constexpr size_t kLongestRun = 0xFFFF, kLongestShortRun = 40;
constexpr size_t kLongestLiteral = 47;
constexpr size_t kLongestCode = 1 + kLongestLiteral + (kLongestLiteral + 7) / 8;

static_assert(std::endian::native == std::endian::little,
              "masks of bytes and counts are taken from words");

// Bit k tells whether byte k of the eight is zero.
uint64_t zero_bytes(uint64_t word) {
  constexpr uint64_t kLow = 0x7F7F7F7F7F7F7F7F;
  uint64_t high_bits = ~(((word & kLow) + kLow) | word | kLow);
  return (high_bits >> 7) * 0x0102040810204080 >> 56;
}

// The next 64 bytes of a band.
struct Window {
  uint8_t bytes[64];
  uint64_t zeros;       // bit k: byte k is 0
  uint64_t run_starts;  // bit k: byte k and the two after it are all 0 or all 255

  Window(const DifferencedBand& band, size_t at) {
    size_t count = std::min(sizeof bytes, band.size() - at);
    if (count == sizeof bytes) {
      band.copy<sizeof bytes>(at, bytes);
    } else {
      for (size_t i = 0; i < sizeof bytes; ++i) bytes[i] = i < count ? band[at + i] : 0;
    }
    zeros = 0;
    uint64_t full = 0;
    for (size_t i = 0; i < 8; ++i) {
      uint64_t word;
      std::memcpy(&word, bytes + 8 * i, 8);
      zeros |= zero_bytes(word) << 8 * i;
      full |= zero_bytes(~word) << 8 * i;
    }
    if (count < sizeof bytes) zeros &= (uint64_t{1} << count) - 1;
    run_starts = (zeros & zeros >> 1 & zeros >> 2) | (full & full >> 1 & full >> 2);
  }
};

// Where the run that goes on at `at` ends.
size_t run_end(const DifferencedBand& band, size_t at, size_t limit, uint8_t value) {
  constexpr size_t kStep = 64;
  uint8_t bytes[kStep];
  for (; at + kStep <= limit; at += kStep) {
    band.copy<kStep>(at, bytes);
    uint8_t others = 0;
    for (uint8_t byte : bytes) others |= byte ^ value;
    if (others) break;
  }
  while (at < limit && band[at] == value) ++at;
  return at;
}

class Encoder {
 public:
  Encoder(const DifferencedBand& band, std::span<uint8_t> out) : band_(band), out_(out) {}

  std::optional<size_t> encode() {
    size_t at = 0;
    while (band_.size() - at > 2) {
      if (!room_for(kLongestCode)) return std::nullopt;
      Window window(band_, at);
      // The last byte is kept for the end, which needs no mask of zeros.
      size_t longest = std::min(kLongestLiteral, band_.size() - at - 1);
      auto first_run = static_cast<size_t>(std::countr_zero(window.run_starts));
      size_t literal = std::min(longest, first_run);
      if (literal) put_literal(window, literal);
      at += literal;
      if (first_run > longest) continue;
      if (!room_for(kLongestCode)) return std::nullopt;
      at = put_run(at, window.bytes[literal]);
    }
    return put_end(at);
  }

 private:
  // Beside what comes at the end.
  bool room_for(size_t count) const { return out_.size() - length_ >= count + 6; }
  void put(uint8_t byte) { out_[length_++] = byte; }

  void put_literal(const Window& window, size_t count) {
    uint64_t zeros = window.zeros & ((uint64_t{1} << count) - 1);
    if (size_t(std::popcount(zeros)) <= (count + 7) / 8) {
      put(static_cast<uint8_t>(0xC8 + count));
      std::memcpy(&out_[length_], window.bytes, count);
      length_ += count;
      return;
    }
    put(static_cast<uint8_t>(0x97 + count));
    for (size_t group = 0; group < count; group += 8) {
      size_t bytes = std::min<size_t>(8, count - group);
      auto present = static_cast<uint8_t>(~zeros >> group & ((1u << bytes) - 1));
      put(present);
      for (uint32_t left = present; left; left &= left - 1) {
        put(window.bytes[group + size_t(std::countr_zero(left))]);
      }
    }
  }

  size_t put_run(size_t start, uint8_t value) {
    size_t end = run_end(band_, start + 3, std::min(band_.size(), start + kLongestRun), value);
    size_t run = end - start, left = band_.size() - end;
    if (run > kLongestShortRun || left < 4) {
      put(static_cast<uint8_t>((value ? 0xFD : 0xFB) + (run > 0xFF)));
      put(static_cast<uint8_t>(run));
      if (run > 0xFF) put(static_cast<uint8_t>(run >> 8));
      return end;
    }
    // Up to three of the bytes behind the run fit into its code.
    size_t taken = value ? 1 : band_[end + 2] ? 3 : band_[end + 1] ? 2 : 1;
    static constexpr uint8_t kFirstCode[] = {0, 0x00, 0x26, 0x4C};
    put(static_cast<uint8_t>((value ? 0x72 : kFirstCode[taken]) + run - 3));
    for (size_t i = 0; i < taken; ++i) put(band_[end + i]);
    return end + taken;
  }

  std::optional<size_t> put_end(size_t at) {
    size_t left = band_.size() - at;
    if (out_.size() - length_ < (left ? left + 1 : 0) + 2) return std::nullopt;
    if (left) put(static_cast<uint8_t>(0xC8 + left));
    for (; at < band_.size(); ++at) put(band_[at]);
    put(kEnd);
    if (length_ % 2) put(kPadding);
    return length_;
  }

  const DifferencedBand& band_;
  std::span<uint8_t> out_;
  size_t length_ = 1;  // the mode stands before
};

class Decoder {
 public:
  Decoder(std::span<const uint8_t> coded, std::span<uint8_t> band) : in_(coded), out_(band) {}

  bool decode() {
    for (;;) {
      if (in_.empty()) return false;
      uint8_t code = take();
      if (code == kEnd) return out_.empty();
      if (!decode(code)) return false;
    }
  }

 private:
  uint8_t take() {
    uint8_t byte = in_.front();
    in_ = in_.subspan(1);
    return byte;
  }

  bool decode(uint8_t code) {
    if (code < 0x26) return fill(0, code + 3u) && copy(1);
    if (code < 0x4C) return fill(0, code - 35u) && copy(2);
    if (code < 0x72) return fill(0, code - 73u) && copy(3);
    if (code < 0x98) return fill(0xFF, code - 111u) && copy(1);
    if (code < 0xC9) return copy_sparse(code - 151u);
    if (code < 0xFA) return copy(code - 200u);
    if (code == 0xFA) return false;
    bool two = code == 0xFC || code == 0xFE;
    if (in_.size() < 1u + two) return false;
    size_t count = take();
    if (two) count |= size_t{take()} << 8;
    return fill(code >= 0xFD ? 0xFF : 0, count);
  }

  bool fill(uint8_t value, size_t count) {
    if (count > out_.size()) return false;
    std::memset(out_.data(), value, count);
    out_ = out_.subspan(count);
    return true;
  }

  bool copy(size_t count) {
    if (count > out_.size() || count > in_.size()) return false;
    std::memcpy(out_.data(), in_.data(), count);
    out_ = out_.subspan(count);
    in_ = in_.subspan(count);
    return true;
  }

  bool copy_sparse(size_t count) {
    if (count > out_.size()) return false;
    for (size_t i = 0; i < count; i += 8) {
      if (in_.empty()) return false;
      uint32_t present = take();
      if (in_.size() < size_t(std::popcount(present))) return false;
      for (size_t k = i; k < std::min(i + 8, count); ++k, present >>= 1) {
        out_[k] = present & 1 ? take() : 0;
      }
    }
    out_ = out_.subspan(count);
    return true;
  }

  std::span<const uint8_t> in_;
  std::span<uint8_t> out_;
};

}  // namespace

std::optional<size_t> encode_band_bytes(const DifferencedBand& band, std::span<uint8_t> out) {
  return Encoder(band, out).encode();
}

bool decode_band_bytes(std::span<const uint8_t> coded, std::span<uint8_t> band) {
  return coded.size() >= 2 && Decoder(coded.subspan(1), band).decode();
}

}  // namespace rip
