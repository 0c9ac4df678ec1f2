// Finding obstructors through the program's index of objects, and sorting them out by pixels.
#include "plugins/trapper/trapping/obstructors.h"

#include "plugins/trapper/graphics/path_cut.h"
#include "plugins/trapper/graphics/scan.h"
#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/crop.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/rip_queries.h"
#include "plugins/trapper/primitives/viewport.h"

namespace rip::plugin::trapper {
namespace {

// Half the width of the line that stands for an edge: well above the graph's tolerance.
constexpr double kHair = 0.005;

GPS_shape pixels_of(const VeOutline& outline, const GPS_box& box) {
  GPS_shape shape;
  GPS_span_target target(shape, GPS_bounds::of(box));
  GPS_fill_path_shape(target, GPS_cut_path(outline.path, box.grown(2)).path, outline.rule,
                      gstate().flatness);
  return shape;
}

bool PrimColorShouldObstruct(const VePrim& prim) {
  return !RipColour::of(prim).only_transparent();
}

// What lies above `lower` near the box, `upper` apart, and would hide it.
Vec<VePrim*> candidates_above(const GPS_box& box, const VePrim& lower, const VePrim* upper,
                              VeVp& viewport) {
  Vec<VePrim*> candidates;
  for (RipObjectsNear near(box, lower.object); VePrim* prim = near.next();) {
    if (veInterrupted()) ve_fail(VE_USER_INTERRUPT);
    if (prim == upper || prim->is_group() || !veIsAbove(*prim, lower, viewport)) continue;
    if (PrimColorShouldObstruct(*prim)) candidates.push_back(prim);
  }
  return candidates;
}

// With `stop_at_full_cover`, nothing when one part hides all of the shape.
std::optional<VeObstructorQueue> veGetObstructingNeutQueue(std::span<VePrim* const> candidates,
                                                           const GPS_shape& shape, VeVp& viewport,
                                                           bool stop_at_full_cover) {
  VeObstructorQueue queue;
  for (VePrim* prim : candidates) {
    poll_host();
    if (!GPS_shape_meets(shape, GPS_bounds::of(veClipCPrim(*prim).grown(1)))) continue;
    const VePathTextZone* text = vePrimText(*prim);
    const int32_t count = text ? int32_t(text->text.size()) : 1;
    for (int32_t i = 0; i < count; i++) {
      const VePart part = {prim, count > 1 ? i : kAllGlyphs};
      const VeObstructor entry = {part, veObstructionArea(part, shape, viewport)};
      if (entry.obstruction_area == 0) continue;
      if (stop_at_full_cover && veHidesAll(entry, shape, viewport)) return {};
      queue.push_back(entry);
    }
  }
  const auto rank = [](const VeObstructor& entry) {
    return std::tuple(-entry.obstruction_area, entry.part.prim->z_order, entry.part.glyph);
  };
  std::ranges::sort(queue, {}, rank);
  return queue;
}

// The commonest way to hide an edge, and one that needs no pixels to see.
bool covers(VePrim& prim, const GPS_box& box) {
  const auto covers_box = [&](const VeOutline& outline) {
    return GPS_cut_path(outline.path, box).covers_all(outline.rule);
  };
  return veClipCPrim(prim).grown(1).contains(box) && covers_box(VeGetPrimPath({&prim})) &&
         veForEachCropper(prim, covers_box);
}

VeOutline veGetPrimPathMinusCroppers_new(VePart part) {
  VeOutline outline = VeGetPrimPath(part);
  const GPS_box box = outline.path->box().grown(1);
  veForEachCropper(*part.prim, [&](const VeOutline& cropper) {
    const GPS_cut cut = GPS_cut_path(cropper.path, box);
    if (!cut.covers_all(cropper.rule)) {
      outline = veGPSintersectupaths(outline, {cut.path, cropper.rule});
    }
    return !outline.path->empty();
  });
  return outline;
}

VeOutline chop_out_obstructors(VePart part, VeVp& viewport, ClipMode mode) {
  VeOutline outline = veGetClippedPrimPath(part, viewport);
  const GPS_box box = outline.path->box();
  const GPS_shape shape = pixels_of(outline, box);
  const Vec<VePrim*> candidates = candidates_above(box, *part.prim, nullptr, viewport);
  const VeObstructorQueue queue = *veGetObstructingNeutQueue(candidates, shape, viewport, false);
  for (const VeObstructor& entry : queue) {
    const bool is_large =
        !vePrimText(*entry.part.prim) && entry.obstruction_area * 10 >= shape.area * 3;
    if (mode == ClipMode::minus_obstructors || is_large) {
      outline = veSubtractOutline(outline, veGetClippedPrimPath(entry.part, viewport));
    }
    if (mode == ClipMode::minus_largest_obstructor) break;
  }
  return outline;
}

}  // namespace

GPS_shape vePixelsAlong(const PathRef& edge, double reach, const GPS_box& box) {
  GPS_shape shape;
  GPS_span_target target(shape, GPS_bounds::of(box));
  const PathRef lines = GPS_flatten_path(edge, gstate().flatness);
  for (GPS_path_walk walk(*lines); const GPS_pathelement* line = walk.next();) {
    if (line->kind == SegmentKind::moveto || line->to == line->from) continue;
    const GPS_point ahead = (line->to - line->from) * (reach / length(line->to - line->from));
    const GPS_point from = line->from - ahead, to = line->to + ahead, side = turned_left(ahead);
    GPS_quad_render(target, {from + side, to + side, to - side, from - side});
  }
  GPS_shape_normalise(shape);
  return shape;
}

int64_t veObstructionArea(VePart part, const GPS_shape& shape, VeVp& viewport) {
  const VeOutline outline = veGetClippedPrimPath(part, viewport);
  const GPS_box common = GPS_bbox_intersection(outline.path->box().grown(1), shape.bounds.box());
  if (common.empty()) return 0;
  GPS_shape hidden;
  GPS_shape_intersect(pixels_of(outline, common), shape, hidden);
  return hidden.area;
}

bool veOutlineCrosses(const PathRef& outline, const GPS_shape& shape) {
  const GPS_box box = shape.bounds.box();
  const GPS_cut near = GPS_cut_path(outline, box.grown(2));
  return near.has_edges && GPS_shapes_overlap(vePixelsAlong(near.path, kHair, box), shape);
}

// To share all pixels with an edge does not yet hide it: the part's own outline must keep clear.
bool veHidesAll(const VeObstructor& entry, const GPS_shape& shape, VeVp& viewport) {
  return entry.obstruction_area >= shape.area &&
         !veOutlineCrosses(veGetClippedPrimPath(entry.part, viewport).path, shape);
}

VeOutline veGetClippedPrimPathWithin(VePrim& prim, const GPS_box& box, VeVp& viewport) {
  const VeOutline whole = veGetClippedPrimPath({&prim}, viewport);
  return {GPS_cut_path(whole.path, box).path, whole.rule};
}

std::optional<VeObstructorQueue> veGetSpreadObstructingNeutQueue(const PathRef& edge, VePrim& lower,
                                                                 VePrim& upper, VeVp& viewport) {
  const GPS_box box = edge->box().grown(kHair);
  const Vec<VePrim*> candidates = candidates_above(box, lower, &upper, viewport);
  if (candidates.empty()) return VeObstructorQueue();
  if (std::ranges::any_of(candidates, [&](VePrim* prim) { return covers(*prim, box); })) return {};
  return veGetObstructingNeutQueue(candidates, vePixelsAlong(edge, kHair, box.grown(1)), viewport,
                                   true);
}

VeOutline veGetClippedPrimPath(VePart part, VeVp& viewport, ClipMode mode) {
  return veCachedPath(*part.prim, {CachedPathKind::clipped, int32_t(mode), part.glyph}, [&] {
    return mode == ClipMode::cropped ? veGetPrimPathMinusCroppers_new(part)
                                     : chop_out_obstructors(part, viewport, mode);
  });
}

int64_t VeGetNeutArea(VePart part, VeVp& viewport) {
  const VeOutline outline = veGetClippedPrimPath(part, viewport);
  return pixels_of(outline, outline.path->box()).area;
}

bool VePrimsZoneIntersect(VePrim& a, VePrim& b) {
  if (!veClipCPrim(a).grown(rip_pixel()).meets(veClipCPrim(b))) return false;
  return GPS_prims_overlap(VeGetPrimPath({&a}).path, a.rule, VeGetPrimPath({&b}).path, b.rule);
}

}  // namespace rip::plugin::trapper
