// What the keys of a page setup do to a job.
#include <gtest/gtest.h>

#include <fstream>
#include <iterator>

#include "framework/format.h"
#include "tests/plugins/tiff_reader.h"
#include "tests/server/server.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

// The page's size, and the box of its dark pixels.
std::string shape_of(const TiffFile& tiff) {
  const std::vector<uint8_t> data = tiff.data();
  const int width = int(tiff.value(256)), height = int(tiff.value(257));
  // The box starts inside out, so the first dark pixel sets all four sides. A page without any
  // keeps its width and height as left and top, and -1 as right and bottom.
  int left = width, top = height, right = -1, bottom = -1;
  for (int i = 0; i < std::ssize(data); ++i) {
    // Tag 262 tells which end of the scale is white. At 0 white is zero, and values above 127
    // count as dark; otherwise those up to 127 do. The data is taken as one byte per pixel, row
    // after row, hence the remainder and quotient by the width.
    if ((data[size_t(i)] > 127) != (tiff.value(262) == 0)) continue;
    left = std::min(left, i % width), right = std::max(right, i % width);
    top = std::min(top, i / width), bottom = std::max(bottom, i / width);
  }
  char text[80];
  std::snprintf(text, sizeof text, "%d by %d: %d %d %d %d", width, height, left, top, right,
                bottom);
  return text;
}

// The lines of a program that the manual shows behind these words.
std::string shown_behind(const std::string& page, const std::string& words) {
  std::ifstream stream(in_project("docs/" + page));
  std::string line, program;
  // This loop stops after the line with the words, so the program begins on the next one. If the
  // words are not in the page, the stream is at its end and the result is empty.
  while (std::getline(stream, line) && line.find(words) == line.npos) {
  }
  // Blank lines and lines indented by four spaces belong to the program, and the first line of
  // ordinary text ends it. The indent is kept, which PostScript does not mind.
  while (std::getline(stream, line) && (line.empty() || line.starts_with("    "))) {
    program += line + "\n";
  }
  return program;
}

TEST(PageSetup, PutsThePageInItsPlace) {
  // Boxes are in pixels from the top left, last pixel included. At 72 dots per inch, margins of
  // 0.5, 0.25, 1 and 0 inches make 72 by 144 into 36 + 72 + 72 = 180 by 18 + 144 = 162, and move
  // the mark from 0, 124 to 36, 142. Film saving turns the page only where its length of 144 fits
  // across the media: 3 inches are 216 dots, but 1.5 are just 108.
  const struct {
    const char *keys, *shape, *job = "";
  } kCases[] = {
      {"", "72 by 144: 0 124 9 143"},
      {"/HWResolution [144 72]", "144 by 144: 1 124 19 143",
       "<< /HWResolution [300 300] >> setpagedevice"},
      {"/OverrideResolution false", "36 by 72: 0 62 4 71",
       "<< /HWResolution [36 36] >> setpagedevice"},
      {"/Scaling [2 0.5]", "144 by 72: 1 62 19 71"},
      {"/ExtraOrientation 1", "144 by 72: 124 62 143 71"},
      {"/ExtraOrientation 2", "72 by 144: 62 0 71 19"},
      {"/ExtraOrientation 3", "144 by 72: 0 0 19 9"},
      {"/MirrorPrint true", "72 by 144: 62 124 71 143"},
      {"/NegativePrint true", "72 by 144: 0 0 71 143"},
      {"/Margins [0.5 0.25 1 0]", "180 by 162: 36 142 45 161"},
      {"/MediaWidth 3 /MediaLength 3 /MediaCenterPageWidth true /MediaCenterPageLength true",
       "216 by 216: 72 160 81 179"},
      {"/FilmSaving true /MediaWidth 3", "144 by 72: 124 62 143 71"},
      {"/FilmSaving true /MediaWidth 1.5", "72 by 144: 0 124 9 143"},
      {"/TimeSaving true", "144 by 72: 124 62 143 71"},
      {"/TiffAntiAlias (4x4)", "72 by 144: 1 124 9 143", "<< /PageSize [72 144] >> setpagedevice"},
      {"/TiffAntiAlias (8x8)", "50000 by 20: 1 0 9 19", "<< /PageSize [50000 20] >> setpagedevice"},
  };
  for (const auto& one : kCases) {
    Server server;
    server.set(Server::kProof, std::string("/CSSID 2 ") + one.keys);
    // The rectangle goes from 0.6 to 9.8 across and from 0.3 to 19.7 up, off the pixel grid on
    // purpose. On 144 rows it touches columns 0 to 9 and rows 124 to 143. When smoothed, column 0
    // is covered by only 0.4 and falls below the threshold of shape_of, so those boxes begin at 1.
    server.drop("job", std::string(one.job) + " 0.6 0.3 9.2 19.4 rectfill");
    const std::string said = server.run();
    EXPECT_EQ(shape_of(TiffFile(server.dv / "Output/Proof/1. job00.TIF")), one.shape)
        << one.keys << lines_after(said, "%%");
  }
}

