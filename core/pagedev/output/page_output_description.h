// What a page buffer is told about its page, from the settings of the page output controller.
#pragma once

#include "core/pagedev/buffers/page_description.h"
#include "core/pagedev/output/output_device.h"
#include "core/pagedev/output/output_settings.h"

namespace rip {

// `device` is null for pages that go nowhere. False for a raster that is too large to be described.
[[nodiscard]] bool describe_page(const OutputSettings& settings, const OutputDevice* device,
                                 PageDescription& page);

}  // namespace rip
