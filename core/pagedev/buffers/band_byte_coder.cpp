// Mode 7: runs of the bytes 0 and 255, and between them literals, of which those with many zeros
// leave the zeros out.
//
//   00-25  c + 3 zeros, then a byte        26-4B  c - 35 zeros, then 2 bytes
//   4C-71  c - 73 zeros, then 3 bytes      72-97  c - 111 times 255, then a byte
//   98-C8  c - 151 bytes in groups of 8: a mask of those that are not zero, and these
//   C9-F9  c - 200 bytes
//   FB, FC zeros, FD, FE 255s; their count follows in one or two bytes
//   FF     the end, and A3 after it where the length would be odd
#include <array>
#include <bit>

#ifdef __SSE2__
#include <tmmintrin.h>
#endif

#include "core/pagedev/buffers/band_coders.h"

namespace rip {

namespace {

constexpr uint8_t kEndByte = 0xFF, kPadding = 0xA3;
constexpr size_t kLongestRun = 0xFFFF, kLongestShortRun = 40;
constexpr size_t kLiteralBytes = 47;
constexpr size_t kLongestCode = 1 + kLiteralBytes + (kLiteralBytes + 7) / 8;

static_assert(std::endian::native == std::endian::little,
              "masks of bytes and counts are taken from words");

// Bit k tells whether byte k of the 64 has the value.
uint64_t bytes_equal(const uint8_t* bytes, uint8_t value) {
  uint64_t mask = 0;
#ifdef __SSE2__
  const __m128i wanted = _mm_set1_epi8(static_cast<char>(value));
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) {
    __m128i data = _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes) + i);
    mask |= uint64_t(uint32_t(_mm_movemask_epi8(_mm_cmpeq_epi8(data, wanted)))) << 16 * i;
  }
#else
  for (int i = 0; i < 64; ++i) mask |= uint64_t{bytes[i] == value} << i;
#endif
  return mask;
}

// The next bytes of a band.
struct Window {
  static constexpr size_t kSize = 56;

  const uint8_t* bytes;
  uint64_t zeros;  // bit k: byte k is 0
  uint64_t full;   // bit k: byte k is 255

  // Bit k: byte k and the two after it are all 0 or all 255.
  uint64_t run_starts() const {
    return (zeros & zeros >> 1 & zeros >> 2) | (full & full >> 1 & full >> 2);
  }
};

// A stretch of the band that is looked at once, for the many windows in it: in a screened plate a
// code covers only a few bytes.
class Stretch {
 public:
  explicit Stretch(const DifferencedBand& band) : band_(band) { fill(0); }

  Window window(size_t at) {
    if (at - start_ > kSize - 64) fill(at);
    size_t offset = at - start_;
    return {bytes_ + offset, bits_from(zeros_, offset), bits_from(full_, offset)};
  }

 private:
  static constexpr size_t kSize = 768;

  static uint64_t bits_from(const uint64_t* masks, size_t offset) {
    uint64_t bits;
    std::memcpy(&bits, reinterpret_cast<const uint8_t*>(masks) + offset / 8, sizeof bits);
    return bits >> offset % 8 & ((uint64_t{1} << Window::kSize) - 1);
  }

  [[gnu::noinline]] void fill(size_t at) {
    start_ = at;
    for (size_t i = 0; i < kSize; i += 64, at += 64) {
      uint8_t piece[64];
      if (at + 64 <= band_.size()) {
        band_.copy<64>(at, piece);
      } else {
        // Behind the end there is nothing that could be a run.
        for (size_t k = 0; k < 64; ++k) piece[k] = at + k < band_.size() ? band_[at + k] : 1;
      }
      std::memcpy(bytes_ + i, piece, 64);
      zeros_[i / 64] = bytes_equal(piece, 0);
      full_[i / 64] = bytes_equal(piece, 0xFF);
    }
  }

  const DifferencedBand& band_;
  size_t start_ = 0;
  uint8_t bytes_[kSize];
  uint64_t zeros_[kSize / 64], full_[kSize / 64];
};

// Groups of 8 bytes, each as the mask of those that are present, and these. It may write up to 8
// bytes behind the end that it answers.
uint8_t* put_groups(uint8_t* to, const uint8_t* bytes, size_t count, uint64_t present) {
  for (size_t i = 0; i < count; ++i) {
    if (i % 8 == 0) *to++ = static_cast<uint8_t>(present >> i);
    // Every byte is put; the next one takes the place of a zero. Nothing to guess wrong.
    *to = bytes[i];
    to += bytes[i] != 0;
  }
  return to;
}

