// Describing a CIE-based colour space as an ICC input profile, for formats that have no others.
#pragma once

#include <cstdint>
#include <functional>

#include "core/colour/cie/cie_stages.h"

namespace rip {

class color_link;
struct gstate_record;

// Takes the bytes one by one; false to refuse one, which ends the writing.
using icc_byte_sink = std::function<bool(uint8_t byte)>;

struct cie_parameters {
  int inputs;  // of the profile: 3, also for CIEBasedA, or 4
  cie_triple white_point, black_point;
  cie_range ranges[4];
};

// `undefined` unless the link is that of CIEBasedA, ABC, DEF or DEFG.
[[nodiscard]] bool cie_space_parameters(const color_link& link, cie_parameters& parameters);

[[nodiscard]] bool write_icc_desc_tag(const icc_byte_sink& sink);

// Samples the first space of those four families in the chain that the colour type has, into a
// table of 16 bits or 8. `undefined` when there is none; no error when the sink has refused.
[[nodiscard]] bool icc_write_cie_profile(const gstate_record& gstate, int color_type,
                                         bool sixteen_bits, const icc_byte_sink& sink);

}  // namespace rip
