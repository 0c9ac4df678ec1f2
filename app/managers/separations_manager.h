// The separation styles of all devices. Each device has its styles in a file of its own; the
// manager keeps their summaries, in the order that the operator has given them.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "app/managers/separation_style.h"

namespace rip {

struct DeviceUserPrefs;

struct SeparationsDevice {
  ConfigName device;
  std::vector<StyleSummary> styles;  // the first is its default
  int32_t last_id = 0;               // that a style has had: none gets the number of another
  bool damaged = false;              // its file can't be read: until that is mended it has no style
  ConfigFileStamp file = {};         // that was read last
};

struct SeparationsManager {
  ConfigName device;  // that its window has shown last
  std::vector<SeparationsDevice> devices;
};

// A window works on a copy, puts that in its place and saves it.
extern SeparationsManager separations_manager;
extern const FwCfgRecordDescriptor kSeparationsManagerRecord;

void LoadSeparationsManager();
bool SaveSeparationsManager();
bool DeleteAllSeparationStyles();

// The whole styles of one device.
struct StyleBlock {
  std::string device;
  std::vector<SeparationStyle> styles = {};
  int32_t highest_id = 0;
  bool changed = false;

  SeparationStyle* find(int32_t id);
};

// A device without a file gets its default styles, and a file that can't be read stays as it is.
// `entry` is brought in line with the block.
StyleBlock OpenStyleBlock(SeparationsDevice& entry);
bool SaveStyleBlock(StyleBlock& block);  // if it has changed
// The procedures that set up a job read the file themselves: this takes over what somebody has done
// to it meanwhile, if it can be read.
void RefreshSeparationStyles(std::string_view device);
// A style for the name, families and format in `wanted`, with the block's next number.
SeparationStyle BuildSeparationStyle(StyleBlock& block, const StyleSummary& wanted,
                                     const SeparationStyle* source = nullptr);
// Adds it to both, or replaces the one of its number.
void PutSeparationStyle(StyleBlock& block, SeparationsDevice& entry, const SeparationStyle& style);
void RemoveSeparationStyle(StyleBlock& block, SeparationsDevice& entry, int32_t id);
// The next style starts from this one's dot shape and rulings.
void ScreeningBackToDevice(const SeparationStyle& style, DeviceUserPrefs& prefs);

// Makes the entry and the styles of an installed device that has none; null for other names.
SeparationsDevice* GetSeparationsDevice(std::string_view device);
int32_t FirstSeparationStyleId(std::string_view device);  // or -1
const StyleSummary* FindSeparationStyle(std::string_view device, int32_t id);
const StyleSummary* FindSeparationStyleByName(const SeparationsDevice& entry,
                                              std::string_view name);
std::optional<SeparationStyle> LoadSeparationStyle(std::string_view device, int32_t id);

enum class StyleCriterion {
  family = 0,
  calibration_family = 1,
  color_setup_family = 2,  // the same, where a colour setup can be used
  device_family = 3,
};
int CountSeparationStyles(std::string_view device, std::string_view family,
                          StyleCriterion criterion);

// An owner is a device, which offers what one of its styles has; or "Press" or "Curves", which
// offer what they have a profile for.
bool DeviceOffersColorSpace(std::string_view owner, std::string_view space,
                            StyleCriterion criterion);
std::vector<std::string> ListDeviceColorSpaces(std::string_view owner, StyleCriterion criterion);

// The spot plates of styles of these families; an empty one stands for any.
std::vector<std::string> ListSpotColorants(std::string_view device, std::string_view family,
                                           std::string_view device_family);
std::vector<std::string> ListSpotColorantsAllDevices(std::string_view family,
                                                     std::string_view device_family);

}  // namespace rip
