// The names of error numbers, and the report of a failure.
#include "plugins/trapper/primitives/ve_error.h"

#include <string>

#include "plugins/trapper/base/host.h"
#include "plugins/trapper/graphics/gstate.h"
#include "plugins/trapper/primitives/ve_state.h"

namespace rip::plugin::trapper {
namespace {

// Turns error numbers into names, reports and exceptions. Failures end in ve_fail, which clears
// the graphics library's pending error, reports through the hook and throws; ve_fail_in_gps merely
// picks the number for it. A report by itself does not end the call.
struct ErrorName {
  int32_t number;
  const char* name;
};

constexpr ErrorName kErrorNames[] = {
#include "plugins/trapper/primitives/error_names.def"
};

}  // namespace

const char* ve_error_name(int32_t number) {
  const auto found = std::ranges::find(kErrorNames, number, &ErrorName::number);
  // Never null, so the report can join it to its text.
  return found != std::end(kErrorNames) ? found->name : "unknown error";
}

void ve_internal_error(int32_t number, std::string_view what, int line) {
  if (!ve_report_hook) return;
  // Not in the pool, which may be what failed. The file's name is left blank.
  const std::string report = "Internal error '" + std::to_string(number) + "' (" +
                             ve_error_name(number) + ") in file   at line number " +
                             std::to_string(line) + " [" + std::string(what) + "]";
  ve_report_hook(number, report.c_str());
}

void ve_report_unknown(const char* kind, const void* handle, int line) {
  const std::string number = std::to_string(reinterpret_cast<uintptr_t>(handle));
  // The brackets make a string first; `kind` alone is a bare pointer.
  ve_internal_error(VE_FAILED, kind + (" " + number) + " does not exist!\n", line);
}

void ve_fail(int32_t number, const char* operation, int line) {
  // Cleared here, so the error does not linger into the next call.
  const int32_t pending = std::exchange(gps().error, 0);
  if (pending == GPScancel) VeSetInterrupt(true);
  // The report prefers the pending number, while the exception carries the caller's.
  ve_internal_error(pending ? pending : number, operation, line);
  throw CallFailure{kTrapInternal, number};
}

void ve_fail_in_gps(const char* operation, int line) {
  // Read before ve_fail clears it, so that the exception carries it too.
  ve_fail(gps().error ? gps().error : VE_FAILED, operation, line);
}

}  // namespace rip::plugin::trapper
