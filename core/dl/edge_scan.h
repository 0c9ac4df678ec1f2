// Scan conversion: an edge list as runs of pixels, row by row.
//
// A chain touches, on each row, the pixels that the line comes nearest to; on rows where segments
// meet, those of both. The winding of a row is that just below it, so a chain counts from its top
// down to the row before its last one, and on the last one paints only what it touches. Together
// that is every pixel that the closed shape touches, and no row depends on where a band begins.
//
// Where a line runs exactly half-way between two pixels a shape takes both: any choice would come
// out differently on a page turned by a right angle. Thin lines take one, to stay thin.
#pragma once

#include <algorithm>

#include "core/dl/edge_list.h"

namespace rip {

// A chain on the row under way.
struct ScanEdge {
  // What it touches there, and where it leaves downwards.
  int32_t low;
  int32_t high;
  int32_t exit;
  int32_t bottom;  // of the chain
  int8_t direction;

  // The segment under way: w pixels across and h rows down, at its row k.
  bool steep;    // h >= w
  bool halves;   // a line half-way between two pixels touches both
  bool halfway;  // flat: the last pixel of the row before lies half on this one
  int8_t sign;   // of its way across
  int32_t x;     // where it enters the row
  int32_t end;   // where it ends
  int32_t rows;  // left until the row where it ends
  // steep: above 0 when the next row is one pixel further. Flat: what is left over of the pixels on
  // this row, in units of 1 / 2h pixel, `whole` being the full ones.
  int64_t error;
  int64_t add;       // to the error for each row
  int64_t subtract;  // from the error for each pixel that comes of it
  int32_t whole;