// A new one begins with what the device had last.
TEST(PageSetup, PassesOverWhatSuitsOnlyPagesOfTheOtherKind) {
  // Each pair joins a style with a key that does not suit its kind of page. The key must be passed
  // over and the page must still come out. The job has no showpage, so it also relies on the page
  // being shown at its end.
  for (const char* keys :
       {"/CSSID 1 /TiffAntiAlias (4x4)", "/CSSID 3 /TiffCompress (CCITT Group 4)"}) {
    Server server;
    server.set(Server::kProof, keys);
    server.drop("job", "0 0 9 9 rectfill");
    const std::string said = server.run();
    EXPECT_TRUE(fs::exists(server.dv / "Output/Proof/1. job00.TIF")) << keys << said;
  }
}

TEST(PageSetup, GivesPlotsTheirSheetsByTheFeatureInTheManual) {
  Server server;
  fs::create_directory(server.dv / "Page Features");
  // The feature is read out of the manual, so the example printed there is what runs here. If its
  // introducing words change, shown_behind finds nothing and the size below no longer fits.
  server.dv.write("Page Features/plots",
                  shown_behind("printer-languages.md", "each plot comes on its own sheet"));
  server.set(Server::kProof, "/CSSID 2 /Feature true /FeatureFile (plots)");
  // A plotter unit is 1/1016 inch. The sheet of 1524 by 3048 units is 1.5 by 3 inches and comes
  // out lengthwise as 216 by 108 dots. The line runs one inch each way from the lower left corner,
  // so its box ends at column 72 and begins at row 107 - 72 = 35.
  server.drop("plot", "IN;PS1524,3048;SP1;PW.35;PU0,0;PD1016,1016;PG;");
  const std::string said = server.run();
  EXPECT_EQ(shape_of(TiffFile(server.dv / "Output/Proof/1. plot00.TIF")), "216 by 108: 0 35 72 107")
      << said;
}

TEST(PageSetup, NoLineVanishesOnASmoothedPage) {
  const struct {
    const char *smoothing, *width;
    // The sum of the ink, in fully dark dots. Both lines are some 50 dots long, so without
    // smoothing they give about 51 dots each. One that vanished would take away half of the 102,
    // far more than the 7 that the comparison allows.
    double ink;
  } kCases[] = {{"None", "0", 102}, {"4x4", "0", 57}, {"8x8", "0", 57}, {"4x4", ".001", 57}};
  for (const auto& [smoothing, width, wanted] : kCases) {
    Server server;
    server.set(Server::kProof, "/TiffAntiAlias (" + std::string(smoothing) + ")");
    // A profile whose heights are enlarged, as surveyors draw it.
    server.drop(
        "plan",
        width + std::string(" setlinewidth 10 10 moveto 60 10 lineto 10 20.3 moveto 60 60 lineto "
                            "100 .01 scale stroke"));
    const std::string said = server.run();
    const TiffFile page(server.dv / "Output/Proof/1. plan00.TIF");
    // The sum below takes high values for dark ones, which holds only where zero is white.
    ASSERT_EQ(page.value(262), 0u);
    double ink = 0;
    for (uint8_t dots : page.data()) ink += dots / 255.0;
    EXPECT_NEAR(ink, wanted, 7) << smoothing << said;
  }
}

