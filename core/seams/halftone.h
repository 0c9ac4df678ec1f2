// Screens: not built. Every raster is painted in whole tint levels; halftone dictionaries are kept
// in the graphics state and given back.
#pragma once

#include "core/interp/names.h"

namespace rip {

struct gstate_record;

[[nodiscard]] inline bool reinstall_current_halftone(gstate_record* /*gstate*/) {
  return true;
}
// After another graphics state has become current: its screen becomes the one in force.
[[nodiscard]] inline bool halftone_follow_gstate(gstate_record* /*gstate*/) {
  return true;
}
[[nodiscard]] inline bool halftone_caching_progress_tick() {
  return true;
}

}  // namespace rip
