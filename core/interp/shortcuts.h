// The usual cases of the busiest operators, for the execution loop to do on the spot.
//
// Half of what a program executes only moves operands about, counts or chooses. A call costs more
// than that work, and so does keeping the top of the operand stack in memory between two of them.
// A shortcut does just what its operator would, or else touches nothing and answers false: the
// operator is called then, and alone knows the rare cases and the errors.
#pragma once

#include <functional>

#include "core/interp/access.h"
#include "core/interp/execution_stack.h"
#include "core/interp/names.h"
#include "core/interp/number.h"
#include "core/interp/shadow.h"
#include "core/interp/stack.h"

namespace rip {

// Whether the name is defined in one dictionary alone, and that is on the stack.
inline bool has_cached_value(const name_record& name) {
  return name.cache_dict && name.cache_dict->stack_uses;
}

// What is left to run of a procedure.
struct Elements {
  explicit Elements(const ps_object& procedure)
      : first(procedure.array), end(first + procedure.length) {}
  ptrdiff_t size() const { return end - first; }
  bool empty() const { return first == end; }

  ps_object* first;
  ps_object* end;
};

// Has the operand stack to itself for as long as it lives. Its users are flattened, so that its
// members are registers.
class Shortcuts {
 public:
  // `left` belongs to `procedure`, the top of the execution stack. Both may become another's that
  // takes its place there: one that its last element calls, or the next round of its loop.
  Shortcuts(ps_object* procedure, Elements left) : procedure_(procedure), left_(left) {}
  ~Shortcuts() { operand_stack.next = next_; }
  Shortcuts(const Shortcuts&) = delete;
  Shortcuts& operator=(const Shortcuts&) = delete;

  // Both go on until nothing is left, or up to an element that needs more.
  Elements finish_procedure() {
    if (has_room_for(left_.size())) take_all();
    return left_;
  }

  Elements finish_loop() {
    ps_object* loop = procedure_ - kForEntries;
    if (!loop[kForProcedure].executable()) return left_;
    const int64_t increment = loop[kIncrement].integer;
    const int64_t direction = increment > 0 ? 1 : -1;
    const int64_t stride = increment * direction;
    int64_t to_go = (int64_t{loop[kLimit].integer} - loop[kCounter].integer) * direction;
    const Elements body(loop[kForProcedure]);
    while ((to_go -= stride) >= 0 && has_room_for(body.size() + 1) && !poll_due()) {
      loop[kCounter].integer += loop[kIncrement].integer;
      store_whole(*next_++, PsType::integer, loop[kCounter].integer);
      left_ = body;
      *procedure_ = loop[kForProcedure];
      if (!take_all()) break;
    }
    return left_;
  }

 private:
  bool take_all() {
    while (!left_.empty()) {
      if (!execute(*left_.first++)) [[unlikely]] {
        --left_.first;
        return false;
      }
    }
    return true;
  }

  bool execute(const ps_object& element) {
    if (element.tag == kOperatorTag) return operate(element.op->shortcut);
    if (element.tag != ps_tag(PsType::name, kUnlimited, true)) {
      if (!element.executable()) return push(element);
      return is_procedure(element) && (choose(element) || push(element));
    }
    if (!has_cached_value(*element.name)) return false;
    const ps_object& value = *element.name->cache_value;
    if (!value.executable()) [[likely]]
      return push(value);
    if (value.tag == kOperatorTag) return operate(value.op->shortcut);
    return left_.empty() && is_procedure(value) && go_on_with(value);
  }

  bool operate(Shortcut shortcut) {
    // A test is cheaper than a jump through a table, and loops over arrays are full of these two.
    if (shortcut == Shortcut::none) return false;
    if (shortcut == Shortcut::put) return put();
    if (shortcut == Shortcut::exch) return exch();
    switch (shortcut) {
      case Shortcut::pop:
        return has(1) && drop(1);
      case Shortcut::dup:
        return has(1) && push(operand(0));
      case Shortcut::index:
        return index();
      case Shortcut::get:
        return get();
      case Shortcut::add:
        return on_integers(PsType::integer, std::plus());
      case Shortcut::sub:
        return on_integers(PsType::integer, std::minus());
      case Shortcut::eq:
        return on_integers(PsType::boolean, std::equal_to());
      case Shortcut::ne:
        return on_integers(PsType::boolean, std::not_equal_to());
      case Shortcut::lt:
        return on_integers(PsType::boolean, std::less());
      case Shortcut::le:
        return on_integers(PsType::boolean, std::less_equal());
      case Shortcut::gt:
        return on_integers(PsType::boolean, std::greater());
      case Shortcut::ge:
        return on_integers(PsType::boolean, std::greater_equal());
      default:
        return false;
    }
  }

