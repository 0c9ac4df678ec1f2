// The pool interface: pool types, blocks, regions, PostScript VM, and the standard pools from start
// to end.
#include "memory/mm.h"

#include <algorithm>
#include <array>

#include "memory/arena.h"
#include "memory/block_pool.h"
#include "memory/footing.h"
#include "memory/low_memory.h"
#include "memory/size_classes.h"
#include "memory/vm_pool.h"

namespace rip {

// Routes pool calls to the one back end that a pool has, a BlockPool or a VmPool, all of them
// drawing on a single arena. An allocation that fails, or that comes while memory is low, goes
// through the low-memory protocol; freeing a block, resetting or destroying a pool and restoring
// VM let that protocol recover what it gave out. mm_init builds the arena, the commit levels, the
// standard pools and the reserves in that order, and mm_shutdown also clears up after a start that
// failed halfway.
mm_pool* mm_pool_temp = nullptr;
mm_pool* mm_pool_color = nullptr;
mm_pool* mm_pool_coc = nullptr;
mm_pool* mm_pool_dl = nullptr;
mm_pool* mm_vm_global = nullptr;
mm_pool* mm_vm_local = nullptr;

namespace {

// Not owned by a static object: a program that exits in the middle of a job just goes.
Arena* arena = nullptr;

// Pools that live long stay at the top of the arena, so that pages and their like, which come and
// go in large pieces, find the rest in one piece.
constexpr BlockPlacement kHigh = {true, true};
constexpr BlockPlacement kLow = {false, false};

BlockPlacement placement_of(PoolType type) {
  switch (type) {
    case PoolType::dl:
    case PoolType::table:
    case PoolType::trap:
      return kLow;
    default:
      return kHigh;
  }
}

// This and the next two have the shape of an AllocationAttempt, so that the protocol can repeat
// the same try after each step that may have made room.
void* allocate_block(mm_pool* pool, size_t size) {
  return pool->blocks->allocate(size);
}
void* allocate_objects(mm_pool* pool, size_t size) {
  return pool->vm->allocate(VmPool::objects, size);
}
void* allocate_string(mm_pool* pool, size_t size) {
  return pool->vm->allocate(VmPool::strings, size);
}

}  // namespace

// ---------------------------------------------------------------- pools

bool mm_pool_create(mm_pool*& pool, PoolType type, size_t extend, size_t average, size_t align) {
  // Both back ends start as null and just one is made below; later calls test `blocks` to tell
  // which kind of pool they have.
  pool = new (std::nothrow) mm_pool{{}, {}, &no_size_classes, nullptr, nullptr, {}, type};
  if (!pool) return false;
  if (type == PoolType::psvm) {
    pool->vm = new (std::nothrow) VmPool(*arena, pool->objects, pool->strings);
  } else {
    // Display-list memory is carved into regions that are freed piece by piece, which leaves no
    // place for red zones.
    const size_t red_zone = type == PoolType::dl ? 0 : kRedZone;
    pool->blocks =
        new (std::nothrow) BlockPool(*arena, placement_of(type), extend, average, align, red_zone);
  }
  if (pool->vm || pool->blocks) return true;
  // The caller's pointer goes back to null, so that mm_shutdown can pass it to mm_pool_destroy
  // after a failed start.
  delete pool;
  pool = nullptr;
  return false;
}

void mm_pool_destroy(mm_pool* pool) {
  if (!pool) return;
  mm_sac_destroy(pool);
  delete pool->blocks;
  delete pool->vm;
  delete pool;
  relieve_pressure();
}

void mm_pool_reset(mm_pool* pool) {
  pool->blocks->reset();
  // Cached blocks and the open region lie in memory that the reset has just taken back, so they
  // are forgotten, not freed one by one.
  forget_cached_blocks(pool);
  pool->region = {};
  relieve_pressure();
}

size_t mm_pool_size(const mm_pool* pool) {
  return pool->blocks ? pool->blocks->size() : pool->vm->size();
}

size_t mm_pool_free_size(const mm_pool* pool) {
  return pool->blocks ? pool->blocks->free_size() : pool->vm->free_size();
}

void mm_pool_describe(const mm_pool* pool) {
  memory_print(pool->blocks ? pool->blocks->description() : pool->vm->description());
}

// ---------------------------------------------------------------- blocks

void* mm_alloc(mm_pool* pool, size_t size) {
  // While memory is low the direct try is left out: the protocol first checks whether the current
  // mode forbids the levels or reserves in use, and it tells the handler of each success.
  if (!mm_is_low) {
    if (void* block = pool->blocks->allocate(size)) return block;
  }
  return allocate_under_pressure(allocate_block, pool, size);
}

void mm_free(mm_pool* pool, void* block, size_t size) {
  if (!block) return;
  pool->blocks->free(block, size);
  relieve_pressure();
}

bool mm_alloc_many(mm_pool* pool, std::span<const size_t> sizes, std::span<void*> blocks) {
  // Runs from the last size to the first, so on failure the blocks to give back are those after
  // `i`. With three sizes and a failure at index 0, blocks 1 and 2 are freed.
  for (size_t i = sizes.size(); i-- > 0;) {
    blocks[i] = mm_alloc(pool, sizes[i]);
    if (blocks[i]) continue;
    for (size_t done = i + 1; done < sizes.size(); ++done) {
      mm_free(pool, blocks[done], sizes[done]);
    }
    std::fill(blocks.begin(), blocks.end(), nullptr);
    return false;
  }
  return true;
}

void mm_free_tail(mm_pool* pool, void* block, size_t size, size_t used) {
  pool->blocks->free_tail(block, size, used);
}

// ---------------------------------------------------------------- regions

bool mm_subregion_open(mm_pool* pool, size_t size) {
  // Rounds up to a multiple of 8, as mm_subregion_alloc does with each piece, so that `next` keeps
  // the alignment of the base: 13 becomes 16.
  size = (size + 7) & ~size_t{7};
  char* base = static_cast<char*>(mm_alloc(pool, size));
  if (!base) return false;
  pool->region = {base, base, base + size};
  return true;
}

void* mm_subregion_alloc(mm_pool* pool, size_t size) {
  auto& region = pool->region;
  size = (size + 7) & ~size_t{7};
  // A region doesn't grow and the low-memory protocol is not asked; null leaves the region as it
  // was, and a smaller piece may still fit.
  if (size > static_cast<size_t>(region.limit - region.next)) return nullptr;
  void* block = region.next;
  region.next += size;
  return block;
}

void mm_subregion_trim(mm_pool* pool) {
  auto& region = pool->region;
  if (region.next == region.base) return mm_subregion_close(pool);
  mm_free_tail(pool, region.base, static_cast<size_t>(region.limit - region.base),
               static_cast<size_t>(region.next - region.base));
  // The limit must follow the cut, since mm_subregion_close works out the size to free from it. Of
  // 4096 bytes with 1000 used, the close later frees 1000.
  region.limit = region.next;
}

void mm_subregion_close(mm_pool* pool) {
  auto& region = pool->region;
  mm_free(pool, region.base, static_cast<size_t>(region.limit - region.base));
  region = {};
}

// ---------------------------------------------------------------- PostScript VM

void* mm_vm_alloc_slow(mm_pool* vm, VmPoint& point, size_t size) {
  // The address of `point` tells objects from strings, so it must be the pool's own member and not
  // a copy.
  const AllocationAttempt attempt = &point == &vm->objects ? allocate_objects : allocate_string;
  void* block = mm_is_low ? nullptr : attempt(vm, size);
  return block ? block : allocate_under_pressure(attempt, vm, size);
}

// Local VM follows every save, global VM only those up to level 2. Restores reach global VM up to
// level 1, so mm_vm_restore(2) leaves it alone.
void mm_vm_save(int level) {
  mm_vm_local->vm->save(level);
  if (level <= 2) mm_vm_global->vm->save(level);
}

void mm_vm_restore(int level) {
  mm_vm_local->vm->restore(level);
  if (level <= 1) mm_vm_global->vm->restore(level);
  relieve_pressure();
}

bool mm_vm_is_newer(int level, const void* address) {
  const Segment* segment = arena->segment_of(address);
  return segment && segment->level > level;
}

size_t mm_vm_position(const void* address) {
  const Segment* segment = arena->segment_of(address);
  // Outside PostScript VM there is no running position, so the offset within the page stands in.
  // Inside, an address 40 bytes into a segment at position 8192 gives 8232.
  if (!segment || segment->level < 0) return reinterpret_cast<uintptr_t>(address) % Arena::kPage;
  return segment->position + static_cast<size_t>(static_cast<const char*>(address) - segment->base);
}

// ---------------------------------------------------------------- start and end

namespace {

// When there is no address space of the wanted size, makes do with less: first a smaller arena,
// then a smaller commitment. `configuration` becomes what was had.
bool create_arena(MemoryConfiguration& configuration) {
  if (configuration.base_address) {
    arena = Arena::create(configuration.arena_size, configuration.base_address).release();
    if (!arena) return false;
    // A fixed address gets one try. The base commitment is fitted to the arena first and the extra
    // gets what remains: 48 MB and 32 MB in a 64 MB arena become 48 and 16.
    configuration.base_commit = std::min(configuration.base_commit, arena->size());
    configuration.extra_commit =
        std::min(configuration.extra_commit, arena->size() - configuration.base_commit);
    return true;
  }
  constexpr size_t kMegabyte = 0x100000;
  constexpr size_t kLeast = 4096;
  // A 128th of the arena, rounded up to whole megabytes and never zero, or the loop would not
  // advance: 1 GB goes down by 8 MB at a time.
  const size_t step =
      std::max((configuration.arena_size / 128 + kMegabyte - 1) / kMegabyte, size_t{1}) * kMegabyte;
  const size_t minimum = configuration.base_commit + configuration.extra_commit;
  configuration.arena_size = std::max(configuration.arena_size, minimum);
  for (;;) {
    arena = Arena::create(configuration.arena_size).release();
    if (arena) return true;
    if (configuration.arena_size > minimum) {
      // The last step is cut short, so that exactly `minimum` is tried before the commitment is
      // touched.
      configuration.arena_size -= std::min(step, configuration.arena_size - minimum);
      continue;
    }
    if (configuration.base_commit <= kLeast) return false;
    configuration.base_commit -= std::min(step, configuration.base_commit - kLeast);
    configuration.extra_commit = 0;
    // From here the arena is no larger than its base commitment and stays below `minimum`, so each
    // further failure lowers both together, down to a last try at kLeast.
    configuration.arena_size = configuration.base_commit;
  }
}

bool create_standard_pools() {
  constexpr size_t kExtend = 0x10000;
  static constexpr mm_sac_class kColorClasses[] = {{64, 16},  {96, 64},  {112, 64}, {128, 64},
                                                   {192, 32}, {256, 12}, {512, 12}, {1664, 12}};
  // The temporary pool comes first because others keep records in it. The chain stops at the first
  // failure and leaves the pools already made to mm_shutdown. VM pools ignore the three sizes,
  // hence the zeros.
  return mm_pool_create(mm_pool_temp, PoolType::temp, kExtend, 0x20, 8) &&
         mm_pool_create(mm_pool_color, PoolType::color, kExtend, 0x40, 8) &&
         mm_sac_create(mm_pool_color, kColorClasses) &&
         mm_pool_create(mm_pool_coc, PoolType::coc, kExtend, 0x2000, 0x200) &&
         mm_pool_create(mm_pool_dl, PoolType::dl, kExtend, 0x200, 8) &&
         mm_pool_create(mm_vm_global, PoolType::psvm, 0, 0, 0) &&
         mm_pool_create(mm_vm_local, PoolType::psvm, 0, 0, 0);
}

}  // namespace

bool mm_init(const MemoryConfiguration& wanted) {
  // A copy, since create_arena may lower the figures; the commit levels and reserves must be laid
  // out for what was really had.
  MemoryConfiguration configuration = wanted;
  if (create_arena(configuration) && start_commit_levels(*arena, configuration) &&
      create_standard_pools() && start_reserves(configuration)) {
    mm_low_memory_mode = 0;
    return true;
  }
  mm_shutdown();
  return false;
}

void mm_shutdown() {
  // The temporary pool goes last: others keep records in it.
  for (mm_pool** pool :
       {&mm_vm_local, &mm_vm_global, &mm_pool_dl, &mm_pool_coc, &mm_pool_color, &mm_pool_temp}) {
    mm_pool_destroy(*pool);
    *pool = nullptr;
  }
  // Only after the pools, whose destruction may still relieve pressure through the reserve pool
  // and the arena, and before the arena, from which the reserve pool draws its memory.
  stop_low_memory();
  delete arena;
  arena = nullptr;
}

}  // namespace rip
