// A patch is halved until its parts have straight sides, and those are quartered until two
// triangles give their colours.
//
// Parts of different sizes don't meet exactly. But each stays within less than half a pixel of the
// true surface, and a pixel is painted when it is touched: so none fits into a crack, whether that
// lies within a patch or between two.
#include <algorithm>

#include "core/dl/shading/shade_piece.h"
#include "core/dl/shading/shading_builders.h"
#include "core/interp/errors.h"
#include "memory/growing_array.h"

namespace rip {

namespace {

// Of control points from their places on a straight line. The curve strays by 3/4 of that at most.
constexpr double kFlat = 0.6;
constexpr int kMostHalvings = 30;

// A patch that is far larger than any page shows little of itself, unless it is folded onto the
// page along a whole curve: that would be followed for ever.
constexpr double kHuge = 1 << 20;
constexpr int32_t kMostParts = 1 << 23, kMostPartsOfHuge = 1 << 12;

enum Direction { kU, kV };

struct PatchPart {
  ps_point points[16];  // row by row
  Interval range[2];    // of u and v
  int halvings[2];

  // The i-th point of one of the four curves that run in a direction.
  ps_point& at(Direction along, int curve, int i) {
    return along == kU ? points[4 * i + curve] : points[4 * curve + i];
  }
};

struct Leaf {
  ps_point corners[4];  // in the order of the patch's own
  Interval range[2];

  // Where a patch folds, higher v lies on top, and then higher u.
  auto order() const {
    return std::pair(range[kV].low + range[kV].high, range[kU].low + range[kU].high);
  }
};

double cross(ps_point from, ps_point a, ps_point b) {
  return (a.x - from.x) * (b.y - from.y) - (a.y - from.y) * (b.x - from.x);
}

double squared_distance(ps_point a, ps_point b) {
  return (a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y);
}

bool meets(std::span<const ps_point> points, const pixel_box& clip) {
  auto any = [&](auto&& test) { return std::ranges::any_of(points, test); };
  return any([&](ps_point p) { return p.x >= clip.x1 - 1; }) &&
         any([&](ps_point p) { return p.x <= clip.x2 + 1; }) &&
         any([&](ps_point p) { return p.y >= clip.y1 - 1; }) &&
         any([&](ps_point p) { return p.y <= clip.y2 + 1; });
}

// Squared.
double bend(PatchPart& part, Direction along) {
  double most = 0;
  for (int curve = 0; curve < 4 && part.halvings[along] < kMostHalvings; ++curve) {
    const ps_point first = part.at(along, curve, 0), last = part.at(along, curve, 3);
    for (int i : {1, 2}) {
      const ps_point straight = {first.x + (last.x - first.x) * i / 3,
                                 first.y + (last.y - first.y) * i / 3};
      most = std::max(most, squared_distance(part.at(along, curve, i), straight));
    }
  }
  return most;
}

// The part becomes its own first half.
PatchPart shading_patch_split(PatchPart& part, Direction along) {
  ++part.halvings[along];
  PatchPart second = part;
  part.range[along].high = second.range[along].low =
      (part.range[along].low + part.range[along].high) / 2;
  for (int curve = 0; curve < 4; ++curve) {
    for (int step = 1; step < 4; ++step) {
      for (int i = 0; i < 4 - step; ++i) {
        ps_point& point = second.at(along, curve, i);
        point = midpoint(point, second.at(along, curve, i + 1));
      }
      part.at(along, curve, step) = second.at(along, curve, 0);
    }
  }
  return second;
}

using Quad = const shading_vertex* [4];

class PatchPainter {
 public:
  PatchPainter(const shading_patch& patch, shading_params& params)
      : patch_(patch), params_(params) {}
  bool paint();

 private:
  bool may_go_on() {
    return shading_poll() && (--parts_left_ >= 0 || raise_error(PsError::limitcheck));
  }
  bool shading_patch_subdivide(PatchPart part);
  bool shading_patch_leaf(const Leaf& leaf);
  bool triangles_will_do(const Quad& quad, shading_vertex& centre, bool& will_do) const;
  bool shading_patch_leaf_paint(const Quad& given, int halvings);

