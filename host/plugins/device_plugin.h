// An output-device plug-in: the devices that it offers, and how they are set up.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "host/plugins/config_keys.h"
#include "host/plugins/plugin_library.h"

namespace rip {

class DevicePlugin {
 public:
  struct Device {
    DeviceConfig config;
    PluginCapabilities capabilities;
  };

  // Null, with a message, when the file is no plug-in that this program can use. `folder` is where
  // it lies below the data folder; both end in a separator.
  static std::unique_ptr<DevicePlugin> load(const std::string& data_folder,
                                            const std::string& folder, const std::string& name,
                                            std::string& message);
  ~DevicePlugin();
  DevicePlugin(const DevicePlugin&) = delete;
  DevicePlugin& operator=(const DevicePlugin&) = delete;

  const std::string& name() const { return library_.name(); }
  const std::string& folder() const { return folder_; }  // below the data folder
  const std::vector<Device>& devices() const { return devices_; }

  // The device that all further calls are about.
  bool select(const Device& device, const char* address = "");
  // Nothing when the plug-in's description of its record makes no sense.
  std::optional<PluginConfig> default_config(int64_t type = 0);

  // What the plug-in has to say of the call's error word.
  std::string error_text();

  bool supports(Selector selector) { return library_.supports(selector, call_block); }
  int16_t call(Selector selector, void* parameters = nullptr) {
    return library_.call(selector, call_block, parameters);
  }
  DeviceCall call_block;

 private:
  DevicePlugin() = default;
  void find_devices();

  std::string data_folder_, folder_;
  PluginLibrary library_;
  bool attached_ = false;
  std::vector<Device> devices_;
};

}  // namespace rip
