// The keys of each type of shading.
#include "core/dl/shading/shading_dict.h"

#include "core/interp/access.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"

namespace rip {

namespace {

using Keys = shading_keys;
using Types = std::initializer_list<AllowedType>;
using enum PsType;

// Reads a shading dictionary into shading_keys by way of tables that say which types of shading
// have a key, what it may hold and which member receives it. shading_read_dict finds the type
// first, since that selects the entries, then clears all members and reads the general keys before
// those for packed data. shading_read_numbers later turns an array from there into doubles.
constexpr Types kArray = {array, packed_array};
constexpr Types kFunction = {array, packed_array, dict, file};

struct ShadingKey {
  int first_type, last_type;
  DictKey key;
  ps_object Keys::*value;
};

// Function stands here twice, required for types 1 to 3 and optional for 4 to 7. The ranges of
// such entries must not overlap, or the later one would be matched as well.
constexpr ShadingKey kKeys[] = {
    {1, 7, {sys::ColorSpace, {name, array, packed_array}, kRequired}, &Keys::color_space},
    {1, 7, {sys::BBox, kArray}, &Keys::box},
    {1, 7, {sys::Background, kArray}, &Keys::background},
    {1, 7, {sys::AntiAlias, {boolean}}, &Keys::anti_alias},
    {2, 3, {sys::Coords, kArray, kRequired}, &Keys::coords},
    {1, 3, {sys::Domain, kArray}, &Keys::domain},
    {1, 1, {sys::Matrix, kArray}, &Keys::matrix},
    {1, 3, {sys::Function, kFunction, kRequired}, &Keys::function},
    {2, 3, {sys::Extend, kArray}, &Keys::extend},
    {5, 5, {sys::VerticesPerRow, {integer}, kRequired}, &Keys::vertices_per_row},
    {4,
     7,
     {sys::DataSource, {string, long_string, array, packed_array, file}, kRequired},
     &Keys::data_source},
    {4, 7, {sys::Function, kFunction}, &Keys::function},
};
// Of meshes whose data are bits.
constexpr ShadingKey kBitKeys[] = {
    {4, 4, {sys::BitsPerFlag, {integer}, kRequired}, &Keys::flag_bits},
    {6, 7, {sys::BitsPerFlag, {integer}, kRequired}, &Keys::flag_bits},
    {4, 7, {sys::BitsPerCoordinate, {integer}, kRequired}, &Keys::coordinate_bits},
    {4, 7, {sys::BitsPerComponent, {integer}, kRequired}, &Keys::component_bits},
    {4, 7, {sys::Decode, kArray, kRequired}, &Keys::decode},
};

// Goes by the table and not by the type, so that a key which is absent or foreign to the type
// reads as null.
void clear_keys(std::span<const ShadingKey> table, Keys& keys) {
  for (const ShadingKey& entry : table) keys.*entry.value = ps_null();
}

bool read_keys(const ps_object& given, std::span<const ShadingKey> table, Keys& keys) {
  for (const ShadingKey& entry : table) {
    const ps_object* value;
    if (keys.type < entry.first_type || keys.type > entry.last_type) continue;
    if (!dictmatch_key(given, entry.key, value)) return false;
    // An optional key that is missing leaves the null in place.
    if (value) keys.*entry.value = *value;
  }
  return true;
}

}  // namespace

bool shading_read_dict(const ps_object& given, shading_keys& keys) {
  if (!given.is(dict)) return raise_error(PsError::typecheck);
  if (!readable(given)) return raise_error(PsError::invalidaccess);
  const ps_object* type;
  if (!dictmatch_key(given, {sys::ShadingType, {integer}, kRequired}, type)) return false;
  keys.type = type->integer;
  if (keys.type < 1 || keys.type > 7) return raise_error(PsError::rangecheck);
  clear_keys(kKeys, keys);
  clear_keys(kBitKeys, keys);
  return read_keys(given, kKeys, keys) &&
         (keys.data_source.is_array() || read_keys(given, kBitKeys, keys));
}

bool shading_read_numbers(const ps_object& given, std::span<double> numbers) {
  // Numbers that are not given stay as they were, so the caller can put defaults there beforehand.
  if (!is_given(given)) return true;
  if (given.length != numbers.size()) return raise_error(PsError::rangecheck);
  if (!readable(given)) return raise_error(PsError::invalidaccess);
  for (size_t i = 0; i < numbers.size(); ++i) {
    // The elements before a wrong one have been overwritten by then, so the numbers are of no use
    // after an error.
    if (!is_finite_number(given.array[i])) return raise_error(PsError::typecheck);
    numbers[i] = number_value(given.array[i]);
  }
  return true;
}

}  // namespace rip
