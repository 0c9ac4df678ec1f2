// The operators that paint user paths, make them, and tell of their cache.
#include "core/colour/color_chain.h"
#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/dl/hooks/dl_hooks.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/ctm.h"
#include "core/graphics/painting_stats.h"
#include "core/graphics/paths/charpath.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/graphics/paths/path_shape.h"
#include "core/graphics/user_paths/user_path.h"
#include "core/graphics/user_paths/user_path_cache.h"
#include "core/graphics/user_paths/user_path_writer.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"
#include "core/seams/pdf.h"
#include "core/separation/recombination/recombination.h"

namespace rip {

namespace {

// Shows the path, where it will be painted, to those who watch. `taken`: that is all to be done.
bool offer(const ps_object& user_path, const path_record& given, const path_painting& how,
           bool cached, ps_point at, bool& taken) {
  // A copy, because the caller still needs the points without the translation for the stencil.
  OwnedPath path;
  if (!path_copy(path, given)) return false;
  path_translate(path, at.x, at.y);
  stroke_params stroke = how.stroke ? *how.stroke : stroke_params();
  stroke.path = &path;
  if (!(how.stroke ? pdfout_stroke_path(stroke, 0) : pdfout_paint_path(path, how.rule, 0))) {
    return false;
  }
  if (!dl_hooks_active()) return true;
  // The hooks get a matrix whose translation is the one the path was moved by, so that the two
  // agree.
  ps_matrix ctm = current_gstate->ctm;
  ctm.tx = at.x;
  ctm.ty = at.y;
  HookAnswer answer = run_dl_hooks_for_user_path(
      {user_path, cached, given, at, path, ctm, how.rule, how.stroke ? &stroke : nullptr});
  // A discard ends the painting without an error: `taken` is set and the result is still true.
  taken = answer == HookAnswer::discard;
  return answer != HookAnswer::error;
}

// The stencil's position is relative to the untranslated path: with stencil.x at -3 and at.x at
// 200 the form lands at 197.
bool upath_cache_place_form(const placed_form& stencil, ps_point at) {
  if (vm->user.RecordStats) stats_count_character(*stencil.form);
  return dl_commit_object() &&
         device_ops.add_form(stencil.form, stencil.x + int32_t(at.x), stencil.y + int32_t(at.y));
}

// Moves the caller's path itself, so its untranslated points are gone afterwards.
bool paint_directly(path_record& path, const path_painting& how, ps_point at) {
  path_translate(path, at.x, at.y);
  if (!how.stroke) {
    // When paint() has called offer(), hooks and PDF output have seen the path already; without
    // these flags they would get it twice.
    constexpr uint32_t kOptions =
        kFillNoVignette | kFillPrepared | kFillNoRectangle | kFillNoHooks | kFillNoPdf;
    return fill_path_to_dl({path, how.rule, false, kFillColor, kOptions});
  }
  stroke_params stroke = *how.stroke;
  stroke.path = &path;
  return stroke_core(stroke, 0,
                     kStrokeNoVignette | kStrokePrepared | kStrokeNoHooks | kStrokeNoPdf);
}

bool paint(const ps_object user_path, const path_painting& how) {
  OwnedPath path;
  bool cached, taken = false;
  // Interpreted at no translation, so that the same shape at another place has the same points and
  // can share a stencil.
  if (!userpath_interpret(user_path, {0, 0}, path, cached)) return false;
  // An empty path, or one that ends on its first segment, paints nothing and is no error.
  if (!path.first_subpath || path.last_segment == path.first_subpath->first) return true;
  const ps_point at = userpath_translation();
  // While a character path is being collected, the shape goes straight to the ordinary code, past
  // the watchers and the cache.
  if (charpath_collecting) return paint_directly(path, how, at);

  if (!device_ops.prepare_paint(kFillColor)) return false;
  const bool watched = dl_hooks_active() || pdfout_is_active();
  if (watched && !offer(user_path, path, how, cached, at, taken)) return false;
  // Tested after offer(), so watchers are shown the path even when nothing is to be painted.
  if (taken || dl_nothing_to_paint) return true;
  placed_form stencil;
  // False means an error. A null form is none: the path was too large or left no pixels, and is
  // then painted directly.
  if (cached && within_reach(at) && !upath_cache_form(path, how, stencil)) return false;
  return stencil.form ? upath_cache_place_form(stencil, at) : paint_directly(path, how, at);
}

bool fill_user_path(FillRule rule) {
  if (!end_vignette_run() || !recombine_place_plate()) return false;
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!paint(operand(0), {rule})) return false;
  // Popped after success, so that an error leaves the operand on the stack.
  pop_operands(1);
  return true;
}

}  // namespace

