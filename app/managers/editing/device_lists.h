// The devices of the plug-ins that have several, while the operator edits them.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "app/managers/output_devices.h"

namespace rip {

struct EditedDevice : DeviceManagerEntry {
  // The device that it was when the edit began; empty for a new one.
  std::string original_name = {}, original_type = {};

  bool is_original() const { return name == original_name && type == original_type; }
};

struct EditedPlugin {
  std::vector<EditedDevice> devices;
  bool changed = false;
};

class DeviceLists {
 public:
  EditedPlugin& of(const std::string& plugin);  // read at its first use
  // Among those that are edited, or of another plug-in.
  bool FindEditedDevice(std::string_view name) const;
  // Saves the lists, and then makes and deletes devices. A list that can't be saved changes
  // nothing, and can be committed again.
  bool commit();

 private:
  std::map<std::string, EditedPlugin, std::less<>> plugins_;
};

}  // namespace rip
