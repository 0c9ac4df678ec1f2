// The address space that all pools share. It is handed out in segments of whole pages, and what is
// committed of it is counted against a limit that the low-memory protocol moves.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "memory/control_memory.h"
#include "memory/free_ranges.h"

namespace rip {

struct Segment {
  char* base;
  char* limit;
  const void* owner;  // the pool that has it
  Segment* next;      // in the owner's list
  Segment* previous;

  // PostScript VM only.
  char* used;       // allocation has come this far
  int level;        // the save level that it belongs to; -1 outside PostScript VM
  size_t position;  // how large its pool was before it came

  size_t size() const { return static_cast<size_t>(limit - base); }
};

// The segments of a pool, the newest first.
struct SegmentList {
  Segment* first = nullptr;

  void add(Segment* segment);
  void remove(Segment* segment);
};

class Arena {
 public:
  // Null when there is no address space of this size.
  static std::unique_ptr<Arena> create(size_t size);
  ~Arena();
  Arena(const Arena&) = delete;
  Arena& operator=(const Arena&) = delete;

  // Null when no run of pages is large enough, or when it can't be committed below the limit.
  // `size` is rounded up to whole pages.
  Segment* allocate(size_t size, bool high, const void* owner);
  // Its pages stay committed as spare ones, up to the spare limit.
  void free(Segment* segment);
  Segment* segment_of(const void* address) const {
    const size_t offset = reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(base_);
    return offset < size_ ? pages_[offset / kPage] : nullptr;
  }

  // False when more than this has to stay committed.
  bool set_commit_limit(size_t limit);
  void set_spare_limit(size_t limit);
  size_t committed() const { return committed_ + control_.bytes(); }
  size_t spare() const { return spare_.total(); }
  size_t size() const { return size_; }
  FreeRangeNodes& nodes() { return nodes_; }

  static constexpr size_t kPage = 4096;
  static size_t round_to_pages(size_t size) { return (size + kPage - 1) & ~(kPage - 1); }

 private:
  Arena(char* base, size_t size, Segment** pages);
  char* take(size_t size, bool high);
  void end_rest();
  char* commit(char* base, char* limit);
  void make_spare(char* base, char* limit);
  void purge_spare();
  Segment* new_segment();

  char* base_;
  size_t size_;
  Segment** pages_;  // for each page its segment; memory stands behind it only where it is used
  ControlMemory control_;
  FreeRangeNodes nodes_;
  FreeRanges free_;
  FreeRanges spare_;    // the part of `free_` that is committed
  FreeRanges resting_;  // in sanitizer builds: freed, and not to be used for a while
  char* low_reach_;     // how far segments have ever come from the low end
  char* high_reach_;    // and from the high end
  Segment* segment_records_ = nullptr;
  size_t committed_ = 0;
  size_t commit_limit_ = SIZE_MAX;
  size_t spare_limit_ = 0;
};

}  // namespace rip
