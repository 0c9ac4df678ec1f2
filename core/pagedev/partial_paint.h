// Rendering what a page holds so far, to have its memory back.
#pragma once

namespace rip {

// Leaves the marks in the page buffer, from where the next render of the page takes them as its
// background. False when it can't be done now, or after an error.
bool partial_paint();
// The same, and only if it helps, when memory is nearly gone or when an allocation `has_failed`.
bool partial_paint_for_memory(bool has_failed);

}  // namespace rip
