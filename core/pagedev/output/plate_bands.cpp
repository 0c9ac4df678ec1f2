// From the colorants of a plate to planes, and from those to bands.
#include "core/pagedev/output/plate_bands.h"

#include <algorithm>
#include <utility>

#include "core/dl/display_list.h"
#include "core/graphics/gstate.h"
#include "core/halftone/cache_sizing.h"
#include "core/pagedev/band_geometry.h"
#include "core/pagedev/runs/run_settings.h"
#include "core/render/channel_rows.h"
#include "core/render/sheet_rows.h"

namespace rip {

namespace {

// Groups the colorants of one plate into planes and paints them band by band from the display
// list. A position counts through the bands of one pass after another: its remainder by the band
// count is the band, its quotient picks the planes. Screens are prepared first, then set_up hands
// them to a painter, then paint may run. It works in one of three ways: run lines into a pool, a
// sheet whose colorants are added up, or planes with the shown inks laid on top. The counter below
// starts at 0, so the first serial is 1.
uint64_t last_serial;

// Several bands can share one list: with 4 to a list, band 9 takes list 2.
const dl_node* objects_of(int32_t band) {
  return dl_page.bands[band / dl_page.bands_per_dl_band].head;
}

// How much of a channel's ink an ink looks like.
float share_of(const produced_colorant& ink, std::string_view channel) {
  // A negative first component means that the sRGB look isn't known, and the ink then counts in
  // full for a light channel. Otherwise a Red of 0.2 gives a share of 0.8, since ink takes light
  // away.
  const bool known = ink.srgb[0] >= 0;
  constexpr std::string_view kInks[] = {"Cyan", "Magenta", "Yellow", "Black"};
  constexpr std::string_view kLights[] = {"Red", "Green", "Blue"};
  auto ink_place = std::ranges::find(kInks, channel) - kInks;
  if (ink_place < 4) return ink.cmyk[ink_place];
  auto light = std::ranges::find(kLights, channel) - kLights;
  return light == 3 ? 0 : known ? 1 - ink.srgb[light] : 1;
}

}  // namespace

// Members are set in the order of their declaration, so raster_ must stay ahead of paints_over_,
// which asks has_runs(). The plate is held by reference and has to outlive this object.
PlateBands::PlateBands(const PagePlates& plates, const Plate& plate)
    : plate_(plate),
      raster_(page_raster),
      serial_(++last_serial),
      paints_over_(dl_page_is_rendered_in_parts() && !plate.sheet && !has_runs()),
      run_format_(page_runs.format),
      run_pass_{dl_page_is_rendered_in_parts()} {
  ColorantPlane plane;
  int place = 0;
  for (const produced_colorant& colorant : plate.colorants) {
    plane.colorants[place++] = colorant.index;
    plane.background = colorant_is_background(page_colorants(*current_gstate), colorant.index);
    // With 4 channels, 6 colorants give two planes: one of 4, and one of 2 that is pushed after
    // the loop.
    if (place < raster_.channels) continue;
    planes_.push_back(plane);
    plane = {};
    // place equals the channel count here, so after one plane of 4 the next starts at channel 4.
    if (run_format_.color_channels) plane.first_channel = int32_t(planes_.size()) * place;
    place = 0;
  }
  if (place) planes_.push_back(plane);
  // Colours of more than four channels are painted four at a time.
  if (plates.planes() > 1 || (has_runs() && run_format_.color_channels)) {
    planes_at_once_ = planes_.size();
  }
  if (plates.is_woven() && !has_runs()) woven_ = planes_.size();
}

int32_t PlateBands::count() const {
  // Planes that go one at a time need a pass each: 3 of them over 10 bands make 30 positions. A
  // sheet adds all its planes into the same bands, so one pass will do.
  const size_t passes = plate_.sheet ? 1 : planes_.size() / planes_at_once_;
  return raster_.band_count() * static_cast<int32_t>(passes);
}

int32_t PlateBands::lines_of(int32_t band) const {
  // The last band may be shorter: at height 1000 and 128 lines to a band, band 7 has 1000 - 896 =
  // 104.
  return std::min(raster_.lines, raster_.height - band * raster_.lines);
}

size_t PlateBands::bytes(int32_t position) const {
  if (has_runs()) return raster_.plane_bytes();
  const int32_t lines = lines_of(position % raster_.band_count());
  return size_t(raster_.bytes_per_row) * size_t(lines) * planes_at_once_;
}

PlateBands::Planes PlateBands::planes_of(int32_t position) const {
  // With 10 bands and one plane at a time, position 23 belongs to plane 2, and is band 3 of it.
  return {size_t(position / raster_.band_count()) * planes_at_once_, planes_at_once_};
}

std::vector<int32_t> PlateBands::screened_colorants() const {
  std::vector<int32_t> colorants;
  auto add = [&](int32_t colorant) {
    if (colorant != kNoColorant && !std::ranges::count(colorants, colorant)) {
      colorants.push_back(colorant);
    }
  };
  for (const ColorantPlane& plane : planes_) add(plane.colorants[0]);
  for (const produced_colorant& ink : plate_.shown) add(ink.index);
  return colorants;
}

bool PlateBands::prepare_screens() {
  return !raster_.one_bit || halftone_cache_prepare_page(screened_colorants(), screens_);
}

bool PlateBands::prepare_screens_ahead() {
  return !raster_.one_bit || halftone_cache_prepare_ahead(screened_colorants(), screens_);
}

bool PlateBands::set_up(BandPainter& painter) const {
  // Run lines need screens even where the raster isn't one-bit. For them use_run_screens must have
  // run before, as it fills in needs_.
  painter.use_screens(raster_.one_bit || has_runs() ? &screens_ : nullptr);
  return !has_runs() || painter.provide(needs_);
}

// Adds what a colorant of the sheet has for the band: rows from one or two bands of the page.
bool PlateBands::add_to_sheet(BandPainter& painter, size_t colorant, int32_t band,
                              std::span<uint8_t> data, uint8_t* scratch) const {
  const colorant_placement& place = plate_.colorants[colorant].place;
  const int64_t pitch = raster_.bytes_per_row, lines = raster_.lines;
  int32_t painted = -1;
  for (int64_t row = 0; row < std::ssize(data) / pitch; ++row) {
    const int64_t y = band * lines + row + place.y;
    // This has to precede the division, which rounds towards zero and would take y = -1 for band
    // 0.
    if (y < 0 || y >= raster_.height) continue;
    const auto source = static_cast<int32_t>(y / lines);
    // y grows row by row, so scratch is painted anew just when the source band changes; -1 matches
    // no band and forces the first paint.
    if (std::exchange(painted, source) != source &&
        !painter.paint(objects_of(source), source, planes_[colorant], scratch)) {
      return false;
    }
    add_row_ink(raster_, scratch + y % lines * pitch, data.data() + row * pitch, place.x);
  }
  return true;
}

PlateBands::Painted PlateBands::paint(BandPainter& painter, int32_t position,
                                      std::span<uint8_t> data, uint8_t* scratch,
                                      bool always) const {
  if (has_runs()) return paint_runs(painter, position, as_run_pool(data));
  const int32_t band = position % raster_.band_count();
  if (plate_.sheet) {
    // Each colorant adds its rows to what is there, so the sum must start from zero.
    std::ranges::fill(data, 0);
    for (size_t i = 0; i < planes_.size(); ++i) {
      if (!add_to_sheet(painter, i, band, data, scratch)) return Painted::failed;
    }
    return Painted::marked;
  }
  const dl_node* objects = objects_of(band);
  const bool blank = !objects->next && objects->object->color->kind == ColorKind::black;
  if (blank && !raster_.light && !always) return Painted::zeros;
  // The earlier part has left woven pixels, which must be planes again before more is painted over
  // them.
  if (woven_ && paints_over_) unweave_planes(raster_, woven_, data, scratch);
  bool marked = false;
  if (!paint_planes(painter, position, data, scratch, marked)) return Painted::failed;
  // Without marks the planes may stay unwoven, since the caller is told of zeros.
  if (woven_ && (marked || always)) weave_planes(raster_, woven_, data, scratch);
  return marked ? Painted::marked : Painted::zeros;
}

bool PlateBands::paint_planes(BandPainter& painter, int32_t position, std::span<uint8_t> data,
                              uint8_t* scratch, bool& marked) const {
  const int32_t band = position % raster_.band_count();
  const size_t first_plane = planes_of(position).first;
  const size_t plane_bytes = data.size() / planes_at_once_;
  for (size_t i = 0; i < planes_at_once_; ++i) {
    const ColorantPlane& plane = planes_[first_plane + i];
    // Nothing is painted for an empty channel, so old bytes in its share of data have to be
    // cleared here.
    if (raster_.one_bit && plane.colorants[0] == kNoColorant) {
      std::fill_n(&data[i * plane_bytes], plane_bytes, 0);
      continue;
    }
    if (!painter.paint(objects_of(band), band, plane, &data[i * plane_bytes])) return false;
    marked |= painter.marked();
  }
  // These add to the channels, so the planes must have been painted by now.
  for (const produced_colorant& ink : plate_.shown) {
    if (!show_ink(painter, ink, position, data, scratch)) return false;
    marked |= painter.marked();
  }
  return true;
}

bool PlateBands::show_ink(BandPainter& painter, const produced_colorant& ink, int32_t position,
                          std::span<uint8_t> data, uint8_t* scratch) const {
  const int32_t band = position % raster_.band_count();
  ColorantPlane alone;
  alone.colorants[0] = ink.index;
  if (!painter.paint(objects_of(band), band, alone, scratch)) return false;
  const auto channels = size_t(raster_.channels);
  const size_t plane_bytes = data.size() / planes_at_once_;
  // Channels count on across planes: with 4 to a plane, plane 1 starts at colorant 4 of the plate.
  size_t channel = planes_of(position).first * channels;
  for (size_t i = 0; i < planes_at_once_; ++i) {
    float shares[4] = {};
    for (size_t k = 0; k < channels; ++k) {
      shares[k] = share_of(ink, plate_.colorants[channel++].name);
    }
    // An ink with cmyk 0, 0.5, 1, 0 adds half of itself to Magenta, all of it to Yellow and
    // nothing to Cyan or Black.
    add_shown_ink(raster_, shares, scratch, data.subspan(i * plane_bytes, plane_bytes));
  }
  return true;
}

// ---------------------------------------------------------------- run lines

void PlateBands::use_run_screens(RunScreenIndexes indexes, bool partial) {
  screens_.screens = std::move(indexes.screens.screens);
  run_pass_.others_follow = partial;
  needs_ = paint_needs({dl_page.bands, size_t(dl_page.band_count)});
  if (plate_.sheet) run_format_.cache_size = 0;  // its rows are added up, and never leave
  // Where each plane is a separation of its own, plane i takes plain[i]; sheets and colour
  // channels share plain[0].
  const bool own_screens = !plate_.sheet && !run_format_.color_channels;
  for (size_t i = 0; i < planes_.size(); ++i) {
    planes_[i].run_screen = indexes.plain[own_screens ? i : 0];
  }
}

bool PlateBands::paint_together(BandPainter& painter, Planes planes, int32_t first,
                                int32_t count) const {
  painter.run_lines().begin(first, count);
  // The list is looked up once, by the first line, so the lines must not reach into another band.
  const dl_node* objects = objects_of(first / raster_.lines);
  for (const ColorantPlane& plane : std::span(planes_).subspan(planes.first, planes.count)) {
    if (!painter.paint_runs(objects, first, count, plane)) return false;
  }
  return painter.run_lines().finish();
}

PlateBands::Painted PlateBands::paint_runs(BandPainter& painter, int32_t position,
                                           std::span<uint32_t> pool) const {
  struct LeftInPool final : RunLineTaker {
    // Finished lines just stay in the pool; a piece of a line is refused, which ends the attempt.
    bool take(int32_t, const RunChain&, bool complete) override { return complete; }
  } taker;
  if (plate_.sheet) return Painted::too_large;
  const int32_t band = position % raster_.band_count();
  painter.run_lines().start_band(run_format_, run_pass_, pool, taker);
  if (paint_together(painter, planes_of(position), band * raster_.lines, lines_of(band))) {
    return Painted::marked;
  }
  return painter.was_stopped() ? Painted::failed : Painted::too_large;
}

bool PlateBands::paint_lines(BandPainter& painter, Planes planes, int32_t first, int32_t count,
                             std::span<uint32_t> pool, RunLineTaker& taker) const {
  painter.run_lines().start_band(run_format_, run_pass_, pool, taker);
  // Lines that have come here together were too many.
  for (int32_t at_once = (count + 1) / 2; count > 0;) {
    const int32_t lines = std::min(at_once, count);
    if (paint_together(painter, planes, first, lines)) {
      first += lines;
      count -= lines;
    } else if (painter.was_stopped() || !painter.run_lines().overflowed()) {
      // A failure without overflow means that fewer lines wouldn't help.
      return false;
    } else {
      at_once = (lines + 1) / 2;
    }
  }
  return true;
}

bool PlateBands::paint_in_pieces(BandPainter& painter, int32_t position, std::span<uint32_t> pool,
                                 RunLineTaker& taker) const {
  const int32_t band = position % raster_.band_count();
  return paint_lines(painter, planes_of(position), band * raster_.lines, lines_of(band), pool,
                     taker);
}

}  // namespace rip
