// Fonts that leave their glyphs in a file: indexed files, and CIDFonts of the data folder.
#include "core/fonts/type1/indexed_file.h"
#include "core/fonts/type1/type1_writer.h"
#include "tests/fonts/fixture.h"
#include "tests/fonts/font_builders.h"

namespace rip {
namespace {

// To follow an expression that leaves a font. The doubled backslashes reach PostScript as octal
// escapes, which are AE and germandbls in the standard encoding.
constexpr char kDrawn[] = " 40 scalefont setfont (Hamburg\\341\\373) false charpath";

// The tests take Times-Roman from the data folder, repack its glyph programs and subroutines into
// another kind of font, and compare the outlines of both. times_ holds the source font for the
// whole test.
class FontFilesTest : public FontsTest {
 protected:
  FontFilesTest() {
    // EXPECT and not ASSERT, because a fatal assertion cannot return from a constructor. The pop
    // leaves the operand stack as it was before findfont.
    EXPECT_TRUE(run_text("/Times-Roman findfont"));
    times_ = operand(0);
    pop_operands(1);
  }

  static std::string text_of(const ps_object& string) {
    return std::string(as_text({string.string, string.length}));
  }
  // The place in the result is the subroutine number, which the glyph programs call by, so the
  // order has to be kept.
  std::vector<std::string> subroutines() const {
    const ps_object all = font_value(font_value(times_, sys::Private), sys::Subrs);
    std::vector<std::string> programs;
    for (int i = 0; i < all.length; ++i) programs.push_back(text_of(all.array[i]));
    return programs;
  }

  // Times as /I, with its file behind `offset` other bytes and so many between its glyphs.
  void define_indexed(int type, size_t offset, size_t filling) {
    std::map<int, std::string> entries;
    std::string names;
    int key = 0;
    dict_each(font_value(times_, sys::CharStrings), [&](const ps_object& name, ps_object& program) {
      // In the new font the value of a CharStrings entry is this key, not the program.
      names += "/" + std::string(name.name->text()) + " " + std::to_string(key) + " ";
      entries[key++] = text_of(program);
      // Filling also leaves gaps among the keys: a glyph at 0 puts its filler at 3 and the next
      // glyph at 4, so 1 and 2 are missing.
      if (filling > 0) entries[(key += 3) - 1] = std::string(filling, 'x');
      return true;
    });
    // Subroutines have a range of their own, and the font gives its first key as /Subrs. Glyph and
    // filler keys must stay below it.
    key = 20000;
    for (const std::string& program : subroutines()) entries[key++] = program;
    const std::string name = "indexed" + std::to_string(filling);
    folder_.write(name, std::string(offset, '-') + indexed_file_of(entries));
    // Private is copied before /Subrs is replaced, or the source font would lose its subroutines;
    // superexec gives access to it. The file object is closed before the font is defined, so
    // drawing cannot depend on it being open.
    ASSERT_EQ(
        outcome(
            "/Times-Roman findfont dup length dict copy begin /FontName /I def /FontType " +
            std::to_string(type) + " def /FontFile (" + name +
            ") (r) file dup closefile def "
            "/FontOffset " +
            std::to_string(offset) + " def /CharStrings << " + names +
            ">> def /Private { Private dup length dict copy } superexec dup /Subrs 20000 put def "
            "/I currentdict end definefont pop"),
        "");
  }

