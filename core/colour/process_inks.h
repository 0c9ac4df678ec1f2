// Pages of any inks: the device says with three procedures what gray, RGB and CMYK are in them.
//
// Where it names one of these as its alternative space, colours are converted, transferred,
// calibrated and overprinted in that space, and only then is each component spread over the inks
// that it drives: cyan over dark and light cyan.
#pragma once

#include "core/colour/color_link.h"

namespace rip {

struct colorant_set;

// From a device space to the process inks of the page device. Null with an error pending.
color_link_ptr custom_conversion_create(const ps_object& page_device, const colorant_set& page,
                                        SpaceKind from);

// When a set has been made: finds out which inks each component of the alternative space drives,
// and which ink carries gray. configurationerror when two components drive one ink.
[[nodiscard]] bool colorant_mapping_build(const ps_object& page_device, colorant_set& page);

}  // namespace rip
