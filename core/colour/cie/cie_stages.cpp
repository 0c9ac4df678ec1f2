// Ranges, matrices and procedures of CIE conversions.
#include "core/colour/cie/cie_stages.h"

#include <cmath>

namespace rip {

// Works on blocks of colours in place, as clipping, matrix or procedures. Clipping and procedures
// take one component through all colours before the next, stepping by the number of components,
// while a matrix takes three values at a time. A cie_procedure settles in set() whether it does
// nothing, calls a built-in function or runs the procedure itself, and apply() follows that
// choice.
void cie_clip(std::span<const cie_range> ranges, float* values, int count) {
  const size_t stride = ranges.size();
  for (size_t j = 0; j < stride; ++j) {
    const cie_range range = ranges[j];
    for (size_t i = j; i < size_t(count) * stride; i += stride) values[i] = range.clip(values[i]);
  }
}

void cie_matrix::apply(float* values, int count) const {
  // The default matrix is the identity, so a matrix that was never given costs nothing more than
  // this comparison.
  if (*this == cie_matrix{}) return;
  const std::array<float, 9> by = m;
  for (int i = 0; i < count; ++i, values += 3) {
    // All three are read first, because the results go to the same places.
    const float a = values[0], b = values[1], c = values[2];
    values[0] = a * by[0] + b * by[3] + c * by[6];
    values[1] = a * by[1] + b * by[4] + c * by[7];
    values[2] = a * by[2] + b * by[5] + c * by[8];
  }
}

bool cie_matrix::invert(cie_matrix& inverse) const {
  // Rows and columns wrap around, so the cyclic order in `cofactor` brings the right sign by
  // itself, with no alternating minus.
  auto at = [&](int row, int column) { return double{m[size_t(row % 3 * 3 + column % 3)]}; };
  auto cofactor = [&](int row, int column) {
    return at(row + 1, column + 1) * at(row + 2, column + 2) -
           at(row + 1, column + 2) * at(row + 2, column + 1);
  };
  double determinant = 0;
  for (int column = 0; column < 3; ++column) determinant += at(0, column) * cofactor(0, column);
  if (determinant == 0) return false;
  // Row and column are swapped on purpose: the inverse is made of the transposed cofactors. Entry
  // 1, in row 0 and column 1, takes cofactor(1, 0).
  for (int i = 0; i < 9; ++i) inverse.m[size_t(i)] = float(cofactor(i % 3, i / 3) / determinant);
  return true;
}

bool cie_procedure::set(const ps_object& procedure, std::span<const ps_object> arrays) {
  if (!color_procedure_check(procedure)) return false;
  // An empty procedure leaves its operand as it is, so it is treated as not given and apply()
  // returns at once.
  given_ = procedure.length > 0;
  if (!given_) return true;
  function_ = cie_builtin_function(cie_builtin_procedure(procedure));
  // `procedure_` is set up only when there is no built-in function, with one value in and one out.
  // apply() must therefore test `function_` before using it.
  return function_ || procedure_.set(procedure, 1, 1, arrays);
}

bool cie_procedure::apply(float* values, int stride, int count) const {
  if (!given_) return true;
  if (!function_) return procedure_.apply(values, stride, values, stride, count);
  for (int i = 0; i < count * stride; i += stride) values[i] = float(function_(values[i]));
  return true;
}

bool cie_apply(std::span<const cie_procedure> procedures, float* values, int count) {
  for (const cie_procedure& procedure : procedures) {
    // Each procedure starts one value further on. With three of them, the first takes values 0, 3,
    // 6 and the second 1, 4, 7.
    if (!procedure.apply(values++, static_cast<int>(procedures.size()), count)) return false;
  }
  return true;
}

}  // namespace rip
