// What the interpreter gives up when memory runs short: from the cheapest to the most disruptive,
// the last being a page that is painted in parts.
#pragma once

#include <cstdint>

namespace rip {

// What can be purged. Each subsystem says how at start-up; until then there is nothing to purge.
enum class PurgeAction {
  font_cache,  // levels 0 to 3
  cid_fonts,   // levels 0 and 1
  user_paths,
  function_caches,  // levels 0 and 1
  function_objects,
  reusable_streams,  // levels 0 and 1
  pdf_objects,
  image_tables,
  image_expanders,  // levels 1 to 3, the highest first
  image_store,
  halftone_forms,
  partial_paint,  // false also when a partial paint is not possible now
  kCount,
};
// True when something was freed.
void set_purge_action(PurgeAction action, bool (*purge)(int level));

// While one lives, long loops and safe points free nothing.
class SuspendLowMemory {
 public:
  SuspendLowMemory() { ++count; }
  ~SuspendLowMemory() { --count; }
  SuspendLowMemory(const SuspendLowMemory&) = delete;
  SuspendLowMemory& operator=(const SuspendLowMemory&) = delete;
  static inline int count = 0;
};

// At a safe point of the execution loop, when attention_needed is set: raises a pending interrupt
// or timeout, or frees memory until there is enough again.
void serve_attention();

// Frees memory from within an allocation; for the memory manager.
void low_memory_init();

// The defaults of the parameters that limit caches, from the memory that there is.
void cache_limits_init();

}  // namespace rip