// But office programs tell the box of what they paint, too, and place that on a page of their own.
TEST(PageSetup, GivesDrawingsTheirSizeByTheFeatureInTheManual) {
  // The plain box is the exact one rounded outwards. From the exact one the drawing is 72 by 36,
  // and the mark at 10, 20 starts 0.1 and 0.3 inside its corner. It reaches up to 4.3, which gives
  // columns 0 to 9 and rows 31 to 35.
  const std::string box = "%!PS-Adobe-3.0\n%%BoundingBox: 9 19 82 56\n",
                    exact = "%%HiResBoundingBox: 9.9 19.7 81.9 55.7\n", end = "%%EndComments\n",
                    mark = "10 20 9 4 rectfill ";
  const auto with_plates = [&](const std::string& header, const std::string& shown) {
    const std::string plate = box + exact + end + mark;
    const auto line = [&](size_t place) {
      // The position is padded to eight digits, so a line has the same length whatever number it
      // holds. That lets the offsets be worked out from line(0) before they are known.
      return FwFormat(FormatMode::plain, "%%%%PlateFile: (Black) EPS #%08d %d\n", int32_t(place),
                      int32_t(plate.size()));
    };
    // The first plate lies behind the header, its two lines and the part for the screen, and the
    // second directly behind the first. Positions count from the start of the file, so anything
    // put in between has to be added here.
    const size_t first = header.size() + 2 * line(0).size() + shown.size();
    return header + line(first) + line(first + plate.size()) + shown + plate + plate;
  };
  const struct {
    const char *keys, *drawing, *page;
  } kCases[] = {
      {"", "72 by 36: 0 31 9 35", "72 by 144: 10 120 19 124"},
      {"/Scaling [2 0.5]", "144 by 18: 0 15 18 17", "144 by 72: 20 60 38 62"},
      {"/ExtraOrientation 1", "36 by 72: 31 62 35 71", "144 by 72: 120 53 124 62"},
      {"/MirrorPrint true", "72 by 36: 62 31 71 35", "72 by 144: 53 120 62 124"},
      {"/MediaWidth 3 /MediaLength 3 /MediaCenterPageWidth true /MediaCenterPageLength true",
       "216 by 216: 72 121 81 125", "216 by 216: 82 156 91 160"},
  };
  for (const auto& one : kCases) {
    Server server;
    fs::create_directory(server.dv / "Page Features");
    server.dv.write("Page Features/drawings",
                    shown_behind("separations.md", "a page as large as its drawing"));
    server.set(Server::kProof,
               std::string("/CSSID 2 /Feature true /FeatureFile (drawings) ") + one.keys);
    // The second drawing is set inside the first, with showpage disabled, as when one program
    // places the file of another. Its comments must not change the size of the page that is
    // already under way.
    server.drop("eps", box + exact + end + mark + "save /showpage { } def " + box + exact + end +
                           "restore showpage");
    // Here only the inner drawing has an exact box. The result is not checked by itself, but
    // serves as the measure for the plates below whose header lacks one too.
    server.drop("bare", box + end + mark + "save /showpage { } def " + box + exact + end +
                            "restore showpage");
    // This job tells a box but sets a page size of its own, and the page size must win. The
    // expected shape is therefore that of a whole page of 72 by 144.
    server.drop("office",
                box + end + "<< /PageSize [72 144] >> setpagedevice " + mark + "showpage");
    server.drop("plates", with_plates(box + exact, "clear\n"));  // whose comments have no end
    server.drop("bare plates", with_plates(box, end));
    const std::string said = server.run();
    const auto shape = [&](const std::string& file) {
      return shape_of(TiffFile(server.dv / ("Output/Proof/" + file + "00.TIF")));
    };
    EXPECT_EQ(shape("1. eps"), one.drawing) << one.keys << lines_after(said, "%%");
    // One file each from eps, bare and office, and two from each of the jobs with plates.
    EXPECT_EQ(server.files("Output").size(), 7u) << one.keys;
    EXPECT_EQ(shape("1. office"), one.page) << one.keys;
    for (const char* plate : {"1. plates", "2. plates"})
      EXPECT_EQ(shape(plate), one.drawing) << one.keys;
    for (const char* plate : {"1. bare plates", "2. bare plates"})
      EXPECT_EQ(shape(plate), shape("1. bare")) << one.keys;
  }
}

// They watch the cells of patterns, too, where there is no page and perhaps no colour.
TEST(PageSetup, PrintsPatternsWithTheHooksInTheManual) {
  Server server;
  int features = 0;
  for (const fs::directory_entry& page : fs::directory_iterator(in_project("docs"))) {
    if (page.path().extension() != ".md") continue;
    std::ifstream stream(page.path());
    std::string line, feature;
    while (std::getline(stream, line)) {
      // A program begins at an indented "%!PS" and goes on through blank and indented lines. The
      // first line of other text ends it, and the program is then tested or dropped.
      if (line == "    %!PS" || (!feature.empty() && (line.empty() || line.starts_with("    ")))) {
        feature += line + "\n";
        continue;
      }
      // Only programs that set display list hooks matter here. The running number keeps job names
      // apart where one page of the manual shows several.
      if (feature.find("setdlhooks") != feature.npos) {
        // The page that is added paints with a pattern that brings its colour and with one that
        // gets it from outside, at paint types 1 and 2. Each cell holds a fill, a stroke and a
        // letter, so hooks for all three are called. There is a single showpage, which makes one
        // file per program.
        server.drop(page.path().stem().string() + std::to_string(++features), feature + R"(
          /cell { pop 0 0 9 9 rectfill 1 1 moveto 8 8 lineto stroke
                  /Courier 9 selectfont 1 1 moveto (A) show } bind def
          /pattern { 7 dict begin /PaintType exch def /PaintProc exch def /PatternType 1 def
                     /TilingType 1 def /BBox [ 0 0 9 9 ] def /XStep 9 def /YStep 9 def
                     currentdict end matrix makepattern } def
          { 1 setgray cell } 1 pattern setpattern 0 0 40 40 rectfill
          [ /Pattern /DeviceRGB ] setcolorspace .2 .2 .2 /cell load 2 pattern setcolor
          0 50 40 40 rectfill showpage)");
      }
      feature.clear();
    }
  }
  const std::string said = server.run();
  // Without this, a manual in which no program is found would pass with zero jobs and zero files.
  EXPECT_GT(features, 5);
  EXPECT_EQ(server.files("Output").size(), size_t(features)) << lines_after(said, "%%");
}

