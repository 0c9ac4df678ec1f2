// Looking for the supercell that comes nearest to a ruling and an angle, and for the ruling near
// the one asked for at which the screens of all plates agree.
#pragma once

#include "core/halftone/screen_cell.h"

namespace rip {

struct device_resolution {
  double x, y;  // pixels an inch
  bool operator==(const device_resolution&) const = default;
};

// The cell of whole pixels that is nearest to `multiplier` dots a side. False when it is too large
// for any use. It has no pixels when the ruling is too fine.
[[nodiscard]] bool screen_cell_from_frequency(device_resolution resolution, double frequency,
                                              double angle, int32_t multiplier, screen_cell& cell);

struct found_screen {
  double frequency = 0, angle = 0;  // to compute the cell for
  double achieved_frequency = 0, achieved_angle = 0;
  double deviated_frequency = 0;  // the ruling of the set
  int32_t multiplier = 1;
  int64_t pixels = 0;
};

// What the search would find for these, before it looks any further. The angle is at most 45.
found_screen measure_screen(device_resolution resolution, double frequency, double angle,
                            int32_t multiplier);

// Whether it is the screen that lies between the others in angle and is set off by its ruling, and
// which ruling that starts from.
enum class ZeroAdjust : int32_t { from_request = -1, none = 0, from_set = 1 };

// By the screening parameters. False after VMerror, which is raised when ScreenWithinTolerance is
// not met, and when the job is to stop.
[[nodiscard]] bool accurate_screen_find(device_resolution resolution, double frequency,
                                        double angle, ZeroAdjust zero, found_screen& found);

}  // namespace rip
