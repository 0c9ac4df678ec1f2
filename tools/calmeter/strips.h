// A target as an instrument reads it: strip by strip, and each colorant in one of several ways.
#pragma once

#include <memory>

#include "calibration/caltarget.h"
#include "tools/calmeter/instruments.h"
#include "tools/calmeter/pending.h"

namespace rip {

// Patches that follow each other in the target.
struct Strip {
  size_t first;
  size_t count;
  float gap = 0;
};

// Each of these has told the operator why when it answers false.
bool target_strips(const caltarget& target, const PendingInfo& pending, std::vector<Strip>& strips,
                   Operator& op);
// It refers to the target.
std::unique_ptr<InstrumentStripSet> strip_set_of(const caltarget& target,
                                                 const std::vector<Strip>& strips);

struct MeasuringMeans {
  const InstrumentRecord& instrument;
  const MeasurementSystems& systems;
  std::string configured_type;
};

// In the order of the target's channels, each with its usual measurement chosen.
bool colorant_entries(const caltarget& target, const std::vector<Strip>& strips,
                      const PendingInfo& pending, const MeasuringMeans& means,
                      std::vector<ColorantEntry>& entries, Operator& op);
// With the filter of the colorant's own name, where there is one. False when it is not offered.
bool choose_system(ColorantEntry& entry, std::string_view system);

}  // namespace rip
