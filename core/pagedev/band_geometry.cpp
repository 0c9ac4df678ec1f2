// Choosing the height of bands.
#include "core/pagedev/band_geometry.h"

#include <algorithm>
#include <cmath>

#include "core/boot_settings.h"
#include "core/dl/display_list.h"
#include "core/graphics/page_frame.h"
#include "core/interp/errors.h"
#include "core/pagedev/buffers/band_reduction.h"
#include "core/pagedev/output/page_output.h"
#include "core/pagedev/output/page_render.h"
#include "core/pagedev/page_device.h"
#include "core/pagedev/runs/accelerator.h"

namespace rip {

// Replaced only once render_memory_setup has succeeded for the new raster, so after a failure
// there it still describes the old bands.
BandRaster page_raster;

namespace {

// Kept beside the raster so that fit_raster can tell whether new plates need other memory.
int32_t page_planes;  // of its bands

// The pool has as much for a line as its raster would take, and never less than four blocks.
BandRaster run_format(int32_t width, int32_t height, const PagePlates& plates) {
  const bool frames = plates.interleaving == Interleaving::frame;
  // With frame interleaving a band carries one channel at a time.
  const size_t channels = frames ? 1 : plates.channels;
  const size_t bytes = std::max(size_t(row_bytes(width, 8)) * channels, 4 * kRunBlockWords * 4 + 4);
  BandRaster raster = {};
  raster.width = width;
  raster.height = height;
  raster.channels = page_runs.format.color_channels ? 4 : 1;
  // INT32_MAX - 3 is the largest multiple of 4 in an int32_t; a huge row is held there instead of
  // turning negative in the cast.
  raster.bytes_per_row = static_cast<int32_t>(std::min<size_t>(bytes, INT32_MAX - 3));
  raster.run_top_level = page_runs.format.top_level();
  return raster;
}

BandRaster raster_format(int32_t width, int32_t height, const PagePlates& plates) {
  BandRaster raster = {};
  raster.width = width;
  raster.height = height;
  raster.one_bit = plates.one_bit;
  raster.channels = 1;
  // Only here do the channels share one raster; otherwise it has one channel and the planes are
  // counted separately.
  if (plates.interleaving == Interleaving::pixel && !plates.one_bit && !plates.is_woven()) {
    raster.channels = static_cast<int8_t>(plates.channels);
    raster.light = raster.channels == 3;
  }
  if (plates.interleaving == Interleaving::band) raster.light = plates.rgb;
  // Four interleaved channels make 32 bits a pixel, a one-bit raster 1.
  raster.bytes_per_row = row_bytes(width, plates.one_bit ? 1 : 8 * raster.channels);
  return raster;
}

// What the accelerator can give back at once.
bool limit_for_accelerator(const BandRaster& raster, const PagePlates& plates, int32_t& lines) {
  device_entry* device = screening_device(page_runs.screening);
  // Without screening, or without a device for it, the lines stay as choose_lines left them.
  if (page_runs.screening == Screening::none || !device) return true;
  int32_t most_bytes = 0, most_lines = 0;
  if (!accelerator_get_param(device, "MaxBandSizeBytes", most_bytes) ||
      !accelerator_get_param(device, "MaxBandScanlines", most_lines)) {
    return false;
  }
  const size_t row = size_t(row_bytes(raster.width, page_runs.screen_bit_depth)) * plates.planes();
  // A limit of 0 or less leaves the lines unchanged, here and below.
  if (most_bytes > 0) lines = int32_t(std::min(size_t(lines), size_t(most_bytes) / row));
  if (most_lines > 0) lines = std::min(lines, most_lines);
  // The limits may have broken the multiple of the resampling factor: with factor 4, 50 lines
  // become 48, and 3 become 0, which is the error below.
  lines -= lines % page_frame.resampling_factor;
  return lines > 0 || raise_error(PsError::VMerror);
}

// Lines of a band, from the memory for it, five one-bit masks of the same size, and what the
// controller keeps of it.
bool choose_lines(const BandRaster& raster, int32_t planes, int32_t& lines) {
  double kept = 0;  // share of a band that the controller needs as scratch memory
  int32_t largest_kilobytes = 0;
  if (!page_output_get_real("BandMemory", kept) ||
      !page_output_get("MaxBandMemory", largest_kilobytes)) {
    return false;
  }
  double largest =
      largest_kilobytes > 0 ? largest_kilobytes * 1024.0 : double(boot_settings.band_memory);
  double mask_row = row_bytes(raster.width, 1);
  double row = double(raster.bytes_per_row) * planes;
  double available = double(boot_settings.band_memory) - 2 * mask_row;
  const int32_t factor = page_frame.resampling_factor;
  const auto whole = std::ceil(double(raster.height) / factor) * factor;
  for (int shares = 1;; ++shares) {
    // With a mask row of 100 bytes, a row of 800, nothing kept and 1,300,000 available, one share
    // gives 1000 lines and two give 619. If `largest` is 500,000, the 1000 lines (800,000 bytes)
    // are refused and the 619 (495,200) taken.
    double fit = std::floor(available / (5 * mask_row + kept * row + shares * row));
    // The widest pages go beyond it: the lines that leave as one can't be painted apart.
    const bool least = fit < 2 * factor;
    // Never taller than the page, whose height was rounded up to whole factors, and always a
    // multiple of the factor.
    lines = least ? factor : int32_t(std::min(fit, whole)) / factor * factor;
    if (lines * row <= largest) return true;
    if (least) {
      // The band can't shrink further. It is still accepted if BandReducer can take the factor and
      // the reduced line fits: a row of 6000 bytes at factor 4 leaves 1500.
      const bool can_leave = factor <= BandReducer::kLargestFactor && row / factor <= largest;
      return can_leave || raise_error(PsError::VMerror);
    }
  }
}

// Finds the tallest band, at most most_lines, that divides the trim step evenly and is a multiple
// of the factor. For a step of 75, factor 1 and at most 20 lines, it starts at 4 bands, moves on
// to 5 and returns 15. The search ends because the step is itself a multiple of the factor;
// most_lines must be at least one factor.
int32_t bands_for_trimming(int32_t most_lines) {
  const int32_t step = trim_step(), factor = page_frame.resampling_factor;
  int32_t bands = (step + most_lines - 1) / most_lines;
  while (step % bands || step / bands % factor) ++bands;
  return step / bands;
}

int32_t bands_per_dl_band(int32_t lines) {
  if (boot_settings.dl_band_inches <= 0) return 1;
  double wanted = boot_settings.dl_band_inches * page_frame.resolution_y + 0.5;
  // Clamped before the cast, as a double outside the range of int32_t has no defined conversion.
  auto height = static_cast<int32_t>(std::clamp(wanted, 1.0, 1e9));
  // Rounded up: half an inch at 600 lines an inch is 300 lines, which takes three bands of 128.
  return (height + lines - 1) / lines;
}

// The controller has no use for these; it hands them to a plug-in that has keys of their names.
bool announce_color_bits(const BandRaster& raster, const PagePlates& plates) {
  const size_t channels = plates.process_colorants < 2 ? 1 : plates.process_colorants < 4 ? 3 : 4;
  // One byte for each of four channels, holding the number itself and not a digit. The zeros are
  // part of the text, so its length must come from the string.
  const std::string none(4, 0);
  std::string painted = none, screened = none;
  std::fill_n(painted.begin(), channels, char(raster.one_bit ? 1 : page_runs.format.bits));
  screened[0] = 1;
  const bool early = page_runs.screening == Screening::early;
  return (page_runs.screening != Screening::late || page_output_set("ScreenGeneration", 0)) &&
         page_output_set_text("ColorBits", early ? screened : painted) &&
         page_output_set_text("ScreenAccelBits", early ? painted : none);
}

}  // namespace

int32_t trim_step() {
  constexpr double kStepsAnInch = 16;
  const int32_t factor = page_frame.resampling_factor;
  const double steps = page_frame.resolution_y / kStepsAnInch / factor;
  // Rounded down in units of the factor, but at least one: 600 lines an inch at factor 4 give 9
  // units, or 36 lines.
  return static_cast<int32_t>(std::clamp(steps, 1.0, 1e6)) * factor;
}

bool screened_early(bool partial) {
  // A partial page counts as screened early only when the bands hold runs.
  return page_runs.screening == Screening::early && (page_runs.run_length || !partial);
}

int32_t delivered_depth(const BandRaster& raster, bool partial) {
  if (screened_early(partial)) return page_runs.screen_bit_depth;
  return raster.one_bit ? 1 : page_runs.format.bits;
}

bool announce_raster(const BandRaster& raster, const PagePlates& plates, bool partial) {
  // The order of the cases matters: early screening decides the width even for runs, and runs come
  // before the layout of the plates.
  const int32_t bytes = screened_early(partial)
                            ? row_bytes(raster.width, page_runs.screen_bit_depth)
                        : raster.run_top_level ? row_bytes(raster.width, 8)
                        : plates.is_woven()    ? raster.bytes_per_row * int32_t(plates.channels)
                                               : raster.bytes_per_row;
  return announce_color_bits(raster, plates) && page_output_set("BandWidth", bytes * 8) &&
         page_output_set("BandHeight", raster.lines) &&
         page_output_set("ImageWidth", raster.width) &&
         page_output_set("ImageHeight", raster.height);
}

bool band_params_setup(int32_t width, int32_t height, const PagePlates& plates) {
  // The reset further down changes the display list, which must not happen while it has users.
  if (dl_page.users) return raise_error(PsError::undefinedresult);
  const bool runs = page_runs.run_length;
  if (runs && width >= kRunWidest) return raise_error(PsError::limitcheck);
  BandRaster raster = (runs ? run_format : raster_format)(width, height, plates);
  const int32_t planes = runs ? 1 : static_cast<int32_t>(plates.planes());
  // An empty page skips both choices and keeps 0 lines, which the steps below allow for.
  if (width && height &&
      (!choose_lines(raster, planes, raster.lines) ||
       !limit_for_accelerator(raster, plates, raster.lines))) {
    return false;
  }
  // Comes after the limits because it can only lower the number of lines.
  if (page_device.trim_page && raster.lines) raster.lines = bands_for_trimming(raster.lines);
  int32_t bands = std::max(raster.band_count(), 1);
  if (!render_memory_setup(raster, planes)) return false;
  int32_t together = raster.lines ? bands_per_dl_band(raster.lines) : 1;
  if (!dl_page_reset(bands, raster.lines, together, PageReset::new_geometry)) return false;
  // Set after both the memory and the display list have accepted the geometry. If the announcement
  // then fails, the new values stay.
  page_raster = raster;
  page_planes = planes;
  return announce_raster(raster, plates);
}

bool fit_raster(const PagePlates& plates) {
  const auto planes = static_cast<int32_t>(plates.planes());
  BandRaster raster = raster_format(page_raster.width, page_raster.height, plates);
  const bool fits = planes == page_planes && raster.channels == page_raster.channels;
  // Bands of runs are laid out without regard to the plates, so they need no change.
  if (page_runs.run_length || fits) return true;
  // The height of a band stays, so the display list keeps its division into bands and needs no
  // reset.
  raster.lines = page_raster.lines;
  if (!render_memory_setup(raster, planes)) return false;
  page_raster = raster;
  page_planes = planes;
  return true;
}

}  // namespace rip
