// Reading the page device dictionary.
#include "core/pagedev/page_device.h"

#include <algorithm>

#include "core/colour/color_setup.h"
#include "core/colour/process_inks.h"
#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/fonts/character_cache.h"
#include "core/graphics/gstate.h"
#include "core/graphics/imposition.h"
#include "core/graphics/page_frame.h"
#include "core/host_services.h"
#include "core/images/image_memory.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/event_hooks.h"
#include "core/interp/low_memory.h"
#include "core/interp/number.h"
#include "core/pagedev/output/page_render.h"
#include "core/pagedev/page_range.h"
#include "core/pagedev/partial_paint.h"
#include "core/pagedev/runs/run_settings.h"
#include "core/separation/added_colorants.h"
#include "core/separation/colorant_set.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/trapping/trapping.h"

namespace rip {

// Turns the page device dictionary of the current graphics state into the settings that the raster
// and its pages go by. page_device_apply matches the dictionary against one table, then spreads
// the values over page_device, page_frame and the modules for recombination, page range, runs and
// trapping. Installing a device applies it before the bands are set up, because their number of
// rasters comes from the colorants made here. Returning to an installed device applies it again
// without new colorants. The page and job numbers handed out here also depend on that state.
page_device_state page_device;

namespace {

constexpr std::initializer_list<AllowedType> kBoolean = {PsType::boolean};
constexpr std::initializer_list<AllowedType> kBooleanOrNull = {PsType::boolean, PsType::null};
constexpr std::initializer_list<AllowedType> kIntegerOrNull = {PsType::integer, PsType::null};
constexpr std::initializer_list<AllowedType> kArray = {{PsType::array, kReadOnly},
                                                       {PsType::packed_array, kReadOnly}};

enum Key {  // in the order of the rows below
  kResolution,
  kTrimPage,
  kImposition,
  kJobNumber,
  kMirrorPrint,
  kInsertSheet,
  kResamplingFactor,
  kConvertAll,
  kCieDetails,
  kPageRange,
  kOmitHiddenFills,
  kPreseparation,
  kPrivate,
  // What asks for parts of the system that are not there.
  kPdfOut,
  // Not a key but the number of rows; it sizes the array of values that page_device_apply indexes
  // by Key.
  kKeys
};

constexpr DictKey kTemplate[] = {
    {sys::HWResolution, kArray, kRequired},
    {sys::TrimPage, kBoolean},
    {sys::Imposition, kBoolean},
    {sys::JobNumber, kIntegerOrNull},
    {sys::MirrorPrint, kBooleanOrNull},
    {sys::InsertSheet, kBooleanOrNull},
    {sys::ResamplingFactor, kIntegerOrNull},
    {sys::ConvertAllSeparation, {PsType::name, PsType::null}, kRequired},
    {sys::UseCIEColorDetails, {PsType::dict}, kRequired},
    {sys::PageRange, {{PsType::array, kReadOnly}, {PsType::packed_array, kReadOnly}, PsType::null}},
    {sys::OmitHiddenFills, kBoolean, kRequired},
    {sys::Preseparation, {PsType::dict, PsType::null}},
    {sys::Private, {PsType::dict}, kRequired},
    {sys::PDFOut, kBoolean},
};
// This compares only the counts. Two swapped rows would still compile, and value[kTrimPage] would
// then hold another entry, so a new key goes at the same place in both lists.
static_assert(std::size(kTemplate) == kKeys, "Each row has its name in `Key`, at the same place.");

// An entry that is absent or null counts as false, so optional rows need no check of their own
// before they come here.
bool is_true(const ps_object* value) {
  return value && value->is(PsType::boolean) && value->integer;
}
bool is_given(const ps_object* value) {
  return value && !value->is(PsType::null);
}

// Both numbers are checked before either is stored, so a bad second one leaves the old resolution
// whole. Elements after the second are ignored.
bool read_resolution(const ps_object& array) {
  if (array.length < 2) return raise_error(PsError::rangecheck);
  double resolution[2];
  for (int i = 0; i < 2; ++i) {
    if (!array.array[i].is_number()) return raise_error(PsError::configurationerror);
    resolution[i] = number_value(array.array[i]);
    // Written as a negation so that a NaN, for which both comparisons are false, is refused as
    // well.
    if (!(resolution[i] > 0 && resolution[i] < 1e6)) return raise_error(PsError::rangecheck);
  }
  page_frame.resolution_x = resolution[0];
  page_frame.resolution_y = resolution[1];
  return true;
}

bool read_page_box(const ps_object& dict) {
  constexpr DictKey kBox[] = {{sys::ImagingBBox, kArray, kRequired}};
  const ps_object* value[1];
  if (!dictmatch(dict, kBox, value)) return false;
  if (value[0]->length != 4) return raise_error(PsError::rangecheck);
  int32_t corners[4];
  for (int i = 0; i < 4; ++i) {
    const ps_object& corner = value[0]->array[i];
    if (!corner.is(PsType::integer)) return raise_error(PsError::typecheck);
    corners[i] = corner.integer;
  }
  // The upper corners become the last pixels inside the box: 0 0 2480 3508 is stored as 0, 0,
  // 2479, 3507.
  page_frame.page = {corners[0], corners[1], corners[2] - 1, corners[3] - 1};
  return true;
}

bool read_convert_all(const ps_object& value) {
  if (value.is(PsType::null) || is_sys_name(value, sys::All)) {
    convert_all_separation = AllPaints::every_colorant;
  } else if (is_sys_name(value, sys::Black)) {
    convert_all_separation = AllPaints::black;
  } else if (is_sys_name(value, sys::DeviceCMYK)) {
    convert_all_separation = AllPaints::cmyk;
  } else {
    return raise_error(PsError::rangecheck);
  }
  return true;
}

// pagedev.ps does what it says.
bool check_cie_details(const ps_object& dict) {
  constexpr DictKey kOverride[] = {{sys::Override, {PsType::boolean}, kRequired}};
  const ps_object* value[1];
  return dictmatch(dict, kOverride, value);
}

// The new set is completed before it replaces the old one. On failure it is released again and the
// graphics state keeps the colorants that it had.
bool set_up_colorants() {
  gstate_record& gstate = *current_gstate;
  colorant_set* colorants = colorant_set_create(gstate.page_device);
  if (!colorants) return false;
  if (!colorant_mapping_build(gstate.page_device, *colorants) ||
      (gstate.colorants && !colorants_follow_job(*gstate.colorants, *colorants))) {
    colorant_set_release(colorants);
    return false;
  }
  // The old set can go only now, since colorants_follow_job has just been given it.
  if (gstate.colorants) colorant_set_release(gstate.colorants);
  gstate.colorants = colorants;
  color_setup_changed = true;
  return true;
}

int32_t running_job() {
  return host_services.current_job_number ? host_services.current_job_number() : 0;
}

}  // namespace

// The count starts again when the job number differs from that of the last call: after pages 1 and
// 2 of one job, the first page of the next is 1.
int32_t next_page_number() {
  static int32_t job = -1;
  if (job != running_job()) page_device.pages_rendered = 0;
  job = running_job();
  return ++page_device.pages_rendered;
}

// Only a number from 1 up overrides the running job; 0 falls back to it just as -1 does.
int32_t page_job_number() {
  return page_device.job_number >= 1 ? page_device.job_number : running_job();
}

void page_device_init() {
  page_device = {};
  convert_all_separation = AllPaints::every_colorant;
  page_frame = {};
  page_range = {};
  page_runs = {};
  imposition = {};
  display_list_init();
  trapping_init();
  select_device_operations(current_gstate->device_kind);
  set_purge_action(PurgeAction::partial_paint,
                   [](int level) { return partial_paint_for_memory(level > 0); });
}

// Graphics states go with their memory; what they share outside of it has to be let go of.
void page_device_shutdown() {
  render_memory_release();  // with its workers, who may be painting the page
  recombine_reset();
  image_memory.page_reset(false);
  gstates_forall([](gstate_record& gstate) {
    if (gstate.colorants) colorant_set_release(gstate.colorants);
    // Cleared so that no graphics state is left pointing at a set it has let go.
    gstate.colorants = nullptr;
    return true;
  });
}

// Settings take effect as they are read, so a false return can leave some of the new ones in
// place. page_device_reinstall answers that by setting the serial to 0, which has the device
// installed anew.
bool page_device_apply(bool new_colorants) {
  // The plates that are still to come go by what is read here.
  if (dl_page.users) return raise_error(PsError::undefinedresult);
  const ps_object* value[kKeys];
  // Only rows marked kRequired are dereferenced directly below; the others go through is_true or
  // is_given, which accept a null pointer.
  if (!dictmatch(current_gstate->page_device, kTemplate, value) ||
      !read_resolution(*value[kResolution]) || !read_page_box(*value[kPrivate])) {
    return false;
  }
  if (is_true(value[kPdfOut])) return raise_error(PsError::configurationerror);
  recombine_switch(is_given(value[kPreseparation]));
  page_device.trim_page = is_true(value[kTrimPage]);
  page_frame.imposition = is_true(value[kImposition]);
  page_device.job_number = is_given(value[kJobNumber]) ? value[kJobNumber]->integer : -1;
  page_frame.mirror_print = is_true(value[kMirrorPrint]);
  page_device.insert_sheet = is_true(value[kInsertSheet]);
  int32_t factor = is_given(value[kResamplingFactor]) ? value[kResamplingFactor]->integer : 1;
  if (factor < 0) return raise_error(PsError::configurationerror);
  // Absent, null, 0 and 1 all mean a factor of 1, so going from 1 to 0 changes nothing and keeps
  // the font cache.
  if (std::exchange(page_frame.resampling_factor, std::max(factor, 1)) != std::max(factor, 1)) {
    font_cache_purge();  // the lines in it are as wide as before
  }
  set_event_hook_flags(true);
  // The first step to fail ends the chain. The colorants come before fit_runs_to, which is given
  // those of the current graphics state and would otherwise fit the runs to the previous set.
  return read_convert_all(*value[kConvertAll]) && check_cie_details(*value[kCieDetails]) &&
         page_range.parse(value[kPageRange]) && (!new_colorants || set_up_colorants()) &&
         read_run_settings(current_gstate->page_device) &&
         fit_runs_to(page_colorants(*current_gstate)) && trapping_follow_device();
}

}  // namespace rip
