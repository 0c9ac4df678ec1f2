// What the Compact Font Format has predefined.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace rip {

// By SID, 391 of them.
std::span<const std::string_view> cff_standard_strings();

struct CffRun {
  uint16_t first;
  uint16_t last;
};
// The SIDs of the glyphs from 0 on, in runs: 0 ISOAdobe, 1 Expert, 2 ExpertSubset.
std::span<const CffRun> cff_standard_charset(int number);

}  // namespace rip
