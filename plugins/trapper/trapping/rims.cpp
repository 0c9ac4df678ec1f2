// Along the outline of the upper one the other ends soon, or doesn't show, or goes on.
#include "plugins/trapper/trapping/rims.h"

#include <ranges>

#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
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
  VeEdge outline(path);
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
  return vePrimIsIndeterminate(below) || vePrimIsIndeterminate(above) || !are_close(lower, upper);
}

// Of a few places along the path.
double share_within(const GPS_path& path, const VeArea& area) {
  constexpr size_t kLooks = 8;
  const auto points = path.segments();
  const size_t step = std::max<size_t>(points.size() / kLooks, 1);
  double looks = 0, found = 0;
  for (size_t i = 0; i < points.size(); i += step, looks++) found += area.contains(points[i].at);
  return found / std::max(looks, 1.0);
}

struct ContourTest {
  double share = 0.3;              // of the stroke's outline that those of shapes are
  double reach = rip_pixel() / 2;  // of the stroke, to both sides of them
  size_t most_lines = kMostLines;
};

// Of those shapes inside, above or below it, on whose outlines it lies: the last one that it takes
// to make the stroke their contour, or null. It has two sides, of which the inner one is shorter;
// one button outlined together with a hatching makes that no contour.
template <typename Counts>
VePrim* shape_inside(VePrim& stroke, const ContourTest& test, VeVp& viewport, Counts counts) {
  constexpr double kMost = 0.8;
  const VeArea& area = veGrid(viewport).area_of(stroke);
  size_t lines = area.outline().lines.size();
  double missing = 0;
  for (const VeLine& line : area.outline().lines)
    missing += test.share * length(line.to - line.from);
  for (VePrim* shape : veGrid(viewport).near(stroke)) {
    const GPS_box box = veClipCPrim(*shape);
    if (shape == &stroke || shape->has_object_width() || !veClipCPrim(stroke).contains(box) ||
        !counts(*shape)) {
      continue;
    }
    const PathRef path = veGetClippedPrimPath({shape}, viewport).path;
    lines += path->segments().size();
    if (lines > test.most_lines) return nullptr;
    if (share_within(*path, area) < 0.5) continue;  // as most shapes near a line
    VeEdge outline(path);
    const double along = length_within(outline, area, test.reach);
    if (along > kMost * veLength(path)) missing -= along;
    if (missing < 0) return shape;
  }
  return nullptr;
}

bool hides_in_other_colour(VePrim& above, VePrim& below, VeVp& viewport) {
  const RipColour colour = RipColour::of(above);
  return veIsAbove(above, below, viewport) && !colour.overprints() &&
         !colour.has_same_tints(RipColour::of(below));
}

// By something in another colour about as large, of which it is the contour or the shadow.
bool is_covered(VePrim& shape, VeVp& viewport) {
  const GPS_box box = veClipCPrim(shape);
  return std::ranges::any_of(veGrid(viewport).near(shape), [&](VePrim* prim) {
    const GPS_box both = GPS_bbox_intersection(box, veClipCPrim(*prim));
    return both.width() > 0 && both.height() > 0 &&
           2 * both.width() * both.height() > box.width() * box.height() &&
           hides_in_other_colour(*prim, shape, viewport);
  });
}

// What the widest outline that lies on the stroke, all round as far from its edge, leaves of it.
double beside_inner_outline(VePrim& stroke, VeVp& viewport) {
  const GPS_box box = veClipCPrim(stroke);
  double shows = stroke.stroke_width / 2;
  for (VePrim* prim : veGrid(viewport).near(stroke)) {
    const double beside = (stroke.stroke_width - prim->stroke_width) / 2;
    if (!prim->has_object_width() || beside <= 0 || beside >= shows) continue;
    const GPS_box its_box = veClipCPrim(*prim).grown(beside);
    const double off = std::max({std::abs(its_box.x0 - box.x0), std::abs(its_box.y0 - box.y0),
                                 std::abs(its_box.x1 - box.x1), std::abs(its_box.y1 - box.y1)});
    if (off < beside / 2 + rip_pixel() && hides_in_other_colour(*prim, stroke, viewport))
      shows = beside;
  }
  return shows;
}

// Whether a stroke and the shape that it outlines lie on a ground in the stroke's colour.
bool has_ground_like_itself(VePrim& stroke, VePrim& shape, VeVp& viewport) {
  const PathRef path = veGetClippedPrimPath({&stroke}, viewport).path;
  for (VePrim* prim : veGrid(viewport).near(stroke) | std::views::reverse) {
    if (!veIsAbove(stroke, *prim, viewport) || !veIsAbove(shape, *prim, viewport) ||
        veClipCPrim(stroke).contains(veClipCPrim(*prim)) || RipColour::of(*prim).overprints()) {
      continue;
    }
    const double share = share_within(*path, veGrid(viewport).area_of(*prim));
    if (share > 0) return share == 1 && !vePrimIsIndeterminate(*prim) && veLookAlike(stroke, *prim);
  }
  return false;
}

VeSeenLine seen_line(VePrim& stroke, VeVp& viewport) {
  constexpr size_t kLongText = 200'000;
  const double width = stroke.stroke_width, pixel = rip_pixel();
  // A table's grid lies along its coloured rows, too, but only in parts.
  const ContourTest whole = {0.45, std::max(width / 2 - 1.5 * pixel, pixel / 2), kLongText};
  const RipColour colour = RipColour::of(stroke);
  VePrim* thickened = shape_inside(stroke, whole, viewport, [&](VePrim& shape) {
    return !vePrimIsIndeterminate(shape) && RipColour::of(shape).has_same_tints(colour);
  });
  if (thickened && !is_covered(*thickened, viewport)) {
    const PathRef outline = veGetClippedPrimPath({thickened}, viewport).path;
    return {width + 2 * veAreaWithin(outline) / std::max(veLength(outline), pixel), thickened};
  }
  VePrim* outlined =
      thickened ? nullptr : shape_inside(stroke, whole, viewport, [](VePrim&) { return true; });
  if (outlined && has_ground_like_itself(stroke, *outlined, viewport)) return {HUGE_VAL};
  // Traps from both sides may meet under black.
  const bool has_fill_on_it =
      outlined && !colour.is_black() && hides_in_other_colour(*outlined, stroke, viewport);
  return {has_fill_on_it ? beside_inner_outline(stroke, viewport) : width};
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
  if (is_new) {
    known->second = veMayHaveRims() && prim.has_object_width() &&
                    shape_inside(prim, {}, viewport, [](VePrim&) { return true; });
  }
  return known->second;
}

const VeSeenLine& veSeeLine(VePrim& stroke, VeVp& viewport) {
  const auto [known, is_new] = viewport.seen_lines.try_emplace(&stroke);
  if (is_new) known->second = seen_line(stroke, viewport);
  return known->second;
}

}  // namespace rip::plugin::trapper
