// Loops: each operator leaves its state on the execution stack under a continuation, which runs
// whenever the procedure has finished and pushes the next round or takes the state away.
#include <cmath>

#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/execution_stack.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// The entry `n` places above the lowest that the continuation on top owns.
ps_object& loop_entry(int entries, int n) {
  // `next` points just past the top, and `entries` includes the continuation. With 3 entries, 0
  // and 1 are the state and 2 is the continuation itself.
  return execution_stack.next[n - entries];
}

bool end_loop(int entries) {
  // Takes the continuation away with its state, so execution goes on with what lay below the loop.
  pop_objects(entries, execution_stack);
  return true;
}

// Pushing a literal procedure is what executing it does.
inline bool run_round(const ps_object& procedure) {
  // Nothing goes on the execution stack here, so the continuation is on top again at once and
  // starts the next round.
  if (!procedure.executable()) return push_operand(procedure);
  stay_in_procedure = false;
  return push_object(procedure, execution_stack);
}

// Both of the above for a `for`. Apart, so that the usual round does without a call.
[[gnu::noinline]] bool push_round(int32_t counter) {
  ps_object procedure = loop_entry(kForEntries, kForProcedure);
  return push_integer(counter) && run_round(procedure);
}

// The order of `state` fixes the numbers that the continuation passes to loop_entry. Callers pop
// their operands only after this has succeeded.
bool push_loop(std::initializer_list<ps_object> state, int continuation) {
  for (const ps_object& object : state) {
    if (!push_object(object, execution_stack)) return false;
  }
  // The continuation counts as an entry too, so the four objects of a `for` make five. The count
  // has to agree with the one its continuation uses.
  return push_continuation(continuation, static_cast<int>(state.size()) + 1);
}

// An increment of 0 counts as downward: 5 0 10 ends before the first round, while 10 0 5 goes on
// for ever. 64 bits hold the sum of any two 32-bit integers.
bool is_past(int64_t value, int32_t increment, int64_t limit) {
  return increment > 0 ? value > limit : value < limit;
}

}  // namespace

namespace op {

bool for_() {
  if (operand_count() < 4) return raise_error(PsError::stackunderflow);
  ps_object initial = operand(3), increment = operand(2), limit = operand(1);
  ps_object procedure = operand(0);
  if (!procedure.is_array()) return raise_error(PsError::typecheck);
  if (!may_execute(procedure)) return raise_error(PsError::invalidaccess);
  if (!initial.is_number() || !increment.is_number() || !limit.is_number()) {
    return raise_error(PsError::typecheck);
  }
  // One real among initial value and increment makes the whole loop real, whatever the limit is.
  if (!initial.is(PsType::integer) || !increment.is(PsType::integer)) {
    ps_object counter = ps_real(number_value(initial));
    ps_object step = ps_real(number_value(increment));
    ps_object end = ps_real(number_value(limit));
    if (!push_loop({counter, step, end, procedure}, sys::xforr)) return false;
    pop_operands(4);
    return true;
  }
  // Only the limit is real here, so the control values stay integers: 1 1 2.5 gives 1 and 2.
  if (!limit.is(PsType::integer)) {
    if (!push_loop({initial, increment, limit, procedure}, sys::xfori)) return false;
    pop_operands(4);
    return true;
  }
  // The first round starts from here and not from the continuation, so the limit has to be tested
  // here as well.
  if (is_past(initial.integer, increment.integer, limit.integer)) {
    pop_operands(4);
    return true;
  }
  if (!push_loop({initial, increment, limit, procedure}, sys::xfastfori)) return false;
  // The initial value is the lowest of the four operands, so it is already where the first round
  // wants it.
  pop_operands(3);  // the first control value stays
  return run_round(procedure);
}

bool xfastfori() {
  ps_object* loop = &loop_entry(kForEntries, 0);
  // The stored counter is that of the round just finished, so the increment comes first. 1 1 3
  // runs with 1 from for_, then 2 and 3 from here, and ends at 4.
  int64_t next = int64_t{loop[kCounter].integer} + loop[kIncrement].integer;
  if (is_past(next, loop[kIncrement].integer, loop[kLimit].integer)) return end_loop(kForEntries);
  // Loses nothing: a value not past a 32-bit limit, reached in the direction of the increment,
  // fits in 32 bits.
  int32_t counter = static_cast<int32_t>(next);
  loop[kCounter].integer = counter;
  // The direct writes below check nothing, so they need an executable procedure and room on both
  // stacks. Everything else takes the general way.
  if (!loop[kForProcedure].executable() || !has_room(operand_stack) || !has_room(execution_stack)) {
    return push_round(counter);
  }
  store_whole(*operand_stack.next++, PsType::integer, counter);
  *execution_stack.next++ = loop[kForProcedure];
  // The same step as in run_round, which this path bypasses. The two have to stay alike.
  stay_in_procedure = false;
  return true;
}

bool xfori() {
  ps_object* loop = &loop_entry(kForEntries, 0);
  int32_t counter = loop[kCounter].integer, increment = loop[kIncrement].integer;
  double limit = number_value(loop[kLimit]);
  // Unlike in xfastfori, the stored counter is that of the coming round, so the test precedes the
  // first round too. A double holds every 32-bit integer exactly.
  if (increment > 0 ? counter > limit : counter < limit) return end_loop(kForEntries);
  int64_t next = int64_t{counter} + increment;
  // Copied because the loop's entries may be gone before the procedure is run.
  ps_object procedure = loop[kForProcedure];
  // After 2147483647 with increment 1 the sum no longer fits. With the state removed, the
  // procedure runs once more and nothing follows it.
  if (next != static_cast<int32_t>(next)) {
    (void)end_loop(kForEntries);  // the counter can't go on, so this round is the last
  } else {
    loop[kCounter].integer = static_cast<int32_t>(next);
  }
  return push_integer(counter) && run_round(procedure);
}

bool xforr() {
  ps_object* loop = &loop_entry(kForEntries, 0);
  double counter = number_value(loop[kCounter]), increment = number_value(loop[kIncrement]);
  double limit = number_value(loop[kLimit]);
  if (increment > 0 ? counter > limit : counter < limit) return end_loop(kForEntries);
  // The sum is read back in the next round, so rounding adds up and can decide whether a value
  // close to the limit still gets its round.
  loop[kCounter] = ps_real(counter + increment);
  return push_real(counter) && run_round(loop[kForProcedure]);
}

bool repeat() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  ps_object count = operand(1), procedure = operand(0);
  if (!count.is(PsType::integer) || !procedure.is_array()) return raise_error(PsError::typecheck);
  // A literal array is let through only while superexec is active.
  if (!procedure.executable() && !superexec_active) return raise_error(PsError::invalidaccess);
  if (count.integer < 0) return raise_error(PsError::rangecheck);
  // With a count of 0 or an empty procedure there is nothing to do, and the operands are just
  // dropped.
  if (count.integer && procedure.length && !push_loop({count, procedure}, sys::xrepeat)) {
    return false;
  }
  pop_operands(2);
  return true;
}

