// Page buffers of version 11, whose headers leave out what was the same for all pages then.
#pragma once

#include "core/pagedev/buffers/page_description.h"
#include "core/pagedev/output/output_device.h"

namespace rip {

// Adds it. False when the device that the page was made for is gone, or its colours make no sense.
[[nodiscard]] bool complete_old_page(PageDescription& page, const OutputDevice* device);

}  // namespace rip
