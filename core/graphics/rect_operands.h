// The rectangles that rectfill, rectstroke and rectclip find on the operand stack: four numbers, an
// array of them, or an encoded number string.
#pragma once

#include <span>

#include "core/graphics/fill.h"
#include "core/graphics/paths/number_string.h"

namespace rip {

class RectOperands {
 public:
  // With `matrix_allowed` the rectangles may lie below a matrix.
  [[nodiscard]] bool read(bool matrix_allowed);
  void pop() const;

  std::span<const user_rectangle> rectangles() const { return {rectangles_, count_}; }
  const ps_matrix* matrix() const { return has_matrix_ ? &matrix_ : nullptr; }

 private:
  bool read_array(const ps_object& array);

  user_rectangle one_;
  PoolArray<user_rectangle> many_;
  const user_rectangle* rectangles_ = &one_;
  size_t count_ = 0;
  ps_matrix matrix_;
  bool has_matrix_ = false;
  int operands_ = 0;
};

}  // namespace rip
