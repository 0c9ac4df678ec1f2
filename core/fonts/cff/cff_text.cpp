// Writing keys, subroutines and charstrings. The programs go out as they are.
#include "core/fonts/cff/cff_text.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "core/geometry/matrix.h"
#include "core/interp/format.h"
#include "core/interp/run.h"

namespace rip {
namespace {

using enum CffKey;

// Turns a parsed CFF font into PostScript text, either a font of FontType 2 or a CIDFont whose
// glyphs follow as binary data. Writer holds what both share: dictionary entries, strings,
// subroutine arrays and the first error. Type2Writer finds glyphs by name and puts their
// charstrings into a CharStrings dictionary. CidWriter first indexes the glyphs by CID, because
// its header states sizes that depend on them, then writes the header, the font DICTs and one
// block of charstrings with their map. A failure doesn't take back text already written, so the
// caller must look at the returned error first.
constexpr CffKey kIdentityKeys[] = {UniqueID, FontBBox, XUID, PaintType, FontType};
constexpr CffKey kInfoKeys[] = {
    version,      Notice,      FullName,          FamilyName,         Weight,      Copyright,
    isFixedPitch, ItalicAngle, UnderlinePosition, UnderlineThickness, BaseFontName};
constexpr CffKey kPrivateKeys[] = {
    BlueValues, OtherBlues,       FamilyBlues,     FamilyOtherBlues,  StdHW,
    StdVW,      defaultWidthX,    nominalWidthX,   BlueScale,         BlueShift,
    BlueFuzz,   StemSnapH,        StemSnapV,       ForceBold,         ForceBoldThreshold,
    lenIV,      LanguageGroup,    ExpansionFactor, initialRandomSeed, NDV,
    CDV,        lenBuildCharArray};

constexpr size_t kLongestString = 65535, kLongestName = 127;  // that the language has

// Six decimals are too few for the matrix of a font that has 2048 units to the em.
std::string number_text(const CffNumber& number) {
  if (number.integer) return std::to_string(static_cast<int32_t>(number.value));
  // %g keeps six significant digits where %f keeps six decimals: 1/2048 comes out as 0.000488281
  // instead of 0.000488.
  const bool is_small = number.value != 0 && std::fabs(number.value) < 0.001;
  return format_text(is_small ? "%g" : "%f", number.value);
}

std::string array_text(std::span<const CffNumber> numbers) {
  std::string text = "[ ";
  for (const CffNumber& number : numbers) text += number_text(number) + " ";
  return text + "]";
}

// The first failure is the one that counts; writing goes on regardless.
class Writer {
 public:
  Writer(const cff_font& font, FontText& text) : font_(font), text_(text) {}
  PsError error() const { return error_; }

 protected:
  // Passing none changes nothing, so a result can be handed over unchecked, as font_dict does.
  void fail(PsError error) {
    if (error_ == PsError::none) error_ = error;
  }
  std::string_view string_of(int64_t sid, size_t longest = kLongestString);
  void key(const char* indent, const CffDict& dict, CffKey key);
  void keys(const char* indent, const CffDict& dict, std::span<const CffKey> all) {
    for (CffKey each : all) key(indent, dict, each);
  }
  void procedures(const char* indent);
  void subroutines(const char* indent, const char* name, const cff_index& programs);

  const cff_font& font_;
  FontText& text_;

 private:
  std::string value_text(CffKind kind, std::span<const CffNumber> values);

