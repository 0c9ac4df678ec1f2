// Mode 0: 16-bit words, as literals and repeats. Behind the mode stands a byte without meaning,
// then control words:
//
//   0000-7FFF  c + 1 words follow as they are
//   8000       the end
//   8001-FFFF  the word that follows, c - 32766 times
#include "core/pagedev/buffers/band_coders.h"

namespace rip {

namespace {

// Packs a band of 16-bit words into literals and repeats, and unpacks it again. The encoder walks
// the words once, lets those that don't repeat wait, and puts them as a literal before the next
// repeat or at the end. Room is checked before each of these, so a band that doesn't fit gives no
// result. The decoder accepts a band only if the end word comes just when it is full.
constexpr uint32_t kEndWord = 0x8000, kRepeat = 32766;
// Both keep the control word in its range: a full literal has 32759, below the end word, and the
// longest repeat 32761 + 32766 = 65527, which still fits into 16 bits.
constexpr size_t kLiteralWords = 32760, kLongestRepeat = 32761;

class WordEncoder {
 public:
  WordEncoder(const DifferencedBand& band, std::span<uint8_t> out)
      : band_(band), words_(band.size() / 2), out_(out) {}

  std::optional<size_t> encode() {
    // The two bytes in front and the end word take four, so room_for() can subtract without
    // wrapping from the start.
    if (out_.size() < 4 || band_.size() % 2) return std::nullopt;
    out_[1] = 0;
    size_t literal = 0, at = 0;  // what waits from `literal` to `at` has not been put yet
    while (at < words_) {
      size_t repeat = repeat_at(at);
      // A repeat costs two words, so a pair would save nothing and might cut a literal in two.
      if (repeat < 3) {
        if (++at - literal < kLiteralWords) continue;
        // The literal is full and goes out alone; with no repeat, the next one begins at `at`.
        repeat = 0;
      }
      if (!put_literal(literal, at)) return std::nullopt;
      if (repeat && !put_repeat(repeat, word(at))) return std::nullopt;
      literal = at += repeat;
    }
    if (!put_literal(literal, at)) return std::nullopt;
    put(kEndWord);
    return length_;
  }

 private:
  uint32_t word(size_t at) const { return band_[2 * at] | uint32_t{band_[2 * at + 1]} << 8; }

  size_t repeat_at(size_t at) const {
    uint32_t value = word(at);
    size_t end = at + 1, limit = std::min(words_, at + kLongestRepeat);
    while (end < limit && word(end) == value) ++end;
    return end - at;
  }

  // Beside the word at the end.
  bool room_for(size_t words) const { return out_.size() - length_ >= 2 * words + 2; }
  void put(uint32_t word) {
    out_[length_++] = static_cast<uint8_t>(word);
    out_[length_++] = static_cast<uint8_t>(word >> 8);
  }

  bool put_literal(size_t from, size_t to) {
    if (from == to) return true;
    if (!room_for(to - from + 1)) return false;
    put(static_cast<uint32_t>(to - from - 1));
    for (; from < to; ++from) put(word(from));
    return true;
  }

  bool put_repeat(size_t count, uint32_t value) {
    if (!room_for(2)) return false;
    put(static_cast<uint32_t>(count + kRepeat));
    put(value);
    return true;
  }

  const DifferencedBand& band_;
  size_t words_;
  std::span<uint8_t> out_;
  size_t length_ = 2;
};

}  // namespace

std::optional<size_t> encode_band_words(const DifferencedBand& band, std::span<uint8_t> out) {
  return WordEncoder(band, out).encode();
}

bool decode_band_words(std::span<const uint8_t> coded, std::span<uint8_t> band) {
  size_t in = 2, out = 0;
  auto left = [&] { return coded.size() < in ? 0 : (coded.size() - in) / 2; };
  auto take = [&] {
    uint32_t word = coded[in] | uint32_t{coded[in + 1]} << 8;
    in += 2;
    return word;
  };
  while (left()) {
    uint32_t control = take();
    if (control == kEndWord) return out == band.size();
    bool literal = control < kEndWord;
    size_t words = literal ? control + 1 : control - kRepeat;
    // Checked before anything is copied: the words have to fit into the rest of the band, and the
    // input must still hold all words of a literal or the one of a repeat. Control 8001, for
    // example, asks for 3 words of output and one of input.
    if (2 * words > band.size() - out || left() < (literal ? words : 1)) return false;
    if (literal) {
      std::memcpy(&band[out], &coded[in], 2 * words);
      in += 2 * words;
      out += 2 * words;
      continue;
    }
    uint32_t value = take();
    for (size_t end = out + 2 * words; out < end; out += 2) {
      band[out] = static_cast<uint8_t>(value);
      band[out + 1] = static_cast<uint8_t>(value >> 8);
    }
  }
  // The input ran out before an end word, so the band was cut off.
  return false;
}

}  // namespace rip
