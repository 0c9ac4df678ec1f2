// Looking at a shading's colours before it is painted.
#include "core/dl/shading/gray_shadings.h"

#include <algorithm>
#include <cmath>

#include "core/dl/shading/shading_builders.h"
#include "core/dl/shading/shading_mesh_data.h"
#include "core/graphics/gstate.h"

namespace rip {

namespace {

// At the ends of each piece, and at places all over the domain.
bool look_at_functions(const shading_keys& keys, const shading_params& given, SpaceKind space,
                       bool& grays) {
  constexpr int64_t kPlaces = 256;
  shading_params params;
  // Only the settings are taken over. Domain and functions are read into this local copy, so the
  // caller's parameters stay untouched.
  static_cast<shading_settings&>(params) = given;
  if (!shading_read_domain_and_functions(keys, params)) return false;
  // False stands for an error only. A colour that is not gray clears `grays`, and nothing here
  // sets it again.
  const auto look = [&](double x, double y, Side side) {
    const double inputs[] = {x, y};
    float color[kMostComponents];
    if (!shading_eval_functions(params, inputs, side, color) || !shading_poll()) return false;
    grays = grays && is_gray_on_plate(space, color);
    return true;
  };
  const auto [x, y] = params.domain;
  // The places lie in the unit square and are stretched over the domain: 0.25 in a domain from 0
  // to 2 is looked at as 0.5.
  for (const ps_point place : shading_test_points(kPlaces)) {
    if (!look(std::lerp(x.low, x.high, place.x), std::lerp(y.low, y.high, place.y), Side::upper))
      return false;
  }
  return std::ranges::all_of(params.kinks,
                             [&](double at) { return look(at, y.low, Side::upper); }) &&
         std::ranges::all_of(params.jumps[0], [&](double at) {
           // At a jump the two sides have different colours, so both are looked at; at a kink they
           // meet and one is enough.
           return look(at, y.low, Side::lower) && look(at, y.low, Side::upper);
         });
}

bool look_at_vertices(const shading_keys& keys, const shading_params& params, SpaceKind space,
                      bool& grays) {
  const bool is_patch = keys.type >= 6;
  const int points = keys.type == 6 ? 12 : 16;
  shading_data_source data(params);
  bool more = false;
  if (!data.open(keys) || !data.shading_data_more(more)) return false;
  // Stops at the first colour that is not gray and leaves the remaining data unread; look_at_mesh
  // puts the position back.
  while (more && grays) {
    int32_t flag = 0;
    if (keys.type != 5 && !data.shading_read_flag(flag)) return false;
    const bool shares_edge = flag > 0;
    // Meshes of triangles have one point for each vertex, so the loop starts at the last index. A
    // patch of type 6 reads 12 points, or 8 when it shares an edge with the one before.
    for (int i = is_patch ? 4 * shares_edge : points - 1; i < points; ++i) {
      ps_point point;
      if (!data.shading_read_point(point)) return false;
    }
    // Likewise one colour for a vertex, four for a patch of its own and two for one that shares an
    // edge.
    for (int i = is_patch ? 2 * shares_edge : 3; i < 4; ++i) {
      float color[kMostComponents];
      if (!data.shading_read_color(color)) return false;
      grays = grays && is_gray_on_plate(space, color);
    }
    if (!data.shading_data_more(more)) return false;
  }
  return true;
}

// The painter reads the same data afterwards, so it must be rereadable and go back to where it
// started. A source without a position counts as not gray, which is no error.
bool look_at_mesh(shading_keys& keys, const shading_params& params, SpaceKind space, bool& grays) {
  if (!shading_make_rereadable(keys.data_source)) return false;
  const std::optional<int64_t> start = shading_data_position(keys.data_source);
  if (!start) return grays = false, true;
  return look_at_vertices(keys, params, space, grays) &&
         shading_set_data_position(keys.data_source, *start);
}

// That of a pattern, which is painted in the same space.
bool look_at_background(const shading_keys& keys, const shading_params& params, SpaceKind space,
                        bool& grays) {
  if (!params.pattern || !is_given(keys.background)) return true;
  double numbers[kMostComponents];
  float color[kMostComponents];
  const auto count = size_t(current_gstate->colour.heads[kShadingColor]->ncomps);
  if (!shading_read_numbers(keys.background, {numbers, count})) return false;
  std::copy_n(numbers, count, color);
  // Assigned without regard to the earlier value, so this has to run while `grays` is still true.
  grays = params.color_type == kShadingColor && is_gray_on_plate(space, color);
  return true;
}

}  // namespace

// The tests that need no colours come first, then the background, then the costly look at the
// content. With a function, the mesh data holds its inputs instead of colours, so the function is
// examined.
bool shading_find_grays(shading_keys& keys, const shading_params& params, bool& grays) {
  const SpaceKind space = current_gstate->colour.heads[params.color_type]->kind;
  grays =
      (space == SpaceKind::device_rgb || space == SpaceKind::device_cmyk) && gray_is_ink_of_plate();
  if (!grays) return true;
  if (!look_at_background(keys, params, space, grays)) return false;
  if (!grays) return true;
  return is_given(keys.function) ? look_at_functions(keys, params, space, grays)
                                 : look_at_mesh(keys, params, space, grays);
}

}  // namespace rip
