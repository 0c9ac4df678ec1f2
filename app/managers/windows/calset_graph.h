// The readings of a channel as a curve.
#pragma once

#include "app/managers/editing/patch_readings.h"
#include "framework/gui/dialog.h"

namespace rip {

void draw_readings(FxControlItem& canvas, std::span<const PatchReading> readings,
                   ReadingRange range, std::string_view channel);

}  // namespace rip
