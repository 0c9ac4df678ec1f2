// The character being drawn. Characters nest: the procedure of one may show others.
#pragma once

#include <optional>
#include <span>

#include "core/fonts/character_cache.h"
#include "core/fonts/character_device.h"
#include "core/fonts/render_char.h"
#include "core/graphics/gstate.h"

namespace rip {

struct bitmap_glyph;
struct ps_stack;

struct Character {
  Character(CharMode mode, int32_t code, ps_point position);
  ~Character();
  Character(const Character&) = delete;
  Character& operator=(const Character&) = delete;

  CharMode mode;
  int32_t code;       // -1 when it was chosen by name
  ps_point position;  // in device space
  ps_object key = ps_null();
  ps_point advance = {};
  bool for_hooks = false;  // its objects are offered to them, and it is neither found nor cached
  const gstate_text* font = nullptr;  // as its outline sees it, while that is being made

  // While its procedure runs.
  bool wants_metrics = false;          // until it has given them, once
  bool may_be_cached = false;          // as it has said with them
  gstate_record* owner = nullptr;      // the state that it is drawn in
  cache_glyph_entry* entry = nullptr;  // what it is being built into
  std::optional<CharacterDevice> device;

  Character* outer;
};
// The innermost one; null outside of text.
extern Character* current_character;

// Runs a glyph procedure: BuildGlyph, BuildChar, or one that stands in place of a charstring. What
// it caches becomes the character's entry.
[[nodiscard]] bool run_type3_glyph(Character& character, const ps_object& glyph);
[[nodiscard]] bool run_charstring_procedure(Character& character, const ps_object& procedure);

// The operators by which a glyph procedure gives its metrics, for operands on any stack.
[[nodiscard]] bool setcachedevice_core(ps_stack& stack, bool both_directions);
[[nodiscard]] bool setcharwidth_core(ps_stack& stack);

// These turn a glyph into the character's entry, or paint, measure or collect it.
[[nodiscard]] bool glyph_charstring_build(Character& character, const gstate_text& text,
                                          std::span<const uint8_t> program);
[[nodiscard]] bool tt_build_char(Character& character, int32_t glyph);
[[nodiscard]] bool draw_bitmap(Character& character, const bitmap_glyph& glyph);

}  // namespace rip
