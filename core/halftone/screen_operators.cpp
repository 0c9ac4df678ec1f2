// The operators that set a halftone and give it back.
#include <algorithm>

#include "core/colour/color_refusal.h"
#include "core/colour/color_settings.h"
#include "core/graphics/gstate.h"
#include "core/halftone/halftone_dictionary.h"
#include "core/halftone/halftone_install.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/separation/separation_detection.h"

namespace rip {
namespace {

// Turns the operands of the halftone operators into a `halftone_source`, and the source in force
// back into operands. `setscreen` and `setcolorscreen` meet in `set_screens`, `sethalftone` joins
// them in `set_dictionary`, and all end in `set_halftone`, which removes nothing itself but passes
// on the number of operands. A source is either screens or a dictionary, and each can be asked for
// in the form of the other. Index 3 stands for gray and black, and is the one that serves where a
// program knows a single screen.
constexpr int kInkCount = 4, kGray = 3;
// The order matters: frequency, angle and spot function are taken by index 0, 1 and 2, as in
// `kComponentKeys`.
constexpr int kSingleKeys[3] = {sys::Frequency, sys::Angle, sys::SpotFunction};

const ps_object* type5_member(const ps_object& halftone, int ink) {
  static constexpr int kNames[2][kInkCount] = {{sys::Cyan, sys::Magenta, sys::Yellow, sys::Black},
                                               {sys::Red, sys::Green, sys::Blue, sys::Gray}};
  // For ink 0 this tries Cyan, then Red, then Default. An entry that is no dictionary is passed
  // over like a missing one.
  for (int name : {kNames[0][ink], kNames[1][ink], int{sys::Default}}) {
    const ps_object* member = dict_lookup(halftone, name);
    if (member && member->is(PsType::dict)) return member;
  }
  return nullptr;
}

// What describes a halftone to a program that knows only screens.
screen_operands screen_of_dictionary(const ps_object& halftone, int ink) {
  const ps_object* given_type = dict_lookup(halftone, sys::HalftoneType);
  int32_t type = given_type && given_type->is(PsType::integer) ? given_type->integer : 0;
  // Type 1 is always read, types 2 and 5 only with UseAllSetScreen. Without a holder, as for a
  // missing type, every number takes its absent value: frequency 60 and angle 0.
  const ps_object* holder = type == 1 ? &halftone : nullptr;
  if (system_params.UseAllSetScreen && type == 2) holder = &halftone;
  if (system_params.UseAllSetScreen && type == 5) holder = type5_member(halftone, ink);
  const int* keys = type == 2 ? kComponentKeys[ink] : kSingleKeys;
  auto number = [&](int key, double absent) {
    const ps_object* value = holder ? dict_lookup(*holder, key) : nullptr;
    return value && value->is_number() ? number_value(*value) : absent;
  };
  // The whole dictionary goes in the place of the spot function, by which `set_screens` knows it
  // again.
  return {number(keys[0], 60), number(keys[1], 0), halftone};
}

// Who sets back what the page setup has laid down asks for no screen. But its angle may also be the
// one that a job writes, and then as an integer.
bool sets_back_ground(const halftone_source& source) {
  if (!halftone_is_ground(source.dictionary)) return false;
  // Without `inherits` the dictionary was given by itself, and there are no frequency and angle to
  // compare.
  if (!source.inherits) return true;
  const screen_operands given = screen_of_dictionary(source.dictionary, kGray);
  const screen_operands& asked = source.screens[kGray];
  // The operands are still on the stack here, with the spot function on top and the angle below
  // it. `push_screens` pushes reals, so an angle of 45 that is an integer did not come from there
  // and counts as a request for a screen.
  const bool is_written = operand(1).is(PsType::integer);
  return !is_written && asked.frequency == given.frequency && asked.angle == given.angle;
}

bool set_halftone(const halftone_source& source, int operands) {
  if (!set_halftone_core(source, operands)) return false;
  // Noted only after the halftone has been set, so a refused one leaves no trace in the detection
  // of separations.
  sepdetect_note_screen();
  return true;
}

bool set_dictionary(halftone_source& source, const ps_object& dictionary, int operands) {
  if (!readable(dictionary)) return raise_error(PsError::invalidaccess);
  source.kind = HalftoneKind::dictionary;
  source.dictionary = dictionary;
  // Must follow the two lines above, since the comparison reads the dictionary from the source.
  source.of_setup = sets_back_ground(source);
  return set_halftone(source, operands);
}

// One screen for all inks, or four.
bool set_screens(int count) {
  if (!color_may_be_set(*current_gstate)) return false;
  if (operand_count() < 3 * count) return raise_error(PsError::stackunderflow);
  halftone_source source;
  source.kind = count == 1 ? HalftoneKind::one_screen : HalftoneKind::four_screens;
  int dictionaries = 0;
  for (int i = 0; i < kInkCount; ++i) {
    // With four screens cyan lies deepest: ink 0 has depth 9, so its frequency is operand 11, its
    // angle 10 and its spot function 9, while ink 3 has depth 0. With one screen all four inks
    // read the same three operands.
    int depth = count == 1 ? 0 : 3 * (kGray - i);
    if (!screen_operands_check(operand(depth + 2), operand(depth + 1), operand(depth),
                               source.screens[i])) {
      return false;
    }
    // A single screen is counted once for each ink, so the sum is 0 or 4. Only four screens can
    // give a mixture, which is a typecheck.
    dictionaries += operand(depth).is(PsType::dict);
  }
  if (dictionaries == 0) return set_halftone(source, 3 * count);
  // A dictionary in place of the spot function is what currentscreen gave for a halftone.
  if (dictionaries < kInkCount) return raise_error(PsError::typecheck);
  // Tells `sets_back_ground` that a frequency and an angle came along and must be compared as
  // well.
  source.inherits = true;
  return set_dictionary(source, operand(0), 3 * count);
}

bool push_screens(int first) {
  const halftone_source& source = halftone_of(*current_gstate).source;
  // If a push fails, everything pushed since here is popped again, so the operand stack is left as
  // it was found.
  int before = operand_count();
  for (int i = first; i < kInkCount; ++i) {
    screen_operands screen = source.kind == HalftoneKind::dictionary
                                 ? screen_of_dictionary(source.dictionary, i)
                                 : source.screens[i];
    if (push_real(screen.frequency) && push_real(screen.angle) &&
        push_operand(screen.spot_function))
      continue;
    pop_operands(operand_count() - before);
    return false;
  }
  return true;
}

// The dictionary that would have set the screens in force.
bool dictionary_of_screens(const halftone_state& state, ps_object& halftone) {
  // A global dictionary must not refer to local objects, so it is made in global memory only if
  // the halftone refers to none.
  VmMode mode(vm->global && !halftone_state_refers_local(state));
  bool single = state.source.kind == HalftoneKind::one_screen;
  // Room for the type and three entries a screen: 4 for one screen, 13 for four.
  if (!dict_create(single ? 4 : 3 * kInkCount + 1, halftone) ||
      !dict_insert_name(halftone, sys::HalftoneType, ps_integer(single ? 1 : 2))) {
    return false;
  }
  for (int i = single ? kGray : 0; i < kInkCount; ++i) {
    const screen_operands& screen = state.source.screens[i];
    const int* keys = single ? kSingleKeys : kComponentKeys[i];
    if (!dict_insert_name(halftone, keys[0], ps_real(screen.frequency)) ||
        !dict_insert_name(halftone, keys[1], ps_real(screen.angle)) ||
        !dict_insert_name(halftone, keys[2], screen.spot_function)) {
      return false;
    }
  }
  return true;
}

// From now on the halftone counts as set by the dictionary.
bool adopt_dictionary(const ps_object& dictionary) {
  // Changes are made to a copy, which `halftone_state_change` then puts in force. The screens in
  // it stay as they are.
  halftone_state state = halftone_of(*current_gstate);
  state.source.kind = HalftoneKind::dictionary;
  state.source.dictionary = dictionary;
  return halftone_state_change(*current_gstate, std::move(state));
}

}  // namespace

// Unlike `currenthalftone`, this leaves the graphics state alone, so screens get a newly made
// dictionary at each call.
bool halftone_dictionary_of(const gstate_record& gstate, ps_object& halftone) {
  const halftone_state& state = halftone_of(gstate);
  if (state.source.kind != HalftoneKind::dictionary) return dictionary_of_screens(state, halftone);
  halftone = state.source.dictionary;
  return true;
}

namespace op {

bool setscreen() {
  return set_screens(1);
}
bool setcolorscreen() {
  return set_screens(kInkCount);
}
bool currentscreen() {
  return push_screens(kGray);
}
bool currentcolorscreen() {
  return push_screens(0);
}

bool sethalftone() {
  if (!color_may_be_set(*current_gstate)) return false;
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::dict)) return raise_error(PsError::typecheck);
  halftone_source source;
  return set_dictionary(source, operand(0), 1);
}

bool currenthalftone() {
  const halftone_state& state = halftone_of(*current_gstate);
  if (state.source.kind == HalftoneKind::dictionary) return push_operand(state.source.dictionary);
  ps_object halftone;
  // Once adopted, the dictionary is the source itself, and the next call pushes the same one
  // instead of making another. `state` is not read after the adoption, which may have replaced
  // what it refers to.
  return dictionary_of_screens(state, halftone) &&
         (!system_params.AdobeCurrentHalftone || adopt_dictionary(halftone)) &&
         push_operand(halftone);
}

}  // namespace op
}  // namespace rip
