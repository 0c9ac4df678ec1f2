// Rows from page buffers.
#include "core/pagedev/slots/stored_raster.h"

#include <algorithm>
#include <bit>

#include "core/interp/errors.h"
#include "core/pagedev/buffers/band_compression.h"

namespace rip {
namespace {

// 1 << 24 is 16777216 pixels along a side.
constexpr int32_t kMostChannels = 1024, kMostPixels = 1 << 24;

// Integers of 32 bits convert to double exactly, so one test serves counts and resolutions; a NaN
// fails both comparisons and is refused.
bool within(double value, double least, double most) {
  return value >= least && value <= most;
}

}  // namespace

// The geometry is filled in before the last tests, so after a false answer it may hold refused
// values.
bool raster_geometry_from_header(const PageHeader& page, RasterGeometry& geometry) {
  // These tests come first because the geometry divides by the band height, and a line must be
  // whole 32-bit words.
  if (!within(page.image_width, 1, kMostPixels) || !within(page.image_height, 1, kMostPixels) ||
      !within(page.num_channels, 1, kMostChannels) || !within(page.raster_depth, 1, 16) ||
      !std::has_single_bit(uint32_t(page.raster_depth)) || page.band_height < 1 ||
      page.bytes_in_line < 4 || page.bytes_in_line % 4) {
    return false;
  }
  const int32_t style = page.num_channels == 1 ? 1 : page.interleaving_style;
  // Puts all channels into one of three counts and leaves 1 in the others. Four channels of style
  // 3 give one component, 4 planes per band and 1 frame.
  auto channels_in = [&](int32_t way) { return style == way ? page.num_channels : 1; };
  const bool rgb = std::string_view(page.colorant_family) == "DeviceRGB";
  geometry = {.width = page.image_width,
              .height = page.image_height,
              .band_height = std::min(page.band_height, page.image_height),
              .row_words = size_t(page.bytes_in_line / 4),
              .format = {page.raster_depth, channels_in(2)},
              .interleaving = style,
              .planes_per_band = channels_in(3),
              .frames = channels_in(4),
              .x_resolution = page.x_resolution + double{page.x_res_frac},
              .y_resolution = page.y_resolution + double{page.y_res_frac},
              .light = page.raster_depth > 1 && page.num_channels == 3 &&
                       (style == 2 || (style == 3 && rgb))};
  // Band 0 is the tallest, so its size in bytes bounds the rest. The limit on row words keeps bit
  // positions in a row within 32 bits. A height of 1000 in bands of 256 makes 4 bands, so 4 frames
  // require a max_band of 16.
  return (page.num_channels == 1 || within(style, 2, 4)) &&
         geometry.format.words(geometry.width) <= geometry.row_words &&
         geometry.row_words <= INT32_MAX / 32 && geometry.words_in(0) <= INT32_MAX / 4 &&
         page.max_band == geometry.bands() * geometry.frames &&
         within(geometry.x_resolution, 1e-3, 1e6) && within(geometry.y_resolution, 1e-3, 1e6);
}

bool StoredRaster::open(device_entry* device, const std::string& name) {
  return file_.open(device, name, kOpenRead);
}

// Must succeed before row() is called, which divides by the geometry's numbers and indexes the
// strips sized here.
bool StoredRaster::read_description() {
  if (!file_.read_description(page_) || !raster_geometry_from_header(page_.header, geometry_)) {
    return false;
  }
  strips_.resize(size_t(geometry_.frames));
  return true;
}

bool StoredRaster::strip_fetch_band(slot_strip& strip, int32_t frame, int64_t band) {
  // Allocated at first use for a full band, and kept for the later ones.
  if (!strip.words && !(strip.words = raster_words(geometry_.words_in(0)))) return false;
  // Until the new band is complete the strip claims none, so a failure cannot pass off
  // half-replaced rows as the old band.
  strip.band = -1;
  const std::span<uint8_t> data = bytes_of(strip.words.get(), geometry_.words_in(band));
  size_t got = 0;
  // Bands are numbered frame after frame: with 4 bands a frame, band 1 of frame 2 is number 9.
  if (!file_.read(static_cast<int32_t>(frame * geometry_.bands() + band), data, got)) {
    return raise_device_error(file_.error());
  }
  if (got > 0 && got < data.size()) {
    // The page was made for a plug-in that decodes its bands by itself.
    const std::vector<uint8_t> coded(data.begin(), data.begin() + ptrdiff_t(got));
    if (page_.header.plugin_decompression < 0 ||
        !decompress1PageBuffer(coded, geometry_.row_words * 4, data)) {
      return raise_error(PsError::ioerror);
    }
  }
  strip.band = band;
  return true;
}

const uint32_t* StoredRaster::row(int32_t plane, int64_t y) {
  const int32_t frame = plane / geometry_.planes_per_band;
  const int64_t band = y / geometry_.band_height;
  slot_strip& strip = strips_[size_t(frame)];
  if (strip.band != band && !strip_fetch_band(strip, frame, band)) return nullptr;
  // The planes of a band follow one another, each as tall as that band. With height 1000 and bands
  // of 256, row 800 of plane 2 lies in band 3 of 232 rows, after 2 * 232 + 32 = 496 rows.
  const int64_t rows_before =
      plane % geometry_.planes_per_band * geometry_.rows_in(band) + y % geometry_.band_height;
  return strip.words.get() + size_t(rows_before) * geometry_.row_words;
}

}  // namespace rip
