// A log: running text that the operator can copy but not change. It keeps its last megabyte, and
// follows new text unless the operator has scrolled away from the end.
//
// With `input` the operator types behind the text. Enter hands the line, with its line feed, to the
// item's `on_change`; Ctrl+U drops it, Ctrl+R types it anew, and Ctrl+D is the window's close box.
#pragma once

#include "framework/gui/dialog.h"

namespace rip {

constexpr size_t kFxLogSize = 1 << 20;

// Cheap enough for every line of a job: the next pump shows all that has come. It is not
// translated. A bell character beeps.
void FxLogAppend(FxControlItem& log, std::string_view text);
void FxLogClear(FxControlItem& log);

}  // namespace rip
