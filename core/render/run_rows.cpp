// Rows of images in run lines: short runs, packed once for all the lines that show them.
//
// A row is cut into pieces that fit a block, so no record goes on in another one. A piece for
// several lines is stored on the first and replayed on the others, while the reader's cache lasts.
#include <algorithm>
#include <bit>

#include "core/render/run_lines.h"

namespace rip {

class RunLines::RowPiece {
 public:
  RowPiece(RunLines& lines, int32_t x, int32_t y0, int32_t y1)
      : lines_(lines), inks_(std::popcount(lines.painted_)), x_(x), y0_(y0), y1_(y1) {}

  // `levels` are those of the plane's channels.
  void add(const uint16_t* levels, int32_t length) {
    for (int32_t part; length > 0; length -= part) {
      part = std::min(length, lines_.longest_short_);
      if (count_ + 3 > kMostWords) flush();
      inks_ == 1 ? add_tint(levels, part) : add_color(levels, part);
      ++runs_;
      width_ += part;
    }
  }

  void flush() {
    if (runs_) lines_.put_row_piece(x_, runs_, {words_, count_}, y0_, y1_);
    x_ += width_;
    width_ = runs_ = 0;
    count_ = 0;
    free_fields_ = 0;
  }

 private:
  static constexpr size_t kMostWords = kRunDataWords - 2;  // behind a position and a count

  void add_tint(const uint16_t* levels, int32_t length) {
    const uint32_t ink = lines_.ink_of(levels[std::countr_zero(lines_.painted_)]);
    const uint32_t run = ink << (lines_.longest_short_ == 255 ? 8 : 6) | uint32_t(length);
    if (runs_ % 2) {
      words_[count_ - 1] |= run;
    } else {
      words_[count_++] = run << 16;
    }
  }

  void begin_word() {
    words_[count_++] = 0;
    free_fields_ = 3;
    has_code_ = false;
  }

  void add_field(uint32_t field) {
    if (free_fields_ == 0) begin_word();
    words_[count_ - 1] |= field << (10 * --free_fields_);
  }

  void add_color(const uint16_t* levels, int32_t length) {
    if (free_fields_ == 0) begin_word();
    const int32_t longer = length - last_length_;
    RunLengthCode code = kLengthFollows;
    if (!has_code_ && runs_ > 0 && longer >= -1 && longer <= 1) {
      code = longer == 0 ? kSameLength : longer > 0 ? kOneLonger : kOneShorter;
    }
    if (!has_code_) words_[count_ - 1] |= uint32_t{code} << 30;
    has_code_ = true;
    if (code == kLengthFollows) add_field(uint32_t(length));
    last_length_ = length;
    for (int i = 0; i < 4; ++i) {
      if (lines_.painted_ >> i & 1) add_field(lines_.ink_of(levels[i]));
    }
  }

  RunLines& lines_;
  const int inks_;
  int32_t x_, y0_, y1_;
  int32_t width_ = 0, runs_ = 0, last_length_ = 0;
  uint32_t words_[kMostWords];
  size_t count_ = 0;
  int free_fields_ = 0;    // of the last word
  bool has_code_ = false;  // a run has begun in it
};

// -1 when the cache has no room.
int32_t RunLines::reserve_row_slot(size_t words) {
  constexpr int32_t kSlots = 256;
  // The rows of a later pass will lie between these, and use the same slots.
  if (format_.cache_size <= 0 || pass_.others_follow) return -1;
  const auto units = int32_t((4 * words + size_t(format_.cache_size) - 1) / format_.cache_size);
  if (units >= format_.cache_number - row_units_ || row_units_ >= kSlots ||
      (units > 1 && !format_.cache_consecutive)) {
    return -1;
  }
  row_units_ += units;
  return row_units_ - units;
}

void RunLines::put_row_piece(int32_t x, int32_t runs, std::span<const uint32_t> words, int32_t y0,
                             int32_t y1) {
  const int32_t slot = y1 > y0 ? reserve_row_slot(words.size()) : -1;
  const uint32_t head =
      uint32_t(runs) << 8 | (slot < 0 ? kRunPacked : uint32_t(slot) << 24 | kRunStore);
  for (int32_t y = y0; y <= y1 && !stopped(); ++y) {
    runline_record& line = line_at(y);
    const bool replays = slot >= 0 && y > y0;
    prepare(line);
    make_room(line, 2 + (replays ? 0 : words.size()));
    put(line, uint32_t(x) << 8 | kRunPosition);
    put(line, replays ? uint32_t(slot) << 24 | kRunReplay : head);
    if (!replays) line.write = std::ranges::copy(words, line.write).out;
    line.end_x = -1;
  }
}

void RunLines::row(const RunRow& cells, int32_t first, int32_t last, int32_t y0, int32_t y1) {
  if (!painted_ || stopped()) return;
  RowPiece piece(*this, first, y0, y1);
  const int32_t* edge = std::upper_bound(cells.edges, cells.edges + cells.count, first);
  const uint16_t* levels = cells.levels + size_t(edge - 1 - cells.edges) * cells.channels;
  for (int32_t x = first; x <= last; ++edge, levels += cells.channels) {
    while (*edge <= last && std::equal(levels, levels + cells.channels, levels + cells.channels)) {
      ++edge;
      levels += cells.channels;
    }
    const int32_t end = std::min(*edge, last + 1);
    piece.add(levels, end - x);
    x = end;
  }
  piece.flush();
}

}  // namespace rip
