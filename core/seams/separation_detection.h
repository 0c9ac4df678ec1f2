// Telling from what a job does which plate it paints: not built, so every page is a composite one.
#pragma once

#include "core/interp/names.h"

namespace rip {

[[nodiscard]] inline bool sepdetect_note_separation_name(name_record* /*name*/) {
  return true;
}
// A colour of more than one component.
[[nodiscard]] inline bool sepdetect_note_setcolor() {
  return true;
}
// The screen that the job has asked for in gray or black.
[[nodiscard]] inline bool sepdetect_note_screen(double /*frequency*/, double /*angle*/) {
  return true;
}
// Whether the page is taken for one plate: all gray, or separated before.
inline bool sepdetect_single_separation() {
  return false;
}
inline void sepdetect_clear_separation_name() {}
[[nodiscard]] inline bool sepdetect_reset_page() {
  return true;
}
inline name_record* sepdetect_detected_colorant() {
  return system_name(sys::Unknown);
}
inline const char* sepdetect_method_name() {
  return "";
}
inline void separation_detection_reset() {}
inline void sepdetect_suspend() {}
inline void sepdetect_resume() {}

}  // namespace rip
