// Colorants that a job makes known to its pages, or takes away from them.
#include "core/colour/color_setup.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"
#include "core/separation/colorant_set.h"

namespace rip {

namespace {

bool colorant_operand(std::string_view& name) {
  constexpr size_t kLongestName = 127;
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object& object = operand(0);
  if (object.is(PsType::name)) {
    name = object.name->text();
  } else if (object.is(PsType::string)) {
    if (!readable(object)) return raise_error(PsError::invalidaccess);
    name = string_text(object);
  } else {
    return raise_error(PsError::typecheck);
  }
  if (name.size() > kLongestName) return raise_error(PsError::limitcheck);
  return current_gstate->colorants || raise_error(PsError::configurationerror);
}

}  // namespace

bool op::addtoseparationcolornames() {
  std::string_view name;
  if (!colorant_operand(name)) return false;
  bool special = name == "All" || name == "None";
  if (!special && !colorant_add(*current_gstate->colorants, name)) {
    return raise_error(PsError::limitcheck);
  }
  color_setup_changed = true;
  pop_operands(1);
  return true;
}

bool op::removefromseparationcolornames() {
  std::string_view name;
  if (!colorant_operand(name)) return false;
  if (!colorant_remove(*current_gstate->colorants, name)) return raise_error(PsError::rangecheck);
  color_setup_changed = true;
  pop_operands(1);
  return true;
}

}  // namespace rip
