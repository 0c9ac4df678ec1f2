// The preferences of the user interface, and those of the program in general.
#pragma once

#include "app/shell/settings_files.h"

namespace rip {

struct UiPreferences {
  int32_t roam_display_option = 0;
  int32_t roam_hand_speed = 0;
  int32_t delete_page_buffer_mode = 3;
  ConfigFlag hold_and_reprint = false;
  ConfigName selected_device = "Preview";
  ConfigFlag disable_warnings = false;
};

struct GeneralPreferences {
  ConfigFlag print_quality = true;
  int32_t startup_queues = 0;    // the job sources that run from the start
  int32_t feature_level = 0;     // above 0 the interface is a reduced one
  int32_t max_logfile_size = 0;  // bytes; 0: no limit
};

extern UiPreferences ui_preferences;
extern GeneralPreferences general_preferences;
extern const FwCfgRecordDescriptor kUiPreferencesRecord, kGeneralPreferencesRecord;

// What has not come from the current file is saved as that.
void LoadUiPreferences(SettingsLevel level = SettingsLevel::current);
void LoadGeneralPreferences(SettingsLevel level = SettingsLevel::current);
bool SaveUiPreferences();
bool SaveGeneralPreferences();
inline void RevertGeneralPreferences() {
  LoadGeneralPreferences(SettingsLevel::factory);
}

// With an operator, a program that ends badly does not start its job sources the next time. Without
// one nobody would start them, so the file stays as it is.
void StartGeneralPreferences();
void FinishGeneralPreferences();

inline int32_t GetFeatureLevel() {
  return general_preferences.feature_level;
}
// True when the items of that group are to be hidden.
inline bool FeatureLevelAllows(int level) {
  return GetFeatureLevel() > 0 && level != 4;
}

}  // namespace rip
