// The text part of a graphics state, copied as one unit.
#pragma once

#include "core/interp/object.h"

namespace rip {

struct gstate_text {
  ps_object font = ps_null();
  bool setup_valid = false;      // cleared by every change of the CTM
  void* font_entry = nullptr;    // what the character cache found for this font ...
  void* matrix_entry = nullptr;  // ... and for this font under this CTM
  bool in_character = false;     // a character procedure is running
  uint8_t character_mode = 0;    // 2: setgstate is allowed while a cached character is built
};

// What was set up for another CTM is stale.
inline void gstate_text_ctm_changed(gstate_text& text) {
  text.setup_valid = false;
  text.matrix_entry = nullptr;
}

inline void gstate_text_forget_cache(gstate_text& text) {
  text.font_entry = nullptr;
  text.matrix_entry = nullptr;
}

}  // namespace rip
