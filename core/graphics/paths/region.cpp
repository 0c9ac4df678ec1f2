// Intersecting areas by a sweep down the page. Between two events - an edge begins, ends or crosses
// its neighbour - the edges keep their order, so what lies inside is a row of trapezoids.
#include "core/graphics/paths/region.h"

#include <algorithm>
#include <cmath>

#include "core/graphics/paths/path_shape.h"
#include "core/graphics/paths/region_outline.h"
#include "core/interp/errors.h"
#include "memory/growing_array.h"

namespace rip {

namespace {

// Edges this near to each other have met: their slopes say which goes on to the left.
constexpr double kSamePlace = 1e-5;
// The least height of a band, so that rounding at a crossing can't hold up the sweep.
constexpr double kLeastHeight = 1e-6;

struct Edge {
  double x0, y0, y1;  // downwards
  double slope;       // dx for a dy of 1
  uint32_t area;
  int direction;
  // The piece to the right of this edge that is still growing.
  const Edge* right;
  double piece_top;

  double x_at(double y) const { return x0 + (y - y0) * slope; }
};

struct Area {
  FillRule rule;
  bool outside;
  int winding = 0;

  bool inside() const {
    bool in = rule == kFillEvenOdd ? winding & 1 : winding != 0;
    return in != outside;
  }
};

size_t count_segments(std::span<const region_area> areas) {
  size_t count = 0;
  for (const region_area& area : areas) {
    for (const subpath_record* s = area.path; s; s = s->next) {
      for (const path_segment* p = s->first; p; p = p->next) ++count;
    }
  }
  return count;
}

class Sweep {
 public:
  Sweep(double y1, double y2) : top_(y1), end_(y2) {}

  bool prepare(std::span<const region_area> areas) {
    size_t most = count_segments(areas);
    edges_ = pool_array<Edge>(mm_pool_temp, most);
    active_ = pool_array<Edge*>(mm_pool_temp, most);
    areas_ = pool_array<Area>(mm_pool_temp, areas.size());
    if ((most && (!edges_ || !active_)) || !areas_) return raise_error(PsError::VMerror);
    for (size_t i = 0; i < areas.size(); ++i) {
      areas_[i] = {areas[i].rule, areas[i].outside};
      missing_ += !areas_[i].inside();
      for (const subpath_record* s = areas[i].path; s; s = s->next) {
        for (const path_segment* p = s->first; p->next; p = p->next) {
          add_edge(p->point(), p->next->point(), static_cast<uint32_t>(i));
        }
      }
    }
    std::sort(edges_.get(), edges_.get() + edge_count_,
              [](const Edge& a, const Edge& b) { return a.y0 < b.y0; });
    return true;
  }

  bool run() {
    while (next_ < edge_count_ || active_count_ > 0) {
      if (++bands_ % 1024 == 0 && !check_interrupt()) return false;
      if (active_count_ == 0) top_ = std::max(top_, edges_[next_].y0);
      if (top_ >= end_) break;
      while (next_ < edge_count_ && edges_[next_].y0 <= top_) activate(edges_[next_++]);
      sort_active();
      if (!emit_band()) return false;
      top_ = band_bottom();
      if (!retire()) return false;
    }
    for (size_t i = 0; i < active_count_; ++i) {
      if (!close_piece(*active_[i], top_)) return false;
    }
    return true;
  }

  std::span<const trapezoid> pieces() const { return {pieces_.data(), pieces_.size()}; }

 private:
  void add_edge(ps_point from, ps_point to, uint32_t area) {
    int direction = from.y < to.y ? 1 : -1;
    if (direction < 0) std::swap(from, to);
    if (!(from.y < end_ && to.y > top_ && to.y > from.y)) return;
    edges_[edge_count_++] = {from.x, from.y,    to.y,    (to.x - from.x) / (to.y - from.y),
                             area,   direction, nullptr, 0};
  }

  void activate(Edge& edge) {
    if (edge.y1 > top_) active_[active_count_++] = &edge;
  }

  bool left_of(const Edge& a, const Edge& b) const {
    double xa = a.x_at(top_), xb = b.x_at(top_);
    if (std::fabs(xa - xb) >= kSamePlace) return xa < xb;
    return a.slope < b.slope;
  }

