// Real fonts, with FreeType as the judge of every glyph.
#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_DRIVER_H
#include FT_MODULE_H
#include FT_OUTLINE_H

#include "core/fonts/truetype/tt_font_info.h"
#include "core/fonts/type1/type1_writer.h"
#include "tests/fonts/fixture.h"
#include "tests/fonts/font_builders.h"

namespace rip {
namespace {

using Points = std::vector<ps_point>;

// The paths below are built from this one when the program starts, so it has to be defined first.
const std::string kFonts = "/usr/share/fonts/";
const std::string kDejaVu = kFonts + "truetype/dejavu/DejaVuSerif-Bold.ttf";
const std::string kLiberation = kFonts + "truetype/liberation/LiberationSans-Regular.ttf";
const std::string kSlanted = kFonts + "truetype/liberation/LiberationSans-BoldItalic.ttf";
const std::string kJapanese = kFonts + "opentype/ipafont-gothic/ipagp.ttf";

// Opens one font from memory with FreeType and gives outlines, advances and names to compare with.
// Each call loads into the one glyph slot of the face, so the result of one glyph is to be copied
// out before the next is loaded, as outline() does.
class Judge {
 public:
  explicit Judge(std::string file) : file_(std::move(file)) {
    FT_Init_FreeType(&library_);
    // Version 35 carries out horizontal moves too, which the later interpreter mostly ignores. It
    // is set before the face is opened.
    FT_UInt version = TT_INTERPRETER_VERSION_35;
    FT_Property_Set(library_, "truetype", "interpreter-version", &version);
    // FreeType reads from these bytes without copying them, so file_ has to live as long as the
    // face.
    EXPECT_EQ(FT_New_Memory_Face(library_, bytes_of(file_).data(), size_of(file_), 0, &face), 0);
  }
  // This releases the face along with the library.
  ~Judge() { FT_Done_FreeType(library_); }

  // Quadratic curves as cubic ones.
  Points outline(int glyph, int flags) {
    // An embedded bitmap would come without an outline, so bitmaps are ruled out.
    EXPECT_EQ(FT_Load_Glyph(face, static_cast<FT_UInt>(glyph), flags | FT_LOAD_NO_BITMAP), 0);
    // It captures nothing, so it converts to the plain function pointer that FreeType wants, and
    // being static it can be used inside the other callbacks. The 0 tells FreeType to go on.
    static constexpr auto add = [](const FT_Vector* to, void* points) {
      return static_cast<Points*>(points)->push_back({double(to->x), double(to->y)}), 0;
    };
    auto conic = [](const FT_Vector* control, const FT_Vector* to, void* all) {
      Points& points = *static_cast<Points*>(all);
      // Each cubic control point lies two thirds of the way from an end to the quadratic one: ends
      // at 0 and 30 with the control at 30 give 20 and 30. The list copies both ends before
      // push_back changes what back() is.
      for (ps_point end : {points.back(), ps_point{double(to->x), double(to->y)}}) {
        points.push_back(
            {(end.x + 2.0 * double(control->x)) / 3, (end.y + 2.0 * double(control->y)) / 3});
      }
      return add(to, all);
    };
    auto cubic = [](const FT_Vector* a, const FT_Vector* b, const FT_Vector* to, void* all) {
      return add(a, all) + add(b, all) + add(to, all);
    };
    // Contours of one point draw nothing.
    const FT_Outline& whole = face->glyph->outline;
    const FT_Outline_Funcs walk = {add, add, conic, cubic, 0, 0};
    Points points;
    for (int i = 0, first = 0; i < whole.n_contours; first = whole.contours[i++] + 1) {
      auto last = static_cast<short>(whole.contours[i] - first);
      // Each contour is handed over as an outline of its own, with `last` as its only end index,
      // counted from its own first point.
      FT_Outline one = {1, short(last + 1), whole.points + first, whole.tags + first, &last, 0};
      if (last > 0) FT_Outline_Decompose(&one, &walk, &points);
    }
    // Scaled outlines are in 64ths of a pixel; unscaled ones are in font units already.
    if (!(flags & FT_LOAD_NO_SCALE)) {
      for (ps_point& p : points) p = {p.x / 64, p.y / 64};
    }
    return points;
  }
  // Loading without scaling leaves the advance in font units, whatever pixel size is set.
  double advance(int glyph) {
    outline(glyph, FT_LOAD_NO_SCALE);
    return double(face->glyph->advance.x);
  }
  std::string name(int glyph) {
    char text[128];
    FT_Get_Glyph_Name(face, static_cast<FT_UInt>(glyph), text, sizeof text);
    return text;
  }

