// Raising errors, and handing them to the handlers in errordict.
#include "core/interp/errors.h"

#include "core/host_services.h"
#include "core/interp/dict.h"
#include "core/interp/execution_stack.h"
#include "core/interp/job_timer.h"
#include "core/interp/low_memory.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip {

PsError pending_error;
bool interrupts_enabled;
bool attention_needed;

namespace {

bool interrupt_pending;
bool timeout_pending;
int stops_caught;  // timeouts and interrupts that the job has been given, and is still running
name_record* error_name;

constexpr int kErrorNames =
    sys::dictfull - 1;  // the name of error n is system name kErrorNames + n

// Where the core leaves details for the report; null when a program has taken it away.
ps_object* error_params() {
  ps_object* error_dict = dict_lookup(systemdict, sys::dollarerror);
  if (!error_dict || !error_dict->is(PsType::dict)) return nullptr;
  ps_object* params = dict_lookup(*error_dict, sys::ErrorParams);
  return params && params->is(PsType::dict) ? params : nullptr;
}

// No handler runs after an overflow of the execution stack, so the server loop finds the command
// here when the job ends. The stop waits until the operator has put its stacks in order.
void stop_for_overflow() {
  ps_object* params = error_params();
  if (params) {
    (void)dict_insert_name(*params, sys::execstackoverflow, execution_entry(current_object));
  }
  (void)op::stop();
}

// A job that goes on after several of these is given no more handlers.
bool stop_for_good() {
  constexpr int kMostCaught = 2;
  if (pending_error != PsError::timeout && pending_error != PsError::interrupt) return false;
  if (++stops_caught <= kMostCaught) return false;
  auto record = [](std::string_view key, const ps_object& value) {
    ps_object* error_dict = dict_lookup(systemdict, sys::dollarerror);
    name_record* name = lookup_name(key);
    if (error_dict && name) (void)dict_insert_name(*error_dict, ps_name(name), value);
  };
  record("errorname", ps_name(error_name));
  record("command", ps_null());
  record("newerror", ps_boolean(true));
  (void)op::superstop();
  return true;
}

// Keeps [key value] as `errorinfo` for the report.
bool set_error_params(const ps_object& key, const ps_object& value) {
  ps_object* params = error_params();
  if (!params) return raise_error(PsError::unregistered);
  VmMode local(false);  // a local dictionary may hold everything
  ps_object info;
  if (!make_array(2, info)) return false;
  int level = info.level();
  info.array[0] = key;
  info.array[1] = value;
  for (int i = 0; i < 2; ++i) info.array[i].set_level(level);
  return dict_insert_name(*params, sys::errorinfo, info);
}

}  // namespace

bool raise_error(PsError error) {
  if (error == PsError::unwinding) {
    pending_error = error;
    return false;
  }
  if (error == PsError::timeout || error == PsError::interrupt) job_ended_by = error;
  if (error == PsError::timeout) timeout_pending = false;
  if (error == PsError::interrupt) request_interrupt();
  if (error == PsError::diskVMerror) {
    if (host_services.monitor) {
      host_services.monitor("System Warning: Insufficient Disk WorkSpace...\n");
    }
    (void)op::erasepage();
    error = PsError::VMerror;
  }
  pending_error = error;
  error_name = system_name(kErrorNames + static_cast<int>(error));

  // What can't wait for a handler, since the handler needs the room.
  if (error == PsError::stackoverflow) pop_operands(operand_count());
  if (error == PsError::dictstackoverflow) (void)op::cleardictstack();
  return false;
}

bool raise_error_errorinfo(PsError error, const ps_object& key, const ps_object& value) {
  return set_error_params(key, value) && raise_error(error);
}

bool raise_error_errorinfo_sysname(PsError error, int system_name, const ps_object& value) {
  return raise_error_errorinfo(error, sys_name(system_name), value);
}

PsError error_named(const ps_object& name) {
  if (!name.is(PsType::name)) return PsError::none;
  int number = name.name->system_number - kErrorNames;
  bool known = number > 0 && number <= static_cast<int>(PsError::tdlterror);
  return known ? static_cast<PsError>(number) : PsError::none;
}

ps_object* recorded_error(std::string_view key) {
  const ps_object* error_dict = dict_lookup(systemdict, sys::dollarerror);
  return error_dict && error_dict->is(PsType::dict) ? dict_lookup(*error_dict, key) : nullptr;
}

std::string_view last_error_name() {
  return error_name ? error_name->text() : std::string_view();
}

bool error_handlers_are_watched = false;

namespace {

int handler_depth = 0;  // of the execution stack with the mark; 0 when it is known to be gone

void mark_handler() {
  ps_object mark = ps_simple(ps_tag(PsType::null, 0, true));
  mark.length = kHandlerMarker;
  const PsError error = pending_error;
  if (push_execution(mark)) handler_depth = execution_stack.count();
  pending_error = error;
}

}  // namespace

bool error_handler_is_running() {
  if (handler_depth == 0) return false;
  const ps_object* entry = execution_stack.base + (handler_depth - 1);
  if (handler_depth > execution_stack.count() || !entry->is(PsType::null) ||
      entry->length != kHandlerMarker) {
    handler_depth = 0;
  }
  return handler_depth != 0;
}

void dispatch_error() {
  stay_in_procedure = false;
  // What fails on the way out of a run that `stop` or `quit` ends is no news, and must not stop
  // that.
  if (pending_error == PsError::unwinding || run_is_unwinding()) return;
  if (pending_error == PsError::execstackoverflow) return stop_for_overflow();
  if (stop_for_good()) return;
  if (pending_error == PsError::VMerror) keep_last_reserve(false);
  if (pending_error == PsError::interrupt) {
    attention_needed = false;
  } else {
    // A full stack has been emptied by the first try, and is now the error.
    ps_object command = execution_entry(current_object);
    if (!push_operand(command)) (void)push_operand(command);
  }
  ps_object* handlers = dict_lookup(systemdict, sys::errordict);
  if (!handlers || !handlers->is(PsType::dict)) return;
  ps_object* handler = dict_lookup(*handlers, ps_name(error_name));
  if (!handler) return;
  if (error_handlers_are_watched && !error_handler_is_running()) mark_handler();
  if (execute_object(*handler, false)) return;
  if (pending_error == PsError::execstackoverflow) stop_for_overflow();
}

void request_interrupt() {
  interrupt_pending = true;
  call_attention();
}
void request_timeout() {
  timeout_pending = true;
  call_attention();
}
void clear_timeout() {
  timeout_pending = false;
}
void clear_interrupt() {
  stops_caught = 0;
  interrupt_pending = false;
}

bool poll_interrupt() {
  return !timeout_pending && !(interrupt_pending && interrupts_enabled);
}

bool check_interrupt() {
  if (interrupt_pending && interrupts_enabled) return raise_error(PsError::interrupt);
  if (timeout_pending) return raise_error(PsError::timeout);
  return true;
}

}  // namespace rip
