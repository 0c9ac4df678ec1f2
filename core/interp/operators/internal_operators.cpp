// `internaldict`, and the operators that are procedures in it.
#include "core/interp/internal_operators.h"

#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

constexpr int32_t kInternalDictKey = 1183615869;  // published, so that fonts can get at it

// The procedures can count on their operands, so that an error names the operator.
bool run_internal(int system_name, int operands) {
  if (!has_operands(operands)) return raise_error(PsError::stackunderflow);
  const ps_object* procedure = dict_lookup(internaldict, system_name);
  return procedure ? execute_object(*procedure, false) : raise_error(PsError::undefined);
}

}  // namespace

bool internal_operator_define(std::string_view name, operator_entry& entry) {
  entry.name = cache_name(name);
  ps_object object = ps_simple(kOperatorTag);
  object.op = &entry;
  return entry.name && dict_insert_name(internaldict, ps_name(entry.name), object);
}

namespace op {

bool internaldict() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::integer)) return raise_error(PsError::typecheck);
  if (operand(0).integer != kInternalDictKey) return raise_error(PsError::invalidaccess);
  operand(0) = rip::internaldict;
  return true;
}

bool findcolorrendering() {
  return run_internal(sys::findcolorrendering, 1);
}
bool findcolorrenderingintent() {
  return run_internal(sys::findcolorrenderingintent, 1);
}

}  // namespace op
}  // namespace rip
