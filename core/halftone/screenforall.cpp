// The operator that tells a program which screens are in use, and what has become of them.
#include <algorithm>

#include "core/graphics/gstate.h"
#include "core/halftone/halftone_dictionary.h"
#include "core/halftone/spots/spot_lookup.h"
#include "core/interp/access.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"

namespace rip {
namespace {

// Calls a procedure for the screens in use, with the values that were asked for on the operand
// stack. The selector operand says which screens to tell of, whether to repeat shared forms, and
// which values to push. The list of places is complete before the first call, and each entry is
// looked up again by number and colorant name, because the procedure can change the table. The
// `reported` mark belongs to the form and not to the entry: it keeps a form that several entries
// share from being told twice, and lasts from one call of the operator to the next.
struct Selector {
  int report = sys::All;
  bool duplicate = false;
  // Pushed in this order, so the procedure finds the last one on top.
  std::vector<int> output = {sys::Frequency, sys::Angle, sys::SpotFunction, sys::ScreenIndex};
};

bool read_dictionary_selector(const ps_object& dictionary, Selector& selector) {
  constexpr DictKey kKeys[] = {{sys::Report, {PsType::name}, kRequired},
                               {sys::Duplicate, {PsType::boolean}, kRequired},
                               {sys::Output, {PsType::array, PsType::packed_array}, kRequired}};
  const ps_object* values[std::size(kKeys)];
  if (!readable(dictionary)) return raise_error(PsError::invalidaccess);
  if (!dictmatch(dictionary, kKeys, values)) return false;
  // Starts with an empty output, so that a dictionary gets just the values it names, in its order.
  // A name that means nothing is refused only when `push_value` meets it.
  selector = {values[0]->name->system_number, values[1]->integer != 0, {}};
  for (const ps_object& name : std::span(values[2]->array, values[2]->length)) {
    if (!name.is(PsType::name)) return raise_error(PsError::typecheck);
    selector.output.push_back(name.name->system_number);
  }
  return true;
}

bool read_selector(const ps_object& object, Selector& selector) {
  if (object.is(PsType::dict)) return read_dictionary_selector(object, selector);
  if (!object.is(PsType::boolean) && !object.is(PsType::integer))
    return raise_error(PsError::typecheck);
  // A boolean is read through the same field, as 0 or 1. Thus true means only new screens, 2 adds
  // the colour index on top of the other values, and 3 does both.
  if (object.integer < 0 || object.integer > 3) return raise_error(PsError::rangecheck);
  if (object.integer & 1) selector.report = sys::New;
  if (object.integer & 2) selector.output.push_back(sys::ColorIndex);
  return true;
}

// ---------------------------------------------------------------- what is told

ps_object spot_function_in(const ps_object& dictionary, const std::string& colorant) {
  HeldObjects held;
  halftone_members halftone;
  // A dictionary that cannot be read gives null in place of a spot function.
  if (!halftone_dictionary_read(dictionary, held, halftone)) return ps_null();
  return halftone.halftone_type5_member(colorant).spot.operands.spot_function;
}

ps_object spot_function_of(int32_t screen, const screen_entry& entry) {
  ps_object found = switchscreens_lookup(entry.form->key.name);
  gstates_forall([&](gstate_record& gstate) {
    // The first thing found is kept: neither a hit in the lookup by name nor one in an earlier
    // graphics state is replaced.
    if (!found.is(PsType::null)) return false;
    // The settings must be tested first, as a graphics state without them is not asked for its
    // screen.
    if (!gstate.colour.settings || screen_of(gstate) != screen) return true;
    const halftone_source& source = halftone_of(gstate).source;
    // Index 3 also serves process colorants of a higher index, since a source holds only four
    // screens.
    found = source.kind == HalftoneKind::dictionary
                ? source.dictionary
                : source.screens[std::min(process_index_of(entry.colorant_name), 3)].spot_function;
    return true;
  });
  // What was found may be a whole halftone, from which the member for this colorant still has to
  // be taken.
  return found.is(PsType::dict) ? spot_function_in(found, entry.colorant_name) : found;
}

bool push_name(std::string_view text) {
  name_record* name = cache_name(text.empty() ? "Unknown" : text);
  return name && push_operand(ps_name(name));
}

bool push_value(int key, int32_t screen, const screen_entry& entry) {
  const halftone_form& form = *entry.form;
  const bool spot = !form.has_thresholds();
  // A form with thresholds has no ruling or angle to tell, so it answers with 60 and 0, is of type
  // 3 and gives null for its spot function.
  const screen_description made = spot ? entry.description : screen_description{60, 0, 60, 0, 60};
  // clang-format off
  switch (key) {
    case sys::HalftoneName: return push_name(form.key.name);
    case sys::HalftoneType: return push_integer(spot ? 1 : 3);
    case sys::Frequency: return push_real(made.frequency);
    case sys::Angle: return push_real(made.angle);
    case sys::ActualFrequency: return push_real(made.actual_frequency);
    case sys::ActualAngle: return push_real(made.actual_angle);
    case sys::FrequencyDeviation: return push_real(made.deviated_frequency);
    case sys::FrequencyAccuracy: return push_real(made.frequency_inaccuracy);
    case sys::AngleAccuracy: return push_real(made.angle_inaccuracy);
    case sys::AccurateScreens: return push_boolean(form.key.accurate);
    case sys::SpotFunction: return push_operand(spot ? spot_function_of(screen, entry) : ps_null());
    case sys::HalftoneColor: return push_name(entry.colorant_name);
    case sys::ScreenIndex: return push_integer(screen_index_of(screen, entry));
    case sys::ColorIndex: return push_integer(entry.colorant);
    case sys::PatternScreen: return push_boolean(form.is_pattern());
    default: return raise_error(PsError::typecheck);
  }
  // clang-format on
}

// ---------------------------------------------------------------- the walk

struct Place {
  int32_t screen;
  std::string colorant;
};

// Those of the current screen and of the page. Saved graphics states keep theirs only for later.
template <typename Function>
void for_entries_in_use(Function&& each) {
  int32_t current = screen_of(*current_gstate);
  for (auto& [number, screen] : halftone_table()) {
    // One entry that has been used brings in all entries of its screen.
    bool used = std::ranges::any_of(screen.entries, &screen_entry::used);
    if (number != current && !used && !system_params.AdobeSetHalftone) continue;
    for (screen_entry& entry : screen.entries) {
      // The entry for the default colorant is not told to the procedure.
      if (entry.colorant != kDefaultColorant) each(number, entry);
    }
  }
}

std::vector<Place> places_to_report(int report) {
  int32_t current = screen_of(*current_gstate);
  auto taken = [&](int32_t screen) {
    return report == sys::All || report == sys::New ||
           (report == sys::Current && screen == current);
  };
  for_entries_in_use([&](int32_t screen, screen_entry& entry) {
    // The marks are set in a walk of their own, before any is cleared. In a single walk an unused
    // entry could mark a form again that a used one, sharing it, had just cleared. For New nothing
    // is marked here, so the marks of earlier calls decide; for Current the forms of other screens
    // are marked.
    entry.form->reported |= report == sys::All || !taken(screen);
  });
  std::vector<Place> places;
  for_entries_in_use([&](int32_t screen, screen_entry& entry) {
    if (!taken(screen)) return;
    // With All, the forms of unused entries keep their mark, so they are told only if duplicates
    // are wanted or a used entry shares the form.
    if (report == sys::Current || (report == sys::All && entry.used)) entry.form->reported = false;
    places.push_back({screen, entry.colorant_name});
  });
  return places;
}

// The procedure may have set other screens, or ended the page.
const screen_entry* entry_at(const Place& place) {
  const screen_record* screen = find_screen(place.screen);
  if (!screen) return nullptr;
  auto found = std::ranges::find(screen->entries, place.colorant, &screen_entry::colorant_name);
  return found == screen->entries.end() ? nullptr : &*found;
}

}  // namespace

bool op::screenforall() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  Selector selector;
  if (!read_selector(operand(0), selector)) return false;
  const ps_object procedure = operand(1);
  if (!procedure.is_array()) return raise_error(PsError::typecheck);
  if (procedure.access() < kExecuteOnly && !superexec_active)
    return raise_error(PsError::invalidaccess);
  // Once popped, the procedure is no longer kept by the operand stack, yet every turn of the loop
  // needs it.
  HeldObjects held;
  if (!held.hold(procedure)) return false;
  // Popped only after all checks, so that an error in them leaves both operands in place.
  pop_operands(2);
  for (const Place& place : places_to_report(selector.report)) {
    const screen_entry* entry = entry_at(place);
    // Tested at each turn and not when the list is made, because an earlier turn may have told the
    // same form under another colorant.
    if (!entry || (entry->form->reported && !selector.duplicate)) continue;
    // A pointer of its own, because the entry may be gone when the procedure returns and the form
    // is still to be marked.
    form_ptr form = entry->form;
    for (int key : selector.output) {
      if (!push_value(key, place.screen, *entry)) return false;
    }
    bool exited = false;
    // An `exit` in the procedure ends the walk with success, any other failure with false. In both
    // cases the form at hand stays unmarked and can still count as new.
    if (!push_execution(procedure) || !run_interpreter(1, &exited)) return exited;
    form->reported = true;
  }
  return true;
}

}  // namespace rip
