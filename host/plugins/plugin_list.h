// The plug-ins of the data folder, from the program's start to its end.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "host/plugins/device_plugin.h"
#include "host/plugins/typed_plugin.h"

namespace rip {

// Load what lies in the folders for plug-ins. A file that can't be used is reported on the monitor,
// and the others are loaded all the same. `data_folder` ends in a separator.
void plugins_load_all(const std::string& data_folder);
void plugins_load_kind(const std::string& data_folder, PluginKind kind);
void load_output_plugins(const std::string& data_folder);
void plugins_shutdown_all();

// Sorted by name.
std::span<const std::unique_ptr<TypedPlugin>> typed_plugins();
std::span<const std::unique_ptr<DevicePlugin>> output_plugins();

// The plug-in of this kind and name, with an empty name the first of the kind; null for none.
TypedPlugin* plugin_find(PluginKind kind, std::string_view name);

// For HostServices, with the first plug-in for trapping.
std::string bind_trapping_plugin(trapping_binding& binding);

}  // namespace rip
