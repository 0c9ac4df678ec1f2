// The system parameters that tune halftone screens.
#pragma once

#include "core/interp/parameters/parameters.h"

namespace rip {

// After a change of one of these the current halftone is set up anew.
bool is_screening_param(int system_name);

[[nodiscard]] bool set_screen_levels(const ps_object& value);
[[nodiscard]] bool get_screen_levels(ps_object& value);
[[nodiscard]] bool set_screen_angles(const ps_object& value);
[[nodiscard]] bool get_screen_angles(ps_object& value);
[[nodiscard]] bool set_detect_screen_angles(const ps_object& value);
[[nodiscard]] bool get_detect_screen_angles(ps_object& value);
[[nodiscard]] bool set_override_angle(const ps_object& value);
[[nodiscard]] bool set_override_spot_function(const ps_object& value);
[[nodiscard]] bool get_override_spot_function(ps_object& value);
[[nodiscard]] bool set_override_spot_function_name(const ps_object& value);
[[nodiscard]] bool set_max_screen_table(const ps_object& value);
[[nodiscard]] bool get_max_screen_table(ps_object& value);

// To the nearest multiple of 15 below 90, so that equal screens compare equal.
double screen_angle_normalise(double angle);

}  // namespace rip
