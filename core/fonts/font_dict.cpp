// Making dictionaries fonts, and the operators that select and scale them.
#include <algorithm>
#include <array>

#include "core/fonts/character_cache.h"
#include "core/fonts/composite/bitmap_glyphs.h"
#include "core/fonts/composite/cid_glyphs.h"
#include "core/fonts/composite/cmap_index.h"
#include "core/fonts/composite/composite_font.h"
#include "core/fonts/composite/composite_text.h"
#include "core/fonts/fonts.h"
#include "core/fonts/truetype/truetype.h"
#include "core/fonts/type1/indexed_file.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/call_guard.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/low_memory.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// Turns dictionaries into fonts, makes scaled copies of them and selects one for the graphics
// state. A definition validates the dictionary, gives it a numbered FID, enters it in the font
// directories and marks it. Scaling copies the dictionary with new matrices, and recent copies are
// kept in a list so that the same request gets the same dictionary again. Selecting then sees that
// the font is already current and leaves the text state's setup alone. The operators check their
// operands and take them off only after success. The counters and the list are shared state that
// restores and restarts must keep in step.
int32_t font_counter = 0;
int32_t boot_fonts = 0;  // those that outlast a restart of the server

// Registers the font under its key, in a directory that programs can only read.
bool enter_in_directory(int directory, const ps_object& key, const ps_object& font) {
  const ps_object* found = dict_lookup(internaldict, directory);
  if (!found || !found->is(PsType::dict)) return raise_error(PsError::unregistered);
  // Not by opening the directory: a restore would bring that back.
  ++superexec_active;
  // The result is kept until the counter is down again, so that a failed insertion doesn't leave
  // the access checks relaxed.
  bool done = dict_insert(*found, key, font);
  --superexec_active;
  return done;
}

// What is defined as a CIDFont resource is in no font directory.
bool definefont_core(const ps_object& key, const ps_object& font, bool as_cid_font) {
  // At level 2 and up, a dictionary that already is a font skips the validation and keeps its FID,
  // so it can be defined again under another key. Level 1 refuses one that has an FID.
  if (!font.is(PsType::dict) || key.is(PsType::null)) return raise_error(PsError::typecheck);
  const bool cid_keyed = dict_lookup(font, sys::CIDFontType);
  if (as_cid_font && !cid_keyed) return invalid_font();
  bool level1 = vm->language_level == 1;
  if (!is_font(font) || level1) {
    if (level1 && dict_lookup(font, sys::FID)) return raise_error(PsError::invalidfont);
    if (!writable(font)) return raise_error(PsError::invalidaccess);
    if (!(cid_keyed ? cidfont_validate(font) : font_base_validate(font))) return false;
    ps_object fid = ps_simple(ps_tag(PsType::font_id));
    // The number is used up only once the FID is in the dictionary. If 35 fonts are defined
    // outside any save, boot_fonts becomes 35; a later one inside a save gets 35 too and moves
    // only font_counter, to 36, which a restart sets back to 35.
    fid.integer = font_counter;
    if (!dict_insert_name(font, sys::FID, fid)) return false;
    ++font_counter;
    if (vm->save_level == 0) boot_fonts = font_counter;
  }
  if (!as_cid_font) {
    // What counts is the current VM mode. In global mode the font goes into both directories,
    // otherwise into FontDirectory alone.
    if (vm->global && !enter_in_directory(sys::GlobalFontDirectory, key, font)) return false;
    if (!enter_in_directory(sys::FontDirectory, key, font)) return false;
  }
  if (!font_info_record(font, key)) return false;
  mark_as_font(font);
  return true;
}

// Turns "key font" into "font". The font overwrites the key before the top is popped; on failure
// both operands stay.
bool validate_operands(bool as_cid_font) {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  ps_object font = operand(0);
  if (!definefont_core(operand(1), font, as_cid_font)) return false;
  operand(1) = font;
  pop_operands(1);
  return true;
}

