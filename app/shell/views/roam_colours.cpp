// The table of roam colours.
#include "app/shell/views/roam_colours.h"

#include <algorithm>

namespace rip {
namespace {

// Gathers the colours that a separation can be shown in and finds the name of the present one; the
// first match in the list counts, so a colorant's own colour, which stands before the table's,
// wins over an equal one there.
constexpr ConfigKey kKeys[] = {
    RIP_KEY(RoamColor, name, "/Name"),
    RIP_KEY(RoamColor, red, "/Red"),
    RIP_KEY(RoamColor, green, "/Green"),
    RIP_KEY(RoamColor, blue, "/Blue"),
};
constexpr FwCfgRecordDescriptor kEntry = {"RoamColorTable", kKeys};

}  // namespace

constinit const FwCfgRecordDescriptor kRoamColorTable = kConfigList<RoamColor, kEntry>;

std::optional<std::vector<RoamColor>> RoamColorsFor(std::span<const PageColorant> colorants) {
  std::vector<RoamColor> table, colours;
  if (ReadConfigRecord("ConfigDIR/RoamColorInfo", kRoamColorTable, &table) != FwCfgResult::ok) {
    return {};
  }
  for (const PageColorant& colorant : colorants) {
    const float* own = colorant.srgb_original;
    colours.push_back({colorant.name, own[0], own[1], own[2]});
  }
  for (RoamColor& colour : table) {
    // Values of the table are brought into the range 0 to 1, so 1.2 becomes 1; the colorants' own
    // are taken as they are.
    for (float* value : {&colour.red, &colour.green, &colour.blue}) {
      *value = std::clamp(*value, 0.f, 1.f);
    }
    colours.push_back(colour);
  }
  return colours;
}

std::string MatchingRoamColor(const PageColorant& colorant, std::span<const RoamColor> colours) {
  const float* shown = colorant.srgb_equivalent;
  // Asked before the list is searched, where another colorant with the same colour could come
  // first and give its name.
  if (std::ranges::equal(colorant.srgb_equivalent, colorant.srgb_original)) return colorant.name;
  const auto match = std::ranges::find_if(colours, [&](const RoamColor& colour) {
    return colour.red == shown[0] && colour.green == shown[1] && colour.blue == shown[2];
  });
  return match == colours.end() ? kOtherRoamColor : match->name.text();
}

}  // namespace rip
