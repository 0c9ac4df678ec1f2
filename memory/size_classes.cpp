// The slow half of the size-class caches: filling a list that is empty and draining one that is
// full. Both move a good part of what a class may hold, so that a list that swings between
// allocation and freeing stays away from its ends.
#include "memory/size_classes.h"

#include <algorithm>

#include "memory/block_pool.h"
#include "memory/footing.h"
#include "memory/low_memory.h"

namespace rip {

namespace {

constexpr size_t kLargestClass = 0x10000;
constexpr size_t kUnit = 8;
constexpr uint32_t kLongestRow = 1024;

// The cache, its slots and its table lie in one block of the temporary pool.
size_t cache_bytes(size_t classes, size_t largest) {
  return sizeof(mm_sac) + classes * sizeof(mm_sac::Slot) + largest / kUnit + 1;
}

size_t slot_count(const mm_sac& cache) {
  return size_t{cache.slot_of[cache.largest / kUnit]} + 1;
}

void drain(mm_pool* pool, mm_sac::Slot& slot, size_t count) {
  while (count-- > 0) pool->blocks->free(slot.pop(slot.block_size), slot.block_size);
}

// One search for all of them, and blocks that are used one after the other lie side by side.
void fill(mm_pool* pool, mm_sac::Slot& slot) {
  size_t count = std::min(slot.maximum / 3, kLongestRow) + 1;
  char* row = static_cast<char*>(pool->blocks->allocate_row(slot.block_size, count));
  if (!row) {
    count = 1;
    row = static_cast<char*>(pool->blocks->allocate(slot.block_size));
  }
  if (!row) return;
  const size_t stride = pool->blocks->footprint(slot.block_size);
  while (count-- > 0) slot.push(row + count * stride);
}

void* allocate_cached(mm_pool* pool, size_t size) {
  if (size > pool->cache->largest) return pool->blocks->allocate(size);
  mm_sac::Slot& slot = pool->cache->slot_for(size);
  if (slot.count == 0) fill(pool, slot);
  return slot.count > 0 ? slot.pop(size) : nullptr;
}

}  // namespace

mm_sac no_size_classes = [] {
  static const uint8_t slot_of[1] = {0};
  static mm_sac::Slot slot = {nullptr, 0, 0, kUnit};
  return mm_sac{0, slot_of, &slot};
}();

void* mm_sac_alloc_slow(mm_pool* pool, size_t size) {
  if (!mm_is_low) {
    if (void* block = allocate_cached(pool, size)) return block;
  }
  return allocate_under_pressure(allocate_cached, pool, size);
}

void mm_sac_free_slow(mm_pool* pool, void* block, size_t size) {
  if (size > pool->cache->largest) return mm_free(pool, block, size);
  mm_sac::Slot& slot = pool->cache->slot_for(size);
  if (slot.maximum == 0) return mm_free(pool, block, slot.block_size);
  if (slot.count >= slot.maximum) drain(pool, slot, std::max(2 * slot.count / 3, 1u));
  slot.push(block);
  relieve_pressure();
}

bool mm_sac_create(mm_pool* pool, std::span<const mm_sac_class> classes) {
  if (classes.empty() || classes.size() > 255 || !mm_sac_absent(pool) ||
      classes.back().block_size > kLargestClass) {
    memory_fault("a size-class cache can't have these classes");
  }
  const size_t largest = (classes.back().block_size + kUnit - 1) / kUnit * kUnit;
  void* memory = mm_alloc(mm_pool_temp, cache_bytes(classes.size(), largest));
  if (!memory) return false;
  mm_sac* cache = static_cast<mm_sac*>(memory);
  mm_sac::Slot* slots = reinterpret_cast<mm_sac::Slot*>(cache + 1);
  uint8_t* slot_of = reinterpret_cast<uint8_t*>(slots + classes.size());
  size_t unit = 0;
  for (size_t i = 0; i < classes.size(); ++i) {
    const size_t block_size = (classes[i].block_size + kUnit - 1) / kUnit * kUnit;
    slots[i] = {nullptr, 0, classes[i].cached_count, block_size};
    for (; unit <= block_size / kUnit; ++unit) slot_of[unit] = static_cast<uint8_t>(i);
  }
  *cache = {largest, slot_of, slots};
  pool->cache = cache;
  return true;
}

void mm_sac_destroy(mm_pool* pool) {
  if (mm_sac_absent(pool)) return;
  mm_sac* cache = pool->cache;
  const size_t count = slot_count(*cache);
  for (size_t i = 0; i < count; ++i) drain(pool, cache->slots[i], cache->slots[i].count);
  pool->cache = &no_size_classes;
  mm_free(mm_pool_temp, cache, cache_bytes(count, cache->largest));
}

void forget_cached_blocks(mm_pool* pool) {
  const mm_sac& cache = *pool->cache;
  for (size_t i = 0; i < slot_count(cache); ++i) {
    cache.slots[i].first = nullptr;
    cache.slots[i].count = 0;
  }
}

bool mm_sac_absent(const mm_pool* pool) {
  return pool->cache == &no_size_classes;
}

}  // namespace rip
