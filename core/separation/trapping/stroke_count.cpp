/*
 * Joins the runs of pixels of a drawing into connected pieces in one pass, keeping just the row
 * above for comparison. Pieces form trees whose roots hold the sums of length, area and ends. Once
 * all runs are in, StrokeWidths takes the mean width as area over length and judges it against the
 * size of the traps and of dots.
 */
#include "core/separation/trapping/stroke_count.h"

#include <algorithm>
#include <cmath>

#include "core/geometry/tile_lattice.h"
#include "core/graphics/page_frame.h"

namespace rip {

// Each step points a piece at its grandparent, which shortens the chain for later walks. A root
// names itself.
uint32_t StrokeCount::whole_of(uint32_t piece) {
  while (pieces_[piece].whole != piece)
    piece = pieces_[piece].whole = pieces_[pieces_[piece].whole].whole;
  return piece;
}

void StrokeCount::add(int32_t y, int32_t x1, int32_t x2) {
  constexpr uint32_t kMostPieces = 4'000'000;  // the rest is as these are
  if (y != y_) {
    above_.swap(row_);
    if (y != y_ + 1) above_.clear();
    row_.clear();
    next_ = 0;
    y_ = y;
  }
  const int32_t size = x2 - x1 + 1;
  int32_t below = size;  // of these, how many have none above them
  ++across_;
  inside_ += size;
  while (next_ < above_.size() && above_[next_].last < x1) ++next_;
  uint32_t own = UINT32_MAX;
  int32_t touched = 0;
  for (size_t i = next_; i < above_.size() && above_[i].first <= x2; ++i, ++touched) {
    // A run from 10 to 19 under one from 5 to 14 shares 5 pixels with it, so 5 of its 10 remain.
    below -= std::min(x2, above_[i].last) - std::max(x1, above_[i].first) + 1;
    const uint32_t other = whole_of(above_[i].piece);
    if (own == UINT32_MAX || own == other) {
      own = other;
      continue;
    }
    Piece &whole = pieces_[own], &part = pieces_[other];
    whole.across += part.across;
    whole.down += part.down;
    whole.inside += part.inside;
    whole.ends += part.ends;
    // This clears the sums too, so in_dots skips the merged piece and nothing counts twice.
    part = {own};
  }
  down_ += below;
  if (own == UINT32_MAX) {
    own = pieces_.size() < kMostPieces ? uint32_t(pieces_.size()) : 0;
    if (pieces_.size() < kMostPieces) pieces_.push_back({own});
    // At the limit the run goes to piece 0, which may have merged into another by then.
    own = whole_of(own);
  }
  Piece& piece = pieces_[own];
  piece.across++;
  piece.down += float(below);
  piece.inside += float(size);
  // A run with none above adds 1, a run under one adds 0, and one that joins two adds 1.
  piece.ends += float(std::abs(touched - 1));
  row_.push_back({x1, x2, own});
}

int64_t StrokeCount::in_dots(double longer, int64_t& dots) const {
  double inside = 0, ends = 0;
  for (const Piece& piece : pieces_) {
    const double length = std::hypot(piece.across, piece.down);
    // A solid square of 10 by 10 has 200 against 2.35 * 100 * 1 and is a dot; a line of 10 by 1
    // has 101 against 23.5 and is not.
    if (piece.inside == 0 || length * length >= longer * piece.inside * piece.ends) continue;
    inside += piece.inside;
    ends += piece.ends;
  }
  dots = int64_t(ends);
  return int64_t(inside);
}

StrokeWidths::StrokeWidths(const StrokeCount& count, const pixel_box& box, bool is_whole,
                           int32_t across, int32_t down) {
  constexpr int32_t kFine = 4;  // as wide as so many traps
  const auto inside = double(count.inside()), gaps = pixels_in(box) - inside;
  const double narrower = is_whole ? inside : std::min(inside, gaps);
  const double length = std::max(std::hypot(count.across(), count.down()), 1.0);
  mean = narrower / length;  // of slanted ones, too
  // A square dot is as long as two, a letter as three, and no letter is as fine as most dots. Those
  // larger than the last size are seen one by one.
  constexpr double kDots = 2.35, kFineDots = 4, kFinest = .1 / 25.4,
                   kLargest = .45 / 25.4;  // inches
  constexpr int64_t kManyDots = 1000;
  const double size = mean / page_frame.resolution_x;
  int64_t dots = 0;
  // The call to in_dots sets dots, so the test of dots has to come after it.
  are_dots = size < kLargest &&
             2 * count.in_dots(size < kFinest ? kFineDots : kDots, dots) > count.inside() &&
             dots > kManyDots;
  are_coarse = narrower >= double(count.across()) * kFine * across &&
               narrower >= double(count.down()) * kFine * down;
  are_thin = mean < kFine * std::max(across, down);
  constexpr int64_t kManyStrokes = 4, kFilled = 2;
  // For 100 lines and a trap of 2 pixels, 400 strokes are a crowd if their gaps have fewer than
  // 1600 pixels.
  const auto is_crowd = [&](int64_t strokes, int64_t lines, int32_t trap) {
    return strokes >= kManyStrokes * lines && gaps < double(kFilled * strokes * trap);
  };
  are_engraved = !are_coarse && (is_crowd(count.across(), box.y2 - box.y1 + 1, across) ||
                                 is_crowd(count.down(), box.x2 - box.x1 + 1, down));
}

}  // namespace rip
