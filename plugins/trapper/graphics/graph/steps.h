// The steps that resolve a graph.
#pragma once

#include "plugins/trapper/graphics/graph/edge_tree.h"
#include "plugins/trapper/graphics/graph/graph.h"

namespace rip::plugin::trapper {

// Well within what an origin can name.
constexpr size_t kMostEdges = size_t(1) << 28;

// Afterwards edges meet only at their ends, no two have the same ends, and the tree holds them all.
// False when that could not be reached.
bool make_planar(GPS_PathComp& graph, EdgeTree& tree);

// Finds the faces of a planar graph, and what covers each.
void classify_faces(GPS_PathComp& graph, const EdgeTree& tree);

}  // namespace rip::plugin::trapper