  ps_object times_;
};

TEST_F(FontFilesTest, indexed_fonts_draw_as_their_source) {
  const std::string wanted = outline(std::string("/Times-Roman findfont") + kDrawn);
  for (auto [type, offset, filling] : {std::tuple(5, 0u, 0u), {111, 77u, 0u}, {5, 3u, 1000u}}) {
    define_indexed(type, offset, filling);
    EXPECT_EQ(outline(std::string("/I findfont") + kDrawn), wanted) << filling;
  }
  ASSERT_TRUE(run_text("/I findfont (written) (w) file"));
  ASSERT_TRUE(write_type1_font(operand(1), operand(0).file));
  // The 5 comes from the font still on the stack, the last one defined in the loop. Running the
  // written file then defines /I anew as Type 1. The file has to be closed before it is run.
  EXPECT_EQ(outcome("closefile /FontType get (written) run /I findfont /FontType get"), "5 1");
  EXPECT_EQ(outline(std::string("/I findfont") + kDrawn), wanted);
}

// Plots with Greek or Baltic text ask for them.
TEST_F(FontFilesTest, letters_answer_to_their_other_names) {
  const auto drawn = [&](const std::string& name) {
    return outline("/Times-Roman findfont dup length dict copy dup /Encoding 256 array dup 0 /" +
                   name +
                   " put put dup /FID undef /O exch definefont 40 scalefont setfont <00> "
                   "false charpath");
  };
  for (const auto& [old, newer] : {std::pair("sigma1", "uni03C2"),
                                   {"middot", "periodcentered"},
                                   {"euro", "Euro"},
                                   {"mugreek", "uni03BC"},
                                   {"Gcedilla", "Gcommaaccent"},
                                   {"uni0161", "scaron"}}) {
    EXPECT_EQ(drawn(old), drawn(newer)) << old;
    // Without this, two unknown names that both fell back to .notdef would pass as equal.
    EXPECT_NE(drawn(old), drawn(".notdef")) << old;
  }
}

TEST_F(FontFilesTest, broken_indexed_files) {
  // The program pushes 0 and 1, then does hsbw and endchar: bearing 0, width 1. With the identity
  // matrix and no encryption (lenIV -1) that gives the expected "1.0 0.0".
  const std::string sound = indexed_file_of({{0, "\x8b\x8c\x0d\x0e"}});
  // Each case has a file, entries that replace those of the sound font, and the result. The whole
  // file has 116 bytes: one byte less cuts the program short, and 106 keep the key but not its
  // offset.
  const std::tuple<std::string, const char*, const char*> kCases[] = {
      {sound, "", "1.0 0.0"},
      {sound, "/FontOffset -1", "invalidfont"},
      {sound, "/FontOffset 500", "invalidfont"},
      {sound, "/FontFile (a) /ASCIIHexDecode filter", "ioerror"},
      {sound, "/CharStrings << /a 1 >>", "invalidfont"},
      {sound, "/CharStrings << /a (text) >>", "invalidfont"},
      {sound.substr(0, sound.size() - 1), "", "invalidfont"},
      {sound.substr(0, 106), "", "invalidfont"},
      {"RIFF" + sound.substr(4), "", "invalidfont"},
      {indexed_file_of({}), "", "invalidfont"}};
  for (const auto& [file, entries, result] : kCases) {
    folder_.write("small", file);
    // Each case writes other bytes under the same name, so nothing held from the file before may
    // answer for it.
    indexed_files_purge(0);
    // For each entry the loop puts it into the font and duplicates the font for the next one; the
    // pop removes the last duplicate. With no entries, it removes the first.
    EXPECT_EQ(
        outcome(
            std::string(
                "/I << /FontType 5 /FontMatrix matrix /Encoding [/a] /CharStrings << /a 0 >> "
                "/Private << /lenIV -1 >> /FontFile (small) (r) file /FontOffset 0 >> dup << ") +
            entries + " >> { put dup } forall pop definefont setfont <00> stringwidth"),
        result)
        << entries;
  }
}

TEST_F(FontFilesTest, the_writer_wants_a_whole_font) {
  ASSERT_TRUE(run_text(
      "/Times-Roman findfont dup length dict copy dup /Private 1 dict put (out) (w) file"));
  EXPECT_FALSE(write_type1_font(operand(1), operand(0).file));
  EXPECT_EQ(pending_error, PsError::undefined);
  // A callback that returns false stops the writing, even for a sound font.
  EXPECT_FALSE(write_type1_font(times_, operand(0).file, [](int64_t) { return false; }));
  // Checked after both failures, so that neither way out leaves it raised.
  EXPECT_EQ(superexec_active, 0);
}

TEST_F(FontFilesTest, copies_lead_back_to_the_font_from_the_folder) {
  ASSERT_TRUE(run_text(
      "/Times-Roman findfont dup 9 scalefont exch dup length dict copy /Mine exch definefont"));
  ps_object name, base;
  bool embedded;
  // The scaled font lies below the copy on the stack, so 0 takes operand 1 and 1 takes operand 0.
  // Only the copy counts as embedded.
  for (int copy : {0, 1}) {
    ASSERT_TRUE(font_info_lookup(operand(1 - copy), name, base, embedded));
    EXPECT_EQ(written(name), "/Times-Roman");
    EXPECT_EQ(base.dict, times_.dict);
    EXPECT_EQ(embedded, copy);
  }
  EXPECT_FALSE(font_info_lookup(userdict, name, base, embedded));
}

// Times by its standard codes as CIDs, with 2.5 MB between its glyphs and subroutines in the data.
TEST_F(FontFilesTest, cid_fonts_draw_from_strings_and_from_their_file) {
  const std::vector<std::string> shared = subroutines();
  // Programs begin behind two maps: 257 entries of 4 bytes, which is the SubrMapOffset of 1028,
  // and one entry of 3 bytes for each subroutine and one more.
  const int64_t start = 257 * 4 + (size_of(shared) + 1) * 3;
  std::string map, programs;
  // The extra round writes only an offset: a program ends where the next begins, so the last CID
  // needs one too. The top byte of an entry is the font DICT index, 0 while offsets stay below 16
  // MB.
  for (int cid = 0; cid <= 256; ++cid) {
    map += numbers(4, {start + size_of(programs)});
    const ps_object name = ps_name(standard_encoding(static_cast<uint8_t>(cid)));
    if (cid < 256)
      programs +=
          text_of(*dict_lookup(font_value(times_, sys::CharStrings), name)) + std::string(9999, 0);
  }
  for (const std::string& program : shared) {
    map += numbers(3, {start + size_of(programs)});
    programs += program;
  }
  const std::string data = map + numbers(3, {start + size_of(programs)}) + programs;
  const std::string head =
      "/CIDInit /ProcSet findresource begin 20 dict begin /CIDFontName /C def /CIDFontType 0 def "
      "/FontBBox [0 0 1000 1000] def /CIDCount 256 def /CIDMapOffset 0 def /FDBytes 1 def /GDBytes "
      "3 def "
      "/FDArray [<< /FontMatrix [0.001 0 0 0.001 0 0] /Private << /SubrMapOffset 1028 /SDBytes 3 "
      "/SubrCount " +
      std::to_string(shared.size()) + " >> >>] def ";
  std::string hex;
  for (uint8_t byte : data) hex += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
  const std::string count = std::to_string(data.size());
  std::filesystem::create_directory(folder_ / "CIDFont");
  folder_.write("CIDFont/C", head + "(Binary) " + count + " StartData " + data + "\n%%EndData\n");
  // The string behind the data must still be executed, which shows that reading stops at the right
  // byte.
  folder_.write("hex", head + "(Hex) " + count + " StartData " + hex + "> (behind)");

  std::string codes, cids;
  for (int code = 32; code < 127; ++code) {
    // Octal digits written as a decimal number: 65 gives 101. Codes below 64 give two digits,
    // which is sound since a backslash or the closing parenthesis follows.
    codes += "\\" + std::to_string(code / 64 * 100 + code / 8 % 8 * 10 + code % 8);
    // The same code as two bytes, the first being 0, so that Identity-H makes it the CID.
    cids += "\\000" + codes.substr(codes.rfind('\\'));
  }
  outcome("<< /HintedFonts false >> setsystemparams");
  const std::string wanted = outline("/Times-Roman 1000 selectfont (" + codes + ") false charpath");
  const std::string drawn =
      "/T /Identity-H [/C] composefont 1000 scalefont setfont (" + cids + ") false charpath";
  auto in_use = [] { return mm_pool_size(mm_pool_temp) - mm_pool_free_size(mm_pool_temp); };
  const size_t before = in_use();
  EXPECT_EQ(outline(drawn), wanted);
  // From the data folder GlyphData stays a byte count, and the memory in use grows by less than 1
  // MB although the data is larger. Running a file directly loads the data instead, into an array
  // of strings.
  EXPECT_EQ(outcome("newpath /C /CIDFont findresource /GlyphData get"), count);
  EXPECT_LT(in_use() - before, 1u << 20);
  for (auto [file, left] : {std::pair("CIDFont/C", ""), {"hex", "(behind) "}}) {
    EXPECT_EQ(
        outcome("(" + std::string(file) + ") run /C /CIDFont findresource /GlyphData get type"),
        left + std::string("arraytype"));
    EXPECT_EQ(outline(drawn), wanted) << file;
  }
}

}  // namespace
}  // namespace rip
