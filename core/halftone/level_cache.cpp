// Finding room for a level's bitmap.
#include "core/halftone/level_cache.h"

#include <utility>

namespace rip {

// Hands painters the bitmap of a level, building it on first demand and sharing it where memory
// allows. allocate must come before painting; without its arrays each load builds in the painter's
// own hold. Otherwise a load goes under the mutex through the lasting bitmaps, then the passing
// ones, then the hold's own. Holders of a passing bitmap are counted up under that mutex but down
// without it, so the release here pairs with the acquire in free_passing: the bitmap is rebuilt
// only after its last reader is done.
void LevelHold::release() {
  if (holders_) std::exchange(holders_, nullptr)->fetch_sub(1, std::memory_order_release);
  own_cache_ = nullptr;
}

bool LevelCache::allocate(size_t lasting, size_t passing) {
  // Not cleared: what is never built into costs no memory.
  size_t words = (lasting + passing) * form_->tile.words();
  memory_ = {static_cast<uint32_t*>(mm_alloc(mm_pool_temp, words * sizeof(uint32_t))),
             {mm_pool_temp, words}};
  if (memory_) passing_ = pool_array<Passing>(mm_pool_temp, passing);
  if (passing_) levels_ = pool_array<Level>(mm_pool_temp, form_->top_level());
  if (!levels_) {
    drop();
    return false;
  }
  lasting_count_ = lasting;
  passing_count_ = passing;
  return true;
}

void LevelCache::drop() {
  levels_.reset();
  passing_.reset();
  memory_.reset();
}

const uint32_t* LevelCache::built(int32_t level) const {
  if (level < 1 || level >= form_->top_level()) return nullptr;
  const Level& known = levels_[size_t(level)];
  return known.passing ? memory_of(*known.passing) : known.lasting.load(std::memory_order_relaxed);
}

// Starts from the nearest level already built, the lower one first at equal distance. With 16 as
// top level, level 3 has a reach of 3 and tries 2, 4, 1 and 5; if none is there it builds from
// nothing.
void LevelCache::build(uint16_t level, uint32_t* bitmap) const {
  // Beyond that, full ink or paper is nearer.
  int32_t reach = std::min<int32_t>(level, form_->top_level() - level);
  for (int32_t distance = 1; distance < reach; ++distance) {
    for (int32_t other : {level - distance, level + distance}) {
      if (const uint32_t* neighbour = built(other)) {
        return halftone_build_level_bitmap(*form_, level, bitmap, neighbour, other);
      }
    }
  }
  halftone_build_level_bitmap(*form_, level, bitmap, nullptr, 0);
}

LevelCache::Passing* LevelCache::free_passing() {
  for (size_t tries = 0; tries < passing_count_; ++tries) {
    Passing& passing = passing_[next_passing_++ % passing_count_];
    // A count of 0 can't rise again meanwhile, since claims are made only under the mutex that the
    // caller holds.
    if (passing.holders.load(std::memory_order_acquire) == 0) return &passing;
  }
  return nullptr;
}

const uint32_t* LevelCache::load_own(uint16_t level, LevelHold& hold) const {
  hold.own_.resize(form_->tile.words());
  uint32_t* bitmap = hold.own_.data();
  bool known = hold.own_cache_ == this;
  if (!known || hold.own_level_ != level) {
    // If the hold has another level of this cache, that bitmap is changed in place.
    halftone_build_level_bitmap(*form_, level, bitmap, known ? bitmap : nullptr, hold.own_level_);
  }
  hold.own_cache_ = this;
  hold.own_level_ = level;
  return bitmap;
}

const uint32_t* LevelCache::halftone_cache_load(uint16_t level, LevelHold& hold) {
  // Comes before the search, so that a painter's old claim can't keep the only passing bitmap from
  // being reused.
  if (hold.holders_) hold.release();
  if (!levels_) return load_own(level, hold);
  std::lock_guard lock(mutex_);
  Level& wanted = levels_[level];
  // Another painter may have been quicker.
  if (const uint32_t* bitmap = wanted.lasting.load(std::memory_order_relaxed)) return bitmap;
  if (lasting_used_ < lasting_count_) {
    uint32_t* bitmap = memory_of(lasting_used_++);
    build(level, bitmap);
    // Stored only when the bitmap is complete, because bitmap() reads this pointer without the
    // lock.
    wanted.lasting.store(bitmap, std::memory_order_release);
    return bitmap;
  }
  if (!wanted.passing) {
    Passing* passing = free_passing();
    if (!passing) return load_own(level, hold);
    build(level, memory_of(*passing));
    // The old level loses the bitmap only after the build, which may thus start from what the
    // bitmap still holds. A bitmap not used before has level 0, whose slot serves no level.
    levels_[std::exchange(passing->level, level)].passing = nullptr;
    wanted.passing = passing;
  }
  hold.holders_ = &wanted.passing->holders;
  hold.holders_->fetch_add(1, std::memory_order_relaxed);
  return memory_of(*wanted.passing);
}

}  // namespace rip
