// The lines of a band as runs of tints, for devices that screen for themselves.
//
// Each line appends words to a block of its own, which is cut from a pool. Nothing is allocated
// meanwhile. When the pool is used up, several lines are given up, to be painted again in smaller
// numbers; a single line is handed to its taker as far as it has come, and goes on.
#pragma once

#include <span>
#include <vector>

#include "core/dl/dl_object.h"
#include "core/images/image_expander.h"
#include "core/render/plane_paint.h"
#include "framework/run_records.h"

namespace rip {

constexpr int32_t kMostRunChannels = 256;  // so that the definition of a colour fits a block

struct RunFormat {
  int bits = 8;                    // of a level: 8 or 10
  int32_t color_channels = 0;      // of runs that carry all colorants; 0: one tint a run
  bool partial_overprint = false;  // colours may ask for the larger of two inks
  // What the reader has for keeping rows of images.
  int32_t cache_size = 0;  // bytes of a unit
  int32_t cache_number = 0;
  bool cache_consecutive = false;

  uint16_t top_level() const { return static_cast<uint16_t>((1 << bits) - 1); }
};

// The blocks of a line. A link is the offset of the next block in the pool in bytes, 0 at the end.
struct RunChain {
  std::span<uint32_t> pool;
  uint32_t first;

  // Calls take(link, record) for each block; the record begins with its header. False when `take`
  // answers so, and for a chain that leaves the pool or has no end.
  template <typename Take>
  bool for_blocks(Take&& take) const {
    size_t left = pool.size() / kRunBlockWords;
    for (uint32_t link = first; link;) {
      const size_t at = link / 4;
      if (!left-- || link % 4 || at + kRunBlockWords > pool.size()) return false;
      const size_t bytes = pool[at + 1] >> 16;
      if (bytes < 4 || bytes % 4 || bytes / 4 >= kRunBlockWords) return false;
      link = pool[at];
      if (!take(link, std::span<const uint32_t>(&pool[at + 1], bytes / 4))) return false;
    }
    return first != 0;
  }
};

inline std::span<uint32_t> as_run_pool(std::span<uint8_t> room) {
  return {reinterpret_cast<uint32_t*>(room.data()), room.size() / 4};
}

class RunLineTaker {
 public:
  // The blocks are used again as soon as it returns. False stops the band.
  virtual bool take(int32_t y, const RunChain& line, bool complete) = 0;

 protected:
  ~RunLineTaker() = default;
};

// What is painted on a page before and after these lines.
struct RunPass {
  bool follows_others = false;  // the lines are appended to those of an earlier pass
  bool others_follow = false;
};

// A row of an image: `count` cells with a level for each channel of the plane.
struct RunRow {
  const int32_t* edges;
  const uint16_t* levels;
  int32_t count;
  size_t channels;
};

class RunLines {
 public:
  void allocate(int32_t lines) { lines_.resize(size_t(lines)); }  // of a band

  // The pool has room for two blocks at least.
  void start_band(const RunFormat& format, const RunPass& pass, std::span<uint32_t> pool,
                  RunLineTaker& taker);
  // Some lines of the band, or all.
  void begin(int32_t first, int32_t count);
  // Hands them to the taker. False when they did not fit, or it has refused.
  [[nodiscard]] bool finish();
  bool stopped() const { return overflowed_ || refused_; }
  bool overflowed() const { return overflowed_; }
  const RunFormat& format() const { return format_; }
  // Where a line lies in the pool once all that were begun together are finished.
  static RunChain line_in(std::span<uint32_t> pool, int32_t line) {
    return {pool, uint32_t(4 + size_t(line) * kRunBlockWords * 4)};
  }

  // For the plane that is painted next: its first channel, and the screen of runs that have none.
  void use_plane(int32_t first_channel, int32_t screen);
  void select(const Paint& paint);
  void use_tags(const dl_tags* tags);

  // The paint layer's operations for what has been selected; the context's `runs` is this.
  span_layer layer(bool masked) const;
  // The pixels first..last of a row, on the lines y0..y1. In run_rows.cpp.
  void row(const RunRow& cells, int32_t first, int32_t last, int32_t y0, int32_t y1);

 private:
  enum class State : uint8_t { idle, long_run, half_word, whole_word };
  struct runline_record {
    uint32_t* write;   // the next word
    uint32_t* limit;   // below it a span has room
    uint32_t* block;   // the one that is being written
    uint32_t* packed;  // the word that counts the short runs at the line's end
    uint32_t first;    // link
    int32_t end_x;     // behind the last run; -1 when the next needs a position
    uint32_t stamp;    // of the screen, colour definition and tags that it has been told
    State state;
    uint16_t slots;  // of parameters that are defined
    int32_t screen;
    uint32_t definition;
    uint32_t tags_serial;
  };
  class RowPiece;

  runline_record& line_at(int32_t y) { return lines_[size_t(y - first_)]; }
  void close_block(runline_record& line);
  void runline_new_block(runline_record& line);
  void make_room(runline_record& line, size_t words);
  void put(runline_record& line, uint32_t word);
  void prepare(runline_record& line);
  void adopt_tags();
  void send_parameters(runline_record& line, const dl_tags* tags);
  void colour_runline_definition(runline_record& line);
  void put_long_run(runline_record& line, int32_t x, int32_t end);
  bool join_long_run(runline_record& line, int32_t x, int32_t end);
  bool join_short_runs(runline_record& line, int32_t x, int32_t end);
  bool follow_last_run(runline_record& line, int32_t x, int32_t end) const;
  void runline_span(runline_record& line, int32_t x, int32_t end);
  void colour_runline_line(runline_record& line, int32_t x, int32_t end);
  template <bool kColor>
  static void span(RenderContext& context, int32_t y, int32_t x0, int32_t x1);
  template <bool kColor>
  void any_span(runline_record& line, int32_t x, int32_t end);
  template <bool kColor>
  static void runline_rect(RenderContext& context, int32_t y0, int32_t y1, int32_t x0, int32_t x1);
  template <bool kColor>
  static void masked_span(RenderContext& context, int32_t y, int32_t x0, int32_t x1);
  uint32_t ink_of(uint16_t level) const;
  int32_t reserve_row_slot(size_t words);
  void put_row_piece(int32_t x, int32_t runs, std::span<const uint32_t> words, int32_t y0,
                     int32_t y1);

  std::vector<runline_record> lines_;
  int32_t first_ = 0, count_ = 0;
  RunFormat format_;
  RunPass pass_;
  std::span<uint32_t> pool_;
  size_t used_ = 0;  // words of it
  RunLineTaker* taker_ = nullptr;
  bool overflowed_ = false, refused_ = false;
  uint32_t waste_[kRunBlockWords] = {};  // takes what is painted after either
  int32_t longest_short_ = 255;
  int32_t row_units_ = 0, row_units_before_ = 0;

  // What is selected.
  uint32_t stamp_ = 0;
  uint32_t value_ = 0;         // the first ink, as it stands in a run
  uint32_t further_inks_ = 0;  // of a colour
  int32_t screen_ = -1, plane_screen_ = -1;
  int32_t first_channel_ = 0;
  uint8_t painted_ = 0, combined_ = 0;  // a bit for each channel of the plane
  uint32_t definition_ = 0;             // those three as one number
  const dl_tags* next_tags_ = nullptr;  // they count from their first run on
  const dl_tags* tags_ = nullptr;
  uint32_t tags_serial_ = 0;
  int32_t versions_[16] = {};
  const runline_record* topmost_with_tags_ = nullptr;  // the highest line that has got them in full
};

}  // namespace rip
