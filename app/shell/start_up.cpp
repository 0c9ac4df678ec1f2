// The start of a program, as one list of steps. A new store adds its line.
#include "app/shell/start_up.h"

#include "app/managers/calibration_start.h"
#include "app/managers/cassettes.h"
#include "app/managers/needs.h"
#include "app/managers/output_devices.h"
#include "app/managers/page_setup_manager.h"
#include "app/managers/rendering_intents.h"
#include "app/managers/screen_names.h"
#include "app/managers/separations_manager.h"
#include "app/shell/channels/input_channels.h"
#include "app/shell/core_services.h"
#include "app/shell/crash_notes.h"
#include "app/shell/delivered_files.h"
#include "app/shell/factory_reset.h"
#include "app/shell/gui_timers.h"
#include "app/shell/heartbeat.h"
#include "app/shell/languages.h"
#include "app/shell/leftovers.h"
#include "app/shell/memory_sizes.h"
#include "app/shell/monitor.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/band_sender.h"
#include "app/shell/output/current_device.h"
#include "app/shell/output/queue_device.h"
#include "app/shell/preferences.h"
#include "app/shell/product.h"
#include "app/shell/remote_control.h"
#include "app/shell/shutdown.h"
#include "core/startup.h"
#include "framework/config/config_files.h"
#include "framework/control.h"
#include "framework/data_folders.h"
#include "framework/dv_files.h"
#include "framework/dv_paths.h"
#include "framework/file_mapping.h"
#include "framework/locale.h"
#include "framework/messages.h"
#include "host/plugins/plugin_list.h"
#include "host/plugins/render_styles.h"
#include "platform/address_space.h"
#include "platform/clock.h"
#include "platform/ending.h"
#include "platform/files.h"

