// What the interpreter knows of fonts: the checks that make a dictionary a font, scaled copies, and
// the current font of the graphics state.
#pragma once

#include "core/geometry/matrix.h"
#include "core/interp/dict.h"

namespace rip {

// A dictionary that definefont has accepted. The mark lies with the access, so that a restore takes
// it back.
inline bool is_font(const ps_object& dict) {
  return dict.dict->header.length != 0;
}
inline void mark_as_font(const ps_object& dict) {
  dict.dict->header.length = 1;
  dict.dict->header.set_access(kReadOnly);
}

[[nodiscard]] bool setfont_core(const ps_object& font);
// The font with another matrix behind its own; equal ones are made once.
[[nodiscard]] bool makefont_core(const ps_object& font, const ps_matrix& matrix, ps_object& result);

// Reads the current font, and its matrices for the CTM in force, unless they are there.
[[nodiscard]] bool font_setup();
// The matrices alone.
[[nodiscard]] bool font_matrix_setup();

// A matrix between the font and user space, for text that does not come from PostScript.
void gstate_set_font_matrix(const ps_matrix& matrix);
// How high text of size 1 is in default user space, at right angles to its baseline. The font has
// been set up.
[[nodiscard]] bool text_height_scale(double& height);
// What a font must have besides a readable dictionary.
[[nodiscard]] bool font_base_validate(const ps_object& font);

// Notes under which name a font was defined, and which earlier font it is a copy of.
[[nodiscard]] bool font_info_record(const ps_object& font, const ps_object& key);

// At start-up.
void font_info_init();
void fonts_init();
// After the restore of `quit`: the cache is empty, and identifiers begin anew.
void fonts_restart();

}  // namespace rip
