// Font files in the strings of `sfnts` and in GlyphDirectory, and the scalers that are kept set up
// for them.
#include "core/fonts/truetype/truetype.h"

#include "core/fonts/fonts.h"
#include "core/fonts/kept_records.h"
#include "core/fonts/string_sequence.h"
#include "core/fonts/truetype/tt_scaler.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// Answers for the metrics, outlines and presence of glyphs in fonts whose file lies in PostScript
// objects. Metrics and outline requests go through set_up(), which finds or builds a record of the
// indexed strings and an opened scaler; a short-lived SfntsRecord then lets the scaler fetch bytes
// from the font. set_up() clears pending_error and succeeded() reads it, so an error raised in
// between is kept. truetype_init() registers the hook by which a restore drops records whose
// strings it takes away.
constexpr size_t kKeptFonts = 16;

struct SetUpFont {
  explicit SetUpFont(int32_t unique_id) : unique_id(unique_id) {}

  StringSequence file;
  int32_t unique_id;
  int save_level = vm->save_level;  // the lowest since it was set up: its strings are no newer
  TtScaler scaler;
  SetUpFont* next = nullptr;
};
KeptRecords<SetUpFont> set_up_fonts;

// Null when the directory doesn't have the glyph.
bool directory_entry(const ps_object& directory, int32_t glyph, ps_object& entry) {
  if (directory.is(PsType::dict)) {
    const ps_object* found = font_entry(directory, ps_integer(glyph));
    entry = found ? *found : ps_null();
    return true;
  }
  if (!directory.is_array()) return invalid_font();
  // An array has a slot for each index, so a glyph outside it is an error, while a dictionary
  // merely lacks the key.
  if (glyph < 0 || glyph >= directory.length) return raise_error(PsError::rangecheck);
  entry = directory.array[glyph];
  return true;
}

// Holds references to the font object and to the kept record's strings, so it must not outlive
// either; it is made anew for each request.
class SfntsRecord final : public tt_font_record {
 public:
  SfntsRecord(const ps_object& font, StringSequence& file) : font_(font), file_(file) {}

  bool get_fragment(uint64_t offset, size_t count, Fragment& fragment) override {
    return file_.read(offset, count, fragment);
  }
  bool directory_glyph(uint16_t glyph, ByteSpan& description,
                       std::optional<TtSideMetrics>& metrics) override;

 private:
  bool notdef_entry(const ps_object& directory, ps_object& entry) const;

  const ps_object& font_;
  StringSequence& file_;
};

bool SfntsRecord::notdef_entry(const ps_object& directory, ps_object& entry) const {
  // The index of the substitute glyph comes from the font's CharStrings, so it need not be 0.
  const ps_object* names = dict_lookup(font_, sys::CharStrings);
  const ps_object* notdef =
      names && names->is(PsType::dict) ? dict_lookup(*names, sys::dotnotdef) : nullptr;
  if (!notdef || !notdef->is(PsType::integer)) return invalid_font();
  return directory_entry(directory, notdef->integer, entry);
}

bool SfntsRecord::directory_glyph(uint16_t glyph, ByteSpan& description,
                                  std::optional<TtSideMetrics>& metrics) {
  const ps_object* directory = dict_lookup(font_, sys::GlyphDirectory);
  const ps_object* count = dict_lookup(font_, sys::MetricsCount);
  if (!directory || (count && !count->is(PsType::integer))) return invalid_font();
  // The description may be preceded by 0, 2 or 4 metrics numbers of two bytes; without the key
  // there are none.
  int32_t numbers = count ? count->integer : 0;
  if (numbers != 0 && numbers != 2 && numbers != 4) return invalid_font();
  ps_object entry;
  if (!directory_entry(*directory, glyph, entry)) return false;
  // A glyph that is absent is shown as .notdef. If that is absent too, the entry stays null and
  // the string check refuses it.
  if (entry.is(PsType::null) && !notdef_entry(*directory, entry)) return false;
  if (!entry.is(PsType::string)) return invalid_font();
  ByteReader data({entry.string, entry.length}, numbers == 4 ? 4 : 0);  // the vertical pair
  // The braces make the two reads run from left to right, so the advance comes before the side
  // bearing. With 4 numbers they are bytes 4 to 7 and the description starts at 8; with 2 it
  // starts at 4.
  if (numbers > 0) metrics = {data.u16(), data.s16()};
  description = data.take(data.left());
  // A string too short for its numbers is noticed here, after the reads.
  return data.sound() || invalid_font();
}

