// Reads the words of run lines, which may come from anywhere, and tells their runs.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "framework/run_records.h"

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
  // `color_channels` is 0 for lines of tints.
  RunReader(int32_t width, int bits, int32_t color_channels);

  // False for words that are no line of this width.
  [[nodiscard]] bool read_line(std::span<const uint32_t> words, RunSink& sink);

 private:
  using Words = std::span<const uint32_t>;
  struct StoredRow {
    int32_t runs = -1;
    std::vector<uint32_t> words;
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
  RunSink* sink_ = nullptr;
  int32_t x_ = 0;
  RunColor color_;
  std::vector<uint16_t> inks_;
};

}  // namespace rip
