// Reading calibrations, and finding the table of an ink.
#include "core/colour/tones/calibration.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "core/colour/color_settings.h"
#include "core/colour/functions/function_types.h"
#include "core/colour/tones/calibration_curve.h"
#include "core/devices/monitor_output.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/ink_names.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/stack.h"
#include "core/separation/colorant_set.h"
#include "core/separation/separation_detection.h"

namespace rip {
namespace {

// The curves come first, by CurveType.
enum Key { kType = kCurveTypes, kForceSolids, kNegativePrint, kKeys };
// Null is let through so that a key can be there without a curve; CurveSet::read then treats it as
// absent.
constexpr std::initializer_list<AllowedType> kCurve = {
    {PsType::array, kReadOnly}, {PsType::packed_array, kReadOnly}, PsType::null};
// The rows stand in the order of Key, because `values` is indexed by Key after the match.
// CalibrationType is the required one, which is why its value is used further on without a test
// for null.
constexpr DictKey kTemplate[kKeys] = {
    {sys::DeviceCurve, kCurve},
    {sys::ToneCurve, kCurve},
    {sys::IntendedPressCurve, kCurve},
    {sys::ActualPressCurve, kCurve},
    {sys::CalibrationType, {PsType::integer}, kRequired},
    {sys::ForceSolids, {PsType::boolean}},
    {sys::NegativePrint, {PsType::boolean}},
};

// What a dictionary says, be it a whole calibration or that of one ink.
struct CurveSet {
  // These point at the objects given and own nothing. A null pointer means that the key is absent
  // or holds null.
  const ps_object* values[kKeys] = {};

