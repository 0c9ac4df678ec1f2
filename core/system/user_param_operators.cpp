// The user parameters: `setuserparams` and its readers.
#include <algorithm>
#include <string>

#include "core/colour/color_setup.h"
#include "core/colour/gstate_color.h"
#include "core/colour/tones/calibration_curve.h"
#include "core/interp/access.h"
#include "core/interp/call_guard.h"
#include "core/interp/errors.h"
#include "core/interp/job_timer.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/parameters.h"
#include "core/interp/parameters/statusdict.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"
#include "core/system/colour_field.h"

namespace rip {

// Reads and writes the user parameters through one table, whose rows join a key and its accepted
// types to a setter and a getter. setuserparams applies a dictionary through the table and then
// settles the two smoothness bounds, while the readers use the same rows to report. Most values
// live in vm->user, but the job name and wait timeout are kept in statusdict and the job timeout
// in the job timer. A setter that refuses a value raises the error itself and returns false.
template <>
user_params& parameter_record<user_params>() {
  return vm->user;
}

namespace {

using U = user_params;

// ---------------------------------------------------------------- kinds of fields

// Stacks grow in whole segments.
template <auto Field>
bool set_stack_limit(const ps_object& value) {
  // Zero is refused as well as negative numbers, so the rounding below yields at least one
  // segment.
  if (value.integer < 1) return raise_error(PsError::rangecheck);
  constexpr int64_t kSegment = ps_stack::kSegment;
  // Rounds up to a multiple of the segment: if a segment were 500 entries, 500 would stay 500 and
  // 501 would become 1000. The sum is made in 64 bits because a request near INT32_MAX would
  // overflow 32, and the next line brings the result back into range.
  int64_t limit = (value.integer + kSegment - 1) / kSegment * kSegment;
  FieldOf<Field>::value() = static_cast<int32_t>(std::min<int64_t>(limit, INT32_MAX));
  // Called after the field is written, so that it finds the new limit there.
  stacks_limits_changed();
  return true;
}
// Makes a table row for a stack limit. Since the setter stores the rounded number, reading the
// parameter back can give more than was asked for.
template <auto Field>
constexpr Parameter stack_limit(sys::Number key) {
  return {{key, {PsType::integer}}, set_stack_limit<Field>, get_field<Field>};
}

// ---------------------------------------------------------------- fields with rules of their own

bool set_force_font_compress(const ps_object& value) {
  auto& field = vm->user.ForceFontCompress;
  // The array must have exactly as many elements as the field; a shorter one is not filled up with
  // old values.
  if (value.length != std::size(field)) return raise_error(PsError::rangecheck);
  for (size_t i = 0; i < std::size(field); ++i) {
    if (!value.array[i].is(PsType::integer)) return raise_error(PsError::typecheck);
    if (value.array[i].integer < 0) return raise_error(PsError::rangecheck);
  }
  // Storing waits until the loop above has checked the whole array, so a bad last element cannot
  // leave the field half changed.
  for (size_t i = 0; i < std::size(field); ++i) field[i] = value.array[i].integer;
  return true;
}

bool get_force_font_compress(ps_object& value) {
  return make_number_array(vm->user.ForceFontCompress, value);
}

// Null means that no factor is set and is stored as -1, which a caller cannot ask for directly
// because numbers must be above zero. The test is written as !(factor > 0) so that it also refuses
// a NaN, and it looks at the float, so a number too small for one counts as zero.
bool set_resolution_factor(const ps_object& value) {
  float factor = value.is(PsType::null) ? -1.0f : static_cast<float>(number_value(value));
  if (!value.is(PsType::null) && !(factor > 0)) return raise_error(PsError::rangecheck);
  vm->user.ResolutionFactor = factor;
  return true;
}

// Turns the stored -1 back into null, so that what was set as null is also read as null.
bool get_resolution_factor(ps_object& value) {
  float factor = vm->user.ResolutionFactor;
  value = factor > 0 ? ps_real(factor) : ps_null();
  return true;
}

bool set_halftone_mode(const ps_object& value) {
  // The range is checked before the value is narrowed to 8 bits; otherwise 256 would be stored as
  // 0 and pass for a valid mode.
  if (value.integer < 0 || value.integer > 2) return raise_error(PsError::rangecheck);
  vm->user.HalftoneMode = static_cast<int8_t>(value.integer);
  return true;
}

bool get_halftone_mode(ps_object& value) {
  value = ps_integer(vm->user.HalftoneMode);
  return true;
}

// The field holds the position in this list plus one: DefaultTrue is 1 and ForceFalse is 4.
// Changing the order changes what a stored number means.
constexpr sys::Number kAntiAliasModes[] = {sys::DefaultTrue, sys::DefaultFalse, sys::ForceTrue,
                                           sys::ForceFalse};

// A name that is none of them is left for a later version to know.
bool set_anti_alias_default(const ps_object& value) {
  for (uint8_t i = 0; i < std::size(kAntiAliasModes); ++i) {
    if (is_sys_name(value, kAntiAliasModes[i])) vm->user.ShadingAntiAliasDefault = i + 1;
  }
  return true;
}

// Undoes the plus one of the setter, so the field must be between 1 and 4: a stored 3 gives index
// 2, ForceTrue. A zero would index before the start of the list.
bool get_anti_alias_default(ps_object& value) {
  value = sys_name(kAntiAliasModes[vm->user.ShadingAntiAliasDefault - 1]);
  return true;
}

// A negative number is taken as 0 and raises no error, unlike in the setters that check a range.
bool set_max_super_screen(const ps_object& value) {
  vm->user.MaxSuperScreen = std::max(value.integer, 0);
  return true;
}

bool set_recombine_trap_width(const ps_object& value) {
  double width = number_value(value);
  // Both ends are allowed: 0 and 36 are accepted, 36.5 is a rangecheck.
  if (width < 0 || width > 36) return raise_error(PsError::rangecheck);
  vm->user.RecombineTrapWidth = static_cast<float>(width);
  return true;
}

bool set_overprint_process(const ps_object& value) {
  bool wanted = value.integer != 0;
  // The call is made only for a real change, and before the field is written, so during it
  // vm->user still holds the old setting. Setting true twice in a row calls it once at most.
  if (wanted != vm->user.OverprintProcess) overprint_mode_changed(wanted);
  vm->user.OverprintProcess = wanted;
  return true;
}

// Marks the colour setup as changed even when the new value equals the old one.
bool set_transformed_spot_overprint(const ps_object& value) {
  vm->user.TransformedSpotOverprint = value.integer != 0;
  color_setup_changed = true;
  return true;
}

// The last number given to a transfer function. It is not set back when the function is removed:
// after function 1 and then an empty value, the next function gets 2, so it cannot be mistaken for
// the first. Serial 0 stands for no function.
uint32_t last_transfer_serial = 0;

// A procedure is taken as it is; numbers must make a curve.
bool set_transfer_function(const ps_object& value) {
  // Runs before anything is stored, so numbers that fail the check leave the previous function in
  // force. Null is no array and skips the check.
  if (value.is_array() && !value.executable() && !calibration_curve_check(value)) return false;
  user_params& user = vm->user;
  // Going from no function to no function is the one case that leaves the colour setup alone. The
  // old serial is needed here, so this must stay above the assignments.
  if (value.length > 0 || user.transfer_serial != 0) color_setup_changed = true;
  user.TransferFunction = value;
  user.transfer_serial = value.length > 0 ? ++last_transfer_serial : 0;
  return true;
}

bool get_transfer_function(ps_object& value) {
  value = vm->user.TransferFunction;
  return true;
}

// ---------------------------------------------------------------- the job

std::string_view statusdict_text(int system_name) {
  // The lookup can leave an error pending, but here an absent entry is normal. The earlier error
  // state is put back, and a missing value or one that is not a string gives empty text.
  PsError before = pending_error;
  const ps_object* value = statusdict_value(system_name);
  pending_error = before;
  return value && value->is(PsType::string) ? string_text(*value) : std::string_view();
}

// The structured comments of a document tell more than the name that its sender gave the job.
bool set_job_name(const ps_object& value) {
  std::string_view name = string_text(value);
  std::string_view sender = statusdict_text(sys::ForDSC);
  std::string_view title = statusdict_text(sys::TitleDSC);
  ps_object job_name = value;
  // The sender's name must be the whole job name or end at a semicolon. For the sender "report",
  // both "report" and "report; copy" match, but "report2" does not. The index stays in bounds
  // because a name that starts with the sender and differs in size is longer.
  bool from_sender =
      name.starts_with(sender) && (name.size() == sender.size() || name[sender.size()] == ';');
  // An empty sender would match as the start of whatever name is given, so it is ruled out here.
  // Without a title there is nothing to add, and the name is stored as it came.
  if (!sender.empty() && !title.empty() && from_sender) {
    // With the sender "a.ps" and the title "Annual report" the job is called "a.ps; document:
    // Annual report". Text after the semicolon in the given name is dropped.
    std::string text = std::string(sender) + "; document: " + std::string(title);
    if (!make_string(text.data(), text.size(), job_name)) return false;
  }
  // Stored before the procedure below is called, so that it can already see the new name. If that
  // call fails, the name stays stored.
  if (!statusdict_store(sys::jobname, job_name)) return false;
  PsError before = pending_error;
  const ps_object* send = statusdict_value(sys::sendprinterstate);
  pending_error = before;
  // The procedure is optional: without one the setter has succeeded, and with one its outcome
  // becomes the result of the setter.
  return !send || call_guarded(*send);
}

bool get_job_name(ps_object& value) {
  const ps_object* name = statusdict_value(sys::jobname);
  if (!name) return false;
  std::string_view text = name->is(PsType::string) ? string_text(*name) : std::string_view();
  // The caller gets a string newly made from the text. A jobname that is not a string reads as an
  // empty one, whereas a missing entry makes the getter fail.
  return make_string(text.data(), text.size(), value);
}

bool set_job_timeout(const ps_object& value) {
  if (value.integer < 0) return raise_error(PsError::rangecheck);
  // The number goes straight to the timer and not to vm->user, so the getter has to ask the timer
  // what remains instead of returning the number that was set.
  job_timer_start(value.integer);
  return true;
}

bool get_job_timeout(ps_object& value) {
  value = ps_integer(job_timer_remaining());
  return true;
}

bool set_wait_timeout(const ps_object& value) {
  if (value.integer < 0) return raise_error(PsError::rangecheck);
  // Lives in statusdict, where PostScript code may also reach it; the getter therefore returns
  // whatever object is there, without checking its type.
  return statusdict_store(sys::waittimeout, value);
}

bool get_wait_timeout(ps_object& value) {
  const ps_object* seconds = statusdict_value(sys::waittimeout);
  if (!seconds) return false;
  value = *seconds;
  return true;
}

// ---------------------------------------------------------------- smoothness

// The two bounds are only ever changed together, after everything else.
bool accept(const ps_object&) {
  return true;
}

// Judges both bounds together, with the current value standing in for one that is absent or not a
// number. From a range of 0.1 to 0.5, a minimum of 0.6 alone is a rangecheck, but 0.6 with a
// maximum of 0.8 is accepted. Checked one at a time, that same minimum would fail against the old
// maximum.
bool set_smoothness_range(const ps_object& dict) {
  const ps_object* lowest = dict_lookup(dict, sys::MinSmoothness);
  const ps_object* highest = dict_lookup(dict, sys::MaxSmoothness);
  double minimum = lowest && lowest->is_number() ? number_value(*lowest) : vm->user.MinSmoothness;
  double maximum =
      highest && highest->is_number() ? number_value(*highest) : vm->user.MaxSmoothness;
  if (minimum < 0 || maximum > 1 || minimum > maximum) return raise_error(PsError::rangecheck);
  vm->user.MinSmoothness = static_cast<float>(minimum);
  vm->user.MaxSmoothness = static_cast<float>(maximum);
  return true;
}

// In the order in which they are applied and reported.
constexpr Parameter kUserParameters[] = {
    field<&U::MaxFontItem>(sys::MaxFontItem),
    field<&U::MinFontCompress>(sys::MinFontCompress),
    field<&U::MaxUPathItem>(sys::MaxUPathItem),
    field<&U::MaxFormItem>(sys::MaxFormItem),
    field<&U::MaxPatternItem>(sys::MaxPatternItem),
    field<&U::MaxScreenItem>(sys::MaxScreenItem),
    stack_limit<&U::MaxOpStack>(sys::MaxOpStack),
    stack_limit<&U::MaxDictStack>(sys::MaxDictStack),
    stack_limit<&U::MaxExecStack>(sys::MaxExecStack),
    field<&U::MaxLocalVM>(sys::MaxLocalVM),
    field<&U::VMReclaim>(sys::VMReclaim),
    field<&U::VMThreshold>(sys::VMThreshold),
    colour_field<&U::OverprintBlack>(sys::OverprintBlack),
    colour_field<&U::OverprintBlackOnly>(sys::OverprintBlackOnly),
    {{sys::OverprintProcess, {PsType::boolean}},
     set_overprint_process,
     get_field<&U::OverprintProcess>},
    colour_field<&U::OverprintGray>(sys::OverprintGray),
    colour_field<&U::OverprintWhite>(sys::OverprintWhite),
    colour_field<&U::NegativeJob>(sys::NegativeJob),
    field<&U::IgnoreSetTransfer>(sys::IgnoreSetTransfer),
    field<&U::IgnoreSetBlackGeneration>(sys::IgnoreSetBlackGeneration),
    field<&U::ImpositionForceErasePage>(sys::ImpositionForceErasePage),
    {{sys::JobName, {{PsType::string, kReadOnly}}}, set_job_name, get_job_name},
    {{sys::JobTimeout, {PsType::integer}}, set_job_timeout, get_job_timeout},
    {{sys::WaitTimeout, {PsType::integer}}, set_wait_timeout, get_wait_timeout},
    {{sys::ForceFontCompress, kAnyArray}, set_force_font_compress, get_force_font_compress},
    field<&U::NeverRender>(sys::NeverRender),
    field<&U::VignetteDetect>(sys::VignetteDetect),
    field<&U::VignetteMinFills>(sys::VignetteMinFills),
    field<&U::VignetteLinearMaxStep>(sys::VignetteLinearMaxStep),
    field<&U::VignetteLogMaxStep>(sys::VignetteLogMaxStep),
    colour_field<&U::PhotoshopInput>(sys::PhotoshopInput),
    field<&U::AdobeFilePosition>(sys::AdobeFilePosition),
    field<&U::RecordStats>(sys::RecordStats),
    {{sys::ResolutionFactor, {PsType::integer, PsType::real, PsType::null}},
     set_resolution_factor,
     get_resolution_factor},
    field<&U::IdiomRecognition>(sys::IdiomRecognition),
    number_field<&U::MinShadingSize>(sys::MinShadingSize),
    field<&U::VignetteReplacement>(sys::VignetteReplacement),
    bounded_field<&U::GouraudLinearity, 0>(sys::GouraudLinearity),
    bounded_field<&U::BlendLinearity, 0>(sys::BlendLinearity),
    {{sys::HalftoneMode, {PsType::integer}}, set_halftone_mode, get_halftone_mode},
    {{sys::MaxSuperScreen, {PsType::integer}}, set_max_super_screen, get_field<&U::MaxSuperScreen>},
    field<&U::RejectPreseparatedJobs>(sys::RejectPreseparatedJobs),
    field<&U::AutomaticBinding>(sys::AutomaticBinding),
    field<&U::AccurateScreens>(sys::AccurateScreens),
    {{sys::TransferFunction,
      {{PsType::array, kReadOnly}, {PsType::packed_array, kReadOnly}, PsType::null}},
     set_transfer_function,
     get_transfer_function},
    colour_field<&U::UseAllSetTransfer>(sys::UseAllSetTransfer),
    field<&U::AdobeArct>(sys::AdobeArct),
    colour_field<&U::AdobeCIETransfers>(sys::AdobeCIETransfers),
    field<&U::HalftoneColorantMapping>(sys::HalftoneColorantMapping),
    field<&U::RecombineWeakMergeTest>(sys::RecombineWeakMergeTest),
    {{sys::RecombineTrapWidth, kNumber},
     set_recombine_trap_width,
     get_field<&U::RecombineTrapWidth>},
    field<&U::UseScreenCacheName>(sys::UseScreenCacheName),
    field<&U::IgnoreOverprintMode>(sys::IgnoreOverprintMode),
    {{sys::TransformedSpotOverprint, {PsType::boolean}},
     set_transformed_spot_overprint,
     get_field<&U::TransformedSpotOverprint>},
    field<&U::SilentFontFault>(sys::SilentFontFault),
    field<&U::FasterColorSmoothness>(sys::FasterColorSmoothness),
    colour_field<&U::AdobeProcessSeparations>(sys::AdobeProcessSeparations),
    field<&U::InterpolateAllImages>(sys::InterpolateAllImages),
    field<&U::InterpolateAllMasks>(sys::InterpolateAllMasks),
    {{sys::ShadingAntiAliasDefault, {PsType::name}},
     set_anti_alias_default,
     get_anti_alias_default},
    {{sys::MinSmoothness, kNumber}, accept, get_field<&U::MinSmoothness>},
    {{sys::MaxSmoothness, kNumber}, accept, get_field<&U::MaxSmoothness>},
};

}  // namespace

namespace op {

bool setuserparams() {
  if (!check_parameter_dict()) return false;
  ps_object dict = operand(0);
  // The smoothness bounds come last, so a rangecheck from them leaves the parameters already
  // applied in place. The operand is popped only after both steps succeed, so it is not removed
  // here on failure.
  if (!apply_parameters(dict, kUserParameters) || !set_smoothness_range(dict)) return false;
  pop_operands(1);
  return true;
}

bool currentuserparam() {
  return read_parameter(kUserParameters);
}

bool currentuserparams() {
  ps_object dict;
  // The dictionary is pushed only once it has been filled without error.
  return parameters_to_dict(kUserParameters, dict) && push_operand(dict);
}

}  // namespace op
}  // namespace rip
