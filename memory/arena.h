// The address space that all pools share. It is handed out in segments of whole pages, and what is
// committed of it is counted against a limit that the low-memory protocol moves.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "memory/control_memory.h"
#include "memory/free_ranges.h"
#include "memory/messages.h"
#include "memory/pool.h"
#include "memory/roots.h"

namespace rip {

// In which zones objects may have moved, for tables that are ordered by address.
struct LocationHistory {
  size_t epoch = 0;
  std::array<ZoneSet, 4> since = {};  // each of the last epochs
  ZoneSet prehistory = 0;

  void age(ZoneSet moved);
  ZoneSet moved_since(size_t then) const;
};

class Arena {
  ControlMemory control_;  // all else lies in it

 public:
  // Null when there is no address space of this size. With a base it lies in that block of the
  // caller's, of which nothing is committed or given back; null when that holds no page.
  static std::unique_ptr<Arena> create(size_t size, void* base = nullptr);
  // A further block for such an arena.
  [[nodiscard]] bool add_block(void* base, size_t size);
  ~Arena();
  Arena(const Arena&) = delete;
  Arena& operator=(const Arena&) = delete;

  // Null when no run of pages is large enough, or when it can't be committed below the limit.
  // `size` is rounded up to whole pages.
  Segment* allocate(size_t size, bool high, Pool* owner);
  // Its pages stay committed as spare ones, up to the spare limit.
  void free(Segment* segment);
  Segment* segment_of(const void* address) const {
    const Block* block = first_.holds(address) ? &first_ : block_of(address);
    return block ? *block->page_of(address) : nullptr;
  }
  // The lowest that ends above the address.
  Segment* segment_from(const char* address) const;

  // False when more than this has to stay committed.
  bool set_commit_limit(size_t limit);
  void set_spare_limit(size_t limit);
  size_t committed() const { return committed_ + control_.counted(); }
  size_t spare() const { return spare_.total(); }
  size_t size() const { return size_; }
  // The machine has just refused it memory, of which other programs have more.
  bool is_crowded_out() const;
  int zone_shift() const { return zone_shift_; }

  UnitPool nodes;   // of sets of free ranges
  UnitPool groups;  // of swept segments
  Chain<Pool, &Pool::in_arena> pools;

  // The collector's.
  Chain<Root, &Root::in_arena> roots;
  MessageQueue messages;
  LocationHistory locations;
  bool tracing = false;

  static constexpr size_t kPage = 4096;
  static size_t round_to_pages(size_t size) { return (size + kPage - 1) & ~(kPage - 1); }

 private:
  // Pages in one piece, with their table in front.
  struct Block {
    char* base;
    size_t size;
    Segment** pages;  // for each page its segment; memory stands behind it only where it is used

    size_t offset(const void* address) const {
      return reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(base);
    }
    bool holds(const void* address) const { return offset(address) < size; }
    Segment** page_of(const void* address) const { return &pages[offset(address) / kPage]; }
  };

  // Small jobs run on a machine that is full, too.
  static constexpr size_t kFirstLook = 0x4000000, kBetweenLooks = 0x1000000;

  static Block reserve_block(size_t size);
  static Block borrow_block(void* base, size_t size);
  Arena(const Block& block, bool borrowed);
  const Block* block_of(const void* address) const;
  void set_pages(const Segment& segment, Segment* entry);
  char* take(size_t size, bool high);
  void end_rest();
  char* commit(char* base, char* limit);
  void make_spare(char* base, char* limit);
  void purge_spare();
  void decommit(char* base, size_t size);
  bool machine_has(size_t size);

  Block first_;
  std::vector<Block> blocks_;  // all of them, by address
  bool borrowed_;
  size_t size_;
  int zone_shift_;
  UnitPool segment_records_;
  FreeRanges free_;
  FreeRanges spare_;    // the part of `free_` that is committed
  FreeRanges resting_;  // in sanitizer builds: freed, and not to be used for a while
  char* low_reach_;     // how far segments have ever come from the low end
  char* high_reach_;    // and from the high end
  size_t committed_ = 0;
  size_t commit_limit_ = SIZE_MAX;
  size_t next_look_ = kFirstLook;  // at how much committed memory the machine is asked again
  size_t refused_ = SIZE_MAX;      // how much it had no room for when it was asked last,
  int64_t refused_until_ = 0;      // which holds for a moment
  size_t spare_limit_ = 0;
};

}  // namespace rip
