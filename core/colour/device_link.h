// The last link of a colour chain: values of the page's colorants become tint levels, and those a
// display-list colour.
#pragma once

#include <span>

#include "core/colour/color_link.h"

namespace rip {

color_link* device_link_create(SpaceKind kind, std::span<const int32_t> colorants);

}  // namespace rip
