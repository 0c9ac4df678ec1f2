// The decisions that every fill goes through, in an order that matters.
#include "core/graphics/fill.h"

#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/dl/hooks/dl_hooks.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/gstate.h"
#include "core/graphics/page_frame.h"
#include "core/graphics/painting_stats.h"
#include "core/graphics/paths/charpath.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/graphics/paths/path_shape.h"
#include "core/interp/operators.h"
#include "core/interp/vm.h"
#include "core/seams/pdf.h"

namespace rip {

// Takes a path through the stages of a fill: character path collection, device preparation, hooks,
// gradient detection, PDF output and at last the display list. Each stage may end the fill early,
// with success or with an error, and later ones rely on what earlier ones found. The covered flag
// in page_frame is set only while the device prepares, and is cleared on failure too.
bool prepare_shape(bool covers_page, int color_type) {
  page_frame.covered = covers_page;
  const bool ready = device_ops.prepare_paint(color_type);
  page_frame.covered = false;
  return ready;
}

bool fill_into_dl(const fill_request& request) {
  pixel_box box;
  bool small = false;
  // Only a rectangle that the test reports as small takes the short way; larger ones go by edges,
  // like curved paths.
  bool by_edges = (request.options & kFillNoRectangle) || request.path.has_curves ||
                  !path_device_rectangle(request.path, &box, &small);
  if (!by_edges && small) {
    stats_count_rectfill(box);
    return device_ops.fill_rectangle(box);
  }
  stats_count_fill(request.path);
  edge_list* edges = nullptr;
  return path_to_edge_list(request.path.first_subpath, edges) &&
         device_ops.fill_edges(request.rule, edges);
}

bool fill_path_to_dl(const fill_request& request) {
  path_record& path = request.path;
  if (!path.first_subpath) return true;
  TemporaryClose close(path);
  if (!close.ok()) return false;
  // While a character path is collected, the fill only adds to it and nothing reaches the device.
  if (charpath_collecting) {
    if (!charpath_append_path(path, request.keep_path)) return false;
    close.keep();
    return true;
  }

  uint32_t options = request.options;
  pixel_box box;
  // Stays false while the page is being erased, so the erasing fill itself is not treated as a new
  // background.
  bool covers_page = !(options & kFillNoRectangle) && !path.has_curves &&
                     path_device_rectangle(path, &box) &&
                     rect_covers_page(box, request.color_type) && !page_frame.erasing;

  const bool hooked = !(options & kFillNoHooks) && dl_hooks_active();
  // Hooks and PDF output need to see the fill even where the device would paint nothing, so they
  // hold off the early exits below.
  bool watched = hooked || (!(options & kFillNoPdf) && pdfout_is_active());
  if (current_gstate->device_kind == DeviceKind::null_device && !watched) return true;
  if (!(options & kFillPrepared) && !prepare_shape(covers_page, request.color_type)) return false;
  // Looked at only after the preparation.
  if (dl_nothing_to_paint && !watched) return true;

  bool delayed = false;
  if (hooked && !vignette_delay_hooks(!covers_page && !(options & kFillNoVignette), delayed))
    return false;
  if (hooked && !delayed) {
    const HookAnswer answer = run_dl_hooks_for_fill(path, request.rule, request.color_type);
    // Only `add` carries on to the display list; an error fails the fill, and other answers count
    // as success with nothing painted.
    if (answer != HookAnswer::add) return answer != HookAnswer::error;
  }

  bool capture = false;
  if (!(options & kFillNoVignette) && !vignette_capture_fill(covers_page, capture)) return false;
  set_flatness_tolerance(current_gstate->line.flatness);
  if (!capture) {
    if (!(options & kFillNoPdf) && !pdfout_paint_path(path, request.rule, request.color_type)) {
      return false;
    }
  }
  // With nothing to paint this counts as success, so a watched fill still reaches the steps below.
  bool ok = dl_nothing_to_paint || fill_into_dl(request);
  // A captured fill has skipped PDF output above; the offer passes on its result and whether its
  // hooks are still due, and its answer replaces `ok`.
  if (capture) ok = vignette_offer_fill(path, request.rule, {request.color_type, ok, delayed});
  if (covers_page) ok = ok && end_vignette_run();
  if (!ok || dl_nothing_to_paint || !covers_page) return ok;
  // What comes next is compared with what lies above the page's new background: another fill of the
  // whole page is one more background, and not a step of a blend. The pixels are the same either
  // way.
  return !page_frame.imposition || dl_mark_bands(true);
}

namespace op {

namespace {

bool fill_current_path(FillRule rule) {
  // The path is dropped right after, so consumers may take its segments. On failure it is not
  // reset here.
  if (!fill_path_to_dl({current_gstate->path, rule, false})) return false;
  gstate_newpath();
  return true;
}

}  // namespace

bool fill() {
  return fill_current_path(current_gstate->path.is_even_odd ? kFillEvenOdd : kFillNonzero);
}
bool eofill() {
  return fill_current_path(kFillEvenOdd);
}

}  // namespace op

}  // namespace rip
