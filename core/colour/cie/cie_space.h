// Colour spaces that say how their colours look, and the link that each begins with.
#pragma once

#include "core/colour/cie/cie_stages.h"
#include "core/colour/cie/parsed_record.h"
#include "core/colour/color_link.h"

namespace rip {

class cie_space : public parsed_record {
 public:
  // Up to kColorBlock colours.
  [[nodiscard]] virtual bool convert(const float* in, float* out, int count) = 0;

  std::span<const cie_range> input_ranges() const { return {ranges, size_t(inputs)}; }
  // Whether its components can be taken for those of the device space that has as many.
  bool is_like_device_space() const;

  int inputs;
  cie_range ranges[4];
  // Table spaces lead to their target space, all others to CIE XYZ with these points.
  SpaceKind to = SpaceKind::cie_xyz;
  int outputs = 3;
  cie_points points;

 protected:
  explicit cie_space(int inputs) : inputs(inputs) {}

  bool plain_ = true;  // false where the dictionary shows that the components are no primaries
};

// All but ICCBased, which stands for one of them.
inline bool space_is_cie(SpaceKind kind) {
  return (kind >= SpaceKind::cie_table_abc && kind <= SpaceKind::cie_based_defg) ||
         (kind >= SpaceKind::lab && kind <= SpaceKind::cal_rgb);
}

// `space` has been looked up and is of this kind. Null after raising an error.
Shared<cie_space> cie_space_get(const ps_object& space, SpaceKind kind);
// True for spaces of other kinds.
[[nodiscard]] bool cie_space_check(const ps_object& space, SpaceKind kind);

color_link_ptr cie_link_create(const Shared<cie_space>& space, SpaceKind kind);
// Of a link made by cie_link_create.
const Shared<cie_space>& cie_space_of(const color_link& link);

// Empty records of the families, for cie_space_get.
cie_space* cie_based_space_create(SpaceKind kind);
cie_space* calibrated_space_create(SpaceKind kind);
cie_space* table_space_create(SpaceKind kind);

}  // namespace rip
