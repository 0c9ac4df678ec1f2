// Croppers: primitives that cut another, or all in a group. Each cuts by its own rule.
#pragma once

#include "plugins/trapper/primitives/prim_path.h"

namespace rip::plugin::trapper {

struct VeCropZone : VeZone {
  static constexpr VeZoneId kId = kCropZone;
  VeCropZone() : VeZone(kId) {}

  Vec<VePrim*> croppers;
};

// Takes the cropper from where it is. One that is cropped itself is left there.
void VeCropPrim(VePrim& prim, VePrim& cropper);

// Its own, then those of the groups above it, until `each(outline)` answers false. So does this.
template <typename Each>
bool veForEachCropper(const VePrim& prim, Each each) {
  for (const VePrim* cropped = &prim; cropped; cropped = cropped->parent) {
    const VeCropZone* zone = veFindZone<VeCropZone>(*cropped);
    for (size_t i = 0; zone && i < zone->croppers.size(); i++) {
      poll_host();
      if (!each(VeGetPrimPath(*zone->croppers[i], kPlainPath))) return false;
    }
  }
  return true;
}

// What all of these leave open; a null path when there are none.
VeOutline veGetCropPath(VePrim& prim);

// Clips to an outline, rightly within `box`; nothing is sent when it covers all of that. User space
// is taken for the page. False, without a clip, when it covers none of it.
bool veClipToPath(const VeOutline& outline, const GPS_box& box);
// The same for all croppers.
bool veSetCropClipping(const VePrim& prim, const GPS_box& box);

// A primitive and its croppers within a box, as lines.
struct VeCutPrim {
  Vec<VeOutline> outlines;  // it shows where all of them cover; none when that is nowhere
  bool has_edges = false;
};
VeCutPrim veCutPrim(VePart part, const GPS_box& box);

// Around what may show of it, along its longest line, with room for some pixels. Its box has much
// that a slanted line is far from.
const GPS_strip& veStripAround(VePrim& prim);
// Right only in the strip then. Most points of a shape, or of a clip, are far from a line of
// hatching.
void veTrimToStrip(VeCutPrim& prim, const GPS_strip& strip);

// Without a graph when one of the two is a rectangle around the other.
VeOutline veGPSintersectupaths(const VeOutline& a, const VeOutline& b);
VeOutline veSubtractOutline(const VeOutline& from, const VeOutline& cutter);
// All in one step, as each step goes over the whole of `from`.
VeOutline veSubtractOutlines(const VeOutline& from, const Vec<VeOutline>& cutters);

}  // namespace rip::plugin::trapper
