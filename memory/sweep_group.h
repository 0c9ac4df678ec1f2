// What a segment of a swept pool needs once it has been condemned: bits for each of its grains.
#pragma once

#include "memory/bit_table.h"

namespace rip {

// An object has the colour of its first grain: white with `nongrey` alone, grey with `nonwhite`
// alone, black with both. Free grains are black. Colours count only while the segment is white.
struct SweepGroup {
  size_t grains = 0;
  bit_table allocated;
  bit_table nongrey;
  bit_table nonwhite;
  bool holes = false;            // since the first reclaim: `allocated` counts, not Segment::used
  size_t free = 0;               // grains in holes
  size_t longest_hole = 0;       // none has more grains
  size_t first_grey = 0;         // no grey grain lies below it
  bool ambiguous_fixes = false;  // grey grains may lie in the middle of objects
};

}  // namespace rip
