// The execution loop: takes what lies on top of the execution stack and acts on it by its type.
#include "core/interp/run.h"

#include <algorithm>
#include <utility>

#include "core/devices/activation.h"
#include "core/devices/files/file_record.h"
#include "core/devices/monitor_output.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/execution_stack.h"
#include "core/interp/low_memory.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/shortcuts.h"
#include "core/interp/stack.h"
#include "core/interp/syntax/scanner.h"

namespace rip {

bool stay_in_procedure;
ps_object current_object;
int superexec_active;
std::atomic<int32_t> poll_countdown;
int restore_floor;

namespace {

bool restores_pass = false;

// Nested runs beyond MaxInterpreterLevel get a limitcheck; a program that ignores it is stopped
// this many levels later, before the native stack is used up.
constexpr int kLevelsOfGrace = 10;
constexpr int kDeepestRun = 100;
constexpr int kFewestRuns = 10;  // with less no job could be set up

int run_depth;
int own_runs;  // of them: the system's, which MaxInterpreterLevel does not count

ps_object& execution_top() {
  return execution_stack.next[-1];
}

// Whoever asks for attention lets the countdown run out as well, so that the loop tests one thing.
void serve_safe_point() {
  activate_between_objects();
  if (run_depth == 1) monitor_write_waiting();
  if (attention_needed) serve_attention();
}

bool fail() {
  dispatch_error();
  return false;
}

// These leave everything as it was when they find no memory. Those that read data on the way see to
// it themselves.
constexpr bool (*kRepeatable[])() = {
    op::string, op::array,   op::dict,    op::packedarray, op::rightbracket, op::def,
    op::put,    op::fill,    op::eofill,  op::stroke,      op::rectfill,     op::rectstroke,
    op::ufill,  op::ueofill, op::ustroke, op::clip,        op::eoclip,       op::rectclip,
};

// Out of line, so that the loop stays short.
[[gnu::noinline, gnu::cold]] bool repeat_with_memory(const ps_object& op) {
  if (pending_error != PsError::VMerror || !std::ranges::count(kRepeatable, op.op->function) ||
      !regain_memory()) {
    return false;
  }
  current_object = op;
  return op.op->function();
}

// The functions below answer whether the loop may stay in the procedure that it is in.

inline bool call_operator(const ps_object& op) {
  stay_in_procedure = true;
  current_object = op;
  if (!op.op->function() && !repeat_with_memory(op)) return fail();
  return stay_in_procedure;
}

bool push_to_run(const ps_object& object) {
  if (!push_execution(object)) dispatch_error();
  return false;
}

bool push_result(const ps_object& object) {
  if (push_operand(object)) return true;
  current_object = object;  // what there was no room for
  return fail();
}

bool run_file(const ps_object& file, PsError error) {
  if (!file.file->is_input()) {
    raise_error(error);
    return fail();
  }
  return push_to_run(file);
}

bool run_value(const ps_object& value) {
  if (!value.executable()) return push_result(value);
  switch (value.type()) {
    case PsType::operator_:
      return call_operator(value);
    case PsType::array:
    case PsType::packed_array:
    case PsType::name:
    case PsType::string:
      return push_to_run(value);
    case PsType::file:
      return run_file(value, PsError::invalidaccess);
    case PsType::null:
      return true;
    default:
      return push_result(value);
  }
}

ps_object* search_dictionary_stack(const ps_object& name) {
  for (int i = 0; i < dictionary_stack.count(); ++i) {
    ps_object* value = dict_lookup(*stack_index(i, dictionary_stack), name);
    if (value) return value;
  }
  return nullptr;
}

bool run_name_value(const ps_object& name, const ps_object& value) {
  if (value.tag == kOperatorTag) return call_operator(value);
  current_object = name;
  return run_value(ps_object(value));
}

bool run_searched_name(const ps_object& name) {
  const ps_object* value = search_dictionary_stack(name);
  if (value) return run_name_value(name, *value);
  current_object = name;
  raise_error(PsError::undefined);
  return fail();
}

// What needs no call is done on the spot: most names stand for an operator, a value or a procedure.
bool run_name(const ps_object& name) {
  if (!has_cached_value(*name.name)) return run_searched_name(name);
  const ps_object& value = *name.name->cache_value;
  if (value.tag == kOperatorTag) return call_operator(value);
  if (!value.executable() && has_room(operand_stack)) {
    *operand_stack.next++ = value;
    return true;
  }
  if (value.is_array() && value.executable() && has_room(execution_stack)) {
    *execution_stack.next++ = value;
    return false;
  }
  return run_name_value(name, value);
}

// An executable element of a procedure. Procedures inside procedures are data.
bool run_element(const ps_object& element) {
  switch (element.type()) {
    case PsType::name:
      return run_name(element);
    case PsType::operator_:
      return call_operator(element);
    case PsType::string:
      return push_to_run(element);
    case PsType::file:
      return run_file(element, PsError::ioerror);
    case PsType::null:
      return true;
    default:
      return push_result(element);
  }
}

bool run_in_procedure(const ps_object& element) {
  if (element.tag == kOperatorTag) return call_operator(element);
  if (!element.executable()) return push_result(element);
  return element.is(PsType::name) ? run_name(element) : run_element(element);
}

// Runs the procedure on top of the execution stack, which stands there with what is left of it
// whenever someone may look. It is gone before its last element runs, so that recursion there takes
// no room.
void run_procedure(ps_object* procedure) {
  Elements left(*procedure);
  for (;;) {
    left = take_shortcuts(procedure, left);
    if (left.empty()) return pop_object(execution_stack);
    const ps_object& element = *left.first++;
    if (left.empty()) {
      pop_object(execution_stack);
      return (void)run_in_procedure(element);
    }
    procedure->array = left.first;
    procedure->length = static_cast<uint16_t>(left.size());
    if (!run_in_procedure(element)) return;
  }
}

// A file that has ended, or was closed, leaves the stack.
void finish_file() {
  ps_object file = execution_top();
  pop_object(execution_stack);
  currentfile_changed();
  if (file_is_live(file) && !file_close_object(file)) {
    raise_error(PsError::ioerror);
    dispatch_error();
  }
}

// The token just read lies on the operand stack.
void run_token() {
  if (!operand(0).executable() || operand(0).is_array()) return;
  ps_object token = operand(0);
  pop_operands(1);
  if (token.is(PsType::name)) {
    (void)run_name(token);
  } else {
    (void)run_element(token);
  }
}

void read_from_file() {
  const ps_object file = execution_top();
  if (!file_is_live(file)) return finish_file();
  switch (scan_token(file.file, true)) {
    case Scanned::failed:
      return dispatch_error();
    case Scanned::nothing:
      return finish_file();
    case Scanned::token:
      return run_token();
    case Scanned::sequence: {
      ps_object sequence = operand(0);
      pop_operands(1);
      (void)push_to_run(sequence);
    }
  }
}

void read_from_string() {
  ps_object& string = execution_top();
  size_t position = 0;
  int32_t line = 1;
  switch (scan_string_token(string.string, string.length, position, line)) {
    case Scanned::failed:
      return dispatch_error();
    case Scanned::nothing:
      return pop_object(execution_stack);
    default:
      break;
  }
  string.string += position;
  string.length = static_cast<uint16_t>(string.length - position);
  if (string.length == 0) pop_object(execution_stack);
  run_token();
}

// A stopped context that nothing has stopped.
void finish_stopped() {
  bool superstopped = execution_top().length != 0;
  pop_object(execution_stack);
  if (superstopped) {
    interrupts_enabled = false;
    clear_interrupt();
  }
  if (!push_boolean(false)) dispatch_error();
}

bool is_run_marker(const ps_object& object) {
  return object.is(PsType::null) && object.length == kRunMarker && object.executable();
}

void check_run_depth() {
  const int own_limit =
      std::clamp(static_cast<int>(system_params.MaxInterpreterLevel), kFewestRuns, kDeepestRun);
  const int limit = std::min(own_limit + own_runs, kDeepestRun);
  if (run_depth <= limit) return;
  if (run_depth > limit + kLevelsOfGrace) {
    (void)op::stop();
    return;
  }
  raise_error(PsError::limitcheck);
  dispatch_error();
}

// What lies on top and is no procedure. False at the marker that ends the run.
bool run_top() {
  const ps_object top = execution_top();
  switch (top.type()) {
    case PsType::name:
      pop_object(execution_stack);
      (void)(top.executable() ? run_name(top) : push_result(top));
      break;
    case PsType::operator_:
      pop_object(execution_stack);
      (void)call_operator(top);
      break;
    case PsType::file:
      read_from_file();
      break;
    case PsType::string:
      if (top.length) {
        read_from_string();
      } else {
        pop_object(execution_stack);
      }
      break;
    case PsType::mark:
      finish_stopped();
      break;
    case PsType::null:
      if (is_run_marker(top)) return false;
      if (top.length != kPathforallMarker) {
        pop_object(execution_stack);
      } else if (!pathforall_continue()) {
        dispatch_error();
      }
      break;
    default:
      pop_object(execution_stack);
      break;
  }
  return true;
}

[[gnu::flatten]] void run_loop() {
  check_run_depth();
  for (;;) {
    if (poll_due()) serve_safe_point();
    ps_object& top = execution_top();
    if (top.is_array()) {
      run_procedure(&top);
      continue;
    }
    current_object = top;
    if (top.is(PsType::continuation)) {
      if (!top.op->function()) dispatch_error();
    } else if (!run_top()) {
      return;
    }
  }
}

// Puts the marker that ends a run below the `depth` topmost entries.
bool insert_run_marker(int depth) {
  ps_object marker = ps_simple(ps_tag(PsType::null, 0, true));
  marker.length = kRunMarker;
  marker.integer = kRunCompleted;
  if (!push_object(marker, execution_stack)) return false;
  ps_object* place = stack_index(depth, execution_stack);
  std::rotate(place, execution_stack.next - 1, execution_stack.next);
  return true;
}

}  // namespace

bool run_interpreter(int depth, bool* exited) {
  if (exited) *exited = false;
  if (!push_object(current_object, temporary_stack)) {
    pop_objects(depth, execution_stack);
    return false;
  }
  if (!insert_run_marker(depth)) {
    pop_objects(depth, execution_stack);
    pop_object(temporary_stack);
    return false;
  }
  const int outer_floor = restore_floor;
  if (!std::exchange(restores_pass, false)) restore_floor = vm->save_level;
  ++run_depth;
  run_loop();
  --run_depth;
  if (run_depth == 1 && monitor_is_waiting()) call_attention();
  restore_floor = outer_floor;
  current_object = *stack_index(0, temporary_stack);
  pop_object(temporary_stack);

  int32_t outcome = execution_top().integer;
  if (outcome == kRunCompleted) {
    pop_object(execution_stack);
    return true;
  }
  pending_error = PsError::unwinding;
  stay_in_procedure = false;
  if (outcome == sys::exit && exited) {
    pop_object(execution_stack);
    *exited = true;
  } else {
    execution_top() = built_in_operator(outcome);  // the enclosing run goes on unwinding
  }
  return false;
}

RestoresPass::RestoresPass() {
  restores_pass = true;
}
RestoresPass::~RestoresPass() {
  restores_pass = false;
}

bool run_is_unwinding() {
  const ps_object& top = execution_top();
  if (!top.is(PsType::operator_)) return false;
  const int number = top.op->name->system_number;
  return number == sys::exit || number == sys::stop || number == sys::superstop ||
         number == sys::quit;
}

bool run_stopped(const ps_object& procedure, bool& stopped) {
  if (!push_operand(procedure)) return false;
  ++own_runs;
  bool done = execute_object(built_in_operator(sys::stopped), true);
  --own_runs;
  if (!done) return false;
  stopped = operand(0).integer != 0;
  pop_operands(1);
  return true;
}

ps_object execution_entry(const ps_object& entry) {
  switch (entry.type()) {
    case PsType::continuation:
      return ps_operator(entry.op->name->system_number);
    case PsType::mark:
      return ps_operator(sys::stopped);
    case PsType::null:
      return ps_operator(entry.length == kPathforallMarker ? sys::pathforall : sys::exit);
    default:
      return entry;
  }
}

bool push_execution(const ps_object& object) {
  stay_in_procedure = false;
  if (object.is(PsType::file)) currentfile_changed();
  return push_object(object, execution_stack);
}

bool push_continuation(int operator_number, int owned) {
  ps_object continuation = built_in_operator(operator_number);
  continuation.tag = ps_tag(PsType::continuation, kReadOnly, true);
  continuation.length = static_cast<uint16_t>(owned);
  return push_execution(continuation);
}

bool execute_object(const ps_object& object, bool now) {
  bool runs = false;
  if (object.executable()) {
    switch (object.type()) {
      case PsType::null:
        return true;
      case PsType::operator_:
      case PsType::name:
        runs = true;
        break;
      case PsType::file:
        if (!object.file->is_input()) return raise_error(PsError::invalidaccess);
        [[fallthrough]];
      case PsType::string:
      case PsType::array:
      case PsType::packed_array:
        if (!may_execute(object)) {
          return raise_error(PsError::invalidaccess);
        }
        runs = true;
        break;
      default:
        break;
    }
  }
  if (!runs) return push_operand(object);
  if (!push_execution(object)) return false;
  return !now || run_interpreter(1);
}

}  // namespace rip
