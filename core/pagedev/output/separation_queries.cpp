// The operators that tell a job which plates its page has.
#include <algorithm>
#include <span>
#include <vector>

#include "core/dl/device_operations.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/dict.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/ink_names.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/parameters.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"
#include "core/pagedev/output/plate_choice.h"

namespace rip {

namespace {

using Types = std::initializer_list<AllowedType>;
// Null stands beside every type in these lists: a key given as null is still answered, but
// `compare` lets it match any value.
constexpr Types kInteger = {PsType::integer, PsType::null};
constexpr Types kBoolean = {PsType::boolean, PsType::null};
constexpr Types kText = {PsType::name, {PsType::string, kReadOnly}, PsType::null};
constexpr Types kNumbers = {
    {PsType::array, kReadOnly}, {PsType::packed_array, kReadOnly}, PsType::null};

// An entry's position ties it to `query[i]` in the operator and to `values[i]` in `describe`. Omit
// must stay first, because `currentseparationorder` reads `query[0]` to learn whether it was asked
// for.
constexpr DictKey kQuery[] = {
    {sys::Omit, kBoolean},
    {sys::Properties, {{PsType::dict, kReadOnly}, PsType::null}},
    {sys::X, kInteger},
    {sys::Y, kInteger},
    {sys::Name, kText},
    {sys::Separation, kText},
    {sys::ColorantIndex, kInteger},
    {sys::sRGB, kNumbers},
    {sys::CMYK, kNumbers},
    {sys::ColorantType, {PsType::name, PsType::null}},
    {sys::Background, kBoolean},
};
using Query = const ps_object * [std::size(kQuery)];

constexpr sys::Number kObjectKinds[] = {sys::Picture, sys::Logo, sys::Vignette, sys::NamedColor,
                                        sys::Other};

// On failure `object` stays as it was, and the caller passes the false on.
bool name_object(std::string_view text, ps_object& object) {
  name_record* name = cache_name(text);
  if (name) object = ps_name(name);
  return name != nullptr;
}

bool make_properties(ps_object& properties) {
  return dict_create(std::size(kObjectKinds), properties) &&
         std::ranges::all_of(kObjectKinds, [&](sys::Number kind) {
           return dict_insert_name(properties, kind, sys_name(sys::Render));
         });
}

// Finds the answer to one key of `kQuery`. Background has no case of its own, so a key added to
// the table without a case here would be answered as if it were Background.
bool colorant_get_info(const Plate& plate, const produced_colorant& colorant, sys::Number key,
                       ps_object& value) {
  // Indexed by the number of `colorant.type`, so the order here must follow that enumeration.
  constexpr sys::Number kTypes[] = {sys::Process, sys::Spot, sys::ExtraSpot};
  switch (key) {
    case sys::Omit:
      return value = ps_boolean(plate.omitted), true;
    case sys::Properties:
      return make_properties(value);
    case sys::X:
      return value = ps_integer(colorant.place.x), true;
    case sys::Y:
      return value = ps_integer(colorant.place.y), true;
    case sys::Name:
      return name_object(colorant.name, value);
    case sys::Separation:
      return name_object(plate.sheet ? plate.name : colorant.name, value);
    case sys::ColorantIndex:
      return value = ps_integer(colorant.index), true;
    case sys::sRGB:
      return make_number_array(colorant.srgb, value);
    case sys::CMYK:
      return make_number_array(colorant.cmyk, value);
    case sys::ColorantType:
      return value = sys_name(kTypes[static_cast<int>(colorant.type)]), true;
    default:
      value = ps_boolean(colorant_is_background(page_colorants(*current_gstate), colorant.index));
      return true;
  }
}

// A different length is an error, not a mere mismatch: two numbers wanted against a value of three
// raise rangecheck.
bool compare_numbers(const ps_object& wanted, const ps_object& value, bool& equal) {
  if (wanted.length != value.length) return raise_error(PsError::rangecheck);
  for (int i = 0; i < wanted.length; ++i) {
    if (!wanted.array[i].is_number()) return raise_error(PsError::typecheck);
    // The loop goes on after a difference, so that an element further on that is no number still
    // raises typecheck.
    if (static_cast<float>(number_value(wanted.array[i])) != value.array[i].real) equal = false;
  }
  return true;
}

// Needs no value to compare with, since `make_properties` answers Render for every kind. A kind
// that is missing or null passes, and one with any other name clears `equal`.
bool compare_properties(const ps_object& wanted, bool& equal) {
  for (sys::Number kind : kObjectKinds) {
    const ps_object* property = dict_lookup(wanted, kind);
    if (!property || property->is(PsType::null)) continue;
    if (!property->is(PsType::name)) return raise_error(PsError::typecheck);
    if (!is_sys_name(*property, sys::Render)) equal = false;
  }
  return true;
}

// Clears `equal` when they differ.
bool compare(const ps_object& wanted, const ps_object& value, bool& equal) {
  if (wanted.is(PsType::null)) return true;
  if (wanted.is(PsType::dict)) return compare_properties(wanted, equal);
  if (wanted.is_array()) return compare_numbers(wanted, value, equal);
  // The value's type decides, not that of the wanted object, which may be a string where the value
  // is a name. Booleans go through the integer field too.
  const bool same = value.is(PsType::name) ? ink_name_text(wanted) == value.name->text()
                                           : wanted.integer == value.integer;
  equal = equal && same;
  return true;
}

// Adds one dictionary to `group` if the colorant matches the whole query. A mismatch returns true
// and leaves `group` alone; false means an error.
bool describe(const Query& query, const Plate& plate, const produced_colorant& colorant,
              std::vector<ps_object>& group) {
  ps_object values[std::size(kQuery)];
  bool equal = true;
  for (size_t i = 0; i < std::size(kQuery); ++i) {
    // Goes on after a mismatch, so that a wrong type under a later key is reported whichever
    // colorants match.
    if (query[i] && !(colorant_get_info(plate, colorant, kQuery[i].key, values[i]) &&
                      compare(*query[i], values[i], equal))) {
      return false;
    }
  }
  if (!equal) return true;
  ps_object& answer = group.emplace_back();
  if (!dict_create(std::size(kQuery), answer)) return false;
  for (size_t i = 0; i < std::size(kQuery); ++i) {
    if (query[i] && !dict_insert_name(answer, kQuery[i].key, values[i])) return false;
  }
  return true;
}

bool array_of(std::span<const ps_object> elements, ps_object& array) {
  if (!make_array(elements.size(), array)) return false;
  for (size_t i = 0; i < elements.size(); ++i) {
    store_element(array.array[i], elements[i], array.flags);
  }
  return true;
}

}  // namespace

bool op::currentseparationorder() {
  // Comes before the operand checks, so pending painting is finished even when the query is then
  // refused.
  if (!end_vignette_run() || !dl_commit_object()) return false;
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::dict)) return raise_error(PsError::typecheck);
  Query query;
  if (!dictmatch(operand(0), kQuery, query)) return false;
  // A key with a null value counts as asked; only a dictionary with none of the known keys is
  // refused.
  if (std::ranges::count(query, nullptr) == std::ssize(query)) {
    return raise_error(PsError::rangecheck);
  }
  const colorant_set& colorants = page_colorants(*current_gstate);
  // The presence of Omit counts, not its value: even null or false selects the plates by way of
  // `omit_blank_colorants`.
  const bool asks_omit = query[0] != nullptr;
  const PagePlates page = asks_omit ? omit_blank_colorants(colorants) : plates_of(colorants);
  std::vector<ps_object> groups;
  for (const Plate& plate : page.plates) {
    std::vector<ps_object> group;
    // A copy, because that of a detected plate is replaced below.
    for (produced_colorant colorant : plate.colorants) {
      if (colorant.index == kNoColorant) continue;
      if (plate.detected) colorant = standard_colorant(colorants, colorant.index);
      if (!describe(query, plate, colorant, group)) return false;
    }
    // A plate without a match leaves no empty array behind, so positions in the answer are not
    // plate numbers. If one plate of four matches, the answer holds a single group.
    if (!group.empty() && !array_of(group, groups.emplace_back())) return false;
  }
  ps_object answer;
  if (!array_of(groups, answer)) return false;
  // The query is overwritten only now, so it is still on the stack after any error above.
  operand(0) = answer;
  return true;
}

bool op::currentseparationcolornames() {
  std::vector<ps_object> names;
  for (const known_colorant& known : page_colorants(*current_gstate).known) {
    // Colorants without a name and reserved ones are left out, so the answer may be an empty
    // array.
    if (known.name.empty() || known.reserved) continue;
    if (!name_object(known.name, names.emplace_back())) return false;
  }
  ps_object answer;
  return array_of(names, answer) && push_operand(answer);
}

}  // namespace rip
