// The bitmaps of a form's levels while a page is painted, by any number of painters.
//
// A bitmap is built when it is first asked for. As far as memory goes it then stays, and is found
// without a lock. The other levels take turns in a few passing bitmaps, none of which is used again
// while a painter holds it. If even those are lacking a painter builds in a bitmap of its own: a
// shortage costs time, and never changes a pixel. Where the bitmaps would take too much room, a map
// of the pixels serves all levels instead.
#pragma once

#include <atomic>
#include <mutex>

#include "core/halftone/turn_map.h"

namespace rip {

class LevelCache;

// A painter's claim on the bitmap that it was given last. It ends before the cache does.
class LevelHold {
 public:
  LevelHold() = default;
  ~LevelHold() { release(); }
  LevelHold(const LevelHold&) = delete;
  LevelHold& operator=(const LevelHold&) = delete;

  void release();

 private:
  friend class LevelCache;
  std::atomic<int32_t>* holders_ = nullptr;  // of a passing bitmap
  const LevelCache* own_cache_ = nullptr;    // whose level `own_` has
  int32_t own_level_ = 0;
  std::vector<uint32_t> own_;
};

class LevelCache {
 public:
  explicit LevelCache(form_ptr form) : form_(std::move(form)) {}

  // On the interpreter's thread, before painting. False without memory; then there are none.
  [[nodiscard]] bool allocate(size_t lasting, size_t passing);
  void drop();
  // In place of bitmaps. False without memory.
  [[nodiscard]] bool use_turns() { return (turns_ = turn_map_of(*form_)) != nullptr; }
  // The map, or null where there are bitmaps.
  const int16_t* turns() const { return turns_ ? turns_->levels.get() : nullptr; }

  const halftone_form& form() const { return *form_; }

  // For a level between full ink and paper. Valid until the hold is used again.
  const uint32_t* bitmap(uint16_t level, LevelHold& hold) {
    const uint32_t* found =
        levels_ ? levels_[level].lasting.load(std::memory_order_acquire) : nullptr;
    return found ? found : halftone_cache_load(level, hold);
  }

 private:
  struct Passing {
    std::atomic<int32_t> holders = 0;
    uint16_t level = 0;  // 0: none yet
  };
  struct Level {
    std::atomic<const uint32_t*> lasting = nullptr;
    Passing* passing = nullptr;
  };

  const uint32_t* halftone_cache_load(uint16_t level, LevelHold& hold);
  const uint32_t* load_own(uint16_t level, LevelHold& hold) const;
  Passing* free_passing();
  uint32_t* memory_of(size_t place) const { return memory_.get() + place * form_->tile.words(); }
  uint32_t* memory_of(const Passing& passing) const {
    return memory_of(lasting_count_ + size_t(&passing - passing_.get()));
  }
  const uint32_t* built(int32_t level) const;
  void build(uint16_t level, uint32_t* bitmap) const;

  form_ptr form_;
  std::shared_ptr<const turn_map> turns_;
  PoolArray<Level> levels_;
  PoolArray<Passing> passing_;
  PoolArray<uint32_t> memory_;  // the lasting bitmaps, then the passing ones
  size_t lasting_count_ = 0, passing_count_ = 0;

  std::mutex mutex_;  // for what follows, and for all that changes above
  size_t lasting_used_ = 0;
  size_t next_passing_ = 0;
};

}  // namespace rip
