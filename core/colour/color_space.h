// The families of colour spaces, and the points between the links of a colour chain.
#pragma once

#include <cstdint>

#include "core/interp/object.h"

namespace rip {

enum class SpaceKind : uint8_t {
  none = 0,  // a colour type that has no colour yet
  cie_table_abc = 1,
  cie_table_abcd,
  cie_based_a,
  cie_based_abc,
  cie_based_def,
  cie_based_defg,
  device_gray = 7,
  device_rgb = 8,
  device_cmyk = 9,
  pattern = 10,
  indexed = 11,
  separation = 12,
  device_n = 13,
  lab = 14,
  cal_gray,
  cal_rgb,
  icc_based,
  transparent_gray = 18,
  transparent_cmyk = 19,

  // Met only inside a chain.
  capture = 20,  // one tint on its way to the plate of a pre-separated job
  cmy = 100,     // process models of the page
  rgbk = 101,
  black = 102,      // the black colorant alone
  process_n = 103,  // the page's own process colorants
  cie_xyz = 104,    // waits for the colour rendering dictionary
  intercepted_cmyk = 105,
  intercepted_rgb = 106,
  intercepted_gray = 107,
  direct = 108,  // no conversion at all
};

// Components in which 1 is light rather than ink.
inline bool space_is_additive(SpaceKind kind) {
  return kind == SpaceKind::device_gray || kind == SpaceKind::device_rgb ||
         kind == SpaceKind::transparent_gray || kind == SpaceKind::rgbk;
}

// The family and its number of components; raises an error when the object is no colour space.
[[nodiscard]] bool color_space_lookup(const ps_object& space, SpaceKind& kind, int& components);

}  // namespace rip
