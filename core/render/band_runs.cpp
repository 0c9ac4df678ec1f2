// What objects come to in run lines. Their geometry is that of rasters; only the paint differs.
#include <algorithm>

#include "core/render/band_painter.h"
#include "core/render/run_lines.h"

namespace rip {

// Paints one band of a page of run lines. The first object of the list must be the erase, which
// lays the ground, and the rest go over it into runs_. resolve_runs turns a colour into a level
// for each channel, where run_top_level is paper and anything below it is ink. background_ and
// erased_ are set by the erase and used again for knockouts. The result is false when either the
// painting or the runs stopped.
bool BandPainter::paint_runs(const dl_node* objects, int32_t first, int32_t count,
                             const ColorantPlane& plane) {
  static constexpr bitmap_form kNoRaster = {};
  const pixel_box window = {0, first, raster_.width - 1, first + count - 1};
  // ClipMask::prepare takes an equal shapes pointer for a mask already drawn, whatever the band,
  // so this comparison must come before band_ is overwritten.
  if (band_ != window) mask_.forget();
  window_ = band_ = window;
  context_.target = &kNoRaster;
  context_.mask = &mask_;
  context_.runs = &runs_;
  plane_ = plane;
  runs_.use_plane(plane.first_channel, plane.run_screen);
  erase_runs(*objects->object);
  was_stopped_ = !paint_objects(objects->next);
  context_.runs = nullptr;
  return !was_stopped_ && !runs_.stopped();
}

// A line begins as paper. After a partial paint the background lies in the earlier runs.
void BandPainter::erase_runs(const dl_object& object) {
  dl_object ground = object;
  ground.color = background_ = static_cast<const dl_erase&>(object).background();
  blank_ = false;
  erased_ = {};
  // The ground is resolved even when nothing is erased, since knockouts still look at
  // erased_.screen.
  if (!resolve(ground, erased_) || dl_color_is_none(object.color)) return;
  auto is_ink = [this](uint16_t level) { return level < raster_.run_top_level; };
  if (std::ranges::none_of(erased_.levels, is_ink)) return;
  install(erased_, false, false);
  block_dispatch(context_, band_.y1, band_.y2, band_.x1, band_.x2);
}

// `fill.combined` marks the channels that are not simply replaced.
bool BandPainter::resolve_runs(dl_color_cursor& color, const dl_object& object,
                               Paint& paint) const {
  paint.screen = &screen_of(object);
  std::ranges::fill(paint.levels, kUnpaintedLevel);
  bool seen = false;
  for (int i = 0; i < raster_.channels; ++i) {
    const int32_t colorant = plane_.colorants[i];
    if (colorant == kNoColorant) continue;
    uint16_t level = color.kind() == ColorKind::white ? 0 : raster_.run_top_level;
    if (color.kind() == ColorKind::colorants) {
      if (dl_color_colorant_value(color, colorant, level)) {
        paint.fill.combined |= uint8_t(dl_color_lookup_colorant(color, colorant) << i);
      } else if (object.flags & kDlKnockout) {
        level = level_or_paper(background_, colorant, raster_.run_top_level);
        if (raster_.channels == 1 && erased_.screen) paint.screen = erased_.screen;
      } else {
        // The channel keeps kUnpaintedLevel and is marked by its bit, 4 for i = 2. If every
        // channel is passed over, `seen` stays false.
        paint.fill.combined |= uint8_t(1 << i);
        continue;
      }
    }
    seen = true;
    paint.levels[i] = level;
  }
  return seen;
}

}  // namespace rip
