// The table of colour spaces, the device types that offer each, and their colorants there.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "framework/config/config_resources.h"

namespace rip {

struct Colorant {
  float srgb[3] = {};
  int32_t presence = 0;
  int32_t type = 0;
  std::vector<std::string> names = {};  // the first is shown
};

struct ColorantDeviceType {
  ConfigName type;
  ConfigName plugin;
  ConfigText<64> custom_conversions;
  std::vector<Colorant> colorants;
};

struct ColorantFamily {
  ConfigText<64> name;
  std::vector<ColorantDeviceType> types;
};

extern const FwCfgRecordDescriptor kColorantFamiliesRecord;  // of a std::vector of them

void LoadColorantFamilies();
std::span<const ColorantFamily> ColorantFamilies();
// Adds and saves it; false when the family has that type of that plug-in already.
bool RegisterColorantDeviceType(std::string_view family, ColorantDeviceType type);

// Those of one of the usual colour spaces, in the order of their positions; none for another.
std::vector<Colorant> DefaultProcessColorants(std::string_view space,
                                              std::span<const int64_t> positions = {});

// "Monochrome", "RGB" and "CMYK" for the usual three.
std::string_view ColorSpaceDisplayName(std::string_view family);

}  // namespace rip
