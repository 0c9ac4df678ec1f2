// The commands of the device's menu.
#include "app/shell/windows/device_choices.h"

#include "app/managers/cassettes.h"
#include "app/managers/media_rules.h"
#include "app/managers/output_devices.h"
#include "app/managers/windows/list_choice.h"
#include "app/shell/gui_timers.h"
#include "app/shell/monitor.h"
#include "app/shell/output/current_device.h"
#include "app/shell/output/output_control.h"
#include "framework/gui/gui.h"

namespace rip {
namespace {

GuiTimer* option_timer = nullptr;
struct {
  std::string device;
  int32_t index = 0;
} chosen_option;

bool perform_chosen_option() {
  StopGuiTimer(option_timer);
  const auto [device, index] = chosen_option;
  GetOutputBusyCount() > 0 || IsOutputActive() ? FxBeep() : RunMediaMenuOption(device, index);
  return false;
}

}  // namespace

// From a timer, not from the menu's handler: so the windows go on while the device moves. It shares
// its hold with output, so that no page starts under its question and is cut in two.
void ChooseDeviceOption(const std::string& device, int32_t index) {
  chosen_option = {device, index};
  StartGuiTimer(option_timer, output_nesting, 1, perform_chosen_option);
}

void ChooseMenuDevice() {
  const Names devices = DeviceNames();
  ListChoice choice = {.title = "Select Output Device", .button = "Select", .items = {}};
  for (const std::string& device : devices) choice.items.push_back(shown_device(device));
  choice.selected = {row_of(devices, GetMenuDeviceName())};
  if (RunListChoice(choice) && !choice.selected.empty()) {
    SelectMenuDevice(devices[size_t(choice.selected[0])]);
  }
}

void ChooseCassette() {
  const std::string device = GetMenuDeviceName();
  ListChoice choice = {
      .title = message_text("Select cassette which is mounted on device \"%s\"", device),
      .button = "Select",
      .items = {}};
  for (const Cassette& cassette : cassette_manager.cassettes) {
    if (cassette.number == GetMountedCassette(device)) choice.selected = {int(choice.items.size())};
    choice.items.push_back(cassette.name.text());
  }
  if (!RunListChoice(choice) || choice.selected.empty()) return;
  const int32_t number = CassetteNumberByName(choice.items[size_t(choice.selected[0])]);
  if (device == GetCurrentDeviceName()) {
    SelectCassette(number, false);
  } else {
    MountCassette(device, number);
  }
  OutputNextPage();
}

}  // namespace rip
