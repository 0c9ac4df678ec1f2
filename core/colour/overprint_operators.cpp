// Whether colours leave the inks alone that they lack.
#include "core/graphics/gstate.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip::op {

// Sets and reads the overprint flag and mode of the current graphics state; setoverprint writes
// both flag entries alike, so entry 0 can answer for both.
bool setoverprint() {
  bool overprint;
  if (!pop_boolean(overprint)) return false;
  current_gstate->colour.overprint[0] = current_gstate->colour.overprint[1] = overprint;
  return true;
}
bool currentoverprint() {
  return push_boolean(current_gstate->colour.overprint[0]);
}

bool setoverprintmode() {
  gstate_colour& colour = current_gstate->colour;
  if (!pop_boolean(colour.requested_overprint_mode)) return false;
  // The request is kept even when it is ignored, and currentoverprintmode reports that.
  if (!vm->user.IgnoreOverprintMode) colour.overprint_mode = colour.requested_overprint_mode;
  return true;
}
bool currentoverprintmode() {
  return push_boolean(current_gstate->colour.requested_overprint_mode);
}

}  // namespace rip::op
