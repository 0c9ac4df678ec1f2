// The formulas of the dot shapes. Pixels with higher values stay ink for longer.
#include "core/halftone/spots/builtin_spots.h"

#include <algorithm>
#include <cmath>

#include "core/halftone/degrees.h"

namespace rip {
namespace {

constexpr builtin_spot kSpots[] = {
    {"Round", 1},
    {"Euclidean", 2},
    {"Elliptical1", 3},
    {"Elliptical2", 4},
    {"Line", 5},
    {"Line90", 6},
    {"Square1", 7},
    {"Square2", 8},
    {"EllipticalQ1", 9},
    {"EllipticalQ2", 10},
    {"EllipticalP", 11},
    {"Rhomboid", 12},
    {"InvertedSimpleDot", 13},
    {"Diamond", 14},
    {"Ellipse", 15},
    {"EllipseA", 16},
    {"InvertedEllipseA", 17},
    {"EllipseB", 18},
    {"InvertedEllipseB", 19},
    {"EllipseB2", 18},
    {"InvertedEllipseB2", 19},
    {"EllipseC", 20},
    {"InvertedEllipseC", 21},
    {"EllipseCAdobe", 22},
    {"LineAdobe", 23},
    {"LineX", 24},
    {"LineY", 25},
    {"Square", 26},
    {"Cross", 27},
    {"RhomboidAdobe", 28},
    {"DoubleDot", 29},
    {"InvertedDoubleDot", 30},
    {"CosineDot", 31},
    {"Double", 32},
    {"InvertedDouble", 33},
    {"EuclideanAdobe", 2},
};

// A pixel's place in a cell that spans 2n each way.
struct Place {
  double x, y, n;
  double ax = std::abs(x), ay = std::abs(y), s = 1 / n;

  // Squared distances, with a weight for each direction: from the middle, from the nearest corner.
  double inner(double wx, double wy) const { return (wx * (x * x) + wy * (y * y)) * (s * s); }
  double outer(double wx, double wy) const {
    return (wx * ((ax - n) * (ax - n)) + wy * ((ay - n) * (ay - n))) * (s * s);
  }
  double sum(double wx, double wy) const { return (wx * ax + wy * ay) * s; }
  double waves(double x_degrees, double y_degrees) const {
    return (sin_degrees(x_degrees * x * s) + sin_degrees(y_degrees * y * s)) / 2;
  }
};

double elliptical_p(const Place& p) {
  double t = 4 * p.ay + 3 * p.ax;
  if (t < 3 * p.n) return 1 - p.inner(1, 1.77777777) / 4;
  return t > 4 * p.n ? p.outer(1, 1.77777777) / 4 - 1 : 3.5 - t * p.s;
}

double diamond(const Place& p) {
  if (p.sum(1, 1) <= 0.75) return 1 - p.inner(1, 1);
  return p.sum(1, 1) <= 1.23 ? 1 - p.sum(0.85, 1) : p.outer(1, 1) - 1;
}

double ellipse(const Place& p) {
  double w = p.sum(4, 3);
  if (w < 3) return 1 - p.inner(1, 1.77777777) / 4;
  double rest = 1 - 1.33333333 * p.ay * p.s;
  return w > 4 ? (p.outer(1, 0) + rest * rest) / 4 - 1 : 3.5 - w;
}

double parabolas(const Place& p) {
  auto along = [n = p.n](double place) {
    double w = 4 * place > 2 * n ? 4 * n - 4 * place : 4 * place;
    return w < n ? n * n - w * w : (2 * n - w) * (2 * n - w) - n * n;
  };
  return -(along(p.x) + along(p.y)) * (p.s * p.s) / 2;
}

}  // namespace

std::span<const builtin_spot> builtin_spot_table() {
  return kSpots;
}

int builtin_spot_index(std::string_view name) {
  const builtin_spot* found = std::ranges::find(kSpots, name, &builtin_spot::name);
  return found == std::end(kSpots) ? -1 : static_cast<int>(found - kSpots);
}

int builtin_spot_number(std::string_view name) {
  int index = builtin_spot_index(name);
  return index < 0 ? kNoFormula : kSpots[index].number;
}

double builtin_spot_value(int number, int64_t x, int64_t y, int64_t n) {
  const Place p = {double(x), double(y), double(n)};
  bool inside = p.ax + p.ay <= p.n;
  // clang-format off
  switch (number) {
    case 1: return 1 - p.inner(1, 1);
    case 2: return inside ? 1 - p.inner(1, 1) : p.outer(1, 1) - 1;
    case 3: return inside ? 1 - p.inner(0.524377, 1) : p.outer(0.524377, 1) - 1;
    case 4: return 1 - p.inner(0.524377, 1);
    case 5: return 1 - p.sum(1, 0);
    case 6: return 1 - p.sum(0, 1);
    case 7: return 1 - 0.33 * (p.ax + p.ay + 0.0001 * p.x + 0.00011 * p.y) * p.s;
    case 8: return std::min(p.ax, p.ay) * p.s;
    case 9: return p.sum(1.16, 1) <= 1 ? p.inner(0.33333333, 1) - 1 : 1 - p.outer(0.33333333, 1);
    case 10: return 1 - p.inner(0.4, 1);
    case 11: return elliptical_p(p);
    case 12: return 1 - p.sum(0.93, 1.07);
    case 13: return p.inner(1, 1) - 1;
    case 14: return diamond(p);
    case 15: return ellipse(p);
    case 16: return 1 - p.inner(1, 0.9);
    case 17: return p.inner(1, 0.9) - 1;
    case 18: return 1 - std::sqrt(p.inner(1, 0.625));
    case 19: return std::sqrt(p.inner(1, 0.625)) - 1;
    case 20: return 1 - p.inner(0.9, 1);
    case 21: return p.inner(0.9, 1) - 1;
    case 22: return parabolas(p);
    case 23: return -p.ay * p.s;
    case 24: return p.x * p.s;
    case 25: return p.y * p.s;
    case 26: return -std::max(p.ax, p.ay) * p.s;
    case 27: return -std::min(p.ax, p.ay) * p.s;
    case 28: return p.sum(0.45, 0.5);
    case 29: return p.waves(360, 360);
    case 30: return -p.waves(360, 360);
    case 31: return (cos_degrees(180 * p.x * p.s) + cos_degrees(180 * p.y * p.s)) / 2;
    case 32: return p.waves(180, 360);
    case 33: return -p.waves(180, 360);
    case kChainFormula: return 1 - p.inner(0.05, 1);
    default: return 0;
  }
  // clang-format on
}

}  // namespace rip
