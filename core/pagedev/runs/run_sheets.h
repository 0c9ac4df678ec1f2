// Several colorants on one sheet, in run lines. Runs can't add their inks, so those of each
// colorant are read back and added pixel by pixel; a pixel keeps the screen of the ink that it has
// most of.
#pragma once

#include "core/pagedev/output/plate_bands.h"

namespace rip {

// False when the painter or the taker has stopped.
[[nodiscard]] bool paint_run_sheet(const PlateBands& plate, BandPainter& painter, int32_t band,
                                   std::span<uint32_t> pool, RunLineTaker& taker);

}  // namespace rip
