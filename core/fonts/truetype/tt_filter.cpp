// DecodeTrueType: from a TrueType font file to PostScript that defines a Type 42 font or a CIDFont.
#include <bit>

#include "core/devices/filters/codecs.h"
#include "core/fonts/font_text.h"
#include "core/fonts/truetype/tt_font_info.h"
#include "core/interp/dictmatch.h"

namespace rip {
namespace {

// Turns a TrueType font file into PostScript text that defines a font. make_truetype_decoder()
// checks the parameters and creates the filter, whose convert() reads the file's tables, has
// tt_reduce_font() build a smaller file from those that glyphs need, and hands both to a Writer.
// The Writer settles glyph names before it writes the encoding, because encoding() and
// char_strings() both draw on glyphs_. A font name or encoding that isn't given as a parameter is
// taken from the file.
struct Parameters {
  std::optional<std::string> font_name;
  std::optional<std::string> encoding;
  bool cid_keyed = false;
};

// ---------------------------------------------------------------- the tables that glyphs need

using ReducedFont = GrowingArray<uint8_t, 1>;

// Writes the highest byte first and returns the place behind the number, so calls can be chained:
// 0x10000 in 4 bytes is 00 01 00 00.
uint8_t* put_number(uint8_t* to, size_t value, int bytes) {
  while (bytes-- > 0) *to++ = static_cast<uint8_t>(value >> 8 * bytes);
  return to;
}

size_t padded(size_t length) {
  // 5 becomes 8, and 8 stays 8.
  return (length + 3) & ~size_t{3};
}

PsError tt_reduce_font(ByteSpan file, const tt_font_info& info, ReducedFont& reduced) {
  GrowingArray<TtTableEntry, 9> tables;
  // The header takes 12 bytes, and each table 16 more for its directory entry.
  size_t size = 12;
  // The tags are in alphabetical order, as a table directory must list them. A table that the font
  // lacks is left out.
  for (const char* tag : {"cvt ", "fpgm", "glyf", "head", "hhea", "hmtx", "loca", "maxp", "prep"}) {
    const TtTableEntry* table = info.tt_find_table(tag);
    if (!table) continue;
    // Widening before the sum keeps two large 32-bit values from wrapping past the check, on which
    // the copy below relies.
    if (size_t{table->offset} + table->length > file.size()) return PsError::invalidfont;
    if (!tables.push(*table)) return PsError::VMerror;
    size += 16 + padded(table->length);
  }
  if (!reduced.resize(size)) return PsError::VMerror;
  // The copies below don't write the bytes that pad a table to a multiple of four; they must be 0.
  std::ranges::fill(reduced, 0);
  // The header wants the count and three values for a binary search. For 9 tables the power is 8
  // and the fields are 9, 128, 3 and 16.
  const size_t count = tables.size(), power = std::bit_floor(count);
  uint8_t* to = put_number(reduced.data(), 0x10000, 4);
  for (size_t field : {count, 16 * power, size_t(std::countr_zero(power)), 16 * (count - power)}) {
    to = put_number(to, field, 2);
  }
  // Data begin behind the directory, at 156 for 9 tables. From here `to` moves through the
  // directory while `offset` moves through the data.
  size_t offset = 12 + 16 * count;
  for (const TtTableEntry& table : tables) {
    // The checksum can be taken over, as the table's bytes are copied unchanged.
    for (size_t field : {size_t{table.tag}, size_t{table.checksum}, offset, size_t{table.length}}) {
      to = put_number(to, field, 4);
    }
    std::ranges::copy(file.subspan(table.offset, table.length), reduced.data() + offset);
    offset += padded(table.length);
  }
  return PsError::none;
}

// ---------------------------------------------------------------- the text

class Writer {
 public:
  // Keeps references to all three arguments, so they must outlive it. cid_ is put before FontName
  // and Font in the text, so the same lines serve both kinds of font.
  Writer(const tt_font_info& info, const Parameters& parameters, FontText& text)
      : info_(info),
        parameters_(parameters),
        cid_(parameters.cid_keyed ? "CID" : ""),
        text_(text) {}
  PsError write(ByteSpan sfnt);

 private:
  struct Glyph {
    name_record* name;  // null: an earlier glyph has it
    int index;
  };

