// Power series over an eighth of the circle, and its symmetries for the rest.
#include "core/halftone/degrees.h"

#include <cmath>
#include <numbers>

namespace rip {
namespace {

constexpr double kRadians = std::numbers::pi / 180;

// 1 - x² / (k (k + 1)) (1 - ...): the cosine for k = 1, the sine over x for k = 2.
double alternating_series(double x, int k) {
  double sum = 1;
  for (int n = k + 18; n >= k; n -= 2) sum = 1 - sum * x * x / (n * (n + 1));
  return sum;
}

double sine_in_first_quarter(double angle) {
  if (angle >= 45) return alternating_series((90 - angle) * kRadians, 1);
  return angle * kRadians * alternating_series(angle * kRadians, 2);
}

// For a slope from 0 to 1.
double arc_tangent(double slope) {
  if (slope == 1) return 45;
  // A quarter of the angle makes the series short.
  for (int i = 0; i < 2; ++i) slope /= 1 + std::sqrt(1 + slope * slope);
  double sum = 0;
  for (int n = 25; n >= 1; n -= 2) sum = 1.0 / n - sum * slope * slope;
  return 4 * slope * sum / kRadians;
}

}  // namespace

double reduce_angle(double angle, double period) {
  double rest = std::fmod(angle, period);
  if (rest < 0) rest += period;
  return rest < period ? rest : 0;
}

double sin_degrees(double angle) {
  double turn = reduce_angle(std::abs(angle), 360);
  double half = turn < 180 ? turn : turn - 180;
  double sine = sine_in_first_quarter(half > 90 ? 180 - half : half);
  return (angle < 0) == (turn < 180) ? -sine : sine;
}

double cos_degrees(double angle) {
  return sin_degrees(90 - reduce_angle(std::abs(angle), 360));
}

double atan2_degrees(double y, double x) {
  double rise = std::abs(y), run = std::abs(x);
  if (rise == 0 && run == 0) return 0;
  double angle = rise <= run ? arc_tangent(rise / run) : 90 - arc_tangent(run / rise);
  if (x < 0) angle = 180 - angle;
  return y < 0 ? reduce_angle(-angle, 360) : angle;
}

}  // namespace rip
