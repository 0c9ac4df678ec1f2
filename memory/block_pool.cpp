// Blocks cut from free ranges, and segments given back as soon as nothing lies in them.
#include "memory/block_pool.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "memory/description.h"
#include "memory/poison.h"

namespace rip {

// Cuts blocks out of a set of free ranges and takes a new segment from the arena when no range is
// large enough. Both allocation calls end in one cutting step, while freed bytes return through a
// single function that merges them with their neighbours and hands wholly free segments back.
// Blocks carry no header, so a caller must pass the size it allocated with when it frees. The free
// ranges, the segment list and the total size have to change together.
BlockPool::BlockPool(Arena& arena, BlockPlacement placement, size_t extend, size_t average,
                     size_t align, size_t red_zone)
    : Pool(arena),
      free_(arena.nodes),
      placement_(placement),
      extend_(extend),
      average_(average),
      align_(std::clamp(align, size_t{8}, Arena::kPage)),
      red_zone_(red_zone),
      smallest_segment_(std::max(Arena::round_to_pages(extend), Arena::kPage)) {}

// What a block takes up. An empty one has an address of its own, too.
size_t BlockPool::footprint(size_t size) const {
  // With an alignment of 16 and no red zone, 20 bytes take up 32 and 0 bytes take up 16. The mask
  // works only because the alignment is a power of two.
  return (std::max(size, size_t{1}) + red_zone_ + align_ - 1) & ~(align_ - 1);
}

void* BlockPool::allocate(size_t size) {
  // Without this a size near SIZE_MAX would wrap around in footprint() and come out as a tiny
  // block.
  if (size > arena_.size()) return nullptr;
  return cut(footprint(size), size);
}

void* BlockPool::allocate_row(size_t size, size_t count) {
  const size_t stride = footprint(size);
  // Passing 0 as the used size leaves the unpoisoning to the loop, which opens each block's own
  // bytes but not the padding or red zone between them.
  char* row = static_cast<char*>(cut(stride * count, 0));
  if (row) {
    for (size_t i = 0; i < count; ++i) unpoison(row + i * stride, size);
  }
  return row;
}

inline void* BlockPool::cut(size_t bytes, size_t used) {
  char* block =
      placement_.highest_fit ? nullptr : free_.take_lowest(bytes, placement_.high_in_range);
  if (!block) block = cut_slowly(bytes);
  if (block) unpoison(block, used);
  return block;
}

[[gnu::noinline]] char* BlockPool::cut_slowly(size_t bytes) {
  // A highest-fit pool arrives here without having searched yet, so the ranges are tried before
  // the pool grows.
  if (!free_.find_lowest(bytes) && !add_segment(bytes)) return nullptr;
  return placement_.highest_fit ? free_.take_highest(bytes, placement_.high_in_range)
                                : free_.take_lowest(bytes, placement_.high_in_range);
}

bool BlockPool::add_segment(size_t size) {
  Segment* segment = arena_.allocate(std::max(size, extend_), placement_.high_in_arena, this);
  // When the usual segment size can't be had, a smaller one that just holds the request may still
  // fit.
  if (!segment && size < extend_) segment = arena_.allocate(size, placement_.high_in_arena, this);
  if (!segment) return false;
  if (!free_.insert(segment->base, segment->limit)) {
    arena_.free(segment);
    return false;
  }
  segments_.add_first(segment);
  size_ += segment->size();
  // give_back() relies on this being no larger than any segment of the pool, so it only ever goes
  // down.
  smallest_segment_ = std::min(smallest_segment_, segment->size());
  return true;
}

void BlockPool::free(void* block, size_t size) {
  char* base = static_cast<char*>(block);
  give_back(base, base + footprint(size));
}

void BlockPool::free_tail(void* block, size_t size, size_t used) {
  char* base = static_cast<char*>(block);
  poison(base + used, size - used);
  // With an alignment of 16 and no red zone, cutting 40 bytes to 20 frees bytes 32 to 48; cutting
  // them to 35 frees nothing, as both sizes take up 48.
  if (footprint(used) < footprint(size)) {
    give_back(base + footprint(used), base + footprint(size));
  }
}

bool BlockPool::fill(AddressRange& point, size_t size) {
  // Giving back the rest first lets it merge with its neighbours and count in the search below. It
  // also leaves `point` empty if the call fails.
  empty(point);
  if (size > arena_.size()) return false;
  if (free_.find_largest().size() < footprint(size) && !add_segment(footprint(size))) return false;
  // Looked up again, because a new segment may have changed which range is largest. Removing it
  // from the set keeps other allocations out while the caller cuts from it.
  point = free_.find_largest();
  free_.remove(point.base, point.limit);
  unpoison(point.base, point.size());
  return true;
}

void BlockPool::empty(AddressRange& point) {
  if (point) give_back(point.base, point.limit);
  point = {};
}

void BlockPool::give_back(char* base, char* limit) {
  poison(base, static_cast<size_t>(limit - base));
  const AddressRange range = free_.insert(base, limit);
  // A range shorter than the smallest segment can't contain a whole one, which spares most small
  // frees the walk.
  if (range.size() < smallest_segment_) return;
  // Segments that touch have grown together, so the range can hold several whole ones.
  for (char* at = range.base; at < range.limit;) {
    Segment* segment = arena_.segment_of(at);
    // Read before the segment goes back to the arena, after which its record must not be used.
    at = segment->limit;
    // A segment that sticks out of the range still has bytes in use. If the range starts in the
    // middle of one segment and runs to the end of the next, only the second is released.
    if (segment->base < range.base || segment->limit > range.limit) continue;
    free_.remove(segment->base, segment->limit);
    segments_.remove(segment);
    size_ -= segment->size();
    arena_.free(segment);
  }
}

// Clearing the free ranges first means that none is left pointing into a released segment. Any
// block or `point` handed out before is invalid afterwards, but the pool can be used again and
// grows anew on the next allocation.
void BlockPool::reset() {
  free_.clear();
  while (Segment* segment = segments_.first()) {
    segments_.remove(segment);
    arena_.free(segment);
  }
  size_ = 0;
}

// A sign for each unit: "[==]" is a run of allocated ones, "O" a single one, "." a free one.
void BlockPool::describe_runs(Description& out, const Segment& segment) const {
  const size_t units = segment.size() / align_;
  auto allocated = [&](size_t unit) {
    // Counting the unit past the end as free closes a run that reaches the end of the segment.
    if (unit >= units) return false;
    const char* address = segment.base + unit * align_;
    const AddressRange range = free_.at_or_after(address);
    return !range || range.base > address;
  };
  out.text("    MVSpan ").address(&segment);
  bool before = false, here = allocated(0);
  for (size_t unit = 0; unit < units; ++unit) {
    const bool behind = allocated(unit + 1);
    if (unit % 64 == 0) out.text("\n    ").address(segment.base + unit * align_).sign(' ');
    // The neighbours choose the sign: none gives 0, only the one behind 1, only the one before 2,
    // both 3. Three allocated units and a free one print as "[=].".
    out.sign(here ? "O[]="[2 * before + behind] : '.');
    before = std::exchange(here, behind);
  }
  out.text("\n");
}

std::string BlockPool::description() const {
  Description out;
  out.text("FFIT ").address(this).text(" {\n");
  out.text("  extendBy  ").hex(extend_).text("\n  avgSize   ").hex(average_);
  out.text("\n  total     ").count(size_).text("\n  free      ").count(free_.total());
  out.text("\n  lost      ").count(free_.lost()).text("\n");
  for (AddressRange range = free_.at_or_after(nullptr); range;
       range = free_.at_or_after(range.limit)) {
    out.text("  ").range(range.base, range.limit).text(" {").count(range.size()).text("}\n");
  }
  out.text("  Span allocation maps\n");
  for (const Segment& segment : segments_) describe_runs(out, segment);
  return out.text("}\n").take();
}

}  // namespace rip
