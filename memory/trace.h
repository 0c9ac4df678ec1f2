// One collection. Segments are condemned (white); what the roots and the other segments refer to
// becomes grey, and black once its own references have been followed; what stays white is freed.
//
// Grey objects are found through their segments, so nothing recurses. No write is watched, which is
// why nothing else may touch the pools between trace_start and trace_finish.
#pragma once

#include <array>
#include <memory>
#include <span>

#include "memory/arena.h"

namespace rip {

struct ScanCounts {
  size_t fixed_references = 0;
  size_t segment_references = 0;  // those of them that lead into the arena
  size_t white_references = 0;    // and into condemned segments
  size_t preserved_objects = 0;
  size_t scanned_size = 0;
};

struct Trace {
  enum class State { initial, unflipped, flipped, finished };

  explicit Trace(Arena& its_arena) : arena(its_arena) {}
  // One that has not been finished frees nothing.
  ~Trace();
  Trace(const Trace&) = delete;
  Trace& operator=(const Trace&) = delete;

  Arena& arena;
  State state = State::initial;
  ZoneSet white = 0;
  ZoneSet may_move = 0;
  bool emergency = false;  // a scan has failed
  // By the lowest rank of their references.
  std::array<Chain<Segment, &Segment::in_grey_list>, kRanks> grey_lists;

  size_t condemned = 0;
  size_t not_condemned = 0;
  size_t foundation = 0;  // of the segments that have to be scanned whatever survives
  size_t rate = 0;        // bytes to scan for every 64 KB of the finishing time
  size_t reclaimed_size = 0;
  size_t preserved_size = 0;

  struct Scans {
    size_t count = 0;
    ScanCounts counts;
  } root_scans, segment_scans, single_scans;
};

// Handed to whatever scans, which hands it on to trace_fix.
struct ScanState {
  Trace& trace;
  Rank rank;
  bool was_marked = true;  // the object of the last reference had been reached before
  ScanCounts counts = {};
};

// Null while the arena has another.
std::unique_ptr<Trace> trace_create(Arena& arena);
[[nodiscard]] bool trace_add_white(Trace& trace, Segment& segment);
// Finds what is grey from the beginning, and scans the ambiguous and exact roots. This and the
// following answer false when a scan has failed twice.
[[nodiscard]] bool trace_start(Trace& trace, double mortality, double finishing_time);
// Follows all references, reclaims, and posts TraceEnd.
[[nodiscard]] bool trace_finish(Trace& trace);
// For a reference that is read between the two and lies in no root.
void trace_scan_single_reference(Trace& trace, Rank rank, void*& reference);

// A whole collection of the pool; see Pool::act.
[[nodiscard]] bool mm_collect(Pool& pool);

// ---------------------------------------------------------------- for pools and scan functions

// Keeps the object alive, or makes a weak reference to a dead one null.
void trace_fix(ScanState& state, void*& reference);
void trace_scan_area(ScanState& state, std::span<void*> words, uintptr_t mask = 0);
// A segment without references is never grey.
void seg_set_grey(Trace& trace, Segment& segment, bool grey);

ZoneSet zone_of(const Arena& arena, const void* address);
ZoneSet zone_set_of_segment(const Arena& arena, const Segment& segment);

}  // namespace rip
