// exec, if, ifelse, the ways out of loops and contexts, and run.
#include "core/devices/device.h"
#include "core/devices/files/file_record.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/execution_stack.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Steers the interpreter by editing the execution stack: procedures and files to run are pushed,
// and exit and stop pop entries until they meet one that ends them. A mark stands for a stopped
// context, a continuation for a loop or for superexec, and null objects with special lengths for a
// nested run or a pathforall. Some entries need more than a pop, such as releasing an enumeration,
// closing a file or lowering superexec_active. The lowest entry is left alone by the unwinding,
// and reaching it ends in quit.
ps_object& execution_top() {
  return execution_stack.next[-1];
}

// Runs a procedure in place of the operands that chose it; a literal one is data.
inline bool replace_by_procedure(int operands, const ps_object& procedure) {
  if (procedure.executable()) {
    stay_in_procedure = false;
    // Pushed before the operands go, so that they are still there when the push fails.
    if (!push_object(procedure, execution_stack)) return false;
    pop_operands(operands);
  } else {
    pop_operands(operands - 1);
    // The reference may point at a slot that was just popped, so the copy has to be made before
    // anything else is pushed.
    operand(0) = procedure;
  }
  return true;
}

// Without a stopped context or a loop left there is nothing to return to. The marker of the
// outermost run, the server's, stays at the bottom.
bool restart_server() {
  return op::quit();
}

void drop_pathforall() {
  // The release works on the marker on top and must come before the pop, which takes the marker
  // and the four entries below it.
  pathforall_release(execution_top());
  pop_objects(5, execution_stack);
}

void end_superstopped() {
  interrupts_enabled = false;
  clear_interrupt();
}

// Unwinds to the nearest mark that catches this kind of stop. A plain stop ends at the first mark
// of either kind, while a superstop passes marks of length 0 and ends only at one that
// superstopped left. The caught stop is reported to the program as `true`.
bool stop_at(bool superstop) {
  stay_in_procedure = false;
  pending_error = PsError::unwinding;
  while (execution_stack.count() > 1) {
    // A copy, since the entry is still examined after it has been popped.
    ps_object top = execution_top();
    if (top.is(PsType::mark) && (top.length || !superstop)) {
      if (top.length) end_superstopped();
      pop_object(execution_stack);
      return push_boolean(true);
    }
    if (top.is(PsType::null) && top.length == kRunMarker) {
      // Written to the entry itself, not to the copy. The marker stays on the stack and notes
      // which operator was under way when the unwinding reached the nested run.
      execution_top().integer = superstop ? sys::superstop : sys::stop;
      return true;
    }
    if (top.is(PsType::null) && top.length == kPathforallMarker) {
      drop_pathforall();
      continue;
    }
    pop_object(execution_stack);
    // The count has to drop with each superexec entry that is discarded, here as in exit.
    if (top.is(PsType::continuation) && top.length == kSuperexec) --superexec_active;
    if (!top.is(PsType::file)) continue;
    currentfile_changed();
    // Only files that `run` opened are closed. A failure to close is ignored, because the stop has
    // to go on.
    if ((top.length & kFileOfRun) && file_is_live(top)) (void)file_close_object(top);
  }
  return restart_server();
}

// Puts a mark below the object so that a later stop finds it. The mark's length holds the kind, 0
// for stopped and 1 for superstopped, which stop_at tests.
bool stopped_context(uint16_t kind) {
  int depth = operand_count();
  if (depth == 0) return raise_error(PsError::stackunderflow);
  ps_object context = ps_mark();
  context.length = kind;
  if (!push_execution(context)) return false;
  ps_object object = operand(0);
  pop_operands(1);
  if (!execute_object(object, false)) {
    pop_object(execution_stack);
    // The operand is put back for the error, and `&& false` keeps the result a failure even though
    // the push succeeds.
    return push_operand(object) && false;
  }
  // With three operands at the start, two are left when the object went to the execution stack.
  // Three mean that it was dealt with at once, so the mark is taken off and `false` is pushed.
  if (operand_count() < depth) return true;  // it runs now, and the mark waits below it
  pop_object(execution_stack);
  return push_boolean(false);
}

}  // namespace

namespace op {

bool exec() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  ps_object object = operand(0);
  pop_operands(1);
  return execute_object(object, false) || (push_operand(object) && false);
}

