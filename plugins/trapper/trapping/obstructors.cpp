// Finding obstructors through the program's index of objects, and sorting them out by pixels.
#include "plugins/trapper/trapping/obstructors.h"

#include "plugins/trapper/graphics/path_cut.h"
#include "plugins/trapper/graphics/scan.h"
#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/crop.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/rip_queries.h"
#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/colour_rules.h"

namespace rip::plugin::trapper {
namespace {

// One thing that hides part of a shape, either a whole primitive or a single glyph of a text, with
// how much it hides. Entries that hide nothing are not queued, so each area in a queue is above
// zero.
struct VeObstructor {
  VePart part;
  int64_t obstruction_area;  // in pixels of the page
};
using VeObstructorQueue = Vec<VeObstructor>;

// The path is cut two beyond the box, so that the sides which cutting adds stay off the pixels
// that are asked for.
GPS_shape pixels_of(const VeOutline& outline, const GPS_box& box) {
  GPS_shape shape;
  GPS_span_target target(shape, GPS_bounds::of(box));
  GPS_fill_path_shape(target, GPS_cut_path(outline.path, box.grown(2)).path, outline.rule,
                      gstate().flatness);
  return shape;
}

// Those above `lower`, `upper` apart, that would hide it.
Vec<VePrim*> obstructors_among(Vec<VePrim*> prims, const VePrim& lower, const VePrim& upper,
                               VeVp& viewport) {
  // The inks under a rich black stay back from all that their own plates show beside them.
  const bool is_choked = VePrimIsSuperBlack(upper);
  std::erase_if(prims, [&](VePrim* prim) {
    if (veInterrupted()) ve_fail(VE_USER_INTERRUPT);
    if (prim == &upper || !veIsAbove(*prim, lower, viewport)) return true;
    // What lies between the two is judged against the lower one alone, for the upper one is
    // painted over it. Under a rich black this is switched off, so that the inks of the black
    // count too.
    const bool lies_between = !is_choked && !veIsAbove(*prim, upper, viewport);
    return !PrimColorShouldObstruct(*prim, lower, lies_between ? lower : upper);
  });
  return prims;
}

// Only the part common to both boxes is turned into pixels, and boxes that lie apart give zero
// without any.
int64_t veObstructionArea(VePart part, const GPS_shape& shape, VeVp& viewport) {
  const VeOutline outline = veGetClippedPrimPath(part, viewport);
  const GPS_box common = GPS_bbox_intersection(outline.path->box().grown(1), shape.bounds.box());
  if (common.empty()) return 0;
  GPS_shape hidden;
  GPS_shape_intersect(pixels_of(outline, common), shape, hidden);
  return hidden.area;
}

// The largest first.
VeObstructorQueue veGetObstructingNeutQueue(std::span<VePrim* const> candidates,
                                            const GPS_shape& shape, VeVp& viewport) {
  VeObstructorQueue queue;
  for (VePrim* prim : candidates) {
    poll_host();
    // Comparing boxes is cheap and spares a text the work on each of its glyphs.
    if (!GPS_shape_meets(shape, GPS_bounds::of(veClipCPrim(*prim).grown(1)))) continue;
    const VePathTextZone* text = vePrimText(*prim);
    const int32_t count = text ? int32_t(text->text.size()) : 1;
    for (int32_t i = 0; i < count; i++) {
      // A text of several glyphs gets an entry for each, so that each is ranked and subtracted
      // alone. One of a single glyph goes in as a whole.
      const VePart part = {prim, count > 1 ? i : kAllGlyphs};
      const VeObstructor entry = {part, veObstructionArea(part, shape, viewport)};
      if (entry.obstruction_area == 0) continue;
      queue.push_back(entry);
    }
  }
  // Equal areas are ordered by depth and then by glyph, so the result does not hang on the order
  // of the candidates. Areas 500, 900 and 900 at depths 1, 7 and 3 come out as depths 3, 7, 1.
  const auto rank = [](const VeObstructor& entry) {
    return std::tuple(-entry.obstruction_area, entry.part.prim->z_order, entry.part.glyph);
  };
  std::ranges::sort(queue, {}, rank);
  return queue;
}

VeOutline veGetPrimPathMinusCroppers_new(VePart part) {
  VeOutline outline = VeGetPrimPath(part);
  const GPS_box box = outline.path->box().grown(1);
  veForEachCropper(*part.prim, [&](const VeOutline& cropper) {
    const GPS_cut cut = GPS_cut_path(cropper.path, box);
    // A cropper that covers the whole box takes nothing away, so the outline stays untouched and
    // exact.
    if (!cut.covers_all(cropper.rule)) {
      outline = veGPSintersectupaths(outline, {cut.path, cropper.rule});
    }
    // Once nothing is left, no further cropper can change the outline.
    return !outline.path->empty();
  });
  return outline;
}

VeOutline chop_out_obstructors(VePart part, VeVp& viewport, ClipMode mode) {
  VeOutline outline = veGetClippedPrimPath(part, viewport);
  const GPS_box box = outline.path->box();
  const GPS_shape shape = pixels_of(outline, box);
  // The primitive stands for both lower and upper here, so it drops out itself and what is painted
  // above it remains.
  const Vec<VePrim*> candidates =
      obstructors_among(veGrid(viewport).near(*part.prim), *part.prim, *part.prim, viewport);
  const VeObstructorQueue queue = veGetObstructingNeutQueue(candidates, shape, viewport);
  for (const VeObstructor& entry : queue) {
    // Three tenths in whole numbers: of 1000 pixels, 300 pass as 3000 >= 3000, while 299 fail with
    // 2990. The areas were all measured on the outline before anything was subtracted.
    const bool is_large =
        !vePrimText(*entry.part.prim) && entry.obstruction_area * 10 >= shape.area * 3;
    if (mode == ClipMode::minus_obstructors || is_large) {
      outline = veSubtractOutline(outline, veGetClippedPrimPath(entry.part, viewport));
    }
    // Only the first entry is looked at in this mode. If that is text or too small, the outline
    // stays whole, even if a later entry would have passed.
    if (mode == ClipMode::minus_largest_obstructor) break;
  }
  return outline;
}

}  // namespace

// A colour that does not overprint hides all below it. One that does must itself have every ink
// that either of the two may show. With inks 0 and 1 it hides a lower one in 1, but not if the
// upper one also has 2.
bool PrimColorShouldObstruct(const VePrim& prim, const VePrim& lower, const VePrim& upper) {
  const RipColour colour = RipColour::of(prim);
  if (!colour.overprints()) return true;
  if (colour.only_transparent()) return false;
  const auto shows_through = [&](const VePrim& below, int32_t separation) {
    // What has no single colour may have any ink, so it counts as showing in each separation.
    return vePrimIsIndeterminate(below) || RipColour::of(below).value(separation).value_or(0) > 0;
  };
  for (int32_t i = 0; i < separation_count(); i++) {
    // This asks whether the ink is absent, not whether its tint is zero.
    if (!colour.value(i) && (shows_through(lower, i) || shows_through(upper, i))) return false;
  }
  return true;
}

bool veLookAlike(const VePrim& one, const VePrim& other) {
  const bool varied = vePrimIsIndeterminate(one);
  // Two without a flat colour count as alike with no comparison of tints; one with and one without
  // never do.
  return varied == vePrimIsIndeterminate(other) &&
         (varied || RipColour::of(one).has_same_tints(RipColour::of(other)));
}

bool veOverprintAlike(const VePrim& one, const VePrim& other) {
  if (vePrimIsIndeterminate(one) || vePrimIsIndeterminate(other)) return false;
  const RipColour colour = RipColour::of(one), other_colour = RipColour::of(other);
  return colour.overprints() && other_colour.overprints() && colour.has_same_tints(other_colour);
}

VeOutline veGetClippedPrimPathWithin(VePrim& prim, const GPS_box& box, VeVp& viewport) {
  // The whole outline comes from the cache, and only the cut is made anew for each box.
  const VeOutline whole = veGetClippedPrimPath({&prim}, viewport);
  return {GPS_cut_path(whole.path, box).path, whole.rule};
}

std::optional<Vec<VePrim*>> veGetSpreadObstructingNeutQueue(const PathRef& edge, VePrim& lower,
                                                            VePrim& upper, VeVp& viewport) {
  const GPS_box box = edge->box().grown(rip_pixel());
  Vec<VePrim*> candidates =
      obstructors_among(veGrid(viewport).near(edge, 0), lower, upper, viewport);
  // The commonest way to hide an edge.
  const auto covers_box = [&](VePrim* prim) { return veGrid(viewport).area_of(*prim).covers(box); };
  // No value means that the edge is hidden altogether, while an empty list means that nothing is
  // in its way. Callers must keep the two apart.
  if (std::ranges::any_of(candidates, covers_box)) return {};
  return candidates;
}

VeOutline veGetClippedPrimPath(VePart part, VeVp& viewport, ClipMode mode) {
  // Mode and glyph are part of the key, so the outlines of one primitive do not replace each
  // other. The other modes call back here for the cropped outline, which ends the recursion.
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
  // The cheap test of the boxes comes first. One is grown by a pixel, since outlines that do not
  // touch may still share one.
  if (!veClipCPrim(a).grown(rip_pixel()).meets(veClipCPrim(b))) return false;
  return GPS_prims_overlap(VeGetPrimPath({&a}).path, a.rule, VeGetPrimPath({&b}).path, b.rule);
}

}  // namespace rip::plugin::trapper