  FT_Face face = nullptr;

 private:
  std::string file_;
  FT_Library library_ = nullptr;
};

// How far the point that is worst off lies from the nearest of the other outline.
double apart(const Points& ours, const Points& theirs) {
  // Both directions are needed: {0,0} against {0,0} and {10,3} gives 0 one way and 10 the other.
  // Distance is the larger of the x and y differences, and control points count like the rest. The
  // order of points plays no part. If just one outline is empty the result is 1e9; if both are, it
  // is 0.
  double worst = 0;
  for (auto [from, to] : {std::pair(&ours, &theirs), std::pair(&theirs, &ours)}) {
    for (ps_point p : *from) {
      double nearest = 1e9;
      for (ps_point q : *to) {
        nearest = std::min(nearest, std::max(std::fabs(p.x - q.x), std::fabs(p.y - q.y)));
      }
      worst = std::max(worst, nearest);
    }
  }
  return worst;
}

// Draws glyphs through the interpreter and holds them against a Judge of the same font. TrueType
// fonts are loaded as /T and addressed by code(), fonts with glyph names through set_named_font()
// and pick(). Both give PostScript text that leaves a string, which ours() and width() take.
class JudgedTest : public FontsTest {
 protected:
  // The font /T then takes glyph indexes.
  void load_truetype(const std::string& file) {
    // As a CIDFont under Identity-H, a two-byte code is the CID, which here is the glyph index:
    // glyph 65 is <0041>.
    ASSERT_EQ(convert(file, "<< /FontName /C /CIDFont true >> /DecodeTrueType"), "");
    ASSERT_EQ(outcome("/T /Identity-H [/C] composefont pop"), "");
  }
  static std::string code(int glyph) {
    char text[16];
    return snprintf(text, sizeof text, "<%04x>", glyph), text;
  }
  Points ours(const std::string& string) {
    EXPECT_EQ(outcome("newpath 0 0 moveto " + string + " false charpath"), "") << string;
    return path_points();
  }
  double width(const std::string& string) {
    return atof(outcome(string + " stringwidth pop").c_str());
  }

