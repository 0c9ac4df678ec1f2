// Axial shadings that go on with each other along one line: a gradient of several stops, which each
// plate has cut where its own ink turns.
//
// Each stays over its own stretch, since its plate must keep what lies beyond, and gets the tables
// of the other plates there.
#pragma once

#include <span>

#include "core/separation/recombination/joined_objects.h"

namespace rip {

// False after an error.
[[nodiscard]] bool shading_join_axial_groups(std::span<joined_object> objects);

}  // namespace rip
