// Which targets can be printed with a page setup, and what the operator has asked for last.
#pragma once

#include "app/managers/page_setup.h"

namespace rip {

enum PrintTargetFlags : unsigned {
  kIsCalibrated = 1,
  kHasPress = 2,
  kPressIsCalibrated = 4,
  kHasSpots = 8,
  kCanSweep = 16,
};
unsigned GetPrintTargetFlags(const PageSetup& setup);

struct PrintTarget {
  int32_t colorants = 0;                   // a TargetColorants
  int32_t start = 0, step = 1, end = 256;  // of an exposure sweep
};
extern const FwCfgRecordDescriptor kPrintTargetRecord;

PrintTarget LoadPrintTarget();
void SavePrintTarget(const PrintTarget& target);

}  // namespace rip
