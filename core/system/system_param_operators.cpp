// The system parameters: `setsystemparams` and its readers.
#include <algorithm>

#include "core/colour/color_setup.h"
#include "core/colour/tones/calibration_curve.h"
#include "core/devices/activation.h"
#include "core/fonts/character_cache.h"
#include "core/graphics/gstate.h"
#include "core/graphics/user_paths/user_path_cache.h"
#include "core/halftone/halftone_install.h"
#include "core/host_services.h"
#include "core/images/image_memory.h"
#include "core/images/image_paint.h"
#include "core/interp/access.h"
#include "core/interp/ink_names.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/parameters.h"
#include "core/interp/parameters/passwords.h"
#include "core/interp/parameters/screening_params.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"
#include "core/separation/separation_detection.h"
#include "core/system/colour_field.h"
#include "core/system/date_text.h"
#include "memory/mm.h"

namespace rip {

// Keeps the system parameters in one record for the whole process and lets programs set and read
// them through a single table. `setsystemparams` checks the dictionary and its password, runs the
// table's setters, and then has the halftones follow if a screening key was among them. The
// readers use the getters of the same table, for one key or for all. Not every entry ends in the
// record: some setters and getters work directly on image memory, separation detection or the
// caches. An entry without a setter can only be read, and one without a getter only set.
system_params_record system_params;

// Gives the field templates their record. It has to be declared before their first use, or the
// general template would be instantiated instead.
template <>
system_params_record& parameter_record<system_params_record>() {
  return system_params;
}

namespace {

using S = system_params_record;

// When this version was made, in seconds since 1970.
constexpr int32_t kBuildTime = 1798268400;

// Pointer and length are passed on, so the text needs no zero at its end.
bool text_object(std::string_view text, ps_object& value) {
  return make_string(text.data(), text.size(), value);
}

// ---------------------------------------------------------------- kinds of fields

template <auto Field>
bool set_fraction(const ps_object& value) {
  double fraction = number_value(value);
  // Both 0 and 1 are allowed. The test comes before the store, so a refused value leaves the field
  // alone.
  if (fraction < 0 || fraction > 1) return raise_error(PsError::rangecheck);
  return set_field<Field>(value);
}
template <auto Field>
constexpr Parameter fraction_field(sys::Number key) {
  return {{key, kNumber}, set_fraction<Field>, get_field<Field>};
}

template <auto Field>
bool set_folder(const ps_object& value) {
  // A text of 255 bytes still fits; a longer one is refused whole, not cut.
  if (value.length > 255) return raise_error(PsError::limitcheck);
  FieldOf<Field>::value() = string_text(value);
  return true;
}
// Serves folders, device names and the name of the spot function alike: each reading makes a new
// string from the field.
template <auto Field>
bool get_text(ps_object& value) {
  return text_object(FieldOf<Field>::value(), value);
}
template <auto Field>
constexpr Parameter folder_field(sys::Number key) {
  return {{key, {{PsType::string, kReadOnly}}}, set_folder<Field>, get_text<Field>};
}

// Everything up to the second percent sign, which is added when it is missing.
std::string device_name(std::string_view text) {
  // `%os%file` becomes `%os%`, and so does `%os`. A name that doesn't start with a percent sign
  // gets none added: `os` stays `os`.
  constexpr size_t kLongest = 53;
  std::string name;
  int signs = 0;
  for (char c : text.substr(0, kLongest)) {
    name += c;
    if (c == '%' && ++signs == 2) return name;
  }
  if (name.starts_with('%')) {
    // Makes room for the closing sign. From a name of 60 characters with only a leading sign the
    // loop keeps 53; one is dropped here, and the sign brings it back to 53.
    name.resize(std::min(name.size(), kLongest - 1));
    name += '%';
  }
  return name;
}

bool set_async_memory(const ps_object& value) {
  if (value.integer < 0) return raise_error(PsError::rangecheck);
  // The allocation takes no argument, so the new size has to be in the record before it runs.
  system_params.AsyncMemorySize = value.integer;
  async_memory_allocate();
  return true;
}

// Inside a job's own saves the devices stay as they are.
template <auto Field>
bool set_device_name(const ps_object& value) {
  // Deeper saves are no error here: the name is accepted and dropped, so a job that sets a whole
  // dictionary goes on.
  if (vm->save_level <= kServerLevel) FieldOf<Field>::value() = device_name(string_text(value));
  return true;
}
template <auto Field>
constexpr Parameter device_field(sys::Number key) {
  return {{key, {{PsType::string, kReadOnly}}}, set_device_name<Field>, get_text<Field>};
}

// Sizes from which characters are drawn another way, in units of 10: 0 is never, the highest value
// always.
template <auto Field, uint8_t highest, uint8_t usual>
bool set_threshold(const ps_object& value) {
  // Stays as it is for null, which thus means the usual value. False gives 0 and true the highest.
  int64_t units = usual;
  if (value.is(PsType::boolean)) units = value.integer ? highest : 0;
  // Rounds up to the next ten: 25 becomes 3 units and is read back as 30. The sum is made in 64
  // bits because adding 9 to the largest integer would overflow.
  if (value.is(PsType::integer)) units = (int64_t{value.integer} + 9) / 10;
  // Negative sizes end at 0, which is never, and large ones at the highest value: with 255 as the
  // highest, 5000 gives 500 units, is held to 255 and reads back as true.
  uint8_t wanted = static_cast<uint8_t>(std::clamp<int64_t>(units, 0, highest));
  // Characters in the cache may have been drawn the other way. They are thrown away only when the
  // value really changes, so setting the same one again costs nothing.
  if (FieldOf<Field>::value() != wanted) font_cache_purge();
  FieldOf<Field>::value() = wanted;
  return true;
}
template <auto Field, uint8_t highest>
bool get_threshold(ps_object& value) {
  int units = FieldOf<Field>::value();
  // The two ends come back as booleans, anything between as a size. With 50 as the highest, 14
  // units read as 140 and 50 units as true, not 500.
  value = units == 0 || units == highest ? ps_boolean(units != 0) : ps_integer(units * 10);
  return true;
}
template <auto Field, uint8_t highest, uint8_t usual>
constexpr Parameter threshold_field(sys::Number key) {
  return {{key, {PsType::boolean, PsType::integer, PsType::null}},
          set_threshold<Field, highest, usual>,
          get_threshold<Field, highest>};
}

// ---------------------------------------------------------------- fields with rules of their own

bool set_language_level(const ps_object& value) {
  if (value.integer < 1 || value.integer > 3) {
    // A level that isn't offered is a configurationerror, not a rangecheck, and the error names
    // the key and the value.
    return raise_error_errorinfo_sysname(PsError::configurationerror, sys::LanguageLevel, value);
  }
  system_params.LanguageLevel = static_cast<uint8_t>(value.integer);
  return true;
}

bool get_language_level(ps_object& value) {
  value = ps_integer(system_params.LanguageLevel);
  return true;
}

bool set_default_job_timeout(const ps_object& value) {
  if (value.integer < 0) return raise_error(PsError::rangecheck);
  // Anything from 0 to 14 becomes 15, and that is what is read back.
  system_params.JobTimeout = std::max(value.integer, 15);
  return true;
}

bool set_default_wait_timeout(const ps_object& value) {
  // Zero and negative values are passed over without an error, and the old timeout stays.
  if (value.integer > 0) system_params.WaitTimeout = value.integer;
  return true;
}

bool set_compress_bands(const ps_object& value) {
  system_params.CompressBands = static_cast<int8_t>(value.integer);
  return true;
}

bool get_compress_bands(ps_object& value) {
  value = ps_integer(system_params.CompressBands);
  return true;
}

bool set_preallocation(const ps_object& value) {
  // Written as a negated test so that a value that is not a number is refused along with zero and
  // negative ones.
  if (!(number_value(value) > 0)) return raise_error(PsError::rangecheck);
  return set_field<&S::PreAllocation>(value);
}

// The first `value.length` flags; the others stay.
bool set_flags(std::span<bool> flags, const ps_object& value) {
  // All elements are checked before the first is stored, so an array with a wrong one changes
  // nothing.
  for (int i = 0; i < value.length; ++i) {
    if (!value.array[i].is(PsType::boolean)) return raise_error(PsError::typecheck);
  }
  // Callers have to make sure that the array is no longer than `flags`; there is no test here.
  for (int i = 0; i < value.length; ++i) flags[i] = value.array[i].integer != 0;
  return true;
}

bool set_obey_search_device(const ps_object& value) {
  // Both flags have to be given, unlike in `set_poor_clippath`, where a shorter array changes only
  // the first ones.
  if (value.length != 2) return raise_error(PsError::rangecheck);
  return set_flags(system_params.ObeySearchDevice, value);
}

bool get_obey_search_device(ps_object& value) {
  return make_boolean_array(system_params.ObeySearchDevice, value);
}

bool set_poor_clippath(const ps_object& value) {
  // Guards the fixed array that `set_flags` writes to.
  if (value.length > std::size(system_params.PoorClippath)) {
    return raise_error(PsError::rangecheck);
  }
  return set_flags(system_params.PoorClippath, value);
}

bool get_poor_clippath(ps_object& value) {
  return make_boolean_array(system_params.PoorClippath, value);
}

bool set_min_line_width(const ps_object& value) {
  bool several = value.is_array();
  // The length has to be tested before the elements are taken: an empty array has no first one.
  if (several && (value.length < 1 || value.length > 2)) return raise_error(PsError::limitcheck);
  const ps_object& horizontal = several ? value.array[0] : value;
  // The last element, which in an array of one is also the first. So `3` and `[3]` set both widths
  // to 3, while `[2 5]` sets 2 and 5.
  const ps_object& vertical = several ? value.array[value.length - 1] : value;
  if (!horizontal.is(PsType::integer) || !vertical.is(PsType::integer)) {
    return raise_error(PsError::typecheck);
  }
  if (horizontal.integer < 1 || vertical.integer < 1) return raise_error(PsError::rangecheck);
  system_params.MinLineWidth[0] = horizontal.integer;
  system_params.MinLineWidth[1] = vertical.integer;
  return true;
}

bool get_min_line_width(ps_object& value) {
  const int32_t(&widths)[2] = system_params.MinLineWidth;
  // Equal widths are read back as one integer, even if they were set as an array: `[4 4]` gives 4.
  if (widths[0] != widths[1]) return make_number_array(widths, value);
  value = ps_integer(widths[0]);
  return true;
}

bool set_transfer_table(const ps_object& value) {
  // Comes first because the loop below takes each element for a number.
  if (!calibration_curve_check(value)) return false;
  std::vector<float> table;
  for (int i = 0; i < value.length; ++i) {
    table.push_back(static_cast<float>(number_value(value.array[i])));
  }
  // The comparison has to come before the move, which empties `table`. An unchanged table doesn't
  // ask for a new colour setup, and a flag that is already up stays up.
  if (table != system_params.TransferFunction) color_setup_changed = true;
  system_params.TransferFunction = std::move(table);
  return true;
}

bool get_transfer_table(ps_object& value) {
  return make_number_array(system_params.TransferFunction, value);
}

// ---------------------------------------------------------------- separations

bool set_separation(const ps_object& value) {
  constexpr size_t kLongestName = 127;
  if (name_or_string_text(value).size() > kLongestName) return raise_error(PsError::limitcheck);
  // The name goes to the separation detection, not into the record. `get_separation` asks there
  // for the colorant detected, which need not be the name that was set.
  sepdetect_take_separation_name(plate_name_of(ink_name_text(value)));
  return true;
}

bool get_separation(ps_object& value) {
  return text_object(sepdetect_detected_colorant(), value);
}

// Only passes the switch on. The table's getter reads the field in the record, which this function
// doesn't write itself.
bool set_detect_separation(const ps_object& value) {
  sepdetect_switch(value.integer != 0);
  return true;
}

bool get_separation_method(ps_object& value) {
  return text_object(sepdetect_method_name(), value);
}

// ---------------------------------------------------------------- what can only be read

bool get_build_time(ps_object& value) {
  value = ps_integer(kBuildTime);
  return true;
}

bool get_build_date(ps_object& value) {
  return text_object(date_text(platform::utc_time(kBuildTime)), value);
}

bool get_source_date(ps_object& value) {
  platform::LocalTime time = platform::utc_time(kBuildTime);
  char text[64];
  // Numbers are filled up with zeros, so 7 hours are written as 07. The time was split up as UTC,
  // so GMT is right whatever the machine's time zone.
  int length = std::snprintf(text, sizeof text, "%04d/%02d/%02d %02d:%02d:%02d GMT", time.year,
                             time.month, time.day, time.hour, time.minute, time.second);
  return text_object({text, static_cast<size_t>(length)}, value);
}

bool get_font_cache_bytes(ps_object& value) {
  value = ps_integer(character_cache_status().bytes);
  return true;
}

bool get_user_path_cache_bytes(ps_object& value) {
  value = ps_integer(upath_cache_usage().bytes);
  return true;
}

template <auto constant>
bool get_constant(ps_object& value) {
  // Here decltype names a template parameter and gives its plain type, so no reference is needed
  // as with a member. `get_constant<true>` answers with a boolean, `get_constant<0>` with the
  // integer 0.
  if constexpr (std::is_same_v<decltype(constant), bool>) {
    value = ps_boolean(constant);
  } else {
    value = ps_integer(constant);
  }
  return true;
}

bool get_real_format(ps_object& value) {
  return text_object("IEEE", value);
}

bool get_revision(ps_object& value) {
  // Looked up at each reading, so the answer follows systemdict. A missing entry or one that is no
  // integer is an error.
  const ps_object* revision = systemdict_lookup(sys_name(sys::revision));
  if (!revision || !revision->is(PsType::integer)) return raise_error(PsError::unregistered);
  value = ps_integer(revision->integer);
  return true;
}

bool get_product_name(ps_object& value) {
  return text_object(host_services.product_name, value);
}

// PostScript integers have 32 bits here; larger sizes are reported as 2147483647.
ps_object size_object(size_t size) {
  return ps_integer(static_cast<int32_t>(std::min<size_t>(size, INT32_MAX)));
}

bool get_ram_size(ps_object& value) {
  value = size_object(mm_ram_size());
  return true;
}

// Stands behind two keys, CurDisplayList and DisplayListUsed. Both report the size of the display
// list's pool.
bool get_display_list_size(ps_object& value) {
  value = size_object(mm_pool_size(mm_pool_dl));
  return true;
}

// Accepted so that a dictionary that was read can be set again.
bool set_display_list_used(const ps_object& value) {
  // The number is checked and then dropped; the pool keeps its size.
  return value.integer >= 0 || raise_error(PsError::rangecheck);
}

// The depths that have a switch of their own. Setter and getter both go through this list, so
// other keys in the dictionary are passed over.
constexpr int kImageDepths[] = {1, 2, 4, 8, 12, 16};

bool set_image_compression(const ps_object& dict) {
  // Works on a copy, so a wrong value under a later key leaves every depth as it was.
  uint32_t depths = image_memory.compressed_depths;
  for (int depth : kImageDepths) {
    const ps_object* on = dict_lookup_checked(dict, ps_integer(depth));
    // A depth that isn't mentioned keeps its setting.
    if (!on) continue;
    if (!on->is(PsType::boolean)) return raise_error(PsError::typecheck);
    // Depth n has bit n - 1: depth 1 is bit 0, depth 8 is bit 7. The bit is cleared first, so that
    // false can switch it off, and then set from the value.
    depths = (depths & ~(1u << (depth - 1))) | uint32_t{on->integer != 0} << (depth - 1);
  }
  image_memory.compressed_depths = depths;
  return true;
}

bool get_image_compression(ps_object& dict) {
  // Made large enough for one entry for each depth. The first insertion that fails ends the loop
  // and fails the whole reading.
  return dict_create(std::size(kImageDepths), dict) &&
         std::ranges::all_of(kImageDepths, [&](int depth) {
           bool on = image_memory.compressed_depths >> (depth - 1) & 1;
           return dict_insert(dict, ps_integer(depth), ps_boolean(on));
         });
}

bool get_picture(ps_object& value) {
  value = ps_boolean(image_is_picture);
  return true;
}

template <ImageMemory::Usage ImageMemory::*kUsage, double ImageMemory::Usage::*kWhere>
bool get_image_bytes(ps_object& value) {
  double bytes = image_memory.*kUsage.*kWhere;
  // Counted as a double because images can take more than an integer holds: 2000000000 bytes come
  // back as an integer, 3000000000 as a real.
  value = bytes <= INT32_MAX ? ps_integer(static_cast<int32_t>(bytes)) : ps_real(bytes);
  return true;
}

// The missing setter marks the entry; `changes_screening` passes over such entries.
constexpr Parameter read_only(sys::Number key, bool (*get)(ps_object&)) {
  return {{key, {}}, nullptr, get};
}

// In the order in which they are applied; what can only be read follows.
constexpr Parameter kSystemParameters[] = {
    {{sys::SystemParamsPassword, {{PsType::string, kReadOnly}, PsType::integer}},
     system_password_set,
     nullptr},
    {{sys::StartJobPassword, {{PsType::string, kReadOnly}, PsType::integer}},
     job_password_set,
     nullptr},
    field<&S::MaxFontCache>(sys::MaxFontCache),
    field<&S::MaxOutlineCache>(sys::MaxOutlineCache),
    field<&S::MaxUPathCache>(sys::MaxUPathCache),
    field<&S::MaxFormCache>(sys::MaxFormCache),
    field<&S::MaxPatternCache>(sys::MaxPatternCache),
    field<&S::MaxScreenStorage>(sys::MaxScreenStorage),
    field<&S::MaxDisplayList>(sys::MaxDisplayList),
    {{sys::LanguageLevel, {PsType::integer}}, set_language_level, get_language_level},
    field<&S::ImagemaskBug>(sys::ImagemaskBug),
    field<&S::CompositeFonts>(sys::CompositeFonts),
    field<&S::ColorExtension>(sys::ColorExtension),
    field<&S::ParseComments>(sys::ParseComments),
    colour_field<&S::ImmediateRepro>(sys::ImmediateRepro),
    field<&S::UseAllSetScreen>(sys::UseAllSetScreen),
    field<&S::AutoShowpage>(sys::AutoShowpage),
    field<&S::AutoPrepLoad>(sys::AutoPrepLoad),
    field<&S::PoorPattern>(sys::PoorPattern),
    field<&S::AccurateScreens>(sys::AccurateScreens),
    field<&S::ScreenRotate>(sys::ScreenRotate),
    field<&S::ScreenWithinTolerance>(sys::ScreenWithinTolerance),
    field<&S::ScreenExtraGrays>(sys::ScreenExtraGrays),
    field<&S::ScreenDotCentered>(sys::ScreenDotCentered),
    field<&S::ScreenAngleSnap>(sys::ScreenAngleSnap),
    {{sys::OverrideSpotFunction, {PsType::integer}},
     set_override_spot_function,
     get_override_spot_function},
    threshold_field<&S::HintedFonts, 255, 30>(sys::HintedFonts),
    colour_field<&S::UseAllSetTransfer>(sys::UseAllSetTransfer),
    {{sys::CompressBands, {PsType::integer}}, set_compress_bands, get_compress_bands},
    number_field<&S::OverrideFrequency>(sys::OverrideFrequency),
    number_field<&S::ScreenZeroAdjust>(sys::ScreenZeroAdjust),
    number_field<&S::ScreenAngleAccuracy>(sys::ScreenAngleAccuracy),
    number_field<&S::ScreenFrequencyAccuracy>(sys::ScreenFrequencyAccuracy),
    number_field<&S::ScreenFrequencyDeviation>(sys::ScreenFrequencyDeviation),
    bounded_field<&S::MaxGsaves, 0>(sys::MaxGsaves),
    {{sys::TransferFunction, kAnyArray}, set_transfer_table, get_transfer_table},
    field<&S::CountLines>(sys::CountLines),
    field<&S::PoorStrokepath>(sys::PoorStrokepath),
    field<&S::Level1ExpandDict>(sys::Level1ExpandDict),
    fraction_field<&S::HTCacheLowerThreshold>(sys::HTCacheLowerThreshold),
    fraction_field<&S::HTCacheUpperThreshold>(sys::HTCacheUpperThreshold),
    {{sys::PreAllocation, kNumber}, set_preallocation, nullptr},
    {{sys::ScreenLevels,
      {PsType::integer, {PsType::array, kReadOnly}, {PsType::packed_array, kReadOnly}}},
     set_screen_levels,
     get_screen_levels},
    field<&S::DynamicBands>(sys::DynamicBands),
    field<&S::DynamicBandLimit>(sys::DynamicBandLimit),
    bounded_field<&S::TotalMemoryImages, 0>(sys::TotalMemoryImages),
    bounded_field<&S::MaxMemoryImage, 0>(sys::MaxMemoryImage),
    {{sys::DisplayListUsed, {PsType::integer}}, set_display_list_used, get_display_list_size},
    {{sys::ScreenAngles, kAnyArray}, set_screen_angles, get_screen_angles},
    {{sys::AsyncMemorySize, {PsType::integer}}, set_async_memory, get_field<&S::AsyncMemorySize>},
    {{sys::MaxScreenTable, {PsType::integer}}, set_max_screen_table, get_max_screen_table},
    field<&S::CacheNewSpotFunctions>(sys::CacheNewSpotFunctions),
    field<&S::ScreenZeroFromRequest>(sys::ScreenZeroFromRequest),
    device_field<&S::CurInputDevice>(sys::CurInputDevice),
    device_field<&S::CurOutputDevice>(sys::CurOutputDevice),
    {{sys::OverrideSpotFunctionName, {PsType::name, {PsType::string, kReadOnly}, PsType::null}},
     set_override_spot_function_name,
     get_text<&S::OverrideSpotFunctionName>},
    folder_field<&S::FontResourceDir>(sys::FontResourceDir),
    folder_field<&S::GenericResourceDir>(sys::GenericResourceDir),
    folder_field<&S::GenericResourcePathSep>(sys::GenericResourcePathSep),
    {{sys::JobTimeout, {PsType::integer}}, set_default_job_timeout, get_field<&S::JobTimeout>},
    {{sys::WaitTimeout, {PsType::integer}}, set_default_wait_timeout, get_field<&S::WaitTimeout>},
    {{sys::OverrideAngle, kNumber}, set_override_angle, get_field<&S::OverrideAngle>},
    field<&S::RelevantRepro>(sys::RelevantRepro),
    field<&S::AdobeCurrentHalftone>(sys::AdobeCurrentHalftone),
    {{sys::Separation, {PsType::name, {PsType::string, kReadOnly}}},
     set_separation,
     get_separation},
    field<&S::MaxImagePixel>(sys::MaxImagePixel),
    {{sys::DetectSeparation, {PsType::boolean}},
     set_detect_separation,
     get_field<&S::DetectSeparation>},
    colour_field<&S::Overprint>(sys::Overprint),
    {{sys::ObeySearchDevice, kAnyArray}, set_obey_search_device, get_obey_search_device},
    {{sys::PoorClippath, kAnyArray}, set_poor_clippath, get_poor_clippath},
    field<&S::RangeCheckPath>(sys::RangeCheckPath),
    colour_field<&S::TableBasedColor>(sys::TableBasedColor),
    colour_field<&S::FasterImageColor>(sys::FasterImageColor),
    number_field<&S::MinScreenDetected>(sys::MinScreenDetected),
    colour_field<&S::ForcePositive>(sys::ForcePositive),
    field<&S::ForceStrokeAdjust>(sys::ForceStrokeAdjust),
    {{sys::MinLineWidth,
      {PsType::integer, {PsType::array, kReadOnly}, {PsType::packed_array, kReadOnly}}},
     set_min_line_width,
     get_min_line_width},
    field<&S::AdobeSetHalftone>(sys::AdobeSetHalftone),
    threshold_field<&S::AccurateRenderThreshold, 50, 14>(sys::AccurateRenderThreshold),
    bounded_field<&S::DefaultImageFileCache, 0>(sys::DefaultImageFileCache),
    {{sys::DetectScreenAngles,
      {PsType::null, {PsType::array, kReadOnly}, {PsType::packed_array, kReadOnly}}},
     set_detect_screen_angles,
     get_detect_screen_angles},
    field<&S::AdobeSetFlat>(sys::AdobeSetFlat),
    field<&S::PoorFlattenpath>(sys::PoorFlattenpath),
    field<&S::AdobeSetLineJoin>(sys::AdobeSetLineJoin),
    field<&S::TPS2>(sys::TPS2),
    field<&S::PreserveScreens>(sys::PreserveScreens),
    bounded_field<&S::TickleWarnTime, 0>(sys::TickleWarnTime),
    field<&S::CompressImageSource>(sys::CompressImageSource),
    field<&S::MaxDisplayAndSourceList>(sys::MaxDisplayAndSourceList),
    field<&S::MaxSourceList>(sys::MaxSourceList),
    bounded_field<&S::MaxInterpreterLevel, 1, 256>(sys::MaxInterpreterLevel),
    {{sys::CompressImageParms, {{PsType::dict, kReadOnly}}},
     set_image_compression,
     get_image_compression},
    field<&S::ReuseColorChains>(sys::ReuseColorChains),
    field<&S::DeviceImageOptimization>(sys::DeviceImageOptimization),

    read_only(sys::BuildTime, get_build_time),
    read_only(sys::BuildDate, get_build_date),
    read_only(sys::SourceDate, get_source_date),
    read_only(sys::ByteOrder, get_constant<true>),
    read_only(sys::RealFormat, get_real_format),
    read_only(sys::Revision, get_revision),
    read_only(sys::ProductName, get_product_name),
    read_only(sys::RamSize, get_ram_size),
    read_only(sys::CurDisplayList, get_display_list_size),
    read_only(sys::SeparationMethod, get_separation_method),
    read_only(sys::Picture, get_picture),
    // Nothing is kept in these yet.
    read_only(sys::CurFontCache, get_font_cache_bytes),
    read_only(sys::CurUPathCache, get_user_path_cache_bytes),
    read_only(sys::CurOutlineCache, get_constant<0>),
    read_only(sys::CurFormCache, get_constant<0>),
    read_only(sys::CurPatternCache, get_constant<0>),
    read_only(sys::CurScreenStorage, get_constant<0>),
    read_only(sys::CurSourceList, get_constant<0>),
    read_only(sys::CurMemoryImages,
              get_image_bytes<&ImageMemory::usage, &ImageMemory::Usage::memory>),
    read_only(sys::CurDiskImages, get_image_bytes<&ImageMemory::usage, &ImageMemory::Usage::disk>),
    read_only(sys::CurPartialMemoryImages,
              get_image_bytes<&ImageMemory::released, &ImageMemory::Usage::memory>),
    read_only(sys::CurPartialDiskImages,
              get_image_bytes<&ImageMemory::released, &ImageMemory::Usage::disk>),
};

// While a password is set, only who knows it may change anything.
bool check_password(const ps_object& dict) {
  // An empty password means that none is set, and then a Password key isn't even looked for.
  if (system_params.SystemParamsPassword.empty()) return true;
  const ps_object* given = dict_lookup_checked(dict, sys_name(sys::Password));
  // A missing password and a wrong one give the same error. The test is made against the password
  // in force, even if the same dictionary brings a new one.
  return (given && system_password_check(*given)) || raise_error(PsError::invalidaccess);
}

// Asks whether a screening key is present, not whether its value differs, so setting the same
// value again counts too.
bool changes_screening(const ps_object& dict) {
  return std::any_of(std::begin(kSystemParameters), std::end(kSystemParameters),
                     [&](const Parameter& parameter) {
                       return parameter.set && is_screening_param(parameter.key.key) &&
                              dict_lookup(dict, parameter.key.key);
                     });
}

}  // namespace

namespace op {

bool setsystemparams() {
  if (!check_parameter_dict()) return false;
  ps_object dict = operand(0);
  // The password is tested before any setter runs, so a refused call has changed nothing.
  if (!check_password(dict) || !apply_parameters(dict, kSystemParameters)) return false;
  // Done once after all setters, so the halftones see the new values together and not one at a
  // time. If this step fails the dictionary stays on the stack, but the values already stored stay
  // too.
  if (changes_screening(dict) && !halftone_parameters_changed()) return false;
  pop_operands(1);
  return true;
}

// Uses the same table as the setter, so a key that is added there can be read here without further
// work.
bool currentsystemparam() {
  return read_parameter(kSystemParameters);
}

// The dictionary is pushed only when it is complete; if a getter fails, the stack gets nothing.
bool currentsystemparams() {
  ps_object dict;
  return parameters_to_dict(kSystemParameters, dict) && push_operand(dict);
}

}  // namespace op
}  // namespace rip
