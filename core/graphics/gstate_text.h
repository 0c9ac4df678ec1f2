// The text part of a graphics state, copied as one unit: the current font, and what was read from
// it for the CTM in force.
#pragma once

#include "core/geometry/matrix.h"
#include "core/interp/object.h"

namespace rip {

struct cache_font_entry;
struct cache_matrix_entry;

// How the glyphs of a font are made.
enum class FontClass : uint8_t {
  composite = 0,
  type1 = 1,
  type2 = 2,
  procedures = 3,  // Type 3 and its like
  bitmaps = 32,
  truetype = 42,
};

struct gstate_text {
  ps_object font = ps_null();        // the font given to setfont, or the descendant being shown
  ps_object glyph_font = ps_null();  // the dictionary whose Private the glyph programs use
  ps_object root_font = ps_null();   // the font given to setfont

  // Read from `font`, valid while setup_valid. Null where the font has none.
  ps_object encoding = ps_null();
  ps_object char_strings = ps_null();
  ps_object metrics = ps_null();
  ps_object metrics2 = ps_null();
  ps_object cdevproc = ps_null();
  ps_box font_bbox = {};  // in glyph space; all 0 when the font has none
  int32_t fid = -1;
  int32_t unique_id = -1;
  float stroke_width = 1;
  int16_t lenIV = 4;  // lead bytes of a charstring; -1: not encrypted
  uint8_t font_type = 0;
  FontClass font_class = FontClass::composite;
  uint8_t paint_mode = 0;  // PaintType: 0 filled, 1 and 2 stroked
  uint8_t wmode = 0;
  bool wmode_pending = false;    // WMode is still to be read for the font that setfont gave
  bool caching_allowed = false;  // no character of it has refused so far
  bool setup_valid = false;      // cleared by every change of font or CTM

  ps_matrix text_matrix;     // between font and user space; the identity but for PDF text
  ps_matrix font_to_device;  // glyph space to device space, without translation
  ps_matrix glyph_to_user;
  ps_matrix scale_to_user;

  cache_font_entry* font_entry = nullptr;      // what the character cache found for this font ...
  cache_matrix_entry* matrix_entry = nullptr;  // ... and for this font under this CTM

  bool in_character = false;   // a character procedure is running
  uint8_t character_mode = 0;  // 2: setgstate is allowed while a cached character is built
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
