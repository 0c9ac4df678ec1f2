// Drawing one character: from the cache, or by running its program.
#include "core/fonts/render_char.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

#include "core/colour/color_chain.h"
#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/dl/hooks/hook_characters.h"
#include "core/dl/vignettes/vignette.h"
#include "core/fonts/character.h"
#include "core/fonts/composite/bitmap_glyphs.h"
#include "core/fonts/composite/cid_glyphs.h"
#include "core/fonts/fonts.h"
#include "core/fonts/missing_letters.h"
#include "core/fonts/truetype/glyph_list.h"
#include "core/fonts/truetype/truetype.h"
#include "core/fonts/type1/font_programs.h"
#include "core/graphics/painting_stats.h"
#include "core/graphics/protected_call.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/vm.h"
#include "core/separation/trapping/trapping.h"

namespace rip {

// In device space, for the character drawn last. build() sets it from the character, and draw()
// from the cache entry when there is one.
ps_point char_device_advance;
// Shared by all that paint text: while `ready` is set, place() puts down stencils without another
// preparation. Whatever may change the colour or the device has to clear it.
text_preparation text_device;
// The innermost character being built. A procedure may show text itself, so characters nest and
// are linked through `outer`.
Character* current_character;

Character::Character(CharMode mode, int32_t code, ps_point position)
    : mode(mode), code(code), position(position), outer(current_character) {
  current_character = this;
}
// Characters have to go in the reverse order of their making, which they do as local variables.
Character::~Character() {
  current_character = outer;
}

// On the page an open run of vignettes and the object before the text are closed first. A stencil
// that is being filled has neither, and just the paint is prepared.
bool prepare_text_device() {
  text_device.ready = true;
  bool on_page = current_gstate->device_kind != DeviceKind::character_cache;
  return (!on_page || (end_vignette_run() && dl_commit_object(text_device.characters))) &&
         device_ops.prepare_paint(kFillColor);
}

// It may paint all the same, in another colour or on another device.
bool call_beside_text(const ps_object& procedure, int operands, int results) {
  // The next character prepares the device anew, as the procedure may leave another colour behind.
  text_device.ready = false;
  bool on_page = current_gstate->device_kind != DeviceKind::character_cache;
  return (!on_page || dl_commit_object()) && call_protected(procedure, operands, results);
}

namespace {

// A name given by the caller wins over the encoding. A null in the encoding stands for .notdef; a
// code beyond its end raises rangecheck, and an element of another type typecheck.
bool glyph_name_of(const char_spec& spec, const gstate_text& text, name_record*& name) {
  name = spec.glyph_name;
  if (name) return true;
  if (spec.code < 0 || spec.code >= text.encoding.length) return raise_error(PsError::rangecheck);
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

// Searches from the end, so the highest code wins for a name that the encoding has more than once.
// -1 means that it has none.
int32_t code_of(const gstate_text& text, name_record* name) {
  for (int32_t code = text.encoding.length; code-- > 0;) {
    const ps_object& element = text.encoding.array[code];
    if (element.is(PsType::name) && element.name == name) return code;
    if (element.is(PsType::null) && name == system_name(sys::dotnotdef)) return code;
  }
  return -1;
}

// The entry must have a stencil, which draw() checks.
bool place(cache_glyph_entry& entry, ps_point position) {
  if (!text_device.ready && !prepare_text_device()) return false;
  if (dl_nothing_to_paint) return true;
  cache_note_use(entry);
  if (vm->user.RecordStats) stats_count_character(*entry.form);
  // Position and origin are added before the sum becomes a pixel: 10.6 and 2.6 are placed as 13.2.
  // Two separate roundings could be a pixel off.
  return device_ops.add_form(entry.form, device_pixel(position.x + entry.origin.x),
                             device_pixel(position.y + entry.origin.y));
}

// Glyphs that the font doesn't have all look like .notdef, and are cached as that: a font of the
// same UniqueID may have them, and this one may get them yet. True when it is cached.
bool take_as_notdef(Character& character, const gstate_text& text) {
  // The key changes even when nothing is found, so that what the caller builds next is cached as
  // .notdef. Outlines and characters for hooks need to be built and skip the search.
  character.key = sys_name(sys::dotnotdef);
  if (character.mode != CharMode::path && !character.for_hooks)
    character.entry = cache_find(text, character.key);
  return character.entry;
}

// A glyph that the font lacks is taken from the cache if .notdef is there. If not, it is built
// under the key that take_as_notdef() has set.
bool build_truetype(Character& character, const gstate_text& text, int32_t glyph) {
  return (!truetype_has_glyph(text, glyph) && take_as_notdef(character, text)) ||
         tt_build_char(character, glyph);
}

// The usual fonts have each letter under one name, and plots with Greek or Baltic text ask for some
// by an older one, or by the number of the character. Programs that make letters have other names
// for signs of the Windows code page.
const ps_object* find_under_other_name(const ps_object& char_strings, const ps_object& key) {
  constexpr std::pair<std::string_view, std::string_view> kNewer[] = {{"sigma1", "uni03C2"},
                                                                      {"mugreek", "uni03BC"},
                                                                      {"Deltagreek", "uni0394"},
                                                                      {"Omegagreek", "uni03A9"},
                                                                      {"Omega", "uni2126"},
                                                                      {"logicaland", "uni2227"},
                                                                      {"logicalor", "uni2228"},
                                                                      {"circleplus", "uni2295"},
                                                                      {"dbar", "dcroat"},
                                                                      {"Gcedilla", "Gcommaaccent"},
                                                                      {"gcedilla", "gcommaaccent"},
                                                                      {"Kcedilla", "Kcommaaccent"},
                                                                      {"kcedilla", "kcommaaccent"},
                                                                      {"Lcedilla", "Lcommaaccent"},
                                                                      {"lcedilla", "lcommaaccent"},
                                                                      {"Ncedilla", "Ncommaaccent"},
                                                                      {"ncedilla", "ncommaaccent"},
                                                                      {"Rcedilla", "Rcommaaccent"},
                                                                      {"rcedilla", "rcommaaccent"},
                                                                      {"Tcedilla", "Tcommaaccent"},
                                                                      {"tcedilla", "tcommaaccent"},
                                                                      {"middot", "periodcentered"},
                                                                      {"dotmath", "periodcentered"},
                                                                      {"euro", "Euro"},
                                                                      {"mu1", "mu"},
                                                                      {"overscore", "macron"},
                                                                      {"nbspace", "space"},
                                                                      {"nonbreakingspace", "space"},
                                                                      {"sfthyphen", "hyphen"},
                                                                      {"softhyphen", "hyphen"}};
  // One way is tried, chosen by the form of the name. "uni03BC" is looked up by the glyph list's
  // name for 0x03BC, a name in the table by its partner, as "mu1" by "mu", and any other by "uni"
  // and the code that the glyph list has for it. A CID has no other name.
  if (!key.is(PsType::name)) return nullptr;
  const auto shape_called = [&](std::string_view other) -> const ps_object* {
    // A name that the interpreter doesn't know can't be a key in the dictionary either.
    name_record* name = other.empty() ? nullptr : lookup_name(other);
    return name ? dict_lookup(char_strings, ps_name(name)) : nullptr;
  };
  const std::string_view own = key.name->text();
  if (uint32_t code = 0;
      own.size() == 7 && own.starts_with("uni") &&
      std::from_chars(own.data() + 3, own.data() + 7, code, 16).ptr == own.data() + 7) {
    return shape_called(glyph_name_for_code(code));
  }
  const auto* found = std::ranges::find(kNewer, own, [](const auto& names) { return names.first; });
  if (found != std::end(kNewer)) return shape_called(found->second);
  const uint32_t code_of_name = code_for_glyph_name(own);
  // Room for "uni", four digits and the terminator; the mask keeps the number to four digits.
  char numbered[8];
  const int length = std::snprintf(numbered, sizeof numbered, "uni%04X", code_of_name & 0xffff);
  return code_of_name == 0 ? nullptr : shape_called({numbered, size_t(length)});
}

bool build_from_char_strings(Character& character) {
  // A copy, since building may push graphics states and change the current one.
  const gstate_text text = current_gstate->text;
  if (!text.char_strings.is(PsType::dict)) return invalid_font();
  const ps_object* entry = dict_lookup(text.char_strings, character.key);
  if (!entry) entry = find_under_other_name(text.char_strings, character.key);
  if (!entry) {
    // Measuring alone doesn't report a missing letter.
    if (character.mode != CharMode::metrics && !tell_missing_letter(text, character.key))
      return false;
    if (take_as_notdef(character, text)) return true;
    // take_as_notdef() has changed the key, so this finds the font's own .notdef. A font without
    // that raises `undefined`.
    entry = dict_lookup(text.char_strings, character.key);
    if (!entry) return raise_error(PsError::undefined);
  }
  // Copied out of the dictionary, which a procedure may change while it runs. The kind of entry
  // then decides: an array is run, a TrueType font has glyph numbers, and the rest are
  // charstrings.
  const ps_object found = *entry;
  if (found.is_array()) return run_charstring_procedure(character, found);
  if (text.font_class == FontClass::truetype) {
    return found.is(PsType::integer) ? build_truetype(character, text, found.integer)
                                     : invalid_font();
  }
  Fragment program;
  return fetch_charstring(text, found, program) &&
         glyph_charstring_build(character, text, program.bytes);
}

// A glyph shown by name gets the code that the encoding has for it, if any, because BuildChar and
// procedures in CharStrings take a code. Composite fonts have no glyphs by name.
bool build_named(Character& character, name_record* name) {
  const gstate_text& text = current_gstate->text;
  if (character.code < 0) character.code = code_of(text, name);
  if (text.font_class == FontClass::composite) return invalid_font();
  if (text.font_class == FontClass::procedures) return run_type3_glyph(character, ps_name(name));
  return build_from_char_strings(character);
}

// The glyphs of all entries of FDArray are cached under the CIDFont's own matrix, so that one that
// is there is found without a look at the font's data.
bool build_by_cid(Character& character, bool& found) {
  // A copy, because cid_fd_setup() fits it to the glyph's own font dictionary while the current
  // graphics state keeps the CIDFont's settings.
  gstate_text text = current_gstate->text;
  const int32_t cid = character.code;
  if (text.font_type == kCidProcedure) return run_type3_glyph(character, character.key);
  // Programs write it for letters that their font lacks.
  if (cid == 0 && character.mode != CharMode::metrics && !tell_missing_letter(text, character.key))
    return false;
  if (text.font_type == kCidBitmaps) {
    const bitmap_glyph* glyph = bitmap_cid_glyph_source(text.fid, cid);
    return !(found = glyph) || draw_bitmap(character, *glyph);
  }
  if (text.font_type == kCidTrueType) {
    int32_t glyph;
    return cid2_glyph_source(text.font, cid, glyph) &&
           (!(found = glyph >= 0) || build_truetype(character, text, glyph));
  }
  cid_charstring glyph;
  if (!cid0_glyph_source(text.font, cid, glyph)) return false;
  return !(found = glyph.found) || (cid_fd_setup(glyph.font_dict, text) &&
                                    glyph_charstring_build(character, text, glyph.program.bytes));
}

// What one call of render_char() hands down to the drawing functions. `spec` is a reference, so
// the caller's has to outlive it; `found` is changed by build_by_cid() alone.
struct Glyph {
  const char_spec& spec;
  name_record* name;  // null for a CID
  ps_object key;
  ps_point position;
  bool found = true;
};

// The character lives just for this call, so its entry and advance are handed out before the outer
// character becomes the current one again.
bool build(Glyph& glyph, CharMode mode, bool for_hooks, cache_glyph_entry*& entry) {
  Character character(mode, glyph.spec.code, glyph.position);
  character.key = glyph.key;
  character.for_hooks = for_hooks;
  if (!(glyph.name ? build_named(character, glyph.name) : build_by_cid(character, glyph.found))) {
    return false;
  }
  entry = character.entry;
  char_device_advance = character.advance;
  return true;
}

inline bool draw(Glyph& glyph, CharMode mode, bool for_hooks) {
  cache_glyph_entry* entry = nullptr;
  // The cache is passed by when an outline is wanted, when hooks are to get the character, and for
  // glyphs with a type3_cid.
  if (mode != CharMode::path && glyph.spec.type3_cid < 0 && !for_hooks) {
    entry = cache_find(current_gstate->text, glyph.key);
  }
  if (!entry && !build(glyph, mode, for_hooks, entry)) return false;
  // Without an entry the glyph has been dealt with as it was built, and there is nothing left to
  // place.
  if (!entry) return true;
  char_device_advance = entry->advance;
  // An entry without a stencil, as for a space, has an advance but leaves nothing to paint.
  return mode != CharMode::paint || !entry->form || place(*entry, glyph.position);
}

// Their procedures may show text of their own.
bool draw_for_hooks(Glyph& glyph) {
  const character_event event = {current_gstate->text.font, glyph.key, glyph.spec.code,
                                 text_device.characters};
  return run_dl_hooks_for_character(event, glyph.position, [&](CharacterRun how) {
    // The hooks may have run procedures since the last character, so the font is set up and bound
    // to the cache anew for each run that they ask for.
    text_device.ready = false;
    if (!font_setup()) return false;
    if (!current_gstate->text.matrix_entry) cache_bind(current_gstate->text);
    const CharMode mode = how == CharacterRun::measure   ? CharMode::metrics
                          : how == CharacterRun::outline ? CharMode::path
                                                         : CharMode::paint;
    // Relies on the order of the enumerators: from `describe` on, the character is built for the
    // hooks and the cache is left out.
    return draw(glyph, mode, how >= CharacterRun::describe);
  });
}

// `text` has to live as long as the drawing goes on. Hooks are served from here as well, because
// render_char() asks about trapping first.
bool draw_for_trapping(Glyph& glyph) {
  double size;
  if (!text_height_scale(size)) return false;
  TrapText text(size);
  return dl_hooks_active() ? draw_for_hooks(glyph) : draw(glyph, CharMode::paint, false);
}

// Takes CID 0 in place of a glyph that isn't there: for CID 500 render_char() runs again with code
// 0. If that is missing too, the call comes back here with 0 and ends in invalidfont. A caller
// that passes `missing` is told instead, and nothing is drawn.
bool stand_in(int32_t cid, CharMode mode, ps_point position, bool* missing) {
  if (cid == 0) return invalid_font();
  return missing ? (*missing = true) : render_char({.code = 0}, mode, position);
}

}  // namespace

bool render_char(const char_spec& spec, CharMode mode, ps_point position, bool* missing) {
  // Trimming comes before this character looks up an entry or binds the font to the cache.
  if (cache_over_limit) cache_trim();
  if (!font_setup()) return false;
  gstate_text& text = current_gstate->text;
  if (!text.matrix_entry) cache_bind(text);
  name_record* name = nullptr;
  // CID-keyed fonts leave `name` null, and build() goes by that to choose the CID's way.
  if (!is_cid_keyed(text.font_type) && !glyph_name_of(spec, text, name)) return false;
  // What the procedure of an outline shows belongs to the outline.
  if (mode == CharMode::paint && current_character && current_character->mode == CharMode::path) {
    mode = CharMode::path;
  }
  // Procedures that go by the code need no names: all codes may be .notdef.
  bool by_code = !name || (text.font_class == FontClass::procedures && spec.code >= 0 &&
                           name == system_name(sys::dotnotdef));
  // The key is what the cache knows the glyph by. Code 65 of a font made of procedures whose
  // encoding has .notdef there gets the number 65, so that such codes don't share one entry.
  Glyph glyph = {spec, name, by_code ? ps_integer(spec.code) : ps_name(name), position};
  CharacterCacheLock lock;
  const bool paints = mode == CharMode::paint;
  // Trapping and hooks concern painted text alone; measuring and outlines go straight to draw().
  const bool drawn = paints && trapping_is_active() ? draw_for_trapping(glyph)
                     : paints && dl_hooks_active()  ? draw_for_hooks(glyph)
                                                    : draw(glyph, mode, false);
  if (!drawn) return false;
  return glyph.found || stand_in(spec.code, mode, position, missing);
}

}  // namespace rip