namespace op {

// Executed by itself the operator changes nothing.
bool ucache() {
  return true;
}

bool uappend() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!userpath_append_to_path(operand(0), current_gstate->path)) return false;
  pop_operands(1);
  return true;
}

bool ufill() {
  return fill_user_path(kFillNonzero);
}
bool ueofill() {
  return fill_user_path(kFillEvenOdd);
}

bool ustroke() {
  if (!end_vignette_run() || !recombine_place_plate()) return false;
  // The path given here is a placeholder: offer() and paint_directly() put their own in its place.
  stroke_params stroke = stroke_params_init(current_gstate->path, nullptr, false);
  int depth;
  // `depth` counts the operands above the user path. With a matrix on top it is 1: the path is
  // operand(1), and two operands are popped; without one, a single operand goes.
  if (!userpath_stroke_operands(stroke.matrix, depth) ||
      !paint(operand(depth), {kFillNonzero, &stroke})) {
    return false;
  }
  pop_operands(depth + 1);
  return true;
}

bool ustrokepath() {
  OwnedPath outline;
  int depth;
  if (!userpath_stroke_outline(outline, depth)) return false;
  // The old path is dropped after the outline has been made, so a failure leaves the current path
  // as it was.
  gstate_newpath();
  current_gstate->path = outline.release();
  pop_operands(depth + 1);
  return true;
}

bool upath() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::boolean)) return raise_error(PsError::typecheck);
  const path_record& path = current_gstate->path;
  if (!path.last_segment) return raise_error(PsError::nocurrentpoint);
  if (path.outline_marker != 0) return raise_error(PsError::invalidaccess);
  // The path's points are in device space and have to go back to user space, which a singular
  // matrix doesn't allow.
  const ps_matrix* inverse = ctm_inverse();
  if (!inverse) return raise_error(PsError::undefinedresult);
  ps_object user_path;
  if (!userpath_write_plain(path, *inverse, operand(0).integer, user_path)) return false;
  // Overwrites the boolean in place, so the stack keeps its height.
  operand(0) = user_path;
  return true;
}

bool setucacheparams() {
  // Walks down from the top to the mark. The topmost integer becomes the limit; those below are
  // checked for their type and dropped. After mark 7 5000 the limit is 5000. A mark with nothing
  // above it changes nothing.
  for (bool topmost = true; operand_count() > 0; topmost = false) {
    const ps_object value = operand(0);
    if (value.is(PsType::mark)) return pop_operands(1), true;
    if (!value.is(PsType::integer)) return raise_error(PsError::typecheck);
    if (topmost && value.integer < 0) return raise_error(PsError::rangecheck);
    if (topmost) vm->user.MaxUPathItem = value.integer;
    pop_operands(1);
  }
  return raise_error(PsError::unmatchedmark);
}

bool ucachestatus() {
  // Pushes, from the mark up: bytes used, bytes allowed, forms held, forms allowed, and the limit
  // for one path. The number of forms has no bound of its own, so the largest integer stands for
  // it.
  const upath_cache_status usage = upath_cache_usage();
  return push_operand(ps_mark()) && push_integer(usage.bytes) &&
         push_integer(system_params.MaxUPathCache) && push_integer(usage.forms) &&
         push_integer(INT32_MAX) && push_integer(vm->user.MaxUPathItem);
}

}  // namespace op

}  // namespace rip
