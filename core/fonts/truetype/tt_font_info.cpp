// Reading `head`, `maxp`, `hhea`, `name`, `cmap` and `post`.
#include "core/fonts/truetype/tt_font_info.h"

#include "core/fonts/encodings.h"
#include "core/fonts/truetype/glyph_list.h"

namespace rip {
namespace {

// Reads what a TrueType font says of itself and answers which names a glyph has and which glyph a
// code means. `read` runs once through the directory, the headers, the names, the character maps
// and `post`, in that order, since the later steps need the tables and the glyph count found by
// the earlier ones. Out of the best character map it builds two arrays that chain the codes of
// each glyph. `tt_glyph_name` walks such a chain and falls back on the names in `post`, while
// `tt_glyph_for_code` goes the other way, from the map to the names.
constexpr uint32_t kVersion1 = 0x10000;
constexpr uint16_t kMacintosh = 1, kWindows = 3;
// In `post`, numbers below this are standard Macintosh names; those from here on count into the
// font's own names.
constexpr size_t kStandardNames = 258;
constexpr std::string_view kNotdef = ".notdef";

// A kind's place in the list below is its rank, so `read_names` compares kinds by their addresses.
struct NameKind {
  int platform, encoding, language;  // -1: any
  bool two_bytes;
};
// The best first.
constexpr NameKind kNameKinds[] = {
    {2, 0, -1, false}, {1, 0, 0, false},  {3, 1, 0x409, true},
    {0, -1, -1, true}, {2, 2, -1, false}, {3, 1, -1, true}};  // the last: only the local language

// Of two bytes to a character only plain ASCII will do.
std::optional<std::string> name_text(ByteSpan bytes, bool two_bytes) {
  if (!two_bytes) return std::string(as_text(bytes));
  if (bytes.size() % 2 != 0) return {};
  std::string text;
  for (ByteReader data(bytes); data.left() > 0;) {
    uint16_t character = data.u16();
    // One character outside this range rejects the whole text. The caller then skips the record
    // and doesn't fail.
    if (character < ' ' || character > '~') return {};
    text += static_cast<char>(character);
  }
  return text;
}

// Answers the size of the range when the value isn't in it, which callers use as their test for
// "not found".
template <typename Range, typename Value>
size_t place_in(const Range& range, const Value& value) {
  return static_cast<size_t>(std::ranges::find(range, value) - range.begin());
}

}  // namespace

// ---------------------------------------------------------------- tables

PsError tt_font_info::read_directory(tt_font_record& record) {
  Fragment fragment;
  if (!record.get_fragment(0, 12, fragment)) return PsError::invalidfont;
  ByteReader header(fragment.bytes);
  sfnt_version = header.u32();
  size_t count = header.u16();
  if ((sfnt_version != kVersion1 && sfnt_version != tt_tag("true")) || count == 0 ||
      !record.get_fragment(12, 16 * count, fragment)) {
    return PsError::invalidfont;
  }
  for (ByteReader data(fragment.bytes); data.left() > 0;) {
    // All entries are kept, known or not. The braces read the four fields in the order of
    // TtTableEntry.
    if (!directory_.push({data.u32(), data.u32(), data.u32(), data.u32()})) return PsError::VMerror;
  }
  return PsError::none;
}

// The first entry with the tag counts, if there are several; null if there is none.
const TtTableEntry* tt_font_info::tt_find_table(std::string_view tag) const {
  const TtTableEntry* found = std::ranges::find(directory_, tt_tag(tag), &TtTableEntry::tag);
  return found == directory_.end() ? nullptr : found;
}

// A count of 0 asks for all of it.
bool tt_font_info::read_table(tt_font_record& record, std::string_view tag, size_t count,
                              Fragment& into) const {
  const TtTableEntry* table = tt_find_table(tag);
  return table && record.get_fragment(table->offset, count ? count : table->length, into);
}

bool tt_font_info::read_headers(tt_font_record& record) {
  Fragment fragment;
  // All 54 bytes of `head`, as the glyph format at its end is checked too.
  if (!read_table(record, "head", 54, fragment)) return false;
  ByteReader head(fragment.bytes);
  if (head.u32() != kVersion1) return false;
  revision = head.s32();
  head.skip(4);
  if (head.u32() != kTtHeadMagic) return false;
  head.skip(2);
  units_per_em = head.u16();
  head.skip(16);
  for (int32_t* side : {&x_min, &y_min, &x_max, &y_max}) *side = head.s16();
  head.skip(4);
  const int direction = head.s16(), offset_format = head.u16(), glyph_format = head.u16();
  // Units per em from 16 to 16384, a direction from -2 to 2, short or long glyph offsets, and
  // glyph format 0 are accepted. Anything else makes the font invalid.
  if (units_per_em < 16 || units_per_em > 16384 || direction < -2 || direction > 2 ||
      offset_format > 1 || glyph_format != 0) {
    return false;
  }

  if (!read_table(record, "maxp", 32, fragment)) return false;
  ByteReader maxp(fragment.bytes);
  if (maxp.u32() != kVersion1) return false;
  glyph_count = maxp.u16();

  if (!read_table(record, "hhea", 36, fragment)) return false;
  ByteReader hhea(fragment.bytes);
  if (hhea.u32() != kVersion1) return false;
  ascender = hhea.s16();
  descender = hhea.s16();
  return true;
}

// Of equally good records the last one counts.
bool tt_font_info::read_names(tt_font_record& record) {
  // A font may do without names, but a `name` table that is there has to be well formed.
  if (!tt_find_table("name")) return true;
  Fragment table;
  if (!read_table(record, "name", 0, table)) return false;
  ByteReader header(table.bytes);
  const size_t format = header.u16(), count = header.u16(), strings = header.u16();
  if (format != 0 || header.left() < 12 * count) return false;
  const NameKind* taken[kNames];
  // The end of the list ranks behind every kind, so it stands for "nothing taken yet".
  std::ranges::fill(taken, std::end(kNameKinds));
  // Backwards, and a record has to be strictly better than the one taken: this is how the last of
  // equals wins. A Windows record in English (rank 2) still gives way to an earlier Macintosh one
  // (rank 1).
  for (size_t i = count; i-- > 0;) {
    ByteReader entry(table.bytes, 6 + 12 * i);
    const int platform = entry.u16(), encoding = entry.u16(), language = entry.u16();
    const size_t id = entry.u16(), length = entry.u16(), offset = entry.u16();
    const NameKind* kind = std::ranges::find_if(kNameKinds, [&](const NameKind& each) {
      return each.platform == platform && (each.encoding < 0 || each.encoding == encoding) &&
             (each.language < 0 || each.language == language);
    });
    // A record of no listed kind has the end as its kind, which is never below what is taken, so
    // it drops out here too.
    if (id >= kNames || kind >= taken[id]) continue;
    ByteReader data(table.bytes, strings + offset);
    std::optional<std::string> text = name_text(data.take(length), kind->two_bytes);
    // Only records that would be used are checked for lying within the table.
    if (!data.sound()) return false;
    // `taken` stays as it was, so that a record of a lower rank can still supply this name.
    if (!text) continue;
    names[id] = std::move(text);
    taken[id] = kind;
  }
  return true;
}

// The codes of each glyph are chained, so that naming all glyphs takes one look at each code.
PsError tt_font_info::read_character_maps(tt_font_record& record) {
  // Without a map `best_map_` stays null and the code arrays stay empty, which the functions below
  // test for.
  if (!tt_find_table("cmap")) return PsError::none;
  if (!read_table(record, "cmap", 0, cmap_)) return PsError::invalidfont;
  if (PsError error = character_maps.read(cmap_.bytes); error != PsError::none) return error;
  best_map_ = character_maps.find(TtCmapTable::kAny, TtCmapTable::kAny);
  if (!TtCmapTable::expand(*best_map_, glyph_of_code_) || !first_code_.resize(glyph_count) ||
      !next_code_.resize(glyph_of_code_.size())) {
    return PsError::VMerror;
  }
  // Windows has the characters of picture fonts here, and types them with codes of one byte.
  constexpr size_t kPictures = 0xF000;
  if (best_map_->platform == kWindows && best_map_->encoding == 0) {
    for (size_t code = 0; code < 256 && kPictures + code < glyph_of_code_.size(); ++code) {
      int32_t& glyph = glyph_of_code_[code];
      // Only codes that have no glyph yet are filled: 0x41 takes the glyph of 0xF041. This has to
      // come before the chaining, so that the chains hold these codes too.
      if (glyph == TtCmapTable::kUncovered) glyph = glyph_of_code_[kPictures + code];
    }
  }
  std::ranges::fill(first_code_, kNoMoreCodes);
  // From the highest code down, each put in front, so that a chain runs upwards. If 65 and 97
  // share a glyph, 97 goes in first, then 65 becomes the first code with 97 as its next.
  for (size_t code = glyph_of_code_.size(); code-- > 0;) {
    auto glyph = static_cast<size_t>(glyph_of_code_[code]);
    // A negative glyph has become a huge number by the cast, so this one test drops it along with
    // glyphs past the count.
    if (glyph >= glyph_count) continue;
    next_code_[code] = first_code_[glyph];
    first_code_[glyph] = static_cast<uint32_t>(code);
  }
  return PsError::none;
}

// Three layouts: 0x20000 lists a number for each glyph and then the font's own names, 0x25000
// gives signed distances from the glyph's own number, and version 1 takes glyph numbers as name
// numbers.
PsError tt_font_info::read_name_numbers(ByteReader& data) {
  const bool listed = post_version_ == 0x20000, shifted = post_version_ == 0x25000;
  if (!listed && !shifted && post_version_ != kVersion1) return PsError::invalidfont;
  const size_t count = listed || shifted ? data.u16() : glyph_count;
  // A smaller count is allowed; the glyphs behind it then have no name of their own here.
  if (count > glyph_count) return PsError::invalidfont;
  if (!name_number_.resize(count)) return PsError::VMerror;
  for (size_t glyph = 0; glyph < count; ++glyph) {
    // A negative distance works through wrapping: glyph 10 with -3 gives 7. Below 0 the result is
    // huge, and the next line leaves the glyph unnamed.
    size_t number = listed ? data.u16() : glyph + static_cast<size_t>(shifted ? data.s8() : 0);
    bool named = listed || number < std::min<size_t>(kStandardNames, glyph_count);
    name_number_[glyph] = named ? static_cast<uint16_t>(number) : kUnnamed;
  }
  if (!data.sound()) return PsError::invalidfont;
  while (listed && data.left() > 0) {
    ByteSpan name = data.take(data.u8());
    // The names are views into the bytes of `post_`, which is why that fragment is a member. A
    // last name that is cut short is left out.
    if (data.sound() && !own_names_.push(as_text(name))) return PsError::VMerror;
  }
  return PsError::none;
}

PsError tt_font_info::read_post(tt_font_record& record) {
  // The version then stays 0x30000, the one that has no glyph names.
  if (!tt_find_table("post")) return PsError::none;
  if (!read_table(record, "post", 0, post_)) return PsError::invalidfont;
  ByteReader data(post_.bytes);
  post_version_ = data.u32();
  italic_angle = data.s32();
  underline_position = data.s16();
  underline_thickness = data.s16();
  fixed_pitch = data.u32() != 0;
  least_memory = data.u32();
  most_memory = data.u32();
  data.skip(8);
  if (!data.sound()) return PsError::invalidfont;
  return post_version_ == 0x30000 ? PsError::none : read_name_numbers(data);
}

// `read_headers` has to precede the last two steps, which size and check their arrays by
// `glyph_count`.
PsError tt_font_info::read(tt_font_record& record) {
  if (PsError error = read_directory(record); error != PsError::none) return error;
  if (!read_headers(record) || !read_names(record)) return PsError::invalidfont;
  if (PsError error = read_character_maps(record); error != PsError::none) return error;
  return read_post(record);
}

// ---------------------------------------------------------------- glyph names

// Empty for codes that only repeat the glyph of another: their names are that one's.
std::string_view tt_font_info::name_of_code(uint32_t code) const {
  constexpr uint32_t kRepeatedInWindows[] = {127, 129, 141, 143, 144, 157, 160, 173};
  constexpr uint32_t kRepeatedInMacintosh = 202;
  std::string_view name;
  // Reached only with codes from the chains, which exist only when there is a map, so `best_map_`
  // isn't null.
  if (best_map_->platform == kMacintosh) {
    if (code < 256 && code != kRepeatedInMacintosh) name = mac_roman_encoding(uint8_t(code));
  } else if (code >= 256) {
    name = glyph_name_for_code(code);
  } else if (std::ranges::count(kRepeatedInWindows, code) == 0) {
    name = win_ansi_encoding(uint8_t(code));
  }
  // Counts as no name, so that the walk goes on to the next code.
  return name == kNotdef ? "" : name;
}

// `name` should come in empty: for an unnamed glyph it isn't assigned, and the empty text then
// becomes ".notdef".
PsError tt_font_info::name_without_code(uint16_t glyph, std::string& name) const {
  if (glyph >= name_number_.size()) {
    // Without a character map the glyphs are taken to be in the standard order. Otherwise glyph
    // 300 is called "a300".
    name = !best_map_ && glyph < kStandardNames ? std::string(macintosh_glyph_names()[glyph])
                                                : "a" + std::to_string(glyph);
    return PsError::none;
  }
  const size_t number = name_number_[glyph];
  if (number < kStandardNames) {
    name = macintosh_glyph_names()[number];
  } else if (number != kUnnamed) {
    if (number - kStandardNames >= own_names_.size()) return PsError::invalidfont;
    // Number 260 is the font's own name 2.
    name = own_names_[number - kStandardNames];
  }
  if (name.empty()) name = kNotdef;
  return name.size() > 127 ? PsError::limitcheck : PsError::none;
}

// Between calls `state` is the last code used plus 1, so that code 0 differs from the start. For a
// glyph with codes 65 and 97 it goes 0, 66, 98 and then 0x10000, with an empty name at the end.
PsError tt_font_info::tt_glyph_name(uint32_t& state, uint16_t glyph, std::string& name) const {
  name.clear();
  if (state >= kNoMoreCodes) return PsError::none;
  const bool first = state == 0;
  uint32_t code = first ? kNoMoreCodes : next_code_[state - 1];
  // Glyph 0 isn't looked up by its codes: it gets ".notdef" and nothing more.
  if (first && glyph != 0 && glyph < first_code_.size()) code = first_code_[glyph];
  for (; code != kNoMoreCodes; code = next_code_[code]) {
    name = name_of_code(code);
    state = code + 1;
    if (!name.empty()) return PsError::none;
  }
  state = kNoMoreCodes;
  if (first && glyph == 0) name = kNotdef;
  // Only the first call falls back; on a later one the glyph has had a name already, and the empty
  // answer ends the list.
  return first && glyph != 0 ? name_without_code(glyph, name) : PsError::none;
}

// A code that the character map doesn't cover is looked for by its usual name.
uint16_t tt_font_info::tt_glyph_for_code(uint16_t code) const {
  auto mapped = [&](uint32_t character) {
    return character < glyph_of_code_.size() ? glyph_of_code_[character] : TtCmapTable::kUncovered;
  };
  if (mapped(code) != TtCmapTable::kUncovered) return static_cast<uint16_t>(mapped(code));
  if (code > 255) return 0;
  // Without a map the Macintosh encoding applies.
  const bool windows = best_map_ && best_map_->platform != kMacintosh;
  std::string_view name = (windows ? win_ansi_encoding : mac_roman_encoding)(uint8_t(code));
  if (best_map_ && post_version_ == 0x30000) {  // the font names no glyphs
    // The name leads to its usual character, which the map may cover although it doesn't cover the
    // code itself.
    const int32_t glyph = windows ? mapped(code_for_glyph_name(name)) : 0;
    return static_cast<uint16_t>(std::max(glyph, 0));
  }
  const size_t standard = place_in(macintosh_glyph_names(), name);
  const bool is_standard = standard < kStandardNames;
  // For version 1, or without a map and names, the place among the standard names is the glyph.
  // `glyph_count` means none and turns into 0 at the end.
  size_t glyph = is_standard ? standard : glyph_count;
  if (post_version_ == 0x20000 || post_version_ == 0x25000) {
    glyph = is_standard ? place_in(name_number_, standard) : name_number_.size();
    size_t own = place_in(own_names_, name);
    // The font's own names are tried only if no glyph has the standard number.
    if (glyph == name_number_.size() && own < own_names_.size()) {
      glyph = place_in(name_number_, kStandardNames + own);
    }
    if (glyph == name_number_.size()) return 0;
  }
  return glyph < glyph_count ? static_cast<uint16_t>(glyph) : 0;
}

}  // namespace rip
