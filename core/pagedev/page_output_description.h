// What a page buffer is told about its page, from the settings of the page output controller.
#pragma once

#include "core/pagedev/output_settings.h"
#include "core/pagedev/page_description.h"

namespace rip {

// False when no output device has the name that the settings give.
[[nodiscard]] bool describe_page(const OutputSettings& settings, PageDescription& page);

}  // namespace rip