  PsError error_ = PsError::none;
};

// An unknown SID is a rangecheck, a string over the limit a limitcheck. Both give an empty string,
// so the caller can go on writing.
std::string_view Writer::string_of(int64_t sid, size_t longest) {
  std::optional<std::string_view> string = font_.cff_sid_string(sid);
  if (string && string->size() <= longest) return *string;
  fail(string ? PsError::limitcheck : PsError::rangecheck);
  return "";
}

// Outside the array kinds only the first value counts, so values must not be empty.
std::string Writer::value_text(CffKind kind, std::span<const CffNumber> values) {
  switch (kind) {
    case CffKind::sid:
      return string_token(string_of(static_cast<int64_t>(values[0].value)));
    case CffKind::boolean:
      return values[0].value == 1 ? "true" : "false";
    case CffKind::array:
    case CffKind::deltas:
      return array_text(values);
    default:
      return number_text(values[0]);
  }
}

// A value in the DICT goes before the standard one. A key that has neither is left out of the
// text.
void Writer::key(const char* indent, const CffDict& dict, CffKey key) {
  const cff_dict_entry& entry = cff_key_entry(key);
  if (!dict.has(key) && !entry.standard) return;
  std::string value = dict.has(key) ? value_text(entry.kind, dict.values(key)) : entry.standard;
  text_.print("%s/%s %s def\n", indent, entry.name, value.c_str());
}

// These go into whichever dictionary is current and must precede the first program. -| takes a
// length from the stack and reads that many bytes from the running file. |- defines the string
// under the name below it, and | puts it into the array or dictionary below it.
void Writer::procedures(const char* indent) {
  text_.print("%s/-| { string currentfile exch readstring pop } executeonly def\n", indent);
  text_.print("%s/|- { noaccess def } executeonly def\n", indent);
  text_.print("%s/| { noaccess put } executeonly def\n", indent);
}

void Writer::subroutines(const char* indent, const char* name, const cff_index& programs) {
  if (programs.count() == 0) return;
  text_.print("%s/%s %d array\n", indent, name, static_cast<int>(programs.count()));
  for (size_t i = 0; i < programs.count(); ++i) {
    // The single space after -| is the delimiter that the scanner consumes. The program has to
    // start right behind it, or readstring would take in a wrong byte and stop short of the end.
    text_.print("%s  dup %d %d -| ", indent, static_cast<int>(i),
                static_cast<int>(programs[i].size()));
    text_.write_bytes(programs[i]);
    text_.write(" |\n");
  }
  text_.print("%s|-\n", indent);
}

// ---------------------------------------------------------------- name-keyed fonts

class Type2Writer : public Writer {
 public:
  using Writer::Writer;
  void write(std::string_view name);

