// Brings the devices in line with the lists that the operator has edited.
#include "app/managers/editing/device_lists.h"

#include <algorithm>

#include "app/managers/cassettes.h"

namespace rip {
namespace {

using Cassettes = std::map<std::string, int32_t>;  // by the names of devices

std::vector<DeviceManagerEntry> live_entries(const std::string& plugin) {
  std::vector<DeviceManagerEntry> entries;
  for (const std::string& name : DeviceNames()) {
    const OutputDeviceRecord& device = *find_device_record(name);
    if (device.plugin->name == plugin) entries.push_back({name, device.type->name, device.address});
  }
  return entries;
}

void delete_devices(const std::string& plugin, const EditedPlugin& list, Cassettes& mounted) {
  for (const std::string& name : DeviceNames()) {
    // A device stays if its name and type are unchanged. A new address alone does not delete it,
    // whereas a renamed or retyped device is deleted here and made again by make_devices().
    auto stays = [&](const EditedDevice& one) { return one.name == name && one.is_original(); };
    const OutputDeviceRecord& device = *find_device_record(name);
    if (device.plugin->name != plugin || std::ranges::any_of(list.devices, stays)) continue;
    // The cassette is noted before the record that holds it is deleted.
    mounted[name] = device.cassette;
    DeleteDeviceRecord(plugin, name);
  }
}

void make_devices(const std::string& plugin, EditedPlugin& list, Cassettes& mounted) {
  for (EditedDevice& entry : list.devices) {
    if (CreateDeviceOfType(plugin, entry.name, entry.type, entry.address)) {
      // The lookup goes by the name before the edit: if A held cassette 3 and is now called B, B
      // gets cassette 3. A name with no entry yields 0, which the test below rules out.
      const int32_t cassette = mounted[entry.original_name];
      const bool has_cassettes = find_device_record(entry.name)->cassette >= 0;
      if (cassette > 0 && has_cassettes) MountCassette(entry.name, cassette);
    } else if (entry.is_original()) {
      SetDeviceAddress(entry.name, entry.address);
    }
    // From here on the entry counts as original, so the next commit compares it with the device as
    // it is now. The cassette lookup above needs the old name and must come first.
    entry.original_name = entry.name.text();
    entry.original_type = entry.type.text();
  }
  list.changed = false;
}

}  // namespace

EditedPlugin& DeviceLists::of(const std::string& plugin) {
  // Later calls return the list as edited so far. Map entries do not move, so a reference stays
  // valid when other plug-ins are added.
  auto [place, is_new] = plugins_.try_emplace(plugin);
  if (!is_new) return place->second;
  // The commit deletes what a list lacks, so a file that is lost must not give an empty one.
  for (const auto& entry : load_device_manager_entries(plugin).value_or(live_entries(plugin))) {
    place->second.devices.push_back({entry, entry.name.text(), entry.type.text()});
  }
  return place->second;
}

bool DeviceLists::FindEditedDevice(std::string_view name) const {
  for (const auto& [plugin, list] : plugins_) {
    auto has_it = [&](const EditedDevice& one) { return one.name == name; };
    if (std::ranges::any_of(list.devices, has_it)) return true;
  }
  const OutputDeviceRecord* device = find_device_record(name);
  // For a plug-in under edit only its list counts, so a device removed there is not found,
  // although its record exists until the commit.
  return device && !plugins_.contains(device->plugin->name);
}

bool DeviceLists::commit() {
  std::vector<std::string> saved;
  for (const auto& [plugin, list] : plugins_) {
    const std::vector<DeviceManagerEntry> entries(list.devices.begin(), list.devices.end());
    // A list that fails to save keeps its changed flag and stays out of both passes below.
    if (list.changed && save_device_manager_entries(plugin, entries)) saved.push_back(plugin);
  }
  // A name may have gone from one plug-in to another.
  Cassettes mounted;
  // All deletions come before the first creation, so a name that moves between plug-ins is free by
  // the time it is made again.
  for (const std::string& plugin : saved) delete_devices(plugin, of(plugin), mounted);
  for (const std::string& plugin : saved) make_devices(plugin, of(plugin), mounted);
  return std::ranges::none_of(plugins_, [](const auto& one) { return one.second.changed; });
}

}  // namespace rip
