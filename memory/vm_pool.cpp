// Segments of PostScript VM by save level; a restore frees whole segments.
#include "memory/vm_pool.h"

#include "memory/description.h"
#include "memory/footing.h"
#include "memory/sweep_group.h"
#include "memory/trace.h"

namespace rip {

namespace {

constexpr size_t kSegmentStep = 0x10000;

bool scan_unknown(ScanState&, void*, void*) {
  memory_fault("nobody has said what PostScript objects look like");
}

void* skip_grain(void* grain) {
  return static_cast<char*>(grain) + VmPool::kGrain;
}

}  // namespace

VmPool::VmPool(Arena& arena, VmPoint& object_point, VmPoint& string_point)
    : SweepPool(arena, {kGrain, scan_unknown, skip_grain}) {
  attached_[objects].point = &object_point;
  attached_[strings].point = &string_point;
}

VmPool::~VmPool() {
  restore(0);
  flip();
  for (Shelf& shelf : levels_[0]) free_segments(shelf);
}

// ---------------------------------------------------------------- levels

// The first segment of its kind at a level is as small as it can be, since most levels stay small.
Segment* VmPool::new_segment(Kind kind, size_t size) {
  const bool first = !current_shelf(kind).segments.first();
  const size_t step = first ? Arena::kPage : kSegmentStep;
  Segment* segment = SweepPool::new_segment(kind, (size + step - 1) / step * step);
  if (!segment && !first) segment = SweepPool::new_segment(kind, size);
  if (segment) segment->level = level_;
  return segment;
}

void VmPool::save(int level) {
  if (level <= level_ || level > kMaximumLevel) memory_fault("a save level is out of order");
  for (Kind kind : {objects, strings}) {
    if (attached_[kind].segment) detach(kind);
  }
  level_ = level;
}

void VmPool::restore(int level) {
  if (level < 0 || level > level_) memory_fault("a restore goes to a level that is not open");
  for (; level_ > level; --level_) {
    for (Kind kind : {objects, strings}) {
      if (!current_shelf(kind).segments.first()) continue;
      detach(kind);
      free_segments(current_shelf(kind));
    }
  }
}

size_t VmPool::free_size() const {
  size_t free = 0;
  for (int level = 0; level <= level_; ++level) {
    for (const Shelf& shelf : levels_[level]) free += free_in(shelf);
  }
  return free;
}

std::string VmPool::description() const {
  Description out;
  out.text("RVVM ").address(this).text(" {\n  size ").count(size());
  out.text("\n  grain shift ").count(grain_shift_);
  out.text("\n  save level ").count(level_).text(" (max ").count(kMaximumLevel).text(")\n");
  out.text("  saves and segments\n").text(kLegend);
  for (int level = 0; level <= level_; ++level) {
    out.text("  level ").count(level).text(":\n    segments:\n");
    for (const Shelf& shelf : levels_[level]) {
      for (const Segment& segment : shelf.segments) describe_group(out, segment);
    }
  }
  return out.text("}\n").take();
}

// ---------------------------------------------------------------- collection

// Only a reference tells an object from a record, so a segment can't be scanned from end to end.
// Local and global VM, which refer to each other and to no other pool, are condemned together, and
// have nothing to say when another pool is.
bool VmPool::condemns(const Pool& other) const {
  return dynamic_cast<const VmPool*>(&other);
}

void VmPool::grey(Trace&, Segment&) {}

void VmPool::fix(ScanState& state, Segment& segment, void*& reference) {
  if (state.rank != Rank::ambiguous && reaches_white(state, segment, reference)) {
    make_grey(state, segment, grain_of(segment, reference));
  }
}

void vm_fix_grains(ScanState& state, const void* base, size_t size) {
  if (size == 0) return;
  const auto start = reinterpret_cast<uintptr_t>(base);
  for (uintptr_t at = start & ~(VmPool::kGrain - 1); at < start + size; at += VmPool::kGrain) {
    auto* grain = reinterpret_cast<void*>(at);
    trace_fix(state, grain);
  }
}

bool vm_fix_record(ScanState& state, const void* base, size_t size) {
  const Segment* segment = state.trace.arena.segment_of(base);
  const bool keeps = state.rank != Rank::ambiguous && state.rank != Rank::weak;
  if (!segment || !segment->white || !keeps) return false;
  const auto offset = static_cast<size_t>(static_cast<const char*>(base) - segment->base);
  bit_table& nonwhite = segment->group->nonwhite;
  if (nonwhite.test(offset / VmPool::kGrain)) return false;
  nonwhite.set_range(offset / VmPool::kGrain, (offset + size - 1) / VmPool::kGrain + 1);
  ++state.counts.preserved_objects;
  return true;
}

}  // namespace rip
