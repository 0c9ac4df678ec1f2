// The families of colour spaces, and the points between the links of a colour chain.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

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
  cmy = 100,  // process models of the page
  rgbk = 101,
  black = 102,    // the black colorant alone
  cie_xyz = 104,  // awaiting its rendering
};

// Colours with more components are refused, so that one fits on the stack.
constexpr int kMostComponents = 256;

// Components in which 1 is light rather than ink.
inline bool space_is_additive(SpaceKind kind) {
  return kind == SpaceKind::device_gray || kind == SpaceKind::device_rgb ||
         kind == SpaceKind::transparent_gray || kind == SpaceKind::rgbk;
}

inline bool space_is_device(SpaceKind kind) {
  return kind == SpaceKind::device_gray || kind == SpaceKind::device_rgb ||
         kind == SpaceKind::device_cmyk;
}

// Where a component of -1 is not painted.
inline bool space_is_transparent(SpaceKind kind) {
  return kind == SpaceKind::transparent_gray || kind == SpaceKind::transparent_cmyk;
}

// Spaces whose components lie between 0 and 1 and go to colorants.
inline bool space_takes_tints(SpaceKind kind) {
  return space_is_device(kind) || kind == SpaceKind::separation || kind == SpaceKind::device_n;
}

inline int device_components(SpaceKind device) {
  return device == SpaceKind::device_cmyk ? 4 : device == SpaceKind::device_rgb ? 3 : 1;
}
inline SpaceKind device_space_of(int components) {
  if (components == 4) return SpaceKind::device_cmyk;
  return components == 3 ? SpaceKind::device_rgb : SpaceKind::device_gray;
}
// "Cyan", "Red", "Gray" and so on.
std::string_view device_component_name(SpaceKind device, int component);

// What computing made of a component, back between 0 and 1.
inline float unit_value(float value) {
  // So that what is no number becomes 0.
  return value > 0 ? std::min(value, 1.0f) : 0;
}

// The same for whole colours, where the space has such limits. Transparent spaces say -1 for what
// isn't painted; CIE-based ones see to their ranges themselves.
void limit_to_space(SpaceKind kind, float* values, int count);

// The family and its number of components; raises an error when the object is no colour space.
[[nodiscard]] bool color_space_lookup(const ps_object& space, SpaceKind& kind, int& components);

// The space as currentcolorspace shows it when only its family was set.
ps_object color_space_object(SpaceKind kind);

// Equal for objects with equal contents, dictionaries too, so that a space or procedure that is set
// again is known again, and a changed one isn't taken for the old one. Names that would be executed
// count for what they mean at the moment.
uint64_t contents_fingerprint(const ps_object& object);

}  // namespace rip