  const uint32_t* run;
  const uint32_t* end_run;
};

// Puts the edge at row k of the segment from x.
inline void segment_start(ScanEdge& edge, int32_t x, int32_t dx, int32_t dy, int32_t k) {
  int64_t w = dx < 0 ? -int64_t{dx} : dx, h = dy;
  edge.sign = dx < 0 ? -1 : 1;
  edge.end = x + dx;
  edge.rows = dy - k;
  edge.steep = h >= w;
  edge.subtract = 2 * h;
  edge.halfway = false;
  int64_t steps;
  if (edge.steep) {
    steps = k ? (2 * w * k + h - 1) / (2 * h) : 0;  // w k / h, halves down
    edge.add = 2 * w;
    edge.error = 2 * w * (k + int64_t{1}) - h - 2 * h * steps;
  } else {
    // The row takes the pixels up to w (2 k + 1) / 2 h and begins after those of the row before.
    int64_t before = w * (2 * int64_t{k} - 1);
    steps = k ? before / (2 * h) + 1 : 0;
    edge.halfway = edge.halves && k && before % (2 * h) == 0;
    int64_t reach = w * (2 * int64_t{k} + 1);
    edge.whole = static_cast<int32_t>(reach / (2 * h) - steps);
    edge.error = reach % (2 * h);
    edge.add = 2 * w;
  }
  edge.x = x + edge.sign * static_cast<int32_t>(steps);
}

inline void touch(ScanEdge& edge, int32_t x) {
  edge.low = std::min(edge.low, x);
  edge.high = std::max(edge.high, x);
}

// Takes the pixels of a row that the segment does not end on, and moves to the next row.
inline void segment_step(ScanEdge& edge) {
  --edge.rows;
  if (edge.steep) {
    edge.exit = edge.x;
    touch(edge, edge.x);
    if (edge.error == edge.add && edge.halves) touch(edge, edge.x + edge.sign);
    if (edge.error > 0) {
      edge.x += edge.sign;
      edge.error -= edge.subtract;
    }
    edge.error += edge.add;
    return;
  }
  edge.exit = edge.x + edge.sign * edge.whole;
  touch(edge, edge.halfway ? edge.x - edge.sign : edge.x);
  touch(edge, edge.exit);
  edge.halfway = edge.halves && edge.error == 0;
  edge.x = edge.exit + edge.sign;
  edge.error += edge.add;
  edge.whole = static_cast<int32_t>(edge.error / edge.subtract) - 1;
  edge.error %= edge.subtract;
}

struct RunStep {
  int32_t dx;
  int32_t dy;
};
inline RunStep next_run(const uint32_t*& run) {
  uint32_t word = *run++;
  if (word != kLongRun) {
    return {static_cast<int32_t>(word) >> 16, static_cast<int32_t>(word & 0xffff)};
  }
  run += 2;
  return {static_cast<int32_t>(run[-2]), static_cast<int32_t>(run[-1])};
}

// The row where a segment ends: it takes the rest of that one, level ones, and the first row of the
// next that goes down.
inline void segments_join(ScanEdge& edge) {
  touch(edge, edge.halfway ? edge.x - edge.sign : edge.x);
  touch(edge, edge.end);
  int32_t x = edge.end;
  while (edge.run != edge.end_run) {
    RunStep step = next_run(edge.run);
    if (step.dy) {
      segment_start(edge, x, step.dx, step.dy, 0);
      return segment_step(edge);
    }
    x += step.dx;
    touch(edge, x);
  }
  edge.exit = x;
}

inline void edge_row(ScanEdge& edge) {
  if (edge.rows > 0 && edge.steep) {  // by far the most
    edge.low = edge.high = edge.x;
    return segment_step(edge);
  }
  edge.low = INT32_MAX;
  edge.high = INT32_MIN;
  edge.rows > 0 ? segment_step(edge) : segments_join(edge);
}

// Puts a chain on a row between its top and its bottom.
inline ScanEdge edge_start(const edge_chain& chain, const uint32_t* runs, int32_t y, bool halves) {
  ScanEdge edge = {};
  edge.halves = halves;
  edge.bottom = chain.bottom;
  edge.direction = chain.direction;
  edge.run = runs + chain.first_run;
  edge.end_run = runs + chain.end_run;
  edge.x = edge.end = chain.x;  // as if a segment had just ended there
  int32_t top = chain.y;
  // A segment that ends on this very row is started, so that the row gets its pixels too.
  while (top < y) {
    RunStep step = next_run(edge.run);
    if (top + step.dy >= y) {
      segment_start(edge, edge.end, step.dx, step.dy, y - top);
      break;
    }
    edge.x = edge.end += step.dx;
    top += step.dy;
  }
  return edge;
}

struct PixelRun {
  int32_t x1;
  int32_t x2;
};

// The runs of one row, in order and apart from each other.
class RowRuns {
 public:
  void clear() { runs_.clear(); }
  [[nodiscard]] bool add(int32_t x1, int32_t x2) {
    if (runs_.empty() || x1 > int64_t{runs_.back().x2} + 1) return runs_.push({x1, x2});
    if (x1 >= runs_.back().x1) {
      runs_.back().x2 = std::max(runs_.back().x2, x2);
      return true;
    }
    return insert(x1, x2);
  }
  const PixelRun* begin() const { return runs_.begin(); }
  const PixelRun* end() const { return runs_.end(); }

 private:
  // Swallows every run that the new one reaches.
  bool insert(int32_t x1, int32_t x2) {
    PixelRun* first = runs_.begin();
    while (int64_t{first->x2} + 1 < x1) ++first;
    PixelRun* last = first;
    for (; last != runs_.end() && last->x1 <= int64_t{x2} + 1; ++last) {
      x1 = std::min(x1, last->x1);
      x2 = std::max(x2, last->x2);
    }
    if (first == last) {
      size_t at = size_t(first - runs_.begin());
      if (!runs_.push({})) return false;
      std::copy_backward(runs_.begin() + at, runs_.end() - 1, runs_.end());
      runs_[at] = {x1, x2};
      return true;
    }
    *first = {x1, x2};
    PixelRun* end = std::copy(last, runs_.end(), first + 1);
    return runs_.resize(size_t(end - runs_.begin()));
  }

