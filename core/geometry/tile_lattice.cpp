// Finding the tiles of a window, and the brick of a lattice.
#include "core/geometry/tile_lattice.h"

#include <cmath>
#include <utility>

#include "core/geometry/vectors.h"

namespace rip {

namespace {

// Finds where a pattern's cell has to be painted, in one of two ways. brick() reduces steps of
// whole pixels to a brick wall that can be looked up by pixel, and gives null where the steps
// don't suit. TileWalk visits the tiles one by one: next_row() comes first and sets the range of i
// that next_tile() then uses up, until next_row() returns false.
struct WholeStep {
  int64_t x, y;
};

}  // namespace

double tile_lattice::area() const {
  return std::fabs(cross(x_step, y_step));
}

// Euclid's algorithm on the steps, until one of them is level.
std::optional<lattice_brick> tile_lattice::brick() const {
  constexpr double kLargest = 1 << 18;
  constexpr int64_t kHighest = 1024;
  for (double v : {x_step.x, x_step.y, y_step.x, y_step.y}) {
    if (v != std::trunc(v) || std::fabs(v) > kLargest) return {};
  }
  // Without an area the reduction would end with a width or a height of 0, and the shift is
  // divided by the width.
  if (area() == 0 || area() > kLargest) return {};
  WholeStep level = {int64_t(x_step.x), int64_t(x_step.y)};
  WholeStep down = {int64_t(y_step.x), int64_t(y_step.y)};
  // Each round keeps the lattice and its area. Steps (4,2) and (1,3), area 10, become (-3,1) and
  // (4,2), then (10,0) and (-3,1): width 10, height 1, shift 7.
  while (level.y != 0) {
    int64_t times = down.y / level.y;
    down = std::exchange(level, {down.x - times * level.x, down.y - times * level.y});
  }
  if (down.y < 0) down = {-down.x, -down.y};
  if (down.y > kHighest) return {};
  const int64_t width = std::abs(level.x);
  return lattice_brick{int32_t(width), int32_t(down.y), int32_t((down.x % width + width) % width)};
}

TileWalk::TileWalk(const tile_lattice& lattice, const pixel_box& cell, const pixel_box& window)
    : lattice_(lattice),
      whole_{std::floor(lattice.origin.x + kPixelSlack),
             std::floor(lattice.origin.y + kPixelSlack)} {
  // A cell over 0..9 touches a window over 100..199 when it is moved by 91 to 199; with whole_ at
  // 0, reach_ runs from 91 to 200.
  reach_ = {double(window.x1) - cell.x2 - whole_.x, double(window.y1) - cell.y2 - whole_.y,
            window.x2 + 1.0 - cell.x1 - whole_.x, window.y2 + 1.0 - cell.y1 - whole_.y};
  const double area = cross(lattice.x_step, lattice.y_step);
  auto row_of = [&](double x, double y) { return cross(lattice.x_step, {x, y}) / area; };
  const double left = reach_.x1 - 1, top = reach_.y1 - 1;  // for the origin's fraction
  auto [first, last] = std::minmax({row_of(left, top), row_of(reach_.x2, top),
                                    row_of(left, reach_.y2), row_of(reach_.x2, reach_.y2)});
  // One row early, since next_row() counts up before it looks.
  j_ = std::floor(first) - 1;
  last_j_ = std::ceil(last);
}

// Generously: each tile is looked at by itself.
void TileWalk::narrow_row(double start, double step, double low, double high) {
  if (step == 0) {
    // With no step the whole row has this coordinate: either none of its tiles count, or this axis
    // sets no limit.
    if (start < low - 1 || start > high) last_i_ = -HUGE_VAL;
    return;
  }
  auto [first, last] = std::minmax({(low - 1 - start) / step, (high - start) / step});
  i_ = std::max(i_, std::floor(first));
  last_i_ = std::min(last_i_, std::ceil(last));
}

bool TileWalk::next_row() {
  if (++j_ > last_j_) return false;
  i_ = -HUGE_VAL;
  last_i_ = HUGE_VAL;
  narrow_row(j_ * lattice_.y_step.x, lattice_.x_step.x, reach_.x1, reach_.x2);
  narrow_row(j_ * lattice_.y_step.y, lattice_.x_step.y, reach_.y1, reach_.y2);
  return true;
}

bool TileWalk::next_tile(int32_t& dx, int32_t& dy) {
  const ps_point fraction = {lattice_.origin.x + kPixelSlack - whole_.x,
                             lattice_.origin.y + kPixelSlack - whole_.y};
  while (i_ <= last_i_) {
    const double i = i_++;
    double x = std::floor(i * lattice_.x_step.x + j_ * lattice_.y_step.x + fraction.x);
    double y = std::floor(i * lattice_.x_step.y + j_ * lattice_.y_step.y + fraction.y);
    // The limits of i were rounded outwards, so the exact test is made here.
    if (x < reach_.x1 || x >= reach_.x2 || y < reach_.y1 || y >= reach_.y2) continue;
    dx = static_cast<int32_t>(x + whole_.x);
    dy = static_cast<int32_t>(y + whole_.y);
    return true;
  }
  return false;
}

}  // namespace rip
