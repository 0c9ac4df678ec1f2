// Gamut mapping.
#include "plugins/crdmaker/gamut_mapping.h"

#include <algorithm>

#include "plugins/crdmaker/refusal.h"

namespace rip::plugin::crdmaker {
namespace {

// The search in `find_column` ends once its step is at most 0.1 long. For a colour 20 away from
// the axis that takes eight halvings, down to 0.078.
constexpr double kBisectionTolerance = 0.01;  // squared

std::optional<Lab> from_above(const crd_hull& hull, const Lab& column) {
  return crd_hull_cast(hull, {100, column.a, column.b}, {-1, 0, 0});
}
std::optional<Lab> from_below(const crd_hull& hull, const Lab& column) {
  return crd_hull_cast(hull, {0, column.a, column.b}, {1, 0, 0});
}

Lab on_axis(const crd_mapping& mapping, double lightness) {
  return {lightness, mapping.axis.a, mapping.axis.b};
}

// The target only gives the direction, so the hit may lie beyond it. If the ray meets nothing, the
// target itself is returned.
Lab surface_towards(const crd_mapping& mapping, const Lab& colour, const Lab& target) {
  return crd_hull_cast(*mapping.hull, colour, target - colour).value_or(target);
}

// For a column that misses the gamut, the outermost one of its hue that does not.
crd_mapping::Column find_column(const crd_mapping& mapping, const Lab& colour) {
  const crd_hull& hull = *mapping.hull;
  if (const std::optional<Lab> top = from_above(hull, colour)) {
    return {*top, from_below(hull, colour)};
  }
  Lab top = on_axis(mapping, mapping.axis_top), inner = on_axis(mapping, colour.l);
  // Each round halves the step and takes it only if the column there meets the gamut, so `inner`
  // nears the edge from the axis side. If no column is hit, the top of the axis remains. The step
  // has no lightness, so the result depends on a* and b* alone.
  for (Lab step = colour - inner; dot(step, step) > kBisectionTolerance;) {
    step = 0.5 * step;
    if (const std::optional<Lab> hit = from_above(hull, inner + step)) {
      inner = inner + step;
      top = *hit;
    }
  }
  return {top, {}};
}

Lab surface_with_chroma(crd_mapping& mapping, const Lab& colour) {
  if (!mapping.by_columns) {
    // With targets 0.25 to 0.75 and an axis from 10 to 90, a colour of lightness 40 has share 0.45
    // and is drawn towards 10 + 80 * 0.45 = 46.
    const double share =
        mapping.target_start + (mapping.target_end - mapping.target_start) * colour.l / 100;
    const double lightness = mapping.axis_bottom + (mapping.axis_top - mapping.axis_bottom) * share;
    return surface_towards(mapping, colour,
                           on_axis(mapping, std::min(lightness, mapping.axis_top)));
  }
  // The first colour of a column fills the entry and its other lightnesses reuse it, so
  // `mapping.column` has to be moved on whenever a* and b* change.
  std::optional<crd_mapping::Column>& column = mapping.columns[mapping.column];
  if (!column) column = find_column(mapping, colour);
  const auto& [top, bottom] = *column;
  // The end nearer in lightness wins, the lower one on a tie. A column that `find_column` had to
  // search for has no bottom.
  return bottom && std::abs(bottom->l - colour.l) <= std::abs(top.l - colour.l) ? *bottom : top;
}

// How much of the way from the colour with more chroma to the one with the same lightness is gone.
double blend_factor(const Lab& colour, const Lab& level, const Lab& chromatic) {
  const Lab to_level = level - colour, to_chromatic = chromatic - colour;
  const double d1 = length(to_level), d2 = length(to_chromatic);
  // Here the colour moves in lightness only, and the nearer candidate weighs more: distances of 6
  // to `level` and 2 to `chromatic` give 2 / 8 = 0.25.
  if (to_chromatic.a == 0 && to_chromatic.b == 0) return d2 / (d1 + d2);
  const double rise = std::abs(chromatic.l - level.l);
  // Without this, two candidates that coincide would divide 0 by 0 below.
  if (rise == 0) return 0;
  const double cosine = dot(to_level, to_chromatic) / (d1 * d2);
  // With a cosine of 0.5, a rise of 10 and 30 between the two in a* and b*, this is 0.5 * 10 / 40
  // = 0.125.
  return (1 - cosine) * rise / (distance_in_ab(level, chromatic) + rise);
}

}  // namespace

BiasCurve::BiasCurve(double bias) {
  const double p = 0.5 + 0.207106781186548 * bias;  // it goes through (p, 1 - p)
  // Near p = 0.5 the centre runs off to infinity, so `side_` stays 0 and the curve is the straight
  // line.
  if (std::abs((1 - p) / p - p / (1 - p)) < 0.001) return;
  side_ = bias >= 0 ? -1 : 1;
  // A centre on the line x + y = 1 is equally far from (0, 0) and (1, 1); this one is as far from
  // (p, 1 - p) too. A bias of 1 puts it at (0, 1), for a quarter circle.
  centre_x_ = (2 * p * p - 1) / (4 * p - 2);
  // Snapping comes before the radius is worked out, so the arc still runs through both end points.
  if (std::abs(centre_x_) < 0.01) centre_x_ = 0;
  if (std::abs(centre_x_ - 1) < 0.01) centre_x_ = 1;
  centre_y_ = 1 - centre_x_;
  radius_squared_ = centre_x_ * centre_x_ + centre_y_ * centre_y_;
}

double BiasCurve::operator()(double x) const {
  if (side_ == 0) return x;
  const double from_centre = x - centre_x_;
  return centre_y_ + side_ * std::sqrt(std::max(radius_squared_ - from_centre * from_centre, 0.0));
}

// The mapping keeps a pointer to the hull, which must outlive it. Without columns it still gets
// one entry, as `crd_mapping_next_column` divides by their number.
crd_mapping crd_mapping_new(const crd_hull& hull, const Lab& paper, const Lab& axis,
                            const Settings& settings, size_t column_count) {
  require(settings.saturation_map_l_end > settings.saturation_map_l_start,
          "/SaturationMapLEnd is not above /SaturationMapLStart");
  const Lab black = crd_hull_darkest(hull);
  const bool by_columns = settings.saturation_map_type == 1;
  return {
      .hull = &hull,
      .black = black,
      .white = paper,
      .axis = axis,
      .axis_bottom = std::max(from_below(hull, axis).value_or(black).l, black.l),
      .axis_top = std::min(from_above(hull, axis).value_or(paper).l, paper.l),
      .by_columns = by_columns,
      .target_start = settings.saturation_map_l_start,
      .target_end = settings.saturation_map_l_end,
      .bias = BiasCurve(settings.mapping_bias),
      .columns = std::vector<std::optional<crd_mapping::Column>>(by_columns ? column_count : 1)};
}

// After the last column it starts again at the first, so each pass over a* and b* must visit them
// in the same order.
void crd_mapping_next_column(crd_mapping& mapping) {
  mapping.column = (mapping.column + 1) % mapping.columns.size();
}

Lab crd_axis_anchor(const crd_mapping& mapping, double lightness) {
  if (lightness <= mapping.black.l) return mapping.black;
  if (lightness >= mapping.white.l) return mapping.white;
  const Lab straight = on_axis(mapping, lightness);
  const bool low = lightness < mapping.axis_bottom;
  if (!low && lightness <= mapping.axis_top) return straight;

  const Lab& tip = low ? mapping.black : mapping.white;
  const double end = low ? mapping.axis_bottom : mapping.axis_top;
  // For a black of 10 and an axis that enters the gamut at 14, the taper starts at 22; lightness
  // 12 then goes 10/12 of the way to black. The returns above ensure that `tip.l` and `end` differ
  // here.
  const double taper_start = end - 2 * (tip.l - end);
  const Lab bent = between(straight, {lightness, tip.a, tip.b},
                           (lightness - taper_start) / (tip.l - taper_start));
  const crd_hull& hull = *mapping.hull;
  // A bent point outside is replaced by the surface on the line through it and the straight axis,
  // first towards the bend, then away from it. Lightness stays the same throughout.
  if (crd_hull_inside(hull, bent)) return bent;
  if (const std::optional<Lab> hit = crd_hull_cast(hull, straight, bent - straight)) return *hit;
  return crd_hull_cast(hull, straight, straight - bent).value_or(bent);
}

Lab crd_surface_towards_anchor(const crd_mapping& mapping, const Lab& colour) {
  const Lab hit = surface_towards(mapping, colour, crd_axis_anchor(mapping, colour.l));
  // A ray that crosses the axis has begun inside.
  const bool crossed = mapping.axis.a == 0 && mapping.axis.b == 0 &&
                       colour.l >= mapping.axis_bottom && colour.l <= mapping.axis_top &&
                       hit.a * colour.a < 0 && hit.b * colour.b < 0;
  return crossed ? colour : hit;
}

Lab crd_gamut_map(crd_mapping& mapping, const Lab& colour) {
  const Lab level = crd_surface_towards_anchor(mapping, colour);
  // A distance of 0 means that the colour is on the surface, or that the call above returned it as
  // one from inside. There is then no direction to blend.
  if (length(level - colour) <= 0) return level;
  const Lab chromatic = surface_with_chroma(mapping, colour);
  if (length(chromatic - colour) <= 0) return chromatic;
  const double share = mapping.bias(blend_factor(colour, level, chromatic));
  // The blend of two surface points needn't be on the surface itself, so it only serves as the
  // target of a last cast.
  return surface_towards(mapping, colour, between(chromatic, level, share));
}

}  // namespace rip::plugin::crdmaker
