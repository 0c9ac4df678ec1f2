// What becomes of the bands of a page that leaves smaller than it is painted, or with fewer levels.
// It is constant, so workers can do it for the controller.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "core/halftone/threshold_rows.h"
#include "framework/plugin_records.h"

namespace rip {

class BandConversion {
 public:
  // `bits` of a sample: 1 to 7, or 0 for all that it has.
  BandConversion(const PageHeader& painted, int32_t factor, int32_t bits);

  int32_t factor() const { return factor_; }
  const PageHeader& leaving() const { return leaving_; }
  void convert(int32_t number, std::span<const uint8_t> band, std::vector<uint8_t>& result) const;
  // Whether it does the same to every band, as it does for the plates of one page.
  bool operator==(const BandConversion& other) const;

 private:
  void threshold_band(int32_t number, std::span<uint8_t> band) const;

  PageHeader painted_, leaving_;
  int32_t factor_, bits_;
  std::optional<ThresholdRows> few_levels_;
};

}  // namespace rip