  const shading_patch& patch_;
  shading_params& params_;
  GrowingArray<Leaf, 32> leaves_;
  int32_t parts_left_ = kMostParts;
};

bool PatchPainter::shading_patch_subdivide(PatchPart part) {
  while (meets(part.points, params_.clip())) {
    const double u = bend(part, kU), v = bend(part, kV);
    if (!(std::max(u, v) > kFlat * kFlat)) {
      const auto& p = part.points;
      return leaves_.push({{p[0], p[3], p[15], p[12]}, {part.range[kU], part.range[kV]}});
    }
    if (!may_go_on() || !shading_patch_subdivide(shading_patch_split(part, u > v ? kU : kV))) {
      return false;
    }
  }
  return true;
}

bool PatchPainter::shading_patch_leaf(const Leaf& leaf) {
  const auto [a, b, c, d] = patch_.corners;
  shading_vertex corners[4];
  for (int i = 0; i < 4; ++i) {
    const double u = i < 2 ? leaf.range[kU].low : leaf.range[kU].high;
    const double v = i == 0 || i == 3 ? leaf.range[kV].low : leaf.range[kV].high;
    shading_mix_vertices(params_, {(1 - u) * (1 - v), (1 - u) * v, u * v, u * (1 - v)},
                         {a, b, c, d}, corners[i]);
    corners[i].at = leaf.corners[i];
  }
  return shading_patch_leaf_paint({&corners[0], &corners[1], &corners[2], &corners[3]}, 0);
}

// The triangles have the side from corner 0 to corner 2 in common. They differ most from the
// quadrilateral in its centre.
bool PatchPainter::triangles_will_do(const Quad& quad, shading_vertex& centre,
                                     bool& will_do) const {
  const auto [a, b, c, d] = quad;
  const double right = cross(a->at, b->at, c->at), left = cross(a->at, c->at, d->at);
  const bool folded =
      right * left < 0 || cross(b->at, c->at, d->at) * cross(b->at, d->at, a->at) < 0;
  will_do = !folded || squared_distance(centre.at, midpoint(a->at, c->at)) <= kFlat * kFlat / 4;
  if (!will_do) return true;

  const shading_vertex* third = cross(a->at, centre.at, c->at) * right > 0 ? b : d;
  const double area = cross(a->at, third->at, c->at);
  shading_vertex painted;
  if (folded || area == 0) {
    shading_mix_vertices(params_, {0.5, 0.5}, {a, c}, painted);
  } else {
    const double wa = cross(centre.at, third->at, c->at) / area;
    const double wc = cross(a->at, third->at, centre.at) / area;
    shading_mix_vertices(params_, {wa, 1 - wa - wc, wc}, {a, third, c}, painted);
  }
  if (!params_.functions.empty()) {
    // An edge between two colours has to lie within a pixel of its place.
    const auto [low, high] = std::minmax({a->values[0], b->values[0], c->values[0], d->values[0]});
    const double size = std::sqrt(squared_distance(b->at, d->at));
    will_do = std::fabs(painted.values[0] - centre.values[0]) * size <= high - low;
    return true;
  }
  if (!shading_vertex_color(params_, painted) || !shading_vertex_color(params_, centre))
    return false;
  will_do = shading_colors_match(params_, painted.levels, centre.levels);
  return true;
}

bool PatchPainter::shading_patch_leaf_paint(const Quad& given, int halvings) {
  const auto [a, b, c, d] = given;
  const ps_point corners[] = {a->at, b->at, c->at, d->at};
  if (!meets(corners, params_.clip())) return true;
  const int turn = squared_distance(a->at, c->at) > squared_distance(b->at, d->at);
  const Quad quad = {given[turn], given[turn + 1], given[turn + 2], given[(turn + 3) % 4]};
  bool done = halvings == kMostHalvings ||
              (shading_side_is_small(a->at, b->at) && shading_side_is_small(b->at, c->at) &&
               shading_side_is_small(c->at, d->at) && shading_side_is_small(d->at, a->at));
  shading_vertex centre, sides[4];
  shading_mix_vertices(params_, {0.25, 0.25, 0.25, 0.25}, {a, b, c, d}, centre);
  if (!may_go_on() || (!done && !triangles_will_do(quad, centre, done))) return false;
  if (done) {
    return shading_triangle(*quad[0], *quad[2], *quad[3], params_) &&
           shading_triangle(*quad[0], *quad[1], *quad[2], params_);
  }
  for (int i = 0; i < 4; ++i) {
    shading_mix_vertices(params_, {0.5, 0.5}, {given[i], given[(i + 1) % 4]}, sides[i]);
  }
  const Quad parts[] = {{a, &sides[0], &centre, &sides[3]},
                        {&sides[3], &centre, &sides[2], d},
                        {&sides[0], b, &sides[1], &centre},
                        {&centre, &sides[1], c, &sides[2]}};
  return std::ranges::all_of(
      parts, [&](const Quad& part) { return shading_patch_leaf_paint(part, halvings + 1); });
}

bool PatchPainter::paint() {
  PatchPart whole = {{}, {{0, 1}, {0, 1}}, {0, 0}};
  for (int i = 0; i < 4; ++i) std::ranges::copy(patch_.points[i], &whole.points[4 * i]);
  for (ps_point point : whole.points) {
    if (squared_distance(point, whole.points[0]) > kHuge * kHuge) parts_left_ = kMostPartsOfHuge;
  }
  if (!shading_patch_subdivide(whole)) return false;
  std::ranges::sort(leaves_, {}, &Leaf::order);
  return std::ranges::all_of(leaves_,
                             [this](const Leaf& leaf) { return shading_patch_leaf(leaf); });
}

}  // namespace

bool shading_patch_paint(const shading_patch& patch, shading_params& params) {
  return PatchPainter(patch, params).paint();
}

}  // namespace rip
