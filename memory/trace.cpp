// The steps of a collection, and the way of a reference to its pool.
#include "memory/trace.h"

#include <algorithm>
#include <bit>
#include <new>

#include "memory/footing.h"

namespace rip {

// ---------------------------------------------------------------- references

ZoneSet zone_of(const Arena& arena, const void* address) {
  // Zones 32 apart share a bit, as 3 and 35 do. So a miss proves that two places differ, while a
  // hit proves nothing.
  return ZoneSet{1} << (reinterpret_cast<uintptr_t>(address) >> arena.zone_shift()) % 32;
}

ZoneSet zone_set_of_segment(const Arena& arena, const Segment& segment) {
  const uintptr_t first = reinterpret_cast<uintptr_t>(segment.base) >> arena.zone_shift();
  const uintptr_t last = reinterpret_cast<uintptr_t>(segment.limit - 1) >> arena.zone_shift();
  if (last - first >= 31) return kAllZones;
  // Zones 30 to 33 give (2 << 3) - 1 = 15, four bits, which the rotation puts at 30, 31, 0 and 1.
  return std::rotl((ZoneSet{2} << (last - first)) - 1, static_cast<int>(first % 32));
}

void trace_fix(ScanState& state, void*& reference) {
  const Arena& arena = state.trace.arena;
  state.was_marked = true;
  // Needs no lookup. It may drop only references that can't lead to white objects, so `white` has
  // to cover every condemned segment.
  if (!(zone_of(arena, reference) & state.trace.white)) return;
  ++state.counts.fixed_references;
  Segment* segment = arena.segment_of(reference);
  if (!segment) return;
  ++state.counts.segment_references;
  if (!segment->white) return;
  ++state.counts.white_references;
  segment->owner->fix(state, *segment, reference);
}

void trace_scan_area(ScanState& state, std::span<void*> words, uintptr_t mask) {
  for (void*& word : words) {
    // With a mask of 7, 0x1003 is passed over and 0x1008 followed; a mask of 0 lets every word
    // through.
    if (!(reinterpret_cast<uintptr_t>(word) & mask)) trace_fix(state, word);
  }
}

void seg_set_grey(Trace& trace, Segment& segment, bool grey) {
  // The flag says whether the segment is in a list: without this test it could be added twice, or
  // removed from a list that it isn't in.
  if (segment.grey == grey || !segment.ranks) return;
  segment.grey = grey;
  auto& list = trace.grey_lists[static_cast<size_t>(std::countr_zero(segment.ranks))];
  grey ? list.add_first(&segment) : list.remove(&segment);
}

// ---------------------------------------------------------------- scans

namespace {

// What fails is tried once more, as an emergency: it should then do without whatever it lacked.
template <typename Scan>
bool scan_with_retry(Trace& trace, Rank rank, Trace::Scans& scans, Scan scan) {
  // The counts so far go in and come out again, and both attempts share one state, so what a
  // failed attempt counted stays in.
  ScanState state = {trace, rank, true, scans.counts};
  bool scanned = scan(state);
  if (!scanned) {
    trace.emergency = true;
    scanned = scan(state);
  }
  scans = {scans.count + 1, state.counts};
  return scanned;
}

bool scan_roots(Trace& trace, Rank rank) {
  for (Root& root : trace.arena.roots) {
    auto scan = [&](ScanState& state) { return root.scan(state); };
    if (root.rank() == rank && !scan_with_retry(trace, rank, trace.root_scans, scan)) return false;
  }
  return true;
}

bool trace_scan_segment(Trace& trace, Rank rank, Segment& segment) {
  auto scan = [&](ScanState& state) { return segment.owner->scan(state, segment); };
  // No white zone in the summary means that nothing here refers to a condemned object, so the scan
  // is spared.
  if (!(segment.summary & trace.white)) {
    segment.owner->blacken(segment);
  } else if (!scan_with_retry(trace, rank, trace.segment_scans, scan)) {
    return false;
  }
  // Clears the flag after the scan, which must therefore leave no grey object behind: one that it
  // greyed in its own segment would be forgotten.
  seg_set_grey(trace, segment, false);
  return true;
}

// Always the lowest rank first, until no segment up to `highest` is grey.
bool scan_grey_segments(Trace& trace, Rank highest) {
  for (size_t rank = 0; rank <= static_cast<size_t>(highest);) {
    Segment* segment = trace.grey_lists[rank].first();
    if (segment && !trace_scan_segment(trace, static_cast<Rank>(rank), *segment)) return false;
    // A scan can make segments of lower ranks grey, so the search starts over after each one. It
    // gets on because a scanned segment has left its list.
    rank = segment ? 0 : rank + 1;
  }
  return true;
}

bool keep_finalized(Trace& trace) {
  ScanState state = {trace, Rank::exact};
  trace.arena.messages.fix_finalized(state);
  return scan_grey_segments(trace, Rank::late);
}

// `each` may free the segment.
template <typename Function>
void for_segments(Arena& arena, Function each) {
  for (Segment* segment = arena.segment_from(nullptr); segment;) {
    const char* limit = segment->limit;
    each(*segment);
    segment = arena.segment_from(limit);
  }
}

bool trace_flip(Trace& trace) {
  for (Pool& pool : trace.arena.pools) pool.flip();
  if (trace.may_move) trace.arena.locations.age(trace.may_move);
  if (!scan_roots(trace, Rank::ambiguous) || !scan_roots(trace, Rank::exact)) return false;
  trace.state = Trace::State::flipped;
  return true;
}

}  // namespace

void trace_scan_single_reference(Trace& trace, Rank rank, void*& reference) {
  scan_with_retry(trace, rank, trace.single_scans, [&](ScanState& state) {
    trace_fix(state, reference);
    state.counts.scanned_size += sizeof reference;
    return true;
  });
}

// ---------------------------------------------------------------- from start to end

std::unique_ptr<Trace> trace_create(Arena& arena) {
  if (arena.tracing) return nullptr;
  std::unique_ptr<Trace> trace(new (std::nothrow) Trace(arena));
  arena.tracing = trace != nullptr;
  return trace;
}

Trace::~Trace() {
  if (state != State::finished) {
    // The bits in the groups may keep old colours, since SweepPool::whiten() sets them all afresh.
    for_segments(arena, [](Segment& segment) { segment.white = segment.grey = false; });
  }
  arena.tracing = false;
}

bool trace_add_white(Trace& trace, Segment& segment) {
  if (trace.state != Trace::State::initial) memory_fault("a trace that runs condemns no more");
  if (!segment.owner->whiten(trace, segment)) return false;
  // A pool may decline to condemn a segment without failing; its zones then stay out.
  if (!segment.white) return true;
  const ZoneSet zones = zone_set_of_segment(trace.arena, segment);
  // If a zone were missing, trace_fix() would drop references to live objects and reclaim() would
  // free them.
  trace.white |= zones;
  if (segment.owner->moves()) trace.may_move |= zones;
  return true;
}

bool trace_start(Trace& trace, double mortality, double finishing_time) {
  for_segments(trace.arena, [&](Segment& segment) {
    if (!segment.ranks) return;
    if (segment.summary & trace.white) segment.owner->grey(trace, segment);
    if (segment.grey) trace.foundation += segment.size();
    if (segment.owner->collected() && !segment.white) trace.not_condemned += segment.size();
  });
  const auto survivors = static_cast<size_t>((1 - mortality) * double(trace.condemned));
  // With 1048576 bytes condemned, a mortality of 0.5 and a time of 524288, there are 524288
  // survivors and 8 steps, hence a rate of 65537 when the foundation is 0. The clamp keeps the
  // divisor at 1 or more.
  const auto steps = static_cast<size_t>(std::clamp(finishing_time / 65536, 1.0, 2147483647.0));
  trace.rate = (trace.foundation + survivors) / steps + 1;
  trace.state = Trace::State::unflipped;
  return trace_flip(trace);
}

bool trace_finish(Trace& trace) {
  if (trace.state != Trace::State::flipped) memory_fault("a trace ends that has not begun");
  // Weak references wait until all is known that lives on, if only to be finalized.
  if (!scan_grey_segments(trace, Rank::exact) || !scan_roots(trace, Rank::late) ||
      !keep_finalized(trace)) {
    return false;
  }
  ScanState weak = {trace, Rank::weak};
  trace.arena.messages.post_finalized(weak);
  // After this keep_finalized() nothing more can be saved, so what a weak reference then finds
  // white is dead, and the reference becomes null.
  if (!keep_finalized(trace) || !scan_roots(trace, Rank::weak) ||
      !scan_grey_segments(trace, Rank::weak)) {
    return false;
  }
  // Every failure above returns before this, so a broken trace frees nothing.
  for_segments(trace.arena, [&](Segment& segment) {
    if (segment.white) segment.owner->reclaim(trace, segment);
  });
  trace.state = Trace::State::finished;
  trace.arena.messages.post_trace_end({trace.preserved_size, trace.condemned, trace.not_condemned});
  return true;
}

bool mm_collect(Pool& pool) {
  return pool.act();
}

}  // namespace rip