  double in_ems(int32_t units) const { return double(units) / info_.units_per_em; }
  std::string label(tt_font_info::Name name) const {
    return std::string(without_line_ends(info_.names[name].value_or("")));
  }
  std::string font_name() const;
  void header(const std::string& name);
  PsError encoding();
  void font_keys();
  void info_string(const char* key, const std::string& value);
  void font_info();
  void strings(ByteSpan sfnt);
  PsError name_glyphs();
  bool drop_repeated_names();
  void char_strings();

  const tt_font_info& info_;
  const Parameters& parameters_;
  const char* cid_;
  FontText& text_;
  GrowingArray<Glyph, 1> glyphs_;
};

// Empty when the font has none that will do.
std::string Writer::font_name() const {
  constexpr size_t kLongest = 127;
  if (parameters_.font_name) return *parameters_.font_name;
  const auto& names = info_.names;
  // A PostScript name that is too long gives up at once; the family name is tried when there is no
  // PostScript name at all.
  if (const auto& own = names[tt_font_info::postscript]) return own->size() > kLongest ? "" : *own;
  if (!names[tt_font_info::family]) return "";
  std::string name = *names[tt_font_info::family];
  const auto& style = names[tt_font_info::subfamily];
  // Family "My Sans" with style "Bold" ends as MySans-Bold. The length is checked before the
  // spaces go, so they count.
  if (style && *style != "Regular") name += "-" + *style;
  if (name.size() >= kLongest) return "";
  std::erase(name, ' ');
  return name;
}

void Writer::header(const std::string& name) {
  const auto version = static_cast<int32_t>(info_.sfnt_version);
  if (parameters_.cid_keyed) {
    text_.write(
        "%!PS-Adobe-3.0 Resource-CIDFont\n%%DocumentNeededResources: procset CIDInit\n"
        "%%IncludeResource: procset CIDInit\n");
  } else {
    text_.print("%%!PS-TrueTypeFont-%d-%d-1\n", version, info_.revision);
  }
  // print() takes a format, in which four percent signs leave two; write() above takes its text as
  // it stands.
  text_.print("%%%%BeginResource: %sFont %s %d %d\n", cid_, label_token(name).c_str(),
              static_cast<int32_t>(info_.most_memory), static_cast<int32_t>(info_.least_memory));
  text_.print("%%%%Version: %d %d\n%%%%VMlocation: local\n", version, info_.revision);
  // The dictionary begun here stays open until the `end` that write() puts last.
  text_.print("16 dict begin\n  /%sFontName %s def\n", cid_, name_token(name).c_str());
}

PsError Writer::encoding() {
  if (parameters_.encoding) {
    // Both branches leave the key and the array on the operand stack. The `readonly def` that
    // finishes them is the first thing font_keys() writes, so nothing may come between the two.
    text_.write("  /Encoding " + name_token(*parameters_.encoding) + " /Encoding findresource\n");
    return PsError::none;
  }
  text_.write("  /Encoding 256 array\n    0 1 255 { 1 index exch /.notdef put } bind for\n");
  // Other glyphs may have taken some of a glyph's names.
  GrowingArray<const name_record*, 1> names;
  if (!names.resize(info_.glyph_count)) return PsError::VMerror;
  std::ranges::fill(names, nullptr);
  for (const Glyph& each : glyphs_) {
    // The first name that the glyph still holds is used. A CID-keyed font has no entries in
    // glyphs_, so its codes keep .notdef.
    if (!names[each.index]) names[each.index] = each.name;
  }
  for (uint16_t code = 0; code < 256; ++code) {
    const uint16_t glyph = info_.tt_glyph_for_code(code);
    // A code may lead to a glyph beyond the font's count; it keeps .notdef as well.
    const name_record* name = glyph < names.size() ? names[glyph] : nullptr;
    if (name) text_.print("    dup %d %s put\n", code, name_token(name->text()).c_str());
  }
  return PsError::none;
}

void Writer::font_keys() {
  text_.write(
      "  readonly def\n  /PaintType 0 def\n  /StrokeWidth 0 def\n  /FontMatrix [1 0 0 1 0 0] "
      "def\n");
  // FontMatrix is the identity, so the box is in ems: -512 at 2048 units per em is written as
  // -0.25.
  text_.print("  /FontBBox [ %g %g %g %g ] def\n  /FontType 42 def\n", in_ems(info_.x_min),
              in_ems(info_.y_min), in_ems(info_.x_max), in_ems(info_.y_max));
  if (!parameters_.cid_keyed) return;
  // A CIDMap of 0 adds nothing to a CID, so CID 5 shows glyph 5.
  text_.print("  /CIDFontType 2 def\n  /CIDCount %d def\n  /CIDMap 0 def\n", info_.glyph_count);
  text_.write(
      "  /CIDSystemInfo 3 dict dup begin\n    /Registry (Adobe) def\n"
      "    /Ordering (Identity) def\n    /Supplement 0 def\n  end def\n"
      "  /CDevProc systemdict /stdCDevProc get def\n");  // or it could not be set downwards
}

void Writer::info_string(const char* key, const std::string& value) {
  text_.print("      /%s %s def\n", key, string_token(value).c_str());
}

void Writer::font_info() {
  using enum tt_font_info::Name;
  text_.print("  /FontInfo\n    16 dict begin\n      /ascent %g def\n", in_ems(info_.ascender));
  info_string("Notice", label(copyright) + label(trademark));
  text_.print("      /UnderlinePosition %g def\n", in_ems(info_.underline_position));
  text_.print("      /isFixedPitch %s def\n", info_.fixed_pitch ? "true" : "false");
  info_string("FamilyName", label(family));
  info_string("version", label(version));
  text_.print("      /em %d def\n", info_.units_per_em);
  text_.print("      /descent %g def\n", in_ems(info_.descender));
  text_.print("      /UnderlineThickness %g def\n", in_ems(info_.underline_thickness));
  // The angle is a fixed-point number with 16 bits of fraction: -786432 is -12 degrees.
  text_.print("      /ItalicAngle %g def\n", info_.italic_angle / 65536.0);
  info_string("Weight", label(subfamily));
  info_string("FullName", label(full));
  text_.write("    currentdict end\n  readonly def\n");
}

// Each string has an even number of the font's bytes, and one to pad it.
void Writer::strings(ByteSpan sfnt) {
  // With the padding byte a string has 65533 bytes, within the 65535 that a PostScript string can
  // hold.
  constexpr size_t kInString = 65532;
  text_.write("  /sfnts [ <\n");
  // Data of just kInString bytes stay in one string, so no empty one follows: 131064 bytes make
  // two. The last piece is even too, since the reduced font's size is a multiple of four.
  for (; sfnt.size() > kInString; sfnt = sfnt.subspan(kInString)) {
    text_.write_hex_lines(sfnt.first(kInString));
    text_.write("    00> readonly <\n");
  }
  text_.write_hex_lines(sfnt);
  text_.write("\n    00> readonly ] readonly def % 2013 compatible\n");
}

// The first glyph to claim a name keeps it.
bool Writer::drop_repeated_names() {
  // These point into glyphs_, which must not grow while they are in use.
  GrowingArray<Glyph*, 1> by_name;
  if (!by_name.resize(glyphs_.size())) return false;
  std::ranges::transform(glyphs_, by_name.data(), [](Glyph& glyph) { return &glyph; });
  std::ranges::sort(by_name, {}, [](Glyph* glyph) {
    // Equal names come together, and the address puts them in the order of glyphs_, so the
    // earliest claim leads its run.
    return std::pair(glyph->name ? glyph->name->serial : 0, glyph);
  });
  name_record* last = nullptr;
  for (Glyph* glyph : by_name) {
    // If glyph 3 claims A and B and glyph 5 claims A, the order is A of 3, A of 5, then B, and
    // glyph 5 loses A. Entries without a name just stay so.
    if (std::exchange(last, glyph->name) == glyph->name) glyph->name = nullptr;
  }
  return true;
}

PsError Writer::name_glyphs() {
  std::string name;
  // Glyph 0 is left out, as char_strings() writes .notdef for it.
  for (uint16_t glyph = 1; glyph < info_.glyph_count; ++glyph) {
    // A glyph can have several names; `state` carries the place from one call to the next until an
    // empty name or .notdef ends them.
    for (uint32_t state = 0;;) {
      if (info_.tt_glyph_name(state, glyph, name) != PsError::none) return PsError::undefined;
      if (name.empty() || name == ".notdef") break;
      name_record* record = cache_name(name);
      if (!record || !glyphs_.push({record, glyph})) return PsError::VMerror;
    }
  }
  // Must come before the loop below, where `named` is to count just the names that a glyph has
  // kept.
  if (!drop_repeated_names()) return PsError::VMerror;

  // Each goes by the name that the font gives it, too, which programs take from its file.
  const size_t claims = glyphs_.size();
  // Claims of one glyph stand side by side because they were pushed glyph by glyph. Names added in
  // the loop go behind `claims`, so it doesn't visit them.
  for (size_t i = 0; i < claims;) {
    const uint16_t glyph = glyphs_[i].index;
    bool named = false;
    // Moves i past all claims of this glyph, so each `continue` below goes on with the next one.
    for (; i < claims && glyphs_[i].index == glyph; ++i) named = named || glyphs_[i].name;
    if (named && !info_.has_own_name(glyph)) continue;
    const bool is_sound = info_.name_without_code(glyph, name) == PsError::none;
    // A glyph that lost all its names can't do without this one; a glyph that kept one can.
    if (!is_sound && !named) return PsError::undefined;
    if (!is_sound || name == ".notdef") continue;
    name_record* record = cache_name(name);
    if (!record || !glyphs_.push({record, glyph})) return PsError::VMerror;
  }
  // The added names stand last, so where one repeats an earlier claim, the earlier claim wins.
  return drop_repeated_names() ? PsError::none : PsError::VMerror;
}

void Writer::char_strings() {
  // Names that are words of the font text wait for the second pass. A def while the dictionary is
  // open would give such a word a new meaning for the lines that follow.
  auto write_names = [this](bool words) {
    for (const Glyph& glyph : glyphs_) {
      if (!glyph.name || is_word_of_font_text(glyph.name->text()) != words) continue;
      text_.print(words ? "    dup %s %d put\n" : "      %s %d def\n",
                  name_token(glyph.name->text()).c_str(), glyph.index);
    }
  };
  text_.print("  /CharStrings\n    %d dict begin\n      /.notdef 0 def\n",
              parameters_.cid_keyed ? 1 : info_.glyph_count);
  write_names(false);
  // Closes the dictionary but leaves it on the operand stack, where `dup ... put` can fill in the
  // remaining names and `readonly def` finds it under its key.
  text_.write("    currentdict end\n");
  write_names(true);
  text_.write("  readonly def\n");
}

PsError Writer::write(ByteSpan sfnt) {
  std::string name = font_name();
  // Checked before anything is written.
  if (name.empty()) return PsError::invalidfont;
  header(name);
  // CIDs lead to glyphs by number, so no names are gathered and char_strings() writes .notdef
  // alone.
  PsError error = parameters_.cid_keyed ? PsError::none : name_glyphs();
  if (error == PsError::none) error = encoding();
  if (error != PsError::none) return error;
  font_keys();
  font_info();
  strings(sfnt);
  char_strings();
  // defineresource wants the name, the font and the category in that order; `exch` brings the name
  // below the dictionary.
  text_.print("currentdict dup /%sFontName get exch /%sFont defineresource pop\n", cid_, cid_);
  text_.write("end\n%%EndResource\n");
  return PsError::none;
}

// ---------------------------------------------------------------- the filter

class TrueTypeFilter : public FontFilter {
 public:
  explicit TrueTypeFilter(Parameters parameters) : parameters_(std::move(parameters)) {}

