// A shading that is being painted, and its points on their way to tint levels.
#pragma once

#include <cmath>
#include <vector>

#include "core/colour/color_chain.h"
#include "core/dl/member_list.h"
#include "core/geometry/matrix.h"

namespace rip {

struct sample_tree;

// How the pieces are shown to a job's hooks.
enum class ShadingForm : uint8_t { shfill, fill, image, gouraud, discard };

// What holds for a shading whether it is painted now or later.
struct shading_settings {
  int32_t type = 0;
  int components = 0;  // of its colour space
  int values = 0;      // of a vertex: the functions' inputs, or else the components
  ps_box bounds = {};  // in user space
  double smoothness = 0;
  bool anti_alias = false;
  bool pattern = false;
  int32_t screen = 0;
};

// One of the colorants that the colours come out in.
struct shading_channel {
  int32_t colorant;
  uint16_t top;        // its highest level
  uint16_t tolerance;  // by which two levels may differ and be the same
};

struct shading_params : shading_settings {
  int color_type = kShadingColor;  // kBaseColor when vertices are indexed
  ShadingForm rendering_form = ShadingForm::shfill;
  // The colorant of the plate when the job is being recombined: the shading is then only recorded.
  int32_t separation = -1;
  const sample_tree* tree = nullptr;  // of that plate
  dl_member_list on_page;             // as in image_dl_record

  // One with all outputs, or one for each component.
  std::vector<function_ptr> functions;
  Interval domain[2] = {};       // of their inputs
  std::vector<double> jumps[2];  // where they may jump, in ascending order
  std::vector<double> kinks;     // where they bend besides

  // Set by ShadingGroup.
  const dl_state* state = nullptr;
  std::vector<shading_channel> channels;
  dl_color_cursor piece_color;  // see shade_piece_record
  dl_color_cursor overprint;    // the same with what it leaves alone, once that is known

  bool recombine_deferred() const { return separation >= 0; }
  const pixel_box& clip() const { return state->clip->box; }
};

// Large, and left uninitialised: it lies on the stack, and only what is needed is copied.
struct shading_vertex {
  ps_point at;  // in device space
  float values[kMostComponents];
  uint16_t levels[kMostComponents];  // by channel, for those who have asked for them
};

// ---- functions

// Reads a function or an array of them, with this many inputs. typecheck when they take another
// number, rangecheck when they don't give the components.
[[nodiscard]] bool shading_read_functions(const ps_object& given, int inputs,
                                          shading_params& params);
// Once the functions and their domain are there.
[[nodiscard]] bool shading_find_jumps(shading_params& params);
// Those strictly inside the interval.
std::span<const double> shading_jumps_in(const shading_params& params, int input, Interval where);

// ---- colours. All may run PostScript.

[[nodiscard]] bool shading_eval_functions(const shading_params& params, const double* inputs,
                                          Side side, float* components);
[[nodiscard]] bool shading_convert(const shading_params& params, const float* components,
                                   uint16_t* levels);
// Both in one.
[[nodiscard]] bool shading_levels_at(const shading_params& params, const double* inputs, Side side,
                                     uint16_t* levels);
// Sets its levels. An only input is taken to lie within `piece`, at whose ends the functions may
// jump.
[[nodiscard]] bool shading_vertex_color(const shading_params& params, shading_vertex& vertex,
                                        Interval piece = {-HUGE_VAL, HUGE_VAL});

bool shading_colors_match(const shading_params& params, const uint16_t* a, const uint16_t* b);
// The largest difference, as a share of its channel's levels.
double shading_color_distance(const shading_params& params, const uint16_t* a, const uint16_t* b);
[[nodiscard]] bool shading_make_color(const shading_params& params, const uint16_t* levels,
                                      dl_color_cursor& color);

// ---- geometry

// Position and values; `out` is none of the others.
void shading_mix_vertices(const shading_params& params, std::initializer_list<double> weights,
                          std::initializer_list<const shading_vertex*> vertices,
                          shading_vertex& out);
// Of a vector in device space.
double length_in_points(double dx, double dy);
// Whether the two are too near to each other for colours between them: by MinShadingSize, or by so
// many pixels.
bool shading_side_is_small(ps_point a, ps_point b, double pixels = 1);
// Points that spread evenly over the unit square, the same for every triangle and interval.
std::span<const ps_point> shading_test_points(int64_t wanted);

// For every long loop. False when it has to end.
[[nodiscard]] bool shading_poll();

}  // namespace rip