 private:
  std::string_view glyph_name(size_t glyph);
  void encoding();
  void charstrings(bool words);
};

// The charset gives the SID of each glyph. A glyph past its end has no name and counts as an
// ioerror.
std::string_view Type2Writer::glyph_name(size_t glyph) {
  if (glyph < font_.charset.size()) return string_of(font_.charset[glyph], kLongestName);
  fail(PsError::ioerror);
  return {};
}

void Type2Writer::encoding() {
  if (!font_.has_own_encoding) {
    return text_.write(font_.top.integer(Encoding) == 1
                           ? "  /Encoding /ExpertEncoding /Encoding findresource def\n"
                           : "  /Encoding StandardEncoding def\n");
  }
  // The loop fills all 256 codes with .notdef, so below only the codes with another name need a
  // line.
  text_.write("  /Encoding 256 array\n    0 1 255 { 1 index exch /.notdef put } bind for\n");
  for (int code = 0; code < 256; ++code) {
    const cff_font::Encoded& entry = font_.encoding[code];
    // An entry holds either the SID of a name or a glyph number, which leads to the name by way of
    // the charset.
    std::string_view name = entry.kind == cff_font::Encoded::sid
                                ? string_of(entry.number, kLongestName)
                                : glyph_name(entry.number);
    if (name != ".notdef") text_.print("    dup %d %s put\n", code, name_token(name).c_str());
  }
  text_.write("  readonly def\n");
}

// Called twice. Names that the font text itself uses as words wait for the second pass, when
// CharStrings is no longer the current dictionary. Defined earlier, a glyph called "dup" or "-|"
// would hide the operator or procedure that the following lines need. The second pass puts its
// entries through the operand stack instead.
void Type2Writer::charstrings(bool words) {
  for (size_t glyph = 0; glyph < font_.charstrings.count(); ++glyph) {
    std::string_view name = glyph_name(glyph);
    if (is_word_of_font_text(name) != words) continue;
    ByteSpan program = font_.charstrings[glyph];
    text_.print("      %s%s %d -| ", words ? "dup " : "", name_token(name).c_str(),
                static_cast<int>(program.size()));
    text_.write_bytes(program);
    text_.write(words ? " |\n" : " |-\n");
  }
}

void Type2Writer::write(std::string_view name) {
  const CffDict& top = font_.top;
  text_.write("%%!PS-Type2Font-0-0-1\n%%!VMusage 0 0\n%%BeginFont: " + label_token(name) +
              "\n%%VMlocation: local\n16 dict begin\n  /FontName " + name_token(name) + " def\n");
  encoding();
  keys("  ", top, kIdentityKeys);
  keys("  ", top, {{FontMatrix, StrokeWidth}});
  text_.write("  /FontInfo 16 dict dup begin\n");
  keys("    ", top, kInfoKeys);
  text_.write("  end readonly def\n  currentdict end\n  dup /Private 24 dict dup begin\n");
  procedures("    ");
  keys("    ", top, kPrivateKeys);
  text_.write("    /OtherSubrs\n      [ {} {} {} { pop 3 } {} {} {} ] |-\n");
  subroutines("    ", "Subrs", font_.local_subroutines);
  // type2_context looks for GSubrs in the font first and then in Private, where this puts them.
  subroutines("    ", "GSubrs", font_.global_subroutines);
  // The stack holds font, font, /Private and the Private dictionary here, so "2 index" fetches the
  // font. CharStrings is thus put into the font while Private stays open and its -| and |- can
  // still be found.
  text_.print("    2 index\n    /CharStrings %d dict dup begin\n",
              static_cast<int>(font_.charstrings.count()));
  charstrings(false);
  text_.write("    end\n");
  charstrings(true);
  // The first put stores CharStrings in the font, the second stores Private. One font is left on
  // the stack for definefont.
  text_.write("  end readonly put\n  noaccess put\n");
  text_.write("dup /FontName get exch definefont pop\n%%EndFont\n");
}

// ---------------------------------------------------------------- CID-keyed fonts

class CidWriter : public Writer {
 public:
  using Writer::Writer;
  void write(std::string_view name);

 private:
  static constexpr int32_t kNoGlyph = -1;

  bool index_glyphs();
  void system_info();
  void font_matrix(const CffDict& own);
  void font_dict(size_t number);
  void data();

