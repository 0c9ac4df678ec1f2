// Whether a calibration set was made for the conditions that a page setup prints under.
#pragma once

#include <string>
#include <string_view>

#include "app/managers/page_setup.h"
#include "app/managers/separation_style.h"
#include "calibration/calset.h"

namespace rip {

// A line for each difference, as the operator reads it. `profile` is the one that the set should
// have been made from, or empty.
std::string CalibrationConflicts(const calset& set, const PageSetup& setup,
                                 const SeparationStyle& style, std::string_view profile = {});

}  // namespace rip
