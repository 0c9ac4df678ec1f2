// From RGB to CMYK: how much black the common part of the three inks becomes, and how much of each
// it takes away.
#pragma once

#include "core/colour/color_link.h"

namespace rip {

struct color_settings;

// Null with an error pending.
color_link_ptr rgb_to_cmyk_create(const color_settings& settings);

}  // namespace rip
