// rectfill, rectclip, and rectangles as paths.
#include <algorithm>
#include <cmath>

#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/dl/hooks/dl_hooks.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/fill.h"
#include "core/graphics/gstate.h"
#include "core/graphics/page_frame.h"
#include "core/graphics/painting_stats.h"
#include "core/graphics/paths/charpath.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/graphics/paths/path_shape.h"
#include "core/graphics/rect_operands.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/vm.h"
#include "core/seams/pdf.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/trapping/trapping.h"

namespace rip {

namespace {

// The pixel that holds a corner. Negative whole numbers fall one lower than everywhere else, which
// shows only where a clip or a pattern cell reaches below 0.
int32_t corner_pixel(double v) {
  v += kPixelSlack;
  // Truncation goes towards zero, so a negative sum needs one less: -2.5 becomes -2, then -3. A
  // sum of exactly -3 becomes -4.
  double whole = std::trunc(v);
  if (v < 0) whole -= 1;
  // Clamping to 2^30 either way comes before the cast, which is undefined for a double that
  // int32_t can't hold.
  return static_cast<int32_t>(std::clamp(whole, -1073741824.0, 1073741824.0));
}

// The corners run round the outline, so `p[0]` and `p[2]` are opposite each other whatever the
// signs of width and height.
struct DeviceCorners {
  ps_point p[4];

  DeviceCorners(const user_rectangle& r, const ps_matrix& ctm) {
    p[0] = transform_point({r.x, r.y}, ctm);
    ps_point across = transform_vector({r.width, 0}, ctm);
    ps_point up = transform_vector({0, r.height}, ctm);
    p[1] = {p[0].x + across.x, p[0].y + across.y};
    p[2] = {p[0].x + (across.x + up.x), p[0].y + (across.y + up.y)};
    p[3] = {p[0].x + up.x, p[0].y + up.y};
  }

  // False when a side is longer than the display list's rectangles can be.
  bool pixels(pixel_box& box) const {
    // Two opposite corners describe the box only while the sides run along the device axes;
    // `paint` checks the matrix before it calls this.
    int32_t x1 = corner_pixel(p[0].x), x2 = corner_pixel(p[2].x);
    int32_t y1 = corner_pixel(p[0].y), y2 = corner_pixel(p[2].y);
    box = {std::min(x1, x2), std::min(y1, y2), std::max(x1, x2), std::max(y1, y2)};
    // Clamped corners can lie 2^31 apart, which overflows 32 bits, hence the subtraction in 64.
    return int64_t{box.x2} - box.x1 < 65536 && int64_t{box.y2} - box.y1 < 65536;
  }
};

// Paints rectangles one by one; the device is prepared for the first that needs it.
class RectanglePainter {
 public:
  RectanglePainter(bool single, int color_type, uint32_t options)
      : single_(single), color_type_(color_type), options_(options) {
    // Hooks and PDF output get rectangles as paths, unless the options exclude them. This is
    // settled once for the whole list.
    watched_ = (!(options & kFillNoHooks) && dl_hooks_active()) ||
               (!(options & kFillNoPdf) && pdfout_is_active());
  }

  bool paint(const user_rectangle& rectangle) {
    const gstate_record& gstate = *current_gstate;
    DeviceCorners corners(rectangle, gstate.ctm);
    pixel_box box;
    // `box` is filled in only when the first two tests pass, so nothing may use it before the
    // return below.
    bool straight = gstate.ctm.kind != kGeneral && !charpath_collecting && corners.pixels(box);
    if (!straight || watched_) return paint_path(corners);
    // Only a rectangle that is painted alone can count as covering the page; one out of a list
    // never does.
    bool covers = single_ && !(options_ & kFillNoRectangle) && !page_frame.erasing &&
                  rect_covers_page(box, color_type_);
    if (gstate.device_kind == DeviceKind::null_device) return true;
    if (!prepare(covers)) return false;
    if (dl_nothing_to_paint) return true;
    bool capture = false;
    if (!(options_ & kFillNoVignette) && !vignette_capture_fill(covers, capture)) return false;
    if (vm->user.RecordStats) stats_count_rectfill(box);
    const bool painted = device_ops.fill_rectangle(box);
    // With `capture` set, the vignette code is told whether the fill succeeded, and its answer
    // becomes the result.
    if (!(capture ? vignette_offer_rectangle(corners.p, {color_type_, painted}) : painted))
      return false;
    // A rectangle that covers the page also ends the vignette run and, while trapping is active,
    // marks the bands. Others are finished here.
    return !covers || (end_vignette_run() && (!trapping_is_active() || dl_mark_bands(true)));
  }

 private:
  // The flag is set before the work, so `prepare_shape` runs at most once per painter. As
  // `options_` also goes to `fill_path_to_dl`, a later rectangle that is painted as a path carries
  // the flag too.
  bool prepare(bool covers_page) {
    bool prepared = options_ & kFillPrepared;
    options_ |= kFillPrepared;
    return prepared || prepare_shape(covers_page, color_type_);
  }

  bool paint_path(const DeviceCorners& corners) {
    OwnedPath path;
    if (!path_append_polygon(path, corners.p, 4)) return false;
    return fill_path_to_dl({path, kFillNonzero, false, color_type_, options_});
  }

  bool single_;
  int color_type_;
  uint32_t options_;
  bool watched_;
};

}  // namespace

bool rect_fill_core(std::span<const user_rectangle> rectangles, int color_type, uint32_t options) {
  if (!recombine_place_plate()) return false;
  RectanglePainter painter(rectangles.size() == 1, color_type, options);
  // Goes from the last rectangle to the first: three are painted as 2, 1, 0. Testing before
  // decrementing keeps the unsigned index from wrapping when the list is empty.
  for (size_t i = rectangles.size(); i-- > 0;) {
    if (!painter.paint(rectangles[i])) return false;
  }
  return true;
}

bool rectangles_to_path(std::span<const user_rectangle> rectangles, path_record& path) {
  for (user_rectangle r : rectangles) {
    // A negative side is turned round on the copy: x 10 with width -4 becomes x 6 with width 4.
    // All outlines then run the same way, and overlapping rectangles add up under the nonzero rule
    // instead of cancelling out.
    if (r.height < 0) r.y += r.height, r.height = -r.height;
    if (r.width < 0) r.x += r.width, r.width = -r.width;
    if (!path_append_polygon(path, DeviceCorners(r, current_gstate->ctm).p, 4)) return false;
  }
  return true;
}

bool clip_to_rectangles(std::span<const user_rectangle> rectangles) {
  OwnedPath path;
  // The path is built apart from the current one, which is cleared only once this has succeeded.
  if (!rectangles_to_path(rectangles, path)) return false;
  gstate_newpath();
  return clip_core(kClipNonzero, path, false);
}

namespace op {

bool rectfill() {
  RectOperands operands;
  // The span points into `operands`, which therefore has to outlive the painting. Operands are
  // popped only after success.
  if (!operands.read(false) || !rect_fill_core(operands.rectangles(), 0, 0)) return false;
  operands.pop();
  return true;
}

bool rectclip() {
  RectOperands operands;
  if (!operands.read(false)) return false;
  std::span<const user_rectangle> rectangles = operands.rectangles();
  // An empty list leaves both the clip and the current path alone, but its operand is still
  // popped.
  if (!rectangles.empty() && !clip_to_rectangles(rectangles)) return false;
  operands.pop();
  return true;
}

}  // namespace op

}  // namespace rip
