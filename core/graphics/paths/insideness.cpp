// Whether a point lies in what fill or stroke would paint.
#include "core/dl/edge_builder.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/graphics/paths/path_shape.h"
#include "core/graphics/strokes/stroke.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {

bool in_point_test(ps_point point, const path_record& path, FillRule rule, bool& inside) {
  inside = false;
  if (!path.first_subpath) return true;
  int32_t x = device_pixel(point.x), y = device_pixel(point.y);
  pixel_box pixel{x, y, x, y};
  set_flatness_tolerance(current_gstate->line.flatness);
  edge_list* edges = nullptr;
  if (!path_to_edge_list(path.first_subpath, pixel, edges)) return false;
  if (!edges) return true;
  auto hit = [](void* found, int32_t, int32_t, int32_t) {
    return *static_cast<bool*>(found) = true;
  };
  bool ok = scan_edge_list(*edges, rule, pixel, hit, &inside);
  dl_fill_shape_free(edges);
  return ok;
}

namespace {

// The aperture is a point of user space. Apertures given as user paths wait for user paths.
bool test_aperture(const path_record& path, FillRule rule) {
  if (operand_count() > 0 && operand(0).is_array()) return raise_error(PsError::undefined);
  XyOperands xy;
  bool inside;
  if (!get_xy_operands(xy) ||
      !in_point_test(transform_point({xy.x, xy.y}, current_gstate->ctm), path, rule, inside)) {
    return false;
  }
  pop_operands(1);
  operand(0) = ps_boolean(inside);
  return true;
}

bool in_current_path(FillRule rule) {
  TemporaryClose close(current_gstate->path);
  return close.ok() && test_aperture(current_gstate->path, rule);
}

}  // namespace

namespace op {

bool infill() {
  return in_current_path(kFillNonzero);
}
bool ineofill() {
  return in_current_path(kFillEvenOdd);
}
bool instroke() {
  OwnedPath outline;
  return stroke_core(stroke_params_init(current_gstate->path, &outline, true), -1,
                     kStrokeNoVignette) &&
         test_aperture(outline, kFillNonzero);
}

}  // namespace op

}  // namespace rip
