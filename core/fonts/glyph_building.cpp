// From a glyph's program to its metrics and its outline: charstrings, TrueType, bitmaps.
#include "core/fonts/cff/type2_charstring.h"
#include "core/fonts/composite/bitmap_glyphs.h"
#include "core/fonts/fonts.h"
#include "core/fonts/glyph_painting.h"
#include "core/fonts/truetype/truetype.h"
#include "core/fonts/type1/glyph_hints.h"
#include "core/fonts/type1/type1_charstring.h"

namespace rip {
namespace {

// Turns a charstring, a TrueType glyph or a bitmap into an advance and, unless only metrics are
// asked for, an outline for char_finish_outline. The first two read the font's overrides before
// anything else, and may stop there when these answer the question. Otherwise the glyph supplies
// its width and box, measure merges them with the overrides and sets the advance, and the outline
// is finished last. Bitmaps bring their metrics along and skip the overrides.
bool only_measures(const Character& character) {
  return character.mode == CharMode::metrics;
}

void set_advance(Character& character, const gstate_text& text, const glyph_metrics& metrics) {
  character.advance = transform_vector(metrics.advance(text.wmode), text.font_to_device);
}

// True when the font gives all that is asked, so that the glyph's program need not run.
bool measured_by_font(Character& character, const gstate_text& text, const glyph_metrics& given) {
  bool vertical = text.wmode == 1 && given.has_vertical;
  // A CDevProc may change each of the metrics, so the font's entries are final only when there is
  // none.
  if (!only_measures(character) || !text.cdevproc.is(PsType::null)) return false;
  // Provisional when the result is false: measure then sets the advance again.
  set_advance(character, text, given);
  return given.has_width || vertical;
}

bool measure(Character& character, const gstate_text& text, const metrics_override& given,
             ps_point width, const ps_box& box, glyph_metrics& metrics) {
  // Set just for this call, because stdCDevProc takes its matrices from here. The text may be a
  // local of the caller, so the pointer must not stay behind.
  character.font = &text;
  bool done = complete_metrics(text, character.key, given, width, box, metrics);
  character.font = nullptr;
  if (done) set_advance(character, text, metrics);
  return done;
}

}  // namespace

bool glyph_charstring_build(Character& character, const gstate_text& text, ByteSpan program) {
  metrics_override given;
  if (!read_metrics_override(text, character.key, given)) return false;
  if (measured_by_font(character, text, given.metrics)) return true;
  GlyphOutline outline;
  std::optional<GlyphHints> hints;
  if (!only_measures(character) && wants_hints(text)) hints.emplace(text);
  auto run = text.font_class == FontClass::type2 ? type2_charstring_run : type1_charstring_run;
  // Cleared so that the test after a failed run sees an error of this run and not an earlier one.
  // Unwinding is passed on as it is; other failures become invalidfont.
  pending_error = PsError::none;
  if (!run(program, text, hints ? &*hints : nullptr, outline)) {
    return pending_error != PsError::unwinding && invalid_font();
  }
  glyph_metrics metrics;
  ps_point width = {double(outline.width_x), double(outline.width_y)};
  if (!measure(character, text, given, width, outline.box(), metrics)) return false;
  return only_measures(character) ||
         char_finish_outline(character, text, outline, text.font_to_device, metrics);
}

bool tt_build_char(Character& character, int32_t glyph) {
  // A copy, since font_bbox is replaced below and the graphics state must keep its own.
  gstate_text text = current_gstate->text;
  metrics_override given;
  if (!read_metrics_override(text, character.key, given)) return false;
  if (measured_by_font(character, text, given.metrics)) return true;
  truetype_metrics own;
  glyph_metrics metrics;
  if (!truetype_glyph_metrics(text, glyph, own) ||
      !measure(character, text, given, {own.advance, 0}, own.box, metrics)) {
    return false;
  }
  if (only_measures(character)) return true;
  // Programs write FontBBox in ems, in font units or as zeros.
  text.font_bbox = own.font_box;
  GlyphOutline outline;
  double unit;
  // The outline call fills in unit, and && makes sure that this happens before the matrix is built
  // from it.
  return truetype_glyph_outline(text, glyph, outline, unit) &&
         char_finish_outline(character, text, outline, make_matrix(unit, 0, 0, unit, 0, 0),
                             metrics);
}

// A bitmap has no outline to give to charpath.
bool draw_bitmap(Character& character, const bitmap_glyph& glyph) {
  const gstate_text text = current_gstate->text;
  const glyph_metrics metrics = glyph.metrics;
  set_advance(character, text, metrics);
  if (character.mode != CharMode::paint) return true;
  GlyphOutline outline;
  return glyph.to_outline(outline) &&
         char_finish_outline(character, text, outline, text.font_to_device, metrics);
}

}  // namespace rip
