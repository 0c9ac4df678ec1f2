// The table that binds the built-in functions to the first system names.
#include <utility>

#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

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

}  // namespace

operator_entry operator_table[kOperatorCount] = {
#define OPERATOR(function) {op::function, &system_names[sys::function], shortcut_of(sys::function)},
#define CONTINUATION(function, public_name) {op::function, &system_names[sys::public_name]},
#define NO_OPERATOR() {nullptr, nullptr},
#include "core/interp/operators.def"
#undef OPERATOR
#undef CONTINUATION
#undef NO_OPERATOR
};

// The boot files bind the operators with it.
bool op::m_op() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::integer)) return raise_error(PsError::typecheck);
  int32_t number = operand(0).integer;
  if (number < 0 || number >= kOperatorCount || !operator_is_built(number)) {
    return raise_error(PsError::rangecheck);
  }
  operand(0) = ps_operator(number);
  return true;
}

}  // namespace rip
