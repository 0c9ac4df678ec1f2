// Putting user paths back, and painting them.
#include "plugins/trapper/graphics/upath.h"

#include "plugins/trapper/graphics/path_cut.h"
#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/graphics/scan.h"

namespace rip::plugin::trapper {
namespace {

// Brings frozen paths into the present device space and paints them without changing the current
// path. A device that takes the kind of painting gets the path itself; for others, the path
// becomes a shape of pixels, which a user path may keep. That shape is used again only while the
// painting and every setting compared here are the same; clip and device must be the same objects,
// not merely equal ones. Painting through a shape also records its kind, which GPS_upath_render
// repeats.
bool give_same_pixels(const GPS_gstate& a, const GPS_gstate& b) {
  return a.ctm == b.ctm && a.clip.get() == b.clip.get() && a.device.get() == b.device.get() &&
         a.flatness == b.flatness && a.line_width == b.line_width && a.line_cap == b.line_cap &&
         a.line_join == b.line_join && a.miter_limit == b.miter_limit;
}

int paint_upath(GPS_upath& upath, Painting painting) {
  // Comes before the check of the matrix, so an empty path succeeds even under a singular one.
  if (upath.empty()) return 0;
  if (!GPS_ctm_is_regular()) return -1;
  if (GPS_device_takes(painting)) {
    // Sets the path to itself only to have it put back on leaving, after a failure as well.
    const Setting<PathRef> own_path(gstate().path, gstate().path);
    return GPS_upath_set_current(upath) < 0 ? -1 : GPS_paint(painting);
  }
  const ShapeRef shape = GPS_prim_shape(upath, painting);
  if (!shape) return -1;
  GPS_render_shape(*shape);
  return 0;
}

}  // namespace

GPS_upath GPS_upath_from_current(bool keep_shape) {
  return {gstate().path, gstate().ctm, keep_shape};
}

PathRef GPS_upath_to_ctm(const GPS_upath& upath) {
  if (!upath.path) return GPS_new_path();
  PathRef path = upath.path;
  // The shared path can be used as it is, which also spares it the rounding of a transformation
  // there and back.
  if (upath.matrix == gstate().ctm) return path;
  const std::optional<GPS_matrix> to_user = GPS_matrix_invert(upath.matrix);
  if (!to_user) {
    GPS_set_error(GPSundefinedresult);
    return nullptr;
  }
  // The path is shared with the user path, so it needs a copy of its own before it is changed. It
  // goes from the old device space to user space and on to the new one: made under a scale of 2
  // and used under 6, a coordinate of 10 becomes 5 and then 30.
  path.make_private().transform(*to_user * gstate().ctm);
  return path;
}

int GPS_upath_append(const GPS_upath& upath) {
  // Without a current path there is nothing to append to, so the user path takes its place.
  if (GPSpathisempty()) return GPS_upath_set_current(upath);
  const PathRef path = GPS_upath_to_ctm(upath);
  if (!path) return -1;
  GPS_own_path().append(*path);
  return 0;
}

int GPS_upath_set_current(const GPS_upath& upath) {
  const PathRef path = GPS_upath_to_ctm(upath);
  if (!path) return -1;
  gstate().path = path;
  return 0;
}

ShapeRef GPS_prim_shape(GPS_upath& upath, Painting painting) {
  if (upath.shape && upath.painting == painting &&
      give_same_pixels(upath.painted_under, gstate())) {
    return upath.shape;
  }
  const PathRef path = GPS_upath_to_ctm(upath);
  if (!path) return nullptr;
  ShapeRef shape = GPS_path_shape(path, painting);
  upath.painting = painting;
  // A shape kept from another kind of painting or another state is dropped here, even when the new
  // one is not kept.
  upath.shape = upath.keep_shape ? shape : nullptr;
  if (upath.keep_shape) upath.painted_under = gstate();
  return shape;
}

int GPS_upath_render(GPS_upath& upath) {
  const ShapeRef shape = GPS_prim_shape(upath, upath.painting);
  if (!shape) return -1;
  GPS_render_shape(*shape);
  return 0;
}

int GPS_upath_fill(GPS_upath& upath) {
  return paint_upath(upath, Painting::fill);
}
int GPS_upath_eofill(GPS_upath& upath) {
  return paint_upath(upath, Painting::eofill);
}
int GPS_upath_stroke(GPS_upath& upath) {
  return paint_upath(upath, Painting::stroke);
}

// Fills both paths within the area they have in common and compares the pixels, so paths whose
// boxes lie apart cost no filling.
bool GPS_prims_overlap(const PathRef& a, FillRule rule_a, const PathRef& b, FillRule rule_b) {
  const GPS_box common = GPS_bbox_intersection(a->box().grown(1), b->box().grown(1));
  if (common.empty()) return false;
  const auto pixels = [&](const PathRef& path, FillRule rule) {
    GPS_shape shape;
    // The bounds are given outright, so neither the device nor its clip limits what is compared.
    GPS_span_target target(shape, GPS_bounds::of(common));
    // The path is cut one unit further out than the target's bounds, to keep the edges that
    // cutting adds away from the pixels compared.
    GPS_fill_path_shape(target, GPS_cut_path(path, common.grown(2)).path, rule, gstate().flatness);
    return shape;
  };
  return GPS_shapes_overlap(pixels(a, rule_a), pixels(b, rule_b));
}

}  // namespace rip::plugin::trapper
