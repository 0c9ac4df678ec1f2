// The decisions that every stroke goes through, in an order that matters, and the stroke operators.
#include "core/graphics/strokes/stroke.h"

#include <algorithm>
#include <cmath>

#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/dl/hooks/dl_hooks.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/painting_stats.h"
#include "core/graphics/paths/charpath.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/graphics/paths/path_shape.h"
#include "core/graphics/rect_operands.h"
#include "core/graphics/strokes/dash.h"
#include "core/graphics/strokes/stroke_pen.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/vm.h"
#include "core/seams/pdf.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/trapping/trapping.h"

namespace rip {

namespace {

// Gaps under half a pixel close up wherever they lie.
bool dashes_show(const StrokePen& pen, const DashCursor& dash) {
  // The rows of the inverse are one device pixel along x and along y taken to user space, and the
  // longer one counts. At 4 pixels to the unit both ways each row is 0.25 long, so the dashes are
  // tested against 0.125.
  const ps_matrix& m = pen.inverse;
  return dash.shows(0.5 * std::max(std::hypot(m.a, m.b), std::hypot(m.c, m.d)));
}

// Paints the stroke in the prepared colour, or appends its outline.
bool stroke_outline(const stroke_params& params, path_record* out) {
  set_flatness_tolerance(params.line.flatness);
  StrokePen pen = make_pen(params);
  const subpath_record* path = params.path->first_subpath;
  // Declared out here because `path` may point into it until the stroker returns.
  OwnedPath flat;
  if (params.path->has_curves || system_params.PoorFlattenpath) {
    if (!flatten_path(*params.path, flat)) return false;
    path = flat.first_subpath;
  }
  DashCursor cursor(params.line);
  // Dashes too fine to show are dropped, which makes the line solid for the strokers below.
  DashCursor* dash = params.line.dash_count > 0 && dashes_show(pen, cursor) ? &cursor : nullptr;
  if (!out && vm->user.RecordStats) stats_count_stroke();
  // Tested first, since the offsets of a pen without width would all be zero. Thin lines get the
  // dashes too.
  if (pen.half_width == 0) return stroke_thin_lines(pen, path, dash, out);
  if (dash || system_params.PoorStrokepath) return stroke_pieces(pen, path, dash, out);
  // The path with its curves goes along only if it had some, not when PoorFlattenpath alone led to
  // the flattening.
  const bool curved = params.path->has_curves;
  return stroke_polygon(pen, path, out, curved ? params.path->first_subpath : nullptr);
}

bool paint_stroke(const stroke_params& params) {
  if (!trapping_is_active()) return stroke_outline(params, nullptr);
  // Nothing receives this object; it acts by being alive while stroke_outline paints.
  TrapStroke pieces(stroke_trap_width(params.matrix, params.line.width));
  return stroke_outline(params, nullptr);
}

bool collect_outline(const stroke_params& params, uint32_t options) {
  // When strokes are not wanted as outlines, the path itself is collected. keep() is reached only
  // after the append has succeeded.
  if (!charpath_collecting->strokes) {
    TemporaryClose close(*params.path);
    if (!close.ok() || !charpath_append_path(*params.path, params.keep_path)) return false;
    close.keep();
    return true;
  }
  OwnedPath outline;
  stroke_params collected = params;
  collected.out_path = &outline;
  // With out_path set, stroke_core turns to make_outline before it looks at charpath_collecting,
  // so this goes one level deep. The colour type is not used on that way.
  return stroke_core(collected, -1, options | kStrokeNoVignette) &&
         charpath_append_path(outline, false);
}

bool make_outline(const stroke_params& params, uint32_t options) {
  if (!(options & kStrokeNoVignette) && !end_vignette_run()) return false;
  // Built apart from out_path, which may be the path being stroked, and moved there only when
  // complete. The inner block ends `close` before the old segments are freed.
  OwnedPath outline;
  {
    TemporaryClose close(*params.path);
    if (!close.ok() || !stroke_outline(params, &outline)) return false;
  }
  // Copied before out_path is overwritten, as the marker may be in the same record.
  outline.outline_marker = params.path->outline_marker;
  path_free(params.out_path->first_subpath);
  *params.out_path = outline.release();
  return true;
}

}  // namespace

stroke_params stroke_params_init(path_record& path, path_record* out_path, bool keep_path) {
  const gstate_record& gstate = *current_gstate;
  stroke_params params;
  params.matrix = gstate.ctm;
  params.path = &path;
  params.out_path = out_path;
  params.line = gstate.line;
  // Kept apart from the combined flag because make_pen rounds widths by it: 2.6 pixels become 2
  // with the state's own adjustment, but 3 when only the system parameter asks for it.
  params.own_stroke_adjust = gstate.stroke_adjust;
  params.stroke_adjust = gstate.stroke_adjust || system_params.ForceStrokeAdjust;
  params.keep_path = keep_path;
  return params;
}

bool stroke_core(const stroke_params& params, int color_type, uint32_t options) {
  path_record& path = *params.path;
  if (!path.first_subpath) {
    if (params.out_path) path_init(*params.out_path);
    return true;
  }
  // Outlines and charpath come before any question about the device, so they work on a null device
  // as well.
  if (params.out_path) return make_outline(params, options);
  if (charpath_collecting) return collect_outline(params, options);

  const bool hooked = !(options & kStrokeNoHooks) && dl_hooks_active();
  bool watched = hooked || (!(options & kStrokeNoPdf) && pdfout_is_active());
  bool no_device = current_gstate->device_kind == DeviceKind::null_device;
  // Hooks and PDF output may want a stroke that leaves no marks, so these early ways out are only
  // for strokes that nobody watches.
  if (no_device && !watched) return true;
  if (!(options & kStrokePrepared) && !device_ops.prepare_paint(color_type)) return false;
  if (dl_nothing_to_paint && !watched) return true;

  TemporaryClose close(path);
  if (!close.ok()) return false;
  bool delayed = false;
  // The pretest runs only if vignettes are allowed. When the hooks are delayed they are not run
  // below, and `delayed` travels on to vignette_offer_stroke.
  if (hooked && !vignette_delay_hooks(
                    !(options & kStrokeNoVignette) && vignette_stroke_pretest(params), delayed))
    return false;
  if (hooked && !delayed) {
    const HookAnswer answer = run_dl_hooks_for_stroke(params, color_type);
    // Only `add` lets the stroke go on. An error fails it; any other answer means success without
    // painting.
    if (answer != HookAnswer::add) return answer != HookAnswer::error;
  }
  bool capture = false;
  if (!(options & kStrokeNoVignette) && !vignette_capture_begin(capture)) return false;
  // A captured stroke does not go to PDF output from here. No return lies between a capture that
  // has begun and the offer at the end.
  if (!capture) {
    if (!(options & kStrokeNoPdf) && !pdfout_stroke_path(params, color_type)) return false;
  }
  bool ok = dl_nothing_to_paint || paint_stroke(params);
  // A captured stroke is offered even if painting failed; `ok` goes with it, and the answer to the
  // offer becomes the result.
  return capture ? vignette_offer_stroke(params, {color_type, ok, delayed}) : ok;
}

bool stroke_rectangles(std::span<const user_rectangle> rectangles, const ps_matrix* matrix) {
  OwnedPath path;
  if (!recombine_place_plate() || !rectangles_to_path(rectangles, path)) return false;
  stroke_params params = stroke_params_init(path, nullptr, false);
  // The path is built by now, so the extra matrix changes the pen and not the rectangles.
  if (matrix) matrix_mult(*matrix, params.matrix, params.matrix);
  return stroke_core(params, 0, 0);
}

namespace op {

bool stroke() {
  if (!recombine_place_plate() ||
      !stroke_core(stroke_params_init(current_gstate->path, nullptr, false), 0, 0))
    return false;
  // Reached only after success: a stroke that fails leaves the current path in place.
  gstate_newpath();
  return true;
}

bool strokepath() {
  path_record& path = current_gstate->path;
  // Source and target are one path, which make_outline allows for. As out_path is set, nothing is
  // painted.
  return stroke_core(stroke_params_init(path, &path, false), 0, kStrokeNoVignette);
}

bool rectstroke() {
  RectOperands operands;
  if (!operands.read(true)) return false;
  std::span<const user_rectangle> rectangles = operands.rectangles();
  // No rectangles is a success too. The operands are popped last, so that a failure leaves them on
  // the stack.
  if (!rectangles.empty() && !stroke_rectangles(rectangles, operands.matrix())) return false;
  operands.pop();
  return true;
}

}  // namespace op

}  // namespace rip
