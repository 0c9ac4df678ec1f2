// Whether the plates of a page being joined can go on under another device.
#pragma once

#include "core/interp/object.h"

namespace rip {

// `other` is a device dictionary, or a request that would change `device`. True when it has the
// same raster, and recombines too.
bool is_like_device(const ps_object& device, const ps_object& other);

}  // namespace rip