#ifdef __x86_64__
// For each mask, the places of its set bits.
constexpr auto kGathers = [] {
  std::array<uint64_t, 256> gathers = {};
  for (size_t mask = 0; mask < 256; ++mask) {
    for (uint64_t place = 8; place-- > 0;) {
      if (mask >> place & 1) gathers[mask] = gathers[mask] << 8 | place;
    }
  }
  return gathers;
}();

[[gnu::target("ssse3,popcnt")]] uint8_t* gather_groups(uint8_t* to, const uint8_t* bytes,
                                                       size_t count, uint64_t present) {
  for (const uint8_t* end = bytes + count; bytes < end; bytes += 8, present >>= 8) {
    auto mask = static_cast<uint8_t>(present);
    *to++ = mask;
    _mm_storeu_si64(to, _mm_shuffle_epi8(_mm_loadu_si64(bytes), _mm_loadu_si64(&kGathers[mask])));
    to += __builtin_popcount(mask);
  }
  return to;
}
#endif

// Without the instruction for it, the library's function is a call.
size_t count_bits(uint64_t bits) {
  bits -= bits >> 1 & 0x5555555555555555;
  bits = (bits & 0x3333333333333333) + (bits >> 2 & 0x3333333333333333);
  return ((bits + (bits >> 4)) & 0x0F0F0F0F0F0F0F0F) * 0x0101010101010101 >> 56;
}

// Where the run that goes on at `at` ends.
size_t run_end(const DifferencedBand& band, size_t at, size_t limit, uint8_t value) {
  constexpr size_t kStep = 64;
  const uint64_t run = value ? ~uint64_t{0} : 0;
  uint64_t words[kStep / 8];
  for (; at + kStep <= limit; at += kStep) {
    band.copy<kStep>(at, reinterpret_cast<uint8_t*>(words));
    uint64_t others = 0;
    for (uint64_t word : words) others |= word ^ run;
    if (!others) continue;
    const uint64_t* word = words;
    while (*word == run) ++word;
    return at + size_t(word - words) * 8 + size_t(std::countr_zero(*word ^ run)) / 8;
  }
  while (at < limit && band[at] == value) ++at;
  return at;
}

class Encoder {
 public:
  Encoder(const DifferencedBand& band, std::span<uint8_t> out) : band_(band), out_(out) {}

  std::optional<size_t> encode() {
    Stretch stretch(band_);
    size_t at = 0;
    while (band_.size() - at > 2) {
      if (!room_for(kLongestCode)) return std::nullopt;
      Window window = stretch.window(at);
      // The last byte is kept for the end, which needs no mask of zeros.
      size_t longest = std::min(kLiteralBytes, band_.size() - at - 1);
      auto first_run = static_cast<size_t>(std::countr_zero(window.run_starts()));
      size_t literal = std::min(longest, first_run);
      if (literal) put_literal(window, literal);
      at += literal;
      if (first_run > longest) continue;
      if (!room_for(kLongestCode)) return std::nullopt;
      at = put_run(at, window, literal);
    }
    return put_end(at);
  }

 private:
  // Beside what comes at the end.
  bool room_for(size_t count) const { return out_.size() - length_ >= count + 6; }
  void put(uint8_t byte) { out_[length_++] = byte; }

  void put_literal(const Window& window, size_t count) {
    uint64_t present = ~window.zeros & ((uint64_t{1} << count) - 1);
    uint8_t* to = &out_[length_];
    if (count - count_bits(present) <= (count + 7) / 8) {
      *to = static_cast<uint8_t>(0xC8 + count);
      std::memcpy(to + 1, window.bytes, kLiteralBytes + 1);  // a fixed size is quicker
      length_ += 1 + count;
      return;
    }
    *to = static_cast<uint8_t>(0x97 + count);
    length_ = static_cast<size_t>(put_groups_(to + 1, window.bytes, count, present) - out_.data());
  }

