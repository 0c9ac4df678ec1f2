// Links from the spaces that are made of others: Indexed, Separation and DeviceN.
#pragma once

#include <vector>

#include "core/colour/color_link.h"

namespace rip {

// Each answers null with an error pending.

// `base` is the space that the table's colours are in.
color_link_ptr indexed_link_create(const ps_object& space, ps_object& base);

// From a Separation or DeviceN space through a tint transform to an alternative space.
color_link_ptr tint_transform_create(SpaceKind from, int inputs, const ps_object& alternative,
                                     const ps_object& transform);
// From tints of process inks to the device space that has each at its place.
color_link_ptr process_remap_create(SpaceKind from, std::span<const int> places, SpaceKind device);

// On a plate, whose ink is that of gray, a colour leaves the tint that it has of the process ink at
// `place`; of none when that is -1. `keeps_gray` for colours that may be the plate's own.
color_link_ptr ink_of_plate_create(int place, bool keeps_gray);

// Inks that stand for others give those their tints, which add up. `receivers` has the places of
// the outputs that each input goes to.
color_link_ptr shared_tints_create(SpaceKind from, std::vector<std::vector<int>> receivers,
                                   int outputs);

// From the separation /All: the same tint for each of the page's colorants, or as CMYK in black
// alone or in all four inks.
color_link_ptr all_colorants_create(int outputs);
color_link_ptr all_inks_create(bool black_alone);

}  // namespace rip
