// The preferences.
#include "app/shell/preferences.h"

#include "app/shell/operator_side.h"

namespace rip {
namespace {

constexpr const char* kUiFile = "ConfigDIR/UIPreferences";
constexpr const char* kGeneralFile = "ConfigDIR/GeneralPreferences";
constexpr const char* kSaving = "while saving general preferences file";

// Ties each member to its name in the file. A member without a row here is not part of the record
// that loading and saving pass on.
constexpr ConfigKey kUiKeys[] = {
    RIP_KEY(UiPreferences, roam_display_option, "/RoamDisplayOption"),
    RIP_KEY(UiPreferences, roam_hand_speed, "/RoamHandSpeed"),
    RIP_KEY(UiPreferences, delete_page_buffer_mode, "/DeletePageBufferMode"),
    RIP_KEY(UiPreferences, hold_and_reprint, "/HoldAndReprint"),
    RIP_KEY(UiPreferences, selected_device, "/SelectedDevice"),
    RIP_KEY(UiPreferences, disable_warnings, "/DisableWarnings"),
};
constexpr ConfigKey kGeneralKeys[] = {
    RIP_KEY(GeneralPreferences, print_quality, "/PrintQuality"),
    RIP_KEY(GeneralPreferences, startup_queues, "/StartupQueues"),
    RIP_KEY(GeneralPreferences, feature_level, "/FeatureLevel"),
    RIP_KEY(GeneralPreferences, max_logfile_size, "/MaxLogfileSize"),
};

}  // namespace

UiPreferences ui_preferences;
GeneralPreferences general_preferences;
// Both records bear the same name, which does not clash because each stands in a file of its own.
// `constinit` has them ready before any dynamic initialisation that may use them.
constinit const FwCfgRecordDescriptor kUiPreferencesRecord = {"Preferences", kUiKeys};
constinit const FwCfgRecordDescriptor kGeneralPreferencesRecord = {"Preferences", kGeneralKeys};

void LoadUiPreferences(SettingsLevel level) {
  if (LoadWithFallBack(level, kUiFile, kUiPreferencesRecord, ui_preferences,
                       "while loading general preferences file") != SettingsLevel::current) {
    SaveUiPreferences();
  }
}

void LoadGeneralPreferences(SettingsLevel level) {
  if (LoadWithFallBack(level, kGeneralFile, kGeneralPreferencesRecord, general_preferences,
                       "while loading general preferences file ") != SettingsLevel::current) {
    SaveGeneralPreferences();
  }
}

bool SaveUiPreferences() {
  return SaveSettings(kUiFile, kUiPreferencesRecord, &ui_preferences, kSaving);
}

bool SaveGeneralPreferences() {
  return SaveSettings(kGeneralFile, kGeneralPreferencesRecord, &general_preferences, kSaving);
}

void StartGeneralPreferences() {
  // Needs the preferences loaded first: with the default of 0 queues it returns here and writes
  // nothing.
  if (!IsAttended() || general_preferences.startup_queues <= 0) return;
  // Only a copy is changed. With `startup_queues` at 3, the file says 0 while the program runs and
  // memory still says 3, which `FinishGeneralPreferences` writes back at an orderly end.
  GeneralPreferences stopped = general_preferences;
  stopped.startup_queues = 0;
  SaveSettings(kGeneralFile, kGeneralPreferencesRecord, &stopped, kSaving);
}

void FinishGeneralPreferences() {
  // Has the same condition on the operator as the start, so an unattended program leaves the file
  // alone at both ends.
  if (IsAttended()) SaveGeneralPreferences();
}

}  // namespace rip
