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

#include "core/geometry/edge_list.h"
#include "memory/growing_array.h"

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

// Both take the pixels of a row that the segment does not end on, and move to the next row. When a
// steep one goes a pixel further can't be foreseen, so it is reckoned and not asked.
inline void steep_step(ScanEdge& edge) {
  --edge.rows;
  edge.exit = edge.x;
  touch(edge, edge.x);
  if (edge.error == edge.add && edge.halves) touch(edge, edge.x + edge.sign);
  const int64_t further = -int64_t{edge.error > 0};
  edge.x += edge.sign & static_cast<int32_t>(further);
  edge.error += edge.add - (edge.subtract & further);
}

inline void flat_step(ScanEdge& edge) {
  --edge.rows;
  edge.exit = edge.x + edge.sign * edge.whole;
  touch(edge, edge.halfway ? edge.x - edge.sign : edge.x);
  touch(edge, edge.exit);
  edge.halfway = edge.halves && edge.error == 0;
  edge.x = edge.exit + edge.sign;
  edge.error += edge.add;
  edge.whole = static_cast<int32_t>(edge.error / edge.subtract) - 1;
  edge.error %= edge.subtract;
}

inline void segment_step(ScanEdge& edge) {
  edge.steep ? steep_step(edge) : flat_step(edge);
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
[[gnu::noinline]] inline void segments_join(ScanEdge& edge) {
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

[[gnu::always_inline]] inline void edge_row(ScanEdge& edge) {
  if (edge.rows > 0 && edge.steep) {  // by far the most
    edge.low = edge.high = edge.x;
    return steep_step(edge);
  }
  edge.low = INT32_MAX;
  edge.high = INT32_MIN;
  edge.rows > 0 ? flat_step(edge) : segments_join(edge);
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

// The runs of one row. They come nearly in order.
class RowRuns {
 public:
  explicit RowRuns(mm_pool* pool) : runs_(pool) {}

  [[nodiscard]] bool reserve(size_t runs) { return runs_.resize(runs); }
  void clear() {
    runs_.clear();
    sorted_ = true;
  }
  [[nodiscard]] bool add(int32_t x1, int32_t x2) {
    if (!runs_.empty() && x1 <= int64_t{runs_.back().x2} + 1) {
      if (x1 >= runs_.back().x1) {
        runs_.back().x2 = std::max(runs_.back().x2, x2);
        return true;
      }
      sorted_ = false;
    }
    return runs_.push({x1, x2});
  }
  // Puts them in order, with gaps between them.
  void finish() {
    if (sorted_) return;
    std::sort(runs_.begin(), runs_.end(),
              [](const PixelRun& a, const PixelRun& b) { return a.x1 < b.x1; });
    PixelRun* last = runs_.begin();
    for (PixelRun* run = last + 1; run != runs_.end(); ++run) {
      if (run->x1 <= int64_t{last->x2} + 1) {
        last->x2 = std::max(last->x2, run->x2);
      } else {
        *++last = *run;
      }
    }
    runs_.truncate(size_t(last + 1 - runs_.begin()));
  }
  const PixelRun* begin() const { return runs_.begin(); }
  const PixelRun* end() const { return runs_.end(); }

 private:
  GrowingArray<PixelRun, 32> runs_;
  bool sorted_ = true;
};

// Holds the chains that are on the row under way.
class EdgeScan {
 public:
  // `pool` is for rows that have many chains.
  explicit EdgeScan(mm_pool* pool) : edges_(pool), order_(pool), free_(pool), row_(pool) {}
  EdgeScan(const edge_list& list, FillFlags rule, const pixel_box& box,
           mm_pool* pool = mm_pool_temp)
      : EdgeScan(pool) {
    start(list, rule, box);
  }

  // Before a start: lists of so many chains then need no more memory.
  [[nodiscard]] bool reserve(size_t chains) {
    return edges_.resize(chains) && order_.resize(chains) && free_.resize(chains) &&
           row_.reserve(chains);
  }
  void start(const edge_list& list, FillFlags rule, const pixel_box& box) {
    list_ = &list;
    even_odd_ = rule & kFillEvenOdd;
    halves_ = !(rule & kFillThinLine);
    box_ = box;
    next_ = 0;
    edges_.clear();
    order_.clear();
    free_.clear();
  }

  // Calls emit(y, x1, x2); stops with false when it answers that, or without memory.
  template <typename Emit>
  [[nodiscard]] bool run(Emit&& emit) {
    int32_t y = std::max(box_.y1, list_->extents.y1);
    int32_t last = std::min(box_.y2, list_->extents.y2);
    for (; y <= last; ++y) {
      if (!join_chains(y)) return false;
      if (order_.empty()) {
        if (next_ == list_->chain_count) break;
        y = list_->chains()[next_].y - 1;
        continue;
      }
      step_edges();
      if (!emit_row(y, emit)) return false;
      joined_ = 0;
      for (const int32_t end = std::min(last_unchanged_row(), last); y < end && !order_.empty();) {
        step_edges();
        if (!emit_pairs(++y, emit)) return false;
      }
    }
    return true;
  }

 private:
  bool join_chains(int32_t y) {
    joined_ = 0;
    for (; next_ < list_->chain_count && list_->chains()[next_].y <= y; ++next_) {
      const edge_chain& chain = list_->chains()[next_];
      if (chain.bottom < y) continue;
      if (!join(edge_start(chain, list_->runs(), y, halves_))) return false;
      ++joined_;
    }
    return true;
  }

  bool join(const ScanEdge& edge) {
    if (free_.empty()) {
      return edges_.push(edge) && order_.push(static_cast<uint32_t>(edges_.size() - 1));
    }
    uint32_t place = free_.back();
    free_.pop();
    edges_[place] = edge;
    return order_.push(place);
  }

  [[gnu::always_inline]] void step_edges() {
    for (uint32_t place : order_) edge_row(edges_[place]);
  }

  // Up to it no chain joins, and none ends.
  int32_t last_unchanged_row() const {
    int32_t change = next_ < list_->chain_count ? list_->chains()[next_].y : INT32_MAX;
    for (uint32_t place : order_) change = std::min(change, edges_[place].bottom);
    return change - 1;
  }

  // Whether the edges are still in order, and each two of them make a run that touches no other.
  bool lie_in_pairs() const {
    if (order_.size() % 2) return false;
    int64_t reach = INT64_MIN;
    for (size_t i = 0; i < order_.size(); i += 2) {
      const ScanEdge &a = edges_[order_[i]], &b = edges_[order_[i + 1]];
      const bool closes = even_odd_ || a.direction != b.direction;
      if (!closes || a.exit > b.exit || std::min(a.low, b.low) <= reach) return false;
      reach = int64_t{std::max(a.high, b.high)} + 1;
    }
    return true;
  }

  // For a row on which no chain ends. Most shapes lie in pairs on nearly all of them.
  template <typename Emit>
  bool emit_pairs(int32_t y, Emit&& emit) {
    if (!lie_in_pairs()) return emit_row(y, emit);
    for (size_t i = 0; i < order_.size(); i += 2) {
      const ScanEdge &a = edges_[order_[i]], &b = edges_[order_[i + 1]];
      if (!emit_clipped(y, std::min(a.low, b.low), std::max(a.high, b.high), emit)) return false;
    }
    return true;
  }

  template <typename Emit>
  bool emit_row(int32_t y, Emit&& emit) {
    if (order_.size() == 2) {  // by far the most shapes
      const ScanEdge &a = edges_[order_[0]], &b = edges_[order_[1]];
      if (a.bottom > y && b.bottom > y && a.direction != b.direction) {
        return emit_clipped(y, std::min(a.low, b.low), std::max(a.high, b.high), emit);
      }
    }
    row_.clear();
    if (!ended_chains(y) || !winding_runs()) return false;
    row_.finish();
    for (const PixelRun& run : row_) {
      if (!emit_clipped(y, run.x1, run.x2, emit)) return false;
    }
    return true;
  }

  // Chains on their last row paint what they touch and go.
  bool ended_chains(int32_t y) {
    size_t kept = 0;
    for (uint32_t place : order_) {
      const ScanEdge& edge = edges_[place];
      if (edge.bottom > y) {
        order_[kept++] = place;
      } else if (!free_.push(place) || !row_.add(edge.low, edge.high)) {
        return false;
      }
    }
    order_.truncate(kept);
    return true;
  }

  bool winding_runs() {
    sort_edges();
    int winding = 0;
    PixelRun run = {INT32_MAX, INT32_MIN};
    for (uint32_t place : order_) {
      const ScanEdge& edge = edges_[place];
      run.x1 = std::min(run.x1, edge.low);
      run.x2 = std::max(run.x2, edge.high);
      winding = even_odd_ ? winding ^ 1 : winding + edge.direction;
      if (winding) continue;
      if (!row_.add(run.x1, run.x2)) return false;
      run = {INT32_MAX, INT32_MIN};
    }
    // The edge that would end the run lies beyond the clip.
    return !winding || row_.add(run.x1, list_->right_clipped ? box_.x2 : run.x2);
  }

  // They are nearly in order from the row before, unless many have just joined.
  void sort_edges() {
    constexpr size_t kMany = 16;
    if (joined_ > kMany) {
      std::sort(order_.begin(), order_.end(), [this](uint32_t a, uint32_t b) {
        return edges_[a].exit != edges_[b].exit ? edges_[a].exit < edges_[b].exit : a < b;
      });
      return;
    }
    for (size_t i = 1; i < order_.size(); ++i) {
      uint32_t place = order_[i];
      int32_t exit = edges_[place].exit;
      size_t k = i;
      for (; k && edges_[order_[k - 1]].exit > exit; --k) order_[k] = order_[k - 1];
      order_[k] = place;
    }
  }

  template <typename Emit>
  bool emit_clipped(int32_t y, int32_t x1, int32_t x2, Emit&& emit) {
    x1 = std::max(x1, box_.x1);
    x2 = std::min(x2, box_.x2);
    return x1 > x2 || emit(y, x1, x2);
  }

  const edge_list* list_ = nullptr;
  bool even_odd_ = false;
  bool halves_ = false;
  pixel_box box_ = {};
  uint32_t next_ = 0;  // chain to join
  size_t joined_ = 0;  // on this row
  GrowingArray<ScanEdge, 16> edges_;
  GrowingArray<uint32_t, 32> order_;  // places in edges_, by where they leave the row before
  GrowingArray<uint32_t, 32> free_;   // places of chains that have ended
  RowRuns row_;
};

}  // namespace rip
