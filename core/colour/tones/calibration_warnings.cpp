// Comparing the conditions of a calibration with each other and with the page.
#include "core/colour/tones/calibration_warnings.h"

#include <algorithm>
#include <set>

#include "core/colour/color_settings.h"
#include "core/devices/monitor_output.h"
#include "core/graphics/gstate.h"
#include "core/halftone/screen_log.h"
#include "core/interp/dict.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/format.h"
#include "core/interp/number.h"
#include "core/separation/colorant_set.h"

namespace rip {
namespace {

// ---------------------------------------------------------------- texts

std::string resolution_text(const warnings_criteria& c) {
  const auto& [present, conflict, pair] = c.resolution;
  return present ? format_text("%f x %f", pair.first, pair.second) : "n/a";
}
std::string exposure_text(const warnings_criteria& c) {
  // A negative exposure is shown like one that isn't given.
  return c.exposure.present && c.exposure.value >= 0 ? format_text("%d", c.exposure.value) : "n/a";
}
std::string polarity_text(const warnings_criteria& c) {
  if (!c.negative_print.present) return "n/a";
  return c.negative_print.value ? "Negative" : "Positive";
}
std::string dot_shape_text(const warnings_criteria& c) {
  return c.dot_shape.present ? std::string(c.dot_shape.value->text()) : "n/a";
}
std::string frequency_text(const warnings_criteria& c) {
  const auto& [present, conflict, pair] = c.frequency;
  return present ? format_text("%f - %f", pair.first, pair.second) : "n/a";
}

// All but the ruling.
std::string conditions_text(const warnings_criteria& c, const std::string& dot_shape) {
  // The dot shape comes as text because the criteria of a page don't hold one; there it is taken
  // from a screen.
  return "Resolution " + resolution_text(c) + ", Dot shape " + dot_shape + ", Exposure " +
         exposure_text(c) + ", " + polarity_text(c) + "\n";
}

// ---------------------------------------------------------------- the curves' criteria

bool read_pair(const ps_object* array, criterion<number_pair>& pair) {
  // An absent array is no error and leaves `pair` not present.
  if (!array) return true;
  if (array->length != 2) return raise_error(PsError::rangecheck);
  if (!array->array[0].is_number() || !array->array[1].is_number())
    return raise_error(PsError::typecheck);
  pair = {
      true, false, {float(number_value(array->array[0])), float(number_value(array->array[1]))}};
  return true;
}

// Reads the conditions of one curve. `values` follows the order of kKeys, and a key that is absent
// leaves its criterion not present, so that it takes no part in the merge.
bool read_curve_criteria(const ps_object& dictionary, warnings_criteria& curve) {
  constexpr DictKey kKeys[] = {{sys::HWResolution, {PsType::array, PsType::packed_array}},
                               {sys::Exposure, {PsType::integer}},
                               {sys::NegativePrint, {PsType::boolean}},
                               {sys::HalftoneName, {PsType::name}},
                               {sys::Frequency, {PsType::array, PsType::packed_array}}};
  const ps_object* values[std::size(kKeys)];
  if (!dictmatch(dictionary, kKeys, values)) return false;
  if (values[1]) curve.exposure = {true, false, values[1]->integer};
  if (values[2]) curve.negative_print = {true, false, values[2]->integer != 0};
  if (values[3]) curve.dot_shape = {true, false, values[3]->name};
  return read_pair(values[0], curve.resolution) && read_pair(values[4], curve.frequency);
}

template <typename Value>
void merge(criterion<Value>& all, const criterion<Value>& one) {
  // The last value given is kept, and a conflict once found stays. With exposures 1, 2 and 2 the
  // second sets the conflict, and the third agrees with the 2 but doesn't clear it.
  if (one.present) all = {true, all.conflict || (all.present && all.value != one.value), one.value};
}

void criteria_merge(const warnings_criteria& curve, warnings_criteria& all) {
  merge(all.resolution, curve.resolution);
  merge(all.exposure, curve.exposure);
  merge(all.negative_print, curve.negative_print);
  merge(all.dot_shape, curve.dot_shape);
  if (!curve.frequency.present) return;
  // Frequencies are ranges, so they are narrowed to what they share instead of being compared. 100
  // to 150 and 120 to 200 leave 120 to 150; 100 to 120 and 150 to 200 leave 150 to 120, which is
  // upside down and so a conflict.
  number_pair range = curve.frequency.value;
  if (all.frequency.present) {
    range = {std::max(range.first, all.frequency.value.first),
             std::min(range.second, all.frequency.value.second)};
    all.frequency.conflict |= range.first > range.second;
  }
  all.frequency.present = true;
  all.frequency.value = range;
}

// Writes one block for each condition in conflict, with the value that each curve gives, and sends
// them to the monitor together. Without the abort a conflict is reported and still returns true.
bool criteria_check(const warnings_criteria& all, const warnings_criteria (&curves)[4]) {
  static constexpr const char* kLabels[] = {"Device curve         ", "Tone curve           ",
                                            "Intended press curve ", "Actual press curve   "};
  // Pairs each conflict flag with the function that prints the condition, so a new condition needs
  // a row here as well as a line in criteria_merge.
  const struct {
    bool conflict;
    const char* header;
    std::string (*text)(const warnings_criteria&);
  } rows[] = {{all.resolution.conflict, "Resolution", resolution_text},
              {all.exposure.conflict, "Exposure", exposure_text},
              {all.negative_print.conflict, "NegativePrint", polarity_text},
              {all.dot_shape.conflict, "Dot shape", dot_shape_text},
              {all.frequency.conflict, "Frequency", frequency_text}};
  std::string report;
  for (const auto& row : rows) {
    if (!row.conflict) continue;
    report += format_text("******   %s\n", row.header);
    for (int i = 0; i < 4; ++i) {
      // Curves that the dictionary leaves out are skipped; the order of the labels is that of
      // `curve_present`.
      if (all.curve_present[i])
        report += format_text("******     %s: %s\n", kLabels[i], row.text(curves[i]).c_str());
    }
  }
  if (report.empty()) return true;
  monitor_write_string("****** Calibration curves are incompatible:\n" + report);
  return !all.missing_calibration_abort || raise_error(PsError::rangecheck);
}

// ---------------------------------------------------------------- the page

warnings_criteria conditions_of_device(const ps_object& device) {
  warnings_criteria page;
  // Without a dictionary nothing is present, and `differs` then finds no difference.
  if (!device.is(PsType::dict)) return page;
  const ps_object* value = dict_lookup(device, sys::HWResolution);
  if (value && value->is_array()) (void)read_pair(value, page.resolution);
  value = dict_lookup(device, sys::Exposure);
  if (value && value->is(PsType::integer)) page.exposure = {true, false, value->integer};
  value = dict_lookup(device, sys::NegativePrint);
  if (value && value->is(PsType::boolean)) page.negative_print = {true, false, value->integer != 0};
  return page;
}

template <typename Value>
bool differs(const criterion<Value>& wanted, const criterion<Value>& actual) {
  // Both sides have to be known. A condition on which the curves disagree, or which the page
  // device doesn't state, makes no difference.
  return wanted.holds() && actual.present && wanted.value != actual.value;
}

// Tells whether a screen departs from the wanted dot shape or ruling. Patterns are exempt. The
// form's own name goes before the halftone name of the entry, and forms with thresholds are not
// judged by frequency.
bool screen_differs(const warnings_criteria& wanted, const screen_entry& entry) {
  if (entry.form->is_pattern()) return false;
  const std::string& own = entry.form->key.name;
  const std::string_view shape = own.empty() ? entry.halftone_name : own;
  return (wanted.dot_shape.holds() && wanted.dot_shape.value->text() != shape) ||
         (wanted.frequency.holds() && !entry.form->has_thresholds() &&
          float(entry.description.frequency) < wanted.frequency.value.first);
}

std::string ruling_text(const screen_entry* entry) {
  // A frequency of zero or less is printed as n/a.
  double frequency = entry->description.frequency;
  return frequency > 0 ? format_text("%f", frequency) : "n/a";
}

// Describes the marked entries of one screen; the group must not be empty, as its first entry
// gives the dot shape. If all rulings print alike, one is enough, otherwise each colorant is
// listed with its own. Comparing the texts ignores differences too small to be printed.
std::string group_text(const std::vector<const screen_entry*>& group,
                       const warnings_criteria& page) {
  const screen_entry* first = group.front();
  std::string text = "****** Frequency " + ruling_text(first) + ", ";
  if (std::ranges::any_of(group,
                          [&](auto* entry) { return ruling_text(entry) != ruling_text(first); })) {
    text = "****** Frequencies: \n******   ";
    for (const screen_entry* entry : group)
      text += entry->colorant_name + "  " + ruling_text(entry) + "\n******   ";
  }
  return text +
         conditions_text(page, screen_display_name(first->halftone_name, first->form->key.name));
}

}  // namespace

bool warnings_criteria_read(const ps_object& dictionary, warnings_criteria& criteria) {
  constexpr DictKey kKeys[] = {{sys::DeviceCurve, {PsType::dict}},
                               {sys::ToneCurve, {PsType::dict}},
                               {sys::IntendedPressCurve, {PsType::dict}},
                               {sys::ActualPressCurve, {PsType::dict}},
                               {sys::MissingCalibrationAbort, {PsType::boolean}, kRequired}};
  const ps_object* values[std::size(kKeys)];
  if (!dictmatch(dictionary, kKeys, values)) return false;
  criteria = {};
  // Used without a test for null because the key is required.
  criteria.missing_calibration_abort = values[4]->integer;
  warnings_criteria curves[4];
  // The first four keys stand in the order of `curve_present`. A curve that isn't there leaves its
  // `curves[i]` blank, and merging a blank one changes nothing.
  for (int i = 0; i < 4; ++i) {
    criteria.curve_present[i] = values[i];
    if (values[i] && !read_curve_criteria(*values[i], curves[i])) return false;
    criteria_merge(curves[i], criteria);
  }
  // Comes after all merges, when the conflicts are complete. It needs the separate curves too, to
  // show what each one says.
  return criteria_check(criteria, curves);
}

void screen_check_calibration(const gstate_record& gstate) {
  const warnings_criteria& wanted = gstate.colour.settings->criteria;
  screen_record* screen = find_screen(screen_of(gstate));
  // Without a screen or a page device dictionary there is nothing to compare, and the marks stay
  // as they are.
  if (!screen || !gstate.page_device.is(PsType::dict)) return;
  warnings_criteria page = conditions_of_device(gstate.page_device);
  // A difference in the device conditions concerns every entry of the screen, unlike shape and
  // ruling, which are judged entry by entry.
  bool other_device = differs(wanted.resolution, page.resolution) ||
                      differs(wanted.exposure, page.exposure) ||
                      differs(wanted.negative_print, page.negative_print);
  // Dot shape and ruling count only if the page is screened; on a contone page the device
  // conditions alone decide.
  bool screened = !page_colorants(gstate).contone();
  // Each mark is worked out anew, except that an entry both marked and used keeps it. Calling this
  // again after a change therefore clears the marks of entries that are unused and now fit.
  for (screen_entry& entry : screen->entries) {
    // What is on the page has been painted under the calibration before.
    entry.uncalibrated = (entry.uncalibrated && entry.used) || other_device ||
                         (screened && screen_differs(wanted, entry));
  }
}

bool report_uncalibrated_screens() {
  const warnings_criteria& wanted = current_gstate->colour.settings->criteria;
  // Criteria without a single curve ask for nothing, so no screen is reported.
  if (std::ranges::none_of(wanted.curve_present, std::identity())) return true;
  warnings_criteria page = conditions_of_device(current_gstate->page_device);
  // Screens can share a form. A form is remembered across all screens of this call, so that a
  // screen with nothing but known forms isn't listed again.
  std::set<const halftone_form*> reported;
  std::string report;
  for (const auto& [number, screen] : halftone_table()) {
    std::vector<const screen_entry*> group;
    bool news = false;
    for (const screen_entry& entry : screen.entries) {
      if (!entry.used || !entry.uncalibrated) continue;
      group.push_back(&entry);
      // The insertion runs for each marked entry, whatever `news` holds already, so that every
      // form of the group is remembered.
      news |= reported.insert(entry.form.get()).second;
    }
    // One new form is enough to print the whole group. `news` also implies that the group isn't
    // empty, as group_text requires.
    if (news) report += group_text(group, page);
  }
  if (report.empty()) return true;
  // The wanted conditions head the report, with the frequency as a range; the page's own
  // conditions follow with each group.
  monitor_write_string("****** Required screen:\n****** Frequency " + frequency_text(wanted) +
                       ", " + conditions_text(wanted, dot_shape_text(wanted)) +
                       "****** Uncalibrated screens:\n" + report);
  return !wanted.missing_calibration_abort || raise_error(PsError::rangecheck);
}

}  // namespace rip
