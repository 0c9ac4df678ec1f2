// The checks that statusdict's operators share.
#pragma once

#include <cstdint>

namespace rip {

// The topmost operands are integers within the bounds.
[[nodiscard]] bool integer_operands(int count, int32_t lowest, int32_t highest);

// Settings that belong to the machine can't be changed from inside a job's own saves.
[[nodiscard]] bool outside_nested_saves();

}  // namespace rip