  // Nearly sorted already, but for the edges that have just crossed or begun.
  void sort_active() {
    for (size_t i = 1; i < active_count_; ++i) {
      Edge* edge = active_[i];
      size_t j = i;
      for (; j > 0 && left_of(*edge, *active_[j - 1]); --j) active_[j] = active_[j - 1];
      active_[j] = edge;
    }
  }

  double band_bottom() const {
    double bottom = next_ < edge_count_ ? std::min(end_, edges_[next_].y0) : end_;
    for (size_t i = 0; i < active_count_; ++i) bottom = std::min(bottom, active_[i]->y1);
    double crossing = bottom;
    const double least =
        std::max(kLeastHeight, std::fabs(top_) * 1e-15);  // far out it would be lost
    for (size_t i = 1; i < active_count_; ++i) {
      const Edge &a = *active_[i - 1], &b = *active_[i];
      if (a.slope <= b.slope) continue;
      double height = (b.x_at(top_) - a.x_at(top_)) / (a.slope - b.slope);
      crossing = std::min(crossing, top_ + std::max(height, least));
    }
    return crossing;
  }

  // The pieces of this band, each joined to the one above between the same edges.
  bool emit_band() {
    Edge* left = nullptr;
    for (size_t i = 0; i < active_count_; ++i) {
      Edge& edge = *active_[i];
      Area& area = areas_[edge.area];
      missing_ -= !area.inside();
      area.winding += edge.direction;
      missing_ += !area.inside();
      if (!left && missing_ == 0) {
        left = &edge;
        continue;
      }
      if (left && missing_ > 0) {
        if (left->right != &edge) {
          if (!close_piece(*left, top_)) return false;
          left->right = &edge;
          left->piece_top = top_;
        }
        left = nullptr;
      }
      // Nothing begins to the right of this edge any more.
      if (!close_piece(edge, top_)) return false;
    }
    return true;
  }

  bool close_piece(Edge& left, double bottom) {
    const Edge* right = left.right;
    left.right = nullptr;
    double top = left.piece_top;
    if (!right || bottom <= top) return true;
    trapezoid piece{
        top, bottom, left.x_at(top), right->x_at(top), left.x_at(bottom), right->x_at(bottom)};
    piece.top_right = std::max(piece.top_left, piece.top_right);
    piece.bottom_right = std::max(piece.bottom_left, piece.bottom_right);
    return pieces_.push(piece);
  }

  bool retire() {
    size_t kept = 0;
    for (size_t i = 0; i < active_count_; ++i) {
      Edge& edge = *active_[i];
      bool right_ends = edge.right && edge.right->y1 <= top_;
      if ((edge.y1 <= top_ || right_ends) && !close_piece(edge, top_)) return false;
      if (edge.y1 > top_) active_[kept++] = &edge;
    }
    active_count_ = kept;
    return true;
  }

  double top_;
  double end_;
  PoolArray<Edge> edges_;
  PoolArray<Edge*> active_;
  PoolArray<Area> areas_;
  size_t edge_count_ = 0;
  size_t next_ = 0;
  size_t active_count_ = 0;
  int missing_ = 0;  // areas that the sweep is not inside of
  uint32_t bands_ = 0;
  GrowingArray<trapezoid, 16> pieces_;
};

// A triangle where one of the level sides has no length; nothing where neither has.
bool append_piece(const trapezoid& t, path_record& out) {
  bool point_above = t.top_right - t.top_left < kSamePlace;
  bool point_below = t.bottom_right - t.bottom_left < kSamePlace;
  if (point_above && point_below) return true;
  ps_point corners[4];
  int count = 0;
  corners[count++] = {t.top_left, t.top};
  if (!point_above) corners[count++] = {t.top_right, t.top};
  corners[count++] = {t.bottom_right, t.bottom};
  if (!point_below) corners[count++] = {t.bottom_left, t.bottom};
  return path_append_polygon(out, corners, count);
}

}  // namespace

bool intersect_areas(std::span<const region_area> areas, double y1, double y2, bool joined,
                     path_record& out) {
  Sweep sweep(y1, y2);
  if (!sweep.prepare(areas) || !sweep.run()) return false;
  if (joined) return join_trapezoids(sweep.pieces(), out);
  for (const trapezoid& piece : sweep.pieces()) {
    if (!append_piece(piece, out)) return false;
  }
  return true;
}

}  // namespace rip
