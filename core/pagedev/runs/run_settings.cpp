// The keys of the page device for run lines.
#include "core/pagedev/runs/run_settings.h"

#include "core/devices/device_stubs.h"
#include "core/halftone/halftone_table.h"
#include "core/interp/dict.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/string_text.h"
#include "core/pagedev/runs/accelerator.h"
#include "core/separation/colorant_set.h"

namespace rip {

// Turns the page device's keys for run lines and screening into page_runs, and fits them to the
// colorants. read_run_settings() collects everything in a local RunSettings, asking a named
// accelerator for its abilities, and replaces page_runs only after the last check. fit_runs_to()
// must come later, because it adds bits and channels to what is stored there.
RunSettings page_runs;

namespace {

constexpr std::initializer_list<AllowedType> kBoolean = {PsType::boolean, PsType::null};
constexpr std::initializer_list<AllowedType> kInteger = {PsType::integer, PsType::null};

// These index the values that dictmatch() fills in, so they must keep the order of kTemplate. The
// assertion below checks the number of keys, not their order.
enum Key {
  kRunLength,
  kOverlap,
  kLineOutput,
  kPartialOverprint,
  kAccelerator,
  kLate,
  kBitDepth,
  kCache,  // in the order of kCacheNames
  kKeys = kCache + 4
};
constexpr std::string_view kCacheNames[] = {"RunCacheSize", "RunCacheNumber", "RunCacheConsecutive",
                                            "RunZeroLengths"};

constexpr DictKey kTemplate[] = {
    {sys::RunLength, kBoolean},
    {sys::RunOverlap, kBoolean},
    {sys::RunLineOutput, kBoolean},
    {sys::RunPartialOverprint, kBoolean},
    {sys::ScreeningAccelerator, {PsType::name, PsType::string, PsType::null}},
    {sys::ScreeningLate, kBoolean},
    {sys::ScreenBitDepth, kInteger},
    {sys::RunCacheSize, kInteger},
    {sys::RunCacheNumber, kInteger},
    {sys::RunCacheConsecutive, kBoolean},
    {sys::RunZeroLengths, kBoolean},
};
static_assert(std::size(kTemplate) == kKeys);

using Values = const ps_object* [kKeys];

// A key that is null counts as one that is missing, so both leave the default.
bool is_given(const ps_object* value) {
  return value && !value->is(PsType::null);
}

// Serves booleans as well, whose value is read from the same field.
int32_t value_or(const ps_object* value, int32_t otherwise) {
  return is_given(value) ? value->integer : otherwise;
}

bool refuse() {
  return raise_error(PsError::configurationerror);
}

// The accelerator says what it can keep, and the page device may say less. Runs without a length
// are never written, whether or not they may be.
bool read_cache(const Values& value, device_entry* receiver, RunFormat& format) {
  int32_t cache[4] = {};
  for (size_t i = 0; i < std::size(cache); ++i) {
    if (receiver && !accelerator_get_param(receiver, kCacheNames[i], cache[i])) return false;
    // Without an accelerator a missing key gives 0. With one, its own value is the default: if it
    // reports 64 and the page device says 16, 16 is stored and sent back.
    cache[i] = value_or(value[kCache + i], cache[i]);
    if (cache[i] < 0) return refuse();
    if (receiver && !accelerator_set_param(receiver, integer_param(kCacheNames[i], cache[i]))) {
      return false;
    }
  }
  // The fourth value, RunZeroLengths, goes to the accelerator but is not kept in the format.
  format.cache_size = cache[0];
  format.cache_number = cache[1];
  format.cache_consecutive = cache[2];
  return true;
}

// The pages of a flat must have their bits when it is put together.
bool is_for_flats(const ps_object& page_device) {
  const ps_object* value = dict_lookup(page_device, "MediaSaving");
  return value && value->is(PsType::boolean) && value->integer;
}

// The accelerator key must have been given, since its value is used unchecked.
bool read_accelerator(const Values& value, bool may_be_late, RunSettings& runs) {
  constexpr size_t kLongestName = 99;
  runs.accelerator = name_or_string_text(*value[kAccelerator]);
  if (runs.accelerator.size() > kLongestName) return raise_error(PsError::limitcheck);
  // A page that may not be late is screened early without an error, even if ScreeningLate is true.
  runs.screening =
      may_be_late && value_or(value[kLate], false) ? Screening::late : Screening::early;
  // Any depth but 8 becomes 1, so a 4 is not refused.
  runs.screen_bit_depth = value_or(value[kBitDepth], 1) == 8 ? 8 : 1;
  // RunLength may not be asked for together with an accelerator, which settles that itself through
  // Contone below.
  if (runs.run_length || !runs.line_output || !screening_device(Screening::early)) return refuse();
  ScreenReceiver receiver(runs.screening);
  int32_t contone = 0;
  if (!receiver.accelerator_acquire(runs.accelerator) ||
      !accelerator_get_param(receiver.device(), "Contone", contone)) {
    return false;
  }
  // A board that takes contone wants rasters, so any value but 0 turns run lines off.
  runs.run_length = !contone;
  return read_cache(value, receiver.device(), runs.format);
}

}  // namespace

bool read_run_settings(const ps_object& page_device) {
  Values value;
  if (!dictmatch(page_device, kTemplate, value)) return false;
  // Waiting for the accelerator may run PostScript, which may change the dictionary.
  ps_object copies[kKeys];
  for (int i = 0; i < kKeys; ++i) {
    if (value[i]) value[i] = &(copies[i] = *value[i]);
  }
  RunSettings runs;
  runs.run_length = value_or(value[kRunLength], false);
  runs.line_output = value_or(value[kLineOutput], true);
  runs.format.partial_overprint = value_or(value[kPartialOverprint], false);
  if (is_given(value[kAccelerator])) {
    if (!read_accelerator(value, !is_for_flats(page_device), runs)) return false;
  } else if (is_given(value[kLate])) {
    // Giving ScreeningLate without an accelerator is an error even when it is false.
    return refuse();
  } else if (!read_cache(value, nullptr, runs.format)) {
    return false;
  }
  // Checked only now, because the accelerator may have turned run lines on.
  if (runs.run_length && !value_or(value[kOverlap], true)) return refuse();
  // Any failure above leaves the settings of the previous page device in place.
  page_runs = std::move(runs);
  return true;
}

bool fit_runs_to(const colorant_set& colorants) {
  RunSettings& runs = page_runs;
  const bool pixels = colorants.interleaving == Interleaving::pixel;
  const auto channels = static_cast<int32_t>(colorants.channels.size());
  // A pixel of a raster has one bit, or a byte for each channel.
  const bool bits = !colorants.contone() || runs.screening != Screening::none;
  // Pixels of bits can hold one channel only; this includes contone colorants that an accelerator
  // will screen.
  const int32_t most = bits ? 1 : runs.run_length ? kMostRunChannels : kMostColorants;
  if (pixels && channels > most) return refuse();
  // Run lines and accelerators both start from contone levels.
  if (!runs.is_plain_raster() && !colorants.contone()) return refuse();
  runs.format.bits = colorants.values_per_component == 1024 ? 10 : 8;
  // Three contone channels interleaved by pixel give 3 here, but 0 under an accelerator or with
  // another interleaving.
  runs.format.color_channels = pixels && !bits ? channels : 0;
  runs_have_whole_colors = runs.run_length && runs.format.color_channels > 0;
  // Ten bits are possible only in run lines; a raster must have 8.
  return runs.format.bits == 8 || runs.run_length || refuse();
}

}  // namespace rip
