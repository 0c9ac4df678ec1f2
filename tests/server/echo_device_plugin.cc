// A PostScript device whose files hold their own names.
#include <cstring>
#include <string>

#include "core/devices/device_stubs.h"
#include "host/plugins/plugin.h"

namespace rip {
namespace {

// Offers a plugin's own PostScript device to the RIP and calls back into the RIP from it. answer
// identifies the plugin, hands out the device types and stores find and poll, which open_file and
// read_file call; device_types must therefore come before a file is opened. The text made at open
// is shared by whatever files are open, and reading uses it up.
struct EchoTag;
using Echo = DeviceStubs<EchoTag>;

device_entry* (*find)(const char* name);
bool (*poll)();
std::string text;

device_type echo_type = [] {
  device_type type = Echo::type(4711, kDeviceHasNames);
  type.open_file = [](device_entry*, const char* name, int32_t) {
    text = std::string(name) + (find("monitor") && !find("nowhere") ? " found\n" : " lost\n");
    return Echo::accept(1);
  };
  type.read_file = [](device_entry*, int32_t, uint8_t* buffer, int32_t size) {
    // A false poll turns the read into an interrupt before text is touched.
    if (!poll()) return Echo::refuse(DeviceError::interrupt);
    const size_t count = std::min(text.size(), size_t(size));
    std::memcpy(buffer, text.data(), count);
    // What has been read is dropped, so a further read gives the rest and at last 0 bytes.
    text.erase(0, count);
    return Echo::accept(int32_t(count));
  };
  type.close_file = type.abort_file = [](device_entry*, int32_t) { return Echo::accept(); };
  type.dismount_device = [](device_entry*) { return Echo::accept(); };
  return type;
}();
// The program has a device of its own with the second's number.
device_type taken_type = Echo::type(0, 0);
device_type* const kTypes[] = {&echo_type, &taken_type};

bool answer(Selector selector, void* parameters) {
  if (selector == Selector::identify) {
    auto& block = *static_cast<IdentifyBlock*>(parameters);
    block.kind = PluginKind::postscript_device;
    block.compatible = 1;
    return true;
  }
  if (selector == Selector::device_types) {
    auto& block = *static_cast<DeviceTypesBlock*>(parameters);
    find = block.find;
    poll = block.poll;
    block.types = kTypes;
    block.count = 2;
    return true;
  }
  if (selector == Selector::supports) {
    return static_cast<SupportsBlock*>(parameters)->selector != int64_t(Selector::messages);
  }
  return selector == Selector::initialise || selector == Selector::start ||
         selector == Selector::stop;
}

}  // namespace
}  // namespace rip

RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void*, void* parameters) {
  return rip::answer(rip::Selector(selector), parameters) ? 0 : -1;
}
