// Loading and saving settings.
#include "app/shell/settings_files.h"

#include <utility>

#include "framework/config/config_fault.h"
#include "framework/control.h"

namespace rip {
namespace {

// Turns the result codes of reading and writing settings into messages for the operator. A report
// is put together from the reason, what was being done, and the key at fault where there is one.
// That key comes in the shared `config_fault`, which ConfigFaultText empties as it reads it, so a
// key is named in one report at most. ReadSettingsFile and SaveSettings report their own failures
// and answer only true or false.
std::string reason_for(int32_t code, std::string_view missing) {
  switch (code) {
    case int32_t(FwCfgResult::file_failed):
      return "File IO error,\n";
    case kConfigValid:
    case kConfigUnverified:
      return {};
    case kUnknownDevice:
      return message_text("Unknown output device \"%s\",\n", missing);
    case kUnknownCalibrationGroup:
      return message_text("Unknown calibration group \"%s\",\n", missing);
    case kUnknownSeparationStyle:
      return "Unknown separation style,\n";
    case kUnknownCalibrationSet:
      return message_text("Unknown calibration set \"%s\",\n", missing);
    default:
      return "Corrupt File,\n";
  }
}

}  // namespace

// A number without its point is easily taken for right.
std::string ConfigFaultText(int32_t code) {
  // Emptied even when the code is not about a key, so that a key left by one failure can't turn up
  // in the report of a later one.
  const std::string key = std::exchange(config_fault, {});
  const auto result = FwCfgResult(code);
  const bool about_key = result == FwCfgResult::wrong_type || result == FwCfgResult::key_missing ||
                         result == FwCfgResult::array_short || result == FwCfgResult::too_long;
  if (!about_key || key.empty()) return {};
  if (result == FwCfgResult::too_long)
    return "\n" + message_text("The value of %s is too long", key);
  return "\n" +
         message_text("The value of %s is missing or of another kind (300 is not 300.0)", key);
}

void ReportConfigFileError(unsigned flags, int32_t code, std::string_view doing,
                           std::string_view missing) {
  if (code == int32_t(FwCfgResult::no_memory)) FcMemReportOutOfMemory();
  // With `file_failed` and "while saving" this gives "File IO error," on one line and "while
  // saving" on the next.
  report_text(flags, reason_for(code, missing) + std::string(doing) + ConfigFaultText(code));
}

void ReportFwError(unsigned flags, const fwError& error, std::string_view doing) {
  if (error.is(fwErrorOutOfMemory)) FcMemReportOutOfMemory();
  if (error) report_text(flags, FwErrorPrint(error) + "\n" + std::string(doing));
}

bool ReadSettingsFile(std::string_view name, const FwCfgRecordDescriptor& descriptor, void* record,
                      std::string_view doing) {
  FwCfgResult result = ReadConfigRecord(name, descriptor, record);
  // A file that does not exist gives false without a report, so LoadWithFallBack can go on quietly
  // to the next level.
  if (result == FwCfgResult::ok || FindConfigFile(name).empty()) return result == FwCfgResult::ok;
  ReportConfigFileError(kToBoth, int32_t(result), doing);
  // The prefix is the one that LoadWithFallBack puts before the name at the factory level.
  if (!name.starts_with("Factory/")) KeepBadConfigFile(name);
  return false;
}

void TakeSoundSettings(std::string_view name, const FwCfgRecordDescriptor& descriptor,
                       void* record) {
  FwCfgNode root;  // of a file that is cut off, what stands before that
  // The result is dropped since ReadSettingsFile has already reported a file that can't be read.
  static_cast<void>(ParseConfigFile(name, root));
  if (descriptor.name) FwCfgReadSoundKeys(root, descriptor, record);
}

bool SaveSettings(std::string_view name, const FwCfgRecordDescriptor& descriptor,
                  const void* record, std::string_view doing) {
  FwCfgResult result = WriteConfigRecord(name, descriptor, record);
  if (result != FwCfgResult::ok) ReportConfigFileError(kToBoth, int32_t(result), doing);
  return result == FwCfgResult::ok;
}

}  // namespace rip
