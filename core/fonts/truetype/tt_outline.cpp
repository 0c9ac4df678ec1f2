// Walking contours. Between two points off the curve there is one on it that the font leaves out.
#include "core/fonts/truetype/tt_outline.h"

namespace rip {
namespace {

constexpr int64_t kFiner = kTtOutlineUnits / 64;

TtVector midpoint(TtVector a, TtVector b) {
  return {tt_wrap((int64_t{a.x} + b.x) >> 1), tt_wrap((int64_t{a.y} + b.y) >> 1)};
}

// Nothing is drawn outside of the box that the font gives for all its glyphs, but for what fitting
// to the grid adds: in small sizes it lifts accents above the box.
class Emitter {
 public:
  Emitter(const TtFont& font, const TtSize& size, GlyphOutline& outline);
  bool contour(std::span<const TtPoint> points);

 private:
  int32_t x_of(int64_t x) const { return tt_wrap(std::clamp<int64_t>(x, low_.x, high_.x)); }
  int32_t y_of(int64_t y) const { return tt_wrap(std::clamp<int64_t>(y, low_.y, high_.y)); }
  bool curve(TtVector from, TtVector control, TtVector to);

  GlyphOutline& outline_;
  TtVector low_ = {INT32_MIN, INT32_MIN};
  TtVector high_ = {INT32_MAX, INT32_MAX};
};

Emitter::Emitter(const TtFont& font, const TtSize& size, GlyphOutline& outline)
    : outline_(outline) {
  if (font.x_min >= font.x_max || font.y_min >= font.y_max) return;  // it gives none
  std::swap(low_, high_);
  auto scaled = [&](int32_t units) {
    return tt_wide_div(int64_t{units} * size.ppem,
                       int64_t{font.units_per_em} * (kFixedOne / kTtOutlineUnits));
  };
  for (int32_t x : {scaled(font.x_min), scaled(font.x_max)}) {
    for (int32_t y : {scaled(font.y_min), scaled(font.y_max)}) {
      TtVector corner = size.shape.matrix({x, y});
      low_ = {std::min(low_.x, corner.x), std::min(low_.y, corner.y)};
      high_ = {std::max(high_.x, corner.x), std::max(high_.y, corner.y)};
    }
  }
  constexpr int64_t kFitting = 2 * kTtOutlineUnits;
  low_ = {tt_saturate(low_.x - kFitting), tt_saturate(low_.y - kFitting)};
  high_ = {tt_saturate(high_.x + kFitting), tt_saturate(high_.y + kFitting)};
}

bool Emitter::curve(TtVector from, TtVector control, TtVector to) {
  auto third = [](int64_t end, int64_t middle) {
    int64_t sum = (end + 2 * middle) * kFiner;
    return (sum + (sum < 0 ? -1 : 1)) / 3;
  };
  return outline_.curveto(
      {x_of(third(from.x, control.x)), x_of(third(to.x, control.x)), x_of(to.x * kFiner)},
      {y_of(third(from.y, control.y)), y_of(third(to.y, control.y)), y_of(to.y * kFiner)});
}

// Each point stands for the segment that it ends or bends. The first one's is drawn last.
bool Emitter::contour(std::span<const TtPoint> points) {
  const size_t count = points.size();
  auto end_of = [&](size_t i) {
    const TtPoint& next = points[i + 1 == count ? 0 : i + 1];
    if (points[i].on_curve) return points[i].current;
    return next.on_curve ? next.current : midpoint(points[i].current, next.current);
  };
  TtVector at = end_of(0);
  if (!outline_.moveto(x_of(at.x * kFiner), y_of(at.y * kFiner))) return false;
  for (size_t before = 0; before < count; ++before) {
    size_t i = before + 1 == count ? 0 : before + 1;
    TtVector to = end_of(i);
    if (!points[i].on_curve) {
      if (!curve(at, points[i].current, to)) return false;
    } else if (points[before].on_curve) {
      if (!outline_.lineto(x_of(to.x * kFiner), y_of(to.y * kFiner))) return false;
    }
    at = to;
  }
  return outline_.closepath();
}

}  // namespace

bool tt_emit_glyph(const TtFont& font, const TtSize& size, const TtZone& glyph,
                   GlyphOutline& outline) {
  if (TtMatrix rest = size.shape.unstretched(size.shape.matrix); rest != TtMatrix()) {
    for (TtPoint& p : glyph.points) p.current = rest(p.current);
  }
  Emitter emitter(font, size, outline);
  size_t start = 0;
  for (size_t end : glyph.contour_ends) {
    if (end > start && !emitter.contour(glyph.points.subspan(start, end + 1 - start))) return false;
    start = end + 1;
  }
  return true;
}

}  // namespace rip