TEST(PageSetup, GivesAPlateForEachInk) {
  const std::string kPlate = "\n0 0 9 9 rectfill showpage\n";
  // A list in which all four process inks are printed. The cases that set it show that recombining
  // gives four plates without PreserveMono, but that a job with black alone otherwise stays one.
  std::string yes = "/ColorantList [ ";
  for (const char* ink : {"Cyan", "Magenta", "Yellow", "Black"}) {
    yes += Server::ink_row(ink, 1, "45.0");
  }
  yes += "] ";
  const struct {
    std::string keys, job;
    // Parts of file names, each of which must occur in exactly one place. The first case leaves
    // out the opening bracket of Gold, because the ink's name has "../" in front and the test does
    // not fix what becomes of that.
    std::vector<std::string> plates;
    std::string style = "";
  } kCases[] = {
      {"",
       "0 0 1 0 (../Gold) findcmykcustomcolor 1 setcustomcolor 0 0 9 9 rectfill "
       "1 0 0 0 setcmykcolor 9 9 9 9 rectfill showpage",
       {"(C)", "Gold)"}},
      {"",
       "9 9 scale 2 1 8 [2 0 0 1 0 0] { (\\000\\200) } 0 0 1 0 (Gold) findcmykcustomcolor "
       "customcolorimage showpage",
       {"(Gold)"}},
      {"",
       "[/Separation /Gray /DeviceGray { 1 exch sub }] setcolorspace 1 setcolor 0 0 9 9 rectfill "
       "1 0 0 0 setcmykcolor 9 9 9 9 rectfill showpage",
       {"(C)", "(Gray)"}},
      {"/PreserveMono false", "%%PlateColor: Cyan" + kPlate, {"(K)"}},
      {"", "%%PlateColor: Cyan" + kPlate, {"1. job (C)"}},
      {"", "%%PlateColor: (Process Cyan)" + kPlate, {"1. job (C)"}},
      {"", "%%PlateColor: CYAN" + kPlate, {"1. job (C)"}},
      {"", "%%PlateColor: Gray" + kPlate, {"1. job (Gray)"}},
      {"",
       "%%PlateColor: Cyan" + kPlate + "%%PlateColor: Yellow" + kPlate,
       {"1. job (C)", "1. job (Y)"},
       "/RecombineSeparations true"},
      {"",
       "%%PlateColor: Brown" + kPlate + "%%PlateColor: Gray" + kPlate + "%%PlateColor: Black" +
           kPlate,
       {"1. job (Brown)", "1. job (Gray)", "1. job (K)"},
       "/RecombineSeparations true"},
      {"", "%%PlateColor: Black" + kPlate, {"(K)"}, yes + "/RecombineSeparations true"},
      {"/PreserveMono false",
       "%%PlateColor: Black" + kPlate,
       {"(C)", "(M)", "(Y)", "(K)"},
       yes + "/RecombineSeparations true"},
      {"/PreserveMono false",
       kPlate,
       {"(C)", "(M)", "(Y)", "(K)"},
       yes + "/RecombineSeparations true"},
      {"", "%%PlateColor: Cyan" + kPlate, {}, "/RejectPreseparatedJobs true"},
  };
  for (const auto& one : kCases) {
    Server server;
    server.set("Page Setups/Plates", "/HWResolution [72 72] " + one.keys);
    server.set("Devices/DevCSS/TIFF", one.style);
    server.drop("job", "%!\n" + one.job, "Plates");
    const std::string said = server.run();
    std::string files;
    for (const std::string& file : server.files("Output")) files += file + "\n";
    // The names are joined with a line break after each, so the breaks count the files. Together
    // with the check of the single parts this also rules out plates that nobody asked for.
    EXPECT_EQ(count_of(files, "\n"), std::ssize(one.plates)) << files << said;
    for (const std::string& plate : one.plates) EXPECT_EQ(count_of(files, plate), 1) << files;
  }
}

