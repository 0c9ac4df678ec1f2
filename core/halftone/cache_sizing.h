// Getting the screens of a page ready for its painters.
#pragma once

#include <span>

#include "core/halftone/page_screens.h"

namespace rip {

// Before the colorants of a separation are painted with one bit a pixel: shares out memory for the
// bitmaps of their levels, and reports the screens. False after an error of the report.
[[nodiscard]] bool halftone_cache_prepare_page(std::span<const int32_t> colorants,
                                               PageScreens& screens);
// The first half of that, without a word and while another separation is still painted. False, with
// nothing done, unless there is memory to spare for all that the screens want.
bool halftone_cache_prepare_ahead(std::span<const int32_t> colorants, PageScreens& screens);

}  // namespace rip
