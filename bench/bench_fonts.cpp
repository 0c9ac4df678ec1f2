// Fonts beyond Type 1: cached characters through CMaps, outlines beside FreeType's, conversion.
// links: Freetype::Freetype
#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_DRIVER_H
#include FT_MODULE_H

#include <cstdlib>

#include "bench/bench.h"
#include "core/fonts/cff/type2_charstring.h"
#include "core/fonts/truetype/truetype.h"
#include "core/fonts/type1/glyph_hints.h"
#include "tests/fonts/text_interpreter.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

// Times font work in a bare interpreter: converting a TrueType and a CFF font with filters,
// showing cached characters through two CMaps, and building hinted outlines, with FreeType loading
// glyphs of the same files for comparison. The interpreter carries the state from step to step:
// main converts the fonts first, and the later programs find them by name, as they do `line`,
// `page`, `text` and `T`. The order of the calls in main therefore matters. A failure anywhere
// ends the run through `must`.
const std::string kFolder = "/usr/share/fonts/";
constexpr char kTrueType[] = "truetype/liberation/LiberationSerif-Regular.ttf";
constexpr char kOpenType[] = "opentype/urw-base35/NimbusRoman-Regular.otf";
constexpr int kFirstGlyph = 3, kGlyphs = 200, kPixels = 24;

void must(bool done) {
  if (done) return;
  fprintf(stderr, "bench_fonts: %s\n", std::string(last_error_name()).c_str());
  exit(1);
}

void bench_program(const char* name, size_t count, const std::string& program) {
  // One run before the clock starts, so that characters which this run puts into the cache are
  // found there by the timed ones.
  must(run_text(program));
  bench(name, count, [&] { must(run_text(program)); });
}

void bench_freetype(const char* name, const std::string& file) {
  FT_Library library;
  FT_Face face;
  // Version 35 applies the instructions in both directions, while the later interpreters of
  // FreeType largely ignore the horizontal ones.
  FT_UInt version = TT_INTERPRETER_VERSION_35;
  // FreeType returns 0 for success, hence the negations. Each step needs the one before, and the
  // glyph loaded at the end keeps the work of a first load out of the time.
  must(!FT_Init_FreeType(&library) &&
       !FT_Property_Set(library, "truetype", "interpreter-version", &version) &&
       !FT_New_Face(library, (kFolder + file).c_str(), 0, &face) &&
       !FT_Set_Pixel_Sizes(face, 0, kPixels) && !FT_Load_Glyph(face, 0, FT_LOAD_TARGET_MONO));
  bench(name, kGlyphs, [&] {
    for (FT_UInt i = 0; i < kGlyphs; ++i) FT_Load_Glyph(face, kFirstGlyph + i, FT_LOAD_TARGET_MONO);
  });
  FT_Done_FreeType(library);
}

// With the identity matrix a unit is a pixel, so the scale is the size in pixels, as FreeType gets
// it. The result refers into the current graphics state and must be used before that changes.
const gstate_text& font_in_pixels(const std::string& font) {
  must(
      run_text("matrix setmatrix " + font + " " + std::to_string(kPixels) + " scalefont setfont") &&
      font_setup());
  return current_gstate->text;
}

void bench_truetype_outlines() {
  const gstate_text& text = font_in_pixels("/C /CIDFont findresource");
  auto outlines = [&] {
    for (int glyph = kFirstGlyph; glyph < kFirstGlyph + kGlyphs; ++glyph) {
      GlyphOutline outline;
      truetype_metrics metrics;
      double unit;
      must(truetype_glyph_metrics(text, glyph, metrics) &&
           truetype_glyph_outline(text, glyph, outline, unit));
    }
  };
  outlines();
  bench("a hinted TrueType outline", kGlyphs, outlines);
  bench_freetype("... in FreeType", kTrueType);
}

void bench_type2_outlines() {
  const gstate_text& text = font_in_pixels("/NimbusRoman-Regular findfont");
  // Collected beforehand, so that walking the dictionary is not timed; the spans point at the
  // interpreter's strings.
  std::vector<ByteSpan> programs;
  dict_each(text.char_strings, [&](const ps_object&, ps_object& program) {
    return programs.emplace_back(program.string, program.length), true;
  });
  bench("a hinted Type 2 outline", programs.size(), [&] {
    for (ByteSpan program : programs) {
      GlyphOutline outline;
      GlyphHints hints(text);
      must(type2_charstring_run(program, text, &hints, outline));
    }
  });
  bench_freetype("... in FreeType", kOpenType);
}

}  // namespace
}  // namespace rip

int main() {
  using namespace rip;
  must(start_bare_interpreter() && start_text(in_build("dv")));
  must(run_text("(%fonts%) devmount pop (%fonts%) << /DeviceType 0 /Enable true /Prefix (" +
                kFolder + ") >> setdevparams"));
  const std::string truetype = std::string("(%fonts%") + kTrueType + ") (r) file ";
  const std::string otf = file_contents(kFolder + kOpenType);
  // An entry in an OpenType table directory is a tag, a checksum, an offset and a length of four
  // bytes each, so the offset is 8 bytes in. The filter has to start reading there.
  ByteReader entry(bytes_of(otf), table_entry(otf, "CFF ") + 8);
  const std::string offset = std::to_string(entry.u32());
  const std::string cff =
      std::string("(%fonts%") + kOpenType + ") (r) file dup " + offset + " setfileposition ";
  bench_program("DecodeTrueType, a byte of the file", file_contents(kFolder + kTrueType).size(),
                truetype + "/DecodeTrueType filter flushfile");
  bench_program("DecodeType1C, a byte of the file", otf.size(),
                cff + "/DecodeType1C filter flushfile");
  must(run_text(truetype + "<< /FontName /C /CIDFont true >> /DecodeTrueType filter cvx exec " +
                cff + "/DecodeType1C filter cvx exec"));

  // 40 characters to a line: for Identity-H Latin glyphs, for the other kana and kanji.
  must(
      run_text("/line { /code exch def 80 string 0 2 78 { 2 copy code 256 idiv put "
               "1 index exch 1 add code 255 and put /code code 1 add def } for } def "
               "/page { 100 { 40 400 moveto text show } repeat erasepage } def"));
  // 40 codes of two bytes, high byte first, from 36 to 75; `page` shows them 100 times, which
  // makes the 4,000 characters.
  must(run_text("/text 36 line def /T /Identity-H [/C] composefont 10 scalefont setfont"));
  bench_program("a cached character through Identity-H", 4000, "page");
  bench_program("... shown one by one", 4000, "0 0 moveto 4000 { <0024> show } repeat erasepage");
  // J is a copy of C that spreads 30,000 CIDs over 90 glyphs: CID 1234 gets 1234 mod 90 + 4 = 68.
  // The second half of the kana string is then overwritten, which leaves 20 kana and 20 kanji.
  must(
      run_text("/C /CIDFont findresource dup length dict copy dup /CIDCount 30000 put "
               "dup /CIDMap << 0 1 29999 { dup 90 mod 4 add } for >> put /J exch /CIDFont "
               "defineresource pop "
               "/text 16#3041 line def text 40 16#4e00 line 0 40 getinterval putinterval "
               "/T /UniJIS-UTF16-H [/J] composefont 10 scalefont setfont"));
  bench_program("a cached character through UniJIS-UTF16-H", 4000, "page");
  bench_truetype_outlines();
  bench_type2_outlines();
}