  GrowingArray<PixelRun, 32> runs_;
};

// Holds the chains that are on the row under way.
class EdgeScan {
 public:
  EdgeScan(const edge_list& list, FillFlags rule, const pixel_box& box)
      : list_(list), even_odd_(rule & kFillEvenOdd), halves_(!(rule & kFillThinLine)), box_(box) {}

  // Calls emit(y, x1, x2); stops with false when it answers that, or after VMerror.
  template <typename Emit>
  [[nodiscard]] bool run(Emit&& emit) {
    int32_t y = std::max(box_.y1, list_.extents.y1);
    int32_t last = std::min(box_.y2, list_.extents.y2);
    for (; y <= last; ++y) {
      if (!join_chains(y)) return false;
      if (edges_.empty()) {
        if (next_ == list_.chain_count) break;
        y = list_.chains()[next_].y - 1;
        continue;
      }
      for (ScanEdge& edge : edges_) edge_row(edge);
      if (!emit_row(y, emit)) return false;
    }
    return true;
  }

 private:
  bool join_chains(int32_t y) {
    for (; next_ < list_.chain_count && list_.chains()[next_].y <= y; ++next_) {
      const edge_chain& chain = list_.chains()[next_];
      if (chain.bottom >= y && !edges_.push(edge_start(chain, list_.runs(), y, halves_)))
        return false;
    }
    return true;
  }

  template <typename Emit>
  bool emit_row(int32_t y, Emit&& emit) {
    if (edges_.size() == 2 && edges_[0].bottom > y && edges_[1].bottom > y &&
        edges_[0].direction != edges_[1].direction) {
      return emit_clipped(y, std::min(edges_[0].low, edges_[1].low),
                          std::max(edges_[0].high, edges_[1].high), emit);
    }
    row_.clear();
    if (!ended_chains(y) || !winding_runs()) return false;
    for (const PixelRun& run : row_) {
      if (!emit_clipped(y, run.x1, run.x2, emit)) return false;
    }
    return true;
  }

  // Chains on their last row paint what they touch and go.
  bool ended_chains(int32_t y) {
    size_t kept = 0;
    for (size_t i = 0; i < edges_.size(); ++i) {
      const ScanEdge& edge = edges_[i];
      if (edge.bottom > y) {
        if (kept != i) edges_[kept] = edge;
        ++kept;
      } else if (!row_.add(edge.low, edge.high)) {
        return false;
      }
    }
    return edges_.resize(kept);
  }

  bool winding_runs() {
    sort_edges();
    int winding = 0;
    PixelRun run = {INT32_MAX, INT32_MIN};
    for (const ScanEdge& edge : edges_) {
      run.x1 = std::min(run.x1, edge.low);
      run.x2 = std::max(run.x2, edge.high);
      winding = even_odd_ ? winding ^ 1 : winding + edge.direction;
      if (winding) continue;
      if (!row_.add(run.x1, run.x2)) return false;
      run = {INT32_MAX, INT32_MIN};
    }
    // The edge that would end the run lies beyond the clip.
    return !winding || row_.add(run.x1, list_.right_clipped ? box_.x2 : run.x2);
  }

  // They are nearly in order from the row before.
  void sort_edges() {
    for (size_t i = 1; i < edges_.size(); ++i) {
      if (edges_[i - 1].exit <= edges_[i].exit) continue;
      ScanEdge edge = edges_[i];
      size_t k = i;
      for (; k && edges_[k - 1].exit > edge.exit; --k) edges_[k] = edges_[k - 1];
      edges_[k] = edge;
    }
  }

  template <typename Emit>
  bool emit_clipped(int32_t y, int32_t x1, int32_t x2, Emit&& emit) {
    x1 = std::max(x1, box_.x1);
    x2 = std::min(x2, box_.x2);
    return x1 > x2 || emit(y, x1, x2);
  }

  const edge_list& list_;
  bool even_odd_;
  bool halves_;
  pixel_box box_;
  uint32_t next_ = 0;  // chain to join
  GrowingArray<ScanEdge, 16> edges_;
  RowRuns row_;
};

}  // namespace rip
