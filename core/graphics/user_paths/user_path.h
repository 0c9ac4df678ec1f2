// User paths: paths described once, in an array of numbers and operators or in two strings.
#pragma once

#include "core/graphics/paths/path.h"
#include "core/interp/object.h"

namespace rip {

// In the order of the codes that encoded user paths have for them.
enum class UserPathOperator : uint8_t {
  setbbox,
  moveto,
  rmoveto,
  lineto,
  rlineto,
  curveto,
  rcurveto,
  arc,
  arcn,
  arct,
  closepath,
  ucache,
};

// In an encoded user path, a byte above this repeats the operator behind it by the difference.
constexpr int kRepeatBase = 32;

// What is left of the CTM's translation: whole pixels, so that a user path has the same shape
// wherever it is put.
ps_point userpath_translation();

// Builds the path in device space with this translation in place of the CTM's. `path` is empty
// before, and the caller's to free also after an error. `cached` says whether it asks for that.
[[nodiscard]] bool userpath_interpret(const ps_object& user_path, ps_point translation,
                                      path_record& path, bool& cached);

// After an error the target is as it was.
[[nodiscard]] bool userpath_append_to_path(const ps_object& user_path, path_record& target);

// The operands of the operators that stroke a user path: it lies `depth` below the top, under a
// matrix or none. `pen` is the CTM before, and takes that matrix.
[[nodiscard]] bool userpath_stroke_operands(ps_matrix& pen, int& depth);
// The outline of that stroke.
[[nodiscard]] bool userpath_stroke_outline(path_record& outline, int& depth);

}  // namespace rip
