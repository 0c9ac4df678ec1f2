// The order in which caches, stores and the page in progress are given up.
#include "core/interp/low_memory.h"

#include <iterator>

#include "core/interp/errors.h"
#include "core/interp/system_params.h"
#include "core/interp/vm.h"
#include "core/seams/pdf.h"
#include "memory/mm.h"

namespace rip {
namespace {

bool (*purge_actions[static_cast<int>(PurgeAction::kCount)])(int level);

bool purge(PurgeAction action, int level) {
  auto function = purge_actions[static_cast<int>(action)];
  return function && function(level);
}

struct Step {
  PurgeAction action;
  int level;
  bool repeat;  // as long as it frees something
};

constexpr Step kSteps[] = {
    {PurgeAction::font_cache, 0, false},       {PurgeAction::user_paths, 0, true},
    {PurgeAction::function_caches, 0, false},  {PurgeAction::font_cache, 1, false},
    {PurgeAction::font_cache, 1, false},       {PurgeAction::font_cache, 2, false},
    {PurgeAction::font_cache, 2, false},       {PurgeAction::font_cache, 3, false},
    {PurgeAction::function_objects, 0, false}, {PurgeAction::reusable_streams, 0, true},
    {PurgeAction::pdf_objects, 0, true},       {PurgeAction::image_tables, 0, false},
    {PurgeAction::image_expanders, 3, true},   {PurgeAction::image_store, 0, true},
    {PurgeAction::image_expanders, 2, true},   {PurgeAction::cid_fonts, 0, false},
    {PurgeAction::function_caches, 1, false},  {PurgeAction::reusable_streams, 1, true},
    {PurgeAction::partial_paint, 0, false},    {PurgeAction::cid_fonts, 1, false},
};

// A page is painted in parts at most once before the rest is tried again.
void free_memory() {
  bool painted = false;
  size_t step = 0;
  while (mm_memory_low() && step < std::size(kSteps)) {
    const Step& next = kSteps[step];
    bool paints = next.action == PurgeAction::partial_paint;
    if ((paints && painted) || !purge(next.action, next.level)) {
      ++step;
    } else if (paints) {
      painted = true;
      step = 0;
    } else if (!next.repeat) {
      ++step;
    }
  }
}

// Bits of the memory manager's mode that bar an action.
enum BarredAction : uint32_t {
  kBarImages = 0x4,
  kBarReusableStreams = 0x8,
  kBarExpanders = 0x10,
  kBarFunctionCaches = 0x20,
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
    {kBarFunctionCaches, PurgeAction::function_caches, 0, false},
    {kBarImages, PurgeAction::image_tables, 0, false},
    {kBarImages, PurgeAction::image_store, 0, true},
    {kBarExpanders, PurgeAction::image_expanders, 1, true},
    {kBarReusableStreams, PurgeAction::reusable_streams, 1, true},
};

LowMemoryAnswer purge_for_allocation(uint32_t& mode, LowMemoryRequest request) {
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

void serve_attention() {
  attention_needed = false;
  if (!poll_interrupt()) {
    if (!check_interrupt()) dispatch_error();
  } else if (mm_memory_low() && SuspendLowMemory::count == 0) {
    free_memory();
  }
}

void low_memory_init() {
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
  system_params.MaxFontCache = bytes < 2147483647 ? static_cast<int32_t>(bytes) : 2147483647;
}

}  // namespace rip
