// Looking up spot colours.
#include "core/colour/named_colors.h"

#include <algorithm>
#include <span>

#include "core/graphics/protected_call.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/ink_names.h"
#include "core/interp/names.h"
#include "core/interp/number.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"
#include "core/interp/system_words.h"

namespace rip {
namespace {

// Answers two questions about a spot colour by its name: which alternative space and tint
// transform paint it, and what it is in CMYK. Both run PostScript from the TsnNamedColor procset
// through ask_procset, which checks what comes back and takes it off the stack. For CMYK the job's
// own word comes before the procset, and the priority in process_color records who answered, so
// that a weaker source does not replace a stronger one.
constexpr std::string_view kLookUpColor =
    "{ /TsnNamedColor /ProcSet findresource /NClookupColor get exec } stopped";
constexpr std::string_view kLookUpEquivalent =
    "{ /Recombine /NamedColorOrder findresource exch [ /Separation 2 index ] exch "
    "/TsnNamedColor /ProcSet findresource /RClookupCMYKEquiv get exec } stopped";

// The text takes the operands, and leaves false or as many objects as `results` has room for and
// true; above those, whether it was stopped.
bool ask_procset(std::string_view text, std::span<const ps_object> operands, bool& found,
                 std::span<ps_object> results) {
  const int before = operand_count();
  auto ask = [&] {
    const SystemWords words;
    if (!words.ready() || !std::ranges::all_of(operands, push_operand) ||
        !call_protected(ps_program(text), operand_count(), 1)) {
      return false;
    }
    if (operand(0).integer) return raise_error(PsError::undefined);
    // The boolean of stopped is on top and not counted. With two results and a hit, count is 3:
    // operand(1) is the answer, operand(2) the second result and operand(3) the first, so copying
    // upwards from operand(count) gives them in the order they were pushed.
    int count = operand_count() - 1 - before;
    if (count < 1) return raise_error(PsError::stackunderflow);
    if (!operand(1).is(PsType::boolean)) return raise_error(PsError::typecheck);
    found = operand(1).integer;
    if (count != (found ? 1 + std::ssize(results) : 1)) return raise_error(PsError::undefined);
    if (found) std::copy_n(&operand(count), results.size(), results.begin());
    return true;
  };
  bool done = ask();
  // Also after an error, when the procedure may have left anything.
  if (operand_count() > before) pop_operands(operand_count() - before);
  return done;
}

// The place in kNames is the place in CMYK: Magenta gives 0 1 0 0.
bool as_process_name(std::string_view name, std::array<float, 4>& cmyk) {
  constexpr std::string_view kNames[] = {"Cyan", "Magenta", "Yellow", "Black"};
  auto place = size_t(std::ranges::find(kNames, name) - kNames);
  if (place == std::size(kNames)) return false;
  cmyk = {};
  cmyk[place] = 1;
  return true;
}

bool is_among(const ps_object* colors, std::string_view name, std::array<float, 4>& cmyk) {
  return colors && colors->is(PsType::dict) &&
         !dict_each(*colors, [&](const ps_object& key, const ps_object& value) {
           return !key.is(PsType::name) || ink_name_text(key) != name ||
                  !cmyk_from_array(value, cmyk);
         });
}

// The job's own dictionary loses with each `restore` what has been described since.
bool as_custom_color(std::string_view name, std::array<float, 4>& cmyk) {
  const ps_object& key = sys_name(sys::CMYKCustomColors);
  const ps_object* status = dict_lookup(systemdict, sys_name(sys::statusdict));
  const bool has_status = status && status->is(PsType::dict);
  return is_among(has_status ? dict_lookup(*status, key) : nullptr, name, cmyk) ||
         is_among(dict_lookup(internaldict, key), name, cmyk);
}

}  // namespace

bool is_array_of_names(const ps_object& object) {
  return object.is_array() &&
         std::all_of(object.array, object.array + object.length, [](const ps_object& element) {
           return element.is(PsType::name) || element.is(PsType::string);
         });
}

bool named_color_lookup(const ps_object& space, const ps_object& order, bool& found,
                        ps_object& alternative, ps_object& tint_transform) {
  const ps_object& names = space.array[1];
  // A DeviceN space with one colorant is asked for by the bare name, like a Separation.
  const bool one = names.is_array() && names.length == 1;
  const ps_object operands[] = {order, space, one ? names.array[0] : names};
  ps_object results[2];
  if (!ask_procset(kLookUpColor, operands, found, results)) return false;
  if (!found) return true;
  if (!results[0].is_array() || !results[1].is_array() || !results[1].executable()) {
    return raise_error(PsError::typecheck);
  }
  alternative = results[0];
  tint_transform = results[1];
  return true;
}

bool cmyk_from_array(const ps_object& array, std::array<float, 4>& cmyk) {
  // All four are tested before any is written, so cmyk is untouched on failure. Further elements
  // are allowed, which lets the six-element entries of a job's array be passed whole.
  if (!array.is_array() || array.length < 4 ||
      !std::all_of(array.array, array.array + 4, is_finite_number)) {
    return false;
  }
  std::transform(array.array, array.array + 4, cmyk.begin(), number_value);
  return true;
}

// A process name wins over every other source. An earlier answer from job_array counts as known
// too, so the result can be true though nothing was found this time.
bool job_tells_equivalent(std::string_view name, process_color& color) {
  if (as_process_name(name, color.cmyk)) {
    color.priority = process_color::process_name;
  } else if (color.priority <= process_color::custom_colors && as_custom_color(name, color.cmyk)) {
    color.priority = process_color::custom_colors;
  }
  return color.priority > process_color::named_colors;
}

bool process_equivalent(std::string_view name, process_color& color) {
  if (job_tells_equivalent(name, color)) return true;
  name_record* record = cache_name(name);
  if (!record) return false;
  const ps_object key = ps_name(record);
  bool found;
  ps_object values;
  if (!ask_procset(kLookUpEquivalent, {&key, 1}, found, {&values, 1})) return false;
  if (!found) return true;
  if (!cmyk_from_array(values, color.cmyk)) return raise_error(PsError::typecheck);
  color.priority = process_color::named_colors;
  return true;
}

void recombine_note_custom_colors(const ps_object& value, std::string_view name,
                                  process_color& color) {
  // The first array that names the plate stays, as does anything stronger.
  if (!value.is_array() || name.empty() || color.priority >= process_color::job_array) return;
  std::span<const ps_object> entries = {value.array, value.length};
  auto is_entry = [](const ps_object& entry) { return entry.is_array() && entry.length == 6; };
  if (!std::ranges::all_of(entries, is_entry)) return;
  for (const ps_object& entry : entries) {
    // An entry without a string here ends the search, but a match before it has already been
    // taken.
    if (!entry.array[4].is(PsType::string)) return;
    if (ink_name_text(entry.array[4]) != name || !cmyk_from_array(entry, color.cmyk)) continue;
    color.priority = process_color::job_array;
    return;
  }
}

}  // namespace rip
