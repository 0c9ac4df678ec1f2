// A run of whole pages that a pool has from the arena, and what the collector knows of it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "memory/chain.h"

namespace rip {

class Pool;
struct SweepGroup;

// What a reference is worth. They are followed in this order.
enum class Rank : uint8_t {
  ambiguous,  // any word that might be an address
  exact,
  late,  // exact too, and followed when all the others have been
  weak,  // keeps nothing alive, and becomes null when its object dies
};
constexpr int kRanks = 4;
using RankSet = uint8_t;  // a bit for each

constexpr RankSet rank_set(Rank rank) {
  return static_cast<RankSet>(1 << static_cast<int>(rank));
}

// Addresses fall into 32 zones. A set of them tells with one AND that a word is of no interest.
using ZoneSet = uint32_t;
constexpr ZoneSet kAllZones = ~ZoneSet{0};

struct Segment {
  char* base;
  char* limit;
  Pool* owner;
  Links<Segment> in_pool = {};

  // Swept pools only.
  char* used = base;            // allocation has come this far, until the first reclaim
  SweepGroup* group = nullptr;  // made when the segment is first condemned
  int level = -1;               // the save level that it belongs to; -1 outside PostScript VM
  size_t position = 0;          // how large its pool was before it came

  RankSet ranks = 0;    // of the references in it
  bool white = false;   // condemned by the trace under way
  bool grey = false;    // waits to be scanned
  ZoneSet summary = 0;  // where it may refer to: writes are not watched, so nowhere or anywhere
  Links<Segment> in_grey_list = {};

  size_t size() const { return static_cast<size_t>(limit - base); }
};

using SegmentList = Chain<Segment, &Segment::in_pool>;

}  // namespace rip