namespace rip {

// Takes the program from its command line to a running interpreter. boot_gui_rip takes over the
// stop signals, lets StartShell set up the framework and go through `kSteps` in order, and then
// hands control to the interpreter for good. The steps have neither arguments nor results, so they
// pass on what they find in shared state such as the data folder, `rip_configuration` and
// `memory_sizes`. A step that can't go on calls fatal_exit, and SetRunStage records how much there
// is to undo by then.
CommandLine command_line;

namespace {

// Given to the handling of stop signals, and doubled in take_data_folder as the wait for an older
// program to end.
constexpr unsigned kGraceMilliseconds = 1700;
// Set by StartShell before the steps run, since a step can't be given it as an argument.
unsigned program_number = 0;

// The stage is a template parameter so that each `reach<...>` is a plain function that fits into
// `kSteps`.
template <ShellStage stage>
void reach() {
  tell_operator(operator_side.reached, stage);
}

void find_folders() {
  constexpr size_t kDeepest = 1024;
  // The errors in this step come before load_messages, so no translation file has been loaded yet.
  if (FwFindMessagesFolder().empty()) {
    fatal_exit("Fatal error:\nNo \"Messages\" folder,\n%s can't boot", GetProductName());
  }
  if (!NativeFolderExists(FwFindDvFolder())) {
    fatal_exit("Fatal error:\nNo \"DV\" folder,\n%s can't boot", GetProductName());
  }
  // The length is in bytes; a path of exactly 1024 still passes.
  if (FwFindDvFolder().size() > kDeepest) {
    fatal_exit(
        "You have installed %s at %s\n"
        "This is too deep within the file system to ensure correct operation.",
        GetProductName(), FwFindDvFolder());
  }
  SetDvFolder(FwFindDvFolder());
  // DvFolder ends in a slash, which the paths built on it rely on. The host services get it
  // without: "/rip/DV/" becomes "/rip/DV".
  host_services.data_folder = DvFolder().substr(0, DvFolder().size() - 1);
}

// One alert tells all that is wrong with the file.
void load_message_file(const std::string& path) {
  bool loaded = false;
  std::string faults = warnings_during([&] {
    fwError error;
    loaded = FwMessageFileLoad(error, path);
  });
  // A missing translation is no reason to stop: the alert is shown and the start goes on.
  if (!loaded) faults += "Error loading translations file";
  if (!faults.empty()) alert_text(faults);
}

void load_messages() {
  load_message_file(PutTranslationFilePath(CurrentLanguageCode()));
}

void check_required_files() {
  if (!NativeFolderExists(build_dv_path("fonts/", PathUse::search))) {
    fatal_exit("Fatal error:\nNo \"DV/%s\" folder,\n%s can't boot", "fonts/", GetProductName());
  }
  if (!DvFileExists("fonts/Courier")) {
    fatal_exit("Fatal error:\nNo \"DV/%s\" file,\n%s can't boot", "fonts/Courier",
               GetProductName());
  }
}

// What another account has left, such as root's, counts as damaged below. This tells why.
void report_lost_rights() {
  std::string first;
  int count = 0;
  for (const char* folder : {"Config/", "PageBuffers/", "MediaSavingDir/"}) {
    // The result is dropped, as a folder that can't be listed has no files to count here.
    static_cast<void>(platform::list_folder(DvFolder() + folder, [&](std::string_view name) {
      const std::string path = DvFolder() + folder + std::string(name);
      platform::FileInfo info;
      platform::File file;
      // Only a regular file whose opening fails for lack of rights counts. Any other error is
      // passed over, since the message says that the files are not damaged.
      if (stat_path(path, info) != platform::Error::none || !info.is_regular ||
          open_file(path, platform::kRead, file) != platform::Error::access) {
        return;
      }
      if (count++ == 0) first = path;
    }));
  }
  if (count == 0) return;
  gui_monitor_printf(
      "%d of the RIP's files may not be read by its account, such as %s: they are not damaged\n",
      count, first);
}

// Nothing is written before this.
void take_data_folder() {
  platform::Error lock = LockDataFolder();
  // After "kill" and a start in one line the older program is still ending.
  for (unsigned waited = 0; lock == platform::Error::busy && waited < 2 * kGraceMilliseconds;
       waited += 50) {
    // The limit is 2 * 1700 = 3400 milliseconds, so in steps of 50 there are at most 68 more
    // tries. Any answer but `busy` ends the wait at once.
    platform::sleep_milliseconds(50);
    lock = LockDataFolder();
  }
  if (lock == platform::Error::access) {
    fatal_exit("Fatal error:\nNo write access to the \"DV\" folder,\n%s can't boot\n(%s)",
               GetProductName(), DvFolder());
  }
  if (lock != platform::Error::none) {
    fatal_exit("Fatal error:\nAnother %s is already using this \"DV\" folder,", GetProductName());
  }
  // Set as soon as the lock is held, so that an error in the lines below still deletes the lock
  // file. The log, the clearing up and the temporary folder have to wait for the lock, because
  // another program may be at work in the same folder.
  SetRunStage(RunStage::locked);
  StartLog(DvFolder() + "LOGFILE");
  RemoveLeftovers();
  FwCfgInit(DvFolder() + "tmp/", program_number);
  if (!command_line.no_file_mapping) InitFileMapping(DvFolder());
  ReadCrashNote();
}

void share_out_memory() {
  // Comes first, because the sizes below are worked out from the limit that is in force
  // afterwards.
  RaiseMemoryLimit(kRequiredMemory);
  // The division turns bytes into the kilobytes of the configuration: 1073741824 becomes 1048576.
  // boot_gui_rip later makes the interpreter's boot settings from the result.
  memory_sizes =
      size_memory(rip_configuration, static_cast<int64_t>(platform::memory_limit() / 1024));
  PrintMemoryReport();
  ReservePrinterBuffer();
}

void load_plugin_messages(const std::string& folder) {
  const std::string path = DvFolder() + folder + "Message/" + FwLocaleCode();
  // A plugin without a translation for this language is passed over silently; load_message_file
  // would raise an alert.
  if (NativeFileExists(path)) load_message_file(path);
}

void load_plugins() {
  ReportOldDataFolder();
  load_output_plugins(DvFolder());
  plugins_load_all(DvFolder());
  for (const auto& plugin : output_plugins()) load_plugin_messages(plugin->folder());
  for (const auto& plugin : typed_plugins()) {
    load_plugin_messages(plugin->folder());
    // A plugin that has nothing to offer brings an alert, but does not stop the start.
    if (plugin->kind() == PluginKind::input && !InitChannelClasses(*plugin)) {
      alert("Plugin %s exports no channel classes!", plugin->name());
    }
    if (plugin->kind() == PluginKind::colour_rendering && !render_styles_register(*plugin)) {
      alert("Crd plugin %s exports no render styles", plugin->name());
    }
  }
}

// The order matters. The data folder is locked before settings are touched, and a reset to factory
// defaults comes before the configuration and the managers are loaded. The configuration precedes
// share_out_memory, which reads it, and SelectMenuDevice needs both the preferences and the output
// devices. `managers_created` is set only after the managers are loaded: a fatal error before that
// skips close_managers, which would otherwise save stores that were never filled.
constexpr void (*kSteps[])() = {
    find_folders,
    load_messages,
    check_required_files,
    take_data_folder,
    report_lost_rights,
    reach<ShellStage::messages_loaded>,
    [] { LoadUiPreferences(); },
    [] { LoadGeneralPreferences(); },
    reach<ShellStage::preferences_read>,
    [] { command_line.reset ? RevertToFactoryDefaults() : void(); },
    StartMessagePump,
    StartGeneralPreferences,
    [] { LoadRipConfiguration(); },
    LoadCassetteManager,
    reach<ShellStage::configuration_read>,
    share_out_memory,
    load_plugins,
    LoadOutputDevices,
    [] { SelectMenuDevice(ui_preferences.selected_device); },
    ScreenNameListEnsure,
    LoadSeparationsManager,
    StartCalibration,
    LoadRenderingIntents,
    LoadPageSetupManager,
    ReportLostSettings,
    LoadInputChannels,
    InitThroughput,
    RegisterShellDevices,
    [] { SetRunStage(RunStage::managers_created); },
    reach<ShellStage::managers_created>,
    RegisterPluginDevices,
    [] { StartRemoteInterface(command_line); },
};

}  // namespace

std::string PutTranslationFilePath(std::string_view language) {
  return FwFindMessagesFolder() + "Message/" + std::string(language);
}

void StartShell(const std::vector<std::string>& arguments, unsigned program) {
  program_number = program;
  // Connected first, so that fatal errors and warnings from the framework reach the operator
  // during all that follows.
  FpControlInit({.caption = GetProductName(),
                 .fatal = fatal_exit_text,
                 .warning = alert_from_framework,
                 .poll = PollFromFramework});
  FpLocaleInit();
  ConnectCoreServices();
  reach<ShellStage::framework_ready>();
  // Parsed before the steps, as several of them read it: the file mapping, the reset and the
  // remote interface.
  command_line = ParseCommandLine(arguments);
  SetMonitorCopy(command_line.monitor_copy);
  for (auto step : kSteps) step();
}

void boot_gui_rip(const std::vector<std::string>& arguments, unsigned program) {
  // Taken over before StartShell, so that a stop signal during the steps is covered too.
  platform::take_stop_signals(kGraceMilliseconds, ExcuseRunningJob);
  StartShell(arguments, program);
  SetBusyIndicator(BusyIndicator::interpreter, true);
  // Set before the call below because that does not return. From here on shut_down has an
  // interpreter to stop or abandon.
  SetRunStage(RunStage::interpreting);
  start_interpreter(BootSettingsFor(memory_sizes, rip_configuration.options), host_services);
}

}  // namespace rip
