// Steps are fitted to the pixels, and the cell is stretched to go with them.
#include "core/graphics/patterns/cell_geometry.h"

#include <cmath>
#include <utility>

namespace rip {

namespace {

constexpr double kLargest = INT32_MAX;
constexpr double kWhole = 1.0 / 256;  // so near to whole pixels counts as them

// By how much neighbours overlap, so that they leave no gap. Images have rounded edges: with half a
// pixel, the last sample of a long cell would come so near to the next pixel that it begins there.
double overlap_of(double length) {
  constexpr double kLong = 2048;
  return length < 100 ? length * 0.005 : (length < kLong ? 0.5 : 0.49);
}

// The multiple of `unit` nearest to a length, and the matrix entry that makes a step a little
// longer than that.
double fit_length(double length, double unit, double step, double& entry) {
  const double fitted = std::floor(std::trunc(length + unit / 2) / unit) * unit;
  entry = std::copysign((fitted + overlap_of(length)) / step, entry);
  return fitted;
}

// `along` and `across` are the entries of the matrix for one axis of pattern space. Answers the
// step in their order, the first not negative.
ps_point fit_step(double step, double unit, double& along, double& across) {
  step = std::fabs(step);
  const bool opposed = (along < 0) != (across < 0);
  double u = std::fabs(along * step), v = std::fabs(across * step);
  if (double longer = std::max(u, v); longer < unit / 2) {
    u = u / longer * unit;
    v = v / longer * unit;
  }
  u = fit_length(u, unit, step, along);
  v = fit_length(v, unit, step, across);
  return {u, opposed ? -v : v};
}

// Answers false, and changes nothing, where fitted steps would span no area, as those of small or
// skewed cells may.
bool fit_steps(const tiling_keys& keys, double unit, ps_matrix& m, ps_point& x, ps_point& y) {
  ps_matrix fitted = m;
  const ps_point across = fit_step(keys.x_step, unit, fitted.a, fitted.b);
  const ps_point down = fit_step(keys.y_step, unit, fitted.d, fitted.c);
  if (across.x * down.x == across.y * down.y) return false;
  m = fitted;
  x = across;
  y = {down.y, down.x};
  return true;
}

// Tiles begin on whole pixels, so of exact steps of 156.4 some are 157 pixels long. A picture of
// that length would be rounded to 156 and leave a bare line there: it is stretched until it is
// rounded up, unless that would be seen.
void close_gaps(double step, double& along, double& across) {
  constexpr double kRoundedUp = 0.51, kUnseen = 0.01;
  const double length = std::fabs((along + across) * step);
  const double fraction = length - std::floor(length), missing = kRoundedUp - fraction;
  if (fraction < kWhole || fraction >= 0.5 || missing > kUnseen * length) return;
  along *= 1 + missing / length;
  across *= 1 + missing / length;
}

// By how much a cell has to be longer along `step`, as a factor, to reach the next one in a lattice
// that is turned or skewed: tiles are moved to whole pixels both ways, and meet along `edge`.
double reaching_next(ps_point step, ps_point edge) {
  constexpr double kRoundedEdges = 1, kUnseen = 0.05;  // in pixels, and as a share of the cell
  // Across the edge, towards the next cell.
  const double turn =
      std::copysign(1 / std::hypot(edge.x, edge.y), step.y * edge.x - step.x * edge.y);
  const ps_point away = {-edge.y * turn, edge.x * turn};
  auto moved = [](double along, double share) {
    const double whole = share > 0 ? std::ceil(along) : std::floor(along);
    return std::fabs(along - std::round(along)) < kWhole ? 0 : (whole - along) * share;
  };
  const double gap = moved(step.x, away.x) + moved(step.y, away.y) + kRoundedEdges;
  const double longer = gap / (step.x * away.x + step.y * away.y);
  return longer <= kUnseen ? 1 + longer : 1;
}

// Whether cells meet their neighbours, or mean to leave room between them.
bool fills_step(double side, double step) {
  return side > std::fabs(step) * 0.999;
}

void close_turned_gaps(const tiling_keys& keys, ps_point x, ps_point y, ps_matrix& m) {
  if (fills_step(keys.box.x2 - keys.box.x1, keys.x_step)) {
    const double longer = reaching_next(x, y);
    m.a *= longer;
    m.b *= longer;
  }
  if (fills_step(keys.box.y2 - keys.box.y1, keys.y_step)) {
    const double longer = reaching_next(y, x);
    m.c *= longer;
    m.d *= longer;
  }
}

void point_forwards(ps_point& x, ps_point& y) {
  if (x.x < 0) x = {-x.x, -x.y};
  if (y.y < 0) y = {-y.x, -y.y};
}

// The same lattice from steps that run as nearly across and down as they can.
void reduce(ps_point& x, ps_point& y) {
  if (y.y * x.x < std::fabs(y.x * x.y)) {
    std::swap(x, y);
    point_forwards(x, y);
  }
  if (x.x == 0) return;
  const double times = std::trunc(y.x / x.x);
  y = {y.x - times * x.x, y.y - times * x.y};
  const double sign = y.x <= 0 ? 1 : -1;
  const ps_point other = {y.x + sign * x.x, y.y + sign * x.y};
  if (std::fabs(other.x * y.y) < std::fabs(other.y * y.x)) y = other;
}

bool is_upright(ps_point x, ps_point y) {
  return std::fabs(x.y) + std::fabs(y.x) < kWhole || std::fabs(x.x) + std::fabs(y.y) < kWhole;
}

bool in_range(ps_point p) {
  return std::fabs(p.x) <= kLargest && std::fabs(p.y) <= kLargest;
}

void limit(tile_lattice& lattice) {
  auto limit_step = [](ps_point& step, ps_point unit) {
    if (std::fabs(step.x) < 1 && std::fabs(step.y) < 1) step = unit;
    if (!in_range(step)) step = {unit.x * kLargest, unit.y * kLargest};
  };
  if (!in_range(lattice.origin)) lattice.origin = {0, 0};
  limit_step(lattice.x_step, {1, 0});
  limit_step(lattice.y_step, {0, 1});
}

}  // namespace

cell_geometry cell_geometry_of(const tiling_keys& keys, ps_matrix m) {
  constexpr double kNoArea = 1e-5;
  const ps_box& box = keys.box;
  if (!(std::fabs((m.a * m.d - m.b * m.c) * (box.x2 - box.x1) * (box.y2 - box.y1)) >= kNoArea)) {
    return {make_matrix(m.a, m.b, m.c, m.d, 0, 0), {}, 0, 0};
  }
  ps_point x = {m.a * keys.x_step, m.b * keys.x_step}, y = {m.c * keys.y_step, m.d * keys.y_step};
  if (keys.tiling_type != 2) {
    const bool fitted = keys.tiling_type == 3 && fit_steps(keys, 32, m, x, y);
    if (!fitted) fit_steps(keys, 1, m, x, y);
  } else {
    // A box far from the origin stays where it is.
    const ps_point before = transform_point({box.x1, box.y1}, m);
    if (is_upright(x, y)) {
      close_gaps(keys.x_step, m.a, m.b);
      close_gaps(keys.y_step, m.d, m.c);
    } else {
      close_turned_gaps(keys, x, y, m);
    }
    const ps_point after = transform_point({box.x1, box.y1}, m);
    m.tx += before.x - after.x;
    m.ty += before.y - after.y;
  }
  point_forwards(x, y);
  reduce(x, y);

  const ps_box cell = bbox_transform(box, make_matrix(m.a, m.b, m.c, m.d, 0, 0));
  tile_lattice lattice = {x, y, {m.tx + cell.x1, m.ty + cell.y1}};
  limit(lattice);
  return {make_matrix(m.a, m.b, m.c, m.d, -cell.x1, -cell.y1), lattice, cell.x2 - cell.x1,
          cell.y2 - cell.y1};
}

}  // namespace rip