// What is kept of fonts beside their characters; at first all but the last used of each kind.
bool purge_font_data(int level) {
  // While a lock is held, characters are in use that may depend on this data, so nothing is
  // purged.
  if (CharacterCacheLock::count > 0) return false;
  const size_t kept = level == 0 ? 1 : 0;
  bool any = false;
  for (auto purge : {cid_data_purge, cmap_indexes_purge, truetype_purge, indexed_files_purge}) {
    // The |= does not short-circuit, so each of the four purges runs even when an earlier one has
    // freed something.
    any |= purge(kept);
  }
  return any;
}

// ---------------------------------------------------------------- scaled copies

// Only a restore frees a copy, so one that is made for each word would fill the memory.
struct ScaledFont {
  int save_level;  // up to which a restore leaves it
  dict_body* font;
  ps_matrix matrix;
  ps_object result;
};
std::array<ScaledFont, 256> scaled_fonts;  // the most recently used first
size_t scaled_count = 0;

// Entries that the kind does not mark as in use are left out of the comparison, so a difference
// there does not prevent a match.
bool same_entries(const ps_matrix& a, const ps_matrix& b) {
  return a.kind == b.kind && a.tx == b.tx && a.ty == b.ty &&
         (!(a.kind & kDiagonal) || (a.a == b.a && a.d == b.d)) &&
         (!(a.kind & kAntiDiagonal) || (a.b == b.b && a.c == b.c));
}

// Drops the copies that a restore to this level frees, before their pointers can be used again.
// After a restore to level 1, entries of levels 0 and 1 stay and those of level 2 go. remove_if
// keeps the order of the rest, on which the choice of the oldest depends.
bool forget_newer(int level) {
  auto end = std::remove_if(scaled_fonts.begin(), scaled_fonts.begin() + scaled_count,
                            [level](const ScaledFont& entry) { return entry.save_level > level; });
  scaled_count = static_cast<size_t>(end - scaled_fonts.begin());
  return true;
}

bool matrix_object(const ps_matrix& matrix, ps_object& array) {
  return make_array(6, array) && matrix_to_array(array.array, matrix, array.global());
}

// The new FontMatrix is the font's own times the given one, and ScaleMatrix collects the scalings
// alone. Scaling by 10 and then by 1.2 takes a FontMatrix of 0.001 to 0.01 and 0.012, and
// ScaleMatrix from 10 to 12.
bool make_scaled(const ps_object& font, const ps_matrix& matrix, ps_object& result) {
  VmMode mode(font.global());
  const ps_object* scale = dict_lookup(font, sys::ScaleMatrix);
  const ps_object* own = dict_lookup(font, sys::FontMatrix);
  if (!own) return raise_error(PsError::unregistered);
  ps_matrix font_matrix, scale_matrix = matrix;
  if (!object_to_matrix(*own, font_matrix)) return false;
  if (scale) {
    if (!object_to_matrix(*scale, scale_matrix)) return false;
    matrix_mult(scale_matrix, matrix, scale_matrix);
  }
  matrix_mult(font_matrix, matrix, font_matrix);
  // FontMatrix is there already and is replaced, so only the other two may need room: two more
  // entries for a first copy, none for a copy of a copy.
  int extra = !scale + !dict_lookup(font, sys::OrigFont);
  ps_object font_array, scale_array;
  if (!dict_create(static_cast<int>(dict_capacity(font)) + extra, result) ||
      !dict_copy(font, result) || !matrix_object(font_matrix, font_array) ||
      !matrix_object(scale_matrix, scale_array)) {
    return false;
  }
  scale_array.set_access(kReadOnly);
  // These must follow dict_copy, which brings the old values along. The FID comes with the copy
  // and stays, and by it original_font recognises a mere scaling.
  if (!dict_insert_name(result, sys::FontMatrix, font_array) ||
      !dict_insert_name(result, sys::OrigFont, font) ||
      !dict_insert_name(result, sys::ScaleMatrix, scale_array)) {
    return false;
  }
  mark_as_font(result);
  return true;
}

}  // namespace

void fonts_init() {
  scaled_count = 0;
  font_counter = boot_fonts = 0;
  register_restore_hook(forget_newer);
  font_info_init();
  character_cache_init();
  truetype_init();
  indexed_cache_init();
  composite_text_init();
  cmap_indexes_init();
  cid_data_init();
  bitmap_glyphs_init();
  set_purge_action(PurgeAction::cid_fonts, purge_font_data);
}

