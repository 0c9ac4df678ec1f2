// Segments of PostScript VM by save level. Allocation runs through one segment of each kind at a
// time; a restore frees whole segments.
#include "memory/vm_pool.h"

#include <algorithm>

#include "memory/description.h"
#include "memory/footing.h"
#include "memory/poison.h"

namespace rip {

namespace {

constexpr size_t kSegmentStep = 0x10000;

size_t room(const Segment* segment) {
  return static_cast<size_t>(segment->limit - segment->used);
}

}  // namespace

VmPool::~VmPool() {
  if (level_ > 0) restore(0);
  for (Kind kind : {objects, strings}) {
    detach(kind);
    while (Segment* segment = levels_[0].segments[kind].first) {
      levels_[0].segments[kind].remove(segment);
      arena_.free(segment);
    }
  }
}

// Leaves the rest of the segment to whoever finds it large enough.
void VmPool::detach(Kind kind) {
  Attached& attached = attached_[kind];
  if (!attached.segment) return;
  attached.segment->used = attached.point->next;
  size_t& most_free = levels_[level_].most_free[kind];
  most_free = std::max(most_free, room(attached.segment));
  *attached.point = {};
  attached.segment = nullptr;
}

Segment* VmPool::segment_with_room(Kind kind, size_t size) {
  Level& level = levels_[level_];
  if (size > level.most_free[kind]) return nullptr;
  size_t most_free = 0;
  for (Segment* segment = level.segments[kind].first; segment; segment = segment->next) {
    if (room(segment) >= size) return segment;
    most_free = std::max(most_free, room(segment));
  }
  level.most_free[kind] = most_free;
  return nullptr;
}

// The first segment of its kind at a level is as small as it can be, since most levels stay small.
Segment* VmPool::new_segment(Kind kind, size_t size) {
  SegmentList& segments = levels_[level_].segments[kind];
  const size_t step = segments.first ? kSegmentStep : Arena::kPage;
  Segment* segment = arena_.allocate((size + step - 1) / step * step, true, this);
  if (!segment && segments.first) segment = arena_.allocate(size, true, this);
  if (!segment) return nullptr;
  segment->level = level_;
  segment->position = size_;
  segments.add(segment);
  size_ += segment->size();
  return segment;
}

void* VmPool::allocate(Kind kind, size_t size) {
  if (size > arena_.size()) return nullptr;
  size = std::max((size + 15) & ~size_t{15}, size_t{16});
  VmPoint& point = *attached_[kind].point;
  if (size > static_cast<size_t>(point.limit - point.next)) {
    detach(kind);
    Segment* segment = segment_with_room(kind, size);
    if (!segment) segment = new_segment(kind, size);
    if (!segment) return nullptr;
    attached_[kind].segment = segment;
    point = {segment->used, segment->limit};
    segment->used = segment->limit;
  }
  void* block = point.next;
  point.next += size;
  return block;
}

void VmPool::save(int level) {
  if (level <= level_ || level > kMaximumLevel) memory_fault("a save level is out of order");
  detach(objects);
  detach(strings);
  level_ = level;
}

void VmPool::restore(int level) {
  if (level < 0 || level > level_) memory_fault("a restore goes to a level that is not open");
  for (; level_ > level; --level_) {
    for (Kind kind : {objects, strings}) {
      detach(kind);
      SegmentList& segments = levels_[level_].segments[kind];
      while (Segment* segment = segments.first) {
        segments.remove(segment);
        size_ -= segment->size();
        arena_.free(segment);
      }
      levels_[level_].most_free[kind] = 0;
    }
  }
}

size_t VmPool::free_size() const {
  size_t free = 0;
  for (const Attached& attached : attached_) {
    free += static_cast<size_t>(attached.point->limit - attached.point->next);
  }
  for (int level = 0; level <= level_; ++level) {
    for (const SegmentList& segments : levels_[level].segments) {
      for (const Segment* segment = segments.first; segment; segment = segment->next) {
        free += room(segment);
      }
    }
  }
  return free;
}

std::string VmPool::description() const {
  Description out;
  out.text("RVVM ").address(this).text(" {\n  size ").count(size_);
  out.text("\n  save level ").count(level_).text(" (max ").count(kMaximumLevel).text(")\n");
  for (int level = 0; level <= level_; ++level) {
    out.text("  level ").count(level).text(":\n");
    for (Kind kind : {objects, strings}) {
      for (const Segment* segment = levels_[level].segments[kind].first; segment;
           segment = segment->next) {
        const bool attached = segment == attached_[kind].segment;
        const char* used = attached ? attached_[kind].point->next : segment->used;
        out.text(kind == objects ? "    objects " : "    strings ");
        out.range(segment->base, segment->limit);
        out.text(" used ").count(used - segment->base).text(attached ? " >\n" : "\n");
      }
    }
  }
  return out.text("}\n").take();
}

}  // namespace rip