bool if_() {
  if (!has_operands(2)) return raise_error(PsError::stackunderflow);
  const ps_object& procedure = operand(0);
  if (!operand(1).is(PsType::boolean) || !procedure.is_array()) {
    return raise_error(PsError::typecheck);
  }
  if (!may_execute(procedure)) return raise_error(PsError::invalidaccess);
  if (operand(1).integer) return replace_by_procedure(2, procedure);
  pop_operands(2);
  return true;
}

bool ifelse() {
  if (!has_operands(3)) return raise_error(PsError::stackunderflow);
  const ps_object& otherwise = operand(0);
  const ps_object& then = operand(1);
  if (!operand(2).is(PsType::boolean) || !then.is_array() || !otherwise.is_array()) {
    return raise_error(PsError::typecheck);
  }
  // Both procedures are checked, also the one that won't be chosen.
  if (!may_execute(then) || !may_execute(otherwise)) return raise_error(PsError::invalidaccess);
  return replace_by_procedure(3, operand(2).integer ? then : otherwise);
}

bool exit() {
  stay_in_procedure = false;
  while (execution_stack.count() > 1) {
    const ps_object top = execution_top();
    if (top.is(PsType::continuation)) {
      if (top.length != kSuperexec) {
        // A loop's continuation holds in its length how many entries the loop occupies, itself
        // included. Superexec uses a special value there, is no loop, and is passed over below.
        pop_objects(top.length, execution_stack);
        return true;
      }
      pop_object(execution_stack);
      --superexec_active;
      continue;
    }
    // A loop outside a stopped context can't be left from inside it. The entries above the mark
    // are gone by now.
    if (top.is(PsType::mark)) return raise_error(PsError::invalidexit);
    if (top.is(PsType::null) && top.length == kRunMarker) {
      execution_top().integer = sys::exit;
      return true;
    }
    if (top.is(PsType::null) && top.length == kPathforallMarker) {
      drop_pathforall();
      return true;
    }
    if (top.is(PsType::file)) {
      if (top.length & kFileOfRun) return raise_error(PsError::invalidexit);
      currentfile_changed();
    }
    pop_object(execution_stack);
  }
  return restart_server();
}

bool stop() {
  return stop_at(false);
}
bool superstop() {
  return stop_at(true);
}
bool stopped() {
  return stopped_context(0);
}
bool superstopped() {
  return stopped_context(1);
}

bool run() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object& name = operand(0);
  if (!name.is(PsType::string)) return raise_error(PsError::typecheck);
  if (!readable(name)) return raise_error(PsError::invalidaccess);
  std::string_view text(reinterpret_cast<char*>(name.string), name.length);
  ps_object file;
  if (!file_open_named(text, kOpenRead | kOpenFromPostScript, kFileInput, false, false, file)) {
    return false;
  }
  // The flag makes stop close this file while unwinding, and makes exit raise invalidexit on
  // meeting it.
  file.length |= kFileOfRun;
  file.set_executable(true);
  if (!push_execution(file)) return false;
  pop_operands(1);
  return true;
}

bool countexecstack() {
  return push_integer(execution_stack.count());
}

bool execstack() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  ps_object array = operand(0);
  if (!array.is_array()) return raise_error(PsError::typecheck);
  if (!may_execute(array)) return raise_error(PsError::invalidaccess);
  int count = execution_stack.count();
  if (array.length < count) return raise_error(PsError::rangecheck);
  // Every entry is checked before the first is written, so that a refusal leaves the array as it
  // was.
  for (int i = 0; i < count; ++i) {
    if (!may_hold(array.global(), execution_stack.base[i])) {
      return raise_error(PsError::invalidaccess);
    }
  }
  if (!save_objects_before_write(array.array, static_cast<size_t>(count), array.global())) {
    return false;
  }
  uint8_t stamp = vm_flags(array.global());
  for (int i = 0; i < count; ++i) {
    store_element(array.array[i], execution_entry(execution_stack.base[i]), stamp);
  }
  // The operand shrinks to the part that was filled: 12 entries in an array of 250 leave one of
  // length 12.
  operand(0).length = static_cast<uint16_t>(count);
  return true;
}

}  // namespace op
}  // namespace rip
