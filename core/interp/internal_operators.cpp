// `internaldict`, and the operators that are procedures in it.
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Gives out the internal dictionary for a key, and runs the operators for resources, fonts and
// color rendering as procedures from it. Each of these passes the number of its system name to
// run_internal, which looks the procedure up anew at each call. Operands are not checked here, but
// left to the procedure.
constexpr int32_t kInternalDictKey = 1183615869;  // published, so that fonts can get at it

bool run_internal(int system_name) {
  const ps_object* procedure = dict_lookup(internaldict, system_name);
  return procedure ? execute_object(*procedure, false) : raise_error(PsError::undefined);
}

}  // namespace

namespace op {

bool internaldict() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::integer)) return raise_error(PsError::typecheck);
  if (operand(0).integer != kInternalDictKey) return raise_error(PsError::invalidaccess);
  // Replaces the key in place, so the stack keeps its depth. Without `rip::` the name would mean
  // this function, not the dictionary.
  operand(0) = rip::internaldict;
  return true;
}

bool findresource() {
  return run_internal(sys::findresource);
}
bool defineresource() {
  return run_internal(sys::defineresource);
}
bool undefineresource() {
  return run_internal(sys::undefineresource);
}
bool resourcestatus() {
  return run_internal(sys::resourcestatus);
}
bool resourceforall() {
  return run_internal(sys::resourceforall);
}
bool definefont() {
  return run_internal(sys::definefont);
}
bool findcolorrendering() {
  return run_internal(sys::findcolorrendering);
}
bool findcolorrenderingintent() {
  return run_internal(sys::findcolorrenderingintent);
}

}  // namespace op
}  // namespace rip
