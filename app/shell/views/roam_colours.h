// The named colours in which the operator may have a separation shown.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "framework/config/config_resources.h"

namespace rip {

struct RoamColor {
  ConfigText<64> name;
  float red = 0, green = 0, blue = 0;
};
constexpr const char* kOtherRoamColor = "Other";
extern const FwCfgRecordDescriptor kRoamColorTable;  // of a std::vector<RoamColor>

// The page's own colours, and then those of the table. Nothing when that can't be read.
std::optional<std::vector<RoamColor>> RoamColorsFor(std::span<const PageColorant> colorants);
std::string MatchingRoamColor(const PageColorant& colorant, std::span<const RoamColor> colours);

}  // namespace rip
