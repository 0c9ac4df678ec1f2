// Along the outline of the upper one the other ends soon, or doesn't show, or goes on.
#include "plugins/trapper/trapping/rims.h"

#include "plugins/trapper/graphics/path_cut.h"
#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/crop.h"
#include "plugins/trapper/primitives/rip_queries.h"
#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/obstructors.h"
#include "plugins/trapper/trapping/open_edge.h"

namespace rip::plugin::trapper {
namespace {

constexpr size_t kMostLines = 20'000;  // for what is compared with the others nearby

// How much of an outline has the area on both sides, so far away.
double length_within(VeEdge& outline, const VeArea& area, double reach) {
  outline.show_all();
  outline.hide_under(area, VeEdge::Sides::each, reach);
  return outline.hidden_length();
}

// As the steps of a blend, of which each shows for a little beside the next.
bool are_close(RipColour one, RipColour other) {
  constexpr float kClose = 0.1f;
  for (int32_t i = 0; i < separation_count(); i++) {
    if (std::abs(one.value(i).value_or(0) - other.value(i).value_or(0)) > kClose) return false;
  }
  return true;
}

bool has_rim(VePrim& below, VePrim& above, VeVp& viewport) {
  constexpr double kContour = 0.8, kWidths[] = {3, 5};  // small lettering has other parts so near
  const double rim = kRim * rip_pixel();
  const GPS_box both = GPS_bbox_intersection(veClipCPrim(below), veClipCPrim(above));
  if (both.width() <= rim || both.height() <= rim) return false;  // they lie side by side
  const PathRef path = veGetClippedPrimPath({&above}, viewport).path;
  const VeArea& area = veGrid(viewport).area_of(below);
  if (path->segments().size() + area.outline().lines.size() > kMostLines) return false;
  VeEdge outline(GPS_lines_near(path, veStripAround(below)));
  const double all = length_within(outline, area, 0);
  // No contour is finer than 1/100 mm, nor is one made for a picture.
  const bool may_be_contour = !vePrimIsIndeterminate(above) && ve().scale < 6;
  const auto is_contour = [&](double width) {
    return all - length_within(outline, area, width * rip_pixel()) >= kContour * veLength(path);
  };
  return all - length_within(outline, area, rim) > kShortestRim * rip_pixel() &&
         !(may_be_contour && std::ranges::any_of(kWidths, is_contour));
}

bool may_have_rim(const VePrim& below, const VePrim& above) {
  const RipColour lower = RipColour::of(below), upper = RipColour::of(above);
  if (!veMayHaveRims() || veLookAlike(below, above)) return false;
  if (lower.overprints() || upper.overprints()) return false;
  // The parts of a logo lie side by side, so none goes on below another.
  if (lower.is_of_picture() && upper.is_of_picture()) return false;
  return vePrimIsIndeterminate(below) || vePrimIsIndeterminate(above) || !are_close(lower, upper);
}

// With those shapes inside, above or below it, on whose outlines it lies. It has two sides, of
// which the inner one is shorter; one button outlined together with a hatching makes that no
// contour.
bool is_contour(VePrim& stroke, VeVp& viewport) {
  constexpr double kMost = 0.8, kWhole = 0.3;
  const VeArea& area = veGrid(viewport).area_of(stroke);
  size_t lines = area.outline().lines.size();
  double missing = 0;
  for (const VeLine& line : area.outline().lines) missing += kWhole * length(line.to - line.from);
  for (VePrim* shape : veGrid(viewport).near(stroke)) {
    const GPS_box box = veClipCPrim(*shape);
    if (shape == &stroke || shape->has_object_width() || !veClipCPrim(stroke).contains(box))
      continue;
    const PathRef path = veGetClippedPrimPath({shape}, viewport).path;
    lines += path->segments().size();
    if (lines > kMostLines) return false;
    VeEdge outline(path);
    const double along = length_within(outline, area, rip_pixel() / 2);
    if (along > kMost * veLength(path)) missing -= along;
    if (missing < 0) return true;
  }
  return false;
}

}  // namespace

bool veHasRim(VePrim& below, VePrim& above, VeVp& viewport) {
  const auto [known, is_new] = viewport.rims.try_emplace(std::pair(&below, &above));
  if (is_new) known->second = may_have_rim(below, above) && has_rim(below, above, viewport);
  return known->second;
}

bool veAreNextTo(const VePrim& one, const VePrim& other) {
  constexpr float kStep = 0.1f;
  if (vePrimIsIndeterminate(one) || vePrimIsIndeterminate(other)) return false;
  const RipColour a = RipColour::of(one), b = RipColour::of(other);
  for (int32_t i = 0; i < separation_count(); i++) {
    if (std::abs(a.value(i).value_or(0) - b.value(i).value_or(0)) > kStep) return false;
  }
  return true;
}

bool veIsContour(VePrim& prim, VeVp& viewport) {
  const auto [known, is_new] = viewport.contours.try_emplace(&prim);
  if (is_new)
    known->second = veMayHaveRims() && prim.has_object_width() && is_contour(prim, viewport);
  return known->second;
}

}  // namespace rip::plugin::trapper
