// The pattern that a colour paints with: its cell is recorded once for each page.
#pragma once

#include "core/dl/dl_pattern.h"

namespace rip {

// In place of converting the colour: sets current_dl_color, and `pattern` unless the colour is a
// plain one. The colour that goes with a coloured pattern means nothing. May run the PaintProc.
[[nodiscard]] bool pattern_for_color(int color_type, const dl_pattern*& pattern);

// The page's pool is being dropped.
void pattern_cells_forget();

}  // namespace rip
