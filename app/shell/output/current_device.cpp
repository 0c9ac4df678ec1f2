// The current output device.
#include "app/shell/output/current_device.h"

#include "app/managers/cassettes.h"
#include "app/managers/media_config.h"
#include "app/managers/output_devices.h"
#include "app/shell/operator_side.h"

namespace rip {
namespace {

// Keeps the name of the current device, the menu's choice, and a count of output under way.
// SetCurrentDevice brings the media settings and the cassette into line with the name. While the
// count is above 0, the menu's choice stands still and select_output_device gives out the current
// device's plug-in alone.
std::string current_name = "No Device", in_menu = kPreviewDevice;
int busy = 0;

void show_busy() {
  SetBusyIndicator(BusyIndicator::output, busy > 0);
  ShellChanged(ShellChange::output_busy);
}

}  // namespace

const std::string& GetCurrentDeviceName() {
  return current_name;
}

bool SetCurrentDevice(std::string_view name) {
  const OutputDeviceRecord* device = find_device_record(name);
  // A device that is current already counts as success, but nothing is loaded anew or announced.
  if (!device || name == current_name) return device;
  current_name = name;
  media_config = LoadMediaConfig(current_name);
  if (IsMediaManagedDevice(current_name) && device->cassette >= 0) {
    SelectCassette(device->cassette, false);
  } else {
    ClearCurrentCassette();
  }
  ShellChanged(ShellChange::current_device);
  return true;
}

const std::string& GetMenuDeviceName() {
  return in_menu;
}

void SelectMenuDevice(std::string_view name) {
  if (busy > 0 || !SetCurrentDevice(name)) return;
  in_menu = current_name;
  // Needed although SetCurrentDevice announces changes: it is silent when the device was current
  // already and just the menu's choice differs.
  ShellChanged(ShellChange::current_device);
}

void BeginOutputBusy() {
  if (++busy == 1) show_busy();
}

void EndOutputBusy() {
  // Calls nest, and observers hear of the first begin and the last end. An end without a begin is
  // ignored.
  if (busy > 0 && --busy == 0) show_busy();
}

int GetOutputBusyCount() {
  return busy;
}

DevicePlugin* select_output_device(std::string_view name) {
  const OutputDeviceRecord* device = find_device_record(name);
  return device && (busy == 0 || name == current_name) ? PointPluginAt(*device) : nullptr;
}

LoadedMedia QueryLoadedMedia(std::string_view name, LoadedMedia known) {
  DevicePlugin* plugin = select_output_device(name);
  const bool answered = plugin && plugin->supports(Selector::loaded_media) &&
                        plugin->call(Selector::loaded_media, &known) == 0;
  return answered ? known : LoadedMedia();
}

}  // namespace rip
