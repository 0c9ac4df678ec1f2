// When the hooks for images run, and what they are told.
#include "core/images/image_warnings.h"

#include <cmath>

#include "core/dl/device_operations.h"
#include "core/graphics/ctm.h"
#include "core/graphics/gstate.h"
#include "core/images/image_args.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/run.h"
#include "core/interp/vm.h"

namespace rip {

namespace {

// Where setmischooks keeps them.
enum Hook { kImageRgb = 0, kImageLowRes = 2, kFontBitmap = 3 };
// Indexes hooks.reals: the first is for images of one bit, the second for those with more.
enum Threshold { kLineWork = 0, kContone = 1 };

bool installed(Hook hook) {
  return !vm->hooks.objects[hook].is(PsType::null);
}

// The hook's operands have to be on the operand stack already. It runs to its end in here, and an
// error in it makes the result false.
bool run_hook(Hook hook) {
  return push_execution(vm->hooks.objects[hook]) && run_interpreter(1);
}

// In default user space.
struct Placement {
  // Where image and clip don't meet, x1 can be greater than x2, or y1 than y2; the hooks are run
  // all the same.
  ps_box box;         // as far as the clip lets it be seen
  double resolution;  // samples an inch, in the direction that has fewer
};

bool find_placement(const image_args& args, Placement& placement) {
  ps_matrix to_default, buffer, m;
  const ps_matrix identity;
  const ps_matrix* to_page = ctm_visible(identity, buffer);
  if (!to_page || !matrix_inverse(current_gstate->device.default_matrix, to_default)) {
    return raise_error(PsError::undefinedresult);
  }
  // From here on to_default takes device space to default user space, by way of the page.
  matrix_mult(*to_page, to_default, to_default);
  if (!image_device_matrix(args, m)) return false;
  // Now m takes samples to default user space, and the lengths of (a, b) and (c, d) are the points
  // that a sample covers along a row and down a column. With 0.48 and 0.72, the larger gives 72 /
  // 0.72 = 100 samples an inch.
  matrix_mult(m, to_default, m);
  ps_box image = bbox_transform({0, 0, double(args.width), double(args.height)}, m);
  const gstate_record& gstate = *current_gstate;
  ps_box device = {0, 0, double(gstate.device.width), double(gstate.device.height)};
  // Without a clip chain the whole device counts as the clip.
  ps_box clip = bbox_transform(gstate.clip.chain ? gstate.clip.exact : device, to_default);
  placement.box = {std::max(image.x1, clip.x1), std::max(image.y1, clip.y1),
                   std::min(image.x2, clip.x2), std::min(image.y2, clip.y2)};
  // As the job will see it, and as the thresholds are kept.
  placement.resolution = float(72 / std::max(std::hypot(m.a, m.b), std::hypot(m.c, m.d)));
  return true;
}

bool push_box(const ps_box& box) {
  return push_real(box.x1) && push_real(box.y1) && push_real(box.x2) && push_real(box.y2);
}

bool is_rgb(const image_args& args) {
  SpaceKind kind = args.space_kind;
  int components;
  // An indexed image is judged by its base space, which the lookup puts into `kind`.
  if (kind == SpaceKind::indexed && !color_space_lookup(args.space.array[1], kind, components)) {
    return false;
  }
  return kind == SpaceKind::device_rgb;
}

bool run_page_hooks(const image_args& args) {
  // Leaving here also spares images without a hook the errors that find_placement() can raise.
  if (args.width < 2 || args.height < 2 || !(installed(kImageRgb) || installed(kImageLowRes))) {
    return true;
  }
  Placement placement;
  if (!find_placement(args, placement)) return false;
  if (installed(kImageRgb) && is_rgb(args) &&
      !(push_box(placement.box) && push_operand(sys_name(sys::Page)) && run_hook(kImageRgb))) {
    return false;
  }
  // Read after the RGB hook has run, so what that hook changes already counts here. Both hooks may
  // run for one image.
  float threshold = vm->hooks.reals[args.bits == 1 ? kLineWork : kContone];
  // An image of just the threshold's resolution brings no warning, nor does a threshold of 0.
  if (!installed(kImageLowRes) || !(threshold > placement.resolution)) return true;
  return push_real(placement.resolution) && push_integer(args.bits) && push_box(placement.box) &&
         run_hook(kImageLowRes);
}

bool push_font_entry(int key) {
  const ps_object& font = current_gstate->text.font;
  const ps_object* value = font.is(PsType::dict) ? dict_lookup(font, key) : nullptr;
  // A missing entry is pushed as null, so that the hook finds two operands for whatever font.
  return push_operand(value ? *value : ps_null());
}

}  // namespace

bool image_run_hooks(const image_args& args) {
  switch (current_gstate->device_kind) {
    case DeviceKind::page:
      return run_page_hooks(args);
    case DeviceKind::page_selection:
      // A page that is left out brings no warnings, and that is no failure.
      return current_page_skipped() || run_page_hooks(args);
    case DeviceKind::character_cache:
      return !installed(kFontBitmap) || (push_font_entry(sys::FontName) &&
                                         push_font_entry(sys::UniqueID) && run_hook(kFontBitmap));
    default:
      return true;
  }
}

}  // namespace rip