// A header that is sent first asks whether there are spot colours, or has stand-ins of its own.
TEST(PageSetup, SpotColoursOfAHeaderThatLastsPrint) {
  // It takes an ink as an array of four values and a name, and then the tint. The name is dropped,
  // each value is multiplied by the tint and moved below the others, and the tint goes last. At
  // tint 1, yellow stays 0 0 1 0.
  const std::string stand_in =
      " { exch aload pop pop 4 { 4 index mul 4 1 roll } repeat 5 -1 roll pop setcmykcolor } def ";
  const struct {
    std::string header, setup, file;
  } kCases[] = {
      {"/own /setcustomcolor where { pop /setcustomcolor load } " +
           stand_in.substr(0, stand_in.size() - 4) + "ifelse def ",
       "/CSSID 5", "Gold"},
      {"/own { setcustomcolor } def ", "/CSSID 4", "job"},
      {"/findcmykcustomcolor { 5 array astore } def /setcustomcolor" + stand_in +
           "/own { setcustomcolor } def ",
       "/CSSID 4", "job"},
  };
  for (const auto& one : kCases) {
    Server server;
    server.set(Server::kProof, one.setup);
    // The job leaves the server loop, which makes its definitions outlast it. They are still there
    // when the second job calls own.
    server.drop("header", "serverdict begin 0 exitserver " + one.header);
    server.drop("job", "0 0 1 0 (Gold) findcmykcustomcolor 1 own 0 0 9 9 rectfill showpage");
    const std::string said = server.run();
    ASSERT_EQ(server.files("Output").size(), 1u) << said;
    // With style 5 the spot colour has to come on a plate of its own name, and with style 4 in the
    // one file of the job.
    EXPECT_EQ(count_of(server.files("Output")[0], one.file), 1) << said;
  }
}

TEST(PageSetup, GivesTheJobItsOptions) {
  const std::string kCmyk = "/CSSID 4 /RequiresUCRTrap true ";
  // It sets a colour from three RGB values, reads it back as CMYK and rounds to whole percents, so
  // the conversion can be compared as text without regard to small errors.
  const char* kInks = "setrgbcolor [ currentcmykcolor ] [ exch { 100 mul round cvi } forall ]";
  const struct {
    std::string keys, job, told;
    // The number of files expected, none unless the case says so. Some jobs leave a plain 1 on the
    // stack just so that the == at the end of each has something to print.
    size_t pages = 0;
  } kCases[] = {
      {"/Feature true /FeatureFile (a b) /JobPrepFlag true /JobPrepFile (prep)", "order",
       "(feature, prep)"},
      {"/LanguageLevel 1", "/setpagedevice where", "false"},
      {"/LanguageLevel 2", "languagelevel showpage", "2", 1},
      {"/LanguageLevel 1 /ColorExtension false", "showpage /setcmykcolor where", "false", 1},
      {"/EnableNumCopies true /NumCopies 3", "showpage 1", "1", 3},
      {"/AutoShowpage false", "0 0 9 9 rectfill 1", "1"},
      {"/MissingFonts true", "{ /Nobody findfont } stopped", "true"},
      {"/MissingFonts true",
       "/Courier findfont dup length dict copy dup /Encoding [ 256 { /nobody } repeat ] put "
       "/Odd exch definefont 9 scalefont setfont 9 9 moveto { (a) show } stopped",
       "true"},
      {"/MissingFonts true",
       "/Courier findfont dup length dict copy dup /Encoding [ 256 { /uni202F } repeat ] put "
       "/Odd exch definefont 9 scalefont setfont 9 9 moveto { (a) show } stopped",
       "false"},
      {"/MissingFonts false", "{ /Nobody findfont } stopped", "false"},
      {"/PoorPattern true /ImagemaskBug true /VignetteReplacement true",
       "[ /PoorPattern currentsystemparam /ImagemaskBug currentsystemparam currentuserparams "
       "/VignetteReplacement get ]",
       "[true true true]"},
      {kCmyk + "/OverprintBlack true", "currentuserparams /OverprintBlack get", "true"},
      {kCmyk + "/BlackGenType (None)", std::string("0 0 0 ") + kInks, "[0 0 0 100]"},
      {kCmyk + "/ConvertRGBBlack true", std::string("0 0 0 ") + kInks, "[0 0 0 100]"},
      {kCmyk + "/BlackGenType (Light) /MaxInk 0.8", std::string("0.3 0.3 0.3 ") + kInks,
       "[10 10 10 50]"},
      {kCmyk + "/BlackGenType (Medium) /MaxInk 2.4",
       std::string("serverdict begin 0 exitserver 0 0 9 9 rectfill showpage 0.3 0.3 0.3 ") + kInks,
       "[7 7 7 63]", 1},
      {kCmyk + "/BlackGenType (Medium) /MaxBlack 0.8 /IgnoreSetBlackGeneration true",
       std::string("{ pop 0 } setblackgeneration 0.4 0.4 0.4 ") + kInks, "[20 20 20 40]"},
  };
  for (const auto& one : kCases) {
    Server server;
    fs::create_directory(server.dv / "Page Features");
    fs::create_directory(server.dv / "PrepFiles");
    // The string has 13 characters, and the prep file writes its four from position 9 on, which
    // gives "feature, prep". It can do so only if the feature ran before it and its definitions
    // last. The numbers left behind and the clear show that neither has to keep the stack tidy.
    server.dv.write("Page Features/a b", "/order (feature,     ) def 1 2 3");
    server.dv.write("PrepFiles/prep", "clear order 9 (prep) putinterval");
    server.set(Server::kProof, one.keys);
    server.drop("job", one.job + " (told ) print ==");
    const std::string said = server.run();
    EXPECT_EQ(lines_after(said, "told "), one.told) << one.keys << lines_after(said, "%%");
    EXPECT_EQ(server.files("Output").size(), one.pages) << one.keys;
  }
}

