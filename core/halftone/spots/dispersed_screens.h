// Our own dispersed screens: TDS-A to TDS-E with grains of one to five pixels a side, and Tds-a6 to
// Tds-e6, which are the same for six inks.
#pragma once

#include <string_view>

#include "core/halftone/halftone_form.h"

namespace rip {

// Which order a colorant has under a TDS screen: 0 to 3 for the process colours, with six inks 5
// for green, and for a spot colour one that goes by its name. 4 is for all others.
constexpr uint32_t kFirstSpotOrder = 6;
uint32_t dispersed_color_index(std::string_view name, std::string_view colorant);

bool is_own_dispersed_screen(const form_key& key);
// Null after VMerror.
[[nodiscard]] form_ptr dispersed_form(const form_key& key);

}  // namespace rip
