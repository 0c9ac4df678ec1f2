// Paths cut into chains that run down the page.
#include "core/graphics/paths/edge_builder.h"

#include <algorithm>
#include <array>
#include <climits>
#include <new>

#include "core/dl/display_list.h"
#include "core/graphics/gstate.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/interp/errors.h"

namespace rip {

namespace {

// Turns a path into a sorted list of chains, each a row of line segments that never turns back
// vertically. PathFeeder walks the subpaths, flattens curves and closes open pieces; EdgeBuilder
// rounds the points to pixels, drops what the clip makes needless and gathers segments until the
// direction turns. end_chain then files them from top to bottom as packed runs, and
// edge_list_close must come last, to file the open chain and copy everything into one block. A
// failure in a moveto, which returns nothing, is kept in failed_ for the later calls.
int32_t reachable(int32_t v) {
  return std::clamp(v, -kFarthest, kFarthest);
}

// Inside out, so that the first point put into it sets all four sides.
constexpr pixel_box kNoExtents = {INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};

void extend(pixel_box& box, int32_t x, int32_t y) {
  box.x1 = std::min(box.x1, x);
  box.y1 = std::min(box.y1, y);
  box.x2 = std::max(box.x2, x);
  box.y2 = std::max(box.y2, y);
}

}  // namespace

void EdgeBuilder::edge_moveto(int32_t x, int32_t y) {
  if (chain_open_ && !end_chain()) failed_ = true;  // for the next call that can say so
  x_ = reachable(x);
  y_ = reachable(y);
  // The next chain to be filed is marked as starting a piece; end_chain then clears this.
  lifted_ = true;
}

// What is left of the clip stays: its winding counts for everything to its right.
bool EdgeBuilder::outside(int32_t x, int32_t y) {
  // Both ends must lie beyond the same side. With the clip's x2 at 100, a line from x 120 to 150
  // is dropped and noted, while one from 120 to 90 is kept whole.
  if ((y_ < clip_.y1 && y < clip_.y1) || (y_ > clip_.y2 && y > clip_.y2)) return true;
  if (x_ <= clip_.x2 || x <= clip_.x2) return false;
  right_clipped_ = true;
  return true;
}

bool EdgeBuilder::fill_edge_lineto(int32_t x, int32_t y) {
  if (failed_) return false;
  x = reachable(x);
  y = reachable(y);
  if (outside(x, y)) {
    // The next segment kept will not join on to this chain, so it ends here, before the position
    // moves on.
    if (chain_open_ && !end_chain()) return false;
    x_ = x;
    y_ = y;
    return true;
  }
  Segment segment = {x - x_, y - y_};
  if (chain_open_) {
    // Without an open chain a segment of no length does go in, so that a piece of a single point
    // still leaves a chain.
    if (segment.dx == 0 && segment.dy == 0) return true;
    int turn = segment.dy > 0 ? 1 : segment.dy < 0 ? -1 : 0;
    // Negative only when up meets down; flat segments fit either way. Steps in y of 5, 0 and 3
    // share a chain, and a following -2 files it and starts another.
    if (turn * direction_ < 0 && !end_chain()) return false;
  }
  // Tested afresh, as the turn above may just have closed the chain.
  if (!chain_open_) {
    chain_open_ = true;
    start_x_ = x_;
    start_y_ = y_;
    direction_ = 0;
    segments_.clear();
  }
  if (segment.dy) direction_ = segment.dy > 0 ? 1 : -1;
  x_ = x;
  y_ = y;
  return segments_.push(segment);
}

void EdgeBuilder::move_to(ps_point point) {
  exact_ = point;
  edge_moveto(device_pixel(point.x), device_pixel(point.y));
}

bool EdgeBuilder::line_to(ps_point point) {
  // The detour starts from exact_, so it has to come before that is replaced.
  if (!(within_reach(exact_) && within_reach(point)) && !far_line_to(point)) return false;
  exact_ = point;
  return fill_edge_lineto(device_pixel(point.x), device_pixel(point.y));
}

// Far coordinates are pulled in each on its own, which would bend the line. So it gets a corner
// wherever it crosses one of the limits: what lies inside them then keeps its direction, and the
// rest runs along them, which leaves every winding number as it was.
bool EdgeBuilder::far_line_to(ps_point point) {
  // Measured from the nearer end, which huge numbers would swallow.
  auto size = [](ps_point p) { return std::fabs(p.x) + std::fabs(p.y); };
  const bool backwards = size(point) < size(exact_);
  const ps_point from = backwards ? point : exact_, to = backwards ? exact_ : point;
  const ps_point step = {to.x - from.x, to.y - from.y};
  std::array<double, 4> cuts;
  size_t count = 0;
  for (double limit : {-kFarthest, kFarthest}) {
    // A line along an axis divides by zero here; the infinity or NaN that results fails the test
    // below. Two limits on two axes give at most four cuts. A line from x 0 to twice the limit is
    // cut at t = 0.5.
    for (double t : {(limit - from.x) / step.x, (limit - from.y) / step.y}) {
      if (t > 0 && t < 1) cuts[count++] = t;
    }
  }
  std::stable_sort(cuts.begin(), cuts.begin() + count);
  for (size_t i = 0; i < count; ++i) {
    // The cuts are sorted from the nearer end, so they are taken in reverse when the path runs
    // towards it.
    double t = cuts[backwards ? count - 1 - i : i];
    if (!fill_edge_lineto(device_pixel(from.x + t * step.x), device_pixel(from.y + t * step.y))) {
      return false;
    }
  }
  return true;
}

bool EdgeBuilder::add_run(int32_t dx, int32_t dy) {
  // The short form has dx in the upper half and dy in the lower: 3 and 10 make 0x0003000A. A dx of
  // 40,000 needs the long form of three words. dy is not negative here, since end_chain has turned
  // upward segments round.
  if (dx > SHRT_MIN && dx <= SHRT_MAX && dy <= USHRT_MAX) {
    return runs_.push(static_cast<uint32_t>(dx) << 16 | static_cast<uint32_t>(dy));
  }
  return runs_.push(kLongRun) && runs_.push(static_cast<uint32_t>(dx)) &&
         runs_.push(static_cast<uint32_t>(dy));
}

// Files the segments from top to bottom, whichever way the path went.
bool EdgeBuilder::end_chain() {
  edge_chain chain = {};
  // An upward chain starts at its last point, with its segments reversed and negated. From (0, 10)
  // by (4, 6) to (5, 0) it is filed at x 5, y 0, bottom 10, with the runs (-1, 6) and (-4, 4).
  bool up = direction_ < 0;
  chain.x = up ? x_ : start_x_;
  chain.y = up ? y_ : start_y_;
  chain.bottom = up ? start_y_ : y_;
  chain.direction = up ? -1 : 1;
  chain.starts_piece = lifted_;
  chain.order = static_cast<uint32_t>(chains_.size());
  chain.first_run = static_cast<uint32_t>(runs_.size());
  size_t count = segments_.size();
  for (size_t i = 0; i < count; ++i) {
    Segment segment = segments_[up ? count - 1 - i : i];
    if (!add_run(up ? -segment.dx : segment.dx, up ? -segment.dy : segment.dy)) return false;
  }
  chain.end_run = static_cast<uint32_t>(runs_.size());
  if (!chains_.push(chain)) return false;
  chain_open_ = false;
  lifted_ = false;
  return true;
}

namespace {

pixel_box chain_extents(const edge_chain* chains, size_t count, const uint32_t* runs) {
  pixel_box box = kNoExtents;
  for (size_t i = 0; i < count; ++i) {
    const edge_chain& chain = chains[i];
    int32_t x = chain.x;
    extend(box, x, chain.y);
    // Top and bottom bound y, because a chain never turns back; x can swing either way and has to
    // be followed through the runs.
    extend(box, x, chain.bottom);
    for (uint32_t run = chain.first_run; run < chain.end_run; ++run) {
      if (runs[run] == kLongRun) {
        x += static_cast<int32_t>(runs[run + 1]);
        // Skips the two words after the mark, together with the loop's own step.
        run += 2;
      } else {
        // The shift keeps the sign: 0xFFFF0002 gives -1.
        x += static_cast<int32_t>(runs[run]) >> 16;
      }
      box.x1 = std::min(box.x1, x);
      box.x2 = std::max(box.x2, x);
    }
  }
  return box;
}

}  // namespace

bool EdgeBuilder::edge_list_close(edge_list*& list) {
  list = nullptr;
  if (failed_ || (chain_open_ && !end_chain())) return false;
  // Success with a null list means that there are no edges; callers must tell it from failure by
  // the result.
  if (chains_.empty()) return true;
  size_t size =
      sizeof(edge_list) + chains_.size() * sizeof(edge_chain) + runs_.size() * sizeof(uint32_t);
  void* block = mm_alloc(mm_pool_dl, size);
  if (!block) return false;
  // Chains refer to their runs by index, so sorting them leaves the runs in place. Those with the
  // same top keep the order in which they were filed.
  std::sort(chains_.begin(), chains_.end(), [](const edge_chain& a, const edge_chain& b) {
    return a.y != b.y ? a.y < b.y : a.order < b.order;
  });
  list = new (block)
      edge_list{size, static_cast<uint32_t>(chains_.size()), static_cast<uint32_t>(runs_.size()),
                chain_extents(chains_.data(), chains_.size(), runs_.data()), right_clipped_};
  std::copy(chains_.begin(), chains_.end(), const_cast<edge_chain*>(list->chains()));
  std::copy(runs_.begin(), runs_.end(), const_cast<uint32_t*>(list->runs()));
  return true;
}

namespace {

// Feeds a path to a builder, piece by piece.
class PathFeeder {
 public:
  explicit PathFeeder(EdgeBuilder& builder) : builder_(builder) {}

