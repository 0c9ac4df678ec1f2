// From words to runs.
#include "core/render/run_reader.h"

namespace rip {
namespace {

// Decodes the words of a line into runs for a sink. begin_line must come first, as it supplies the
// sink, sets the position to zero and clears the flags of the last line. Then the kind bits of
// each record's first word choose a helper, which takes what further words it needs from the front
// of the span. Runs decoded here end in run(), which checks them against the width and moves the
// position on. Stored rows outlast the line.
constexpr uint32_t kField = 1023;

bool skip(std::span<const uint32_t>& words, size_t count) {
  if (count > words.size()) return false;
  words = words.subspan(count);
  return true;
}

// Fields of ten bits lie three to a word, from the top.
uint16_t field_at(std::span<const uint32_t> words, size_t place) {
  // Place 4 is the middle field of word 1: 4 % 3 is 1, so the shift is 10.
  return uint16_t(words[place / 3] >> (20 - 10 * (place % 3)) & kField);
}

uint16_t listed_channel(uint32_t word, uint32_t place) {
  return word >> (26 - 3 * place) & 7;
}

}  // namespace

// The mask splits a half word into ink above and length below. The 256 rows match the eight bits
// of a slot number, and 4096 inks the twelve-bit count of a long colour.
RunReader::RunReader(int32_t width, int bits, int32_t color_channels)
    : width_(width),
      color_channels_(color_channels),
      length_bits_(bits == 8 && !color_channels ? 255 : 63),
      rows_(256),
      inks_(4096) {}

inline bool RunReader::run(int32_t length) {
  // Compared with the room that is left, so x_ never passes width_; a length of zero is let
  // through.
  if (length < 0 || length > width_ - x_) return false;
  if (color_channels_) {
    sink_->color(x_, length, color_, inks_.data());
  } else {
    sink_->tint(x_, length, inks_[0]);
  }
  x_ += length;
  return true;
}

inline bool RunReader::long_run(uint32_t word, Words& rest) {
  inks_[0] = uint16_t(word & ~length_bits_);
  if (const size_t count = color_.channels.size(); count > 1) {
    const Words further = rest;
    // Rounds count - 1 fields up to whole words: five channels have four further inks, in two
    // words.
    if (!skip(rest, (count + 1) / 3)) return false;
    for (size_t i = 1; i < count; ++i) inks_[i] = uint16_t(field_at(further, i - 1) << 6);
  }
  return run(int32_t(word >> 16));
}

bool RunReader::row_of_colors(int32_t runs, Words& rest) {
  const size_t count = color_.channels.size(), fields = 3 * rest.size();
  size_t place = 0, coded_word = SIZE_MAX;
  for (int32_t length = 0; runs > 0; --runs) {
    if (place >= fields) return false;
    // The two top bits of a word serve only the first run that begins in it; a second one there
    // must bring its length as a field. With two inks, a run at place 3 uses the code of word 1,
    // and the next, at place 5, reads its length from that field.
    const uint32_t code = coded_word == place / 3 ? kLengthFollows : rest[place / 3] >> 30;
    coded_word = place / 3;
    length += (code == kOneLonger) - (code == kOneShorter);
    if (code == kLengthFollows) length = field_at(rest, place++);
    // The length may have taken the last field, so place is at most fields and the difference
    // can't wrap.
    if (count > fields - place) return false;
    for (size_t i = 0; i < count; ++i) inks_[i] = uint16_t(field_at(rest, place++) << 6);
    if (!run(length)) return false;
  }
  return skip(rest, (place + 2) / 3);
}

bool RunReader::row(int32_t runs, Words& rest) {
  if (color_.channels.size() > 1) return row_of_colors(runs, rest);
  const Words words = rest;
  // Two runs share a word, the upper half first; three runs take two words and leave the last half
  // unread.
  if (!skip(rest, size_t(runs + 1) / 2)) return false;
  for (int32_t i = 0; i < runs; ++i) {
    const uint32_t half = words[size_t(i / 2)] >> (i % 2 ? 0 : 16);
    inks_[0] = uint16_t(half & ~length_bits_);
    if (!run(int32_t(half & length_bits_))) return false;
  }
  return true;
}

bool RunReader::store_row(uint32_t word, Words& rest) {
  const Words words = rest;
  const auto runs = int32_t(word >> 8 & 0xFFFF);
  // Playing the row first both checks it and shows how many words it takes, which is what gets
  // copied.
  if (!row(runs, rest)) return false;
  StoredRow& stored = rows_[word >> 24];
  lacked_memory_ = !stored.words.resize(words.size() - rest.size());
  if (lacked_memory_) return false;
  stored.runs = runs;
  has_stored_rows_ = true;
  std::copy(words.data(), rest.data(), stored.words.data());
  return true;
}

void RunReader::short_color(uint32_t word) {
  color_.channels.resize(word >> 29);
  for (uint32_t i = 0; i < word >> 29; ++i) color_.channels[i] = listed_channel(word, i);
  color_.keeps_others = word & kRunKeepsOthers;
  // A new colour forgets the combined channels, so kRunCombine has to follow the colour it belongs
  // to.
  color_.combined = 0;
}

// The channels that it doesn't name are listed too, in words of their own.
bool RunReader::long_color(uint32_t word, Words& rest) {
  const size_t count = word >> 20, others = size_t(color_channels_) - count;
  const Words further = rest;
  // For too large a count `others` has wrapped, but the test before it fails first. On lines of
  // tints no count passes.
  if (count < 1 || count > size_t(color_channels_) ||
      !skip(rest, (count + 1) / 3 + (others + 2) / 3)) {
    return false;
  }
  color_.channels.assign(1, word >> 10 & kField);
  for (size_t i = 1; i < count; ++i) color_.channels.push_back(field_at(further, i - 1));
  color_.keeps_others = word & kRunKeepsOthers;
  color_.combined = 0;
  return true;
}

inline bool RunReader::read_word(uint32_t word, Words& rest) {
  switch (word & kRunKindBits) {
    case kRunLong:
      return long_run(word, rest);
    case kRunPacked:
      return row(int32_t(word >> 8), rest);
    case kRunPosition:
      x_ = int32_t(word >> 8);
      return x_ <= width_;
    case kRunScreen:
      sink_->screen(int32_t(word >> 8));
      return true;
    case kRunEnd:
    case kRunFiller:
      return true;
    case kRunReplay: {
      const StoredRow& stored = rows_[word >> 24];
      // A span of its own, so the stored words aren't used up. They are read with the colour that
      // holds now; runs is -1 for a slot that was never filled.
      Words words(stored.words.data(), stored.words.size());
      return stored.runs >= 0 && row(stored.runs, words);
    }
    case kRunStore:
      return store_row(word, rest);
    case kRunShortColor:
      if (color_channels_) short_color(word);
      return true;
    case kRunLongColor:
      return long_color(word, rest);
    case kRunCombine:
      for (uint32_t i = 0; i < word >> 29; ++i)
        color_.combined |= uint8_t(1 << listed_channel(word, i));
      return true;
    case kRunParameters:
      // Parameters are stepped over, not interpreted; with kRunSentBefore no words follow.
      return (word & kRunSentBefore) || skip(rest, word >> 8 & 15);
    default:
      return false;
  }
}

void RunReader::begin_line(RunSink& sink) {
  sink_ = &sink;
  x_ = 0;
  lacked_memory_ = has_stored_rows_ = false;
  if (color_channels_) short_color(kRunFirstColor);
}

bool RunReader::read_record(Words& words) {
  // The span must not be empty.
  const uint32_t word = words.front();
  words = words.subspan(1);
  return read_word(word, words);
}

bool RunReader::read_records(Words words) {
  while (!words.empty()) {
    if (!read_record(words)) return false;
  }
  return true;
}

}  // namespace rip
