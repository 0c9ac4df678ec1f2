// Twins: objects near a trap that have the colour of one of its pair. On paper they are one shape
// with it, as a fill is with its outline or one bar of a cross with the other. So the trap goes on
// in them: a twin above would cover it, and one below begins where the receiver's clip ends it.
//
// Another colour ends a trap. But where that begins nearer to the edge than plates may move, paper
// would show behind it, so the spreader goes on into that colour too, half as far.
#pragma once

#include <span>

#include "plugins/trapper/primitives/prim_path.h"
#include "plugins/trapper/trapping/decision.h"

namespace rip::plugin::trapper {

// The piece of a trap that lies on a twin, or on another colour behind the receiver.
struct VeTwinTrap {
  VePrim* prim;
  bool is_twin;  // else it has a trap colour of its own
  PathRef edge;
  double line_width;
  VeOutline shows = {};  // of one below: what later objects have left of it
};

struct VeTrapCourse {
  PathRef edge;  // with round ends where a twin's edge takes over, perhaps round a corner
  Vec<VeTwinTrap> below = {};  // painted with the trap itself
  Vec<VeTwinTrap> above = {};  // painted when that primitive has been
};

// None of these decides a pair, so `info.colour` stays good.

// Whether one of these has a colour that the spreader may have to reach behind the receiver. That
// can be so where the pair itself needs no trap, as yellow and red, with magenta behind.
bool veHasOtherColours(const VeSpreadInfo& info, std::span<VePrim* const> prims);

// Of a trap that goes on behind another colour: by a pixel more than half as far, since the edges
// of both are rounded to whole ones.
double veLineWidthBehind(const VeSpreadInfo& info);

// For a trap that is only painted.
VeTrapCourse veFollowIntoTwins(const VeSpreadInfo& info, const PathRef& edge, VeVp& viewport);
// What would show, without the object that an image spreads into, of the other images within a box.
// One often comes in strips, which show in a choke like a whole one.
Vec<VeOutline> veImagesBesideHidden(const VeSpreadInfo& info, const GPS_box& box, VeVp& viewport);
// What lies beyond has no part in a trap from the image's side.
GPS_box veReachOfImage(VePrim& image);
// For one from an image's side, where each twin must give way by itself: the edge that the receiver
// has with the image, and those that its twins have nearby.
PathRef veGetChokeEdge(const VeSpreadInfo& info, VeVp& viewport);
// Whether that of `info` has all that concerns its receiver of the other's, with the same image.
bool veHasChokeEdgeOf(const VeSpreadInfo& info, const VeSpreadInfo& other, VeVp& viewport);

}  // namespace rip::plugin::trapper
