// Loading and saving settings.
#include "app/shell/settings_files.h"

#include "framework/control.h"

namespace rip {
namespace {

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

void ReportConfigFileError(unsigned flags, int32_t code, std::string_view doing,
                           std::string_view missing) {
  if (code == int32_t(FwCfgResult::no_memory)) FcMemReportOutOfMemory();
  report_text(flags, reason_for(code, missing) + std::string(doing));
}

void ReportFwError(unsigned flags, const fwError& error, std::string_view doing) {
  if (error.is(fwErrorOutOfMemory)) FcMemReportOutOfMemory();
  if (error) report_text(flags, FwErrorPrint(error) + "\n" + std::string(doing));
}

bool ReadSettingsFile(std::string_view name, const FwCfgRecordDescriptor& descriptor, void* record,
                      std::string_view doing) {
  FwCfgResult result = ReadConfigRecord(name, descriptor, record);
  if (result == FwCfgResult::ok || FindConfigFile(name).empty()) return result == FwCfgResult::ok;
  ReportConfigFileError(kToBoth, int32_t(result), doing);
  if (!name.starts_with("Factory/")) KeepBadConfigFile(name);
  return false;
}

bool SaveSettings(std::string_view name, const FwCfgRecordDescriptor& descriptor,
                  const void* record, std::string_view doing) {
  FwCfgResult result = WriteConfigRecord(name, descriptor, record);
  if (result != FwCfgResult::ok) ReportConfigFileError(kToBoth, int32_t(result), doing);
  return result == FwCfgResult::ok;
}

}  // namespace rip
