// The operators of screens. They check what they are given, keep it and give it back.
#include <algorithm>

#include "core/colour/color_refusal.h"
#include "core/colour/color_settings.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

constexpr int kInks = color_settings::kTransfers;

bool install_halftone(const ps_object& halftone) {
  if (!readable(halftone)) return raise_error(PsError::invalidaccess);
  const ps_object* type = dict_lookup(halftone, sys::HalftoneType);
  if (!type) return raise_error(PsError::undefined);
  if (!type->is(PsType::integer)) return raise_error(PsError::typecheck);
  color_settings* settings = color_settings_for_change(*current_gstate);
  if (settings) settings->halftone = halftone;
  return settings != nullptr;
}

// A triple whose last operand lies `depth` below the top.
bool read_screen(int depth, screen_operands& screen) {
  screen = {operand(depth + 2), operand(depth + 1), operand(depth)};
  if (!screen.frequency.is_number() || !screen.angle.is_number()) {
    return raise_error(PsError::typecheck);
  }
  const ps_object& spot = screen.spot_function;
  if (spot.is(PsType::dict)) return true;
  bool number_or_name = spot.is_number() || spot.is(PsType::name);
  if (!number_or_name && !spot.executable()) return raise_error(PsError::typecheck);
  return number_value(screen.frequency) >= 1e-5 || raise_error(PsError::rangecheck);
}

// One screen for all inks, or four.
bool set_screens(int count) {
  if (!color_may_be_set(*current_gstate)) return false;
  if (operand_count() < 3 * count) return raise_error(PsError::stackunderflow);
  screen_operands screens[kInks];
  int halftones = 0;
  for (int i = 0; i < kInks; ++i) {
    int depth = count == 1 ? 0 : 3 * (kInks - 1 - i);
    if (!read_screen(depth, screens[i])) return false;
    halftones += screens[i].spot_function.is(PsType::dict);
  }
  // A dictionary in place of the spot function is what currentscreen gave for a halftone.
  if (halftones > 0 && halftones < kInks) return raise_error(PsError::typecheck);
  if (halftones > 0) {
    if (!install_halftone(screens[color_settings::kGray].spot_function)) return false;
  } else {
    color_settings* settings = color_settings_for_change(*current_gstate);
    if (!settings) return false;
    std::copy_n(screens, kInks, settings->screens);
    settings->halftone = ps_null();
  }
  pop_operands(3 * count);
  return true;
}

// What describes a halftone to a program that knows only screens.
screen_operands screen_of_halftone(const ps_object& halftone) {
  const ps_object* frequency = dict_lookup(halftone, sys::Frequency);
  const ps_object* angle = dict_lookup(halftone, sys::Angle);
  return {frequency ? *frequency : ps_integer(60), angle ? *angle : ps_integer(0), halftone};
}

bool push_screens(int first) {
  const color_settings& settings = *current_gstate->colour.settings;
  int before = operand_count();
  for (int i = first; i < kInks; ++i) {
    screen_operands screen = settings.halftone.is(PsType::dict)
                                 ? screen_of_halftone(settings.halftone)
                                 : settings.screens[i];
    if (push_operand(screen.frequency) && push_operand(screen.angle) &&
        push_operand(screen.spot_function)) {
      continue;
    }
    pop_operands(operand_count() - before);
    return false;
  }
  return true;
}

// The dictionary that would have set the screens in force.
bool halftone_of_screens(const color_settings& settings, ps_object& halftone) {
  static constexpr int kKeys[kInks][3] = {
      {sys::RedFrequency, sys::RedAngle, sys::RedSpotFunction},
      {sys::GreenFrequency, sys::GreenAngle, sys::GreenSpotFunction},
      {sys::BlueFrequency, sys::BlueAngle, sys::BlueSpotFunction},
      {sys::GrayFrequency, sys::GrayAngle, sys::GraySpotFunction}};
  if (!dict_create(3 * kInks + 1, halftone) ||
      !dict_insert_name(halftone, sys::HalftoneType, ps_integer(2))) {
    return false;
  }
  for (int i = 0; i < kInks; ++i) {
    const screen_operands& screen = settings.screens[i];
    if (!dict_insert_name(halftone, kKeys[i][0], screen.frequency) ||
        !dict_insert_name(halftone, kKeys[i][1], screen.angle) ||
        !dict_insert_name(halftone, kKeys[i][2], screen.spot_function)) {
      return false;
    }
  }
  halftone.dict->header.set_access(kReadOnly);
  return true;
}

}  // namespace

namespace op {

bool setscreen() {
  return set_screens(1);
}
bool setcolorscreen() {
  return set_screens(kInks);
}
bool currentscreen() {
  return push_screens(color_settings::kGray);
}
bool currentcolorscreen() {
  return push_screens(0);
}

bool sethalftone() {
  if (!color_may_be_set(*current_gstate)) return false;
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::dict)) return raise_error(PsError::typecheck);
  if (!install_halftone(operand(0))) return false;
  pop_operands(1);
  return true;
}

bool currenthalftone() {
  const color_settings& settings = *current_gstate->colour.settings;
  ps_object halftone = settings.halftone;
  if (!halftone.is(PsType::dict) && !halftone_of_screens(settings, halftone)) return false;
  return push_operand(halftone);
}

}  // namespace op
}  // namespace rip
