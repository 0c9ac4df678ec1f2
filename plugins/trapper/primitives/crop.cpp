// Cropping, as a region and as a clip.
#include "plugins/trapper/primitives/crop.h"

#include "plugins/trapper/graphics/graph/boolean.h"
#include "plugins/trapper/graphics/path_cut.h"
#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/rip_queries.h"
#include "plugins/trapper/primitives/ve_error.h"

namespace rip::plugin::trapper {
namespace {

// Applies croppers in three ways: as one region, as clips sent one after another, or as outlines
// cut to a box and kept side by side. All go through veForEachCropper() and answer false once
// nothing can show, which ends the walk. Graphs are costly, so paths are trimmed before they enter
// one, rectangles go around it, and the region and united strokes are cached on the primitive.
// Trimmed results hold only within the box or strip they were made for.
bool is_rectangle_around(const VeOutline& outer, const VeOutline& inner) {
  return outer.path->segments().size() >= 4 && outer.path->box().contains(inner.path->box()) &&
         GPS_path_is_rect(*outer.path);
}

PathRef within_reach(const VeOutline& outline) {
  return GPS_cut_path(outline.path, kReachBox).path;
}

// Hatching is long lines under a small clip: nearly all their crossings lie beyond this.
GPS_box where_it_may_show(VePart part, GPS_box box) {
  const auto narrow = [&](const VeOutline& outline) {
    // Grown by 1 so that an edge on the border of the box stays inside. Once the box is empty no
    // further cropper is asked.
    box = GPS_bbox_intersection(box, outline.path->box().grown(1));
    return !box.empty();
  };
  if (narrow(VeGetPrimPath(part))) veForEachCropper(*part.prim, narrow);
  return box;
}

// Lines all over their box cross so often that it takes seconds to find all of that.
bool is_scribble(const GPS_path& stroke) {
  constexpr double kMostCrossings = 1e5;
  double lines = 0;
  for (GPS_path_walk walk(stroke); const GPS_pathelement* element = walk.next();) {
    if (element->kind != SegmentKind::moveto) lines += length(element->to - element->from);
  }
  // Crossings grow with the square of the length over the area. In a box of 100 by 100 the limit
  // is reached at about 31,600 units of line; in one without area, by any length.
  return lines * lines > kMostCrossings * stroke.box().width() * stroke.box().height();
}

// The pieces of a stroke overlap all along it, which every graph would find out anew. Right where
// it may show.
VeOutline without_overlaps(VePart part) {
  const VeOutline outline = VeGetPrimPath(part);
  // Under the even-odd rule an overlap can be a hole, so uniting would change what such an outline
  // covers.
  if (!part.prim->has_object_width() || outline.rule != FillRule::nonzero) return outline;
  return veCachedPath(*part.prim, {CachedPathKind::united, 0, part.glyph}, [&] {
    if (is_scribble(*outline.path)) return outline;
    const PathRef lines = GPS_flatten_path(outline.path, gstate().flatness);
    const PathRef path = GPS_trim_path(lines, where_it_may_show(part, kReachBox), kReachBox).path;
    if (path->empty()) return outline;
    GPS_PathComp graph(kGraphTolerance, GraphMode::unite);
    GPS_PathCompAddPath(graph, 1, *path, outline.rule);
    return VeOutline{ve_checked(GPS_pathcomp_result_path(graph))};
  });
}

}  // namespace

void VeCropPrim(VePrim& prim, VePrim& cropper) {
  // Later only a cropper's plain path is used, so croppers of its own would have no effect.
  if (&prim == &cropper || veFindZone(cropper, kCropZone)) return;
  veUnlinkPrim(cropper);
  veFindOrAddZone<VeCropZone>(prim).croppers.push_back(&cropper);
  // Boxes kept from before know nothing of the new cropper.
  ve_reset_bbox(prim);
}

VeOutline veGetCropPath(VePrim& prim) {
  return veCachedPath(prim, {CachedPathKind::crop_region}, [&] {
    VeOutline region;
    veForEachCropper(prim, [&](const VeOutline& cropper) {
      // The first cropper is taken as it is, since a null region stands for no croppers. An empty
      // one means that nothing is left open, and no other cropper can change that.
      region = region.path ? veGPSintersectupaths(region, cropper) : cropper;
      return !region.path->empty();
    });
    return region;
  });
}

bool veClipToPath(const VeOutline& outline, const GPS_box& box) {
  const GPS_cut cut = GPS_cut_path(outline.path, box);
  // Without an edge in the box the outline covers all of it or none, so the answer alone is
  // enough.
  if (!cut.has_edges) return cut.covers_all(outline.rule);
  veSetPagePath(cut.path);
  ve_check(GPS_clip_with_rule(outline.rule));
  // As in PostScript, clipping leaves the path current, so it is dropped here.
  GPSnewpath();
  return true;
}

bool veSetCropClipping(const VePrim& prim, const GPS_box& box) {
  // The clips add up. False may come after some have been sent, so the clip can be narrower even
  // then.
  return veForEachCropper(prim,
                          [&](const VeOutline& cropper) { return veClipToPath(cropper, box); });
}

VeCutPrim veCutPrim(VePart part, const GPS_box& box) {
  const GPS_box window = where_it_may_show(part, box);
  VeCutPrim result;
  const auto add = [&](const VeOutline& outline) {
    // Flat, so that outlines which share a curve share its lines wherever they are cut.
    const PathRef lines = GPS_flatten_path(outline.path, gstate().flatness);
    const GPS_cut cut = GPS_trim_path(lines, window, box);
    // An outline without edges cuts nothing and is left out, but the first stays, since an empty
    // list means that nothing shows. A shape that fills the box and a cropper with an edge in it
    // give two outlines; a shape with an edge and a cropper around all give one.
    if (cut.has_edges || result.outlines.empty())
      result.outlines.push_back({cut.path, outline.rule});
    result.has_edges |= cut.has_edges;
    return !cut.covers_nothing(outline.rule);
  };
  if (!add(without_overlaps(part)) || !veForEachCropper(*part.prim, add)) return {};
  return result;
}

const GPS_strip& veStripAround(VePrim& prim) {
  // With a pixel of 0.1 this is 1.6. The strip is kept, so later calls do not measure again.
  const double room = 1 + 6 * rip_pixel();
  if (!prim.strip) {
    prim.strip =
        vePrimText(prim) ? GPS_strip() : GPS_strip_around(*without_overlaps({&prim}).path, room);
  }
  return *prim.strip;
}

void veTrimToStrip(VeCutPrim& prim, const GPS_strip& strip) {
  // Rules and has_edges stay as they were for the whole box.
  for (VeOutline& outline : prim.outlines) outline.path = GPS_trim_to_strip(outline.path, strip);
}

VeOutline veGPSintersectupaths(const VeOutline& a, const VeOutline& b) {
  if (is_rectangle_around(b, a)) return a;
  if (is_rectangle_around(a, b)) return b;
  // Nothing outside both boxes can be in the result. With a from 0 to 100 and b from 90 to 200 in
  // x, only 89 to 101 is left to work on.
  const GPS_box both = GPS_bbox_intersection(a.path->box().grown(1), b.path->box().grown(1));
  const auto trimmed = [&](const PathRef& path, const PathRef& other) {
    return GPS_trim_to_strip(GPS_trim_path(path, both, kReachBox).path,
                             GPS_strip_around(*other, 1));
  };
  return {ve_checked(
      GPS_intersect_paths(trimmed(a.path, b.path), a.rule, trimmed(b.path, a.path), b.rule))};
}

VeOutline veSubtractOutline(const VeOutline& from, const VeOutline& cutter) {
  const PathRef rest =
      GPS_difference_paths(within_reach(from), from.rule, within_reach(cutter), cutter.rule);
  return {ve_checked(rest), from.rule};
}

VeOutline veSubtractOutlines(const VeOutline& from, const Vec<VeOutline>& cutters) {
  GPS_PathComp graph(kGraphTolerance, GraphMode::subtract);
  GPS_PathCompAddPath(graph, 1, *within_reach(from), from.rule);
  for (const VeOutline& cutter : cutters) {
    // All cutters go in under the same number, each with its own rule, and one result is taken at
    // the end.
    GPS_PathCompAddPath(graph, 2, *within_reach(cutter), cutter.rule);
  }
  return {ve_checked(GPS_pathcomp_result_path(graph))};
}

}  // namespace rip::plugin::trapper
