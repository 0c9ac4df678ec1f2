// Twins: objects near a trap that have the colour of one of its pair. On paper they are one shape
// with it, as a fill is with its outline or one bar of a cross with the other. So the trap goes on
// in them: a twin above would cover it, and one below begins where the receiver's clip ends it.
#pragma once

#include "plugins/trapper/primitives/prim_path.h"
#include "plugins/trapper/trapping/decision.h"

namespace rip::plugin::trapper {

// The piece of a trap that lies on one twin.
struct VeTwinTrap {
  VePrim* twin;
  PathRef edge;
  double line_width;
  VeOutline shows = {};  // of a twin below: what later objects have left of it
};

struct VeTrapCourse {
  PathRef edge;  // with round ends where a twin's edge takes over, perhaps round a corner
  Vec<VeTwinTrap> below = {};  // painted with the trap itself
  Vec<VeTwinTrap> above = {};  // painted when the twin has been
};

// Neither of these decides a pair, so `info.colour` stays good.

// For a trap that is only painted.
VeTrapCourse veFollowIntoTwins(const VeSpreadInfo& info, const PathRef& edge, VeVp& viewport);
// For one from an image's side, where each twin must give way by itself: the edge that the receiver
// has with the image, and those that its twins have nearby.
PathRef veGetChokeEdge(const VeSpreadInfo& info, VeVp& viewport);

}  // namespace rip::plugin::trapper
