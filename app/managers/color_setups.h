// Colour setups: which profiles a job's colours are taken through, for one device and colour space.
// "Press" counts as a device. The procedures that set up a job read the files themselves.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "framework/config/config_resources.h"

namespace rip {

// Before the name of a device link, where a profile could be named.
constexpr const char* kDeviceLinkMark = "<->  ";

struct ColorSetup {
  ConfigName type;  // of the colour management system
  ConfigName name = kNoName;
  ConfigFlag set_page_to_source_white = false;
  ConfigName color_adjustments = "Type B";
  ConfigName emulating = kNoName;
  ConfigName cmyk_image = kNoName, cmyk_other = kNoName, rgb = kNoName;  // input profiles
  ConfigName lighting = "Graphic Arts D50";
  ConfigName profile = "Linear";
  // Rendering intents.
  ConfigName picture = {}, logo = {}, vignette = {}, named_color = kNoName, other = {};
  ConfigFlag preserve_black = true;
  ConfigFlag override_color_management = true;
};
extern const FwCfgRecordDescriptor kColorSetupRecord;

inline ColorSetup NewColorSetup() {
  return {};
}
// None for a file that is not there, and after a report for one that can't be read.
std::vector<ColorSetup> LoadColorSetups(std::string_view device, std::string_view space);
bool SaveColorSetups(std::string_view device, std::string_view space,
                     const std::vector<ColorSetup>& setups);

bool DeviceTakesProfiles(std::string_view device, std::string_view space);
std::vector<std::string> ColorSetupSpaces(std::string_view device);
// The one to show first: `current`, else that of the device's last style, else any; or none.
std::string ChooseColorSetupSpace(std::string_view device, std::string_view current);

// The setups of one file while they are edited.
struct ColorSetupGroup {
  std::string device, space;
  std::vector<ColorSetup> shown = {}, hidden = {};  // the latter are of types that are not offered
  std::vector<ColorSetup> deleted = {};
  bool changed = false;
};
ColorSetupGroup OpenColorSetupGroup(std::string_view device, std::string_view space);
// Saves those that have changed; page setups lose what was deleted.
bool CommitColorSetupGroups(std::vector<ColorSetupGroup>& groups);

}  // namespace rip
