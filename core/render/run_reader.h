// Reads the words of run lines, which may come from anywhere, and tells their runs.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "framework/run_records.h"
#include "memory/growing_array.h"

namespace rip {

// The channels that the runs of a line of colours have inks for.
struct RunColor {
  std::vector<uint16_t> channels;
  bool keeps_others = false;  // else they become paper
  uint8_t combined = 0;       // a bit for each of the first eight channels
};

// Inks are aligned with bit 15, whatever their depth.
class RunSink {
 public:
  virtual void screen(int32_t index) = 0;
  virtual void tint(int32_t x, int32_t length, uint16_t ink) = 0;
  virtual void color(int32_t x, int32_t length, const RunColor& color, const uint16_t* inks) = 0;

 protected:
  ~RunSink() = default;
};

// Keeps the stored rows from line to line.
class RunReader {
 public:
  using Words = std::span<const uint32_t>;

  // `color_channels` is 0 for lines of tints.
  RunReader(int32_t width, int bits, int32_t color_channels);

  void begin_line(RunSink& sink);
  // The words of a block, or only their first record. False for what is no part of a line of this
  // width, and without memory for a row that is to be stored.
  [[nodiscard]] bool read_records(Words words);
  [[nodiscard]] bool read_record(Words& words);
  bool lacked_memory() const { return lacked_memory_; }
  // Of this line. A further one with the same words may then read otherwise.
  bool has_stored_rows() const { return has_stored_rows_; }

  // Text on a line of tints is positions with a long run each, all of one ink. As long as such
  // come next they go to the function (x, length) that for_ink(ink) gives, in place of the sink.
  // False when none do.
  template <typename ForInk>
  bool read_placed_runs(Words& words, ForInk&& for_ink) {
    if (words.size() < 2 || (words[1] & kRunKindBits) != kRunLong) return false;
    constexpr uint64_t kAlike = uint64_t{0xFFFF} << 32 | kRunKindBits;
    const uint64_t like = uint64_t{uint16_t(words[1])} << 32 | kRunPosition;
    const auto paint = for_ink(uint16_t(words[1] & ~length_bits_));
    const auto width = size_t(width_);
    const uint32_t* next = words.data();
    for (const uint32_t* end = next + words.size() / 2 * 2; next != end; next += 2) {
      const uint64_t pair = uint64_t{next[1]} << 32 | next[0];
      const size_t x = uint32_t(pair) >> 8, length = pair >> 48;
      if ((pair & kAlike) != like || x + length > width) break;
      paint(x, length);
    }
    if (next == words.data()) return false;
    x_ = int32_t((next[-2] >> 8) + (next[-1] >> 16));
    words = words.subspan(size_t(next - words.data()));
    return true;
  }

 private:
  struct StoredRow {
    int32_t runs = -1;
    GrowingArray<uint32_t, 1> words{kHeap};
  };

  bool read_word(uint32_t word, Words& rest);
  bool run(int32_t length);
  bool long_run(uint32_t word, Words& rest);
  bool row(int32_t runs, Words& rest);
  bool row_of_colors(int32_t runs, Words& rest);
  bool store_row(uint32_t word, Words& rest);
  void short_color(uint32_t word);
  bool long_color(uint32_t word, Words& rest);

  int32_t width_;
  int32_t color_channels_;
  uint32_t length_bits_;  // of a short run, as a mask
  std::vector<StoredRow> rows_;
  bool lacked_memory_ = false;
  bool has_stored_rows_ = false;
  RunSink* sink_ = nullptr;
  int32_t x_ = 0;
  RunColor color_;
  std::vector<uint16_t> inks_;
};

}  // namespace rip
