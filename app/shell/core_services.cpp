// The shell's side of the core's services.
#include "app/shell/core_services.h"

#include "app/managers/output_devices.h"
#include "app/shell/alerts.h"
#include "app/shell/channels/channel_device.h"
#include "app/shell/heartbeat.h"
#include "app/shell/jobs/config_device.h"
#include "app/shell/jobs/job_file.h"
#include "app/shell/jobs/running_job.h"
#include "app/shell/media_saving/media_saving_start.h"
#include "app/shell/memory_sizes.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/direct_output.h"
#include "app/shell/output/disk_watch.h"
#include "app/shell/output/page_files.h"
#include "app/shell/output/page_sender.h"
#include "app/shell/output/sheet_sides.h"
#include "app/shell/output/throughput.h"
#include "app/shell/preferences.h"
#include "app/shell/product.h"
#include "app/shell/progress_slots.h"
#include "app/shell/shutdown.h"
#include "core/devices/builtin_devices.h"
#include "core/devices/device_stubs.h"
#include "core/interp/run.h"
#include "core/pagedev/buffers/page_buffer_device.h"
#include "core/pagedev/output/finished_page.h"
#include "core/pagedev/output/page_output_controller.h"
#include "core/pagedev/runs/screen_info_device.h"
#include "core/pagedev/slots/flat_device.h"
#include "framework/resource_paths.h"
#include "host/plugins/plugin_list.h"
#include "host/screening/screening_devices.h"
#include "remote/hooks/hooks.h"

