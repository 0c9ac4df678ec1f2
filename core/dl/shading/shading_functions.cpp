// Shadings whose colour is a function of the place: reading the three types, painting the first,
// and the steps of the other two.
#include <algorithm>

#include "core/dl/shading/sample_tree.h"
#include "core/dl/shading/shading_builders.h"
#include "core/dl/shading/shfill_record.h"
#include "core/graphics/ctm.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"

namespace rip {

bool shading_read_domain_and_functions(const shading_keys& keys, shading_params& params) {
  const int inputs = keys.type == 1 ? 2 : 1;
  double ends[] = {0, 1, 0, 1};
  if (!shading_read_numbers(keys.domain, {ends, size_t(2 * inputs)})) return false;
  if (ends[1] < ends[0] || ends[3] < ends[2]) return raise_error(PsError::rangecheck);
  params.domain[0] = {ends[0], ends[1]};
  params.domain[1] = {ends[2], ends[3]};
  if (!shading_read_functions(keys.function, inputs, params)) return false;
  // The vertices of meshes may have any values, so the domain is the functions' own.
  if (keys.type > 3) {
    Interval& domain = params.domain[0] = params.functions[0]->domain()[0];
    for (const function_ptr& function : params.functions) {
      domain = {std::min(domain.low, function->domain()[0].low),
                std::max(domain.high, function->domain()[0].high)};
    }
  }
  return shading_find_jumps(params) &&
         (!params.recombine_deferred() || shading_sample_tables_build(params));
}

namespace {

bool read_extend(const ps_object& given, bool (&extend)[2]) {
  if (!is_given(given)) return true;
  if (given.length != 2) return raise_error(PsError::rangecheck);
  if (!readable(given)) return raise_error(PsError::invalidaccess);
  for (int i : {0, 1}) {
    if (!given.array[i].is(PsType::boolean)) return raise_error(PsError::typecheck);
    extend[i] = given.array[i].integer;
  }
  return true;
}

}  // namespace

bool shading_function_based(const shading_keys& keys, shading_params& params) {
  ps_matrix matrix;
  if ((is_given(keys.matrix) && !object_to_matrix(keys.matrix, matrix)) ||
      !shading_read_domain_and_functions(keys, params)) {
    return false;
  }
  concat_ctm(matrix);
  const auto [x, y] = params.domain;
  ps_point corners[4] = {{x.low, y.low}, {x.high, y.low}, {x.low, y.high}, {x.high, y.high}};
  for (ps_point& corner : corners) corner = transform_point(corner, current_gstate->ctm);
  return params.recombine_deferred() ? shading_record_function(corners, params)
                                     : shading_split_at_discontinuities(corners, params);
}

bool shading_split_at_discontinuities(const ps_point (&corners)[4], shading_params& params) {
  const auto [x, y] = params.domain;
  auto place = [&, x = x, y = y](double u, double v, shading_vertex& vertex) {
    vertex.values[0] = static_cast<float>(u);
    vertex.values[1] = static_cast<float>(v);
    u = u == x.high ? 1 : (u - x.low) / (x.high - x.low);
    v = v == y.high ? 1 : (v - y.low) / (y.high - y.low);
    vertex.at = {
        corners[0].x + u * (corners[1].x - corners[0].x) + v * (corners[2].x - corners[0].x),
        corners[0].y + u * (corners[1].y - corners[0].y) + v * (corners[2].y - corners[0].y)};
  };
  const std::vector<double>&us = params.jumps[0], &vs = params.jumps[1];
  shading_vertex a, b, c, d;
  for (size_t j = 1; j < vs.size(); ++j) {
    for (size_t i = 1; i < us.size(); ++i) {
      place(us[i - 1], vs[j - 1], a);
      place(us[i], vs[j - 1], b);
      place(us[i - 1], vs[j], c);
      place(us[i], vs[j], d);
      if (!shading_triangle(a, b, c, params) || !shading_triangle(b, c, d, params)) return false;
    }
  }
  return true;
}

bool shading_axial_radial(const shading_keys& keys, shading_params& params) {
  const bool radial = keys.type == 3;
  double v[6] = {};
  if (!shading_read_numbers(keys.coords, {v, radial ? 6u : 4u})) return false;
  shading_axis axis = {{{v[0], v[1]}, {v[2], v[3]}}, {}, {}};
  if (radial) axis = {{{v[0], v[1]}, {v[3], v[4]}}, {v[2], v[5]}, {}};
  if (!shading_read_domain_and_functions(keys, params) || !read_extend(keys.extend, axis.extend)) {
    return false;
  }
  if (axis.radii[0] < 0 || axis.radii[1] < 0) return raise_error(PsError::rangecheck);
  if (params.recombine_deferred()) return shading_record_axial_radial(axis, params);
  return radial ? shading_radial(axis, params) : shading_axial(axis, params);
}

// ---------------------------------------------------------------- steps

namespace {

double real_gcd(double a, double b, double tolerance) {
  while (b >= tolerance) a = std::exchange(b, std::fabs(std::remainder(a, b)));
  return a;
}

// The fewest steps that have all jumps between them. Where pieces join smoothly is only a bend.
bool steps_for_jumps(Interval t, int32_t most, const shading_params& params, int32_t& steps,
                     std::vector<double>& bends) {
  const double range = t.high - t.low;
  double step = range;
  for (double jump : shading_jumps_in(params, 0, t)) {
    uint16_t below[kMostComponents], above[kMostComponents];
    if (!shading_levels_at(params, &jump, Side::lower, below) ||
        !shading_levels_at(params, &jump, Side::upper, above) || !shading_poll()) {
      return false;
    }
    if (shading_colors_match(params, below, above)) {
      bends.push_back(jump);
      continue;
    }
    // A jump is off by as many remainders as it lies steps away.
    step = real_gcd(step, jump - t.low, range / most / 64);
  }
  steps = static_cast<int32_t>(std::clamp<double>(std::round(range / step), 1, most));
  return true;
}

// A step that is as fine as the raster's levels has half of one. Otherwise its colour may lie just
// between two, and rounding would leap over levels.
double finest_change(const shading_params& params) {
  const bool by_levels = std::ranges::any_of(params.channels, [&](const shading_channel& channel) {
    return params.smoothness * channel.top < 1.001;
  });
  return by_levels ? params.smoothness / 2 : params.smoothness;
}

struct StepTest {
  bool linear = true;
  double distance = 0;  // the largest between the ends of a step
};

// Looks between the parts and at the bends: a stripe may lie between two places, but not pass its
// own ends unseen.
bool test_step(Interval step, int32_t parts, std::span<const double> bends,
               const shading_params& params, StepTest& test) {
  uint16_t first[kMostComponents], last[kMostComponents];
  uint16_t found[kMostComponents], mixed[kMostComponents];
  // Just inside: a jump that is meant to lie at an end is known to single precision.
  const double margin = (step.high - step.low) / 4096;
  const double ends[] = {step.low + margin, step.high - margin};
  if (!shading_levels_at(params, &ends[0], Side::upper, first) ||
      !shading_levels_at(params, &ends[1], Side::lower, last)) {
    return false;
  }
  test.distance = std::max(test.distance, shading_color_distance(params, first, last));
  auto look = [&](double t, double share) {
    if (!shading_levels_at(params, &t, Side::upper, found) || !shading_poll()) return false;
    for (size_t i = 0; i < params.channels.size(); ++i) {
      mixed[i] = static_cast<uint16_t>(first[i] + share * (last[i] - first[i]) + 0.5);
    }
    test.linear = shading_colors_match(params, found, mixed);
    return true;
  };
  for (int32_t k = 1; k < parts && test.linear; ++k) {
    const double share = double(k) / parts;
    if (!look(std::lerp(ends[0], ends[1], share), share)) return false;
  }
  for (auto bend = std::ranges::upper_bound(bends, ends[0]);
       bend != bends.end() && *bend < ends[1] && test.linear; ++bend) {
    if (!look(*bend, (*bend - ends[0]) / (ends[1] - ends[0]))) return false;
  }
  return true;
}

}  // namespace

// Steps are doubled until the colour is linear in each, and then cut as its change asks for.
bool shading_step_count(Interval t, double points, const shading_params& params, int32_t& steps) {
  constexpr double kMostSteps = 1 << 15;
  const double smallest =
      std::max({double(vm->user.MinShadingSize), length_in_points(1, 0), length_in_points(0, 1)});
  const auto most = static_cast<int32_t>(std::ceil(clip(points / smallest, {1, kMostSteps})));
  steps = 1;
  if (most == 1 || t.low == t.high) return true;
  std::vector<double> bends = params.kinks;
  if (!steps_for_jumps(t, most, params, steps, bends)) return false;
  std::ranges::sort(bends);
  // A few long steps are looked at in more places, or a narrow stripe would pass unseen.
  const int64_t places = 64 + 2 * (std::ssize(params.kinks) + std::ssize(params.jumps[0]));
  for (;; steps *= 2) {
    const int32_t room = (most + steps - 1) / steps;
    if (room == 1) return true;
    const int64_t wanted = 2 + vm->user.BlendLinearity * std::max<int64_t>(places / steps, 1);
    StepTest test;
    for (int32_t i = 0; i < steps && test.linear; ++i) {
      const Interval step = {std::lerp(t.low, t.high, double(i) / steps),
                             std::lerp(t.low, t.high, double(i + 1) / steps)};
      if (!test_step(step, int32_t(std::min<int64_t>(wanted, room)), bends, params, test))
        return false;
    }
    if (!test.linear) continue;
    steps *=
        int32_t(clip(std::ceil(test.distance / finest_change(params) - 1e-3), {1, double(room)}));
    return true;
  }
}

}  // namespace rip
