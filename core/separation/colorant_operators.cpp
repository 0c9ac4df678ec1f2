// Colorants that a job makes known to its pages, takes away from them, or maps to others.
#include "core/colour/color_setup.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/ink_names.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"
#include "core/separation/added_colorants.h"
#include "core/separation/colorant_set.h"

namespace rip {

namespace {

// The length is that of the text as it was given, before ink_name_text works on it: 127 characters
// pass, 128 raise limitcheck. Names need no access check, but strings do.
bool read_colorant_name(const ps_object& object, std::string& name) {
  constexpr size_t kLongestName = 127;
  if (!object.is(PsType::name) && !object.is(PsType::string)) {
    return raise_error(PsError::typecheck);
  }
  if (object.is(PsType::string) && !readable(object)) return raise_error(PsError::invalidaccess);
  if (name_or_string_text(object).size() > kLongestName) return raise_error(PsError::limitcheck);
  name = ink_name_text(object);
  return true;
}

// Leaves the operand on the stack, so that it is still there after an error; the operators pop it
// when all has gone well. Once this is true, current_gstate->colorants may be dereferenced.
bool colorant_operand(std::string& name) {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  return read_colorant_name(operand(0), name) &&
         (current_gstate->colorants || raise_error(PsError::configurationerror));
}

// One that a mapping may have.
bool mapped_colorant(const ps_object& object, std::string& name) {
  // These two are answered by page_colorant before it looks for a number, so they can't be entries
  // in a list of inks.
  if (!read_colorant_name(object, name)) return false;
  return (name != "All" && name != "None") || raise_error(PsError::typecheck);
}

// Thousands of customers have names of their own for a shop's inks. More are a job gone wild.
constexpr size_t kMostMappings = 1 << 16;

// Without a set it only checks.
bool map_colorant(const ps_object& key, const ps_object& list, colorant_set* set) {
  const bool cleared = list.is(PsType::null);
  std::string colorant, name;
  if (!mapped_colorant(key, colorant)) return false;
  if (!cleared && !list.is_array()) return raise_error(PsError::typecheck);
  // The limits don't hold for null, so a mapping can still be cleared when the set is full. An
  // empty array clears as well, but has to pass them.
  const bool is_full = set && set->mappings.size() >= kMostMappings;
  if (!cleared && (is_full || list.length > kMostColorants)) {
    return raise_error(PsError::limitcheck);
  }
  std::vector<int32_t> inks(cleared ? 0 : list.length);
  for (size_t i = 0; i < inks.size(); ++i) {
    if (!mapped_colorant(list.array[i], name)) return false;
    // Names that the set doesn't know are entered as reserved. A negative number means that the
    // set has no room for another; the checking pass uses 0 instead and can't meet that limit.
    inks[i] = set ? colorant_set_index_add(*set, name) : 0;
    if (inks[i] < 0) return raise_error(PsError::limitcheck);
  }
  // Comes last, so that a list that fails halfway leaves the colorant's old mapping as it was.
  if (set) colorant_mapping_set(*set, colorant, std::move(inks), true);
  return true;
}

}  // namespace

// any plaincolorantname any: the name of an ink as plates have it. Anything else stays as it is.
bool op::plaincolorantname() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (operand(0).is(PsType::string) && !readable(operand(0))) {
    return raise_error(PsError::invalidaccess);
  }
  return respell_ink(operand(0));
}

// dict name findcolorantentry value true | false
bool op::findcolorantentry() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object &dict = operand(1), &name = operand(0);
  if (!dict.is(PsType::dict) || !(name.is(PsType::name) || name.is(PsType::string))) {
    return raise_error(PsError::typecheck);
  }
  if (!readable(dict) || (name.is(PsType::string) && !readable(name))) {
    return raise_error(PsError::invalidaccess);
  }
  const ps_object* value = ink_lookup(dict, name_or_string_text(name));
  // When found, the value takes the place of the dictionary and the boolean that of the name. When
  // not, the name is popped and the boolean below overwrites the dictionary, which leaves a lone
  // false.
  value ? void(operand(1) = *value) : pop_operands(1);
  operand(0) = ps_boolean(value);
  return true;
}

// The empty name, All and None are accepted and add nothing, but are popped like others.
bool op::addtoseparationcolornames() {
  std::string name;
  if (!colorant_operand(name)) return false;
  const bool special = name.empty() || name == "All" || name == "None";
  // Must come before the change, as the copy made here is what take_back_changes returns to.
  colorant_set_keep(*current_gstate->colorants);
  if (!special && !colorant_name_spot(*current_gstate->colorants, name)) return false;
  color_setup_changed = true;
  pop_operands(1);
  return true;
}

// A name that the set doesn't know raises rangecheck. All is accepted and takes every colorant
// away.
bool op::removefromseparationcolornames() {
  std::string name;
  if (!colorant_operand(name)) return false;
  colorant_set_keep(*current_gstate->colorants);
  if (!colorant_remove(*current_gstate->colorants, name)) return raise_error(PsError::rangecheck);
  color_setup_changed = true;
  pop_operands(1);
  return true;
}

// Goes through the dictionary twice. The first pass has no set and only checks, so a wrong type in
// the last entry is found before the first entry is mapped. The limits on mappings and names held
// by the set can show only in the second.
bool op::setcolorantmapping() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::dict)) return raise_error(PsError::typecheck);
  if (!readable(operand(0))) return raise_error(PsError::invalidaccess);
  if (!current_gstate->colorants) return raise_error(PsError::configurationerror);
  color_setup_changed = true;
  colorant_set_keep(*current_gstate->colorants);
  // The cast gives both items in the braces one type, without which the loop wouldn't compile.
  for (colorant_set* set : {static_cast<colorant_set*>(nullptr), current_gstate->colorants}) {
    auto map = [set](const ps_object& key, const ps_object& list) {
      return map_colorant(key, list, set);
    };
    if (!dict_each(operand(0), map)) return false;
  }
  pop_operands(1);
  return true;
}

}  // namespace rip