 private:
  PsError convert(ByteSpan file, FontText& text) override {
    TtFileInMemory record(file);
    tt_font_info info;
    PsError error = info.read(record);
    // Needs the table list that read() has filled in.
    if (error == PsError::none) error = tt_reduce_font(file, info, reduced_);
    return error == PsError::none ? Writer(info, parameters_, text).write(reduced_) : error;
  }

  Parameters parameters_;
  ReducedFont reduced_;
};

}  // namespace

FilterCodec* make_truetype_decoder(const ps_object* parameters, PsError& error) {
  constexpr DictKey kKeys[] = {{sys::FontName, {PsType::name}},
                               {sys::Encoding, {PsType::name}},
                               {sys::CIDFont, {PsType::boolean}}};
  // The values stand in the order of kKeys, and null means that the key wasn't given.
  const ps_object* values[std::size(kKeys)] = {};
  if (parameters && !dictmatch(*parameters, kKeys, values)) return nullptr;
  Parameters given;
  if (values[0]) given.font_name = values[0]->name->text();
  if (values[1]) given.encoding = values[1]->name->text();
  // The boolean's value is read from the object's integer field; without the key the result is a
  // Type 42 font.
  given.cid_keyed = values[2] && values[2]->integer;
  // Without memory this gives null instead of throwing, and null is returned together with
  // VMerror.
  auto* filter = new (std::nothrow) TrueTypeFilter(std::move(given));
  if (!filter) error = PsError::VMerror;
  return filter;
}

}  // namespace rip
