// Exporting the rendering dictionaries of colour setups.
#include <cstring>

#include "app/managers/color_setups.h"
#include "app/managers/device_prefs.h"
#include "app/managers/output_devices.h"
#include "app/managers/windows/commands.h"
#include "app/managers/windows/list_choice.h"
#include "app/shell/jobs/generated_jobs.h"
#include "app/shell/output/current_device.h"
#include "framework/ps_strings.h"

namespace rip {
namespace {

// The device's own record, as far as it is a text.
std::string configuration_text(std::string_view device) {
  const std::vector<uint32_t> values = LoadDeviceUserPrefs(device).plugin_values;
  const auto* bytes = reinterpret_cast<const char*>(values.data());
  // The values are read as bytes up to the first zero. strnlen is bounded by the vector's size, so
  // three values without a zero byte give 12 characters and nothing beyond them is read.
  return values.empty() ? "" : std::string(bytes, strnlen(bytes, values.size() * sizeof values[0]));
}

void queue_export(const OutputDeviceRecord& device, const std::string& space,
                  const std::string& setup, int number) {
  std::string body = "/TsnTKPExport /ProcSet findresource begin\n";
  // The five strings are operands, pushed in this order before the operator that ends the body;
  // changing the order would change what it takes from the stack.
  for (const std::string& text :
       {device.plugin->name, device.name, space, setup, configuration_text(device.name)}) {
    body += " " + PutPsString(text);
  }
  // The number keeps the files of one export apart: the third setup gets tmp/GENCRD2.
  queue_generated_job({.file = "tmp/GENCRD" + std::to_string(number)}, "Generate TKP Setup",
                      body + " TKPMakeCRDDistribution\nend\n");
}

}  // namespace

void DoExportColorSetup() {
  std::string space;
  ListChoice list = {"Export Highlighted Setups", "Export", {}, true};
  list.input_label = "Device:";
  list.entries = DeviceNames();
  list.input = GetMenuDeviceName();
  // Runs for each device entered, so `space` and the items belong to the last one when the dialog
  // closes.
  list.on_input = [&] {
    space = ChooseColorSetupSpace(list.input, "");
    list.items.clear();
    for (const ColorSetup& setup : LoadColorSetups(list.input, space)) {
      list.items.push_back(setup.name.text());
    }
  };
  // Fills the list for the first device, before any input.
  list.on_input();
  if (!RunListChoice(list)) return;
  const OutputDeviceRecord* device = find_device_record(list.input);
  // A name without a device record queues nothing.
  for (int n = 0; device && n < std::ssize(list.selected); ++n) {
    queue_export(*device, space, list.items[size_t(list.selected[size_t(n)])], n);
  }
}

}  // namespace rip
