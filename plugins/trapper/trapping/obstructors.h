// Obstructors: primitives that are painted later and hide an edge, or part of another primitive.
#pragma once

#include "plugins/trapper/primitives/prim_path.h"

namespace rip::plugin::trapper {

// Whether it would hide the edge of two that lie below it. They show through a colour that
// overprints and is transparent, or lacks one of theirs.
bool PrimColorShouldObstruct(const VePrim& prim, const VePrim& lower, const VePrim& upper);

// Whether both have the same flat colour, or none. Where they meet there may be nothing to see.
bool veLookAlike(const VePrim& one, const VePrim& other);

// Whether both overprint in the same inks, such as the white above each of several labels: where
// one goes on beside the other, neither has an edge that could open.
bool veOverprintAlike(const VePrim& one, const VePrim& other);

// What may hide some of the edge between two primitives: all near it above the lower one, but for
// the upper. Nothing when one is certain to hide all of it.
std::optional<Vec<VePrim*>> veGetSpreadObstructingNeutQueue(const PathRef& edge, VePrim& lower,
                                                            VePrim& upper, VeVp& viewport);

enum class ClipMode {
  cropped,
  minus_obstructors,
  minus_largest_obstructor,  // if it hides three tenths and is no text
};

// What shows of a primitive.
VeOutline veGetClippedPrimPath(VePart part, VeVp& viewport, ClipMode mode = ClipMode::cropped);
// The same, cropped, and right only within the box. Outlines that coincide stay so in one box.
VeOutline veGetClippedPrimPathWithin(VePrim& prim, const GPS_box& box, VeVp& viewport);
// How many pixels of the page its croppers leave.
int64_t VeGetNeutArea(VePart part, VeVp& viewport);

// Whether the two, taken without their croppers, share a pixel of the page.
bool VePrimsZoneIntersect(VePrim& a, VePrim& b);

}  // namespace rip::plugin::trapper
