// What goes wrong in a framework call: a kind of error, and the texts that its message names.
// Every call that can fail takes the record first; calls in a row may share one and be checked at
// their end.
#pragma once

#include <array>
#include <string>
#include <string_view>
#include <utility>

#include "platform/error.h"

namespace rip {

// Kinds form a tree: `parent` is what an error of this kind also is. Other subsystems add theirs.
struct FwErrorKind {
  const FwErrorKind* parent;
  const char* message;  // a template for the texts of the record
};

struct fwError {
  const FwErrorKind* kind = nullptr;             // null while nothing went wrong
  platform::Error code = platform::Error::none;  // where the operating system gave the reason
  std::array<std::string, 4> texts;

  explicit operator bool() const { return kind != nullptr; }
  bool is(const FwErrorKind& ancestor) const;
};

// Each answers false, so that a failing function can end with it.
template <typename... Texts>
bool FwErrorSet(fwError& error, const FwErrorKind& kind, Texts&&... texts) {
  error = {&kind, platform::Error::none, {std::string(std::forward<Texts>(texts))...}};
  return false;
}
// What the operating system said about a file; nothing for `none`, which answers true.
bool FwErrorSetSystem(fwError& error, platform::Error code, std::string_view file);

inline void FwErrorClear(fwError& error) {
  error = {};
}
// The message in US English, marked for the translation; empty where nothing went wrong.
std::string FwErrorPrint(const fwError& error);

inline constexpr FwErrorKind fwErrorUncategorized = {nullptr, "Error: Uncategorized error"};

inline constexpr FwErrorKind fwErrorParameter = {&fwErrorUncategorized,
                                                 "Error: Parameter rejected"};
inline constexpr FwErrorKind fwErrorPointerParameter = {&fwErrorParameter,
                                                        "Error: Pointer parameter rejected"};
inline constexpr FwErrorKind fwErrorNullPointer = {&fwErrorPointerParameter,
                                                   "Error: Pointer parameter NULL"};
inline constexpr FwErrorKind fwErrorNumericParameter = {&fwErrorParameter,
                                                        "Error: Numeric parameter rejected"};
inline constexpr FwErrorKind fwErrorOutOfRange = {&fwErrorNumericParameter,
                                                  "Error: Numeric parameter out of range"};
inline constexpr FwErrorKind fwErrorIllegalValue = {&fwErrorNumericParameter,
                                                    "Error: Numeric parameter illegal value"};
inline constexpr FwErrorKind fwErrorString = {&fwErrorParameter,
                                              "Error: %[0]t %[1]s String parameter rejected"};
inline constexpr FwErrorKind fwErrorStringEmpty = {&fwErrorString,
                                                   "Error: %[0]t String parameter empty"};
inline constexpr FwErrorKind fwErrorStringTooLong = {
    &fwErrorString, "Error: %[0]t %[1]s String parameter too long"};
inline constexpr FwErrorKind fwErrorIllegalCharacter = {
    &fwErrorString, "Error: %[0]t %[1]s String parameter illegal character"};
inline constexpr FwErrorKind fwErrorSyntax = {
    &fwErrorString, "Error: %[0]t %[1]s String parameter syntax incorrect"};
inline constexpr FwErrorKind fwErrorStringIllegalValue = {
    &fwErrorString, "Error: %[0]t %[1]s String parameter illegal value"};

inline constexpr FwErrorKind fwErrorOperationDenied = {&fwErrorUncategorized,
                                                       "Error: Operation denied"};
inline constexpr FwErrorKind fwErrorNonExistent = {&fwErrorOperationDenied,
                                                   "Error: %[0]t %[1]s Does not exist"};
inline constexpr FwErrorKind fwErrorAlreadyExists = {&fwErrorOperationDenied,
                                                     "Error: %[0]t %[1]s Already exists"};
inline constexpr FwErrorKind fwErrorAccessDenied = {&fwErrorOperationDenied,
                                                    "Error: %[0]t %[1]s Access denied"};
inline constexpr FwErrorKind fwErrorInUse = {&fwErrorOperationDenied, "Error: %[0]t %[1]s In use"};

inline constexpr FwErrorKind fwErrorOperationFailed = {&fwErrorUncategorized,
                                                       "Error: Operation failed"};
inline constexpr FwErrorKind fwErrorAbort = {&fwErrorOperationFailed, "Error: Operation aborted"};
inline constexpr FwErrorKind fwErrorLimit = {&fwErrorOperationFailed, "Error: Limit reached"};
inline constexpr FwErrorKind fwErrorHardwareLimit = {&fwErrorLimit,
                                                     "Error: Hardware limit reached"};
inline constexpr FwErrorKind fwErrorOutOfMemory = {&fwErrorHardwareLimit,
                                                   "Error: Run out of memory"};
inline constexpr FwErrorKind fwErrorDeviceFull = {&fwErrorHardwareLimit,
                                                  "Error: File storage device full"};
inline constexpr FwErrorKind fwErrorSoftwareLimit = {&fwErrorLimit, "Error: Software limit"};
inline constexpr FwErrorKind fwErrorNoTempName = {&fwErrorSoftwareLimit,
                                                  "Error: Could not invent temporary file name"};
inline constexpr FwErrorKind fwErrorHardware = {&fwErrorOperationFailed,
                                                "Error: %[0]t %[1]s Hardware error"};
inline constexpr FwErrorKind fwErrorUnimplemented = {&fwErrorOperationFailed,
                                                     "Error: Unimplemented operation"};
inline constexpr FwErrorKind fwErrorFatalInternal = {&fwErrorOperationFailed,
                                                     "Error: Fatal internal error"};
inline constexpr FwErrorKind fwErrorLogic = {&fwErrorFatalInternal, "Error: Program logic error"};

inline constexpr FwErrorKind fwErrorCommand = {&fwErrorOperationFailed, "Error running command"};
inline constexpr FwErrorKind fwErrorCannotCall = {&fwErrorCommand, "Could not call %[0]t %[1]s"};
inline constexpr FwErrorKind fwErrorCallArgumentsTooLong = {
    &fwErrorCannotCall, "Could not call %[0]t %[1]s : Argument list exceeds 1024 bytes"};
inline constexpr FwErrorKind fwErrorCallBadMode = {
    &fwErrorCannotCall, "Could not call %[0]t %[1]s : Mode argument is invalid"};
inline constexpr FwErrorKind fwErrorCallNotFound = {
    &fwErrorCannotCall, "Could not call %[0]t %[1]s : File or path  not found"};
inline constexpr FwErrorKind fwErrorCallNotExecutable = {
    &fwErrorCannotCall,
    "Could not call %[0]t %[1]s : Specified file is not executable or has invalid executable-file "
    "format"};
inline constexpr FwErrorKind fwErrorCallNoMemory = {
    &fwErrorCannotCall,
    "Could not call %[0]t %[1]s : Not enough memory is available to execute new process"};
inline constexpr FwErrorKind fwErrorCommandFrom = {&fwErrorCommand,
                                                   "Error: %[0]t %[1]s from %[2]t %[3]s"};

}  // namespace rip