void fonts_restart() {
  // Font numbers from boot_fonts up are given out again after this, so what was cached for their
  // former owners has to go first.
  font_cache_purge();
  font_counter = boot_fonts;
}

ps_object font_value(const ps_object& dict, int system_name) {
  const ps_object* value = dict_lookup(dict, system_name);
  return value ? *value : ps_null();
}

const ps_object* font_entry(const ps_object& dict, const ps_object& key) {
  if (!dict.is(PsType::dict)) return nullptr;
  ++superexec_active;
  const ps_object* value = dict_lookup_checked(dict, key);
  --superexec_active;
  return value;
}

// A real number is not accepted, even a whole one. When the integer is out of range the result is
// false, but value has been overwritten all the same.
bool font_integer(const ps_object& dict, int system_name, int32_t least, int32_t most,
                  int32_t& value) {
  const ps_object* found = dict_lookup(dict, system_name);
  if (!found || !found->is(PsType::integer)) return false;
  value = found->integer;
  return value >= least && value <= most;
}

bool put_font_matrix(const ps_object& dict, const ps_matrix& matrix) {
  VmMode mode(dict.global());
  ps_object array;
  return matrix_object(matrix, array) && dict_insert_name(dict, sys::FontMatrix, array);
}

// Follows OrigFont from copy to copy: a font scaled twice takes two steps. The limit ends the walk
// if a program has made the chain a circle.
ps_object original_font(const ps_object& font) {
  constexpr int kLongestChain = 64;
  ps_object first = font;
  for (int i = 0; i < kLongestChain; ++i) {
    const ps_object* original = dict_lookup(first, sys::OrigFont);
    if (!original || !original->is(PsType::dict)) break;
    // A copy that was defined as a font of its own may have other glyphs.
    if (font_value(*original, sys::FID).bits != font_value(font, sys::FID).bits) break;
    first = *original;
  }
  return first;
}

// Looks for a kept copy by the font's dictionary pointer and the matrix, and makes one only if
// there is none.
bool makefont_core(const ps_object& font, const ps_matrix& matrix, ps_object& result) {
  // A matrix that holds only for the moment makes copies that suit no other.
  const ps_object* own = dict_lookup(font, sys::FontMatrix);
  if (own && CombinedFontMatrix::own(*own).bits != own->bits)
    return make_scaled(font, matrix, result);
  auto end = scaled_fonts.begin() + scaled_count;
  auto found = std::find_if(scaled_fonts.begin(), end, [&](const ScaledFont& entry) {
    return entry.font == font.dict && same_entries(entry.matrix, matrix);
  });
  if (found == end) {
    if (!make_scaled(font, matrix, result)) return false;
    // When all 256 places are taken the count stays, and the last entry, the least recently used,
    // is overwritten.
    if (scaled_count < scaled_fonts.size()) ++scaled_count;
    found = scaled_fonts.begin() + scaled_count - 1;
    // A copy in global VM survives restores within a job, so it is entered with kJobLevel at most,
    // and forget_newer leaves it alone when an inner save is restored.
    const int level = result.global() ? std::min(vm->save_level, kJobLevel) : vm->save_level;
    *found = {level, font.dict, matrix, result};
  }
  // Moves the entry to the front and those before it back by one. After that found points to
  // another entry, which is why the result is read from index 0.
  std::rotate(scaled_fonts.begin(), found, found + 1);
  result = scaled_fonts[0].result;
  return true;
}

