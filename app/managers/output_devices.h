// The output devices that the operator can print to, the plug-ins that drive them, and the types of
// device that those offer. Plug-ins stay loaded from the program's start to its end.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/managers/device_config.h"
#include "app/managers/raster_formats.h"
#include "core/pagedev/buffers/page_description.h"
#include "core/pagedev/output/output_device.h"
#include "framework/config/config_resources.h"
#include "framework/events.h"

namespace rip {

constexpr const char* kPreviewDevice = "Preview";

// A plug-in with one device has one type, named after the device.
struct PluginDeviceType {
  std::string name;
  DeviceConfig config = {};
  PluginCapabilities capabilities = {};
  PluginConfig defaults;  // with the keys; empty when the plug-in has none
  RasterFormatList formats;
};

enum class OutputPluginKind {
  single = 1,
  multiple = 2,     // the operator makes devices of its types
  undescribed = 3,  // it tells little more than its resolution
  built_in = 4,
};

struct OutputPluginRecord {
  std::string name;
  OutputPluginKind kind;
  DevicePlugin* plugin;  // null for the built-in devices
  int64_t device_flags = 0;
  std::map<std::string, PluginDeviceType, std::less<>> types = {};
};

struct OutputDeviceRecord {
  std::string name;
  OutputPluginRecord* plugin;
  const PluginDeviceType* type;
  std::string address;
  std::vector<uint32_t> values;  // of the plug-in's configuration record
  int32_t cassette = 0;          // that is mounted; 0 none, negative where there are none
  int users = 0;
  bool repair_noticed = false;
  OutputDevice for_core = {};

  const DeviceConfig& config() const { return type->config; }
  const PluginCapabilities& capabilities() const { return type->capabilities; }
  std::span<const ConfigKey> keys() const { return type->defaults.keys; }
};

// Makes the records of the plug-ins that are loaded, and of their devices.
void LoadOutputDevices();
void output_devices_shutdown();

// Names are in the order of their bytes; each of the others is null for a name that nothing has.
std::vector<std::string> DeviceNames();
std::vector<std::string> PluginNames();
std::vector<std::string> MultiDevicePluginNames();
OutputDeviceRecord* find_device_record(std::string_view name);
OutputPluginRecord* FindPluginRecord(std::string_view name);
const PluginDeviceType* FindPluginDeviceType(std::string_view plugin, std::string_view type);
const PluginDeviceType* FindDeviceTypeInAnyPlugin(std::string_view type,
                                                  OutputPluginRecord*& plugin);
const DeviceConfig* GetDeviceConfig(std::string_view name);
inline bool DeviceRecordExists(std::string_view name) {
  return find_device_record(name);
}
bool IsMultiDevicePluginDevice(std::string_view name);
bool DeviceHasExposure(std::string_view name);

// The format that the device prints with these values, or with its own.
DeviceRasterFormat GetDeviceRasterFormat(std::string_view name,
                                         std::span<const uint32_t> values = {});
// Whether its plug-in has a dialog of that number for it.
bool device_query_dialog(std::string_view name, int64_t dialog);
// Runs that dialog on values of the device's record. True when the operator has confirmed it.
bool EditDeviceConfig(std::string_view name, int64_t dialog, std::span<uint32_t> values);
// What a page printer says of the sheet for a page; nothing of others.
SheetBlock QueryPageSheet(const PageDescription& page);
// Whether an address suits a type.
bool QueryPluginDeviceType(std::string_view plugin, std::string_view type,
                           const std::string& address);

// Makes the device the one that calls of its plug-in are about; null for a built-in one.
DevicePlugin* PointPluginAt(const OutputDeviceRecord& device);

// A record in use outlives its deletion.
OutputDeviceRecord* AcquireDevice(std::string_view name);
void ReleaseDevice(OutputDeviceRecord* device);

// ---- Devices come and go ----

bool CreateDeviceOfType(std::string_view plugin, std::string_view name, std::string_view type,
                        std::string_view address);
bool DeleteDeviceRecord(std::string_view plugin, std::string_view name);
void SetDeviceAddress(std::string_view name, std::string_view address);

// Sent by `device_list_events`.
struct DeviceListEvent : FcEvent {
  DeviceListEvent(std::string_view device, bool added) : device(device), added(added) {}
  std::string device;
  bool added;
};
extern const char device_list_events;

// The devices that a plug-in with several types is to have at each start.
struct DeviceManagerEntry {
  ConfigName name;
  ConfigName type;
  ConfigText<256> address;
};
// Nothing when there is no such list yet.
std::optional<std::vector<DeviceManagerEntry>> load_device_manager_entries(std::string_view plugin);
bool save_device_manager_entries(std::string_view plugin,
                                 const std::vector<DeviceManagerEntry>& list);
bool DeleteMultiDeviceSetups();

}  // namespace rip