bool xrepeat() {
  ps_object& count = loop_entry(3, 0);
  // The count is of rounds still to come: 3 is stored as 2, 1 and 0 while the rounds run, and the
  // next call ends the loop.
  if (count.integer == 0) return end_loop(3);
  --count.integer;
  return run_round(loop_entry(3, 1));
}

bool loop() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  ps_object procedure = operand(0);
  if (!procedure.is_array()) return raise_error(PsError::typecheck);
  if (!procedure.executable()) {
    pop_operands(1);
    return raise_error(PsError::stackoverflow);  // it would only fill the operand stack
  }
  if (!may_execute(procedure)) return raise_error(PsError::invalidaccess);
  if (!push_loop({procedure}, sys::xloop)) return false;
  pop_operands(1);
  return true;
}

bool xloop() {
  // Never takes its state away. Ending the loop is left to `exit`, `stop` or an error.
  return run_round(loop_entry(2, 0));
}

bool forall() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  ps_object object = operand(1), procedure = operand(0);
  if (!procedure.is_array()) return raise_error(PsError::typecheck);
  bool pushed = false;
  switch (object.type()) {
    case PsType::array:
    case PsType::packed_array:
    case PsType::string:
    case PsType::dict:
    case PsType::long_string:
      break;
    default:
      return raise_error(PsError::typecheck);
  }
  if (!readable(object) || !may_execute(procedure)) return raise_error(PsError::invalidaccess);
  if (object.is(PsType::dict)) {
    // Starts at the end because xdforall counts down. The dictionary comes last in the state,
    // where its extensions can replace it.
    ps_object slot = ps_integer(static_cast<int32_t>(dict_end(object.dict)));
    pushed = push_loop({slot, procedure, object}, sys::xdforall);
  } else if (object.is(PsType::long_string)) {
    pushed = push_loop({ps_integer(0), procedure, object}, sys::xlsforall);
  } else {
    int continuation = object.is(PsType::string) ? sys::xsforall : sys::xaforall;
    // Arrays and strings need no index, as the copy on the execution stack is itself shortened
    // from the front.
    pushed = push_loop({procedure, object}, continuation);
  }
  if (!pushed) return false;
  pop_operands(2);
  return true;
}

bool xaforall() {
  ps_object& array = loop_entry(3, 1);
  if (array.length == 0) return end_loop(3);
  --array.length;
  // Moves only the start of the loop's copy. The elements are shared with the original, so a later
  // round sees what the procedure has stored in them.
  return push_operand(*array.array++) && run_round(loop_entry(3, 0));
}

bool xsforall() {
  ps_object& string = loop_entry(3, 1);
  if (string.length == 0) return end_loop(3);
  --string.length;
  return push_integer(*string.string++) && run_round(loop_entry(3, 0));
}

bool xlsforall() {
  ps_object& index = loop_entry(4, 0);
  // The state holds a pointer to the string, which can't be shortened for the loop alone, hence
  // the index beside it.
  const long_string& string = *loop_entry(4, 2).longstring;
  if (static_cast<uint32_t>(index.integer) == string.length) return end_loop(4);
  return push_integer(string.bytes[index.integer++]) && run_round(loop_entry(4, 1));
}

// From the last slot to the first, then through the extensions, each in the place of the
// dictionary.
bool xdforall() {
  ps_object& slot = loop_entry(4, 0);
  ps_object& dict = loop_entry(4, 2);
  for (;;) {
    while (slot.integer > 0) {
      // Counted down before the procedure runs, so the next call goes on with the slot below. From
      // 8, the slots are 7 to 0.
      const dict_slot& entry = dict.dict->slots()[--slot.integer];
      if (entry.key.is(PsType::continuation)) continue;  // free
      return push_operand(entry.key) && push_operand(entry.value) && run_round(loop_entry(4, 1));
    }
    if (!dict.dict->link.is(PsType::dict)) return end_loop(4);
    // Replaces only the loop's own entry. The outer loop then starts over with the extension's own
    // end, and goes on to the next if no slot there is in use.
    dict = ps_object(dict.dict->link);
    slot.integer = static_cast<int32_t>(dict_end(dict.dict));
  }
}

}  // namespace op
}  // namespace rip
