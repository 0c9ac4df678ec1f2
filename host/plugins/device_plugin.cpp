// An output-device plug-in.
#include "host/plugins/device_plugin.h"

#include <cstring>

namespace rip {
namespace {

// Set in both records of a device before the plug-in fills them.
constexpr int32_t kRecordLayout = 3;
// Ends the search when a plug-in never stops finding devices.
constexpr size_t kMostDevices = 1000;

}  // namespace

// Each early return destroys the half-built object, and `attached_` tells the destructor whether
// the plug-in must be shut down.
std::unique_ptr<DevicePlugin> DevicePlugin::load(const std::string& data_folder,
                                                 const std::string& folder, const std::string& name,
                                                 std::string& message) {
  std::unique_ptr<DevicePlugin> plugin(new DevicePlugin);
  plugin->data_folder_ = data_folder;
  plugin->folder_ = folder;
  DeviceCall& call = plugin->call_block;
  // Points into the object's own copy of the path, which lives as long as the call block does.
  call.data_folder = plugin->data_folder_.c_str();
  call.plugin_folder = plugin->folder_.c_str();

  PluginLibrary& library = plugin->library_;
  if (!library.open(data_folder + folder + name, message)) return nullptr;
  const auto refuse = [&](const std::string& problem) {
    message = problem;
    return nullptr;
  };
  if (const char* problem =
          library.identify(call, {PluginKind::output_device, PluginKind::screening})) {
    return refuse("Error loading plugin `" + library.name() + "' - " + problem);
  }
  AttachBlock attach;
  // Recorded before the services are offered, so that a plug-in refused after attaching still gets
  // its shut_down.
  plugin->attached_ = library.call(Selector::attach, call, &attach) == 0;
  // One with a single device may be too plain to know of services.
  if (!plugin->attached_ ||
      (!library.offer_services(call) && plugin->supports(Selector::next_device))) {
    return refuse("Error initializing plugin " + library.name());
  }
  plugin->find_devices();
  return plugin;
}

DevicePlugin::~DevicePlugin() {
  // Runs before the members are destroyed, while the library is still there to be called.
  if (attached_) call(Selector::shut_down);
}

void DevicePlugin::find_devices() {
  // Such a plug-in still loads, with an empty list of devices.
  if (!supports(Selector::next_device)) return;
  for (bool first = true; devices_.size() < kMostDevices; first = false) {
    Device device = {};
    device.config.layout = device.capabilities.layout = kRecordLayout;
    NextDeviceBlock block = {first, &device.config, &device.capabilities};
    // A failure ends the list like a plain "no more"; the devices found so far are kept.
    if (call(Selector::next_device, &block) != 0 || !block.found) return;
    // The name may fill all its 32 bytes, so the last one is made a NUL.
    device.config.name[sizeof(device.config.name) - 1] = 0;
    devices_.push_back(device);
  }
}

// The call block keeps these pointers, not copies. The device and the address must outlive every
// call made until the next selection.
bool DevicePlugin::select(const Device& device, const char* address) {
  call_block.config = &device.config;
  call_block.capabilities = &device.capabilities;
  call_block.address = address;
  SelectDeviceBlock block = {.config = &device.config};
  return call(Selector::select_device, &block) == 0;
}

std::optional<PluginConfig> DevicePlugin::default_config(int64_t type) {
  return fetch_plugin_config(
      [this](Selector selector, void* block) { return call(selector, block); }, 0, type);
}

std::string DevicePlugin::error_text() {
  char text[kErrorTextSize] = {};
  // Only the code is passed on, without the class above it: 0x2015 asks for text 0x015. The error
  // word itself stays set.
  ErrorTextBlock block = {call_block.error & 0xFFF, text};
  if (call(Selector::error_text, &block) != 0 || !text[0]) return "Unknown error";
  // Bounded, because the plug-in may fill the buffer without a NUL.
  return std::string(text, strnlen(text, sizeof(text)));
}

}  // namespace rip
