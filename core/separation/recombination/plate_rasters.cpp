// Painting the objects of the plates in bands of their own.
#include "core/separation/recombination/plate_rasters.h"

#include <algorithm>

#include "core/colour/plate_mixture.h"
#include "core/graphics/gstate.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"
#include "core/separation/colorant_set.h"
#include "core/separation/recombination/recombination.h"

namespace rip {

namespace {

static_assert(kFullPlateByte + 1 == PlateRasters::kUntouched);

// From the page's corner to the last pixel of any object.
BandRaster raster_around(std::span<const joined_object> objects) {
  BandRaster raster = {};
  for (const joined_object& joined : objects) {
    raster.width = std::max(raster.width, joined.bounds.x2 + 1);
    raster.height = std::max(raster.height, joined.bounds.y2 + 1);
  }
  raster.lines = PlateRasters::kLines;
  raster.channels = 1;
  raster.light = true;  // levels are stored as they are
  raster.bytes_per_row = row_bytes(raster.width, 8);
  return raster;
}

}  // namespace

PlateRasters::PlateRasters(std::span<const joined_object> objects, size_t plates)
    : objects_(objects),
      plates_(plates),
      raster_(raster_around(objects)),
      painter_(raster_, [] { return !poll_due() || poll(); }) {
  sort_into_bands();
}

void PlateRasters::sort_into_bands() {
  in_bands_.resize(size_t(raster_.band_count()));
  for (uint32_t i = 0; i < objects_.size(); ++i) {
    const joined_object& joined = objects_[i];
    const bool captured = dl_object_is_captured(*joined.object);
    layers_ += !captured;
    layer_of_.push_back(uint32_t(layers_ - 1));
    if (dl_color_is_none(joined.object->color)) continue;
    const int32_t first = std::max(joined.bounds.y1, 0) / kLines;
    const int32_t last = std::min(joined.bounds.y2, raster_.height - 1) / kLines;
    for (int32_t band = first; band <= last; ++band) in_bands_[size_t(band)].push_back(i);
  }
}

bool PlateRasters::allocate() {
  const size_t size = plates_ * plane_bytes();
  planes_ = pool_array<uint8_t>(mm_pool_temp, size);
  if (layers_ > 1) below_ = pool_array<uint8_t>(mm_pool_temp, size);
  return planes_ && (below_ || layers_ == 1) && painter_.allocate();
}

bool PlateRasters::paint(std::span<const uint32_t> objects, int32_t colorant,
                         const dl_color_cursor& ground, uint8_t* plane) {
  dl_erase erase = {};
  erase.kind = DlKind::erase;
  erase.color = ground.entry;
  nodes_.assign(1, {&erase, nullptr});
  for (uint32_t i : objects) nodes_.push_back({objects_[i].object, nullptr});
  for (size_t i = 1; i < nodes_.size(); ++i) nodes_[i - 1].next = &nodes_[i];
  ColorantPlane alone;
  alone.colorants[0] = colorant;
  return painter_.paint(nodes_.data(), band_, alone, plane) ||
         (painter_.disk_failed() && raise_error(PsError::ioerror));
}

bool PlateRasters::paint_plates(std::span<const uint32_t> objects) {
  dl_color_cursor nothing;
  dl_color_get_black(nothing);
  for (size_t plate = 0; plate < plates_; ++plate) {
    if (!paint(objects, kFirstPlateColorant + int32_t(plate), nothing,
               &planes_[plate * plane_bytes()])) {
      return false;
    }
  }
  return true;
}

// And keeps for later what there is now.
void PlateRasters::show_below() {
  const size_t size = plane_bytes();
  for (size_t i = 0; i < size; ++i) {
    bool touched = false;
    for (size_t plate = 0; plate < plates_; ++plate)
      touched |= planes_[plate * size + i] != kUntouched;
    for (size_t at = i; touched && at < plates_ * size; at += size) {
      if (planes_[at] == kUntouched) planes_[at] = below_[at];
      below_[at] = planes_[at];
    }
  }
}

// Nobody knows what inks would look like the object. It lies where it looks the same whatever the
// ground is.
bool PlateRasters::cover(uint32_t object) {
  const size_t size = plane_bytes();
  const int32_t colorant = page_colorants(*current_gstate).process[0];
  PoolArray<uint8_t> on_ink = pool_array<uint8_t>(mm_pool_temp, 2 * size);
  if (!on_ink) return false;
  uint8_t* on_paper = on_ink.get() + size;
  dl_color_cursor ink, paper;
  dl_color_get_white(ink);
  dl_color_get_black(paper);
  if (!paint({&object, 1}, colorant, ink, on_ink.get()) ||
      !paint({&object, 1}, colorant, paper, on_paper)) {
    return false;
  }
  for (size_t i = 0; i < size; ++i) {
    for (size_t at = i; on_ink[i] == on_paper[i] && at < plates_ * size; at += size)
      below_[at] = kUntouched;
  }
  return true;
}

bool PlateRasters::for_layers(int32_t band, const std::function<bool(size_t layer)>& each) {
  band_ = band;
  const std::vector<uint32_t>& objects = in_bands_[size_t(band)];
  if (below_) std::fill_n(below_.get(), plates_ * plane_bytes(), kUntouched);
  for (auto at = objects.begin(), next = at; at != objects.end(); at = next) {
    const uint32_t layer = layer_of_[*at];
    if (!dl_object_is_captured(*objects_[*at].object)) {
      if (!cover(*at)) return false;
      ++next;
      continue;
    }
    while (next != objects.end() && layer_of_[*next] == layer) ++next;
    if (!paint_plates({&*at, size_t(next - at)})) return false;
    if (below_) show_below();
    if (!each(layer)) return false;
  }
  return true;
}

}  // namespace rip