  GrowingArray<int32_t, 1> glyph_of_;  // by CID
  // The total for the glyphs that glyph_of_ leads to; a second glyph with the same CID adds
  // nothing.
  size_t program_bytes_ = 0;
  size_t fd_bytes_ = 0;
  size_t gd_bytes_ = 0;
};

// Of two glyphs with one CID the first counts.
bool CidWriter::index_glyphs() {
  // Indexed by CID, so the highest one decides the size: a charset that goes up to 65535 needs
  // 65536 entries. The charset must not be empty.
  if (!glyph_of_.resize(std::ranges::max(font_.charset) + size_t{1})) {
    return fail(PsError::VMerror), false;
  }
  std::ranges::fill(glyph_of_, kNoGlyph);
  for (size_t glyph = 0; glyph < font_.charset.size(); ++glyph) {
    int32_t& entry = glyph_of_[font_.charset[glyph]];
    if (entry != kNoGlyph) continue;
    entry = static_cast<int32_t>(glyph);
    program_bytes_ += font_.charstrings[glyph].size();
  }
  const size_t dicts = font_.font_dicts.count();
  // With a single font DICT the map needs no byte to choose one.
  fd_bytes_ = dicts > 1;
  // The offsets run up to program_bytes_ itself, so that value must fit: 65535 has 16 bits and
  // takes 2 bytes, 65536 has 17 and takes 3.
  gd_bytes_ = (std::bit_width(program_bytes_) + 7) / 8;
  // One byte can tell apart no more than 256 font DICTs. The limit on the bytes keeps the later
  // casts to int in range.
  if (dicts == 0 || dicts > 256 || program_bytes_ == 0 || program_bytes_ > INT32_MAX / 2) {
    return fail(PsError::invalidfont), false;
  }
  return true;
}

void CidWriter::system_info() {
  const CffDict& top = font_.top;
  text_.write("\n/CIDSystemInfo 3 dict dup begin\n  /Registry " +
              string_token(string_of(top.integer(ROS, 0))) + " def\n  /Ordering " +
              string_token(string_of(top.integer(ROS, 1))) + " def\n  /Supplement " +
              number_text(top.values(ROS)[2]) + " def\nend def\n\n");
}

// A font DICT's matrix comes before the font's. But some fonts scale the em down in both.
void CidWriter::font_matrix(const CffDict& own) {
  const CffDict& top = font_.top;
  // With one matrix or none there is nothing to combine, and key falls back to the standard value
  // if there is one.
  if (!top.has(FontMatrix) || !own.has(FontMatrix)) {
    return key("    ", own.has(FontMatrix) ? own : top, FontMatrix);
  }
  auto matrix_of = [](const CffDict& dict) {
    std::span<const CffNumber> v = dict.values(FontMatrix);
    return make_matrix(v[0].value, v[1].value, v[2].value, v[3].value, v[4].value, v[5].value);
  };
  auto scales_em = [](const ps_matrix& m) { return std::fabs(m.a * m.d - m.b * m.c) < 0.01; };
  ps_matrix m = matrix_of(own);
  // A matrix of 0.001 has a determinant of 0.000001 and scales the em. If both do, the font DICT's
  // stands alone, as the product would shrink the glyphs a thousandfold too far. With the identity
  // in one of them the product is right.
  if (!scales_em(m) || !scales_em(matrix_of(top))) matrix_mult(m, matrix_of(top), m);
  text_.write("    /FontMatrix " + array_text(cff_matrix(m)) + " def\n");
}

void CidWriter::font_dict(size_t number) {
  // A font may have many font DICTs, so an interruption is looked for before each.
  if (poll_due() && !poll()) return fail(pending_error);
  CffDict dict;
  cff_index programs;
  fail(dict.parse(font_.font_dicts[number]));
  // Fills programs with the local subroutines of this font DICT and adds the Private keys to be
  // written below.
  fail(font_.read_private(dict, programs));
  text_.print("dup %d\n  %%TSNBeginFontDict\n  12 dict begin\n", static_cast<int>(number));
  keys("    ", dict, kIdentityKeys);
  font_matrix(dict);
  key("    ", dict, StrokeWidth);
  text_.write("    /FontInfo 8 dict dup begin\n");
  keys("      ", dict, kInfoKeys);
  text_.write(
      "    end def\n    %TSNBeginPrivateDict\n    /Private 27 dict dup begin\n"
      "      /OtherSubrs\n        [ {} {} {} { pop 3 } {} {} {} ] |-\n");
  keys("      ", dict, kPrivateKeys);
  subroutines("      ", "Subrs", programs);
  text_.write("    end def\n    %TSNEndPrivateDict\n  currentdict end\n  %TSNEndFontDict\nput\n");
}

// The charstrings by CID, then the map: for each CID its font DICT and where it starts.
void CidWriter::data() {
  const size_t cids = glyph_of_.size();
  // The map has one entry more than there are CIDs. With 3 CIDs, entries of 1 byte and 50 bytes of
  // programs the size is 4 + 50 = 54.
  std::string size = std::to_string((fd_bytes_ + gd_bytes_) * (cids + 1) + program_bytes_);
  std::string start = "(Binary) " + size + " StartData ";
  // The comment counts the StartData line as well: for a size of 54 that line has 22 characters,
  // which makes 76.
  text_.write("%%BeginData: " + std::to_string(std::stoul(size) + start.size()) +
              " Binary Bytes\n" + start);
  for (int32_t glyph : glyph_of_) {
    if (glyph != kNoGlyph) text_.write_bytes(font_.charstrings[static_cast<size_t>(glyph)]);
  }
  size_t offset = 0;
  // A program ends where the next entry starts, hence the extra entry at the end. Programs of 20
  // and 30 bytes with an absent CID between them give the offsets 0, 20, 20, 50, so the absent one
  // has length zero.
  for (size_t cid = 0; cid <= cids; ++cid) {
    const bool there = cid < cids && glyph_of_[cid] != kNoGlyph;
    const size_t glyph = there ? static_cast<size_t>(glyph_of_[cid]) : 0;
    std::string entry(fd_bytes_, there ? static_cast<char>(font_.font_dict_of[glyph]) : '\0');
    // High byte first: 70000 in three bytes is 01 11 70 in hexadecimal.
    for (size_t byte = gd_bytes_; byte-- > 0;) entry += static_cast<char>(offset >> 8 * byte);
    text_.write(entry);
    if (there) offset += font_.charstrings[glyph].size();
  }
}

void CidWriter::write(std::string_view name) {
  // Comes before any output, since the widths and totals in the header are worked out there.
  if (!index_glyphs()) return;
  const CffDict& top = font_.top;
  text_.write(
      "%!PS-Adobe-3.0 Resource-CIDFont\n%%DocumentNeededResources: procset CIDInit\n"
      "%%IncludeResource: procset CIDInit\n%%BeginResource: CIDFont " +
      label_token(name) +
      "\n%%Title: (@@@XXX Tessarine XXX 0)\n%%Version: 1\n\n"
      "/CIDInit /ProcSet findresource begin\n\n20 dict begin\n\n/CIDFontName " +
      name_token(name) + " def\n");
  keys("", top, {{CIDFontVersion, CIDFontType}});
  system_info();
  keys("", top, kIdentityKeys);
  if (!top.has(FontBBox)) text_.write("/FontBBox [ 0 0 0 0 ] def\n");  // a CIDFont must have one
  key("", top, StrokeWidth);
  text_.write("/CDevProc systemdict /stdCDevProc get def\n");  // or it could not be set downwards
  text_.write("/FontInfo 16 dict dup begin\n");
  keys("  ", top, kInfoKeys);
  // The map lies right behind the programs, so their total is its offset.
  text_.print("end readonly def\n\n/CIDMapOffset %d def\n\n", static_cast<int>(program_bytes_));
  text_.print("/FDBytes %d def\n/GDBytes %d def\n/CIDCount %d def\n\n", static_cast<int>(fd_bytes_),
              static_cast<int>(gd_bytes_), static_cast<int>(glyph_of_.size()));
  // Once is enough: this dictionary stays open below those of the font DICTs, whose subroutines
  // find the procedures here.
  procedures("");
  if (font_.global_subroutines.count() > 0) text_.write("\n");
  subroutines("", "GSubrs", font_.global_subroutines);
  text_.print("\n/FDArray %d array\n", static_cast<int>(font_.font_dicts.count()));
  // Stops at the first error, which also ends the work after an interruption.
  for (size_t i = 0; i < font_.font_dicts.count() && error() == PsError::none; ++i) font_dict(i);
  text_.write("def\n\n");
  data();
  text_.write("\n%%EndData\n%%EndResource\n%%EOF\n");
}

}  // namespace

PsError write_type2_font(const cff_font& font, std::string_view name, FontText& text) {
  Type2Writer writer(font, text);
  writer.write(name);
  return writer.error();
}

PsError write_cid_font(const cff_font& font, std::string_view name, FontText& text) {
  CidWriter writer(font, text);
  writer.write(name);
  return writer.error();
}

}  // namespace rip
