// Loading and saving settings, with what the operator is told when that fails. Settings come at
// three levels; what can't be had at one is looked for at the next below.
#pragma once

#include <string>
#include <string_view>

#include "app/shell/alerts.h"
#include "framework/config/config_resources.h"

namespace rip {

enum class SettingsLevel : int32_t { built_in = 0, factory = 1, current = 2 };

// Beside the results of the store, what makes a record that was read unusable.
enum ConfigState : int32_t {
  kConfigValid = 1,
  kConfigUnverified = 2,
  kUnknownDevice = 3,
  kUnknownCalibrationGroup = 4,
  kUnknownSeparationStyle = 5,
  kUnknownCalibrationSet = 6,
};

// `doing` says when it happened; `missing` names the device, group or set that is unknown.
void ReportConfigFileError(unsigned flags, int32_t code, std::string_view doing,
                           std::string_view missing = {});
void ReportFwError(unsigned flags, const fwError& error, std::string_view doing);

// Names the key that is wrong, on a line of its own; empty where it is none.
std::string ConfigFaultText(int32_t code);

// False for a file that is not there, and after a report for one that can't be read. Such a file
// stays as NAME.bad, unless it is the factory's. The record may be changed in part then.
bool ReadSettingsFile(std::string_view name, const FwCfgRecordDescriptor& descriptor, void* record,
                      std::string_view doing);
bool SaveSettings(std::string_view name, const FwCfgRecordDescriptor& descriptor,
                  const void* record, std::string_view doing);

// As that, but the record changes only when all of it was read.
template <typename Record>
bool LoadSettings(std::string_view name, const FwCfgRecordDescriptor& descriptor, Record& record,
                  std::string_view doing) {
  Record read = record;
  if (!ReadSettingsFile(name, descriptor, &read, doing)) return false;
  record = std::move(read);
  return true;
}

// Of a file with an error, what is sound: one wrong value is no reason to lose the others.
void TakeSoundSettings(std::string_view name, const FwCfgRecordDescriptor& descriptor,
                       void* record);

// Answers the level that the record has come from. `doing` is a template that gets the level.
template <typename Record>
SettingsLevel LoadWithFallBack(SettingsLevel level, const std::string& name,
                               const FwCfgRecordDescriptor& descriptor, Record& record,
                               std::string_view doing) {
  const SettingsLevel wanted = level;
  record = Record();
  for (; level != SettingsLevel::built_in; level = SettingsLevel(int32_t(level) - 1)) {
    std::string path = level == SettingsLevel::factory ? "Factory/" + name : name;
    if (LoadSettings(path, descriptor, record, message_text(doing, int32_t(level)))) break;
  }
  if (wanted == SettingsLevel::current && level != wanted) {
    TakeSoundSettings(name, descriptor, &record);
  }
  return level;
}

}  // namespace rip
