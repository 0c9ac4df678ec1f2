// Checking and reading TrappingDetails.
#include "core/separation/trapping/trapping_details.h"

#include <algorithm>
#include <string_view>

#include "core/interp/dict.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/ink_names.h"
#include "core/interp/names.h"
#include "core/interp/number.h"
#include "core/separation/colorant_set.h"

namespace rip {

namespace {

// These index both kTemplate and the values matched with it, so a new key needs the same place in
// each. The assertion compares the counts, not the order.
enum Key { kType, kOrder, kColorants, kMethod, kSuppress, kThreshold, kKeys };
constexpr DictKey kTemplate[] = {
    {sys::Type, {PsType::integer}},
    {sys::TrappingOrder, {PsType::array, PsType::packed_array}},
    {sys::ColorantDetails, {{PsType::dict, kReadOnly}}},
    {sys::TsnType, {PsType::name}},
    {sys::TsnSuppressSmallTextTrapping, {PsType::boolean}},
    {sys::TsnSmallTextThreshold, {PsType::integer, PsType::real}},
};
static_assert(std::size(kTemplate) == kKeys);

// All of them are made by the one plug-in.
constexpr std::string_view kMethods[] = {"Quillmark", "Seamfold", "Edgeward"};
// In the order of ink_details::Type.
constexpr std::string_view kInkTypes[] = {"Normal", "Transparent", "Opaque", "OpaqueIgnore"};

bool match_details(const ps_object& page_device, const ps_object* (&values)[kKeys]) {
  const ps_object* details;
  // Cleared first, so a page device without TrappingDetails succeeds with nothing but nulls.
  // Callers have to test each value before they use it.
  std::ranges::fill(values, nullptr);
  return dictmatch_key(page_device, {sys::TrappingDetails, {PsType::dict}}, details) &&
         (!details || dictmatch(*details, kTemplate, values));
}

bool read_ink(const ps_object& dict, ink_details& ink) {
  constexpr DictKey kInkTemplate[] = {{sys::NeutralDensity, {PsType::integer, PsType::real}},
                                      {sys::ColorantType, {PsType::name}}};
  const ps_object* values[std::size(kInkTemplate)];
  if (!dictmatch(dict, kInkTemplate, values)) return false;
  const auto [density, type] = values;
  if (density) ink.neutral_density = static_cast<float>(number_value(*density));
  // Written as a negated comparison, so that a NaN is refused along with 0 and negative densities.
  if (density && !(*ink.neutral_density > 0)) {
    return raise_error_errorinfo_sysname(PsError::rangecheck, sys::NeutralDensity, *density);
  }
  if (!type) return true;
  const auto* found = std::ranges::find(kInkTypes, type->name->text());
  if (found == std::end(kInkTypes)) {
    return raise_error_errorinfo_sysname(PsError::rangecheck, sys::ColorantType, *type);
  }
  // The position in kInkTypes becomes the enumerator: Opaque is found at 2. Reordering either list
  // alone would change what the names mean.
  ink.type = static_cast<ink_details::Type>(found - kInkTypes);
  return true;
}

}  // namespace

// Fills details for trapping_follow_device. Nothing is written until both lookups and the method
// name have passed, so after an error the earlier values remain.
bool read_trapping_details(const ps_object& page_device, trapping_details& details) {
  const ps_object *wanted, *values[kKeys];
  if (!dictmatch_key(page_device, {sys::Trapping, {PsType::boolean}}, wanted) ||
      !match_details(page_device, values)) {
    return false;
  }
  // The name is only checked against the list; it isn't kept in details.
  if (values[kMethod] && !std::ranges::count(kMethods, values[kMethod]->name->text())) {
    return raise_error_errorinfo_sysname(PsError::rangecheck, sys::TsnType, *values[kMethod]);
  }
  // Assigns the whole struct, so small_text goes back to its default of 12 where no threshold is
  // given, rather than keeping that of an earlier device.
  details = {wanted && wanted->integer, values[kSuppress] && values[kSuppress]->integer};
  if (values[kThreshold])
    details.small_text = static_cast<float>(number_value(*values[kThreshold]));
  return true;
}

bool read_colorant_details(const ps_object& page_device, colorant_set& set) {
  const ps_object* values[kKeys];
  if (!match_details(page_device, values)) return false;
  if (!values[kColorants]) return true;
  return dict_each(*values[kColorants], [&](const ps_object& name, const ps_object& entry) {
    // The template vouches only for the outer dictionary, so the types of each key and entry are
    // checked here, before read_ink looks into the entry.
    if (!name.is(PsType::name) || !entry.is(PsType::dict)) {
      return raise_error_errorinfo(PsError::typecheck, name, entry);
    }
    return read_ink(entry, set.inks[ink_name_text(name)]);
  });
}

}  // namespace rip
