// Obstructors: primitives that are painted later and hide an edge, or part of another primitive.
#pragma once

#include "plugins/trapper/primitives/prim_path.h"

namespace rip::plugin::trapper {

struct VeObstructor {
  VePart part;
  int64_t obstruction_area;  // in pixels of the page
};

// The pixels of the box that lie within `reach` of an edge, and some more at its corners.
GPS_shape vePixelsAlong(const PathRef& edge, double reach, const GPS_box& box);
int64_t veObstructionArea(VePart part, const GPS_shape& shape, VeVp& viewport);
bool veOutlineCrosses(const PathRef& outline, const GPS_shape& shape);
bool veHidesAll(const VeObstructor& entry, const GPS_shape& shape, VeVp& viewport);

// The largest first.
using VeObstructorQueue = Vec<VeObstructor>;

// What may hide some of the edge between two primitives: all above the lower one, but for the
// upper, that touch the edge's pixels. Nothing when one is certain to hide all of it.
std::optional<VeObstructorQueue> veGetSpreadObstructingNeutQueue(const PathRef& edge, VePrim& lower,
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
