// When a device's media is fed and cut.
#include "app/managers/media_config.h"

#include <algorithm>

#include "app/managers/cassettes.h"
#include "app/managers/output_devices.h"
#include "app/shell/output/current_device.h"
#include "app/shell/output/output_status.h"
#include "app/shell/settings_files.h"
#include "app/shell/units.h"
#include "framework/ps_path.h"
#include "framework/resource_paths.h"

namespace rip {
namespace {

// Loads, saves and puts into effect the rules for feeding and cutting, with one settings file for
// each device and a default one for no device. ChangeMediaConfig reads the old rules, saves the
// new ones, warns of cuts that come near with the mounted cassette, and refreshes media_config if
// the device is the current one. Loading and saving both sort the warning lengths, and the check
// for low media relies on that order.
constexpr const char* kMediaFile = "MediaConfig";
// The upper limit of the numeric settings below; the lower one is 0.
constexpr int32_t kMost = 9999999;

// Ties the fields to their keys in the file. Loading and saving both go by this table, so a new
// field needs a row here to be kept.
constexpr ConfigKey kMediaKeys[] = {
    RIP_KEY(MediaConfig, disabled, "/DisableMediaManagement"),
    RIP_KEY(MediaConfig, on_line_developer, "/OnLineDeveloper"),
    RIP_KEY(MediaConfig, cut_after_job, "/CutAfterJob"),
    RIP_KEY(MediaConfig, cut_after_each_page, "/CutAfterEachPage"),
    RIP_KEY(MediaConfig, cut_after_pages, "/EnableCutAfterNthPage"),
    RIP_KEY(MediaConfig, pages_before_cut, "/CutAfterNthPage", 0, kMost),
    RIP_KEY(MediaConfig, cut_before_length, "/EnableCutBeforeLength"),
    RIP_KEY(MediaConfig, length_before_cut, "/CutBeforeLength", 0, kMost),
    RIP_KEY(MediaConfig, warnings, "/MediaWarnings", 0, kMost),
    RIP_KEY(MediaConfig, post_job_feed, "/PostJobFeed", 0, kMost),
    RIP_KEY(MediaConfig, pre_page_feed, "/PrePageFeed", 0, kMost),
    RIP_KEY(MediaConfig, pre_cut_feed, "/PreCutFeed", 0, kMost),
    RIP_KEY(MediaConfig, built_in_feed_length, "/BuiltInFeedLength", 0, kMost),
    RIP_KEY(MediaConfig, built_in_cut_length, "/BuiltInCutLength", 0, kMost),
    RIP_KEY(MediaConfig, manual_feed_length, "/ManualFeedLength", 0, kMost),
    RIP_KEY(MediaConfig, manual_cut_length, "/ManualCutLength", 0, kMost),
    RIP_KEY(MediaConfig, min_length_before_cut, "/MinLengthBeforeCut", 0, kMost),
    RIP_KEY(MediaConfig, warn_unit, "/MediaWarnUnit"),
    RIP_KEY(MediaConfig, feed_unit, "/MediaFeedUnit"),
};

// The default file is "MediaConfig" itself; that of a device lies under "MediaConfig/" by its
// escaped name.
std::string media_file(std::string_view device) {
  return device.empty() ? kMediaFile : std::string(kMediaFile) + "/" + FwPsPathEscaped(device);
}

std::string doing(bool saving, std::string_view device) {
  if (device.empty()) {
    return message_text("while %(loading%|saving%) default media configuration", int32_t{saving});
  }
  return message_text("while %(loading%|saving%) media configuration for device %s",
                      int32_t{saving}, device);
}

void warn_of_page_cut(const MediaConfig& old, const MediaConfig& now, std::string_view device,
                      int32_t pages) {
  const int32_t from = old.pages_before_cut, to = now.pages_before_cut;
  if (!now.cut_after_pages || from == to || pages <= 0) return;
  // With 30 pages printed, a new limit of 50 announces a cut after 20 more, and a limit of 30 or
  // less an immediate one.
  if (to > pages) {
    return alert(
        "Warning: Device \"%s\"\n\"Cut After Pages\" has changed from %d to %d\nThere are already "
        "%d pages printed so you will get a cut after %d pages",
        device, from, to, pages, to - pages);
  }
  alert(
      "Warning: Device \"%s\"\n\"Cut After Pages\" has changed from %d to %d\nThere are already %d "
      "pages printed so you will get a cut immediately",
      device, from, to, pages);
}

void warn_of_length_cut(const MediaConfig& old, const MediaConfig& now, std::string_view device,
                        double inches) {
  if (!now.cut_before_length || old.length_before_cut == now.length_before_cut || inches <= 0)
    return;
  // A copy, because the repair may change the name and the configuration is not to be altered
  // here.
  ConfigName unit = now.warn_unit;
  RepairUnitName(unit, "inches");
  // The stored lengths are inches, and all that are shown get the same factor. In feet, a limit of
  // 600 with 240 exposed reads as 50 and 20, with a cut after 30.
  const double factor = UnitConversionFactor("inches", unit);
  const double from = old.length_before_cut * factor, to = now.length_before_cut * factor;
  const double exposed = inches * factor;
  if (to > exposed) {
    return alert(
        "Warning: Device \"%s\"\n\"Cut Before Length\" has changed from %.3f %t to %.3f %t\nThere "
        "are already %.3f %t exposed so you will get a cut after %.3f %t",
        device, from, unit, to, unit, exposed, unit, to - exposed, unit);
  }
  alert(
      "Warning: Device \"%s\"\n\"Cut Before Length\" has changed from %.3f %t to %.3f %t\nThere "
      "are "
      "already %.3f %t exposed so you will get a cut immediately",
      device, from, unit, to, unit, exposed, unit);
}

}  // namespace

MediaConfig media_config;
constinit const FwCfgRecordDescriptor kMediaConfigRecord = {kMediaFile, kMediaKeys};

// A device without a configuration counts as managed.
bool IsMediaManagedDevice(std::string_view device) {
  const DeviceConfig* config = GetDeviceConfig(device);
  return !config ||
         !((config->flags & kDeviceHasNoCassettes) || (config->media_flags & kMediaIsUnmanaged));
}

MediaConfig LoadMediaConfig(std::string_view device) {
  MediaConfig config;
  config.disabled = !IsMediaManagedDevice(device);
  // An unmanaged device gets the defaults with management disabled, and no file is read for it.
  if (config.disabled) return config;
  // No device skips its own file, because that file is the default one, which the fallback reads.
  if (device.empty() ||
      !LoadSettings(media_file(device), kMediaConfigRecord, config, doing(false, device))) {
    LoadWithFallBack(SettingsLevel::current, kMediaFile, kMediaConfigRecord, config,
                     "while loading %(built in%|factory settings%|default%) media configuration");
  }
  // CheckMediaLow goes from the last place to the first and needs the shortest length there: 20,
  // 100, 50 become 100, 50, 20.
  std::ranges::sort(config.warnings, std::greater());
  return config;
}

bool SaveMediaConfig(MediaConfig config, std::string_view device) {
  // Sorts the function's own copy, so the caller's order stays as it is.
  std::ranges::sort(config.warnings, std::greater());
  return SaveSettings(media_file(device), kMediaConfigRecord, &config, doing(true, device));
}

bool ChangeMediaConfig(const MediaConfig& config, std::string_view device) {
  // Must come before the save, which overwrites the rules that the warnings compare with.
  const MediaConfig old = LoadMediaConfig(device);
  if (!SaveMediaConfig(config, device)) return false;
  const int32_t mounted = GetMountedCassette(device);
  if (!config.disabled && mounted > 0) {
    warn_of_page_cut(old, config, device, GetCassette(mounted).pages_since_cut);
    warn_of_length_cut(old, config, device, GetCassette(mounted).exposed);
  }
  // For another device the saved file is enough; media_config holds the rules of the current one.
  if (device != GetCurrentDeviceName()) return true;
  // Loaded again rather than copied, so that the warnings are sorted and an unmanaged device stays
  // disabled.
  media_config = LoadMediaConfig(device);
  if (config.disabled) {
    ClearCurrentCassette();
    ClearOutputStatus(StatusKind::media);
  } else if (old.disabled) {
    // While management was disabled the mounted cassette may not have been the selected one, so it
    // is selected now.
    SelectCassette(mounted, false);
  }
  return true;
}

bool ResetMediaConfigToFactory() {
  // The answer is that of this deletion alone; the one below does not change it.
  const bool all = DeleteBootFsFiles(kMediaFile);
  BootFsDeleteFile(kMediaFile);
  return all;
}

}  // namespace rip
