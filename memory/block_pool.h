// Memory that is freed block by block: first fit over a set of free ranges that grow together.
#pragma once

#include <cstddef>
#include <string>

#include "memory/arena.h"
#include "memory/free_ranges.h"

namespace rip {

class Description;

struct BlockPlacement {
  bool high_in_arena;        // where its segments lie
  bool high_in_range;        // which end of a free range a block is cut from
  bool highest_fit = false;  // which of the ranges that are large enough
};

class BlockPool final : public Pool {
 public:
  // `extend` is the usual size of a segment; `align` a power of two, at most a page.
  BlockPool(Arena& arena, BlockPlacement placement, size_t extend, size_t average, size_t align,
            size_t red_zone);
  ~BlockPool() override { reset(); }

  void* allocate(size_t size);
  // `count` blocks, each `footprint` from the next and freed on its own.
  void* allocate_row(size_t size, size_t count);
  size_t footprint(size_t size) const;
  // Segments that become wholly free go back to the arena.
  void free(void* block, size_t size);
  // Frees what lies behind the first `used` bytes of a block.
  void free_tail(void* block, size_t size, size_t used);
  // For a caller that cuts blocks off the low end of `point` by itself, `footprint` bytes each. The
  // first gives back what is left of it and takes the largest free range whole, at least `size`.
  [[nodiscard]] bool fill(AddressRange& point, size_t size);
  void empty(AddressRange& point);
  // Drops every block at once.
  void reset();

  size_t size() const { return size_; }
  size_t free_size() const { return free_.total(); }
  std::string description() const override;

 private:
  void* cut(size_t bytes, size_t used);
  char* cut_slowly(size_t bytes);
  bool add_segment(size_t size);
  void give_back(char* base, char* limit);
  void describe_runs(Description& out, const Segment& segment) const;

  FreeRanges free_;
  SegmentList segments_;
  BlockPlacement placement_;
  size_t extend_;
  size_t average_;
  size_t align_;
  size_t red_zone_;  // untouchable bytes behind each block, in sanitizer builds
  size_t size_ = 0;
  size_t smallest_segment_;
};

}  // namespace rip
