// The plug-ins of the data folder.
#include "host/plugins/plugin_list.h"

#include <algorithm>
#include <functional>
#include <vector>

#include "core/host_services.h"
#include "host/plugins/render_styles.h"
#include "platform/files.h"

namespace rip {
namespace {

struct KindFolder {
  PluginKind kind;
  const char* folder;
};
constexpr KindFolder kFolders[] = {
    {PluginKind::input, "Inputs/"},
    {PluginKind::screening, "Screenin/"},
    {PluginKind::colour_rendering, "Crdgen/"},
    {PluginKind::trapping, "Extensions/Trapping/"},
    {PluginKind::postscript_device, "Extensions/PSDevices/"},
    {PluginKind::page_pipe, "Extensions/PagePipe/"},
};
constexpr const char* kDeviceFolder = "Devices/";
constexpr int kDeepestFolder = 8;

// Never destroyed: when the program ends without shutting its plug-ins down, their own statics go
// first, and nothing may call them any more.
auto& typed = *new std::vector<std::unique_ptr<TypedPlugin>>;
auto& devices = *new std::vector<std::unique_ptr<DevicePlugin>>;

using Load = std::function<void(const std::string& folder, const std::string& name)>;

// Calls `load` for each plug-in file in a folder, and `depth` folders further down.
void find_plugins(const std::string& data_folder, const std::string& folder, int depth,
                  const Load& load) {
  std::string found;
  platform::resolve_without_case(data_folder, folder, found);
  std::vector<std::string> names;
  const auto keep = [&](std::string_view name) { names.emplace_back(name); };
  if (platform::list_folder(found, keep) != platform::Error::none) return;
  if (!found.ends_with('/')) found += '/';
  const std::string below = found.substr(data_folder.size());
  for (const std::string& name : names) {
    platform::FileInfo info;
    if (platform::stat_path(found + name, info) != platform::Error::none) continue;
    if (info.is_folder) {
      if (depth > 0) find_plugins(data_folder, below + name + "/", depth - 1, load);
    } else if (name.ends_with(".i32")) {
      load(below, name);
    }
  }
}

template <class Plugin>
void keep(std::vector<std::unique_ptr<Plugin>>& list, std::unique_ptr<Plugin> plugin,
          const std::string& message) {
  if (plugin) {
    list.push_back(std::move(plugin));
  } else if (host_services.monitor) {
    host_services.monitor(message + "\n");
  }
}

template <class Plugin>
void sort_by_name(std::vector<std::unique_ptr<Plugin>>& list) {
  std::stable_sort(list.begin(), list.end(),
                   [](const auto& a, const auto& b) { return a->name() < b->name(); });
}

}  // namespace

void plugins_load_all(const std::string& data_folder) {
  for (const KindFolder& each : kFolders) plugins_load_kind(data_folder, each.kind);
}

void plugins_load_kind(const std::string& data_folder, PluginKind kind) {
  for (const auto& [its_kind, folder] : kFolders) {
    if (its_kind != kind) continue;
    find_plugins(data_folder, folder, 0, [&](const std::string& below, const std::string& name) {
      std::string message;
      auto plugin = TypedPlugin::load(data_folder, below, name, kind, message);
      keep(typed, std::move(plugin), message);
    });
  }
  sort_by_name(typed);
}

void load_output_plugins(const std::string& data_folder) {
  find_plugins(data_folder, kDeviceFolder, kDeepestFolder,
               [&](const std::string& below, const std::string& name) {
                 std::string message;
                 auto plugin = DevicePlugin::load(data_folder, below, name, message);
                 keep(devices, std::move(plugin), message);
               });
  sort_by_name(devices);
}

void plugins_shutdown_all() {
  render_styles_forget();
  typed.clear();
  devices.clear();
}

std::span<const std::unique_ptr<TypedPlugin>> typed_plugins() {
  return typed;
}
std::span<const std::unique_ptr<DevicePlugin>> output_plugins() {
  return devices;
}

TypedPlugin* plugin_find(PluginKind kind, std::string_view name) {
  for (const auto& plugin : typed) {
    if (plugin->kind() == kind && (name.empty() || plugin->name() == name)) return plugin.get();
  }
  return nullptr;
}

std::string bind_trapping_plugin(trapping_binding& binding) {
  TypedPlugin* plugin = plugin_find(PluginKind::trapping, "");
  if (!plugin) return {};
  if (plugin->call(Selector::trap_bind, &binding) != 0) binding.functions = nullptr;
  return plugin->name();
}

}  // namespace rip
