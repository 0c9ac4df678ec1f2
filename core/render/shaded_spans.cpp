// Walking the parts of a piece, and the planes of its channels.
#include "core/render/shaded_spans.h"

#include <utility>

namespace rip {

// Walks the tree of a shaded piece and turns its linear parts into planes that can be painted row
// by row. shade_piece_walk starts the recursion, which drops parts outside the window and gives
// the sink a ShadedTriangle for each linear one. Its constructor sorts the corners, and channel()
// relies on that order when it fits a plane to one channel's levels. same_for() then tells how
// long a level lasts along a row.
int64_t gouraud_channel::same_for(int64_t value) const {
  const int64_t now = level(value);
  // At a quarter level a pixel, a value exactly on a level has three further pixels before the
  // next one.
  if (x_step > 0 && now < high) return (((now + 1) << kShift) - 1 - value) / x_step;
  if (x_step < 0 && now > low) return (value - (now << kShift)) / -x_step;
  return INT32_MAX;
}

ShadedTriangle::ShadedTriangle(const ps_point (&corners)[3], const uint16_t* const (&levels)[3]) {
  int order[] = {0, 1, 2};
  // Three compared swaps sort the corners by y. The levels move with them but stay pointers, so
  // they must outlive the triangle.
  for (int i : {0, 1, 0}) {
    if (corners[order[i]].y > corners[order[i + 1]].y) std::swap(order[i], order[i + 1]);
  }
  for (int i = 0; i < 3; ++i) {
    p_[i] = {corners[order[i]].x + kPixelSlack, corners[order[i]].y + kPixelSlack};
    levels_[i] = levels[order[i]];
  }
  auto slope = [](ps_point a, ps_point b) { return b.y > a.y ? (b.x - a.x) / (b.y - a.y) : 0; };
  slopes_[0] = slope(p_[0], p_[2]);
  slopes_[1] = slope(p_[0], p_[1]);
  slopes_[2] = slope(p_[1], p_[2]);
  x_ = pixel(p_[0].x);
  y_ = pixel(p_[0].y);
}

gouraud_channel ShadedTriangle::channel(int place) const {
  constexpr double kOne = 1 << gouraud_channel::kShift;
  constexpr double kSteepest = 0x1p36;  // levels across the triangle's box that 64 bits hold
  const int32_t v0 = levels_[0][place], v1 = levels_[1][place], v2 = levels_[2][place];
  const ps_point a = {p_[1].x - p_[0].x, p_[1].y - p_[0].y};
  const ps_point b = {p_[2].x - p_[0].x, p_[2].y - p_[0].y};
  const double area = a.x * b.y - a.y * b.x;
  double gx = ((v1 - v0) * b.y - (v2 - v0) * a.y) / area;
  double gy = ((v2 - v0) * a.x - (v1 - v0) * b.x) / area;
  const double size = std::fabs(a.x) + std::fabs(b.x) + b.y + 2;
  // Written as a negation so that NaN, from a zero area, lands here as well as slopes that are too
  // steep.
  if (!((std::fabs(gx) + std::fabs(gy)) * size < kSteepest)) {
    // It is a line, and its colour changes along that.
    const bool first = a.x * a.x + a.y * a.y > b.x * b.x + b.y * b.y;
    const ps_point line = first ? a : b;
    // From level 10 to 18 along (4, 0), rise is 8 / 16 and gx is 2 levels a pixel. The lower bound
    // of 1 avoids dividing by zero when all corners coincide.
    const double rise = ((first ? v1 : v2) - v0) / std::max(line.x * line.x + line.y * line.y, 1.0);
    gx = rise * line.x;
    gy = rise * line.y;
  }
  const double base = v0 + gx * (x_ + 0.5 - p_[0].x) + gy * (y_ + 0.5 - p_[0].y) + 0.5;
  return {int64_t(base * kOne), int64_t(gx * kOne), int64_t(gy * kOne), std::min({v0, v1, v2}),
          std::max({v0, v1, v2})};
}

namespace {

struct PieceWalk {
  bool node(const ps_point (&corners)[3], const uint16_t* const (&levels)[3]);

  const pixel_box& window;
  ShadedTriangleSink& sink;
  size_t channels;
  // One cursor for the whole recursion: a node that returns true leaves it just behind its own
  // subtree.
  const uint16_t* next;
};

bool PieceWalk::node(const ps_point (&corners)[3], const uint16_t* const (&levels)[3]) {
  const auto kind = static_cast<PieceNode>(*next++);
  if (kind == PieceNode::outside) return true;
  pixel_box seen;
  const bool shows = intersect(triangle_bounds(corners[0], corners[1], corners[2]), window, seen);
  if (kind == PieceNode::linear) return !shows || sink.triangle({corners, levels});

  const uint16_t* middles = next + 2;
  // The two words hold the length of the rest of the subtree, low half first, counted from the
  // middles, so a hidden part is passed without visiting its children.
  if (!shows) return next = middles + (size_t{next[1]} << 16 | next[0]), true;
  next = middles + 3 * channels;
  // Points and levels share their indexes, with the middles of sides 01, 12 and 20 at 3, 4 and 5,
  // because kPieceParts picks from both.
  const ps_point points[] = {corners[0],
                             corners[1],
                             corners[2],
                             midpoint(corners[0], corners[1]),
                             midpoint(corners[1], corners[2]),
                             midpoint(corners[2], corners[0])};
  const uint16_t* const all[] = {levels[0], levels[1],          levels[2],
                                 middles,   middles + channels, middles + 2 * channels};
  for (const auto& [a, b, c] : kPieceParts) {
    if (!node({points[a], points[b], points[c]}, {all[a], all[b], all[c]})) return false;
  }
  return true;
}

}  // namespace

bool shade_piece_walk(const shade_piece_record& piece, const pixel_box& window,
                      ShadedTriangleSink& sink) {
  const uint16_t* words = piece.words().data();
  const size_t channels = piece.channels;
  // The corners' levels come first, a row of channels for each, and the root node follows them.
  return PieceWalk{window, sink, channels, words + 3 * channels}.node(
      piece.corners, {words, words + channels, words + 2 * channels});
}

}  // namespace rip
