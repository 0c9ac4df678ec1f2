// Allocation runs through one free range of each kind at a time: behind a segment's frontier, or in
// a hole that a collection has left.
#include "memory/sweep_pool.h"

#include <algorithm>
#include <bit>

#include "memory/description.h"
#include "memory/sweep_group.h"

namespace rip {

namespace {

// By kind.
constexpr RankSet kRankSets[] = {rank_set(Rank::exact), 0, rank_set(Rank::ambiguous),
                                 rank_set(Rank::weak)};

bool has_holes(const Segment& segment) {
  // A group alone is not enough: whiten() makes one before the first reclaim, while the frontier
  // still counts.
  return segment.group && segment.group->holes;
}

}  // namespace

SweepPool::SweepPool(Arena& arena, const ObjectFormat& format)
    : Pool(arena), format_(format), grain_shift_(std::countr_zero(format.alignment)) {
  for (size_t kind = 0; kind < kKinds; ++kind) attached_[kind].point = &points_[kind];
}

SweepPool::~SweepPool() {
  for (Shelf& shelf : shelves_) free_segments(shelf);
}

SweepPool::Kind SweepPool::kind_of(const Segment& segment) {
  // Works back from the ranks to the place in the table, so no two kinds may share a rank set; an
  // unlisted set would give kKinds.
  return static_cast<Kind>(std::ranges::find(kRankSets, segment.ranks) - kRankSets);
}

// ---------------------------------------------------------------- segments

Segment* SweepPool::new_segment(Kind kind, size_t size) {
  Segment* segment = arena_.allocate(size, true, this);
  if (!segment) return nullptr;
  segment->position = size_;
  segment->ranks = kRankSets[kind];
  // The summary has to cover whatever is stored here later: with too few zones, trace_start()
  // would pass over a segment that refers to white objects.
  segment->summary = segment->ranks ? kAllZones : 0;
  current_shelf(kind).segments.add_first(segment);
  size_ += segment->size();
  return segment;
}

void SweepPool::free_segment(Shelf& shelf, Segment& segment) {
  if (segment.group) {
    segment.group->~SweepGroup();
    arena_.groups.free(segment.group);
  }
  shelf.segments.remove(&segment);
  size_ -= segment.size();
  arena_.free(&segment);
}

void SweepPool::free_segments(Shelf& shelf) {
  for (Segment& segment : shelf.segments) {
    if (arena_.messages.knows_objects()) arena_.messages.forget(segment.base, segment.limit);
    free_segment(shelf, segment);
  }
  shelf.most_free = 0;
}

// ---------------------------------------------------------------- allocation

// In one piece, at most.
size_t SweepPool::room(const Segment& segment) const {
  // For a segment with holes this is only a bound, and may be more than any hole has.
  return has_holes(segment) ? segment.group->longest_hole << grain_shift_
                            : static_cast<size_t>(segment.limit - segment.used);
}

// The point gets all of the first free range that is large enough.
bool SweepPool::attach(Kind kind, Segment& segment, size_t size) {
  if (size > room(segment)) return false;
  VmPoint range = {segment.used, segment.limit};
  if (has_holes(segment)) {
    SweepGroup& group = *segment.group;
    auto hole = group.allocated.find_longest_clear_run(0, group.grains, size >> grain_shift_);
    if (!hole) {
      // The failed search has proved something: with 48 bytes wanted and 16-byte grains no hole
      // has 3, so the bound becomes 2 and the next such request is refused without a search.
      group.longest_hole = (size >> grain_shift_) - 1;
      return false;
    }
    // The whole hole counts as allocated while it is attached, so no other search can find it;
    // detach() gives back what is left.
    group.allocated.set_range(hole->base, hole->limit);
    group.free -= hole->limit - hole->base;
    range = {address_of(segment, hole->base), address_of(segment, hole->limit)};
  }
  // Leaves a segment without holes no room, so that its frontier isn't handed out twice.
  segment.used = segment.limit;
  *attached_[kind].point = range;
  attached_[kind].segment = &segment;
  return true;
}

void SweepPool::detach(Kind kind) {
  Attached& attached = attached_[kind];
  if (!attached.segment) return;
  Segment& segment = *attached.segment;
  if (has_holes(segment)) {
    const size_t base = grain_of(segment, attached.point->next);
    const size_t limit = grain_of(segment, attached.point->limit);
    // If grains 8 to 19 were attached and `next` has reached 12, then 12 to 19 are free again and
    // `free` grows by 8.
    segment.group->allocated.clear_range(base, limit);
    segment.group->free += limit - base;
  } else {
    segment.used = attached.point->next;
  }
  // The shelf must still be the one that the range came from, so VmPool detaches before it changes
  // the level.
  size_t& most_free = current_shelf(kind).most_free;
  most_free = std::max(most_free, room(segment));
  *attached.point = {};
  attached.segment = nullptr;
}

bool SweepPool::segment_with_room(Kind kind, size_t size) {
  Shelf& shelf = current_shelf(kind);
  if (size > shelf.most_free) return false;
  size_t most_free = 0;
  // Segments with holes go to the end as they are passed, so the old last one marks where the
  // round is complete; without it the loop would meet them again.
  const Segment* last = shelf.segments.last();
  for (Segment& segment : shelf.segments) {
    if (attach(kind, segment, size)) return true;
    most_free = std::max(most_free, room(segment));
    if (&segment == last) break;
    // Holes are many and small: the search for the next one should not pass this segment again.
    if (has_holes(segment)) {
      shelf.segments.remove(&segment);
      shelf.segments.add_last(&segment);
    }
  }
  // Only a complete round may lower this. After an early success it can be too high, which costs
  // no more than another search.
  shelf.most_free = most_free;
  return false;
}

void* SweepPool::allocate(Kind kind, size_t size) {
  // Turns down absurd sizes before the rounding could overflow.
  if (size > arena_.size()) return nullptr;
  const size_t grain = format_.alignment;
  // With 8-byte grains, 20 bytes take 24, and 0 bytes take 8, so that every block has an address
  // of its own.
  const size_t rounded = std::max((size + grain - 1) & ~(grain - 1), grain);
  VmPoint& point = *attached_[kind].point;
  // An empty point has two null ends and 0 bytes between them, so the first request comes this way
  // too.
  if (rounded > static_cast<size_t>(point.limit - point.next)) {
    detach(kind);
    if (!segment_with_room(kind, rounded)) {
      Segment* segment = new_segment(kind, rounded);
      if (!segment || !attach(kind, *segment, rounded)) return nullptr;
    }
  }
  void* block = point.next;
  point.next += rounded;
  unpoison(block, size);
  return block;
}

// ---------------------------------------------------------------- what there is

size_t SweepPool::free_in(const Shelf& shelf) const {
  size_t free = 0;
  for (const Segment& segment : shelf.segments) {
    free += has_holes(segment) ? segment.group->free << grain_shift_ : room(segment);
    const Attached& attached = attached_[kind_of(segment)];
    if (attached.segment != &segment) continue;
    // What is attached is missing from the sum above, as it counts as used or allocated.
    free += static_cast<size_t>(attached.point->limit - attached.point->next);
  }
  return free;
}

size_t SweepPool::free_size() const {
  size_t free = 0;
  for (const Shelf& shelf : shelves_) free += free_in(shelf);
  return free;
}

bool SweepPool::is_allocated(const Segment& segment, size_t grain) const {
  return has_holes(segment) ? segment.group->allocated.test(grain)
                            : address_of(segment, grain) < segment.used;
}

const char* const SweepPool::kLegend =
    "    * = black, + = grey, - = white, . = alloc, ! = bad\n"
    "    buffers: > = alloc, ] = limit\n";

char SweepPool::map_sign(const Segment& segment, size_t grain) const {
  if (!is_allocated(segment, grain)) return ' ';
  if (!segment.white) return '.';
  // The two bits form the index: white has `nongrey` alone, 0 + 2 = 2, hence '-'; grey gives 1 and
  // black 3. Neither bit gives 0, which stands for no colour.
  return "!+-*"[segment.group->nonwhite.test(grain) + 2 * segment.group->nongrey.test(grain)];
}

void SweepPool::describe_group(Description& out, const Segment& segment) const {
  const Attached& attached = attached_[kind_of(segment)];
  const VmPoint point = attached.segment == &segment ? *attached.point : VmPoint{};
  const size_t grains = grain_of(segment, segment.limit);
  out.text("SWEEP Group ").address(&segment).text(" {\n  seg ").range(segment.base, segment.limit);
  out.text("\n  grains ").hex(grains).text("\n");
  if (!has_holes(segment)) {
    out.text("  firstFree ").hex(grain_of(segment, segment.used)).text("\n");
  }
  out.text("  map: ");
  for (size_t grain = 0; grain < grains; ++grain) {
    const char* address = address_of(segment, grain);
    // The bookkeeping has these grains as allocated, but no object lies in them yet.
    const bool set_aside = address >= point.next && address < point.limit;
    if (grain % 64 == 0) out.text("\n  ");
    if (address == point.next) out.sign('>');
    out.sign(set_aside ? ' ' : map_sign(segment, grain));
    if (address + format_.alignment == point.limit) out.sign(']');
  }
  out.text("\n} SWEEP Group ").address(&segment).text("\n");
}

std::string SweepPool::description() const {
  Description out;
  out.text("SWEEP ").address(this).text(" {\n  size ").hex(size_);
  out.text(", lastReclaimed ").hex(last_reclaimed_).text("\n  grain shift ").count(grain_shift_);
  out.text("\n  segments\n").text(kLegend);
  for (const Shelf& shelf : shelves_) {
    for (const Segment& segment : shelf.segments) describe_group(out, segment);
  }
  return out.text("}\n").take();
}

}  // namespace rip