// An error that was raised on the way says more than the scaler's.
bool succeeded(TtError error) {
  return !failed(error) || (pending_error == PsError::none && invalid_font());
}

// A font that can't be set up is not remembered: memory may be there at the next glyph.
SetUpFont* set_up(const gstate_text& text) {
  // Otherwise succeeded() could take an older error for one raised during this request.
  pending_error = PsError::none;
  const ps_object* strings = dict_lookup(text.font, sys::sfnts);
  if (!strings || !strings->is_array()) return invalid_font(), nullptr;
  SetUpFont* known = set_up_fonts.find([&](const SetUpFont& font) {
    // Both must match: the same array under another unique_id gets a record of its own.
    return font.file.is_over(*strings) && font.unique_id == text.unique_id;
  });
  if (known) return known;
  // Makes room first, so that with the new record no more than kKeptFonts are kept.
  set_up_fonts.keep_only(kKeptFonts - 1);
  PoolPtr<SetUpFont> font = pool_new<SetUpFont>(mm_pool_temp, text.unique_id);
  if (!font || !font->file.open(*strings, StringSequence::Padding::odd_strings)) return nullptr;
  SfntsRecord record(text.font, font->file);
  return succeeded(font->scaler.open(record)) ? set_up_fonts.add(std::move(font)) : nullptr;
}

bool forget_restored(int level) {
  set_up_fonts.drop([level](SetUpFont& font) {
    // Strings of such a record are no newer than the restored level, so they survive. Others take
    // on the level before the check: a record set up at level 3 that survives a restore to 1 is
    // marked 1, and the next restore to 1 passes over it.
    if (font.save_level <= level) return false;
    font.save_level = level;
    return font.file.discarded_by_restore(level);
  });
  return true;
}

bool is_glyph_index(int32_t glyph) {
  // The scaler takes 16-bit indices; the check comes before the casts below, which would turn
  // 65537 into 1.
  return (glyph >= 0 && glyph <= UINT16_MAX) || invalid_font();
}

}  // namespace

bool truetype_glyph_metrics(const gstate_text& text, int32_t glyph, truetype_metrics& metrics) {
  SetUpFont* kept = set_up(text);
  if (!kept || !is_glyph_index(glyph)) return false;
  SfntsRecord record(text.font, kept->file);
  const TtFont& font = kept->scaler.font();
  TtGlyphMetrics own;
  if (!succeeded(tt_glyph_metrics_lookup(font, record, static_cast<uint16_t>(glyph), own)))
    return false;
  const double em = font.units_per_em;
  // Font units become ems: at 2048 units per em an advance of 1024 is 0.5.
  metrics = {own.advance / em,
             {own.x_min / em, own.y_min / em, own.x_max / em, own.y_max / em},
             {font.x_min / em, font.y_min / em, font.x_max / em, font.y_max / em}};
  return true;
}

bool truetype_glyph_outline(const gstate_text& text, int32_t glyph, GlyphOutline& outline,
                            double& unit) {
  SetUpFont* kept = set_up(text);
  if (!kept || !is_glyph_index(glyph)) return false;
  const ps_matrix& m = text.font_to_device;
  // Such a matrix, for example 2 4 1 2 with 2 * 2 == 4 * 1, squeezes the plane onto a line and has
  // no inverse.
  if (m.a * m.d == m.b * m.c) return raise_error(PsError::undefinedresult);
  SfntsRecord record(text.font, kept->file);
  return succeeded(kept->scaler.render(record, static_cast<uint16_t>(glyph), m, outline, unit));
}

bool truetype_has_glyph(const gstate_text& text, int32_t glyph) {
  const ps_object* directory = dict_lookup(text.font, sys::GlyphDirectory);
  // A font without the key is answered without being set up.
  const SetUpFont* kept = directory ? set_up(text) : nullptr;
  if (!kept || !kept->scaler.font().has_glyph_directory()) return true;
  ps_object entry;
  // False needs an entry that was looked up and found null. A failed set-up or lookup counts as
  // present.
  return !directory_entry(*directory, glyph, entry) || !entry.is(PsType::null);
}

bool truetype_purge(size_t kept) {
  return set_up_fonts.keep_only(kept);
}

void truetype_init() {
  set_up_fonts.forget();
  register_restore_hook(forget_restored);
}

}  // namespace rip
