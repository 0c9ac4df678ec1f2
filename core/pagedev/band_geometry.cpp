// Choosing the height of bands.
#include "core/pagedev/band_geometry.h"

#include <algorithm>
#include <cmath>

#include "core/boot_settings.h"
#include "core/dl/display_list.h"
#include "core/interp/errors.h"
#include "core/pagedev/output/page_output.h"
#include "core/pagedev/output/page_render.h"
#include "core/pagedev/page_device.h"

namespace rip {

BandRaster page_raster;

namespace {

BandRaster raster_format(int32_t width, int32_t height, const PagePlates& plates) {
  BandRaster raster = {};
  raster.width = width;
  raster.height = height;
  raster.one_bit = plates.one_bit;
  raster.channels = 1;
  if (plates.interleaving == Interleaving::pixel && !plates.one_bit) {
    size_t colorants = plates.colorants_at_once();
    raster.channels = colorants == 1 || colorants == 3 ? static_cast<int8_t>(colorants) : 4;
    raster.light = raster.channels == 3;
  }
  if (plates.interleaving == Interleaving::band) raster.light = plates.rgb;
  raster.bytes_per_row = row_bytes(width, plates.one_bit ? 1 : 8 * raster.channels);
  return raster;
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
  int32_t factor = page_device.resampling_factor;
  for (int shares = 1;; ++shares) {
    double fit = std::floor(available / (5 * mask_row + kept * row + shares * row));
    if (fit < factor) return raise_error(PsError::VMerror);
    lines =
        static_cast<int32_t>(std::min<double>(fit, (raster.height + factor - 1) / factor * factor));
    lines -= lines % factor;
    if (lines * row <= largest) return true;
  }
}

int32_t bands_per_dl_band(int32_t lines) {
  if (boot_settings.dl_band_inches <= 0) return 1;
  double wanted = boot_settings.dl_band_inches * page_device.resolution_y + 0.5;
  auto height = static_cast<int32_t>(std::clamp(wanted, 1.0, 1e9));
  return (height + lines - 1) / lines;
}

}  // namespace

bool announce_raster(const BandRaster& raster) {
  return page_output_set("BandWidth", raster.bytes_per_row * 8) &&
         page_output_set("BandHeight", raster.lines) &&
         page_output_set("ImageWidth", raster.width) &&
         page_output_set("ImageHeight", raster.height);
}

bool band_params_setup(int32_t width, int32_t height, const PagePlates& plates) {
  if (dl_page.users) return raise_error(PsError::undefinedresult);
  BandRaster raster = raster_format(width, height, plates);
  int32_t planes = plates.interleaving == Interleaving::band
                       ? static_cast<int32_t>(plates.colorants_at_once())
                       : 1;
  if (width && height && !choose_lines(raster, planes, raster.lines)) return false;
  int32_t bands = std::max(raster.band_count(), 1);
  if (!render_memory_setup(raster, planes)) return false;
  int32_t together = raster.lines ? bands_per_dl_band(raster.lines) : 1;
  if (!dl_page_reset(bands, raster.lines, together, PageReset::new_geometry)) return false;
  page_raster = raster;
  return announce_raster(raster);
}

}  // namespace rip