  // `offset` is where the run starts in the window. Most end there, too.
  size_t put_run(size_t start, const Window& window, size_t offset) {
    uint8_t value = window.bytes[offset];
    auto seen = size_t(std::countr_one((value ? window.full : window.zeros) >> offset));
    size_t end = start + seen;
    if (offset + seen == Window::kSize) {
      end = run_end(band_, end, std::min(band_.size(), start + kLongestRun), value);
    }
    size_t run = end - start, left = band_.size() - end;
    if (run > kLongestShortRun || left < 4) {
      put(static_cast<uint8_t>((value ? 0xFD : 0xFB) + (run > 0xFF)));
      put(static_cast<uint8_t>(run));
      if (run > 0xFF) put(static_cast<uint8_t>(run >> 8));
      return end;
    }
    // Up to three of the bytes behind the run fit into its code.
    const uint8_t* behind = window.bytes + offset + run;
    uint8_t beyond[3];
    if (offset + run + 3 > Window::kSize) {
      band_.copy<3>(end, beyond);
      behind = beyond;
    }
    size_t taken = value ? 1 : behind[2] ? 3 : behind[1] ? 2 : 1;
    static constexpr uint8_t kFirstCode[] = {0, 0x00, 0x26, 0x4C};
    put(static_cast<uint8_t>((value ? 0x72 : kFirstCode[taken]) + run - 3));
    std::memcpy(&out_[length_], behind, 3);
    length_ += taken;
    return end + taken;
  }

  std::optional<size_t> put_end(size_t at) {
    size_t left = band_.size() - at;
    if (out_.size() - length_ < (left ? left + 1 : 0) + 2) return std::nullopt;
    if (left) put(static_cast<uint8_t>(0xC8 + left));
    for (; at < band_.size(); ++at) put(band_[at]);
    put(kEndByte);
    if (length_ % 2) put(kPadding);
    return length_;
  }

  const DifferencedBand& band_;
  std::span<uint8_t> out_;
  size_t length_ = 1;  // the mode stands before
#ifdef __x86_64__
  decltype(&put_groups) put_groups_ =
      __builtin_cpu_supports("ssse3") && __builtin_cpu_supports("popcnt") ? gather_groups
                                                                          : put_groups;
#else
  decltype(&put_groups) put_groups_ = put_groups;
#endif
};

class Decoder {
 public:
  Decoder(std::span<const uint8_t> coded, std::span<uint8_t> band) : in_(coded), out_(band) {}

  bool decode() {
    for (;;) {
      if (in_.empty()) return false;
      uint8_t code = take();
      if (code == kEndByte) return out_.empty();
      if (!decode(code)) return false;
    }
  }

 private:
  // No literal is longer, and few runs. A fixed size is quicker; what is too much is written over.
  static constexpr size_t kShort = 64;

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
    if (count <= kShort && out_.size() >= kShort) {
      std::memset(out_.data(), value, kShort);
    } else {
      std::memset(out_.data(), value, count);
    }
    out_ = out_.subspan(count);
    return true;
  }

  bool copy(size_t count) {
    if (count > out_.size() || count > in_.size()) return false;
    if (out_.size() >= kShort && in_.size() >= kShort) {
      std::memcpy(out_.data(), in_.data(), kShort);
    } else {
      std::memcpy(out_.data(), in_.data(), count);
    }
    out_ = out_.subspan(count);
    in_ = in_.subspan(count);
    return true;
  }

  bool copy_sparse(size_t count) {
    if (count > out_.size()) return false;
    for (size_t i = 0; i < count; i += 8) {
      if (in_.empty()) return false;
      uint32_t present = take();
      // Behind them there is at least the end, so that one more can be looked at.
      if (in_.size() <= 8 && in_.size() <= count_bits(present)) return false;
      const uint8_t* from = in_.data();
      uint8_t* to = &out_[i];
      for (size_t left = std::min<size_t>(8, count - i); left > 0; --left, present >>= 1) {
        *to++ = static_cast<uint8_t>(*from & -(present & 1));
        from += present & 1;
      }
      in_ = in_.subspan(static_cast<size_t>(from - in_.data()));
    }
    out_ = out_.subspan(count);
    return true;
  }

  std::span<const uint8_t> in_;
  std::span<uint8_t> out_;
};

}  // namespace

// Flat, so that the encoder lies in registers: any byte that is stored might be one of its own.
[[gnu::flatten]] std::optional<size_t> encode_band_bytes(const DifferencedBand& band,
                                                         std::span<uint8_t> out) {
  return Encoder(band, out).encode();
}

[[gnu::flatten]] bool decode_band_bytes(std::span<const uint8_t> coded, std::span<uint8_t> band) {
  return coded.size() >= 2 && Decoder(coded.subspan(1), band).decode();
}

}  // namespace rip