// Or black text from a PDF file with a press's profile would come as a tint, and a gray photograph
// with that of a press as a paler one.
TEST(PageSetup, LeavesInksThatHaveAProfile) {
  // 24 hex digits are 12 bytes, which is three values for each of the 2 by 2 entries that one
  // string of the table holds.
  const std::string table = "<" + std::string(24, '8') + ">";
  // The wanted bytes are the job's own values times 255: 0.2 gives 51 and 0.4 gives 102. The gray
  // of 0.4 turns into black alone, at 0.6 or 153. A trip through the profile would spread it over
  // other inks or change the amount.
  const std::pair<std::string, std::vector<uint8_t>> kCases[] = {
      {"/CIEBasedDEFG << /Table [ 2 2 2 2 [ [ " + table + table +
           " ] dup ] ] /WhitePoint white >> ] setcolorspace 0.2 0.4 0 1 setcolor",
       {51, 102, 0, 255}},
      {"/CIEBasedA << /DecodeA { 1.7 exp } /MatrixA white /WhitePoint white >> ] setcolorspace "
       "0.4 setcolor",
       {0, 0, 0, 153}}};
  for (const auto& [color, wanted] : kCases) {
    Server server;
    server.set(Server::kProof, "/CSSID 4 /RequiresUCRTrap true /PreserveMono false");
    server.drop("job", "/white [ .9505 1 1.089 ] def [ " + color + " clippath fill showpage");
    server.run();
    ASSERT_EQ(server.files("Output").size(), 1u) << server.said();
    const TiffFile page(server.dv / "Output/Proof/1. job00.TIF");
    std::vector<uint8_t> pixel = page.data();
    // The fill covers the whole page, so the first pixel, one byte for each of four inks, stands
    // for all.
    pixel.resize(4);
    EXPECT_EQ(pixel, wanted) << color;
  }
}

TEST(PageSetup, NamesTheFilesThatItDoesNotFind) {
  const struct {
    const char *keys, *file;
  } kCases[] = {{"/JobPrepFlag true /JobPrepFile (gone)", "PrepFiles/gone"},
                {"/Feature true /FeatureFile (gone)", "%fs%PageFeature/gone"},
                {"/PageBufferType (Preview)", "%fs%Setup"}};  // the TIFF device has that one
  for (const auto& one : kCases) {
    Server server;
    const std::string setup = server.dv.read("Config/Factory Settings/Page Setups/Proof");
    fs::create_directories(server.dv / "Config/Page Setups");
    server.dv.write("Config/Page Setups/Proof", Server::changed(setup, one.keys));
    server.drop("job", "showpage");
    // The whole rest of the message is compared, so the name has to appear as the setup looks it
    // up, with its %fs% prefix where it has one.
    EXPECT_EQ(lines_after(server.run(), "%%[ Error: The page setup needs "),
              "\"" + std::string(one.file) + "\", which is missing ]%%");
  }
}