  // ---------------------------------------------------------------- the operand stack

  ps_object& operand(int n) const { return next_[-1 - n]; }
  bool has(int n) const { return next_ - n >= operand_stack.base; }
  // No shortcut pushes more than one object, so room is asked for once for a whole procedure.
  bool has_room_for(ptrdiff_t elements) const { return next_ + elements <= operand_stack.end; }

  bool push(const ps_object& object) {
    *next_++ = object;
    return true;
  }
  bool drop(int n) {
    next_ -= n;
    return true;
  }

  // ---------------------------------------------------------------- the operators
  // Where the type of the lowest operand is asked for, the stack's guards stand in for a count.

  bool exch() {
    if (!has(2)) return false;
    std::swap(operand(0), operand(1));
    return true;
  }

  bool index() {
    ps_object& place = operand(0);
    if (place.tag != ps_tag(PsType::integer) || place.integer < 0 ||
        place.integer >= &place - operand_stack.base) {
      return false;
    }
    place = operand(place.integer + 1);
    return true;
  }

  static bool is_element(const ps_object& array, const ps_object& index) {
    return array.tag == ps_tag(PsType::array, kUnlimited) && index.tag == ps_tag(PsType::integer) &&
           static_cast<uint32_t>(index.integer) < array.length;
  }

  bool get() {
    ps_object &array = operand(1), &index = operand(0);
    if (!is_element(array, index)) return false;
    array = array.array[index.integer];
    return drop(1);
  }

  // Into local VM, which may hold anything, and over an element that needs no saving.
  bool put() {
    const ps_object &array = operand(2), &index = operand(1);
    if (!is_element(array, index) || array.global()) return false;
    ps_object& element = array.array[index.integer];
    if (element.level() < vm->save_level) return false;
    store_element(element, operand(0), vm_flags(false));
    return drop(3);
  }

  template <typename Function>
  bool on_integers(PsType type, Function function) {
    if (!plain_integers(operand(1), operand(0))) return false;
    const int64_t result = function(int64_t{operand(1).integer}, int64_t{operand(0).integer});
    if (result != static_cast<int32_t>(result)) return false;
    store_whole(operand(1), type, static_cast<int32_t>(result));
    return drop(1);
  }

  // ---------------------------------------------------------------- calls and choices

  static bool is_procedure(const ps_object& object) {
    constexpr uint8_t kOfNoAccount = (kUnlimited ^ kReadOnly) | 1;  // writable, packed
    return (object.tag & ~kOfNoAccount) == ps_tag(PsType::array, kReadOnly, true);
  }

  // In the place of the procedure that ends with it. That may go on for ever, hence the poll.
  bool go_on_with(const ps_object& procedure) {
    if (poll_due() || !has_room_for(procedure.length)) return false;
    left_ = Elements(procedure);
    *procedure_ = procedure;
    return true;
  }

  static bool is_operator(const ps_object& element, Shortcut shortcut) {
    return element.tag == kOperatorTag && element.op->shortcut == shortcut;
  }

  // The branches of an `if` or `ifelse` that stand just before it need not be pushed.
  bool choose(const ps_object& then) {
    if (left_.empty() || operand(0).tag != ps_tag(PsType::boolean)) return false;
    const bool condition = operand(0).integer;
    const ps_object& behind = *left_.first;
    if (is_operator(behind, Shortcut::if_)) {
      if (condition) return left_.size() == 1 && go_on_with(then) && drop(1);
      ++left_.first;
      return drop(1);
    }
    if (left_.size() != 2 || !is_operator(left_.first[1], Shortcut::ifelse)) return false;
    return is_procedure(behind) && (condition ? go_on_with(then) : go_on_with(behind)) && drop(1);
  }

  ps_object* const procedure_;
  Elements left_;
  ps_object* next_ = operand_stack.next;
};

// Apart, to have all registers to itself.
[[gnu::noinline, gnu::flatten]] inline Elements take_rounds(ps_object* procedure, Elements left) {
  return Shortcuts(procedure, left).finish_loop();
}

// What remains to be run of `procedure`, the top of the execution stack, once the shortcuts at the
// front of `left` have been taken.
inline Elements take_shortcuts(ps_object* procedure, Elements left) {
  left = Shortcuts(procedure, left).finish_procedure();
  const ps_object& below = procedure[-1];
  bool counting = below.op == &built_in_operators[sys::xfastfori] && below.is(PsType::continuation);
  return left.empty() && counting ? take_rounds(procedure, left) : left;
}

}  // namespace rip
