// The screens of a plate of run lines get their indexes, and are sent to whoever screens the runs,
// before its first band is painted.
#pragma once

#include <vector>

#include "core/devices/device.h"
#include "core/halftone/page_screens.h"
#include "core/pagedev/output/plates.h"

namespace rip {

// What its painters need.
struct RunScreenIndexes {
  PageScreens screens;
  std::vector<int32_t> plain;  // for each channel, of runs without a screen; or -1
  int32_t background = -1;     // the default screen, if there is one
};

// `receiver` is the accelerator or the screening manager, or null; a page that is to be painted
// further sends nothing to the manager, and if it is a raster only notes its screens. False after
// an error.
[[nodiscard]] bool rle_screens_prepare(const Plate& plate, device_entry* receiver, bool partial,
                                       RunScreenIndexes& indexes);

// The page is done with: the screens of its earlier parts are no longer needed.
void forget_run_screens();

}  // namespace rip