// Its plates would have no traps, or other inks.
TEST(PageSetup, DoesNotPrintWithAChoiceThatIsMisspelt) {
  for (const char* keys : {"/TrapType (seamfold) /TrapSet (Coated)",
                           "/CSSID 4 /RequiresUCRTrap true /BlackGenType (maximum)"}) {
    Server server;
    server.set(Server::kProof, keys);
    server.drop("job", "0 0 9 9 rectfill showpage");
    // The job must fail before its first page, and not merely print without the feature that was
    // asked for.
    EXPECT_EQ(count_of(server.run(), "File \"job\" failed after 0 pages"), 1) << server.said();
    EXPECT_TRUE(server.files("Output").empty()) << keys;
  }
  // Who wants neither has always been free to say so in other words.
  Server server;
  server.set(Server::kProof, "/CSSID 4 /RequiresUCRTrap true /TrapType (None) /BlackGenType ()");
  server.drop("job", "0 0 9 9 rectfill showpage");
  server.run();
  EXPECT_EQ(server.files("Output").size(), 1) << server.said();
}

// After a copy that filled the disk, for instance: the job would go on in other colours.
TEST(PageSetup, DoesNotPrintWithAFeatureThatHasBeenCutShort) {
  const std::string book =
      "/Book << /ColorSpace /DeviceCMYK /Colors << /Rust [ 0 1 1 0 ] /Sky [ 1 0 0 0 ] >> >> "
      "/NamedColor "
      "defineresource pop << /NamedColor [ /Book ] >> setinterceptcolorspace";
  // The text is cut where each of these is first found: inside the dictionary of colours, inside
  // the array of Rust, and before the dictionaries are closed. The last does not occur, so find
  // gives npos and substr takes the whole file, which must print.
  for (const char* end : {"/Sky", "] /Sky", ">> >>", "never"}) {
    Server server;
    fs::create_directory(server.dv / "Page Features");
    server.dv.write("Page Features/book", book.substr(0, book.find(end)));
    server.set(Server::kProof, "/Feature true /FeatureFile (book)");
    server.drop("job", "showpage");
    const bool whole = end == std::string("never");
    EXPECT_EQ(lines_after(server.run(), "%%[ Error: The page setup's "),
              whole ? "" : "\"%fs%PageFeature/book\" ends within an array or dictionary ]%%");
    EXPECT_EQ(server.files("Output").size(), whole ? 1u : 0u) << end;
  }
}

TEST(PageSetup, NamesTheFontForWantOfWhichAJobFails) {
  Server server;
  // With this key a missing font raises an error instead of being replaced, so the job ends at
  // findfont. The warning has to tell which font it was.
  server.set(Server::kProof, "/MissingFonts true");
  server.drop("job", "/Nobody findfont");
  EXPECT_EQ(lines_after(server.run(), "%%[ Warning: "), "Font Nobody not found ]%%");
}

// Keys that have been added since are optional, and come into the file with their defaults.
TEST(PageSetup, PrintsWithOneThatAnEarlierVersionStored) {
  std::ifstream stream(in_project("tests/fuzz/seeds/settings/plates"));
  std::string setup{std::istreambuf_iterator<char>(stream), {}};
  const std::string added = "/MakesFiles true";
  // The seed must still hold the key. If it did not, erase would be called with npos and throw,
  // and there would be no older setup to test.
  ASSERT_NE(setup.find(added), std::string::npos);
  setup.erase(setup.find(added), added.size());
  Server server;
  fs::create_directories(server.dv / "Config/Page Setups");
  server.dv.write("Config/Page Setups/Proof", setup);
  server.drop("job", "0 0 9 9 rectfill showpage");
  const std::string said = server.run();
  EXPECT_EQ(server.files("Output/Plates").size(), 1u) << said;
  // The server has to write the missing key back with its default, and just once, so that the
  // stored file is complete after the first job.
  EXPECT_EQ(count_of(server.dv.read("Config/Page Setups/Proof"), added), 1) << said;
}

TEST(PageSetup, PrintsOnlyTheStylesColorants) {
  Server server;
  server.set(Server::kProof, "/CSSID 5");
  const std::string file = "Config/Factory Settings/Devices/DevCSS/TIFF";
  std::string styles = server.dv.read(file);
  // "/PrintColorant " is 15 characters long, so this is the digit behind it. One character
  // replaces another, and the rest of the text keeps its place. The job paints with all four inks,
  // so a missing cyan plate can only come from this row.
  styles[styles.find("/PrintColorant 2") + 15] = '0';
  server.dv.write(file, styles);
  server.drop("job", "1 1 1 1 setcmykcolor 0 0 9 9 rectfill");
  server.run();
  EXPECT_EQ(server.files("Output"),
            (std::vector<std::string>{"1. job (K)00.TIF", "1. job (M)00.TIF", "1. job (Y)00.TIF"}));
}

