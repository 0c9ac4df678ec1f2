// Sines and arc tangents in degrees, by arithmetic alone. The last bit of a sine decides which of
// two pixels a dot takes first, and that must not depend on a machine's library.
#pragma once

namespace rip {

double sin_degrees(double angle);
double cos_degrees(double angle);
// From 0 up to 360; 0 for the origin.
double atan2_degrees(double y, double x);
// From 0 up to, but not including, `period`.
double reduce_angle(double angle, double period);

}  // namespace rip
