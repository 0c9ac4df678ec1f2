// A swept pool's part in a collection: the colours of its objects, from white to freed.
#include <algorithm>

#include "memory/sweep_group.h"
#include "memory/sweep_pool.h"
#include "memory/trace.h"

namespace rip {

// Calls each(first grain, grain behind) for every object, until it answers false.
template <typename Function>
bool SweepPool::for_objects(const Segment& segment, Function each) const {
  // An attached range counts as allocated though no object lies there yet, so flip() must have
  // detached every kind before this walk, or `skip` would read bare memory.
  const size_t end = grain_of(segment, segment.used);
  for (size_t grain = 0; grain < end;) {
    if (!is_allocated(segment, grain)) {
      ++grain;
      continue;
    }
    // The end is taken before `each` runs, because reclaim() poisons the object and nothing could
    // be read from it afterwards.
    const size_t behind = grain_behind(segment, grain);
    if (!each(grain, behind)) return false;
    grain = behind;
  }
  return true;
}

size_t SweepPool::grain_behind(const Segment& segment, size_t grain) const {
  char* end = static_cast<char*>(format_.skip(address_of(segment, grain)));
  // Rounds up to whole grains by way of the last byte: with 16-byte grains, an object of 40 bytes
  // at grain 0 ends in byte 39, which is grain 2, so 3 is returned.
  return grain_of(segment, end - 1) + 1;
}

// ---------------------------------------------------------------- the beginning

double SweepPool::benefit() {
  constexpr size_t kWorthIt = 131072;
  if (size_ <= kWorthIt || 2 * size_ <= last_reclaimed_) return 0;
  last_reclaimed_ = size_;
  return 1;
}

bool SweepPool::act() {
  const std::unique_ptr<Trace> trace = trace_create(arena_);
  if (!trace) return false;
  for (Segment* segment = arena_.segment_from(nullptr); segment;
       segment = arena_.segment_from(segment->limit)) {
    if (condemns(*segment->owner) && !trace_add_white(*trace, *segment)) return false;
  }
  return trace_start(*trace, 0.5, double(trace->condemned) / 2) && trace_finish(*trace);
}

void SweepPool::flip() {
  for (int kind = 0; kind < kKinds; ++kind) detach(static_cast<Kind>(kind));
}

bool SweepPool::make_group(Segment& segment) {
  SweepGroup group;
  group.grains = grain_of(segment, segment.limit);
  if (!group.allocated.create(group.grains) || !group.nongrey.create(group.grains) ||
      !group.nonwhite.create(group.grains)) {
    return false;
  }
  void* record = arena_.groups.allocate();
  // The group is built aside and moved in last, so a failure leaves segment.group null.
  // free_segment() has to call the destructor by hand.
  if (record) segment.group = new (record) SweepGroup(std::move(group));
  return record;
}

bool SweepPool::whiten(Trace& trace, Segment& segment) {
  flip();
  if (!segment.group && !make_group(segment)) return false;
  SweepGroup& group = *segment.group;
  // Behind a frontier nothing has ever been allocated, so its bits are clear.
  if (!group.holes) group.allocated.set_range(0, grain_of(segment, segment.used));
  group.nongrey.set_range(0, group.grains);
  // With `allocated` 1100, `nonwhite` becomes 0011 while `nongrey` is 1111: two white grains, then
  // two black ones that no reference can bring to life.
  group.nonwhite.copy_inverted_range(group.allocated, 0, group.grains);
  group.first_grey = group.grains;
  group.ambiguous_fixes = false;
  trace.condemned += segment.size();
  segment.white = true;
  return true;
}

void SweepPool::grey(Trace& trace, Segment& segment) {
  if (!segment.white) seg_set_grey(trace, segment, true);
}

// ---------------------------------------------------------------- marking

bool SweepPool::reaches_white(ScanState& state, Segment& segment, void*& reference) const {
  if (segment.group->nonwhite.test(grain_of(segment, reference))) return false;
  state.was_marked = false;
  // Weak references are scanned last, so an object that is still white here is dead.
  if (state.rank == Rank::weak) {
    reference = nullptr;
    return false;
  }
  ++state.counts.preserved_objects;
  return true;
}

// What holds no references is black at once.
void SweepPool::make_grey(ScanState& state, Segment& segment, size_t grain) const {
  SweepGroup& group = *segment.group;
  group.nonwhite.set(grain);
  if (!segment.ranks) return;
  group.nongrey.clear(grain);
  // An object may refer to one further down, so the mark has to move back or scan() would miss it.
  group.first_grey = std::min(group.first_grey, grain);
  seg_set_grey(state.trace, segment, true);
}

void SweepPool::fix(ScanState& state, Segment& segment, void*& reference) {
  const bool ambiguous = state.rank == Rank::ambiguous;
  if (ambiguous && reinterpret_cast<uintptr_t>(reference) % format_.alignment) return;
  if (!reaches_white(state, segment, reference)) return;
  const size_t grain = grain_of(segment, reference);
  make_grey(state, segment, grain);
  segment.group->ambiguous_fixes |= ambiguous;
  // Blackening the rest needs grain_behind(), which must be given the start of an object; an
  // ambiguous word can't promise that.
  if (!ambiguous && !segment.ranks) {
    segment.group->nonwhite.set_range(grain, grain_behind(segment, grain));
  }
}

// An ambiguous word that points into the middle of an object keeps nothing, and is no object to
// scan.
void SweepPool::forget_inner_greys(Segment& segment) const {
  for_objects(segment, [&](size_t first, size_t behind) {
    // If a word hit grain 6 of an object in 4 to 7, grain 6 turns black while grain 4 stays white,
    // and reclaim() frees the object.
    segment.group->nongrey.set_range(first + 1, behind);
    return true;
  });
  segment.group->ambiguous_fixes = false;
}

bool SweepPool::scan(ScanState& state, Segment& segment) {
  auto scan_object = [&](size_t first, size_t behind) {
    state.counts.scanned_size += (behind - first) << grain_shift_;
    return format_.scan(state, address_of(segment, first), address_of(segment, behind));
  };
  if (!segment.white) return for_objects(segment, scan_object);

  SweepGroup& group = *segment.group;
  for (;;) {
    if (group.ambiguous_fixes) forget_inner_greys(segment);
    const auto grey = group.nongrey.find_clear_run(group.first_grey, group.grains, 1);
    group.first_grey = grey ? grey->base : group.grains;
    if (!grey) return true;
    const size_t behind = grain_behind(segment, grey->base);
    // A failure leaves the object grey, and `first_grey` no higher than it, so that the second
    // attempt finds it again.
    if (!scan_object(grey->base, behind)) return false;
    group.nongrey.set(grey->base);
    group.nonwhite.set_range(grey->base, behind);
  }
}

void SweepPool::blacken(Segment& segment) {
  if (!segment.white) return;
  // Called when no reference in the segment can lead to a white object: grey ones turn black
  // unscanned, while white ones stay white because `nonwhite` is left alone.
  segment.group->nongrey.set_range(0, segment.group->grains);
  segment.group->first_grey = segment.group->grains;
}

// ---------------------------------------------------------------- the end

void SweepPool::reclaim(Trace& trace, Segment& segment) {
  SweepGroup& group = *segment.group;
  if (!group.holes) group.free = group.grains - grain_of(segment, segment.used);
  size_t freed = 0;
  for_objects(segment, [&](size_t first, size_t behind) {
    if (group.nonwhite.test(first)) return true;
    group.allocated.clear_range(first, behind);
    poison(address_of(segment, first), (behind - first) << grain_shift_);
    freed += behind - first;
    return true;
  });
  // Only now, after the walk, do the bits take over from the frontier; `used` moves to the limit
  // so that later walks cover the whole segment.
  group.holes = true;
  group.free += freed;
  // An upper bound, not a measurement: 64 grains with 40 used and 10 freed have 34 free, perhaps
  // in several holes. attach() lowers it when a search fails.
  group.longest_hole = group.free;
  segment.used = segment.limit;
  segment.white = false;
  trace.reclaimed_size += freed << grain_shift_;
  trace.preserved_size += (group.grains - group.free) << grain_shift_;

  Shelf& shelf = shelf_of(segment);
  if (group.free < group.grains) {
    shelf.most_free = std::max(shelf.most_free, room(segment));
    return;
  }
  free_segment(shelf, segment);
  last_reclaimed_ = size_;
}

}  // namespace rip
