// Reading the entries of CIE dictionaries.
#include "core/colour/cie/cie_dictionary.h"

#include <algorithm>
#include <vector>

#include "core/colour/functions/function_types.h"
#include "core/interp/access.h"
#include "core/interp/number.h"

namespace rip {

// Turns entries of a CIE dictionary into floats, ranges and procedures, stopping with an error at
// the first that does not fit. array() fetches an entry by key and type, numbers() copies it
// through array_to_floats, and ranges() and points() build on numbers(). An absent optional entry
// leaves the caller's value as it was, so defaults must be in place before the call. Procedures
// are made known to the record through refer_to as they are read.
bool array_to_floats(const ps_object& array, std::span<float> numbers, PsError wrong_length) {
  if (array.length != numbers.size()) return raise_error(wrong_length);
  for (size_t i = 0; i < numbers.size(); ++i) {
    const ps_object& number = array.array[i];
    if (!is_finite_number(number)) return raise_error(PsError::typecheck);
    numbers[i] = static_cast<float>(number_value(number));
  }
  return true;
}

// The comparison is strict, so {1, 1} fails as {1, 0} does, and so does a range with an end that
// is no number.
bool cie_ranges_check(std::span<const cie_range> ranges) {
  return std::ranges::all_of(ranges, [](cie_range range) { return range.low < range.high; }) ||
         raise_error(PsError::rangecheck);
}

bool cie_dictionary::check() const {
  if (!dict_.is(PsType::dict)) return raise_error(PsError::typecheck);
  if (!readable(dict_)) return raise_error(PsError::invalidaccess);
  const ps_object *id, *xuid;
  if (!dictmatch_key(dict_, {sys::UniqueID, {PsType::integer}}, id) || !array(sys::XUID, xuid)) {
    return false;
  }
  auto is_integer = [](const ps_object& object) { return object.is(PsType::integer); };
  // An absent XUID passes, and so does an empty one, as there is no element to refuse.
  return !xuid || std::all_of(xuid->array, xuid->array + xuid->length, is_integer) ||
         raise_error(PsError::typecheck);
}

const ps_object* cie_dictionary::find(sys::Number key) const {
  return dict_lookup(dict_, key);
}

bool cie_dictionary::array(sys::Number key, const ps_object*& value, KeyPresence presence) const {
  return dictmatch_key(dict_, {key, kArrayValue, presence}, value);
}

bool cie_dictionary::numbers(sys::Number key, std::span<float> numbers,
                             KeyPresence presence) const {
  const ps_object* value;
  return array(key, value, presence) && (!value || array_to_floats(*value, numbers, wrong_length_));
}

bool cie_dictionary::ranges(sys::Number key, std::span<cie_range> ranges) const {
  // Without this test an absent entry would pass numbers() and leave `ends` all 0, and the loop
  // below would then overwrite the caller's default ranges with {0, 0}.
  if (!find(key)) return true;
  std::vector<float> ends(2 * ranges.size());
  if (!numbers(key, ends)) return false;
  // The ends come in pairs: [0 1 -1 1 0 2] becomes {0, 1}, {-1, 1}, {0, 2}.
  for (size_t i = 0; i < ranges.size(); ++i) ranges[i] = {ends[2 * i], ends[2 * i + 1]};
  return true;
}

bool cie_dictionary::procedure(const ps_object& object, cie_procedure& procedure) const {
  record_.refer_to(object);
  return procedure.set(object);
}

bool cie_dictionary::procedures(sys::Number key, std::span<cie_procedure> procedures) const {
  const ps_object* value;
  if (!array(key, value)) return false;
  // A wrong count is a rangecheck here whatever `wrong_length_` says; that one is for numbers().
  if (value && value->length != procedures.size()) return raise_error(PsError::rangecheck);
  for (size_t i = 0; value && i < procedures.size(); ++i) {
    if (!procedure(value->array[i], procedures[i])) return false;
  }
  return true;
}

bool cie_dictionary::points(cie_points& points) const {
  if (!numbers(sys::WhitePoint, points.white, kRequired) ||
      !numbers(sys::BlackPoint, points.black)) {
    return false;
  }
  // Copied before the relative entries are read, since numbers() leaves its target alone when the
  // key is absent.
  points.relative_white = points.white;
  points.relative_black = points.black;
  return numbers(sys::RelativeWhitePoint, points.relative_white) &&
         numbers(sys::RelativeBlackPoint, points.relative_black);
}

bool cie_dictionary::source_points(cie_points& points) const {
  if (!this->points(points)) return false;
  // Six numbers are looked at, three of each white, because a relative white that is given can
  // have a zero where the other has none.
  auto zeros = std::ranges::count(points.white, 0) + std::ranges::count(points.relative_white, 0);
  return zeros == 0 || raise_error(PsError::rangecheck);
}

}  // namespace rip
