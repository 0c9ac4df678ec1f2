// Arithmetic of transformations. Products and inverses skip terms that the kinds say are 0, so that
// a scaled page never sees rounding noise in its zero entries.
#include "core/geometry/matrix.h"

#include <algorithm>
#include <cmath>

namespace rip {

namespace {

double nearest_whole(double v) {
  return v < 0 ? std::ceil(v - 0.5) : std::floor(v + 0.5);
}

// Snaps to the simplest fraction closer than the tolerance, if there is one.
void snap(double& v, int largest_denominator, double tolerance) {
  for (int n = 1; n <= largest_denominator; ++n) {
    double fraction = nearest_whole(n * v) / n;
    if (std::fabs(v - fraction) < tolerance) {
      v = fraction;
      return;
    }
  }
}

void snap_entries(ps_matrix& m, int largest_denominator, double linear, double translation) {
  if (m.kind & 1) {
    snap(m.a, largest_denominator, linear);
    snap(m.d, largest_denominator, linear);
  }
  if (m.kind & 2) {
    snap(m.b, largest_denominator, linear);
    snap(m.c, largest_denominator, linear);
  }
  snap(m.tx, largest_denominator, translation);
  snap(m.ty, largest_denominator, translation);
  matrix_set_kind(m);
}

}  // namespace

ps_box bbox_transform(const ps_box& box, const ps_matrix& m) {
  ps_point corners[4] = {transform_point({box.x1, box.y1}, m), transform_point({box.x2, box.y2}, m),
                         transform_point({box.x2, box.y1}, m),
                         transform_point({box.x1, box.y2}, m)};
  int count = m.kind == kGeneral ? 4 : 2;  // the other two add nothing
  ps_box out{corners[0].x, corners[0].y, corners[0].x, corners[0].y};
  for (int i = 1; i < count; ++i) {
    out.x1 = std::min(out.x1, corners[i].x);
    out.y1 = std::min(out.y1, corners[i].y);
    out.x2 = std::max(out.x2, corners[i].x);
    out.y2 = std::max(out.y2, corners[i].y);
  }
  return out;
}

void matrix_mult(const ps_matrix& a, const ps_matrix& b, ps_matrix& result) {
  ps_matrix r{0, 0, 0, 0, 0, 0, 0};
  if (b.kind & 1) {
    if (a.kind & 1) r.a = a.a * b.a, r.d = a.d * b.d;
    if (a.kind & 2) r.b = a.b * b.d, r.c = a.c * b.a;
  }
  if (b.kind & 2) {
    if (a.kind & 1) r.b += a.a * b.b, r.c += a.d * b.c;
    if (a.kind & 2) r.a += a.b * b.c, r.d += a.c * b.b;
  }
  ps_point origin = b.kind ? transform_point({a.tx, a.ty}, b) : ps_point{b.tx, b.ty};
  r.tx = origin.x;
  r.ty = origin.y;
  matrix_set_kind(r);
  result = r;
}

bool matrix_inverse(const ps_matrix& m, ps_matrix& result) {
  double tx = m.tx, ty = m.ty;
  switch (m.kind) {
    case kNoLinearPart:
      return false;
    case kDiagonal:
      if (m.a == 0 || m.d == 0) return false;
      result = {1 / m.a, 0, 0, 1 / m.d, -tx / m.a, -ty / m.d, kDiagonal};
      return true;
    case kAntiDiagonal:
      if (m.b == 0 || m.c == 0) return false;
      result = {0, 1 / m.c, 1 / m.b, 0, -ty / m.b, -tx / m.c, kAntiDiagonal};
      return true;
    default: {
      double det = m.a * m.d - m.b * m.c;
      if (det == 0) return false;
      result = {m.d / det,
                -m.b / det,
                -m.c / det,
                m.a / det,
                (m.c * ty - m.d * tx) / det,
                (m.b * tx - m.a * ty) / det,
                kGeneral};
      return true;
    }
  }
}

void matrix_clean(ps_matrix& m) {
  snap_entries(m, 2, 1e-6, 1e-3);
}

void matrix_snap_rational(ps_matrix& m, int largest_denominator) {
  double tolerance = 1.0 / largest_denominator;
  snap_entries(m, largest_denominator, tolerance, tolerance);
}

bool matrix3_invert(const double (&m)[9], double (&result)[9]) {
  double c0 = m[4] * m[8] - m[5] * m[7];
  double c1 = m[5] * m[6] - m[3] * m[8];
  double c2 = m[3] * m[7] - m[4] * m[6];
  double det = m[0] * c0 + m[1] * c1 + m[2] * c2;
  if (!(std::fabs(det) >= 1e-5)) return false;
  result[0] = c0 / det;
  result[1] = (m[2] * m[7] - m[1] * m[8]) / det;
  result[2] = (m[1] * m[5] - m[2] * m[4]) / det;
  result[3] = c1 / det;
  result[4] = (m[0] * m[8] - m[2] * m[6]) / det;
  result[5] = (m[2] * m[3] - m[0] * m[5]) / det;
  result[6] = c2 / det;
  result[7] = (m[1] * m[6] - m[0] * m[7]) / det;
  result[8] = (m[0] * m[4] - m[1] * m[3]) / det;
  return true;
}

}  // namespace rip
