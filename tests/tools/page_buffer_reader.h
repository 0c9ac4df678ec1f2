// Reads page-buffer files. Written from the format alone, without a line of the program, so that
// each of the two checks the other.
#pragma once

#include <cstdint>
#include <fstream>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "tests/tools/run_line_decoder.h"

// Throws std::runtime_error with a message for a file that is not whole.
class PageBufferReader {
 public:
  explicit PageBufferReader(const std::string& path);

  int width() const { return width_; }
  int height() const { return height_; }
  int channels() const { return channels_; }
  bool one_bit() const { return depth_ == 1; }
  // Whether 255 is paper; otherwise it is full ink.
  bool holds_light() const;
  const std::string& text(const char* key) const;  // "(" before a string
  int number(const char* key) const;

  // A byte for each channel of each pixel; bits become 0 and 255.
  void read_samples(int y, std::vector<uint8_t>& samples);
  // Eight pixels in a byte, the leftmost in its highest bit; for one channel of one bit.
  void read_bits(int y, std::vector<uint8_t>& bits);

  // Of a page of run lines, whose samples are the top eight bits of its inks.
  struct Screen {
    std::string name;
    int index = 0, channel = 0;
  };
  const std::vector<Screen>& screens() const { return screens_; }
  // Its pixels are those of the line. Lines are asked for from the top down; frames have one each.
  const RunLineDecoder& read_runs(int y, int frame = 0);

 private:
  struct Band {
    int64_t number = -1;
    std::vector<uint8_t> lines;
    std::optional<RunLineDecoder> runs;
    size_t at = 0;      // in `lines`, where they are runs
    int next_line = 0;  // of the page
  };

  void read_header();
  void check_numbers();
  void read_table();
  std::vector<uint8_t> read_bytes(int64_t position, size_t size);
  void load(Band& band, int64_t number);
  const uint8_t* line(int y, int channel);
  void read_run_samples(int y, std::vector<uint8_t>& samples);

  std::ifstream file_;
  int64_t file_size_ = 0;
  int64_t table_position_ = 0;
  std::map<std::string, std::string> keys_;
  std::vector<uint32_t> sizes_;
  std::vector<int64_t> positions_;
  int width_ = 0, height_ = 0, channels_ = 0, depth_ = 0, style_ = 0;
  int64_t line_bytes_ = 0, band_height_ = 0, bands_in_plane_ = 0;
  bool run_length_ = false;
  std::vector<Screen> screens_;
  std::vector<Band> bands_;  // the last one of each plane
};
