// The window of the current cassette.
#include "app/managers/cassettes.h"
#include "app/managers/windows/shown_unit.h"
#include "app/shell/preferences.h"
#include "app/shell/windows/media_windows.h"
#include "app/shell/windows/shell_window.h"

namespace rip {
namespace {

// Shows the current cassette in a small window and remembers in a configuration file whether it is
// wanted and in which units. The first ShowMediaMonitor loads the settings and builds the window;
// its controls then fetch their values through callbacks when they are refreshed. Changes stay in
// the shared settings until CloseMediaMonitor writes them.
constexpr const char* kFile = "ConfigDIR/Media Monitor";
constexpr int kMediaLevel = 2;

struct Settings {
  ConfigFlag visible = true;
  ConfigName units = "inches";
};
constexpr ConfigKey kKeys[] = {
    RIP_KEY(Settings, visible, "/Visible"),
    RIP_KEY(Settings, units, "/MediaUnits"),
};
constexpr FwCfgRecordDescriptor kRecord = {"MediaMonitor", kKeys};

Settings settings;
ShellWindow* monitor = nullptr;

void SaveMediaMonitorConfig() {
  if (WriteConfigRecord(kFile, kRecord, &settings) == FwCfgResult::ok) return;
  ReportToMonitorAndAlert("Failed to save the Media Monitor Configuration file");
}

void LoadMediaMonitorConfig() {
  if (ReadConfigRecord(kFile, kRecord, &settings) == FwCfgResult::ok) return;
  // A file that can't be read is replaced at once by one with the defaults: visible, in inches.
  settings = {};
  SaveMediaMonitorConfig();
}

void MediaMonitorInit() {
  // Comes first, because the units control and the conversion below are bound to the loaded
  // setting.
  LoadMediaMonitorConfig();
  monitor = new ShellWindow("media_monitor", {8, 500});
  ShellWindow& window = *monitor;
  window.show_text("name", [] { return GetCassette(0).name.text(); });
  window.show_text("type", [] { return GetCassette(0).media_type.text(); });
  window.show_text("page", [] { return std::to_string(GetCassette(0).pages_since_cut); });
  window["length"].field = {FxType::real, [] { return FxValue(GetCassette(0).remaining); }};
  window["exposed"].field = {FxType::real, [] { return FxValue(GetCassette(0).exposed); }};
  window["units"].field = FxFieldOf(settings.units);
  ShownUnit(window, "units", settings.units, kInches).convert({"length", "exposed"});
  window.on_close = [] {
    // Closing goes through the toggle, so the setting changes too and the window stays closed next
    // time.
    ToggleMediaMonitor();
    UpdateAllMenus();
  };
}

}  // namespace

void ShowMediaMonitor() {
  if (!monitor) MediaMonitorInit();
  monitor->show(settings.visible && !FeatureLevelAllows(kMediaLevel));
}

void ToggleMediaMonitor() {
  // Needs an earlier ShowMediaMonitor: the first one loads the settings and would overwrite this
  // change.
  settings.visible = !settings.visible;
  ShowMediaMonitor();
}

bool IsMediaMonitorOpen() {
  return settings.visible;
}

void UpdateMediaMonitor() {
  if (monitor) monitor->refresh();
}

void CloseMediaMonitor() {
  // Without a window the settings were never loaded, and saving would put the defaults over the
  // operator's file.
  if (monitor) SaveMediaMonitorConfig();
}

}  // namespace rip
