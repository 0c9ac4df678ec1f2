// The table that binds the built-in functions to their names.
#include <utility>

#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/shadow.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Operators that are not listed get none and are always called through their function. The table's
// rows for continuations and unbuilt operators do not ask here and take the same default.
constexpr Shortcut shortcut_of(int number) {
  constexpr std::pair<int, Shortcut> kShortcuts[] = {
      {sys::pop, Shortcut::pop},      {sys::exch, Shortcut::exch}, {sys::dup, Shortcut::dup},
      {sys::index, Shortcut::index},  {sys::get, Shortcut::get},   {sys::put, Shortcut::put},
      {sys::add, Shortcut::add},      {sys::sub, Shortcut::sub},   {sys::eq, Shortcut::eq},
      {sys::ne, Shortcut::ne},        {sys::lt, Shortcut::lt},     {sys::le, Shortcut::le},
      {sys::gt, Shortcut::gt},        {sys::ge, Shortcut::ge},     {sys::if_, Shortcut::if_},
      {sys::ifelse, Shortcut::ifelse}};
  for (const auto& [owner, shortcut] : kShortcuts) {
    if (owner == number) return shortcut;
  }
  return Shortcut::none;
}

// Gives a known but unbuilt operator something to call, so that running it raises an error. Its
// address also marks such rows for has_operator.
bool unbuilt() {
  return raise_error(PsError::undefined);
}

// A loop's continuation goes by the name of the loop.
bool has_operator(int number) {
  const operator_entry& entry = built_in_operators[number];
  // A continuation's row carries the name of its loop, which is not the name of its own number, so
  // the last test turns it away.
  return entry.function && entry.function != unbuilt && entry.name == system_name(number);
}

}  // namespace

// Each macro must yield exactly one row, because a row's index is the number of the name. Plain
// names and gaps therefore get empty rows; leaving one out would shift every operator behind it.
operator_entry operator_table[sys::kCount] = {
#define NAME(identifier, text, flags) {},
#define GAP(number) {},
#define OPERATOR(identifier, text, flags) \
  {op::identifier, &system_names[sys::identifier], shortcut_of(sys::identifier)},
#define UNBUILT(identifier, text, flags) {unbuilt, &system_names[sys::identifier]},
#define CONTINUATION(identifier, text, flags, public_name) \
  {op::identifier, &system_names[sys::public_name]},
#include "core/interp/system_names.def"
};

// The boot files bind the operators with it.
bool op::m_op() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::integer)) return raise_error(PsError::typecheck);
  int32_t number = operand(0).integer;
  // The range is tested before has_operator uses the number as an index.
  if (number < 0 || number >= sys::kCount || !has_operator(number)) {
    return raise_error(PsError::rangecheck);
  }
  // The operator object replaces the integer in place, so the stack keeps its depth.
  operand(0) = ps_operator(number);
  return true;
}

}  // namespace rip
