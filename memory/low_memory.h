// What happens when memory runs short: purging, then the commit levels, then the reserves.
#pragma once

#include <cstddef>

#include "memory/arena.h"
#include "memory/mm.h"

namespace rip {

// One try at an allocation; null when it fails.
using AllocationAttempt = void* (*)(mm_pool* pool, size_t size);

// Carries an allocation through the whole protocol. `size` is at least what the attempt takes.
void* allocate_under_pressure(AllocationAttempt attempt, mm_pool* pool, size_t size);

// Takes reserves back and lowers the commit limit as far as it goes. After every free.
void relieve_pressure_slowly();
inline void relieve_pressure() {
  if (mm_is_low) relieve_pressure_slowly();
}

// Before any pool exists, and after all standard pools do.
[[nodiscard]] bool start_commit_levels(Arena& arena, const MemoryConfiguration& configuration);
[[nodiscard]] bool start_reserves(const MemoryConfiguration& configuration);
void stop_low_memory();

}  // namespace rip
