// The status of output.
#include "app/shell/output/output_status.h"

#include <algorithm>

#include "app/shell/monitor.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/throughput.h"

namespace rip {
namespace {

// Keeps one line of status for each kind and turns the codes of printers into names. Every change
// goes through show(), which drops repeats, tells the shell and writes to the monitor if no
// operator can see the line. A printer's line prefers the device's own words, but its icon is
// named by the code.
struct StatusName {
  int32_t code;
  const char* name;
};
constexpr StatusName kNames[] = {
    {16, "busy"},
    {17, "offline"},
    {18, "busyoffline"},
    {19, "warmingup"},
    {20, "coveropen"},
    {21, "notready"},
    {32, "bufferlow"},
    {33, "medialow"},
    {34, "tonerlow"},
    {35, "inklow"},
    {36, "takeupalmostfull"},
    {48, "bufferfull"},
    {49, "nomedia"},
    {50, "tonerout"},
    {51, "inkout"},
    {52, "takeupfull"},
    {64, "nocassette"},
    {65, "notakeup"},
    {80, "paperjam"},
    {96, "datafailed"},
    {97, "commsfail"},
    {98, "interfacefailed"},
    {99, "dataunderun"},
    {100, "stopped"},
    {112, "nopower"},
    {113, "laserfailed"},
    {114, "nopower"},
    {128, "invalres"},
    {129, "invalclip"},
    {144, "wrongcassette"},
    {145, "missingcassette"},
    {146, "misplacedcassette"},
    {147, "deletedcassette"},
    {160, "invaldata"},
};

// Indexed by the kind less one, since the kinds start at 1. A further kind needs a further
// element.
OutputStatus lines[3];

void show(StatusKind kind, std::string_view text, std::string_view icon) {
  OutputStatus& line = lines[static_cast<int>(kind) - 1];
  // A device that reports the same state again and again causes neither a redraw nor another line
  // on the monitor.
  if (line.text == text && line.icon == icon) return;
  line = {std::string(text), std::string(icon)};
  ShellChanged(ShellChange::output_status);
  const bool seen = IsAttended() && GetThroughputSettings().visible;
  // A line that is cleared changes the window but isn't worth a message.
  if (!seen && !text.empty()) gui_monitor_printf("Output status: %t\n", text);
}

}  // namespace

std::string PrinterStatusName(int32_t status) {
  // The class bits are cut off first: 0x2063 leaves 0x63, which is 99 and gives "dataunderun". A
  // code that isn't listed gives a text with its number.
  const int32_t code = status & kStatusCodeBits;
  const auto* known = std::ranges::find(kNames, code, &StatusName::code);
  return known == std::end(kNames) ? message_text("Error Icon %d", code) : known->name;
}

const OutputStatus& GetOutputStatus(StatusKind kind) {
  return lines[static_cast<int>(kind) - 1];
}

void SetOutputStatus(StatusKind kind, std::string_view text) {
  show(kind, text, {});
}

void ClearOutputStatus(StatusKind kind) {
  show(kind, {}, {});
}

std::string PrinterStatusText(int32_t status, std::string_view text) {
  // "Unknown error" from a device says less than the code does, so it is treated like no text.
  return text.empty() || text == "Unknown error" ? PrinterStatusName(status) : std::string(text);
}

void ShowPrinterStatus(int32_t status, std::string_view text) {
  show(StatusKind::printer, PrinterStatusText(status, text), PrinterStatusName(status));
}

void ShowMediaWarning(int level) {
  constexpr const char* kWarnings[] = {"Media low", "Media very low", "MEDIA VERY LOW"};
  // Levels out of range take the nearest warning: 0 gives the first and 5 the third.
  SetOutputStatus(StatusKind::media, kWarnings[std::clamp(level, 1, 3) - 1]);
}

}  // namespace rip
