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

// Sorts a page's objects into bands of lines, then paints a band one plate at a time, each plate
// into a plane of its own. Objects in other colours split the plates' objects into layers. A
// second set of planes carries what lies below from layer to layer, so that a plate without paint
// in a pixel can show it. Allocation has to succeed before a band is painted, and painting,
// covering and showing all work on the band set last.
static_assert(kFullPlateByte + 1 == PlateRasters::kUntouched);

// From the page's corner to the last pixel of any object.
BandRaster raster_around(std::span<const joined_object> objects) {
  // Bounds include their last pixel, so an object that ends at x2 = 99 needs a width of 100.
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

// The objects are held as a span and not copied, so they must outlive the rasters.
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
    // An object that isn't captured takes the number of the layer above it: captured, picture,
    // captured gives 0, 1, 1.
    layers_ += !captured;
    layer_of_.push_back(uint32_t(layers_ - 1));
    // Skipped only after its layer is noted, because layer_of_ is indexed by object number.
    if (dl_color_is_none(joined.object->color)) continue;
    const int32_t first = std::max(joined.bounds.y1, 0) / kLines;
    const int32_t last = std::min(joined.bounds.y2, raster_.height - 1) / kLines;
    for (int32_t band = first; band <= last; ++band) in_bands_[size_t(band)].push_back(i);
  }
}

bool PlateRasters::allocate() {
  // At least two planes even for a single plate, since cover() paints its two trials there.
  const size_t size = std::max<size_t>(plates_, 2) * plane_bytes();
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
  // Linked only once the vector has stopped growing, as growth would move the nodes.
  for (size_t i = 1; i < nodes_.size(); ++i) nodes_[i - 1].next = &nodes_[i];
  ColorantPlane alone;
  alone.colorants[0] = colorant;
  return painter_.paint(nodes_.data(), band_, alone, plane) ||
         (painter_.disk_failed() && raise_error(PsError::ioerror));
}

bool PlateRasters::paint_plates(std::span<const uint32_t> objects) {
  // This ground has to read back as kUntouched, because show_below() takes any other value for
  // paint.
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

// Around the objects, within the band.
pixel_box PlateRasters::area_of(std::span<const uint32_t> objects) const {
  // In band 1 of a raster with 200 lines, y is kept within 128 to 199. Without objects in reach
  // the box is empty and for_pixels() does nothing.
  pixel_box area = kNoPixels;
  for (uint32_t i : objects) area = unite(area, objects_[i].bounds);
  const int32_t top = band_ * kLines;
  return {std::max(area.x1, 0), std::max(area.y1, top), std::min(area.x2, raster_.width - 1),
          std::min(area.y2, std::min(top + kLines, raster_.height) - 1)};
}

template <typename Each>
void PlateRasters::for_pixels(const pixel_box& area, Each&& each) {
  for (int32_t y = area.y1; y <= area.y2; ++y) {
    const size_t row = size_t(y % kLines) * size_t(raster_.bytes_per_row);
    for (int32_t x = area.x1; x <= area.x2; ++x) each(row + size_t(x));
  }
}

// And keeps for later what there is now.
void PlateRasters::show_below(const pixel_box& area) {
  const size_t size = plane_bytes(), all = plates_ * size;
  for_pixels(area, [&](size_t pixel) {
    bool touched = false;
    for (size_t at = pixel; at < all; at += size) touched |= planes_[at] != kUntouched;
    // With 200 and kUntouched painted over 90 and 40, both sets become 200 and 40. Pixels that no
    // plate touches keep what is below for a later layer.
    for (size_t at = pixel; touched && at < all; at += size) {
      if (planes_[at] == kUntouched) planes_[at] = below_[at];
      below_[at] = planes_[at];
    }
  });
}

// Nobody knows what inks would look like the objects. They lie where they look the same whatever
// the ground is.
bool PlateRasters::cover(std::span<const uint32_t> objects) {
  const size_t size = plane_bytes();
  const int32_t colorant = page_colorants(*current_gstate).process[0];
  uint8_t *on_ink = planes_.get(), *on_paper = on_ink + size;
  dl_color_cursor ink, paper;
  dl_color_get_white(ink);
  dl_color_get_black(paper);
  // Where both grounds give the same value, the objects hide what is below. The planes are free
  // for this, as the next layer paints them anew.
  if (!paint(objects, colorant, ink, on_ink) || !paint(objects, colorant, paper, on_paper))
    return false;
  for_pixels(area_of(objects), [&](size_t pixel) {
    if (on_ink[pixel] != on_paper[pixel]) return;
    for (size_t at = pixel; at < plates_ * size; at += size) below_[at] = kUntouched;
  });
  return true;
}

bool PlateRasters::for_layers(
    int32_t band, const std::function<bool(size_t layer, const pixel_box& area)>& each) {
  band_ = band;
  const std::vector<uint32_t>& objects = in_bands_[size_t(band)];
  if (below_) std::fill_n(below_.get(), plates_ * plane_bytes(), 0);  // paper
  for (auto at = objects.begin(), next = at; at != objects.end(); at = next) {
    const bool captured = dl_object_is_captured(*objects_[*at].object);
    const auto goes_on = [&](uint32_t i) {
      // The number alone suffices here, since any object that isn't captured starts a new one.
      // Layers stay apart even if what divides them lies outside this band.
      return captured ? layer_of_[i] == layer_of_[*at]
                      : !dl_object_is_captured(*objects_[i].object);
    };
    while (next != objects.end() && goes_on(*next)) ++next;
    const std::span<const uint32_t> together(&*at, size_t(next - at));
    if (!captured) {
      // Without later objects in the band nobody reads what is below, so the two trial paintings
      // are spared.
      if (next != objects.end() && !cover(together)) return false;
      continue;
    }
    const pixel_box area = area_of(together);
    if (!paint_plates(together)) return false;
    // Has to come before the call, which should see the plates already filled from below.
    if (below_) show_below(area);
    if (!each(layer_of_[*at], area)) return false;
  }
  return true;
}

}  // namespace rip
