// Telling whether a path is a rectangle of whole pixels, which the display list paints and clips
// without looking at edges.
#include <algorithm>
#include <cmath>

#include "core/graphics/clip.h"

namespace rip {

namespace {

constexpr double kNear = 1e-5;

bool same(double p, double q) {
  return std::fabs(p - q) < kNear;
}
bool same(int32_t p, int32_t q) {
  return p == q;
}

// Edges along the axes, the first one upright or level.
template <typename Value>
bool corners_square(const Value (&x)[4], const Value (&y)[4]) {
  return (same(x[0], x[1]) && same(y[1], y[2]) && same(x[2], x[3]) && same(y[3], y[0])) ||
         (same(y[0], y[1]) && same(x[1], x[2]) && same(y[2], y[3]) && same(x[3], x[0]));
}

bool is_close(const path_segment* s) {
  return s && (s->type == seg_closepath || s->type == seg_implicit_close);
}

// The corners of a closed subpath of up to four lines, or of five that end where they began. A
// point or a line repeats its last corner.
bool read_corners(const subpath_record& subpath, double (&x)[4], double (&y)[4]) {
  const path_segment* s = subpath.first;
  int count = 0;
  do {
    x[count] = s->x;
    y[count] = s->y;
    ++count;
    s = s->next;
  } while (s && s->type == seg_lineto && count < 4);
  if (s && s->type == seg_lineto) {
    bool back =
        (device_pixel(s->x) == device_pixel(x[0]) && device_pixel(s->y) == device_pixel(y[0])) ||
        (same(s->x, x[0]) && same(s->y, y[0]));
    if (!back) return false;
    s = s->next;
  }
  if (!is_close(s)) return false;
  for (; count < 4; ++count) {
    x[count] = x[count - 1];
    y[count] = y[count - 1];
  }
  return true;
}

}  // namespace

bool path_device_rectangle(const path_record& path, pixel_box* box, bool* small) {
  pixel_box found{0, 0, 0, 0};
  if (const subpath_record* subpath = path.first_subpath) {
    // A moveto behind the rectangle paints nothing.
    if (subpath->next && (subpath->next->next || subpath->next->first->next)) return false;
    double x[4], y[4];
    if (!read_corners(*subpath, x, y)) return false;
    int32_t px[4], py[4];
    for (int i = 0; i < 4; ++i) {
      px[i] = device_pixel(x[i]);
      py[i] = device_pixel(y[i]);
    }
    if (!corners_square(px, py) && !corners_square(x, y)) return false;
    found = {std::min(px[0], px[2]), std::min(py[0], py[2]), std::max(px[0], px[2]),
             std::max(py[0], py[2])};
  }
  if (box) *box = found;
  if (small) {
    *small = int64_t{found.x2} - found.x1 <= 65535 && int64_t{found.y2} - found.y1 <= 65535;
  }
  return true;
}

}  // namespace rip