  // A copy of the font, at 1000 and with an encoding for `pick`.
  void set_named_font(const std::string& font) {
    // The font and /codes share one array, so pick() can change the glyph without defining the
    // font again. UniqueID goes because the copy is no longer the font which that number
    // identifies. At size 1000, a font of 1000 units to the em is measured in its own units.
    ASSERT_EQ(outcome("<< /HintedFonts false >> setsystemparams /codes 1 array def " + font +
                      " dup length dict copy dup /Encoding codes put dup /UniqueID undef "
                      "/Copy exch definefont 1000 scalefont setfont"),
              "");
  }
  // To be run as a whole: it first encodes the name at 0, then leaves the string that shows it.
  static std::string pick(const std::string& name) { return "codes 0 /" + name + " put <00>"; }
  void expect_same_glyphs(Judge& judge, double tolerance, int step = 1) {
    for (int glyph = 0; glyph < judge.face->num_glyphs; glyph += step) {
      std::string name = judge.name(glyph);
      ASSERT_LE(apart(ours(pick(name)), judge.outline(glyph, FT_LOAD_NO_SCALE)), tolerance) << name;
      ASSERT_NEAR(width(pick(name)), judge.advance(glyph), tolerance) << name;
    }
  }
};

TEST_F(JudgedTest, truetype_glyphs_at_a_thousand_pixels) {
  for (auto [path, step] : {std::pair(kDejaVu, 1), {kLiberation, 1}, {kJapanese, 11}}) {
    Judge judge(file_contents(path));
    load_truetype(file_contents(path));
    outcome("/T 1000 selectfont");
    FT_Set_Pixel_Sizes(judge.face, 0, 1000);
    for (int glyph = 0; glyph < judge.face->num_glyphs; glyph += step) {
      EXPECT_LE(apart(ours(code(glyph)), judge.outline(glyph, FT_LOAD_TARGET_MONO)), 2)
          << path << glyph;
      // The advance is in font units, so it is scaled here: 1024 of 2048 gives 500.
      ASSERT_NEAR(width(code(glyph)), judge.advance(glyph) * 1000 / judge.face->units_per_EM, 0.01);
    }
  }
}

// The few others: a move nearly at right angles to its measure keeps its sign here; a composite is
// measured in font units; a component keeps its own bearing; the font's box is a limit.
TEST_F(JudgedTest, truetype_glyphs_are_hinted_alike) {
  for (auto [path, step] :
       {std::pair(kDejaVu, 20), {kLiberation, 5}, {kSlanted, 5}, {kJapanese, 160}}) {
    Judge judge(file_contents(path));
    load_truetype(file_contents(path));
    int all = 0, alike = 0;
    for (int size = 9; size <= 48; ++size) {
      outcome("/T " + std::to_string(size) + " selectfont");
      FT_Set_Pixel_Sizes(judge.face, 0, static_cast<FT_UInt>(size));
      // The start moves with the size, so different sizes try different glyphs: with a step of 20,
      // size 9 takes 9, 29, 49 and size 10 takes 10, 30, 50.
      for (int glyph = size % step; glyph < judge.face->num_glyphs; glyph += step, ++all) {
        double d = apart(ours(code(glyph)), judge.outline(glyph, FT_LOAD_TARGET_MONO));
        // A glyph counts as alike when no point is more than an eighth of a pixel off.
        alike += d <= 0.125;
      }
    }
    EXPECT_GE(alike * 100.0 / all, 95) << path;
  }
}

TEST_F(JudgedTest, truetype_text_turned_slanted_stretched_and_huge) {
  Judge judge(file_contents(kLiberation));
  load_truetype(file_contents(kLiberation));
  const ps_matrix kShapes[] = {
      make_matrix(1000, 0, 0, -1000, 0, 0),   make_matrix(0, 1000, -1000, 0, 0, 0),
      make_matrix(707, 707, -707, 707, 0, 0), make_matrix(866, -500, 500, 866, 0, 0),
      make_matrix(1000, 0, 300, 1000, 0, 0),  make_matrix(400, 0, 0, 1000, 0, 0),
      make_matrix(90000, 0, 0, 90000, 0, 0)};
  for (const ps_matrix& m : kShapes) {
    std::string elements;
    for (double v : {m.a, m.b, m.c, m.d}) elements += std::to_string(v) + " ";
    outcome("/T [" + elements + "0 0] selectfont");
    for (int glyph = 3; glyph < 250; glyph += 3) {
      Points wanted = judge.outline(glyph, FT_LOAD_NO_SCALE);
      // The wanted outline is the unhinted one, brought from 2048 units to an em of 1 and then
      // through the matrix.
      for (ps_point& p : wanted) p = transform_vector({p.x / 2048, p.y / 2048}, m);
      // The limit is a hundredth of this: 10 for the usual shapes, 900 for the huge one. The floor
      // of 1000 serves matrices whose d is small or 0, such as the quarter turn.
      double size = std::max(std::fabs(m.d), 1000.0);
      ASSERT_LE(apart(ours(code(glyph)), wanted), size / 100) << elements << glyph;
    }
  }
}

TEST_F(JudgedTest, a_whole_truetype_file_has_its_glyphs_under_their_names) {
  // The other one has character maps beside those that are read.
  for (auto [path, font, family] :
       {std::tuple(kLiberation, "LiberationSans", "(Liberation Sans)"),
        {kFonts + "truetype/dejavu/DejaVuSans.ttf", "DejaVuSans", "(DejaVu Sans)"}}) {
    const std::string file = file_contents(path);
    Judge judge(file);
    ASSERT_EQ(convert(file, "/DecodeTrueType"), "");
    // The font dictionary stays open across the following calls until the `end` in the last one,
    // so names like CharStrings are looked up in it.
    outcome("/" + std::string(font) + " findfont begin");
    auto glyph_of = [&](FT_ULong code) {
      return std::to_string(FT_Get_Char_Index(judge.face, code));
    };
    // The Encoding gives the name for code 233 and CharStrings its glyph index, which must be the
    // one FreeType finds for that character.
    EXPECT_EQ(outcome("CharStrings Encoding 233 get get"), glyph_of(233));
    for (auto [name, code] : {std::pair("Euro", 0x20AC),
                              {"alpha", 0x3B1},
                              {"afii10017", 0x410},
                              {"Gcommaaccent", 0x122},
                              {"fi", 0xFB01}}) {
      EXPECT_EQ(outcome(std::string("CharStrings /") + name + " get"), glyph_of(FT_ULong(code)))
          << name;
    }
    EXPECT_EQ(outcome("FontType FontInfo /FamilyName get FontInfo /em get end"),
              "42 " + std::string(family) + " 2048");
  }
}

TEST_F(JudgedTest, cff_glyphs) {
  for (std::string name : {"NimbusRoman-Italic", "Z003-MediumItalic", "D050000L", "C059-Bold"}) {
    // Only the bare CFF table goes to both sides, so the tables around it cannot influence either.
    const std::string file =
        table_of(file_contents(kFonts + "opentype/urw-base35/" + name + ".otf"), "CFF ");
    Judge judge(file);
    ASSERT_EQ(convert(file, "/DecodeType1C"), "");
    set_named_font("/" + name + " findfont");
    expect_same_glyphs(judge, 1);
  }
}

TEST_F(JudgedTest, predefined_charsets_and_encodings_of_cff) {
  for (auto [number, glyphs] : {std::pair(0, 229u), {1, 166u}, {2, 87u}}) {
    // Operands this low name predefined charsets and encodings instead of offsets. The encoding is
    // 0 for the first charset and 1 for the other two.
    CffBuilder font = {.top = cff_entry({number}, 15) + cff_entry({number > 0}, 16)};
    // A number before endchar sets the width, so glyph 7 advances by 7. The outlines are empty,
    // and a glyph under a wrong name shows by its width.
    for (size_t i = 1; i < glyphs; ++i)
      font.glyphs.push_back(type2_program(std::to_string(i) + " endchar"));
    Judge judge(font.file());
    ASSERT_EQ(convert(font.file(), "/DecodeType1C"), "");
    if (number == 1) {
      FT_Select_Charmap(judge.face, FT_ENCODING_ADOBE_EXPERT);
      for (FT_ULong code = 0; code < 256; ++code) {
        if (code == 175) continue;  // the judge has Dotaccentsmall there too, for Macronsmall
        EXPECT_EQ(outcome("/F findfont /Encoding get " + std::to_string(code) + " get"),
                  "/" + judge.name(int(FT_Get_Char_Index(judge.face, code))));
      }
    }
    set_named_font("/F findfont");
    expect_same_glyphs(judge, 0.01);
  }
}

TEST_F(JudgedTest, the_usual_fonts_written_out_load_again) {
  for (const auto& entry : std::filesystem::directory_iterator(folder_ / "fonts")) {
    const std::string name = entry.path().filename();
    SCOPED_TRACE(name);
    ASSERT_TRUE(run_text("save /" + name + " findfont (written) (w) file"));
    std::vector<int64_t> ends;
    // The callback notes the byte count each time it is called; `true` lets the writer go on.
    ASSERT_TRUE(write_type1_font(operand(1), operand(0).file, [&](int64_t bytes) {
      return ends.push_back(bytes), true;
    })) << last_error_name();
    // The font has to leave the stack before restore, as it may be newer than the save.
    ASSERT_TRUE(run_text("closefile pop restore"));
    const std::string written = folder_.read("written");
    ASSERT_EQ(ends.size(), 3u);
    // The first count ends the clear text, right behind the newline after eexec, where the
    // encrypted part begins.
    EXPECT_TRUE(written.substr(0, size_t(ends[0])).ends_with("currentfile eexec\n"));
    EXPECT_EQ(ends[2] - ends[1], 532);
    EXPECT_EQ(ends[2], size_of(written));

    Judge original(file_contents(entry.path())), again(written);
    ASSERT_EQ(again.face->num_glyphs, original.face->num_glyphs);
    for (int glyph = 0; glyph < original.face->num_glyphs; glyph += 5) {
      // Glyphs may stand in another order in the written file, so they are matched by name. The
      // outlines have to agree exactly.
      auto there = int(FT_Get_Name_Index(again.face, original.name(glyph).c_str()));
      ASSERT_EQ(
          apart(original.outline(glyph, FT_LOAD_NO_SCALE), again.outline(there, FT_LOAD_NO_SCALE)),
          0);
    }
    // The save is kept under a name, so that the restore at the end of the round removes this font
    // before the next is loaded.
    ASSERT_EQ(outcome("save /before exch def (written) run"), "");
    set_named_font("FontDirectory /" + name + " get");
    expect_same_glyphs(original, 1, 23);
    outcome("before restore");
  }
}

}  // namespace
}  // namespace rip
