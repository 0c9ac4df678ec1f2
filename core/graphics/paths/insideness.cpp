// Whether a point, or some of an area, lies in what fill or stroke would paint.
#include "core/graphics/paths/edge_builder.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/graphics/paths/path_shape.h"
#include "core/graphics/paths/region.h"
#include "core/graphics/strokes/stroke.h"
#include "core/graphics/user_paths/user_path.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {

// Answers whether a point or a user path touches what a fill or a stroke would paint. The
// operators first get a path: the current one under a TemporaryClose, one built from a user path,
// or the outline of a stroke. test_aperture then looks at the operand where the aperture begins
// and picks the test: a point becomes a clip box of one pixel for the edge scan, while a user path
// is flattened and intersected with the flattened path. The operands give way to the boolean only
// after the test has succeeded, so a failed one leaves them in place.
bool in_point_test(ps_point point, const path_record& path, FillRule rule, bool& inside) {
  inside = false;
  if (!path.first_subpath) return true;
  int32_t x = device_pixel(point.x), y = device_pixel(point.y);
  pixel_box pixel{x, y, x, y};
  set_flatness_tolerance(current_gstate->line.flatness);
  edge_list* edges = nullptr;
  if (!path_to_edge_list(path.first_subpath, pixel, edges)) return false;
  // No list means that nothing of the path falls into this pixel, which is no error and leaves
  // `inside` false.
  if (!edges) return true;
  auto hit = [](void* found, int32_t, int32_t, int32_t) {
    return *static_cast<bool*>(found) = true;
  };
  bool ok = scan_edge_list(*edges, rule, pixel, hit, &inside);
  dl_fill_shape_free(edges);
  return ok;
}

namespace {

// Whether the two have an area in common.
bool in_aperture_test(const ps_object& user_path, const path_record& path, FillRule rule,
                      bool& inside) {
  OwnedPath aperture, flat_aperture, flat, common;
  inside = false;
  if (!userpath_append_to_path(user_path, aperture) ||
      !path_close_subpath(seg_implicit_close, aperture)) {
    return false;
  }
  if (!aperture.first_subpath || !path.first_subpath) return true;
  set_flatness_tolerance(current_gstate->line.flatness);
  if (!flatten_path(aperture, flat_aperture) || !flatten_path(path, flat)) return false;
  // The aperture is filled nonzero whatever the operator; `rule` goes with the path alone.
  const region_area areas[] = {{flat_aperture.first_subpath, kFillNonzero},
                               {flat.first_subpath, rule}};
  // An area in common can't reach above or below the aperture, so its extent bounds the search.
  const ps_box box = path_extent(flat_aperture, kBboxAll);
  if (!intersect_areas(areas, box.y1, box.y2, false, common)) return false;
  inside = common.first_subpath;
  return true;
}

// The aperture lies below `depth` other operands: a point of user space, or a user path.
bool test_aperture(const path_record& path, FillRule rule, int depth = 0) {
  bool inside;
  const bool is_path = operand_count() > depth && operand(depth).is_array();
  if (is_path) {
    if (!in_aperture_test(operand(depth), path, rule, inside)) return false;
  } else if (double xy[2]; !get_number_operands(xy, depth) ||
                           !in_point_test(transform_point({xy[0], xy[1]}, current_gstate->ctm),
                                          path, rule, inside)) {
    return false;
  }
  // One slot is kept for the result. With `x y userpath` the depth is 1, so two of the three
  // operands go and the slot of x takes the boolean.
  pop_operands(is_path ? depth : depth + 1);
  operand(0) = ps_boolean(inside);
  return true;
}

bool in_user_path(FillRule rule) {
  // operand(0) is read before test_aperture counts anything, and an aperture needs at least one
  // operand below it.
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  OwnedPath path;
  return userpath_append_to_path(operand(0), path) &&
         path_close_subpath(seg_implicit_close, path) && test_aperture(path, rule, 1);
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

bool inufill() {
  return in_user_path(kFillNonzero);
}
bool inueofill() {
  return in_user_path(kFillEvenOdd);
}
bool inustroke() {
  OwnedPath outline;
  int depth;
  return userpath_stroke_outline(outline, depth) && test_aperture(outline, kFillNonzero, depth + 1);
}

}  // namespace op

}  // namespace rip
