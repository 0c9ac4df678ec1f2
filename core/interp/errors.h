// PostScript errors: raised where they happen, handled by the execution loop.
#pragma once

#include <string_view>

#include "core/interp/object.h"

namespace rip {

enum class PsError : int {
  none = 0,
  dictfull = 1,
  dictstackoverflow,
  dictstackunderflow,
  execstackoverflow,
  interrupt,
  invalidaccess,
  invalidexit,
  invalidfileaccess,
  invalidfont,
  invalidrestore,
  ioerror,
  limitcheck,
  nocurrentpoint,
  rangecheck,
  stackoverflow,
  stackunderflow,
  syntaxerror,
  timeout,
  typecheck,
  undefined,
  undefinedfilename,
  undefinedresult,
  unmatchedmark,
  unregistered,
  VMerror,
  diskVMerror,
  configurationerror,
  undefinedresource,
  tdlterror = 29,
  unwinding = -1,  // a failure that needs no handler: `exit`, `stop` or `quit` is on its way
};

// The last error raised. Callers that must tell a miss from an error clear it before they ask.
extern PsError pending_error;

// Always false, so that an operator can `return raise_error(...)`.
bool raise_error(PsError error);
// The same, with [key value] as `errorinfo` in $error.
bool raise_error_errorinfo(PsError error, const ps_object& key, const ps_object& value);
bool raise_error_errorinfo_sysname(PsError error, int system_name, const ps_object& value);

// An entry of $error, where the handlers have noted what went wrong; null when there is none.
ps_object* recorded_error(std::string_view key);
// `none` for anything but the name of an error.
PsError error_named(const ps_object& name);

// Of the last error that was raised for a handler.
std::string_view last_error_name();

// Called by the execution loop after a function answered false.
void dispatch_error();
// Handlers of errordict are not run in a call of their own, so while somebody has to know, each
// gets a mark below it on the execution stack.
extern bool error_handlers_are_watched;
bool error_handler_is_running();

// Interrupts and timeouts are requested from anywhere on the interpreter's thread and raised at the
// loop's safe points. An interrupt stays pending until it is cleared.
extern bool interrupts_enabled;
void request_interrupt();
void request_timeout();
void clear_timeout();
void clear_interrupt();

bool poll_interrupt();                 // true when nothing is pending
[[nodiscard]] bool check_interrupt();  // raises what is pending

// Something waits for the loop's next safe point: an interrupt, a timeout, or too little memory.
extern bool attention_needed;
void call_attention();

}  // namespace rip
