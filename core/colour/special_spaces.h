// Links from the spaces that are made of others: Indexed, Separation and DeviceN.
#pragma once

#include "core/colour/color_link.h"
#include "core/colour/function.h"

namespace rip {

// Each answers null with an error pending.

// `base` is the space that the table's colours are in.
color_link_ptr indexed_link_create(const ps_object& space, ps_object& base);
// The largest index of a link made by indexed_link_create.
int indexed_last(const color_link& link);

// Through the tint transform to the alternative space.
color_link_ptr tint_transform_create(const ps_object& space, ps_object& alternative);

// From the separation /All: the same tint for each of the page's colorants, or as CMYK in black
// alone or in all four inks.
color_link_ptr all_colorants_create(int outputs);
color_link_ptr all_inks_create(bool black_alone);

}  // namespace rip
