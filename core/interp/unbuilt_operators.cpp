// Operators that nobody has built yet. They end in an honest error, and their names stay undefined:
// programs ask whether an operator is known and do without those that aren't.
#include "core/interp/errors.h"
#include "core/interp/operators.h"

namespace rip {
namespace op {

#define UNBUILT(name)                       \
  bool name() {                             \
    return raise_error(PsError::undefined); \
  }
#include "core/interp/unbuilt_operators.def"
#undef UNBUILT

}  // namespace op

bool operator_is_built(int number) {
  switch (number) {
#define UNBUILT(name) case sys::name:
#include "core/interp/unbuilt_operators.def"
#undef UNBUILT
    return false;
    default:
      return operator_table[number].function;
  }
}

}  // namespace rip
