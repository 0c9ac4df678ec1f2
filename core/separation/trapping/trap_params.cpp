// settrapparams and currenttrapparams, and what their keys mean.
#include "core/separation/trapping/trap_params.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "core/interp/access.h"
#include "core/interp/dict.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/ink_names.h"
#include "core/interp/names.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"
#include "core/interp/vm.h"

namespace rip {

namespace {

// ---------------------------------------------------------------- the keys

enum class Kind { number, scaling, integer, boolean, choice, text, by_colorant };

// In the order of their codes.
constexpr std::string_view kRules[] = {"Spread", "Choke", "Center", "Normal", "None"};
constexpr std::string_view kDebugMarks[] = {"None", "Stroke", "Fill"};
// The order must match TrapHighlight, because `choice_in` casts the position to that type: "Green"
// is at 2 and so becomes `TrapHighlight::green`.
constexpr std::string_view kHighlights[] = {"None", "Red", "Green"};

using Record = trap_param_record;

// One row tells `check` what a key may hold and `read_fields` where its value goes. A row sets
// `real` or `word`, not both. With neither, the key is still checked and copied, but something
// other than the table has to read it.
struct Parameter {
  sys::Number key;
  Kind kind;
  float Record::*real = nullptr;
  int32_t Record::*word = nullptr;
  std::span<const std::string_view> choices = {};
};

constexpr Parameter number(sys::Number key, float Record::*field, Kind kind = Kind::number) {
  return {key, kind, field};
}
// Booleans and integers share this, since both end up in an int32_t of the record. The kind only
// decides which type `template_of` accepts.
constexpr Parameter word(sys::Number key, int32_t Record::*field, Kind kind = Kind::boolean) {
  return {key, kind, nullptr, field};
}
constexpr Parameter choice(sys::Number key, std::span<const std::string_view> choices,
                           int32_t Record::*field = nullptr) {
  return {key, Kind::choice, nullptr, field, choices};
}

// The position here is the index in `private_params`, so the order matters to whoever reads that
// array.
constexpr sys::Number kPrivateKeys[] = {sys::TsnPrivateTrapParam0, sys::TsnPrivateTrapParam1,
                                        sys::TsnPrivateTrapParam2, sys::TsnPrivateTrapParam3,
                                        sys::TsnPrivateTrapParam4, sys::TsnPrivateTrapParam5,
                                        sys::TsnPrivateTrapParam6, sys::TsnPrivateTrapParam7};

// Those without a field are read by `read_dependent`.
constexpr Parameter kParameters[] = {
    word(sys::Enabled, &Record::enabled),
    number(sys::TrapWidth, &Record::trap_width),
    number(sys::BlackWidth, nullptr),
    number(sys::TsnImageTrapWidth, nullptr),
    number(sys::TsnSmallTextTrapWidth, &Record::small_text_trap_width),
    number(sys::TsnSmallTextThreshold, &Record::small_text_threshold),
    number(sys::TsnTrapWidthRatioLimit, &Record::trap_width_ratio_limit),
    number(sys::StepLimit, &Record::step_limit),
    number(sys::TrapColorScaling, &Record::trap_color_scaling, Kind::scaling),
    number(sys::SlidingTrapLimit, &Record::sliding_trap_limit),
    number(sys::BlackDensityLimit, &Record::black_density_limit),
    number(sys::BlackColorLimit, &Record::black_color_limit),
    number(sys::TsnWhiteDensityLimit, &Record::white_density_limit),
    word(sys::TsnAutoChokeSuperBlack, &Record::auto_choke_super_black),
    word(sys::TsnPoorTrapRule, &Record::poor_trap_rule, Kind::integer),
    word(sys::ImageToObjectTrapping, &Record::image_to_object_trapping),
    word(sys::ImageInternalTrapping, &Record::image_internal_trapping),
    word(sys::ImageResolution, &Record::image_resolution, Kind::integer),
    word(sys::TsnSpecialCaseSpreadIntoImage, &Record::special_case_spread_into_image),
    choice(sys::ImageTrapPlacement, kRules),
    choice(sys::TsnTextToImageRule, kRules),
    choice(sys::TsnObjectToImageRule, kRules),
    word(sys::TsnRTFTest, &Record::rtf_test),
    choice(sys::TsnDebugMarks, kDebugMarks, &Record::debug_marks),
    choice(sys::TsnHighlightTrapColor, kHighlights),
    word(sys::TsnDefaultZone, nullptr),
    {sys::TrapSetName, Kind::text},
    {sys::ColorantZoneDetails, Kind::by_colorant},
    number(kPrivateKeys[0], nullptr),
    number(kPrivateKeys[1], nullptr),
    number(kPrivateKeys[2], nullptr),
    number(kPrivateKeys[3], nullptr),
    number(kPrivateKeys[4], nullptr),
    number(kPrivateKeys[5], nullptr),
    number(kPrivateKeys[6], nullptr),
    number(kPrivateKeys[7], nullptr),
};
// For the dictionaries inside ColorantZoneDetails. They have no fields, as `current_trap_settings`
// puts the values into optionals of their own.
constexpr Parameter kOfColorant[] = {{sys::StepLimit, Kind::number},
                                     {sys::TrapColorScaling, Kind::scaling}};

// The number of choices for a name that is none of them.
int32_t code_of(const ps_object& name, std::span<const std::string_view> choices) {
  // A search that fails ends at the size of the list: with `kRules`, "Center" gives 2 and an
  // unknown name 5. `is_in_range` refuses the 5, so the readers can cast the result once a
  // dictionary has been checked.
  return static_cast<int32_t>(std::ranges::find(choices, name.name->text()) - choices.begin());
}

// ---------------------------------------------------------------- checking

DictKey template_of(const Parameter& parameter) {
  // Numbers may come as integers or reals, whereas an integer kind refuses a real. The trap set's
  // name may be a string or a name.
  switch (const sys::Number key = parameter.key; parameter.kind) {
    case Kind::integer:
      return {key, {PsType::integer}};
    case Kind::boolean:
      return {key, {PsType::boolean}};
    case Kind::choice:
      return {key, {PsType::name}};
    case Kind::text:
      return {key, {{PsType::string, kReadOnly}, PsType::name}};
    case Kind::by_colorant:
      return {key, {{PsType::dict, kReadOnly}}};
    default:
      return {key, {PsType::integer, PsType::real}};
  }
}

// Zero passes for every number, and integers obey the lower bound too. A scaling of 1.5 is
// refused, while a step limit of 1.5 passes. Booleans, strings and the like have no range and pass
// at once.
bool is_in_range(const Parameter& parameter, const ps_object& value) {
  if (parameter.kind == Kind::choice) {
    return code_of(value, parameter.choices) < std::ssize(parameter.choices);
  }
  return !value.is_number() || (number_value(value) >= 0 &&
                                (parameter.kind != Kind::scaling || number_value(value) <= 1));
}

// Goes through the table and not through the dictionary, so keys that the table lacks are neither
// refused nor looked at. It calls itself for each colorant with `kOfColorant`, which has no nested
// kind, so that ends one level down.
bool check(const ps_object& dict, std::span<const Parameter> parameters) {
  auto check_colorant = [](const ps_object& name, const ps_object& details) {
    return name.is(PsType::name) && details.is(PsType::dict)
               ? check(details, kOfColorant)
               : raise_error_errorinfo(PsError::typecheck, name, details);
  };
  return std::ranges::all_of(parameters, [&](const Parameter& parameter) {
    const ps_object* value;
    if (!dictmatch_key(dict, template_of(parameter), value)) return false;
    // Every key is optional; one that is absent gets its default when the settings are read.
    if (!value) return true;
    if (parameter.kind == Kind::by_colorant) return dict_each(*value, check_colorant);
    return is_in_range(parameter, *value) ||
           raise_error_errorinfo_sysname(PsError::rangecheck, parameter.key, *value);
  });
}

// ---------------------------------------------------------------- copying what has been checked

bool copy_entries(const ps_object& from, std::span<const Parameter> parameters, ps_object& to);

// Builds a new dictionary for the colorants and one for each of them, with the keys of
// `kOfColorant` only. The result replaces the target's whole entry: if Cyan was set and a request
// names only Magenta, Cyan is gone afterwards.
bool copy_colorants(const ps_object& from, ps_object& to) {
  return dict_create(0, to) &&
         dict_each(from, [&](const ps_object& name, const ps_object& details) {
           ps_object copy;
           return dict_create(std::size(kOfColorant), copy) &&
                  copy_entries(details, kOfColorant, copy) && dict_insert_name(to, name, copy);
         });
}

// The copy shares nothing that a job could change.
bool copy_entries(const ps_object& from, std::span<const Parameter> parameters, ps_object& to) {
  // Only keys of the table are carried over, and those absent from `from` leave `to` as it is.
  // That lets `settrapparams` lay a request over the current values by calling this twice on one
  // target.
  return std::ranges::all_of(parameters, [&](const Parameter& parameter) {
    const ps_object* value = dict_lookup(from, parameter.key);
    if (!value) return true;
    // This is enough for numbers, booleans and names. Dictionaries and strings only refer to their
    // contents, so the next steps give them contents of their own.
    ps_object copy = *value;
    // ColorantZoneDetails is the only key whose checked value can be a dictionary, so any
    // dictionary met here has colorants in it.
    if (value->is(PsType::dict) && !copy_colorants(*value, copy)) return false;
    if (value->is(PsType::string)) {
      const std::string_view text = string_text(*value);
      if (!make_string(text.data(), text.size(), copy)) return false;
    }
    return dict_insert_name(to, parameter.key, copy);
  });
}

// Gives a null object when the name cannot be made, which `parameters_in_force` takes as failure.
ps_object key_in_internaldict() {
  name_record* name = cache_name("trapparams");
  return name ? ps_name(name) : ps_null();
}

// Jobs can reach them, so they are checked whenever they are read.
bool parameters_in_force(ps_object& dict) {
  const ps_object key = key_in_internaldict();
  if (!key.is(PsType::name)) return false;
  const ps_object* found = dict_lookup(internaldict, key);
  // Before the first `settrapparams` there is nothing to find. An empty dictionary then stands for
  // defaults throughout.
  if (!found || !found->is(PsType::dict)) return dict_create(0, dict);
  // `dict` now refers to the stored dictionary itself. Whatever is changed or handed to a job must
  // come from `copy_parameters_in_force` instead.
  return check(dict = *found, kParameters);
}

bool copy_parameters_in_force(ps_object& copy) {
  ps_object current;
  return parameters_in_force(current) && dict_create(std::size(kParameters), copy) &&
         copy_entries(current, kParameters, copy);
}

// ---------------------------------------------------------------- reading what has been checked

std::optional<float> number_in(const ps_object& dict, sys::Number key) {
  const ps_object* value = dict_lookup(dict, key);
  return value ? std::optional(static_cast<float>(number_value(*value))) : std::nullopt;
}

// The position is cast straight to `Code`, so the choices must be in the order of that enumeration
// and the dictionary must have been checked before.
template <typename Code>
Code choice_in(const ps_object& dict, sys::Number key, std::span<const std::string_view> choices,
               Code otherwise) {
  const ps_object* value = dict_lookup(dict, key);
  return value ? static_cast<Code>(code_of(*value, choices)) : otherwise;
}

// Absent keys leave the record's defaults alone, so the record must be fresh. The private
// parameters differ: an absent one is set to 0.
void read_fields(const ps_object& dict, Record& record) {
  for (const Parameter& parameter : kParameters) {
    const ps_object* value = dict_lookup(dict, parameter.key);
    if (value && parameter.real) record.*parameter.real = static_cast<float>(number_value(*value));
    if (!value || !parameter.word) continue;
    // Names are stored as their position among the choices; integers and booleans are both taken
    // from the object's `integer`.
    record.*parameter.word =
        parameter.kind == Kind::choice ? code_of(*value, parameter.choices) : value->integer;
  }
  for (size_t i = 0; i < std::size(kPrivateKeys); ++i) {
    record.private_params[i] = number_in(dict, kPrivateKeys[i]).value_or(0);
  }
}

// Must run after `read_fields`, since it builds on `trap_width` and `image_to_object_trapping`.
void read_dependent(const ps_object& dict, Record& record) {
  constexpr double kWidest = 1e6;
  const double factor = number_in(dict, sys::BlackWidth).value_or(1);
  // BlackWidth is a factor and not a width: 1.5 with a trap width of 0.25 gives 0.375. The product
  // is formed in double and capped before it is narrowed, so that two huge values cannot overflow
  // the float.
  record.black_width = static_cast<float>(std::min(factor * record.trap_width, kWidest));
  // Unlike BlackWidth, this is a width in its own right, and it falls back to the trap width.
  record.image_trap_width = number_in(dict, sys::TsnImageTrapWidth).value_or(record.trap_width);
  TrapImageRule& placement = record.image_trap_placement;
  // Without image to object trapping, the placement is none whatever the key says. The two rules
  // below take the placement as their default, so they become none as well unless the dictionary
  // sets them.
  placement = record.image_to_object_trapping
                  ? choice_in(dict, sys::ImageTrapPlacement, kRules, placement)
                  : TrapImageRule::none;
  record.text_to_image_rule = choice_in(dict, sys::TsnTextToImageRule, kRules, placement);
  record.object_to_image_rule = choice_in(dict, sys::TsnObjectToImageRule, kRules, placement);
}

}  // namespace

float trap_settings::widest_trap() const {
  return std::max({record.trap_width, record.black_width, record.image_trap_width,
                   record.small_text_trap_width});
}

bool current_trap_settings(trap_settings& settings) {
  ps_object dict;
  if (!parameters_in_force(dict)) return false;
  // Clears what the caller's object held before, as the readers skip absent keys.
  settings = {};
  read_fields(dict, settings.record);
  read_dependent(dict, settings.record);
  settings.highlight =
      choice_in(dict, sys::TsnHighlightTrapColor, kHighlights, TrapHighlight::none);
  const ps_object* default_zone = dict_lookup(dict, sys::TsnDefaultZone);
  settings.default_zone = default_zone && default_zone->integer;
  const ps_object* colorants = dict_lookup(dict, sys::ColorantZoneDetails);
  return !colorants || dict_each(*colorants, [&](const ps_object& name, const ps_object& details) {
    // Values that are absent stay empty, so that a limit of 0 can be told from one that was not
    // given.
    settings.colorants[ink_name_text(name)] = {number_in(details, sys::StepLimit),
                                               number_in(details, sys::TrapColorScaling)};
    return true;
  });
}

namespace op {

// Merges the request into the parameters in force: a request with only TrapWidth changes that and
// keeps the rest.
bool settrapparams() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object request = operand(0);
  if (!request.is(PsType::dict)) return raise_error(PsError::typecheck);
  if (!readable(request)) return raise_error(PsError::invalidaccess);
  // Holds until the function returns, so the merged dictionary and all copies in it are made in
  // local VM.
  VmMode local(false);
  ps_object merged;
  // The order matters. The request is checked whole before anything is copied, its entries go in
  // last so that they win, and the stored dictionary is replaced only once the merged one is
  // complete. A failure on the way leaves the old parameters in force.
  if (!check(request, kParameters) || !copy_parameters_in_force(merged) ||
      !copy_entries(request, kParameters, merged) ||
      !dict_insert_name(rip::internaldict, key_in_internaldict(), merged)) {
    return false;
  }
  // Only after success, so that a failing call leaves its operand on the stack.
  pop_operands(1);
  return true;
}

bool currenttrapparams() {
  ps_object copy;
  return copy_parameters_in_force(copy) && push_operand(copy);
}

}  // namespace op

}  // namespace rip
