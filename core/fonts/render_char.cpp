// Drawing one character: from the cache, or by running its program.
#include "core/fonts/render_char.h"

#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/fonts/character.h"
#include "core/fonts/fonts.h"
#include "core/graphics/protected_call.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/vm.h"
#include "core/system/system_stats.h"

namespace rip {

ps_point char_device_advance;
text_preparation text_device;
Character* current_character;

Character::Character(CharMode mode, int32_t code, ps_point position)
    : mode(mode), code(code), position(position), outer(current_character) {
  current_character = this;
}
Character::~Character() {
  current_character = outer;
}

bool prepare_text_device() {
  text_device.ready = true;
  bool on_page = current_gstate->device_kind != DeviceKind::character_cache;
  return (!on_page || dl_commit_object(text_device.characters)) && device_ops.prepare_paint(0);
}

// It may paint all the same, in another colour or on another device.
bool call_beside_text(const ps_object& procedure, int operands, int results) {
  text_device.ready = false;
  bool on_page = current_gstate->device_kind != DeviceKind::character_cache;
  return (!on_page || dl_commit_object()) && call_protected(procedure, operands, results);
}

namespace {

bool glyph_name_of(const char_spec& spec, const gstate_text& text, name_record*& name) {
  name = spec.glyph_name;
  if (name) return true;
  if (spec.code >= text.encoding.length) return raise_error(PsError::rangecheck);
  const ps_object& element = text.encoding.array[spec.code];
  if (element.is(PsType::name)) {
    name = element.name;
  } else if (element.is(PsType::null)) {
    name = system_name(sys::dotnotdef);
  } else {
    return raise_error(PsError::typecheck);
  }
  return true;
}

int32_t code_of(const gstate_text& text, name_record* name) {
  for (int32_t code = text.encoding.length; code-- > 0;) {
    const ps_object& element = text.encoding.array[code];
    if (element.is(PsType::name) && element.name == name) return code;
    if (element.is(PsType::null) && name == system_name(sys::dotnotdef)) return code;
  }
  return -1;
}

bool place(cache_glyph_entry& entry, ps_point position) {
  if (!text_device.ready && !prepare_text_device()) return false;
  if (dl_nothing_to_paint) return true;
  cache_note_use(entry);
  if (vm->user.RecordStats) stats_count_character(*entry.form);
  return device_ops.add_form(entry.form, device_pixel(position.x + entry.origin.x),
                             device_pixel(position.y + entry.origin.y));
}

// Glyphs that the font doesn't have all look like .notdef, and are cached as that: a font of the
// same UniqueID may have them.
bool build_charstring(Character& character, const gstate_text& text) {
  if (!text.char_strings.is(PsType::dict)) return raise_error(PsError::invalidfont);
  const ps_object* program = dict_lookup(text.char_strings, character.key);
  if (!program) {
    character.key = sys_name(sys::dotnotdef);
    program = dict_lookup(text.char_strings, character.key);
    if (!program) return raise_error(PsError::undefined);
    if (character.mode != CharMode::path) character.entry = cache_find(text, character.key);
    if (character.entry) return true;
  }
  const ps_object found = *program;
  return found.is_array() ? run_charstring_procedure(character, found)
                          : draw_charstring(character, found);
}

bool build(Character& character, name_record* name) {
  const gstate_text& text = current_gstate->text;
  if (character.code < 0) character.code = code_of(text, name);
  if (text.font_class == FontClass::type1) return build_charstring(character, text);
  if (text.font_class == FontClass::procedures) return run_type3_glyph(character, name);
  return raise_error(PsError::invalidfont);
}

}  // namespace

bool render_char(const char_spec& spec, CharMode mode, ps_point position) {
  if (cache_over_limit) cache_trim();
  if (!font_setup()) return false;
  gstate_text& text = current_gstate->text;
  if (!text.matrix_entry) cache_bind(text);
  name_record* name;
  if (!glyph_name_of(spec, text, name)) return false;
  // What the procedure of an outline shows belongs to the outline.
  if (mode == CharMode::paint && current_character && current_character->mode == CharMode::path) {
    mode = CharMode::path;
  }
  ps_object key = ps_name(name);
  // Procedures that go by the code need no names: all codes may be .notdef.
  if (text.font_class == FontClass::procedures && spec.code >= 0 &&
      name == system_name(sys::dotnotdef)) {
    key = ps_integer(spec.code);
  }
  CharacterCacheLock lock;
  cache_glyph_entry* entry = mode == CharMode::path ? nullptr : cache_find(text, key);
  if (!entry) {
    Character character(mode, spec.code, position);
    character.key = key;
    if (!build(character, name)) return false;
    entry = character.entry;
    char_device_advance = character.advance;
  }
  if (!entry) return true;
  char_device_advance = entry->advance;
  return mode != CharMode::paint || !entry->form || place(*entry, position);
}

}  // namespace rip