bool setfont_core(const ps_object& font) {
  gstate_text& text = current_gstate->text;
  // The same dictionary keeps the setup that the text state has; only the root is set, since the
  // current font may have been one below another root.
  if (text.font.is(PsType::dict) && text.font.dict == font.dict) {
    text.root_font = font;
    return true;
  }
  const ps_object* fid = dict_lookup(font, sys::FID);
  if (!fid) return raise_error(PsError::invalidfont);
  if (!fid->is(PsType::font_id)) return raise_error(PsError::typecheck);
  const ps_object* type = dict_lookup(font, sys::FontType);
  if (!type || !type->is(PsType::integer)) return raise_error(PsError::invalidfont);
  // The checks all come before this, so a font that is refused leaves the former one selected.
  text.font = text.glyph_font = text.root_font = font;
  text.font_type = static_cast<uint8_t>(type->integer);
  text.font_class = FontClass::composite;
  text.setup_valid = false;
  gstate_text_forget_cache(text);
  text.wmode_pending = text.caching_allowed = true;
  return true;
}

namespace op {

bool validatefont() {
  return validate_operands(false);
}
bool validateCIDfont() {
  return validate_operands(true);
}

bool undefinefont() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!push_operand(sys_name(sys::Font))) return false;
  if (undefineresource()) return true;
  // Takes the category name off again, so that the error finds the operand as the program left it.
  // During unwinding the stack is left as it is.
  if (pending_error != PsError::unwinding && operand_count() > 1) pop_operands(1);
  return false;
}

namespace {

bool check_font(const ps_object& font) {
  if (!font.is(PsType::dict)) return raise_error(PsError::typecheck);
  if (!readable(font)) return raise_error(PsError::invalidaccess);
  return is_font(font) || raise_error(PsError::invalidfont);
}

bool scale_top(const ps_matrix& matrix) {
  ps_object result;
  if (!check_font(operand(1)) || !makefont_core(operand(1), matrix, result)) return false;
  operand(1) = result;
  pop_operands(1);
  return true;
}

bool read_scale(ps_matrix& matrix) {
  double scale;
  if (!get_top_number(scale)) return false;
  matrix = make_matrix(scale, 0, 0, scale, 0, 0);
  return true;
}

// The conversion comes first, so an operand that is no matrix is reported as such even if it is
// unreadable too.
bool read_matrix(ps_matrix& matrix) {
  if (!object_to_matrix(operand(0), matrix)) return false;
  return readable(operand(0)) || raise_error(PsError::invalidaccess);
}

}  // namespace

bool scalefont() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  ps_matrix matrix;
  return read_scale(matrix) && scale_top(matrix);
}

bool makefont() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  ps_matrix matrix;
  return read_matrix(matrix) && scale_top(matrix);
}

bool setfont() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object& font = operand(0);
  if (!font.is(PsType::dict)) return raise_error(PsError::typecheck);
  if (!may_execute(font)) {
    return raise_error(PsError::invalidaccess);
  }
  // Level 1 lets an unmarked dictionary through to setfont_core, which still asks for an FID and a
  // FontType.
  if (vm->language_level > 1 && !is_font(font)) return raise_error(PsError::invalidfont);
  if (!setfont_core(font)) return false;
  pop_operands(1);
  return true;
}

bool selectfont() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  if (operand(1).is(PsType::null)) return raise_error(PsError::typecheck);
  ps_matrix matrix;
  if (!(operand(0).is_array() ? read_matrix(matrix) : read_scale(matrix))) return false;
  const ps_object* directory = systemdict_lookup(sys_name(sys::FontDirectory));
  // Cleared so that a null from the lookup can be told apart: with no error pending the key is
  // simply absent, and findfont is called to load the font.
  pending_error = PsError::none;
  const ps_object* found = directory ? dict_lookup_checked(*directory, operand(1)) : nullptr;
  if (!found && pending_error != PsError::none) return false;
  ps_object font, result;
  if (found) {
    font = *found;
  } else {
    const ps_object key[] = {operand(1)};
    if (!call_for_result(sys_name(sys::findfont, true), key, font)) return false;
  }
  if (!check_font(font) || !makefont_core(font, matrix, result) || !setfont_core(result)) {
    return false;
  }
  pop_operands(2);
  return true;
}

// After setfont this and rootfont give the same font. They can differ while a text in a composite
// font is shown, when a font below the root is current.
bool currentfont() {
  return push_operand(current_gstate->text.font);
}
bool rootfont() {
  return push_operand(current_gstate->text.root_font);
}

}  // namespace op
}  // namespace rip
