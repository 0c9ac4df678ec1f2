// What the interpreter knows of fonts: the checks that make a dictionary a font, scaled copies, and
// the current font of the graphics state.
#pragma once

#include "core/geometry/matrix.h"
#include "core/graphics/gstate_text.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"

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

// The FontType that definefont gives to a CIDFont of CIDFontType 0, 1, 2 and 4.
enum : int { kCidCharstrings = 9, kCidProcedure = 10, kCidTrueType = 11, kCidBitmaps = 32 };
inline bool is_cid_keyed(int font_type) {
  return (font_type >= kCidCharstrings && font_type <= kCidTrueType) || font_type == kCidBitmaps;
}

inline bool invalid_font() {
  return raise_error(PsError::invalidfont);
}

// Entries of a font's dictionaries, whatever their access; none of these raises an error. Null when
// there is none; false when it is no integer within the limits.
ps_object font_value(const ps_object& dict, int system_name);
const ps_object* font_entry(const ps_object& dict, const ps_object& name_or_integer);
bool font_integer(const ps_object& dict, int system_name, int32_t least, int32_t most,
                  int32_t& value);
// As a new array.
[[nodiscard]] bool put_font_matrix(const ps_object& dict, const ps_matrix& matrix);
// The font that was defined: scaled copies may come and go, and share its identity.
ps_object original_font(const ps_object& font);

[[nodiscard]] bool setfont_core(const ps_object& font);
// The font with another matrix behind its own; equal ones are made once.
[[nodiscard]] bool makefont_core(const ps_object& font, const ps_matrix& matrix, ps_object& result);

// Reads the current font, and its matrices for the CTM in force, unless they are there.
[[nodiscard]] bool font_setup();
// The matrices alone.
[[nodiscard]] bool font_matrix_setup();

struct font_matrices {
  ps_matrix to_device;
  ps_matrix to_user;
  ps_matrix scale_to_user;
};
// Those of a font within another.
[[nodiscard]] bool font_descendant_matrices(const ps_object& font, const font_matrices& parent,
                                            font_matrices& own);
// Makes the text state of a composite font that of one of its descendants ...
[[nodiscard]] bool descendant_setup(const ps_object& font, const font_matrices& parent,
                                    gstate_text& text);
// ... and that of a CIDFontType 0 the one for the glyphs of one entry of its FDArray.
[[nodiscard]] bool cid_fd_setup(uint32_t number, gstate_text& text);

// While it lives, the FontMatrix of the current font, if that is a descendant, also holds the
// matrices of the fonts above it: a procedure that sets or scales that font gets the size that it
// was shown in.
class CombinedFontMatrix {
 public:
  CombinedFontMatrix();
  ~CombinedFontMatrix();
  CombinedFontMatrix(const CombinedFontMatrix&) = delete;
  CombinedFontMatrix& operator=(const CombinedFontMatrix&) = delete;

  // The array as it is at other times.
  static ps_object own(const ps_object& array);

 private:
  static inline CombinedFontMatrix* innermost_ = nullptr;
  CombinedFontMatrix* outer_ = innermost_;
  ps_object* elements_ = nullptr;
  ps_object own_[6];
};

// A matrix between the font and user space, for text that does not come from PostScript.
void gstate_set_font_matrix(const ps_matrix& matrix);
// How high text of size 1 is in default user space, at right angles to its baseline. The font has
// been set up.
[[nodiscard]] bool text_height_scale(double& height);
// What a font must have besides a readable dictionary.
[[nodiscard]] bool font_base_validate(const ps_object& font);

// Notes under which name a font was defined, and which earlier font it is a copy of.
[[nodiscard]] bool font_info_record(const ps_object& font, const ps_object& key);

// The record of the font that this one was scaled from, or its own. False when there is none.
bool font_info_lookup(const ps_object& font, ps_object& base_name, ps_object& base, bool& embedded);

// At start-up.
void font_info_init();
void fonts_init();
// After the restore of `quit`: the cache is empty, and identifiers begin anew.
void fonts_restart();

}  // namespace rip
