// A fill is scanned straight into a coded form. A stroke is many shapes, and thin ones have rules
// of their own that its outline would lose: so it is painted as ever, on a device that is a bitmap.
#include "core/graphics/user_paths/user_path_form.h"

#include <utility>

#include "core/dl/clip_states.h"
#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/geometry/bit_rows.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/graphics/paths/path_shape.h"
#include "core/render/run_form.h"
#include "core/separation/trapping/trapping.h"

namespace rip {

namespace {

// Paints a path into a bitmap form that is placed by its top left pixel. A size check comes first;
// then a fill goes through an edge list to a coded form. A stroke runs the ordinary stroking code
// twice: once for the outline that sizes the bitmap, once with the device operations turned to
// that bitmap. That turning is global state and lasts as long as a StencilDevice lives.
constexpr uint32_t kQuietStroke =
    kStrokeNoVignette | kStrokePrepared | kStrokeNoHooks | kStrokeNoPdf;

// The device for as long as it lives.
class StencilDevice {
 public:
  // Members initialise in the order of their declaration, and outer_ has to stay first: it sets
  // current_, which whole() reads for both boxes. The operations are copied before the body
  // replaces three of them.
  explicit StencilDevice(bitmap_form& bitmap)
      : outer_(std::exchange(current_, &bitmap)),
        operations_(device_ops),
        state_box_(std::exchange(current_gstate->clip.box, whole())),
        list_box_(std::exchange(dl_clip_box, whole())) {
    device_ops.fill_edges = fill_edges;
    device_ops.fill_polygon = dl_fill_polygon;
    device_ops.fill_rectangle = fill_rectangle;
  }
  ~StencilDevice() {
    dl_clip_box = list_box_;
    current_gstate->clip.box = state_box_;
    device_ops = operations_;
    current_ = outer_;
  }
  StencilDevice(const StencilDevice&) = delete;
  StencilDevice& operator=(const StencilDevice&) = delete;

 private:
  // Boxes include both ends: a bitmap 100 pixels wide spans 0 to 99.
  static pixel_box whole() { return {0, 0, current_->width - 1, current_->height - 1}; }
  static bool set_span(void*, int32_t y, int32_t x1, int32_t x2) {
    change_bits<SetBits>(reinterpret_cast<uint32_t*>(current_->row(y)), x1, x2);
    return true;
  }
  // Takes over the edge list and frees it even when the scan fails. No edges means nothing to
  // paint, which is success.
  static bool fill_edges(FillFlags rule, edge_list* edges) {
    bool done = !edges || scan_edge_list(*edges, rule, whole(), set_span, nullptr);
    dl_fill_shape_free(edges);
    return done;
  }
  static bool fill_rectangle(const pixel_box& box) {
    pixel_box part;
    // set_span does no clipping of its own, so the box is cut to the bitmap first.
    if (!intersect(box, whole(), part)) return true;
    for (int32_t y = part.y1; y <= part.y2; ++y) set_span(nullptr, y, part.x1, part.x2);
    return true;
  }

  static inline bitmap_form* current_ = nullptr;
  bitmap_form* outer_;
  device_operations operations_;
  pixel_box state_box_, list_box_;
};

// The pixels around a path, if their bitmap is within the limit.
bool fits(const path_record& path, int margin, int64_t limit, pixel_box& box) {
  const ps_box extent = path_extent(path, kBboxAll);
  // The corners have to be in reach before they are turned into whole pixels.
  if (!within_reach({extent.x1, extent.y1}) || !within_reach({extent.x2, extent.y2})) return false;
  box = {device_pixel(extent.x1) - margin, device_pixel(extent.y1) - margin,
         device_pixel(extent.x2) + margin, device_pixel(extent.y2) + margin};
  // Multiplied in 64 bits, so that a huge box is refused and doesn't overflow into a small number.
  return int64_t{row_bytes(box.x2 - box.x1 + 1, 1)} * (box.y2 - box.y1 + 1) <= limit;
}

bool form_of_fill(const path_record& path, FillRule rule, const pixel_box& box, placed_form& made) {
  set_flatness_tolerance(current_gstate->line.flatness);
  edge_list* edges = nullptr;
  if (!path_to_edge_list(path.first_subpath, box, edges)) return false;
  if (!edges) return true;
  // Running short of memory for the form is no error here: it stays null, the result is true, and
  // the path can still be painted directly.
  LowMemoryMode optional(kNoVMerror);
  // A reference into the edge list, which is therefore freed last.
  const pixel_box& extents = edges->extents;
  made = {form_from_edges(mm_pool_temp, *edges, rule, extents), extents.x1, extents.y1};
  if (made.form && trapping_is_active())
    form_keep_outline(*made.form, *edges, rule, made.x, made.y);
  dl_fill_shape_free(edges);
  return true;
}

bool form_of_stroke(const path_record& given, stroke_params params, int64_t limit,
                    placed_form& made) {
  constexpr int kMargin = 2;  // for adjusted and thin lines
  OwnedPath path, outline;
  pixel_box box;
  if (!path_copy(path, given)) return false;
  params.path = &path;
  params.out_path = &outline;
  if (!stroke_core(params, -1, kQuietStroke)) return false;
  // Measured again, since a stroke reaches further than the path that was checked before.
  if (!outline.first_subpath || !fits(outline, kMargin, limit, box)) return true;

  bitmap_form* bitmap = form_alloc(mm_pool_temp, box.x2 - box.x1 + 1, box.y2 - box.y1 + 1);
  if (!bitmap) return false;
  // Moves the corner of the box to the bitmap's origin. With box.x1 at 37 the path goes 37 to the
  // left, and the form is then placed at x 37.
  path_translate(path, -box.x1, -box.y1);
  params.out_path = nullptr;
  StencilDevice device(*bitmap);
  bool done = stroke_core(params, 0, kQuietStroke);
  bitmap_form* coded = done ? form_compress(mm_pool_temp, *bitmap) : nullptr;
  if (done) made = {coded ? coded : bitmap, box.x1, box.y1};
  // The caller has cleared `made`, so this frees the bitmap after a failed stroke as well as when
  // a coded form replaces it.
  if (made.form != bitmap) form_free(mm_pool_temp, bitmap);
  return done;
}

}  // namespace

bool upath_cache_make_form(const path_record& path, const path_painting& how, int64_t limit,
                           placed_form& made) {
  made = {};
  pixel_box box;
  // Also spares a stroke its first pass when the bare path is too large already.
  if (!fits(path, 0, limit, box)) return true;
  return how.stroke ? form_of_stroke(path, *how.stroke, limit, made)
                    : form_of_fill(path, how.rule, box, made);
}

}  // namespace rip
