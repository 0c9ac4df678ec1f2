// Stroked lines on their way to the current device, or back into a path.
#pragma once

#include "core/graphics/fill.h"
#include "core/graphics/gstate.h"

namespace rip {

struct stroke_params {
  ps_matrix matrix;                 // what the pen, a circle in user space, goes through
  path_record* path = nullptr;      // to stroke; it stays as it is
  path_record* out_path = nullptr;  // gets the outline; null: paint
  line_params line;
  bool own_stroke_adjust = false;  // the graphics state's
  bool stroke_adjust = false;      // that, or the system parameter's
  bool keep_path = true;           // false: consumers may take the path's segments over
};
// With the current state's parameters.
stroke_params stroke_params_init(path_record& path, path_record* out_path, bool keep_path);

enum StrokeOption : uint32_t {
  kStrokeNoVignette = 1,
  kStrokePrepared = 2,  // the caller has prepared the device to paint
  kStrokeNoHooks = 4,
  kStrokeNoPdf = 8,
};
// Paints the stroke as its device and the collectors in force want it, or replaces out_path, which
// may be the path itself, by its outline. On failure out_path is unchanged.
[[nodiscard]] bool stroke_core(const stroke_params& params, int color_type, uint32_t options);

// Strokes the rectangles with a pen that goes through `matrix` as well, when there is one.
[[nodiscard]] bool stroke_rectangles(std::span<const user_rectangle> rectangles,
                                     const ps_matrix* matrix);

// ---- the strokers, each for a path of lines whose subpaths are closed

struct StrokePen;
class DashCursor;

// One outline for each subpath. Painted in the prepared colour, or appended to `out`. `curved` is
// the path before its curves were flattened, if it had any.
[[nodiscard]] bool stroke_polygon(const StrokePen& pen, const subpath_record* path,
                                  path_record* out, const subpath_record* curved = nullptr);
// A shape for every segment, dash, join and cap; their union is the stroke. Without `dash` solid.
[[nodiscard]] bool stroke_pieces(const StrokePen& pen, const subpath_record* path, DashCursor* dash,
                                 path_record* out);
// Lines without a width: one pixel wide at any scale.
[[nodiscard]] bool stroke_thin_lines(const StrokePen& pen, const subpath_record* path,
                                     DashCursor* dash, path_record* out);

}  // namespace rip
