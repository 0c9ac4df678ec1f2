// Transformations of the plane: what the CTM, fonts, patterns and images are placed by.
#pragma once

#include <cstdint>

#include "core/geometry/points.h"

namespace rip {

// x' = a x + c y + tx, y' = b x + d y + ty. Points are rows, so A x B applies A first.
struct ps_matrix {
  double a = 1;
  double b = 0;
  double c = 0;
  double d = 1;
  double tx = 0;
  double ty = 0;
  // Which linear entries are not exactly 0: bit 0 for a or d, bit 1 for b or c. Code skips terms by
  // it, so whoever writes entries calls matrix_set_kind.
  uint32_t kind = 1;

  bool operator==(const ps_matrix&) const = default;
};

enum MatrixKind : uint32_t { kNoLinearPart, kDiagonal, kAntiDiagonal, kGeneral };

inline void matrix_set_kind(ps_matrix& m) {
  m.kind = (m.a != 0 || m.d != 0 ? 1u : 0u) | (m.b != 0 || m.c != 0 ? 2u : 0u);
}
inline ps_matrix make_matrix(double a, double b, double c, double d, double tx, double ty) {
  ps_matrix m{a, b, c, d, tx, ty, 0};
  matrix_set_kind(m);
  return m;
}

// A vector turned and scaled, then a point, which is moved as well.
inline ps_point transform_vector(ps_point v, const ps_matrix& m) {
  if (m.kind == kDiagonal) return {m.a * v.x, m.d * v.y};
  if (m.kind == kAntiDiagonal) return {m.c * v.y, m.b * v.x};
  return {m.a * v.x + m.c * v.y, m.b * v.x + m.d * v.y};
}
inline ps_point transform_point(ps_point p, const ps_matrix& m) {
  ps_point q = transform_vector(p, m);
  return {q.x + m.tx, q.y + m.ty};
}
// The box around the four transformed corners.
ps_box bbox_transform(const ps_box& box, const ps_matrix& m);

// result := a x b; may be either operand.
void matrix_mult(const ps_matrix& a, const ps_matrix& b, ps_matrix& result);
// False when singular; no error is raised. `result` may be the source.
[[nodiscard]] bool matrix_inverse(const ps_matrix& m, ps_matrix& result);
// Entries within rounding noise of a whole or a half become it.
void matrix_clean(ps_matrix& m);
// The same for fractions with denominators up to `largest_denominator`.
void matrix_snap_rational(ps_matrix& m, int largest_denominator);
// 3 by 3 entries in row order; false when the determinant is near 0.
[[nodiscard]] bool matrix3_invert(const double (&m)[9], double (&result)[9]);

}  // namespace rip
