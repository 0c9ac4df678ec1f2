// The order in which caches, stores and the page in progress are given up.
#include "core/interp/low_memory.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "core/host_services.h"
#include "core/interp/errors.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/vm.h"
#include "core/seams/pdf.h"
#include "memory/mm.h"
#include "platform/clock.h"

namespace rip {
namespace {

bool (*purge_actions[static_cast<int>(PurgeAction::kCount)])(int level);

size_t (*cached_bytes)();

bool purge(PurgeAction action, int level) {
  auto function = purge_actions[static_cast<int>(action)];
  return function && function(level);
}

struct Step {
  PurgeAction action;
  PurgeMask bit;
  int level;
  bool repeat;  // as long as it frees something
};

constexpr Step kSteps[] = {
    {PurgeAction::font_cache, kPurgeFonts, 0, false},
    {PurgeAction::user_paths, kPurgeFonts, 0, true},
    {PurgeAction::color_caches, kPurgeFunctionCaches, 0, false},
    {PurgeAction::font_cache, kPurgeFonts, 1, false},
    {PurgeAction::font_cache, kPurgeFonts, 1, false},
    {PurgeAction::font_cache, kPurgeFonts, 2, false},
    {PurgeAction::font_cache, kPurgeFonts, 2, false},
    {PurgeAction::font_cache, kPurgeFonts, 3, false},
    {PurgeAction::function_objects, kPurgeFunctionObjects, 0, false},
    {PurgeAction::reusable_streams, kPurgeReusableStreams, 0, true},
    {PurgeAction::pdf_objects, kPurgePdfObjects, 0, true},
    {PurgeAction::image_tables, kPurgeImageTables, 0, false},
    {PurgeAction::image_expanders, kPurgeImageExpanders, 3, true},
    {PurgeAction::image_store, kPurgeImageStore, 0, true},
    {PurgeAction::image_expanders, kPurgeImageExpanders, 2, true},
    {PurgeAction::cid_fonts, kPurgeFonts, 0, false},
    {PurgeAction::color_caches, kPurgeFunctionCaches, 1, false},
    {PurgeAction::reusable_streams, kPurgeReusableStreams, 1, true},
    {PurgeAction::partial_paint, kPurgePartialPaint, 0, false},
    {PurgeAction::cid_fonts, kPurgeFonts, 1, false},
    {PurgeAction::halftone_forms, kPurgeHalftoneForms, 0, false},
};
// Steps are counted from 1. After a partial paint they begin again, with this bit.
constexpr int kAfterPaint = 0x1000;

// The next step; 0 when the page was not painted, -1 after an error.
int paint_in_parts(int level, bool* painted) {
  if (PartialPaintLock::count > 0) {
    PartialPaintLock::was_in_the_way = true;
    return 0;
  }
  const PsError before = std::exchange(pending_error, PsError::none);
  LowMemoryMode with_all_there_is(0);
  bool done = purge(PurgeAction::partial_paint, level);
  if (!done && pending_error != PsError::none) return -1;
  pending_error = before;
  if (done && painted) *painted = true;
  return done ? kAfterPaint + 1 : 0;
}

// What was free when the whole sequence had not found enough. It is not gone through again before
// that has changed, or each allocation would have all caches searched for what isn't there, and
// would empty those that the next operator fills anew.
class Exhaustion {
 public:
  void note() { free_ = mm_free_estimate(); }
  void forget() { free_ = kNever; }
  bool lasts() const {
    constexpr size_t kWorthAnotherTry = 0x8000, kLastResort = 0x20000;
    const size_t free = mm_free_estimate();
    return free_ != kNever && free > kLastResort &&
           std::max(free, free_) - std::min(free, free_) < kWorthAnotherTry;
  }

