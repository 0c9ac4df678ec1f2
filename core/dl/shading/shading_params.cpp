// From the values of a vertex through the functions and the colour chain.
#include "core/dl/shading/shading_params.h"

#include <algorithm>
#include <array>
#include <cfloat>

#include "core/graphics/gstate.h"
#include "core/graphics/page_frame.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/operators/random.h"

namespace rip {

// ---------------------------------------------------------------- functions

namespace {

// Functions are kept in the order given, because shading_eval_functions writes their outputs one
// after another as the components.
bool shading_check_function(const ps_object& given, int outputs, shading_params& params) {
  function_ptr function = function_read(given);
  if (!function) return false;
  if (function->inputs != params.values) return raise_error(PsError::typecheck);
  if (function->outputs != outputs) return raise_error(PsError::rangecheck);
  params.functions.push_back(std::move(function));
  return true;
}

// Each break that is found cuts its interval in two, and both halves are searched again until no
// more turn up. The breaks are thus added in no particular order.
bool find_breaks(ps_function& function, int input, shading_params& params) {
  constexpr int kMostBreaks = 1 << 14;  // more than any page has room for
  std::vector<Interval> left = {params.domain[input]};
  // Reaching the limit is no error: the search ends with what has been found.
  for (int found = 0; !left.empty() && found < kMostBreaks;) {
    const Interval where = left.back();
    left.pop_back();
    FunctionBreak one;
    if (!function.find_break(input, where, one)) return false;
    // A break at an end of the interval counts as none. After a cut of 0 to 1 at 0.5, the function
    // may report 0.5 again for either half; cutting there would leave the same interval and never
    // end.
    if (one.kind == FunctionBreak::none || one.position <= where.low ||
        one.position >= where.high) {
      continue;
    }
    ++found;
    // Jumps are kept by input, as pieces are cut there; kinks of all inputs share one list.
    const bool jump = one.kind == FunctionBreak::jump;
    (jump ? params.jumps[input] : params.kinks).push_back(one.position);
    left.insert(left.end(), {{where.low, one.position}, {one.position, where.high}});
  }
  return true;
}

}  // namespace

bool shading_read_functions(const ps_object& given, int inputs, shading_params& params) {
  // With an indexed space the vertices hold indices, which are looked up and not put through
  // functions.
  if (params.color_type == kBaseColor) return raise_error(PsError::rangecheck);
  // Must be set before the checks, which compare each function's inputs with it.
  params.values = inputs;
  if (!given.is_array()) return shading_check_function(given, params.components, params);
  if (!readable(given)) return raise_error(PsError::invalidaccess);
  if (given.length != params.components) return raise_error(PsError::rangecheck);
  // An array needs one function of a single output for each component: four for DeviceCMYK. The
  // first bad one ends the reading.
  return std::all_of(given.array, given.array + given.length,
                     [&](ps_object one) { return shading_check_function(one, 1, params); });
}

bool shading_find_jumps(shading_params& params) {
  for (int input = 0; input < params.values && !params.functions.empty(); ++input) {
    std::vector<double>& jumps = params.jumps[input];
    // Beyond them the functions stand still, which is best seen as a piece of its own.
    jumps = {params.domain[input].low, params.domain[input].high};
    // All functions add to the same list, as a jump in any one of them is a jump of the colour.
    for (const function_ptr& function : params.functions) {
      if (!find_breaks(*function, input, params) || !shading_poll()) return false;
    }
    // Sorted for the binary searches in shading_jumps_in. Two functions may jump at the same
    // place, and a double would make a piece of no length.
    std::ranges::sort(jumps);
    jumps.erase(std::unique(jumps.begin(), jumps.end()), jumps.end());
  }
  return true;
}

std::span<const double> shading_jumps_in(const shading_params& params, int input, Interval where) {
  const std::vector<double>& jumps = params.jumps[input];
  // First the one beyond the low end, then from there the first not below the high end. Of the
  // jumps 0, 0.5 and 1, the interval 0 to 1 gets 0.5, and 0.5 to 1 gets none. The span points into
  // params and holds until the list is changed.
  auto first = std::ranges::upper_bound(jumps, where.low);
  return {first, std::lower_bound(first, jumps.end(), where.high)};
}

// ---------------------------------------------------------------- colours

bool shading_eval_functions(const shading_params& params, const double* inputs, Side side,
                            float* components) {
  double outputs[kMostFunctionValues];
  for (const function_ptr& function : params.functions) {
    if (!function->evaluate(inputs, outputs, side)) return false;
    // The pointer moves on from function to function, so the caller needs room for all components.
    // The limits keep a huge double from overflowing the float.
    for (int i = 0; i < function->outputs; ++i) {
      *components++ = static_cast<float>(clip(outputs[i], {-FLT_MAX, FLT_MAX}));
    }
  }
  return true;
}

bool shading_convert(const shading_params& params, const float* components, uint16_t* levels) {
  const color_chain_head* head = current_gstate->colour.heads[params.color_type];
  float limited[kMostComponents];
  // Checked at each call, since functions may run PostScript that changes the graphics state, and
  // the chain would then read a wrong number of components.
  if (!head || head->ncomps != params.components) return raise_error(PsError::undefinedresult);
  // Tints are held to 0 to 1, in a copy, so the caller's components stay as they were. Other
  // spaces may have other ranges and go through unchanged.
  if (space_takes_tints(head->kind)) {
    std::transform(components, components + params.components, limited, unit_value);
    components = limited;
  }
  return color_chain_invoke_block(*current_gstate, params.color_type, components, levels, 1);
}

bool shading_levels_at(const shading_params& params, const double* inputs, Side side,
                       uint16_t* levels) {
  float components[kMostComponents];
  return shading_eval_functions(params, inputs, side, components) &&
         shading_convert(params, components, levels);
}

bool shading_vertex_color(const shading_params& params, shading_vertex& vertex, Interval piece) {
  // Without functions the vertex carries the colour components themselves, and the piece plays no
  // part.
  if (params.functions.empty()) return shading_convert(params, vertex.values, vertex.levels);
  const double inputs[2] = {clip(vertex.values[0], piece),
                            params.values > 1 ? vertex.values[1] : 0};
  // At the high end of a piece the colour just before the jump is wanted, at the low end the one
  // after it. With a jump at 0.5, a vertex there gets the lower side in the piece 0 to 0.5 and the
  // upper in 0.5 to 1. A piece without length takes the upper.
  const Side side = inputs[0] == piece.high && piece.low < piece.high ? Side::lower : Side::upper;
  return shading_levels_at(params, inputs, side, vertex.levels);
}

// Both arrays have one level for each of params.channels, in that order.
bool shading_colors_match(const shading_params& params, const uint16_t* a, const uint16_t* b) {
  return std::ranges::all_of(params.channels, [&](const shading_channel& channel) {
    return std::abs(*a++ - *b++) <= channel.tolerance;
  });
}

double shading_color_distance(const shading_params& params, const uint16_t* a, const uint16_t* b) {
  double most = 0;
  for (const shading_channel& channel : params.channels) {
    // Divided by the top level, channels of different depth can be compared: levels 10 and 61 of a
    // top of 255 are 0.2 apart.
    most = std::max(most, double(std::abs(*a++ - *b++)) / channel.top);
  }
  return most;
}

bool shading_make_color(const shading_params& params, const uint16_t* levels,
                        dl_color_cursor& color) {
  int32_t colorants[kMostComponents];
  // Colorants and levels are matched by their place, so both follow the order of the channels.
  std::ranges::transform(params.channels, colorants, &shading_channel::colorant);
  return dl_color_make(int(params.channels.size()), colorants, levels, color, kColorKnockout);
}

// ---------------------------------------------------------------- geometry

void shading_mix_vertices(const shading_params& params, std::initializer_list<double> weights,
                          std::initializer_list<const shading_vertex*> vertices,
                          shading_vertex& out) {
  // Weights and vertices are walked in step, so there must be a weight for each vertex. They are
  // not scaled: to get a point between the vertices, the caller's weights must add up to 1.
  auto mix = [&](auto&& of) {
    double sum = 0;
    const double* weight = weights.begin();
    for (const shading_vertex* vertex : vertices) sum += *weight++ * of(*vertex);
    return sum;
  };
  out.at = {mix([](auto& v) { return v.at.x; }), mix([](auto& v) { return v.at.y; })};
  // The levels of out are not set; whoever needs them calls shading_vertex_color afterwards.
  for (int i = 0; i < params.values; ++i) {
    out.values[i] = static_cast<float>(mix([i](auto& v) { return v.values[i]; }));
  }
}

double length_in_points(double dx, double dy) {
  // Each axis has its own resolution: 300 pixels at 300 to the inch are 72 points.
  dx *= 72 / page_frame.resolution_x;
  dy *= 72 / page_frame.resolution_y;
  return std::sqrt(dx * dx + dy * dy);
}

bool shading_side_is_small(ps_point a, ps_point b, double pixels) {
  const double dx = b.x - a.x, dy = b.y - a.y;
  // A side is large only if it exceeds both limits. Written as a negation, so that a length that
  // is not a number counts as small and halving comes to an end.
  return !(dx * dx + dy * dy > pixels * pixels &&
           length_in_points(dx, dy) > vm->user.MinShadingSize);
}

std::span<const ps_point> shading_test_points(int64_t wanted) {
  // Made at the first call and then shared, so the spans stay valid.
  static const auto points = [] {
    std::array<ps_point, 1024> all;
    ps_point at = {0, 0};
    sobol_next(-1, at.x, at.y);
    for (int32_t n = 0; n < std::ssize(all); ++n) sobol_next(n, all[n].x, all[n].y);
    return all;
  }();
  // A wish below 0 gives no points, and one above 1024 gives 1024.
  return {points.data(), size_t(std::clamp<int64_t>(wanted, 0, std::ssize(points)))};
}

bool shading_poll() {
  // The real work is done only when a poll is due, which keeps the call cheap inside loops.
  return !poll_due() || (poll() && check_interrupt());
}

}  // namespace rip
