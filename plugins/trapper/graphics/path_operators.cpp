// Building, asking about and replacing the current path.
#include "plugins/trapper/graphics/path_operators.h"

#include "plugins/trapper/graphics/graph/boolean.h"
#include "plugins/trapper/graphics/path_bound.h"
#include "plugins/trapper/graphics/stroke.h"

namespace rip::plugin::trapper {

void GPSnewpath() {
  // Puts a new path in place instead of emptying the old one, which others may share. Inside a
  // charpath the path is left to grow.
  if (gps().charpath_depth == 0 && !GPSpathisempty()) gstate().path = GPS_new_path();
}

void GPSmoveto(GPS_point p) {
  GPS_own_path().moveto(GPStransform(p));
}

int GPSrmoveto(GPS_point by) {
  if (GPSpathisempty()) return GPS_set_error(GPSnocurrentpoint);
  GPS_path& path = GPS_own_path();
  // The current point is already in device space, so only the offset is transformed, without the
  // matrix's translation.
  path.moveto(path.current_point() + GPSdtransform(by));
  return 0;
}

int GPSlineto(GPS_point p) {
  if (GPSpathisempty()) return GPS_set_error(GPSnocurrentpoint);
  GPS_own_path().lineto(GPStransform(p));
  return 0;
}

int GPSrlineto(GPS_point by) {
  if (GPSpathisempty()) return GPS_set_error(GPSnocurrentpoint);
  GPS_path& path = GPS_own_path();
  path.lineto(path.current_point() + GPSdtransform(by));
  return 0;
}

int GPScurveto(GPS_point control1, GPS_point control2, GPS_point end) {
  if (GPSpathisempty()) return GPS_set_error(GPSnocurrentpoint);
  GPS_own_path().curveto(GPStransform(control1), GPStransform(control2), GPStransform(end));
  return 0;
}

void GPSclosepath() {
  GPS_own_path().closepath();
}

void GPS_add_rectangle(GPS_point corner, GPS_point size) {
  std::array corners = GPS_box{corner.x, corner.y, corner.x + size.x, corner.y + size.y}.corners();
  // Each corner is transformed by itself, so a rotated or skewed matrix gives a slanted figure,
  // not its bounding box.
  for (GPS_point& p : corners) p = GPStransform(p);
  GPS_own_path().add_polygon(corners);
}

std::optional<GPS_point> GPScurrentpoint() {
  if (!GPSpathisempty()) return GPSitransform(gstate().path->current_point());
  GPS_set_error(GPSnocurrentpoint);
  return {};
}

std::optional<GPS_box> GPSpathbbox() {
  if (!GPScurrentpoint()) return {};
  // The box is taken in device space and then mapped back, so it can be larger than the path
  // needs: a unit square under a rotation by 45 degrees gives a box of side 2.
  return GPS_transform_box(*GPS_matrix_invert(gstate().ctm), gstate().path->box());
}

bool GPSpathispoint() {
  const GPS_box& box = gstate().path->box();
  return box.x0 == box.x1 && box.y0 == box.y1;
}

bool GPSpathisrect() {
  const PathRef path = GPS_user_space_path();
  return path && GPS_path_is_rect(*path);
}

PathRef GPS_user_space_path() {
  if (!GPS_ctm_is_regular()) return nullptr;
  PathRef path = gstate().path;
  // The private copy keeps the current path in device space. Under the identity matrix the result
  // is the current path itself, so callers must not change it.
  if (gstate().ctm != GPS_matrix()) path.make_private().transform(*GPS_matrix_invert(gstate().ctm));
  return path;
}

void GPSflattenpath() {
  gstate().path = GPS_flatten_path(gstate().path, gstate().flatness);
}

int GPSstrokepath() {
  GPS_gstate& state = gstate();
  if (GPSpathisempty()) return 0;
  // Flattening comes first, as GPS_dashpath gives null for a path with curves. For a line width of
  // 0 this flat path is the result.
  PathRef path = GPS_dashpath(GPS_flatten_path(state.path, state.flatness));
  if (state.line_width > 0) {
    if (!GPS_ctm_is_regular()) return -1;
    path = GPS_self_union_path(GPS_strokeoutline_experimental(*path, state), FillRule::nonzero);
    if (!path) return -1;
  }
  // Assigned only at the end, so a failure above leaves the current path as it was.
  state.path = path;
  return 0;
}

}  // namespace rip::plugin::trapper