  bool read(const ps_object& dict) {
    if (!readable(dict)) return raise_error(PsError::invalidaccess);
    if (!dictmatch(dict, kTemplate, values)) return false;
    for (const ps_object*& value : values) {
      if (value && value->is(PsType::null)) value = nullptr;
    }
    return true;
  }
  // An absent key counts as false.
  bool says(Key key) const { return values[key] && values[key]->integer; }
};

// ---------------------------------------------------------------- tables

enum class Turn { as_it_is, inverse, negative };

// Sends each value of the table through the curve and writes it back, so that calls one after the
// other chain their curves. Null and the empty array leave the table as it is.
bool apply_one_curve(const ps_object& given, Turn turn, calibration_table& table) {
  if (!calibration_curve_check(given)) return false;
  if (!given.is_array()) return true;
  if (!readable(given)) return raise_error(PsError::invalidaccess);
  std::vector<ps_object> numbers(given.array, given.array + given.length);
  // The inverse swaps x and y within each pair: i ^ 1 takes 0 to 1 and 1 to 0, and stays in range
  // because the check has refused odd lengths. So 0 0 0.5 0.3 1 1 becomes 0 0 0.3 0.5 1 1. The
  // negative takes both coordinates from 1, which gives 1 1 0.5 0.7 0 0; its x now falls, which
  // the evaluation allows for.
  for (size_t i = 0; i < numbers.size(); ++i) {
    if (turn == Turn::negative) numbers[i] = ps_real(1 - number_value(given.array[i]));
    if (turn == Turn::inverse) numbers[i] = given.array[i ^ 1];
  }
  // A copy of the object that points at the turned numbers, so the program's own array stays
  // unchanged. `numbers` has to outlive the loop below.
  ps_object curve = given;
  curve.array = numbers.data();
  for (float& value : table) {
    double result;
    if (!calibration_curve_evaluate(curve, value, result)) return false;
    value = static_cast<float>(result);
  }
  return true;
}

// A curve, or two that follow each other.
bool apply_curve(const ps_object* curve, Turn turn, calibration_table& table) {
  if (!curve) return true;
  // Two curves are told from one by the first element: an array there means a pair of curves, a
  // number means that the array is itself a curve.
  if (!curve->is_array() || curve->length != 2 || !curve->array[0].is_array()) {
    return apply_one_curve(*curve, turn, table);
  }
  // Undoing two steps means undoing the last one first, so the inverse takes the second curve
  // before the first.
  const int first = turn == Turn::inverse ? 1 : 0;
  return apply_one_curve(curve->array[first], turn, table) &&
         apply_one_curve(curve->array[1 - first], turn, table);
}

float level_value(size_t i) {
  return float(i) / 255;
}

// Starts from the straight line and passes it through the four kinds of curves in turn. The order
// matters, as each curve works on what the one before it left: out of the intended press and the
// tone curve by their inverses, then through the actual press and the device curve.
bool build_table(const CurveSet& curves, calibration_table& table, bool& identity) {
  const Turn device = curves.says(kNegativePrint) ? Turn::negative : Turn::as_it_is;
  for (size_t i = 0; i < table.size(); ++i) table[i] = level_value(i);
  if (!apply_curve(curves.values[kIntendedPressCurve], Turn::inverse, table) ||
      !apply_curve(curves.values[kToneCurve], Turn::inverse, table) ||
      !apply_curve(curves.values[kActualPressCurve], Turn::as_it_is, table) ||
      !apply_curve(curves.values[kDeviceCurve], device, table)) {
    return false;
  }
  // Entry 0 is full ink. Setting it after the curves brings solids back to full whatever the
  // curves made of them, and doing so before the comparison below lets the change count against
  // `identity`.
  if (curves.says(kForceSolids)) table[0] = 0;
  identity = true;
  // The tolerance takes up the rounding of curves that cancel each other. An identity table is
  // later handed out as null by table_for.
  for (size_t i = 0; i < table.size(); ++i) {
    identity = identity && std::fabs(table[i] - level_value(i)) <= 1e-5f;
  }
  return true;
}

// ---------------------------------------------------------------- inks

// Each ink beside its complement, in the order of the four curves.
constexpr std::string_view kProcessInks[] = {"Cyan",   "Red",  "Magenta", "Green",
                                             "Yellow", "Blue", "Black",   "Gray"};

// Gives 8, the size of the list, for any other name. For a place in the list, place / 2 is the
// curve's number and place ^ 1 the complement: Green is 3, so its curve is 1 and its complement
// Magenta at 2.
size_t process_place(std::string_view ink) {
  return size_t(std::ranges::find(kProcessInks, ink) - kProcessInks);
}

// The gray of a job that comes in separations is printed with the ink that the job has named.
std::string_view calibrated_as(const colorant_set& page, int32_t colorant) {
  return sepdetect_printed_as(page, colorant_name(page, colorant));
}

}  // namespace

// ---------------------------------------------------------------- reading

struct calibration_record::Fallbacks {
  // `whole` is the operand itself, the others the entries of those names within it. They are
  // filled before the first add_entry, which borrows from them.
  CurveSet whole, for_default, for_gray, for_black;
};

bool calibration_record::read_arrays() {
  if (!readable(operand)) return raise_error(PsError::invalidaccess);
  // An array whose first element is an array has to be the form with four curves. Anything else,
  // the empty array included, is one curve for all inks.
  const bool four = operand.length > 0 && operand.array[0].is_array();
  if (four && operand.length != 4) return raise_error(PsError::rangecheck);
  count_ = four ? 4 : 1;
  // The last table: the single one, or black's among four. Inks outside the process set get it in
  // entry_of.
  default_ = count_ - 1;
  entries_ = pool_array<Entry>(mm_pool_color, size_t(count_));
  for (int i = 0; entries_ && i < count_; ++i) {
    CurveSet curves;
    curves.values[kDeviceCurve] = four ? &operand.array[i] : &operand;
    // Only the first element has been looked at so far, so the other three may still be of another
    // type.
    if (!curves.values[kDeviceCurve]->is_array()) return raise_error(PsError::typecheck);
    if (!build_table(curves, entries_[i].table, entries_[i].identity)) return false;
  }
  return entries_ != nullptr;
}

// Fills the next entry, taking each curve the ink lacks from elsewhere. Entries are added in the
// order of `inks`, which keeps `default_` and `black_`, noted as places in that list, valid as
// indices here.
bool calibration_record::add_entry(const ps_object& name, const ps_object& dict,
                                   const Fallbacks& fallbacks) {
  CurveSet curves;
  if (!curves.read(dict)) return false;
  if (curves.values[kType]->integer != 1) return raise_error(PsError::rangecheck);
  Entry& entry = entries_[count_++];
  entry.name = name.name;
  for (size_t type = 0; type < kCurveTypes; ++type) {
    const ps_object*& curve = curves.values[type];
    // A missing curve comes from Default first, then from Gray if it is the device curve, and from
    // Black last. The origin is written only when the first two give nothing, so a curve out of
    // Default or Gray isn't reported as missing.
    if (!curve) curve = fallbacks.for_default.values[type];
    if (!curve && type == kDeviceCurve) curve = fallbacks.for_gray.values[type];
    if (curve) continue;
    curve = fallbacks.for_black.values[type];
    entry.origin[type] = curve ? Origin::black : Origin::none;
  }
  // A flag that is true for the ink stands; otherwise the value of the whole calibration is used.
  for (Key key : {kForceSolids, kNegativePrint}) {
    if (!curves.says(key)) curves.values[key] = fallbacks.whole.values[key];
  }
  return build_table(curves, entry.table, entry.identity);
}

bool calibration_record::read_dictionary(const colorant_set& page) {
  Fallbacks fallbacks;
  const ps_object* warnings;
  if (!fallbacks.whole.read(operand) ||
      !dictmatch_key(operand, {sys::WarningsCriteria, {PsType::dict}}, warnings)) {
    return false;
  }
  const int32_t type = fallbacks.whole.values[kType]->integer;
  if (type != 1 && type != 5) return raise_error(PsError::rangecheck);
  std::vector<dict_slot> inks;
  // With type 1 the operand is itself the calibration. Listing it under Default lets the rest run
  // as for type 5, where each ink has a dictionary of its own.
  if (type == 1) inks.push_back({sys_name(sys::Default), operand});
  dict_each(operand, [&](const ps_object& key, const ps_object& value) {
    bool is_ink = key.is(PsType::name) && !is_sys_name(key, sys::WarningsCriteria);
    if (type == 5 && is_ink && value.is(PsType::dict)) inks.push_back({key, value});
    return true;
  });
  // Reads the curves of the entry with this name, and notes its place.
  auto find = [&](std::string_view name, CurveSet& curves, int& place) {
    auto ink =
        std::ranges::find(inks, name, [](const dict_slot& s) { return ink_name_text(s.key); });
    if (ink == inks.end()) return true;
    place = static_cast<int>(ink - inks.begin());
    return curves.read(ink->value);
  };
  // The later search wins where both names exist: Default's place replaces Gray's, and Black's
  // replaces that of the page's gray colorant. All of this comes before the entries are built,
  // because they draw on these curves.
  if (!find("Gray", fallbacks.for_gray, default_) ||
      !find("Default", fallbacks.for_default, default_) ||
      !find(colorant_name(page, page.gray_colorant), fallbacks.for_black, black_) ||
      !find("Black", fallbacks.for_black, black_) ||
      (warnings && !warnings_criteria_read(*warnings, criteria))) {
    return false;
  }
  // A type 5 dictionary may hold no ink; one entry is then allocated and `count_` stays 0.
  entries_ = pool_array<Entry>(mm_pool_color, std::max<size_t>(inks.size(), 1));
  return entries_ && std::ranges::all_of(inks, [&](const dict_slot& ink) {
           return add_entry(ink.key, ink.value, fallbacks);
         });
}

bool calibration_record::read(const ps_object& given, const colorant_set& page) {
  // Stored first, since both readers work on `operand` and not on the argument.
  operand = given;
  if (operand.is(PsType::dict)) return read_dictionary(page);
  return operand.is_array() ? read_arrays() : raise_error(PsError::typecheck);
}

// ---------------------------------------------------------------- the table of an ink

// Its own, that of its complement, or the default; null without any. Only process inks have one:
// beside black, gray is another ink.
const calibration_record::Entry* calibration_record::entry_of(std::string_view ink,
                                                              bool process) const {
  const size_t place = process_place(ink);
  process = process && place < std::size(kProcessInks);
  // The array forms have no names, so the place decides: Green at 3 gets table 1, that of Magenta.
  // Spot inks, and all inks when there is one table, get the default.
  if (operand.is_array()) return &entries_[count_ == 4 && process ? place / 2 : size_t(default_)];
  // First the ink's own name, then its complement: Red is looked for as Red and then as Cyan. For
  // an ink that isn't a process ink the second name is the first again.
  for (std::string_view name : {ink, process ? kProcessInks[place ^ 1] : ink}) {
    for (int i = 0; i < count_; ++i) {
      if (ink_name_text(entries_[i].name->text()) == name) return &entries_[i];
    }
  }
  return default_ < 0 ? nullptr : &entries_[default_];
}

bool calibration_record::report_missing(const Entry* entry) {
  constexpr const char* kLabels[kCurveTypes] = {"Device curve", "Tone curve",
                                                "Intended press curve", "Actual press curve"};
  bool reported = false;
  for (size_t type = 0; type < kCurveTypes; ++type) {
    // A colorant without any entry has no origins to look at. It will be printed with the black
    // entry if there is one, and is reported that way.
    Origin origin = entry ? entry->origin[type] : black_ >= 0 ? Origin::black : Origin::none;
    // `reported_` lasts as long as the record, so a kind already named for one ink is passed over
    // for the next.
    if (!criteria.curve_present[type] || reported_[type] || origin == Origin::own) continue;
    if (!reported) monitor_printf("****** Missing default calibrations:\n");
    monitor_printf("******     %-20s : %s\n", kLabels[type],
                   origin == Origin::black ? "Black used as default" : "No default available");
    reported_[type] = true;
    reported = true;
  }
  // The job ends only if this call has reported something new; a call that finds nothing
  // unreported succeeds even with the abort set.
  return !(reported && criteria.missing_calibration_abort) || raise_error(PsError::rangecheck);
}

bool calibration_record::table_for(const colorant_set& page, int32_t colorant,
                                   const calibration_table*& table) {
  // Where the page has an alternative set, its colorants decide what counts as a process ink, in
  // place of the page's own.
  const bool process =
      std::ranges::count(page.alternative ? page.alternative->colorants : page.process, colorant);
  const Entry* entry = entry_of(calibrated_as(page, colorant), process);
  // Has to come before the step to black below, since the report tells a missing entry by the null
  // pointer. Negative colorants are looked up without a report.
  if (colorant >= 0 && !report_missing(entry)) return false;
  if (!entry && black_ >= 0) entry = &entries_[black_];
  // The pointer leads into this record's entries, so it is good for as long as the record lives.
  table = entry && !entry->identity ? &entry->table : nullptr;
  return true;
}

// ---------------------------------------------------------------- operators

namespace op {

bool setcalibration() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object given = operand(0);
  // The same array or dictionary can come back with other contents, which its bits alone would not
  // show. If both agree the record is kept, and with it the memory of what has been reported.
  const uint64_t fingerprint = contents_fingerprint(given);
  const calibration_record* old = current_gstate->colour.settings->calibration.get();
  if (!old || old->operand.bits != given.bits || old->fingerprint != fingerprint) {
    // The new record is read in full before the settings are touched. An error leaves the old
    // calibration in force and the operand on the stack, which is popped at the very end.
    Shared<calibration_record> record(new calibration_record);
    if (!record || !record->read(given, page_colorants(*current_gstate))) return false;
    record->fingerprint = fingerprint;
    color_settings* settings = color_settings_for_change(*current_gstate);
    if (!settings) return false;
    settings->calibration = record;
    // Needed before the next call, which compares the screen with the criteria in the settings.
    settings->criteria = record->criteria;
    screen_check_calibration(*current_gstate);
  }
  pop_operands(1);
  return true;
}

bool currentcalibration() {
  // Gives back the very object that was set, or null without a calibration.
  const calibration_record* record = current_gstate->colour.settings->calibration.get();
  return push_operand(record ? record->operand : ps_null());
}

}  // namespace op
}  // namespace rip