namespace rip {
namespace {

// The answer is kept in the device's own record and filled in anew on each call. A pointer handed
// out earlier for the same device therefore shows the newer values, and it must not outlive the
// record. An unknown name gives null.
const OutputDevice* find_output_device(std::string_view name) {
  OutputDeviceRecord* device = find_device_record(name);
  if (!device) return nullptr;
  device->for_core = {.type = device->type->name,
                      .plugin = device->plugin->name,
                      .address = device->address,
                      .keys = device->keys(),
                      .values = device->values,
                      .is_preview = device->plugin->kind == OutputPluginKind::built_in,
                      .is_x_fed = (device->config().flags & kDeviceIsXFed) != 0,
                      .takes_runs = TakesRunLines(*device)};
  return &device->for_core;
}

// The preference is tested first, so the operator is asked only where it is on.
bool prints_page_again() {
  return ui_preferences.hold_and_reprint && confirm_default_no("Re-print page?");
}

// The answer is false for every page. All this does is tell the operator which page setup needs
// another device.
bool refuse_preview(const std::string& /*page*/) {
  gui_monitor_printf(
      "The page can't be shown: its device is Preview, and there are no windows here. Give page "
      "setup \"%s\" another device.\n",
      CurrentPageSetupName());
  return false;
}

// Such a page doesn't lie in the usual page buffer folder, so its folder is worked out from the
// device that it went to. The remote side hears of it before media saving does.
void on_redirected(std::string_view device, const std::string& name, const PageDescription& page) {
  const std::string folder = os_device_folder(page_buffer_files(device_find(device)));
  remote_page_buffer_ripped(page.header, folder, name);
  OnMediaSavingFileDone(device, name);
}

// Fills the page part of the table through which the core calls back. Lambdas stand where a shell
// function's arguments or result differ from what the slot wants; they capture nothing and ask for
// the current state at each call.
void connect_pages(HostServices& services) {
  services.find_output_device = find_output_device;
  services.page_buffering = PageBufferingMode;
  // Just this one delete mode counts as holding; any other answers false.
  services.holds_new_pages = [] { return GetDeleteMode() == DeleteMode::never; };
  services.sheet_side = SideOfPage;
  services.page_skipped = SkipSide;
  services.sheet_begins = BeginSheet;
  services.next_page_buffer_number = [] { return static_cast<int>(NextPageBufferNumber()); };
  services.page_buffer_complete = [](int number, const std::string& name,
                                     const PageDescription& page, bool reverse_order) {
    remote_page_buffer_ripped(page.header, PageBufferFolder(), name);
    OnPageBufferComplete(static_cast<uint32_t>(number), reverse_order, page);
  };
  services.page_buffer_redirected = on_redirected;
  services.preview_page = refuse_preview;
  services.direct_output = DirectOutputDriver;
  // Kilobytes become bytes, 64 giving 65536. The cast comes before the multiplication, so the
  // product is worked out as size_t and not in a narrower type.
  services.printer_buffer_size = [] { return static_cast<size_t>(GetPrinterBufferKb()) * 1024; };
  services.page_output_done = [](bool has_output) {
    JobPageRipped(page_output_number(), has_output);
  };
  services.page_shown = NoteShownPage;
  services.prints_page_again = prints_page_again;
  services.current_job_number = CurrentJobNumber;
  // This hook is a variable of its own and not a field of `services`, so filling in another
  // HostServices would not set it.
  job_has_changed = FailIfOverwritten;
  services.bind_trapping_plugin = bind_trapping_plugin;
  services.page_lost = FlagLostPage;
}

// Without a plug-in record there is no home. A record without a loaded plug-in gets a folder made
// from the type: "Abc" gives "Devices/Abc/".
std::optional<ResourceHome> home_of(std::string_view device, std::string_view type,
                                    const OutputPluginRecord* plugin) {
  if (!plugin) return {};
  return ResourceHome{
      std::string(device), std::string(type),
      plugin->plugin ? plugin->plugin->folder() : "Devices/" + std::string(type) + "/"};
}

// Asks the "pagebuffer" device for one of its parameters. The result is empty while the
// interpreter isn't running, when the device isn't there, or when it doesn't accept the name. The
// text is copied, as `param` ends with the function.
std::string page_output_text(std::string_view name) {
  device_entry* controller = IsInterpreterRunning() ? device_find("pagebuffer") : nullptr;
  device_param param = string_param(name, "");
  // The order matters: each test guards the pointer that the next one follows.
  const bool known = controller && controller->type &&
                     controller->type->get_param(controller, &param) == ParamResult::accepted;
  return known ? std::string(param.text()) : "";
}

// The lookups run when a resource is wanted and not now, so they follow later changes of the
// devices and of the page output. An unknown name gives an empty optional.
void connect_resources() {
  resource_homes.of_device = [](std::string_view name) {
    const OutputDeviceRecord* device = find_device_record(name);
    return device ? home_of(name, device->type->name, device->plugin) : std::nullopt;
  };
  resource_homes.of_device_type = [](std::string_view type) {
    OutputPluginRecord* plugin = nullptr;
    // The search reports the owner through `plugin`. The device name stays empty, since a type
    // alone belongs to no single device.
    return FindDeviceTypeInAnyPlugin(type, plugin) ? home_of("", type, plugin) : std::nullopt;
  };
  resource_homes.of_plugin = [](std::string_view name) {
    return home_of("", "", FindPluginRecord(name));
  };
  resource_homes.current_device = [] { return page_output_text("PageBufferType"); };
  resource_homes.current_colour_space = [] { return page_output_text("ColorantFamily"); };
}

}  // namespace

// Only sets the table, so that the core can reach the shell without including it. The product name
// is the exception to late lookup: it is asked for here, once, and must be known by now.
void ConnectCoreServices() {
  HostServices& services = host_services;
  services.product_name = GetProductName();
  services.monitor = MonitorText;
  services.screen_log = [](std::string_view text) {
    tell_operator(operator_side.show_screen_log, text);
  };
  services.report = gui_monitor_puts;
  services.alert = alert_text;
  services.ask_yes_no = confirm;
  // The exit code is dropped and only the text passed on.
  services.fatal_exit = [](int, std::string_view text) { fatal_exit_text(std::string(text)); };
  services.ring_bell = [] { tell_operator(operator_side.beep); };
  services.server_restarted = ResetConfigDeviceOnQuit;
  // The counterpart of `job_save_restored` below: the device settings kept here are the ones taken
  // back there. The sheet also begins anew, by the same call as in `sheet_begins`.
  services.job_save_made = [] {
    KeepDeviceSettings();
    BeginSheet();
  };
  services.job_save_restored = TakeBackDeviceSettings;
  services.tick = ShellTick;
  services.wait_for_disk_space = WaitForDiskSpace;
  services.wait_on_full_disk = WaitOnFullDisk;
  connect_pages(services);
  connect_resources();
  ConnectProgressSlots();
}

// Has to run before RegisterPluginDevices, which turns away any type whose number is taken. In the
// other order a plug-in could get hold of a number that one of these needs.
void RegisterShellDevices() {
  for (device_type* type :
       {&page_buffer_device_type, &run_buffer_device_type, &screen_info_device_type,
        &screening_accelerator_type, &screening_manager_type, &page_output_device_type,
        &flat_device_type, &config_device_type, &channel_device_type, &named_channel_device_type}) {
    register_device_type(type);
  }
  register_remote_devices();
}

void RegisterPluginDevices() {
  for (const auto& plugin : typed_plugins()) {
    if (plugin->kind() != PluginKind::postscript_device) continue;
    // Goes both ways: the plug-in gets two functions to call, and leaves its types and their count
    // in the same block. After an answer other than 0 the block isn't read.
    DeviceTypesBlock block = {.find = [](const char* name) { return device_find(name); },
                              .poll = [] { return poll(); }};
    if (plugin->call(Selector::device_types, &block) != 0) continue;
    // A negative count is raised to 0 and gives an empty span. Cast directly, -1 would become a
    // huge size.
    for (device_type* type : std::span(block.types, size_t(std::max<int64_t>(block.count, 0)))) {
      // Whoever registers a number first keeps it. A refused type costs only a message, and the
      // plug-in's other types are still tried.
      if (device_type_by_number(type->device_number)) {
        gui_monitor_printf("Plugin %s offers device type %d, which is taken.\n", plugin->name(),
                           type->device_number);
      } else {
        register_device_type(type);
      }
    }
  }
}

}  // namespace rip
