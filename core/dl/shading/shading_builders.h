// The types of shading. Each paints into the open group; all may run PostScript, and answer false
// after an error.
#pragma once

#include <functional>

#include "core/dl/shading/shading_dict.h"
#include "core/dl/shading/shading_params.h"

namespace rip {

struct path_record;

// The dictionary has functions. What they have to do with the parameters is found, too.
[[nodiscard]] bool shading_read_domain_and_functions(const shading_keys& keys,
                                                     shading_params& params);

// ---- from a dictionary: painted, or recorded while a job is recombined

[[nodiscard]] bool shading_function_based(const shading_keys& keys, shading_params& params);
[[nodiscard]] bool shading_axial_radial(const shading_keys& keys, shading_params& params);
[[nodiscard]] bool shading_mesh(const shading_keys& keys, shading_params& params);

// ---- from their geometry, once the parameters have functions, domain and jumps

// The corners of the domain in device space: (x0, y0), (x1, y0), (x0, y1), (x1, y1).
[[nodiscard]] bool shading_split_at_discontinuities(const ps_point (&corners)[4],
                                                    shading_params& params);

// In user space. The radii are those of a radial shading.
struct shading_axis {
  ps_point ends[2];
  double radii[2];
  bool extend[2];
};
[[nodiscard]] bool shading_axial(const shading_axis& axis, shading_params& params);
[[nodiscard]] bool shading_radial(const shading_axis& axis, shading_params& params);

// Into how many equal steps of one colour each an interval is cut that is so many points long.
[[nodiscard]] bool shading_step_count(Interval t, double points, const shading_params& params,
                                      int32_t& steps);

[[nodiscard]] bool shading_triangle(const shading_vertex& a, const shading_vertex& b,
                                    const shading_vertex& c, shading_params& params);

struct shading_patch {
  ps_point points[4][4];  // in device space; u runs with the first index, v with the second
  // Their values, at [0][0], [0][3], [3][3] and [3][0].
  const shading_vertex* corners[4];
};
[[nodiscard]] bool shading_patch_paint(const shading_patch& patch, shading_params& params);

// ---- triangles on the device

struct shading_primitive {
  shading_vertex* corners[3];  // near the clip; their levels are written
  Interval piece;              // of an only input, in which no function jumps
};

// That of every device that paints in colour.
[[nodiscard]] bool shading_page_primitive(const shading_primitive& triangle,
                                          shading_params& params);

// The triangle in parts of one colour each, for those who watch. `offer` finds that colour in the
// graphics state and in current_dl_color. The corners have their levels.
using FlatFillOffer = std::function<bool(const path_record& path)>;
[[nodiscard]] bool shading_piece_fill_for_hooks(const shading_primitive& triangle,
                                                shading_params& params, const FlatFillOffer& offer);

}  // namespace rip
