// Reading a hooks dictionary, and the operators that install one.
#include "core/dl/hooks/hook_tables.h"

#include <algorithm>

#include "core/dl/hooks/hook_caches.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/call_guard.h"
#include "core/interp/dict.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "memory/mm.h"

namespace rip {

bool replacement_is_running = false;

bool check_hook_keys(const ps_object& dict, std::span<const sys::Number> keys) {
  if (!readable(dict)) return raise_error(PsError::invalidaccess);
  return dict_each(dict, [&](const ps_object& key, const ps_object& value) {
    if (!key.is(PsType::name)) return raise_error(PsError::undefinedresult);
    const int number = key.name->system_number;
    return number == sys::Private || std::ranges::count(keys, number) ||
           raise_error_errorinfo(PsError::configurationerror, key, value);
  });
}

namespace {

constexpr PsType kDict = PsType::dict, kArray = PsType::array, kPacked = PsType::packed_array,
                 kNull = PsType::null, kBoolean = PsType::boolean;

// Null objects for what is absent.
template <size_t N>
bool read_keys(const ps_object& dict, const DictKey (&keys)[N], ps_object (&values)[N]) {
  sys::Number names[N];
  std::ranges::transform(keys, names, &DictKey::key);
  const ps_object* found[N];
  if (!check_hook_keys(dict, names) || !dictmatch(dict, keys, found)) return false;
  std::ranges::transform(found, values, [](auto* value) { return value ? *value : ps_null(); });
  return true;
}

bool refuse(PsError error, int key, const ps_object& value) {
  return raise_error_errorinfo_sysname(error, key, value);
}

// ---------------------------------------------------------------- options

// 0 for what is none.
uint8_t path_form_of(const ps_object& value) {
  constexpr uint8_t kByNumber[] = {1, 3, 2, 3, 2};
  if (value.is(PsType::integer)) return uint32_t(value.integer) < 5 ? kByNumber[value.integer] : 0;
  return value.is(kNull) || is_sys_name(value, sys::ASCII) ? 1
                                                           : 2 * is_sys_name(value, sys::Binary);
}

uint8_t coordinate_space_of(const ps_object& name) {
  constexpr sys::Number kSpaces[] = {sys::Device, sys::Default, sys::User, sys::Original};
  const auto* found = std::ranges::find(kSpaces, name.name->system_number);
  return found == std::end(kSpaces) ? 0 : uint8_t(found - kSpaces + 1);
}

bool parse_options(const ps_object& dict, dl_hook_options& options) {
  // In the order of HookOption, and then another name of ClippedOut.
  static constexpr DictKey kKeys[] = {{sys::PathForm, {PsType::name, PsType::integer, kNull}},
                                      {sys::CoordinateSpace, {PsType::name, kNull}},
                                      {sys::FlatPaths, {kBoolean, kNull}},
                                      {sys::InputColor, {kBoolean, kNull}},
                                      {sys::CoalesceClips, {kBoolean, kNull}},
                                      {sys::ClippedOut, {kBoolean, kNull}},
                                      {sys::UseTDLTv1, {kBoolean, kNull}},
                                      {sys::SeeClippedOut, {kBoolean, kNull}}};
  ps_object values[std::size(kKeys)];
  if (dict.is(kNull)) return true;
  if (!read_keys(dict, kKeys, values)) return false;
  for (size_t i = 0; i < std::size(kKeys); ++i) {
    const ps_object& value = values[i];
    const int key = kKeys[i].key;
    if (!dict_lookup(dict, key) || (key == sys::CoordinateSpace && value.is(kNull))) continue;
    uint8_t& option = options[key == sys::SeeClippedOut ? size_t(HookOption::clipped_out) : i];
    option = key == sys::PathForm          ? path_form_of(value)
             : key == sys::CoordinateSpace ? coordinate_space_of(value)
                                           : 1 + (value.is(kBoolean) && value.integer);
    if (option == 0) return refuse(PsError::rangecheck, key, value);
  }
  return true;
}

// ---------------------------------------------------------------- placeholders

bool check_length(const ps_object& data, int key, int length) {
  const ps_object* value = dict_lookup(data, key);
  return !value || (value->is_array() && value->length == length) ||
         refuse(PsError::rangecheck, key, *value);
}

// What is replaced whole must not be something that the job still needs.
bool check_simple(const ps_object& data, int key) {
  const ps_object* value = dict_lookup(data, key);
  return !value || !value->is_composite() || refuse(PsError::typecheck, key, *value);
}

// `inner` stays null when the key is absent.
bool check_inner(const ps_object& data, int key, std::span<const sys::Number> keys,
                 const ps_object*& inner) {
  inner = dict_lookup(data, key);
  if (!inner) return true;
  return inner->is(kDict) ? check_hook_keys(*inner, keys) : refuse(PsError::typecheck, key, *inner);
}

bool check_target_data(const ps_object& data) {
  constexpr sys::Number kKeys[] = {
      sys::Target,        sys::Matrix,        sys::InvertMatrix,  sys::PathMatrix,
      sys::UserPath,      sys::Rule,          sys::FormDict,      sys::PatternDict,
      sys::PatternMatrix, sys::CharacterName, sys::CharacterCode, sys::FontDict,
      sys::Count,         sys::count,         sys::Operator,      sys::Success};
  return check_hook_keys(data, kKeys) && check_length(data, sys::Matrix, 6) &&
         check_length(data, sys::InvertMatrix, 6) && check_length(data, sys::PatternMatrix, 6) &&
         check_length(data, sys::PathMatrix, 6);
}

bool check_image_data(const ps_object& image, bool older_form) {
  for (int key : kImageKeys) {
    const ps_object* value = dict_lookup(image, key);
    const bool filled = older_form && (key == sys::ImageMatrix || key == sys::Decode);
    if (!filled && !check_simple(image, key)) return false;
    if (!filled || !value || value->is(kNull)) continue;
    if (!value->is_array()) return refuse(PsError::typecheck, key, *value);
    if (key == sys::Decode ? value->length < 8 : value->length != 6) {
      return refuse(PsError::rangecheck, key, *value);
    }
  }
  return true;
}

bool check_color_data(const ps_object& color, bool older_form) {
  const ps_object* transfer;
  return dictmatch_key(color, {sys::TransferFunction, {kArray}}, transfer) &&
         (older_form ||
          (check_simple(color, sys::ColorValue) && check_length(color, sys::TransferFunction, 4)));
}

bool check_object_data(const ps_object& data, bool older_form) {
  constexpr sys::Number kKeys[] = {
      sys::Class,         sys::Target,       sys::Matrix,     sys::InvertMatrix, sys::BoundingBox,
      sys::PathMatrix,    sys::Path,         sys::Rule,       sys::Color,        sys::Pen,
      sys::Clipping,      sys::Position,     sys::CacheID,    sys::FontDict,     sys::CharacterName,
      sys::CharacterCode, sys::Count,        sys::count,      sys::Operator,     sys::Image,
      sys::ShadingDict,   sys::VignetteKind, sys::ColorCurve, sys::Smoothness,   sys::Coords};
  constexpr sys::Number kPenKeys[] = {sys::linewidth,  sys::linecap, sys::dash,
                                      sys::dashoffset, sys::join,    sys::miterlimit};
  constexpr sys::Number kTargetKeys[] = {sys::First, sys::Actual};
  const ps_object* inner;
  return check_hook_keys(data, kKeys) && check_length(data, sys::Matrix, 6) &&
         check_length(data, sys::InvertMatrix, 6) && check_length(data, sys::BoundingBox, 4) &&
         check_length(data, sys::Position, 2) && check_simple(data, sys::Path) &&
         check_simple(data, sys::Clipping) && check_length(data, sys::PathMatrix, 6) &&
         check_inner(data, sys::Image, kImageKeys, inner) &&
         (!inner || check_image_data(*inner, older_form)) &&
         check_inner(data, sys::Pen, kPenKeys, inner) &&
         check_inner(data, sys::Target, kTargetKeys, inner) &&
         check_inner(data, sys::Color, kColorKeys, inner) &&
         (!inner || check_color_data(*inner, older_form));
}

// ---------------------------------------------------------------- targets and classes

bool dl_hook_parse_target(const ps_object& dict, dl_hook_target_record& record) {
  static constexpr DictKey kKeys[] = {{sys::Options, {kDict, kNull}},
                                      {sys::Begin, {kArray, kPacked, kNull}},
                                      {sys::End, {kArray, kPacked, kNull}},
                                      {sys::Data, {kDict}}};
  ps_object values[std::size(kKeys)];
  if (!read_keys(dict, kKeys, values)) return false;
  record = {values[1], values[2], values[3]};
  return parse_options(values[0], record.options) &&
         (record.data.is(kNull) || check_target_data(record.data));
}

bool dl_hook_parse_class(const ps_object& dict, ObjectClass kind, hook_tables& tables) {
  static constexpr DictKey kKeys[] = {{sys::Options, {kDict, kNull}},
                                      {sys::Callback, {kArray, kPacked, kNull, kDict}},
                                      {sys::Data, {kDict, kNull}}};
  ps_object values[std::size(kKeys)];
  if (!read_keys(dict, kKeys, values)) return false;
  dl_hook_class_record& record = tables.classes[size_t(kind)] = {values[1], values[2]};
  if (!parse_options(values[0], record.options)) return false;
  if (record.callback.is(kDict) && kind != ObjectClass::image) {
    return refuse(PsError::typecheck, sys::Callback, record.callback);
  }
  return record.data.is(kNull) ||
         check_object_data(record.data, tables.is_on(HookOption::older_form, Target::none, kind));
}

// Calls `parse` with the number and the dictionary of each name that has one.
template <typename Parse>
bool parse_each(const ps_object& dict, std::span<const sys::Number> names, Parse&& parse) {
  if (dict.is(kNull)) return true;
  if (!check_hook_keys(dict, names)) return false;
  for (size_t i = 0; i < names.size(); ++i) {
    const ps_object* entry;
    if (!dictmatch_key(dict, {names[i], {kDict, kNull}}, entry)) return false;
    if (entry && entry->is(kDict) && !parse(i, *entry)) return false;
  }
  return true;
}

// Of the dictionary on top of the stack.
bool set_dl_hooks(hook_tables& tables) {
  static constexpr DictKey kKeys[] = {{sys::Options, {kDict, kNull}},
                                      {sys::Targets, {kDict, kNull}},
                                      {sys::Objects, {kDict, kNull}}};
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(kDict)) return raise_error(PsError::typecheck);
  tables.dictionary = operand(0);
  ps_object values[std::size(kKeys)];
  return read_keys(tables.dictionary, kKeys, values) && parse_options(values[0], tables.options) &&
         parse_each(values[1], std::span(kTargetNames, size_t(Target::none)),
                    [&](size_t i, const ps_object& dict) {
                      return dl_hook_parse_target(dict, tables.targets[i]);
                    }) &&
         parse_each(values[2], kClassNames, [&](size_t i, const ps_object& dict) {
           return dl_hook_parse_class(dict, ObjectClass(i), tables);
         });
}

}  // namespace

