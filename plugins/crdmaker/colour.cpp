// XYZ, L*a*b*, and adaptation to another white.
#include "plugins/crdmaker/colour.h"

namespace rip::plugin::crdmaker {
namespace {

// Below the knee the cube root gives way to a straight line.
constexpr double kKnee = 0.00885641679036, kKneeRoot = 0.2068965517241;
constexpr double kFoot = 0.13793103448275862;

// Takes a share of the white, so 1 gives 1. Line and root meet at the knee: 7.787 * 0.008856 +
// 0.137931 is 0.2069, which is kKneeRoot.
double compress(double t) {
  return t > kKnee ? std::cbrt(t) : kFoot + 7.787067713033406 * t;
}

// Undoes compress(): its factor is 1 / 7.787067, and the test is on the root's side of the knee.
double expand(double f) {
  return f > kKneeRoot ? f * f * f : (f - kFoot) * 0.12841804346022;
}

struct Cones {
  double p, q, r;
};

Cones cones_of(const Xyz& c) {
  return {0.40024 * c.x + 0.7076 * c.y - 0.08081 * c.z,
          -0.2263 * c.x + 1.16532 * c.y + 0.0457 * c.z, 0.91822 * c.z};
}

}  // namespace

Lab xyz_to_lab(const Xyz& colour, const Xyz& white) {
  const double fx = compress(colour.x / white.x), fy = compress(colour.y),
               fz = compress(colour.z / white.z);
  const double l = colour.y > kKnee ? 116 * fy - 16 : 903.2998547118751 * colour.y;
  return {l, 500 * (fx - fy), 200 * (fy - fz)};
}

Xyz lab_to_xyz(const Lab& colour, const Xyz& white) {
  const double fy = (colour.l + 16) * 0.008620689655172414;
  // Lightness 8 is the knee seen from this side: (8 + 16) / 116 is 0.2069.
  const double y = colour.l <= 8 ? colour.l * 0.001107052098795 : fy * fy * fy;
  return {white.x * expand(fy + 0.002 * colour.a), y, white.z * expand(fy - 0.005 * colour.b)};
}

Xyz von_kries_adapt(const Xyz& source, const Xyz& colour, const Xyz& destination) {
  // Each cone response grows by the ratio of the two whites, so `source` itself lands on
  // `destination`. The source's responses are divisors and must not be 0.
  const Cones from = cones_of(source), to = cones_of(destination), seen = cones_of(colour);
  const double p = seen.p * to.p / from.p, q = seen.q * to.q / from.q, r = seen.r * to.r / from.r;
  return {1.85995 * p - 1.12939 * q + 0.2199 * r, 0.36119 * p + 0.63881 * q, 1.08906 * r};
}

Xyz normalise_white(const Xyz& white) {
  return {white.x / white.y, 1, white.z / white.y};
}

bool is_usable_white(const Xyz& white) {
  // Written as a negation so that NaN is refused too, before anything is divided by Y.
  if (!(white.y > 0)) return false;
  const Xyz normal = normalise_white(white);
  const Cones cones = cones_of(normal);
  const auto is_moderate = [](double value) { return value > 0.01 && value < 100; };
  return is_moderate(normal.x) && is_moderate(cones.p) && is_moderate(cones.q) &&
         is_moderate(cones.r);
}

}  // namespace rip::plugin::crdmaker
