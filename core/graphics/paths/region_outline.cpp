// Joining trapezoids: sides stay, level boundaries stay where only one of two neighbours lies, and
// what is left forms closed lines.
#include "core/graphics/paths/region_outline.h"

#include <algorithm>
#include <cmath>

#include "core/graphics/paths/path_shape.h"
#include "memory/growing_array.h"

namespace rip {

namespace {

// Runs so that the inside lies to one hand all the way round.
struct Side {
  ps_point from;
  ps_point to;
  bool used;
};

bool before(ps_point a, ps_point b) {
  return a.y != b.y ? a.y < b.y : a.x < b.x;
}

// Where the inside begins or ends along a level line: below it for tops, above it for bottoms.
struct Step {
  double y;
  double x;
  int below;
  int above;
};

class Outliner {
 public:
  bool add(const trapezoid& t) {
    return side({t.top_right, t.top}, {t.bottom_right, t.bottom}) &&
           side({t.bottom_left, t.bottom}, {t.top_left, t.top}) &&
           steps_.push({t.top, t.top_left, 1, 0}) && steps_.push({t.top, t.top_right, -1, 0}) &&
           steps_.push({t.bottom, t.bottom_left, 0, 1}) &&
           steps_.push({t.bottom, t.bottom_right, 0, -1});
  }

  bool finish(path_record& out) {
    if (!level_sides()) return false;
    std::sort(sides_.begin(), sides_.end(),
              [](const Side& a, const Side& b) { return before(a.from, b.from); });
    for (Side& first : sides_) {
      if (!first.used && !trace(first, out)) return false;
    }
    return true;
  }

 private:
  bool side(ps_point from, ps_point to) {
    return (from.x == to.x && from.y == to.y) || sides_.push({from, to, false});
  }

  bool level_sides() {
    std::sort(steps_.begin(), steps_.end(),
              [](const Step& a, const Step& b) { return a.y != b.y ? a.y < b.y : a.x < b.x; });
    int below = 0, above = 0;
    for (size_t i = 0; i + 1 < steps_.size(); ++i) {
      const Step &step = steps_[i], &next = steps_[i + 1];
      below += step.below;
      above += step.above;
      if (step.y != next.y) continue;
      ps_point left{step.x, step.y}, right{next.x, step.y};
      // Neighbours may overlap by a rounding error. Each still needs all of its sides, or the lines
      // would not close.
      for (int more = below - above; more > 0; --more) {
        if (!side(left, right)) return false;
      }
      for (int more = above - below; more > 0; --more) {
        if (!side(right, left)) return false;
      }
    }
    return true;
  }

  // The next side from a point on; where several meet any of them leads round and back.
  Side* leaving(ps_point p) {
    Side* found = std::lower_bound(sides_.begin(), sides_.end(), p,
                                   [](const Side& s, ps_point q) { return before(s.from, q); });
    while (found != sides_.end() && found->used && !before(p, found->from)) ++found;
    return found != sides_.end() && !before(p, found->from) ? found : nullptr;
  }

  bool trace(Side& first, path_record& out) {
    points_.clear();
    for (Side* side = &first; side; side = leaving(side->to)) {
      side->used = true;
      if (!add_point(side->from)) return false;
    }
    if (!add_point(points_[0])) return false;  // for the last corner's sake
    points_.pop();
    if (points_.size() < 3) return true;
    return path_append_polygon(out, points_.data(), static_cast<int>(points_.size()));
  }

  // Points on the way from one corner to the next are left out.
  bool add_point(ps_point p) {
    size_t count = points_.size();
    if (count >= 2) {
      ps_point a = points_[count - 2], &b = points_[count - 1];
      double cross = (b.x - a.x) * (p.y - b.y) - (b.y - a.y) * (p.x - b.x);
      if (std::fabs(cross) <= 0.01) {
        b = p;
        return true;
      }
    }
    return points_.push(p);
  }

  GrowingArray<Side, 32> sides_;
  GrowingArray<Step, 32> steps_;
  GrowingArray<ps_point, 32> points_;
};

}  // namespace

bool join_trapezoids(std::span<const trapezoid> pieces, path_record& out) {
  Outliner outliner;
  for (const trapezoid& piece : pieces) {
    if (!outliner.add(piece)) return false;
  }
  return outliner.finish(out);
}

}  // namespace rip
