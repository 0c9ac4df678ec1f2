// Failures of the Ve layer, which holds the page as primitives and traps them. A failure is
// reported to a hook and then ends the running call with its number.
#pragma once

#include <cstdint>
#include <string_view>

namespace rip::plugin::trapper {

enum VeError : int32_t {
  VE_FAILED = 21000,  // also: a callback refused
  VE_VP_ALREADY_ASSIGNED = 21002,
  VE_ILLEGAL_PARAM_VALUE = 21021,
  VE_ILLEGAL_PRIM_TYPE = 21023,
  VE_INVALID_CONTOUR = 21028,
  VE_INVALID_DEVICE = 21030,
  VE_INVALID_DL = 21031,
  VE_INVALID_PRIM = 21041,
  VE_INVALID_SCALE_FACTOR = 21046,
  VE_INVALID_VP = 21047,
  VE_NULL_PATH = 21059,
  VE_NULL_PRIM = 21062,
  VE_PRIM_IS_GROUP = 21070,
  VE_PRIM_HAS_NO_DATA = 21071,
  VE_USER_INTERRUPT = 21081,
  VE_INVALID_SEP_ID = 21090,
};

// Without one, nobody sees the reports.
inline void (*ve_report_hook)(int32_t number, const char* report) = nullptr;

const char* ve_error_name(int32_t number);
// `what` is the name of an operation, or a remark.
void ve_internal_error(int32_t number, std::string_view what, int line = __builtin_LINE());
// The remark that a handle is none of this kind.
void ve_report_unknown(const char* kind, const void* handle, int line = __builtin_LINE());

// Reports, with a pending error of the graphics library in place of `number`, and throws
// CallFailure.
[[noreturn]] void ve_fail(int32_t number, const char* operation = __builtin_FUNCTION(),
                          int line = __builtin_LINE());
// The same with the number of that pending error.
[[noreturn]] void ve_fail_in_gps(const char* operation, int line);

// For the answer of an operation of the graphics library.
inline void ve_check(int result, const char* operation = __builtin_FUNCTION(),
                     int line = __builtin_LINE()) {
  if (result < 0) ve_fail_in_gps(operation, line);
}

// Likewise for one that makes something.
template <typename Made>
Made ve_checked(Made made, const char* operation = __builtin_FUNCTION(),
                int line = __builtin_LINE()) {
  if (!made) ve_fail_in_gps(operation, line);
  return made;
}

}  // namespace rip::plugin::trapper
