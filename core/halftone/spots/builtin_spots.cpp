// The formulas of the dot shapes. Pixels with higher values stay ink for longer.
#include "core/halftone/spots/builtin_spots.h"

#include <algorithm>
#include <cmath>

#include "core/halftone/degrees.h"

namespace rip {

// A pixel's place in a cell that spans 2n each way.
struct spot_place {
  // Callers give just these three; the members below are worked out from them, so they must stay
  // declared after them. n must not be 0, as s divides by it.
  double x, y, n;
  double ax = std::abs(x), ay = std::abs(y), s = 1 / n;

  // Squared distances, with a weight for each direction: from the middle, from the nearest corner.
  double inner(double wx, double wy) const { return (wx * (x * x) + wy * (y * y)) * (s * s); }
  // Taking n from the absolute values folds the four corners into one: 0 at a corner, 2 in the
  // middle with weights of 1.
  double outer(double wx, double wy) const {
    return (wx * ((ax - n) * (ax - n)) + wy * ((ay - n) * (ay - n))) * (s * s);
  }
  double sum(double wx, double wy) const { return (wx * ax + wy * ay) * s; }
  // x * s runs from -1 to 1, so 180 degrees make one full wave across the cell and 360 make two.
  double waves(double x_degrees, double y_degrees) const {
    return (sin_degrees(x_degrees * x * s) + sin_degrees(y_degrees * y * s)) / 2;
  }
};

namespace {

double euclidean(const spot_place& p) {
  // The inside of the diamond gets 0 to 1 and the outside -1 to 0, so the inside ranks first. At
  // (n/2, n/2) the value drops from 0.5 to -0.5.
  return p.ax + p.ay <= p.n ? 1 - p.inner(1, 1) : p.outer(1, 1) - 1;
}

double elliptical_p(const spot_place& p) {
  double t = 4 * p.ay + 3 * p.ax;
  // The bands must not overlap: the ellipse gives 1 to 0.75, the slope between 0.5 to -0.5, and
  // the corners -0.75 to -1.
  if (t < 3 * p.n) return 1 - p.inner(1, 1.77777777) / 4;
  return t > 4 * p.n ? p.outer(1, 1.77777777) / 4 - 1 : 3.5 - t * p.s;
}

double diamond(const spot_place& p) {
  // Three falling bands: at least 0.4375 inside, then about 0.36 to -0.2, then below -0.4 towards
  // the corners.
  if (p.sum(1, 1) <= 0.75) return 1 - p.inner(1, 1);
  return p.sum(1, 1) <= 1.23 ? 1 - p.sum(0.85, 1) : p.outer(1, 1) - 1;
}

double ellipse(const spot_place& p) {
  double w = p.sum(4, 3);
  if (w < 3) return 1 - p.inner(1, 1.77777777) / 4;
  // This is zero at ay = 0.75n, so the lowest value, -1, lies at (n, 0.75n), while the corner gets
  // about -0.97.
  double rest = 1 - 1.33333333 * p.ay * p.s;
  return w > 4 ? (p.outer(1, 0) + rest * rest) / 4 - 1 : 3.5 - w;
}

double ellipse_b(const spot_place& p) {
  return 1 - std::sqrt(p.inner(1, 0.625));
}

double inverted_ellipse_b(const spot_place& p) {
  return std::sqrt(p.inner(1, 0.625)) - 1;
}

double parabolas(const spot_place& p) {
  auto along = [n = p.n](double place) {
    double w = 4 * place > 2 * n ? 4 * n - 4 * place : 4 * place;
    return w < n ? n * n - w * w : (2 * n - w) * (2 * n - w) - n * n;
  };
  // along() yields multiples of n squared, which s * s takes out again.
  return -(along(p.x) + along(p.y)) * (p.s * p.s) / 2;
}

constexpr builtin_spot kSpots[] = {
    {"Round", [](const spot_place& p) { return 1 - p.inner(1, 1); }},
    {"Euclidean", euclidean},
    {"Elliptical1",
     [](const spot_place& p) {
       return p.ax + p.ay <= p.n ? 1 - p.inner(0.524377, 1) : p.outer(0.524377, 1) - 1;
     }},
    {"Elliptical2", [](const spot_place& p) { return 1 - p.inner(0.524377, 1); }},
    {"Line", [](const spot_place& p) { return 1 - p.sum(1, 0); }},
    {"Line90", [](const spot_place& p) { return 1 - p.sum(0, 1); }},
    {"Square1",
     [](const spot_place& p) {
       // The tiny signed terms part pixels that would tie: with n = 10, (5, 0) sums to 5.0005 and
       // (0, 5) to 5.00055, so the first ranks higher.
       return 1 - 0.33 * (p.ax + p.ay + 0.0001 * p.x + 0.00011 * p.y) * p.s;
     }},
    {"Square2", [](const spot_place& p) { return std::min(p.ax, p.ay) * p.s; }},
    {"EllipticalQ1",
     [](const spot_place& p) {
       // Here the middle is lowest, at -1, and the corners highest, at 1.
       return p.sum(1.16, 1) <= 1 ? p.inner(0.33333333, 1) - 1 : 1 - p.outer(0.33333333, 1);
     }},
    {"EllipticalQ2", [](const spot_place& p) { return 1 - p.inner(0.4, 1); }},
    {"EllipticalP", elliptical_p},
    {"Rhomboid", [](const spot_place& p) { return 1 - p.sum(0.93, 1.07); }},
    {"InvertedSimpleDot", [](const spot_place& p) { return p.inner(1, 1) - 1; }},
    {"Diamond", diamond},
    {"Ellipse", ellipse},
    {"EllipseA", [](const spot_place& p) { return 1 - p.inner(1, 0.9); }},
    {"InvertedEllipseA", [](const spot_place& p) { return p.inner(1, 0.9) - 1; }},
    {"EllipseB", ellipse_b},
    {"InvertedEllipseB", inverted_ellipse_b},
    {"EllipseB2", ellipse_b},
    {"InvertedEllipseB2", inverted_ellipse_b},
    {"EllipseC", [](const spot_place& p) { return 1 - p.inner(0.9, 1); }},
    {"InvertedEllipseC", [](const spot_place& p) { return p.inner(0.9, 1) - 1; }},
    {"EllipseCAdobe", parabolas},
    {"LineAdobe", [](const spot_place& p) { return -p.ay * p.s; }},
    {"LineX", [](const spot_place& p) { return p.x * p.s; }},
    {"LineY", [](const spot_place& p) { return p.y * p.s; }},
    {"Square", [](const spot_place& p) { return -std::max(p.ax, p.ay) * p.s; }},
    {"Cross", [](const spot_place& p) { return -std::min(p.ax, p.ay) * p.s; }},
    {"RhomboidAdobe", [](const spot_place& p) { return p.sum(0.45, 0.5); }},
    {"DoubleDot", [](const spot_place& p) { return p.waves(360, 360); }},
    {"InvertedDoubleDot", [](const spot_place& p) { return -p.waves(360, 360); }},
    {"CosineDot",
     [](const spot_place& p) {
       return (cos_degrees(180 * p.x * p.s) + cos_degrees(180 * p.y * p.s)) / 2;
     }},
    {"Double", [](const spot_place& p) { return p.waves(180, 360); }},
    {"InvertedDouble", [](const spot_place& p) { return -p.waves(180, 360); }},
    {"EuclideanAdobe", euclidean},
};

}  // namespace

std::span<const builtin_spot> builtin_spot_table() {
  return kSpots;
}

int builtin_spot_index(std::string_view name) {
  // The match is exact, case included. With no match the pointer is the end of the table, which
  // must not be read.
  const builtin_spot* found = std::ranges::find(kSpots, name, &builtin_spot::name);
  return found == std::end(kSpots) ? -1 : static_cast<int>(found - kSpots);
}

spot_formula builtin_spot_formula(std::string_view name) {
  int index = builtin_spot_index(name);
  return index < 0 ? nullptr : kSpots[index].formula;
}

// y weighs twenty times as much as x, so dots stretch along x: (n, 0) still has 0.95, but (0, n)
// has 0.
double chain_spot(const spot_place& p) {
  return 1 - p.inner(0.05, 1);
}

double builtin_spot_value(spot_formula formula, int64_t x, int64_t y, int64_t n) {
  // The formula is called unchecked, so a null from the lookup must be caught before this.
  return formula({double(x), double(y), double(n)});
}

}  // namespace rip