 private:
  static constexpr size_t kNever = SIZE_MAX;
  size_t free_ = kNever;
} exhaustion;

// Bits of the memory manager's mode that bar an action.
enum BarredAction : uint32_t {
  kBarImages = 0x4,
  kBarReusableStreams = 0x8,
  kBarExpanders = 0x10,
  kBarColorCaches = 0x20,
};

// Each is tried until it frees nothing; then its bit keeps it from being tried again.
struct AllocationStep {
  uint32_t bar;
  PurgeAction action;
  int level;
  bool then_barred;
};
constexpr AllocationStep kAllocationSteps[] = {
    {kBarReusableStreams, PurgeAction::reusable_streams, 0, false},
    {0, PurgeAction::image_expanders, 3, false},
    {kBarColorCaches, PurgeAction::color_caches, 0, false},
    {kBarImages, PurgeAction::image_tables, 0, false},
    {kBarImages, PurgeAction::image_store, 0, true},
    {kBarExpanders, PurgeAction::image_expanders, 1, true},
    {kBarReusableStreams, PurgeAction::reusable_streams, 1, true},
};

// Other programs may have the memory for a moment, as one that converts a poster. Who allocates is
// in the middle of something, so nothing else can be done meanwhile. Where they keep it the next
// failures don't wait.
LowMemoryAnswer wait_for_other_programs() {
  constexpr int64_t kSecond = 1000000, kLongest = 30 * kSecond, kRest = 600 * kSecond;
  static int64_t begin = -kRest, last = -kRest, rests_until = 0;
  const int64_t now = platform::monotonic_microseconds();
  if (now < rests_until) return LowMemoryAnswer::exhausted;
  if (now - std::exchange(last, now) > kSecond) {
    begin = now;
    if (host_services.report) {
      host_services.report("Waiting for memory, which other programs have taken...\n");
    }
  }
  if (now - begin > kLongest) {
    rests_until = now + kRest;
    return LowMemoryAnswer::exhausted;
  }
  platform::sleep_milliseconds(50);
  return LowMemoryAnswer::retry;
}

LowMemoryAnswer purge_for_allocation(uint32_t& mode, LowMemoryRequest request) {
  if (request == LowMemoryRequest::crowded_out) return wait_for_other_programs();
  if (request == LowMemoryRequest::succeeded) {
    call_attention();  // the next safe point can do more than an allocation may
    return LowMemoryAnswer::exhausted;
  }
  for (const AllocationStep& step : kAllocationSteps) {
    if (mode & step.bar) continue;
    if (purge(step.action, step.level)) return LowMemoryAnswer::retry;
    if (step.then_barred) mode |= step.bar;
  }
  if ((mode & kExtraAction) && !(mode & kExtraActionDone)) {
    mode |= kExtraActionDone;
    if (pdfout_purge()) return LowMemoryAnswer::retry;
  }
  if (!(mode & kNoVMerror)) raise_error(PsError::VMerror);
  return LowMemoryAnswer::exhausted;
}

}  // namespace

void set_purge_action(PurgeAction action, bool (*purge)(int level)) {
  purge_actions[static_cast<int>(action)] = purge;
}

void set_cache_memory(size_t (*bytes)()) {
  cached_bytes = bytes;
}
size_t cache_memory() {
  return cached_bytes ? cached_bytes() : 0;
}

int handle_low_memory(int step, uint32_t mask, bool* painted) {
  if (step == 0 && painted) *painted = false;
  if (SuspendLowMemory::count > 0) {
    SuspendLowMemory::was_in_the_way = true;
    return 0;
  }
  const int after_paint = step & kAfterPaint;
  for (int number = std::max(step - after_paint, 1); number <= std::ssize(kSteps); ++number) {
    const Step& next = kSteps[number - 1];
    if (!(mask & next.bit)) continue;
    if (next.action != PurgeAction::partial_paint) {
      if (purge(next.action, next.level)) return after_paint + number + !next.repeat;
    } else if (int result = after_paint ? 0 : paint_in_parts(next.level, painted)) {
      return result;
    }
  }
  return 0;
}

bool low_memory_loop(uint32_t mask, bool* painted) {
  if (painted) *painted = false;
  if (mm_memory_low() && exhaustion.lasts()) return true;
  exhaustion.forget();
  int step = 0;
  while (mm_memory_low() && (step = handle_low_memory(step, mask, painted)) > 0) continue;
  const bool barred = SuspendLowMemory::count > 0 || PartialPaintLock::count > 0;
  if (step == 0 && mm_memory_low() && !barred) exhaustion.note();
  return step >= 0;
}

// Less than a page's memory would only put the failure off, to where nothing is left to report it
// with.
bool regain_memory() {
  if (pending_error != PsError::VMerror || SuspendLowMemory::count > 0) return false;
  pending_error = PsError::none;
  int step = paint_in_parts(1, nullptr);
  if (step == 0) return raise_error(PsError::VMerror);
  while (step > 0) step = handle_low_memory(step, kPurgeWithoutPainting);
  return step == 0;
}

void keep_last_reserve(bool kept) {
  mm_low_memory_mode = kept * uint32_t{kNoLastReserve};
}

// The blocks are chained through themselves, so that the test needs no memory of its own.
bool reserve_test(std::span<const ReserveRequest> requests) {
  struct Block {
    Block* next;
    size_t size;
  };
  constexpr size_t kOverhead = 32;
  LowMemoryMode plain(kNoVMerror | kPurgeActions | kNoWholeArena | kNoLastReserve);
  Block* taken = nullptr;
  bool enough = true;
  for (const ReserveRequest& request : requests) {
    for (size_t i = 0; enough && i < request.count; ++i) {
      void* block = mm_alloc(mm_pool_temp, request.block_size + kOverhead);
      if (block) taken = new (block) Block{taken, request.block_size + kOverhead};
      enough = block != nullptr;
    }
  }
  while (taken) {
    Block* block = std::exchange(taken, taken->next);
    mm_free(mm_pool_temp, block, block->size);
  }
  return enough;
}

void serve_attention() {
  attention_needed = false;
  if (!check_interrupt() || !low_memory_loop()) dispatch_error();
}

void low_memory_init() {
  exhaustion.forget();
  mm_set_low_handler(purge_for_allocation);
}

void cache_limits_init() {
  double megabytes =
      static_cast<double>(mm_pool_free_size(mm_pool_temp) + mm_base_commit()) / 1048576;
  double bytes = megabytes * 375000;
  user_params& user = vm->user;
  user.MinFontCompress = 2560;
  user.MaxFontItem = 0x8000;
  if (megabytes > 4) {
    bytes += (megabytes - 4) * 187500;
    user.MinFontCompress = 3584;
    user.MaxFontItem = 0x10000;
  }
  if (megabytes > 8) {
    bytes += (megabytes - 8) * 187500;
    user.MinFontCompress = 3968;
    user.MaxFontItem = 0x18000;
  }
  user.MaxUPathItem = 4 * user.MaxFontItem;
  const size_t local_vm = mm_pool_size(mm_vm_local) + mm_free_estimate();
  user.MaxLocalVM = static_cast<int32_t>(std::min<size_t>(local_vm, INT32_MAX));
  system_params.MaxFontCache = bytes < 2147483647 ? static_cast<int32_t>(bytes) : 2147483647;
  system_params.MaxUPathCache = system_params.MaxFontCache / 4;
}

}  // namespace rip
