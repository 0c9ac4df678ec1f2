// The Media Manager: when the media of each device is fed and cut.
#include <algorithm>
#include <map>

#include "app/managers/editing/same_record.h"
#include "app/managers/media_config.h"
#include "app/managers/output_devices.h"
#include "app/managers/windows/commands.h"
#include "app/managers/windows/output_pause.h"
#include "app/managers/windows/shown_unit.h"
#include "app/shell/alerts.h"
#include "app/shell/output/current_device.h"
#include "app/shell/units.h"

namespace rip {
namespace {

// Edits the feed and cut settings of one device at a time in a single config object, to which the
// form stays bound. Showing another device puts the current values aside in a map and loads the
// other's into the same object, so edits to several devices last until OK. OK then saves the ones
// that differ from what is stored, while closing without it drops them all. Output is paused as
// long as the dialog object lives.
constexpr const char* kWarnings[] = {"/MediaWarnings[0]", "/MediaWarnings[1]", "/MediaWarnings[2]"};

class MediaManager {
 public:
  explicit MediaManager(const Names& devices);
  void run() { run_dialog(form_); }

 private:
  void bind_lengths();
  void bind_rules();
  void show_device(const std::string& device);
  bool commit();

  // Declared first, so it is destroyed last: output goes on only after the form and the configs
  // are gone.
  const OutputPause pause_;
  std::string device_;
  MediaConfig config_;                          // of that device
  std::map<std::string, MediaConfig> visited_;  // as they were when another was shown
  Form form_{"media_manager", kMediaConfigRecord, &config_};
};

MediaManager::MediaManager(const Names& devices) {
  // Starts with the current device, or with the first of the list if the current one is not in it;
  // the list must not be empty. This comes before the bindings so that they find a loaded config
  // with repaired unit names.
  show_device(row_of(devices, GetCurrentDeviceName()) < 0 ? devices[0] : GetCurrentDeviceName());
  form_.pick_name(
      "device", [devices] { return devices; }, [this] { return device_; },
      [this](const std::string& name) {
        // Values out of range must not be put aside for saving, so the old device stays until they
        // are corrected.
        if (FxDialogCheckRanges(form_)) show_device(name);
      },
      shown_device);
  bind_lengths();
  bind_rules();
  form_.on_ok = [this] { return commit(); };
}

void MediaManager::bind_lengths() {
  ShownUnit(form_, "/MediaWarnUnit", config_.warn_unit, kInches)
      .convert({"/CutBeforeLength", kWarnings[0], kWarnings[1], kWarnings[2]});
  ShownUnit(form_, "/MediaFeedUnit", config_.feed_unit, kInches)
      .convert({"/PrePageFeed", "/PostJobFeed", "/PreCutFeed", "/BuiltInFeedLength",
                "/BuiltInCutLength", "/ManualFeedLength", "/ManualCutLength",
                "/MinLengthBeforeCut"});
  for (const char* warning : kWarnings) {
    // Keeps the warnings in descending order, so a value may move to another field: 10, 5 and 2
    // with the last changed to 20 become 20, 10 and 5.
    form_.on_change(warning, [this] { std::ranges::sort(config_.warnings, std::greater()); });
  }
}

void MediaManager::bind_rules() {
  for (const char* item : {"after_pages", "before_length", "warnings"}) {
    form_.show_when(item, [this] { return !config_.disabled; });
  }
  for (const char* item : {"/CutAfterEachPage", "unmanaged"}) {
    form_.show_when(item, [this] { return config_.disabled; });
  }
  form_.enable_when("/CutAfterNthPage", [this] { return config_.cut_after_pages; });
  form_.enable_when("/CutBeforeLength", [this] { return config_.cut_before_length; });
  // Only the current device is locked, and only while output is busy.
  form_.enable_when("/DisableMediaManagement", [this] {
    return device_ != GetCurrentDeviceName() || GetOutputBusyCount() == 0;
  });
}

void MediaManager::show_device(const std::string& device) {
  // The name is empty on the first call, from the constructor, when there is nothing to put aside
  // yet.
  if (!device_.empty()) visited_[device_] = config_;
  device_ = device;
  // A device seen before comes back with its unsaved edits instead of the stored values.
  config_ = visited_.contains(device) ? visited_[device] : LoadMediaConfig(device);
  RepairUnitName(config_.warn_unit, kInches.stored);
  RepairUnitName(config_.feed_unit, kInches.stored);
}

bool MediaManager::commit() {
  visited_[device_] = config_;
  bool all = true;
  for (const auto& [device, config] : visited_) {
    const MediaConfig stored = LoadMediaConfig(device);
    // A device that was only looked at is not written. As &= evaluates its right side each time,
    // one failure does not keep the remaining devices from being saved, but it makes the result
    // false and the dialog stays open.
    all &= IsSameRecord(kMediaConfigRecord, &stored, &config) || ChangeMediaConfig(config, device);
  }
  return all;
}

}  // namespace

void RunMediaManager() {
  Names devices = DeviceNames();
  std::erase_if(devices, [](const std::string& name) { return !IsMediaManagedDevice(name); });
  if (devices.empty()) return alert("No Media Managed output devices");
  MediaManager(devices).run();
}

}  // namespace rip
