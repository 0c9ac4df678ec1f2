// The line that tells the operator how output is doing. Without a window its changes go to the
// monitor.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace rip {

// A device's status has its class in these bits and a code in those below.
enum StatusClass : int32_t {
  kStatusClassBits = 0xF000,
  kStatusAbort = 0x1000,    // this page can't be printed
  kStatusResend = 0x2000,   // the page comes again when the trouble is over
  kStatusDisable = 0x3000,  // somebody must put it right
  kStatusAbortAndDisable = 0x4000,
};
constexpr int32_t kStatusCodeBits = 0xFFF, kDataUnderrun = 0x2063, kStopped = 100;

// That of its icon.
std::string PrinterStatusName(int32_t status);
// `text` is the device's own, if it has one.
std::string PrinterStatusText(int32_t status, std::string_view text);

enum class StatusKind { media = 1, activity = 2, printer = 3 };
struct OutputStatus {
  std::string text;
  std::string icon;
};
const OutputStatus& GetOutputStatus(StatusKind kind);

void SetOutputStatus(StatusKind kind, std::string_view text);
void ClearOutputStatus(StatusKind kind);
void ShowPrinterStatus(int32_t status, std::string_view text = {});
void ShowMediaWarning(int level);  // 1 to 3

}  // namespace rip
