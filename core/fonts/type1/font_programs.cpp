// Finding the bytes of a Type 1 program.
#include "core/fonts/type1/font_programs.h"

#include "core/fonts/composite/cid_glyphs.h"
#include "core/fonts/fonts.h"
#include "core/fonts/type1/indexed_file.h"
#include "core/interp/names.h"

namespace rip {
namespace {

// Finds the bytes of a charstring or a subroutine. The font type decides between two sources: a
// string, whose bytes the Fragment refers to in place, and an indexed file, where the key is a
// first number from the font plus the number asked for. Both helpers raise invalidfont when the
// entry has the wrong type.
bool from_string(const ps_object& string, Fragment& program) {
  if (!string.is(PsType::string)) return invalid_font();
  program.bytes = {string.string, string.length};
  return true;
}

bool from_file(const ps_object& font, const ps_object& first, int32_t number, Fragment& program) {
  if (!first.is(PsType::integer)) return invalid_font();
  IndexedFile* file = indexed_file_select(font);
  return file &&
         (romfile_read_entry(*file, int64_t{first.integer} + number, program) || invalid_font());
}

}  // namespace

bool fetch_charstring(const gstate_text& text, const ps_object& entry, Fragment& program) {
  return keeps_programs_in_file(text.font_type) ? from_file(text.font, entry, 0, program)
                                                : from_string(entry, program);
}

bool fetch_subroutine(const gstate_text& text, int32_t number, Fragment& program) {
  const ps_object own = font_value(text.glyph_font, sys::Private);
  if (!own.is(PsType::dict)) return false;
  const ps_object* all = dict_lookup(own, sys::Subrs);
  // Without Subrs, only a CIDFont with charstrings can still supply the subroutine, from its own
  // data.
  if (!all)
    return text.font_type == kCidCharstrings && cid_subr_fetch(text.font, own, number, program);
  // Here Subrs is an integer, the key of subroutine 0: with 500, subroutine 3 has key 503.
  if (keeps_programs_in_file(text.font_type)) return from_file(text.font, *all, number, program);
  return all->is_array() && number >= 0 && number < all->length &&
         from_string(all->array[number], program);
}

}  // namespace rip
