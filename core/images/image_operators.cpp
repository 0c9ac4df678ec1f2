// `image`, `colorimage` and `imagemask`.
#include "core/dl/device_operations.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/gstate.h"
#include "core/graphics/painting_stats.h"
#include "core/graphics/paths/charpath.h"
#include "core/images/image_args.h"
#include "core/images/image_filtering.h"
#include "core/images/image_warnings.h"
#include "core/images/samples_ahead.h"
#include "core/interp/errors.h"
#include "core/interp/low_memory.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"

namespace rip {

namespace {

// What is kept as a stencil has no colours of its own.
bool device_takes_colors() {
  DeviceKind kind = current_gstate->device_kind;
  return kind != DeviceKind::pattern_variant &&
         (kind != DeviceKind::character_cache || charpath_collecting);
}

bool try_image_operator(ps_stack& stack, int name, SamplesAhead& ahead) {
  if (!end_vignette_run()) return false;
  if (name != sys::imagemask && !device_takes_colors()) return raise_error(PsError::undefined);
  int temporaries = temporary_stack.count();
  image_args args, mask;
  bool done = image_read_arguments(stack, name, args, mask) && ahead.look(stack, args) &&
              image_run_hooks(args) && image_filtering_setup(args);
  if (done) {
    stats_count_cell_image(args.is_mask());
    done = device_ops.image(stack, args);
  }
  pop_objects(std::max(temporary_stack.count() - temporaries, 0), temporary_stack);
  return done;
}

// It can begin again until it takes its operands, which is before it reads any data but those that
// are held.
bool run_image_operator(ps_stack& stack, int name) {
  const int operands = stack.count();
  SamplesAhead ahead;
  return try_image_operator(stack, name, ahead) ||
         (stack.count() == operands && regain_memory() && try_image_operator(stack, name, ahead));
}

}  // namespace

bool image_from_stack(ps_stack& stack) {
  return run_image_operator(stack, sys::image);
}

bool imagemask_from_stack(ps_stack& stack) {
  return run_image_operator(stack, sys::imagemask);
}

namespace op {

bool image() {
  return image_from_stack(operand_stack);
}

bool colorimage() {
  return run_image_operator(operand_stack, sys::colorimage);
}

bool imagemask() {
  return imagemask_from_stack(operand_stack);
}

}  // namespace op
}  // namespace rip
