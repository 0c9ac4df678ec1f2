// Running a procedure once for each of a list of names, as devforall and its relatives do.
#pragma once

#include <string>
#include <vector>

#include "core/interp/object.h"

namespace rip {

// Moves the topmost operands to the temporary stack, where the procedure can't reach them, and
// drops them at the end.
class HeldOperands {
 public:
  [[nodiscard]] bool take(int count);
  ~HeldOperands();

  ps_object operator[](int n) const;  // n places below the one that was on top

 private:
  int base_ = 0;
  int count_ = 0;
};

// Each name in turn, the last one found first: copied into the scratch string, whose part that
// holds it is the procedure's operand. `exit` ends the enumeration and is no failure.
[[nodiscard]] bool run_for_names(const std::vector<std::string>& names, const ps_object& scratch,
                                 const ps_object& procedure, bool* exited = nullptr);

// A procedure, as these operators take it.
inline bool is_procedure_operand(const ps_object& object) {
  return object.is(PsType::operator_) || object.is_array();
}

}  // namespace rip
