// Comparing what devices say about their rasters.
#include "core/pagedev/like_devices.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "core/interp/dict.h"
#include "core/interp/ink_names.h"
#include "core/interp/names.h"
#include "core/interp/number.h"

namespace rip {

namespace {

// These are compared whatever the device insists on. The two lists after this one are kept apart
// because each has an override key of its own.
constexpr std::string_view kRasterKeys[] = {"PageSize",
                                            "ImageShift",
                                            "Margins",
                                            "MirrorPrint",
                                            "NegativePrint",
                                            "Scaling",
                                            "ExtraOrientation",
                                            "FilmSaving",
                                            "TimeSaving",
                                            "MediaSize",
                                            "MediaMargins",
                                            "MediaCenter",
                                            "MediaOffset",
                                            "MediaInRaster",
                                            "XFeed",
                                            "ValuesPerComponent",
                                            "InterleavingStyle",
                                            "InsertSheet",
                                            "ResamplingFactor",
                                            "PageBufferType",
                                            "Imposition",
                                            "PageRange",
                                            "RunLength",
                                            "RunPartialOverprint",
                                            "ScreeningAccelerator",
                                            "ScreeningLate",
                                            "Trapping",
                                            "TrappingDetails"};
constexpr std::string_view kResolutionKeys[] = {"HWResolution"};
constexpr std::string_view kPlateKeys[] = {
    "ProcessColorModel", "Separations", "SeparationColorNames", "SeparationOrder",
    "SeparationDetails", "ProcessInks", "RasterDetails"};

// A dictionary may give only some of the entries.
bool says_the_same(const ps_object& have, const ps_object& wanted, int depth = 0) {
  // Containers at depths 0 to 4 are looked into. One at depth 5 falls through to the last line and
  // counts as different, which also ends the descent into an array that contains itself.
  constexpr int kDeepest = 5;
  auto is_text = [](const ps_object& object) {
    return object.is(PsType::name) || object.is(PsType::string);
  };
  // By value, not by type: the integer 600 equals the real 600.0.
  if (have.is_number() && wanted.is_number()) return number_value(have) == number_value(wanted);
  // Most of them are names of inks.
  if (is_text(have) && is_text(wanted)) return ink_name_text(have) == ink_name_text(wanted);
  if (have.is_array() && wanted.is_array() && depth < kDeepest) {
    // Both ends are given, so arrays of different lengths are unequal and neither is read past its
    // end.
    return std::equal(
        have.array, have.array + have.length, wanted.array, wanted.array + wanted.length,
        [&](const ps_object& a, const ps_object& b) { return says_the_same(a, b, depth + 1); });
  }
  if (have.is(PsType::dict) && wanted.is(PsType::dict) && depth < kDeepest) {
    // Only what `wanted` names is looked up, so further entries in `have` do no harm: << /A 1 /B 2
    // >> satisfies << /A 1 >>, but not the other way round. A key that isn't a name can't be met.
    return dict_each(wanted, [&](const ps_object& key, const ps_object& value) {
      const ps_object* own = key.is(PsType::name) ? dict_lookup(have, key) : nullptr;
      return own && says_the_same(*own, value, depth + 1);
    });
  }
  if (have.is(PsType::boolean) && wanted.is(PsType::boolean)) return have.integer == wanted.integer;
  // Null equals null. Two objects of kinds that don't match, or that have no rule above, are
  // different.
  return have.is(PsType::null) && wanted.is(PsType::null);
}

// `override`: the key with which the device passes over what requests say about these.
bool agree(const ps_object& device, const ps_object& other, std::span<const std::string_view> keys,
           std::string_view override = {}) {
  // The override works only while `other` doesn't have the key. A device that insists on 2400 dpi
  // agrees with a bare request for 1200, but if the request gives the override key too, even as
  // true, the values are compared.
  const ps_object* insists = dict_lookup(device, override);
  if (insists && insists->is(PsType::boolean) && insists->integer && !dict_lookup(other, override))
    return true;
  // A key that either side lacks is no disagreement, so a request that names nothing but a
  // PageSize is judged by that alone.
  return std::ranges::all_of(keys, [&](std::string_view key) {
    const ps_object *have = dict_lookup(device, key), *wanted = dict_lookup(other, key);
    return !have || !wanted || says_the_same(*have, *wanted);
  });
}

}  // namespace

// The order of the arguments matters: overrides are honoured for `device` alone, and a dictionary
// within `other` may be partial where that in `device` may not.
bool is_like_device(const ps_object& device, const ps_object& other) {
  if (!device.is(PsType::dict) || !other.is(PsType::dict)) return false;
  // A missing Preseparation passes, since a request may leave it out. One that is there must be a
  // dictionary; null or a boolean makes the answer false.
  const ps_object* recombines = dict_lookup(other, sys::Preseparation);
  return (!recombines || recombines->is(PsType::dict)) && agree(device, other, kRasterKeys) &&
         agree(device, other, kResolutionKeys, "OverrideResolution") &&
         agree(device, other, kPlateKeys, "OverrideSeparations");
}

}  // namespace rip