void hook_tables_addref(hook_tables* tables) {
  if (tables) ++tables->references;
}

void hook_tables_release(hook_tables* tables) {
  if (tables && --tables->references == 0) PoolDelete<hook_tables>{mm_pool_temp}(tables);
}

void hook_tables_each_object(const hook_tables* tables, const ObjectVisitor& each) {
  if (!tables) return;
  each(tables->dictionary);
  for (const dl_hook_target_record& target : tables->targets) {
    for (const ps_object* object : {&target.begin, &target.end, &target.data}) each(*object);
  }
  for (const dl_hook_class_record& kind : tables->classes) each(kind.callback), each(kind.data);
}

namespace op {

// The procedure of internaldict is given the new hooks and the present ones, and may merge them.
bool setdlhooks() {
  if (!end_vignette_run()) return false;
  if (replacement_is_running && operand_count() > 0 && operand(0).is(kDict)) {
    return pop_operands(1), true;
  }
  if (hook_tables tried; !set_dl_hooks(tried)) return false;
  const ps_object* merge = dict_lookup(rip::internaldict, sys::setdlhooks);
  if (!merge) return raise_error(PsError::undefined);
  if (!currentdlhooks() || !call_guarded(ps_object(*merge), 2, 1)) return false;

  PoolPtr<hook_tables> tables = pool_new<hook_tables>(mm_pool_temp);
  if (!tables || !set_dl_hooks(*tables) || !readonly()) return false;
  hook_tables_release(std::exchange(current_gstate->hooks, tables.release()));
  error_handlers_are_watched = true;
  pop_operands(1);
  return true;
}

bool currentdlhooks() {
  return push_operand(current_gstate->hooks ? current_gstate->hooks->dictionary : ps_null());
}

bool dlclearcaches() {
  dl_hook_caches_clear();
  return true;
}

}  // namespace op
}  // namespace rip
