// The file of readings that the RIP imports.
#pragma once

#include "tools/calmeter/strips.h"

namespace rip {

struct MeasuredStrip {
  ColorantEntry colorant;
  MeasurementType type;
  size_t first_patch;
  std::vector<InstrumentReading> readings;
};

// Nothing for readings that give no numbers, or a type of measurement that has no line.
std::optional<std::string> linearization_text(const caltarget& target, const PendingInfo& pending,
                                              const std::vector<MeasuredStrip>& strips);

// The file that was there stays unless the new one is whole.
bool write_linearization_data(const std::string& path, const caltarget& target,
                              const PendingInfo& pending, const std::vector<MeasuredStrip>& strips,
                              Operator& op);

}  // namespace rip
