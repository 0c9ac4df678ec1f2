// Blocks cut from free ranges, and segments given back as soon as nothing lies in them.
#include "memory/block_pool.h"

#include <algorithm>
#include <cstdint>

#include "memory/description.h"
#include "memory/poison.h"

namespace rip {

BlockPool::BlockPool(Arena& arena, BlockPlacement placement, size_t extend, size_t average,
                     size_t align, size_t red_zone)
    : arena_(arena),
      free_(arena.nodes()),
      placement_(placement),
      extend_(extend),
      average_(average),
      align_(std::clamp(align, size_t{8}, Arena::kPage)),
      red_zone_(red_zone),
      smallest_segment_(std::max(Arena::round_to_pages(extend), Arena::kPage)) {}

// What a block takes up. An empty one has an address of its own, too.
size_t BlockPool::footprint(size_t size) const {
  return (std::max(size, size_t{1}) + red_zone_ + align_ - 1) & ~(align_ - 1);
}

void* BlockPool::allocate(size_t size) {
  if (size > arena_.size()) return nullptr;
  return cut(footprint(size), size);
}

void* BlockPool::allocate_row(size_t size, size_t count) {
  const size_t stride = footprint(size);
  char* row = static_cast<char*>(cut(stride * count, 0));
  if (row) {
    for (size_t i = 0; i < count; ++i) unpoison(row + i * stride, size);
  }
  return row;
}

void* BlockPool::cut(size_t bytes, size_t used) {
  char* block = free_.take_lowest(bytes, placement_.high_in_range);
  if (!block && add_segment(bytes)) {
    block = free_.take_lowest(bytes, placement_.high_in_range);
  }
  if (block) unpoison(block, used);
  return block;
}

bool BlockPool::add_segment(size_t size) {
  Segment* segment = arena_.allocate(std::max(size, extend_), placement_.high_in_arena, this);
  if (!segment && size < extend_) segment = arena_.allocate(size, placement_.high_in_arena, this);
  if (!segment) return false;
  if (!free_.insert(segment->base, segment->limit)) {
    arena_.free(segment);
    return false;
  }
  segments_.add(segment);
  size_ += segment->size();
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
  if (footprint(used) < footprint(size)) {
    give_back(base + footprint(used), base + footprint(size));
  }
}

void BlockPool::give_back(char* base, char* limit) {
  poison(base, static_cast<size_t>(limit - base));
  const AddressRange range = free_.insert(base, limit);
  if (range.size() < smallest_segment_) return;
  // Segments that touch have grown together, so the range can hold several whole ones.
  for (char* at = range.base; at < range.limit;) {
    Segment* segment = arena_.segment_of(at);
    at = segment->limit;
    if (segment->base < range.base || segment->limit > range.limit) continue;
    free_.remove(segment->base, segment->limit);
    segments_.remove(segment);
    size_ -= segment->size();
    arena_.free(segment);
  }
}

void BlockPool::reset() {
  free_.clear();
  while (Segment* segment = segments_.first) {
    segments_.remove(segment);
    arena_.free(segment);
  }
  size_ = 0;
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
  return out.text("}\n").take();
}

}  // namespace rip
