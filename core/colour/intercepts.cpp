// The operators that set and show the intercept spaces.
#include "core/colour/intercepts.h"

#include "core/colour/cie/cie_space.h"
#include "core/colour/color_settings.h"
#include "core/colour/named_colors.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Keeps the spaces that replace device spaces in a table of slots, whose order must match the enum
// in intercept_spaces, since both operators index it by slot. setinterceptcolorspace edits a copy
// of the intercepts in force and stores it only when the whole dictionary has passed, so a bad
// entry changes nothing. currentinterceptcolorspace builds a dictionary with the same keys, which
// can be handed back to set the same intercepts again.
constexpr struct {
  sys::Number key;
  int components;
} kSlots[intercept_spaces::kSlots] = {
    {sys::DeviceGray, 1},      {sys::DeviceRGB, 3},     {sys::DeviceCMYKPicture, 4},
    {sys::DeviceCMYKOther, 4}, {sys::PhotoshopGray, 1}, {sys::PhotoshopRGB, 3},
    {sys::PhotoshopCMYK, 4},   {sys::NamedColor, 0},
};

// Null passes for every slot and clears it. Any other space must have the slot's component count:
// a three-component space under DeviceGray is a typecheck.
bool check_slot(int slot, const ps_object& value) {
  if (value.is(PsType::null)) return true;
  if (slot == intercept_spaces::kNamedColor) {
    return is_array_of_names(value) || raise_error(PsError::typecheck);
  }
  SpaceKind kind;
  int components;
  if (!color_space_lookup(value, kind, components)) return false;
  if (components != kSlots[slot].components) return raise_error(PsError::typecheck);
  return cie_space_check(value, kind);
}

}  // namespace

const ps_object& intercept_spaces::for_device(SpaceKind device, bool image) const {
  if (device == SpaceKind::device_cmyk) return spaces[image ? kCmykPicture : kCmykOther];
  // A kind that is neither CMYK nor RGB falls through to the gray slot.
  return spaces[device == SpaceKind::device_rgb ? kRgb : kGray];
}

const ps_object& intercept_spaces::for_photoshop(SpaceKind device) const {
  if (device == SpaceKind::device_cmyk) return spaces[kPhotoshopCmyk];
  return spaces[device == SpaceKind::device_rgb ? kPhotoshopRgb : kPhotoshopGray];
}

namespace op {

bool setinterceptcolorspace() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object dict = operand(0);
  if (!dict.is(PsType::dict)) return raise_error(PsError::typecheck);
  if (!readable(dict)) return raise_error(PsError::invalidaccess);
  // Starting from the current values lets keys that the dictionary lacks keep theirs.
  intercept_spaces wanted = current_gstate->colour.settings->intercepts;
  const ps_object* value;
  if (!dictmatch_key(dict, {sys::Black, {PsType::boolean}}, value)) return false;
  if (value) wanted.black = value->integer;
  for (int slot = 0; slot < intercept_spaces::kSlots; ++slot) {
    value = dict_lookup(dict, kSlots[slot].key);
    if (!value) continue;
    if (!check_slot(slot, *value)) return false;
    wanted.spaces[size_t(slot)] = *value;
  }
  color_settings* settings = color_settings_for_change(*current_gstate);
  if (!settings) return false;
  settings->intercepts = wanted;
  // Popped last, so that after an error the dictionary is still on the stack.
  pop_operands(1);
  return true;
}

bool currentinterceptcolorspace() {
  const intercept_spaces& intercepts = current_gstate->colour.settings->intercepts;
  ps_object dict;
  // Eight slots and Black make nine entries.
  if (!dict_create(intercept_spaces::kSlots + 1, dict)) return false;
  for (int slot = 0; slot < intercept_spaces::kSlots; ++slot) {
    if (!dict_insert(dict, sys_name(kSlots[slot].key), intercepts.spaces[size_t(slot)])) {
      return false;
    }
  }
  return dict_insert_name(dict, sys::Black, ps_boolean(intercepts.black)) && push_operand(dict);
}

}  // namespace op
}  // namespace rip
