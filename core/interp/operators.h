// The operator table and the functions behind it. An operator takes its operands from the operand
// stack and answers false when a PostScript error is pending or the run is unwinding.
#pragma once

#include "core/interp/names.h"

namespace rip {

namespace op {
#define OPERATOR(identifier, text, flags) [[nodiscard]] bool identifier();
#include "core/interp/system_names.def"
}  // namespace op

// What the execution loop tries before it calls an operator: see shortcuts.h.
enum class Shortcut : uint8_t {
  none,
  pop,
  exch,
  dup,
  index,
  get,
  put,
  add,
  sub,
  eq,
  ne,
  lt,
  le,
  gt,
  ge,
  if_,
  ifelse
};

struct operator_entry {
  bool (*function)();
  name_record* name;                   // as errors report it
  Shortcut shortcut = Shortcut::none;  // goes with the built-in function alone
};

constexpr uint8_t kOperatorTag = ps_tag(PsType::operator_, 0, true);

// By the numbers of their names; names without an operator have no function.
extern operator_entry operator_table[sys::kCount];

inline ps_object ps_operator(int number) {
  ps_object object = ps_simple(kOperatorTag);
  object.op = &operator_table[number];
  return object;
}

}  // namespace rip
