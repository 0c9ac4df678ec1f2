// The parts of the page that are to be trapped, each with its own parameters.
#pragma once

#include <deque>

#include "core/graphics/paths/path.h"
#include "core/separation/trapping/trap_params.h"

namespace rip {

struct trap_zone {
  path_record path;  // in device space; its inside by the nonzero rule
  float flatness;
  trap_settings settings;
};

// The newest first, which is the one that rules where they overlap; the default zone is the last.
const std::deque<trap_zone>& trap_zones();
// Of them all, in points.
float widest_trap();

// At start-up: the memory of the paths is gone.
void trap_zones_init();
// For another device, or another job.
void trapzone_list_free();
// A page begins: it has a default zone if the parameters in force say so.
[[nodiscard]] bool trap_default_zone_renew();

}  // namespace rip
