// The low-memory protocol. Purging comes first since it costs only time; raising the commit limit
// costs other programs their memory; the reserves are what the interpreter needs to end a job in
// good order.
#include "memory/low_memory.h"

#include <algorithm>
#include <array>

#include "memory/block_pool.h"
#include "memory/spare_pages.h"

namespace rip {

uint32_t mm_low_memory_mode = 0;
bool mm_is_low = false;

namespace {

struct CommitLevel {
  size_t lower;
  size_t upper;
  size_t step;
  uint32_t flags;  // the mode bits that forbid it
};

struct Reserve {
  size_t size;
  uint32_t flags;
  void* block;
};

constexpr size_t kMegabyte = 0x100000;
// Committing a page costs more than most work that is done in it, so what one stroke or fill frees
// is kept for the next.
constexpr size_t kSpareLimit = kMegabyte;

Arena* limited_arena = nullptr;
LowMemoryHandler low_handler = nullptr;

std::array<CommitLevel, 2> levels;
size_t level_count = 0;
size_t levels_entered = 0;
size_t commit_limit = 0;

// Released from the front, taken back from the end.
std::array<Reserve, 4> reserves;
size_t reserves_released = 0;
BlockPool* reserve_pool = nullptr;

size_t round_up(size_t size, size_t unit) {
  return (size + unit - 1) / unit * unit;
}

void note_state() {
  mm_is_low = reserves_released > 0 || levels_entered > 0;
}

LowMemoryAnswer call_handler(uint32_t& mode, LowMemoryRequest request) {
  return low_handler ? low_handler(mode, request) : LowMemoryAnswer::exhausted;
}

// With every purge action barred the handler takes its last step, which reports the failure. Should
// it still find something to purge, it is asked again, for null must not come without its error.
void* report_failure() {
  uint32_t mode = mm_low_memory_mode | kPurgeActions;
  while (call_handler(mode, LowMemoryRequest::failed) == LowMemoryAnswer::retry) continue;
  return nullptr;
}

// The manager's own records are held back by no limit, and may have come past this one by more than
// a step.
bool raise_commit_limit(uint32_t mode) {
  size_t entered = levels_entered, limit = commit_limit;
  do {
    const bool goes_on = entered > 0 && limit < levels[entered - 1].upper;
    entered += !goes_on;
    if (entered > level_count || (levels[entered - 1].flags & mode)) return false;
    const CommitLevel& level = levels[entered - 1];
    limit += std::min(level.step, level.upper - limit);
  } while (!limited_arena->set_commit_limit(limit));
  commit_limit = limit;
  levels_entered = entered;
  note_state();
  return true;
}

void lower_commit_limit() {
  while (levels_entered > 0) {
    if (commit_limit <= levels[levels_entered - 1].lower) {
      --levels_entered;
      continue;
    }
    const CommitLevel& level = levels[levels_entered - 1];
    const size_t limit = commit_limit - std::min(level.step, commit_limit - level.lower);
    if (!limited_arena->set_commit_limit(limit)) break;
    commit_limit = limit;
  }
}

bool release_reserve(uint32_t mode) {
  if (!reserve_pool || reserves_released == reserves.size()) return false;
  Reserve& reserve = reserves[reserves_released];
  if (reserve.flags & mode) return false;
  reserve_pool->free(reserve.block, reserve.size);
  reserve.block = nullptr;
  ++reserves_released;
  note_state();
  return true;
}

void take_reserves_back() {
  while (reserves_released > 0) {
    Reserve& reserve = reserves[reserves_released - 1];
    reserve.block = reserve_pool->allocate(reserve.size);
    if (!reserve.block) return;
    --reserves_released;
  }
}

size_t highest_limit() {
  return level_count > 0 ? levels[level_count - 1].upper : commit_limit;
}

}  // namespace

// ---------------------------------------------------------------- the protocol

void* allocate_under_pressure(AllocationAttempt attempt, mm_pool* pool, size_t size) {
  // Nothing that can be purged makes room for what is larger than everything.
  if (size > limited_arena->size()) return report_failure();
  uint32_t mode = mm_low_memory_mode;
  if (mm_low_forbidden(mode)) return report_failure();
  void* block = attempt(pool, size);
  mode |= kNoVMerror;
  while (!block && call_handler(mode, LowMemoryRequest::failed) == LowMemoryAnswer::retry) {
    if (mm_low_forbidden(mode)) return report_failure();
    block = attempt(pool, size);
  }
  if (!block && !mm_low_forbidden(mode)) {
    while (!block && (raise_commit_limit(mode) || release_reserve(mode))) {
      block = attempt(pool, size);
    }
  }
  while (!block && !(mm_low_memory_mode & kNoVMerror) && limited_arena->is_crowded_out() &&
         call_handler(mode, LowMemoryRequest::crowded_out) == LowMemoryAnswer::retry) {
    block = attempt(pool, size);
  }
  if (!block) return report_failure();
  // The handler hears of every success while memory is low, to purge when it is safe to.
  if (mm_is_low) call_handler(mode, LowMemoryRequest::succeeded);
  return block;
}

void relieve_pressure_slowly() {
  take_reserves_back();
  lower_commit_limit();
  note_state();
}

bool mm_low_forbidden(uint32_t mode) {
  return (reserves_released > 0 && (reserves[reserves_released - 1].flags & mode)) ||
         (levels_entered > 0 && (levels[levels_entered - 1].flags & mode));
}

void mm_set_low_handler(LowMemoryHandler handler) {
  low_handler = handler;
}

// ---------------------------------------------------------------- what there is

size_t mm_ram_size() {
  return highest_limit();
}

size_t mm_base_commit() {
  return level_count > 0 ? levels[0].lower : commit_limit;
}

size_t mm_free_estimate() {
  size_t free = highest_limit() + limited_arena->spare();
  for (const Reserve& reserve : reserves) {
    if (reserve.block) free += reserve.size;
  }
  return free - std::min(free, limited_arena->committed());
}

size_t mm_committed() {
  return limited_arena ? limited_arena->committed() : 0;
}

SparePages::SparePages(size_t bytes) {
  limited_arena->set_spare_limit(bytes);
}
SparePages::~SparePages() {
  limited_arena->set_spare_limit(kSpareLimit);
}

// ---------------------------------------------------------------- start and end

bool start_commit_levels(Arena& new_arena, const MemoryConfiguration& configuration) {
  limited_arena = &new_arena;
  const size_t base = configuration.base_commit;
  const size_t extra = configuration.extra_commit;
  level_count = 0;
  levels_entered = 0;
  size_t top = base;
  if (extra > 0) {
    const double step = static_cast<double>(extra) * static_cast<double>(extra) / base;
    const size_t whole_step = step < 1 ? 1 : step < base ? static_cast<size_t>(step) : base;
    top = base + extra;
    levels[level_count++] = {base, top, round_up(whole_step, 0x40000), kNoCommitLevels};
  }
  if (configuration.whole_arena && limited_arena->size() > top) {
    levels[level_count++] = {top, limited_arena->size(),
                             round_up(limited_arena->size() / 128, kMegabyte),
                             kNoWholeArena | kNoCommitLevels};
  }
  commit_limit = base;
  limited_arena->set_spare_limit(kSpareLimit);
  return limited_arena->set_commit_limit(base);
}

bool start_reserves(const MemoryConfiguration& configuration) {
  const size_t memory = configuration.base_commit + configuration.extra_commit;
  const bool tiny = memory <= 0x7E8000;
  const bool small = memory <= 0x1000000;
  const size_t first = tiny ? 0x10000 : small ? 0x20000 : 0x40000;
  const size_t second = tiny ? 0x10000 : 0x20000;
  reserves = {{{first, kNoReserves, nullptr},
               {second, kNoReserves, nullptr},
               {0x10000, kNoReserves, nullptr},
               {0x10000, kNoReserves | kNoLastReserve, nullptr}}};
  reserves_released = reserves.size();
  reserve_pool = new BlockPool(*limited_arena, BlockPlacement{false, false}, 0x10000, 0x200, 8, 0);
  take_reserves_back();
  note_state();
  return reserves_released == 0;
}

void stop_low_memory() {
  delete reserve_pool;
  reserve_pool = nullptr;
  reserves = {};
  reserves_released = 0;
  level_count = levels_entered = 0;
  commit_limit = 0;
  limited_arena = nullptr;
  mm_is_low = false;
}

}  // namespace rip