// A job's program may have written them in Latin-1.
TEST(PageSetup, KnowsInksByTheirWholeNames) {
  const struct {
    // The row holds the name in UTF-8. The first job writes it with the single Latin-1 byte \374,
    // and the second in UTF-8 like the row. Both must lead to the same row and to a file name in
    // UTF-8.
    const char *row, *ink, *file;
  } kCases[] = {
      {"Gr\303\274n", "Gr\\374n", "1. job (Gr\303\274n)00.TIF"},
      {"Пантон Помаранчевий 021", "Пантон Помаранчевий 021",
       "1. job (Пантон Помаранчевий 021)00.TIF"},
  };
  for (const auto& [row, ink, file] : kCases) {
    Server server;
    server.set(Server::kProof, "/CSSID 5");
    const std::string styles = "Config/Factory Settings/Devices/DevCSS/TIFF";
    std::string text = server.dv.read(styles);
    const size_t at = text.find("/ColorantList", text.find("/InternalID 5"));
    const size_t others = text.find("/ColorantName (\\(Other colors in job\\))", at);
    ASSERT_NE(others, text.npos);
    // The row for other colours is turned off, so an ink that is not matched to its own row would
    // give no file at all. This comes before the insertion, while the position in others still
    // holds.
    text[text.find("/PrintColorant ", others) + 15] = '0';
    // The new row goes in front of the "<<" that opens the one for other colours, which makes it a
    // row of the same list.
    text.insert(text.rfind("<<", others), "<< /ColorantName (" + std::string(row) +
                                              ") /PrintColorant 1 /ColorantAngle 45.0 "
                                              "/ColorantInkType (Normal) /ColorantFlags 2 "
                                              "/Presence 0 >>\n");
    server.dv.write(styles, text);
    server.drop("job", "[/Separation (" + std::string(ink) +
                           ") cvn /DeviceCMYK { 0 exch dup 0 }] setcolorspace 1 setcolor "
                           "0 0 9 9 rectfill showpage");
    const std::string said = server.run();
    EXPECT_EQ(server.files("Output"), std::vector<std::string>{file}) << said;
  }
}

TEST(PageSetup, AStyleWithoutPrintedRowsGivesNoPlates) {
  Server server;
  server.set(Server::kProof, "/CSSID 5");
  const std::string file = "Config/Factory Settings/Devices/DevCSS/TIFF";
  std::string styles = server.dv.read(file);
  // Each round moves to the digit behind the key, overwrites it and searches on from there, until
  // find gives npos. All styles in the file are changed, not just the one in use.
  for (size_t at = 0; (at = styles.find("/PrintColorant ", at)) != styles.npos;)
    styles[at += 15] = '0';
  server.dv.write(file, styles);
  // The words behind showpage show that the job ran to its end, so the empty folder comes from the
  // style and not from an error.
  server.drop("job", "1 1 1 1 setcmykcolor 0 0 9 9 rectfill showpage (told well) =");
  EXPECT_EQ(lines_after(server.run(), "told "), "well");
  EXPECT_TRUE(server.files("Output").empty());
}

// From a backup, say. Its style has another colour space.
TEST(PageSetup, OneThatIsPutBackWhileTheServerRunsHoldsWithTheNextJob) {
  Server server;
  server.start();
  server.wait_for("Publishing", 2);
  const std::string file = "Config/Page Setups/Proof";
  // Each style is paired with the samples per pixel that its colour space needs, which TIFF keeps
  // in tag 277. Neighbouring cases differ in it, so a setup held over from the job before would
  // show.
  for (const auto& [style, channels] : {std::pair{"3", 3}, {"2", 1}, {"4", 4}}) {
    server.dv.write(file, Server::changed(server.dv.read(file), std::string("/CSSID ") + style));
    server.drop(style, "0 0 9 9 rectfill showpage");
    // The server is still running, so the file may only be read once it says that it has finished
    // it.
    server.wait_for("1. " + std::string(style) + "00.TIF\", finished on");
    EXPECT_EQ(server.files("Output").size(), 1u) << server.said();
    const std::string path = server.dv / ("Output/Proof/1. " + std::string(style) + "00.TIF");
    EXPECT_EQ(TiffFile(path).value(277), uint32_t(channels));
    // Each round expects a single file in the folder, so this one has to go before the next.
    fs::remove(path);
  }
}

}  // namespace
}  // namespace rip