  bool feed(const subpath_record& subpath) {
    // The inner feed takes the pointer by reference and leaves it on the last segment of a curve,
    // from where this loop steps on.
    for (const path_segment* segment = subpath.first; segment; segment = segment->next) {
      if (!feed(segment)) return false;
    }
    return close();
  }

 private:
  bool line_to(ps_point point) {
    last_ = point;
    return builder_.line_to(point);
  }
  // A moveto with nothing drawn after it adds no edge.
  bool close() { return !drawn_ || line_to(start_); }

  // Takes the further segments of a curve as well.
  bool feed(const path_segment*& segment) {
    auto line = [this](ps_point point) { return line_to(point); };
    switch (segment->type) {
      case seg_moveto:
      case seg_implicit_moveto:
        if (!close()) return false;
        drawn_ = false;
        start_ = last_ = segment->point();
        builder_.move_to(last_);
        return true;
      case seg_curveto: {
        drawn_ = true;
        const path_segment* second = segment->next;
        ps_point curve[4] = {last_, segment->point(), second->point(), second->next->point()};
        segment = second->next;
        return flatten_cubic(curve, line);
      }
      case seg_conic: {
        drawn_ = true;
        ps_point curve[3] = {last_, segment->point(), segment->next->point()};
        // A conic takes three segments: two points and one whose x goes to flatten_conic, so the
        // pointer must move on before x is read.
        segment = segment->next->next;
        return flatten_conic(curve, segment->x, line);
      }
      default:
        drawn_ = true;
        return line_to(segment->point());
    }
  }

  EdgeBuilder& builder_;
  ps_point start_ = {};
  ps_point last_ = {};
  bool drawn_ = false;
};

}  // namespace

bool path_to_edge_list(const subpath_record* path, edge_list*& list) {
  return path_to_edge_list(path, current_gstate->clip.box, list);
}

bool path_to_edge_list(const subpath_record* path, const pixel_box& clip, edge_list*& list) {
  list = nullptr;
  EdgeBuilder builder(clip);
  PathFeeder feeder(builder);
  for (; path; path = path->next) {
    // Asked once for every subpath; an interrupt leaves the list null.
    if (!check_interrupt()) return false;
    if (!feeder.feed(*path)) return false;
  }
  return builder.edge_list_close(list);
}

}  // namespace rip
