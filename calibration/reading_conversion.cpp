// Lookups in curves, and the dot areas of Murray and Davies.
#include "calibration/reading_conversion.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

using Column = float CurvePoint::*;

// Converts between instrument readings and light through a table of points, which lookup reads in
// either direction along straight lines. The ReadingConversion constructor first nudges coinciding
// ends of the curve apart and then looks up the densities of paper and solid, at light 1 and 0, so
// that order matters. reading_of and light_of go opposite ways through the same points; for
// Murray-Davies tables the reading is a dot area in per cent instead of the measured value.
double lookup(std::span<const CurvePoint> curve, Column from, Column to, double value) {
  if (curve.size() < 2) return value;
  const double sign = curve.front().*from <= curve.back().*from ? 1 : -1;
  auto past =
      std::ranges::find_if(curve, [&](auto& one) { return sign * (one.*from - value) >= 0; });
  if (past == curve.begin()) return curve.front().*to;
  if (past == curve.end()) return curve.back().*to;
  const CurvePoint &low = past[-1], &high = *past;
  // The point before is strictly short of the value, so the divisor isn't 0. Between (0, 1) and
  // (2, 0) the value 0.5 gives 1 - 1 * 0.5 / 2 = 0.75.
  return low.*to + (high.*to - low.*to) * (value - low.*from) / (high.*from - low.*from);
}

// So that the measurement at an end stands for one light only.
void set_apart(const CurvePoints& points, CurvePoint& end, const CurvePoint& next, float outward) {
  if (end.x != next.x) return;
  auto other = std::ranges::find_if(points, [](const CurvePoint& one) { return one.x != 0; });
  // An end at 0 has no size of its own and borrows that of the first x that isn't 0: with 0.5
  // there it moves by 0.000005.
  const float size = end.x != 0 || other == points.end() ? end.x : other->x;
  end.x += outward * std::abs(size) * 0.00001f;
}

// The share of the paper's light that a density above it takes away.
double absorbed(double density) {
  return 1 - std::pow(10, -density);
}

}  // namespace

CurvePoints curve_points(const ProfilePairs& pairs) {
  CurvePoints points;
  for (const auto& [x, y] : pairs) points.push_back({float(x), float(y)});
  return points;
}

double forward_lookup(std::span<const CurvePoint> curve, double x) {
  return lookup(curve, &CurvePoint::x, &CurvePoint::y, x);
}

double inverse_lookup(std::span<const CurvePoint> curve, double y) {
  return lookup(curve, &CurvePoint::y, &CurvePoint::x, y);
}

ReadingConversion::ReadingConversion(const calprofile_conversion_table& table, float solid)
    : relative(table.relative),
      subtracts_paper(table.subtract_paper_white),
      murray_davies(table.is_murray_davies()),
      points_(curve_points(table.values)) {
  if (points_.size() >= 2) {
    const float way = points_.front().x <= points_.back().x ? 1 : -1;
    set_apart(points_, points_.front(), points_[1], -way);
    set_apart(points_, points_.back(), points_[points_.size() - 2], way);
  }
  paper_ = inverse_lookup(points_, 1);
  // The least contrast keeps the divisor in reading_of above 0.
  solid_ = std::max(solid != 0 ? solid : inverse_lookup(points_, 0), paper_ + kLeastContrast);
}

double ReadingConversion::reading_of(double light) const {
  const double measured = inverse_lookup(points_, light);
  // With paper at 0.1, solid at 1.1 and 0.4 measured, this is 100 * (1 - 10^-0.3) / (1 - 10^-1),
  // about 55 %.
  return murray_davies ? 100 * absorbed(measured - paper_) / absorbed(solid_ - paper_) : measured;
}

double ReadingConversion::light_of(double reading) const {
  constexpr double kDarkest = 1e-9;  // an area far above 100 % would give no light at all
  if (!murray_davies) return forward_lookup(points_, reading);
  const double reflected = 1 - absorbed(solid_ - paper_) * reading / 100;
  return forward_lookup(points_, paper_ - std::log10(std::max(reflected, kDarkest)));
}

double ReadingConversion::nominal(double level) const {
  return murray_davies ? (1 - level) * 100 : reading_of(level);
}

}  // namespace rip
