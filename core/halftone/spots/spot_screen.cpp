// Settling the ruling, the angle and the cell, and finding or making the form for them.
#include "core/halftone/spots/spot_screen.h"

#include <cmath>

#include "core/colour/functions/function.h"
#include "core/graphics/gstate.h"
#include "core/graphics/page_frame.h"
#include "core/halftone/degrees.h"
#include "core/halftone/form_store.h"
#include "core/halftone/screen_log.h"
#include "core/halftone/spots/accurate_search.h"
#include "core/halftone/spots/builtin_spots.h"
#include "core/halftone/spots/cell_sampling.h"
#include "core/halftone/spots/dispersed_screens.h"
#include "core/halftone/spots/spot_lookup.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/operands.h"
#include "core/interp/operators/bind.h"
#include "core/interp/operators/procedure_match.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"
#include "core/interp/vm.h"
#include "core/separation/colorant_set.h"
#include "core/separation/separation_detection.h"

namespace rip {
namespace {

// Turns a requested frequency, angle and spot function into a form with its centre and
// description. A Plan is filled step by step: overrides, technique, search, cell and levels. These
// complete the key, so no form may be looked up before them. A form is sought among those of the
// function, then in memory and on disk, and is sampled last of all. Each request is first tried as
// a pattern, and the ordinary path runs only when that gives no form; both share the Function
// record that resolve keeps.
constexpr double kSmall = 1e-5;

// A screen in the making.
struct Plan {
  device_resolution resolution = {page_frame.resolution_x, page_frame.resolution_y};
  screen_description description;
  double zero_adjust = 0;  // the share by which the ruling is set off from that of the others
  form_key key;
  spot_source source;
};

// ---------------------------------------------------------------- ruling and angle

double normal_angle(double angle) {
  // 450 becomes 90, while an angle beyond 2147483648 either way is replaced by 45.
  return std::abs(angle) > 2147483648.0 ? 45 : reduce_angle(angle, 360);
}

double with_page_rotation(double angle) {
  return normal_angle(system_params.ScreenRotate ? angle + current_gstate->device.rotation : angle);
}

// Runs a procedure that finds the frequency and the angle on the stack and must leave two numbers
// in their place.
bool screen_changes_apply(const ps_object& procedure, screen_description& screen) {
  double pair[2];
  if (!push_real(screen.frequency) || !push_real(screen.angle) ||
      !execute_object(procedure, true) || !get_number_operands(pair)) {
    return false;
  }
  pop_operands(2);
  screen.frequency = pair[0];
  screen.angle = pair[1];
  // The comparison also fails for a NaN, which then raises the error as a frequency near zero
  // does.
  return screen.frequency >= kSmall || raise_error(PsError::rangecheck);
}

// The order matters: the changes procedure sees the frequency and angle already overridden, the
// page rotation is added to its result, and snapping and the comparison with the set angle work on
// the rotated angle.
bool apply_overrides(const spot_request& request, std::string_view colorant, Plan& plan) {
  screen_description& screen = plan.description;
  if (request.override_frequency && system_params.OverrideFrequency > 0) {
    screen.frequency = system_params.OverrideFrequency;
  }
  std::optional<screen_angle> own =
      colorant_set_screen_angle(page_colorants(*current_gstate), colorant);
  if (own && request.override_angle && own->overrides) screen.angle = own->angle;
  if (!request.changes.is(PsType::null) && !screen_changes_apply(request.changes, screen))
    return false;
  screen.angle = with_page_rotation(screen.angle);

  plan.key.accurate = system_params.AccurateScreens && !request.double_screens;
  // Without accurate screens the angle is not snapped and the ruling is not set off.
  if (!plan.key.accurate) return true;
  if (system_params.ScreenAngleSnap) {
    // Rounds to the nearest multiple of 7.5: for 50, 107.5 / 15 rounds down to 7, and 7 * 7.5 is
    // 52.5.
    screen.angle = reduce_angle(std::floor((2 * screen.angle + 7.5) / 15) * 7.5, 360);
  }
  // Compared within a quarter turn, so a screen at 135 matches an entry of 45.
  if (std::abs(reduce_angle(screen.angle, 90) - system_params.ScreenAngles[2]) < kSmall) {
    plan.zero_adjust = system_params.ScreenZeroAdjust;
  }
  return true;
}

// Runs after the overrides because a technique replaces some of what they settled: the angle, the
// ruling or the choice of accuracy.
bool apply_technique(std::string_view colorant, Plan& plan) {
  int process_index = process_index_of(colorant);
  switched_screen switched;
  if (!switched_screen_setup(plan.key.name, process_index, switched)) return false;
  if (switched.technique == Technique::none) return true;
  plan.key.technique = switched.technique;
  plan.source.formula = switched.formula;
  screen_description& screen = plan.description;
  if (switched.technique == Technique::tds) {
    plan.key.color_index = dispersed_color_index(plan.key.name, colorant);
    plan.key.accurate = false;
    // The cell is computed as if pixels were square; describe_cell goes back to the resolution of
    // the page.
    plan.resolution.y = plan.resolution.x;
    // Cut to six decimals just below the quotient: 600 over a side of 128 is 4.6875 and becomes
    // 4.687499.
    screen.frequency = std::trunc(plan.resolution.x * 1e6 / switched.side - 0.5) * 1e-6;
    screen.angle = plan.zero_adjust = 0;
  } else if (switched.technique == Technique::tms) {
    plan.source.shaping = std::move(switched.shaping);
    plan.key.accurate = true;
    // Half the ruling doubles the side of the cell, so 100 is searched for as 50.
    screen.frequency /= 2;
  } else {
    // Without accuracy the technique is taken out of the key, yet its angle and formula still
    // apply.
    if (!plan.key.accurate) plan.key.technique = Technique::none;
    screen.angle = with_page_rotation(switched.angle);
    plan.zero_adjust = 0;
  }
  return true;
}

// The ruling and the angle that the cell is computed for.
bool search_screen(Plan& plan, found_screen& found) {
  screen_description& screen = plan.description;
  // The members not given here keep their defaults, and settle_cell uses that multiplier when no
  // search is made.
  found = {screen.frequency, screen.angle};
  screen.deviated_frequency = screen.frequency;
  if (!plan.key.accurate) return true;
  ZeroAdjust zero =
      system_params.ScreenZeroFromRequest ? ZeroAdjust::from_request : ZeroAdjust::from_set;
  // A share too small to matter counts as none, whatever the parameter says.
  if (std::abs(plan.zero_adjust) <= kSmall) zero = ZeroAdjust::none;
  if (!accurate_screen_find(plan.resolution, screen.frequency, screen.angle, zero, found))
    return false;
  screen.deviated_frequency = found.deviated_frequency;
  if (zero == ZeroAdjust::none) {
    // Inaccuracies are recorded only here; a ruling that is set off on purpose leaves them as they
    // were.
    screen.frequency_inaccuracy = std::abs(found.deviated_frequency - found.achieved_frequency);
    screen.angle_inaccuracy = std::abs(screen.angle - found.achieved_angle);
    return true;
  }
  // Sets both values: 100 with a share of 0.02 becomes 102. A share of -1 or less leaves nothing
  // above zero and ends in the error below.
  found.frequency = screen.deviated_frequency *= 1 + plan.zero_adjust;
  return found.frequency > 0 || raise_error(PsError::limitcheck);
}

// ---------------------------------------------------------------- the cell

bool enlarge(form_key& key, int64_t times) {
  // Checked in 64 bits before the 32-bit members are multiplied, so that the products below cannot
  // overflow unnoticed.
  if (std::max(key.cell.width(), key.cell.height()) * times > kLongestCellSide) {
    return raise_error(PsError::limitcheck);
  }
  for (int32_t* value : {&key.cell.cx, &key.cell.sy, &key.cell.cy, &key.cell.sx, &key.multiplier}) {
    *value *= static_cast<int32_t>(times);
  }
  return key.cell.fits() || raise_error(PsError::limitcheck);
}

// Decides how many levels the cell can show, and may enlarge it to reach the least number wanted.
bool count_levels(form_key& key) {
  const int32_t grays = system_params.ScreenLevels[0] - 1,
                least = system_params.ScreenLevels[1] - 1;
  const int64_t pixels = key.cell.pixels(), dots = int64_t{key.multiplier} * key.multiplier;
  if (key.accurate && system_params.ScreenExtraGrays) {
    // With 50 pixels and 255 wanted, 2 gives 200 and 3 gives 450, so the cell grows threefold. A
    // cell without pixels would keep the loop from ending; settle_cell replaces such a cell
    // beforehand.
    int64_t times = 1;
    while (pixels * times * times < least) ++times;
    if (!enlarge(key, times)) return false;
    key.limit_levels(grays);
  } else if (key.accurate && dots > 1 && pixels / dots < kMostTintLevels) {
    // A level is a pixel for every dot.
    key.levels = static_cast<int32_t>(pixels / dots + 1);
    // With a multiplier of 3 there are 9 dots. 1000 pixels give 111 for each and so 112 levels; 1
    // pixel is left over, and the divisor is 9 - 1 = 8.
    key.pixels_per_level = double(dots);
    key.level_divisor = static_cast<int32_t>(dots - pixels % dots);
  } else {
    // The number of grays caps only tds here; otherwise the count of pixels is passed on as it is.
    key.limit_levels(
        int32_t(key.technique == Technique::tds ? std::min<int64_t>(pixels, grays) : pixels));
  }
  key.dispersed = key.accurate && key.multiplier > 1 && system_params.TPS2;
  return true;
}

void describe_cell(const form_key& key, screen_description& screen) {
  const screen_cell& cell = key.cell;
  const double x = page_frame.resolution_x, y = page_frame.resolution_y;
  // At 600 by 600 with one dot in 100 pixels, the root of 3600 gives 60.
  screen.actual_frequency = key.multiplier * std::sqrt(x * y / double(cell.pixels()));
  // Between its two sides, where rounding has left them not quite square.
  screen.actual_angle = atan2_degrees(cell.sy / y + cell.sx / x, cell.cx / x + cell.cy / y);
}

bool settle_cell(Plan& plan, bool double_screens) {
  found_screen found;
  if (!search_screen(plan, found)) return false;
  form_key& key = plan.key;
  key.multiplier = found.multiplier;
  // Uses the ruling and angle from the search, which may differ from those in the description.
  if (!screen_cell_from_frequency(plan.resolution, found.frequency, found.angle, key.multiplier,
                                  key.cell)) {
    return raise_error(PsError::limitcheck);
  }
  // A cell that came out without pixels becomes the default one with a single dot, and is not
  // doubled either.
  if (key.cell.pixels() == 0) {
    key.cell = {};
    key.multiplier = 1;
  } else if (double_screens && !enlarge(key, 2)) {
    return false;
  }
  if (!count_levels(key)) return false;
  // Comes last, because doubling and counting levels may both have changed the cell and the
  // multiplier.
  describe_cell(key, plan.description);
  return true;
}

// ---------------------------------------------------------------- the form

// The bitmap of a procedure that has the form in which old drivers give their patterns.
std::optional<std::array<uint8_t, 8>> pattern_bitmap(const ps_object& procedure) {
  const ps_object* known = dict_lookup(internaldict, sys::SCS);
  ps_object string;
  // The match hands back the string found in the procedure; its length is checked because exactly
  // 8 bytes are copied.
  if (!known || !procedure.is_array() || !procedure_match(procedure, *known, systemdict, string) ||
      !string.is(PsType::string) || string.length != 8) {
    return std::nullopt;
  }
  std::array<uint8_t, 8> bitmap;
  std::copy_n(string.string, 8, bitmap.begin());
  return bitmap;
}

bool generate_form(const Plan& plan, const screen_names& names, form_ptr& form) {
  const form_key& key = plan.key;
  // These need no spot function. A null form is reported as failure.
  if (is_own_dispersed_screen(key)) return (form = dispersed_form(key)) != nullptr;
  if (!key.accurate) return spot_screen_sample(key, plan.source, false, form);
  std::string shape = screen_display_name(names.halftone_name, key.name);
  // The chain stops at the first failure, so a screen is logged as finished only after it was
  // sampled.
  return log_screen_about_to_generate(shape, plan.description) &&
         spot_screen_sample(key, plan.source, false, form) &&
         log_screen_finished(shape, plan.description);
}

// In memory, on disk, or anew.
bool halftone_form_find_or_load(const Plan& plan, const screen_names& names, form_ptr& form) {
  // The key holds names and not the procedure itself, so two nameless shapes could have equal
  // keys; the store is not asked for them.
  if (!plan.key.name.empty() && (form = form_store_find(plan.key))) return true;
  if (!(form = form_file_load(plan.key, names))) {
    if (!generate_form(plan, names, form)) return false;
    form_file_store(*form, plan.description, names);
  }
  // Goes on with the form that registering returns, also for one loaded from disk.
  form = halftone_form_register(form);
  return true;
}

form_ptr form_with_key(const std::vector<form_ptr>& forms, const form_key& key) {
  auto found = std::ranges::find(forms, key, &halftone_form::key);
  return found == forms.end() ? nullptr : *found;
}

bool is_same_function(const ps_object& a, const ps_object& b) {
  // Compares identity and not contents: a copy of a procedure with its own storage counts as
  // another function.
  return a.tag == b.tag && a.bits == b.bits && a.length == b.length;
}

void hand_over(const Plan& plan, made_screen& screen) {
  screen.description = plan.description;
  screen.centre = cell_centre(plan.key.cell, plan.key.multiplier,
                              plan.key.accurate && system_params.ScreenDotCentered);
}

}  // namespace

// Of the earlier forms only those are kept that are wanted again.
form_ptr SpotScreens::Function::known_form(const form_key& key) {
  form_ptr form = form_with_key(forms, key);
  // A form found among the earlier ones is added to the current ones, where the next look-up finds
  // it first.
  if (!form && (form = form_with_key(earlier_forms, key))) forms.push_back(form);
  return form;
}

// Returns the record for a spot function, making it on first sight; null means an error. `given`
// stays untouched for recognising it again, while `object` is bound and unwrapped.
SpotScreens::Function* SpotScreens::resolve(const ps_object& given) {
  for (Function& known : functions_) {
    if (is_same_function(known.given, given)) return &known;
  }
  Function function;
  function.given = function.object = given;
  for (const sampled_function& earlier : earlier_) {
    if (!is_same_function(earlier.given, given)) continue;
    // What was learnt before is carried over, so a function known to be no pattern is not tried
    // again.
    function.no_pattern = earlier.no_pattern;
    function.earlier_forms = earlier.forms;
  }
  if (given.is(PsType::name) && !given.executable()) {
    function.name = given.name->text();
    // A literal name stands for its entry in switchscreens, or for a null object when there is
    // none.
    function.object = switchscreens_lookup(function.name);
  } else if (given.executable() && !given.is_number()) {
    if (given.is_array()) {
      // Binding must come before unwrapping, which recognises exec only as an operator.
      if (vm->user.AutomaticBinding && !bind_procedure(function.object)) return nullptr;
      function.object = spot_procedure_unwrap(function.object);
    }
    if (name_record* name = find_spot_function_by_name(function.object))
      function.name = name->text();
    // What is more than arithmetic may be a pattern, and may not give the same values next time.
    function.small = given.is_array() && spot_procedure_is_small(function.object);
    // The calculator check is made only for small procedures. An executable object that is no
    // array is not small, so it may be a pattern.
    function.may_be_pattern = !function.small || !calculator_procedure_check(function.object, 16);
  }
  // The object is held before the record is stored; if that fails, no record is left behind.
  return held_.hold(function.object) ? &functions_.emplace_back(std::move(function)) : nullptr;
}

// True without a form means that this is no pattern and the ordinary path should go on; false
// means an error. Overrides and techniques are not applied to patterns.
bool SpotScreens::make_pattern(const spot_request& request, const screen_names& names,
                               made_screen& screen) {
  Function* function = resolve(request.operands.spot_function);
  if (!function) return false;
  bool named = !function->name.empty() || !names.halftone_name.empty();
  if (named || !function->may_be_pattern || function->no_pattern) return true;
  Plan plan;
  plan.description.frequency = request.operands.frequency;
  // At 1200 pixels per inch a request for 60 becomes 240, which gives the cell the pixel count it
  // would have at 300.
  if (system_params.PoorPattern) plan.description.frequency *= plan.resolution.x / 300;
  plan.description.angle = with_page_rotation(normal_angle(request.operands.angle));
  plan.source.object = function->object;
  plan.source.bitmap = pattern_bitmap(function->object);
  // Must precede the look-up, since the cell and the levels are part of the key.
  if (!settle_cell(plan, false)) return false;
  form_ptr form = function->known_form(plan.key);
  if (!form) {
    if (!spot_screen_sample(plan.key, plan.source, true, form)) return false;
    // Remembered only when the cell was large enough to tell; a smaller one says nothing about the
    // next request.
    function->no_pattern = !form && plan.key.cell.pixels() >= kSmallestPattern;
    if (form) function->forms.push_back(form = halftone_form_register(form));
  }
  // The form may be an ordinary one, as spot_screen_generate keeps its forms in the same list.
  if (!form || !form->is_pattern()) return true;
  screen.form = form;
  hand_over(plan, screen);
  return true;
}

bool SpotScreens::spot_screen_generate(const spot_request& request, const screen_names& names,
                                       std::string_view colorant, made_screen& screen) {
  if (!make_pattern(request, names, screen)) return false;
  if (screen.form) return true;
  // Finds the record that make_pattern has just made or found; had there been none, it would have
  // returned false.
  Function& function = *resolve(request.operands.spot_function);
  Plan plan;
  std::string& name = plan.key.name;
  name = override_spot_function();
  plan.source.object = switchscreens_lookup(name);
  bool has_own_name = true;
  // The override counts only if its name leads to an array. Otherwise the function's own name is
  // used, and failing that the halftone's.
  if (!plan.source.object.is_array()) {
    has_own_name = !function.name.empty();
    name = has_own_name ? function.name : names.halftone_name;
    plan.source.object = function.object;
  }
  if (!held_.hold(plan.source.object)) return false;
  const bool known_by_halftone = !has_own_name && !builtin_spot_formula(name);
  if (known_by_halftone && function.may_be_pattern) {
    // An empty name also keeps the form from being looked up in the store.
    name.clear();  // next time it may give other values
  } else if (known_by_halftone && function.small) {
    // The flag is set before the call, so newsf is run once for a function and later requests use
    // the name kept in `registered`.
    if (!std::exchange(function.asked, true) &&
        !spot_function_register(function.object, function.registered)) {
      return false;
    }
    // Two jobs may call their halftones alike and mean two shapes.
    (name.empty() ? name : plan.key.procedure) = function.registered;
  }
  // Looked up again here because the name may have been cleared or replaced by the registered one.
  plan.source.formula = builtin_spot_formula(name);
  // A name that means nothing yet must not be kept from meaning something.
  bool meaningless =
      !plan.source.formula && !function.name.empty() && !plan.source.object.executable();
  if (meaningless) {
    name.clear();
    plan.source.object = ps_null();
  }
  // Two page setups may give a name of the shop's own to two shapes.
  const ps_object& shape = plan.source.object;
  // The name given by newsf goes into the key beside the shape's own name, so equal names with
  // different procedures get separate forms.
  if (has_own_name && !plan.source.formula && shape.is_array() && shape.executable() &&
      spot_procedure_is_small(shape) && !spot_function_register(shape, plan.key.procedure)) {
    return false;
  }

  plan.description.frequency = request.operands.frequency;
  plan.description.angle = normal_angle(request.operands.angle);
  std::string plate = screened_colorant(colorant);
  // The technique comes after the overrides so that its angle and ruling win, and the cell is
  // computed from what both have left.
  if (!apply_overrides(request, plate, plan) || !apply_technique(plate, plan) ||
      !settle_cell(plan, request.double_screens)) {
    return false;
  }
  if (!(screen.form = function.known_form(plan.key))) {
    if (!halftone_form_find_or_load(plan, names, screen.form)) return false;
    // Kept with the function, so the next request with the same key needs neither the store nor
    // the disk.
    function.forms.push_back(screen.form);
  }
  hand_over(plan, screen);
  return true;
}

std::string screened_colorant(std::string_view colorant) {
  // Copied into a string of its own, so the result does not depend on the colorants or on the
  // argument.
  return std::string(sepdetect_printed_as(page_colorants(*current_gstate), colorant));
}

}  // namespace rip
