// What the interpreter gives up when memory runs short: from the cheapest to the most disruptive,
// the last being a page that is painted in parts.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "core/interp/errors.h"

namespace rip {

// What can be purged. Each subsystem says how at start-up; until then there is nothing to purge.
enum class PurgeAction {
  font_cache,  // levels 0 to 3
  cid_fonts,   // levels 0 and 1
  user_paths,
  color_caches,  // levels 0 and 1
  function_objects,
  reusable_streams,  // levels 0 and 1
  pdf_objects,
  image_tables,
  image_expanders,  // levels 1 to 3, the highest first
  image_store,
  halftone_forms,
  // Level 0 only while emergency memory is in use, level 1 for an allocation that has failed. False
  // also when it is not possible now, and with an error pending.
  partial_paint,
  kCount,
};
// True when something was freed.
void set_purge_action(PurgeAction action, bool (*purge)(int level));

// What the font cache holds, and vmstatus counts as free.
void set_cache_memory(size_t (*bytes)());
size_t cache_memory();

// Which of them a caller can bear.
enum PurgeMask : uint32_t {
  kPurgeFonts = 0x1,  // and user paths
  kPurgeImageStore = 0x2,
  kPurgeImageTables = 0x4,
  kPurgePartialPaint = 0x8,
  kPurgeHalftoneForms = 0x10,
  kPurgeImageExpanders = 0x20,
  kPurgePdfObjects = 0x40,
  kPurgeFunctionObjects = 0x80,
  kPurgeReusableStreams = 0x100,
  kPurgeFunctionCaches = 0x200,
  kPurgeAll = 0x3ff,
  kPurgeUsual = kPurgeAll & ~kPurgeHalftoneForms,
  kPurgeWithoutPainting = kPurgeUsual & ~kPurgePartialPaint,
};

// Frees the next thing that can be freed, for a caller that tries its allocation again after each.
// Begins with step 0 and answers the step to go on with; 0 when nothing is left, -1 after an error.
// `painted`, if given, is set by a partial paint, of which there is one at most.
[[nodiscard]] int handle_low_memory(int step, uint32_t mask, bool* painted = nullptr);
// The whole sequence, for as long as memory is low; for long loops. False after an error.
[[nodiscard]] bool low_memory_loop(uint32_t mask = kPurgeUsual, bool* painted = nullptr);

// After a VMerror, for an operator that has changed nothing and can begin again: has the page
// painted, and frees what that leaves behind. False when it could not be, with an error pending.
[[nodiscard]] bool regain_memory();

// While it is kept a job can't use up the last of the memory, with which its failure is reported.
// The first VMerror releases it.
void keep_last_reserve(bool kept);

// Whether all these blocks could be had without freeing anything or using emergency memory.
struct ReserveRequest {
  size_t block_size;
  size_t count;
};
bool reserve_test(std::span<const ReserveRequest> requests);

// While one lives, part of the sequence is barred. What was put off meanwhile is taken up at the
// next safe point behind the last one.
template <int kWhich>
class LowMemoryBar {
 public:
  LowMemoryBar() { ++count; }
  ~LowMemoryBar();
  LowMemoryBar(const LowMemoryBar&) = delete;
  LowMemoryBar& operator=(const LowMemoryBar&) = delete;
  static inline int count = 0;
  static inline bool was_in_the_way = false;
};
using SuspendLowMemory = LowMemoryBar<0>;  // long loops and safe points free nothing
using PartialPaintLock = LowMemoryBar<1>;  // somebody has pointers into the display list

template <int kWhich>
LowMemoryBar<kWhich>::~LowMemoryBar() {
  if (--count > 0 || !was_in_the_way) return;
  was_in_the_way = false;
  call_attention();
}

// At a safe point of the execution loop, when attention_needed is set: raises a pending interrupt
// or timeout, or frees memory until there is enough again.
void serve_attention();

// Frees memory from within an allocation; for the memory manager.
void low_memory_init();

// The defaults of the parameters that limit caches, from the memory that there is.
void cache_limits_init();

}  // namespace rip
