// Blends that come as many fills: which become one object, and that their pixels stay.
#include "core/dl/display_list.h"
#include "core/dl/member_list.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/painting_stats.h"
#include "tests/separation/fixture.h"

namespace rip {
namespace {

// Paints fills that may form a blend and checks which of them the display list merges into one
// group object. found paints the same marks without and with detection, demands equal pixels, and
// gives the two counts as a short string. vignette_of leaves the marks unprinted on dl_page, so
// that the traits and the outline of the group can be looked at. Other tests go by the inks of a
// finished page or by the error that a job ends with. The marks are written in the small
// PostScript vocabulary of the constructor.
class VignettesTest : public PlatesTest {
 protected:
  VignettesTest() {
    // n {proc} steps runs proc for i from 0 to n - 1 in gray i/20. strip i is 4 wide at 4i + 10;
    // radius falls from 45 by 3 a step, so ring 11 lies between 12 and 9, while grown i lies
    // between 3i and 3i + 3. circle and hole run in opposite directions, which is what lets fill
    // leave the middle of a ring open. ends adds an empty circle and the surroundings outside
    // radius 36, where grown stops after 12 steps.
    run("/steps { /step exch def 0 exch 1 exch 1 sub { /i exch def i 20 div setgray step } for } "
        "def "
        "/strip { i 4 mul 10 add 10 4 50 rectfill } def "
        "/circle { dup 48 add 48 moveto 48 48 3 -1 roll 0 360 arc closepath } def "
        "/hole { dup 48 add 48 moveto 48 48 3 -1 roll 360 0 arcn closepath } def "
        "/radius { i 3 mul 45 exch sub } def "
        "/ring { radius circle radius 3 sub hole fill } def "
        "/grown { 48 48 i 3 mul 0 360 arc closepath "
        "48 48 i 3 mul 3 add 360 0 arcn closepath fill } def "
        "/ends { currentgray 0 setgray 48 48 0 0 360 arc closepath eofill setgray 48 48 36 0 360 "
        "arc "
        "closepath 3 20 moveto 90 0 rlineto 0 60 rlineto -90 0 rlineto closepath eofill } def "
        "/wedge { 0 0 moveto 90 20 lineto 30 90 lineto clip newpath } def");
  }

  static std::string detecting(const std::string& marks) {
    return "<< /VignetteDetect true /RecordStats true >> setuserparams " + marks;
  }

  // "vignettes/objects", after a look that the page is the same without detection.
  std::string found(const std::string& marks, const std::string& device = kCmyk) {
    const Bytes8 plain = page(device, marks);
    // The plain page has counted too, so the counts start anew here.
    system_stats = {};
    EXPECT_TRUE(page(device, detecting(marks)) == plain) << marks;
    return std::to_string(system_stats.Vignettes) + "/" + std::to_string(system_stats.DLObjects);
  }

  const dl_group& vignette_of(const std::string& marks) {
    run("<< /PageSize [96 96] >> setpagedevice matrix setmatrix " + detecting(marks));
    // Nothing has been painted behind the marks to end the run, so it is closed by hand before the
    // tail of the list is taken for its group.
    EXPECT_TRUE(end_vignette_run());
    const dl_object& object = *dl_page.bands[0].tail->object;
    EXPECT_EQ(object.kind, DlKind::group) << marks;
    // The result is a reference, so the failing case needs a group that outlives the call. A real
    // one belongs to dl_page and must not be used once the page is painted anew.
    static const dl_group kNone = {};
    return object.kind == DlKind::group ? static_cast<const dl_group&>(object) : kNone;
  }
  vignette_traits traits_of(const std::string& marks) { return vignette_of(marks).vignette; }
};

TEST_F(VignettesTest, runsBecomeOneObject) {
  // Between them the cases go through edges rounded to 1/36 unit, strokes, rotated and clipped
  // marks, and colour spaces that change after the first step. In the case with abs the gray
  // climbs to 6/20 at step 6 and falls to 1/20 at step 11, so a blend may turn back.
  for (const std::string blend : {
           "12 { strip } steps",
           "12 { i 4 mul 10 moveto 4 0 rlineto 0 50 rlineto -4 0 rlineto fill } steps",
           "/place { 4.01 mul 36 mul round 36 div 10 add } def "
           "12 { i place 10 i 1 add place i place sub 50 rectfill } steps",
           "20 rotate 12 { strip } steps",
           "4 setlinewidth 12 { i 4 mul 10 add 10 moveto 0 50 rlineto stroke } steps",
           "12 { 30 i 2 mul sub setlinewidth 20 20 moveto 40 60 70 20 80 70 curveto stroke } steps",
           "12 { radius circle fill } steps",
           "1 .6 scale 12 { radius circle fill } steps",
           "12 { i 2 mul dup 90 i 4 mul sub dup rectfill } steps",
           "12 { ring } steps",
           "12 { radius circle radius 3 sub circle eofill } steps",
           "12 { ring } steps .7 setgray 9 circle fill",
           "12 { i 3 mul 9 add circle i 3 mul 12 add hole fill } steps",
           "12 { grown } steps",
           "gsave 3 20 90 60 rectclip 12 { 6 i 6 sub abs sub 20 div setgray grown } steps ends "
           "grestore",
           "gsave 60 20 30 60 rectclip 12 { grown } steps ends grestore",
           "3 3 90 90 rectfill 12 { radius circle fill } steps",
           "12 { i 0 gt { i 20 div dup .4 setrgbcolor } if strip } steps",
           "12 { i 0 gt { i 20 div 0 0 1 i 20 div sub setcmykcolor } if strip } steps",
           "12 { /Gold i 20 div ink strip } steps",
           "12 { gsave 5 5 80 80 rectclip strip grestore } steps",
           "12 { i 1 eq { 5 5 80 80 rectclip } if strip } steps",
       }) {
    EXPECT_EQ(found(blend), "1/1") << blend;
    // Here a clip and a halftone come into the comparison of pixels that found makes; the number
    // of objects is left open.
    EXPECT_EQ(found("9 0 /dot load setscreen wedge " + blend, kOneBit).substr(0, 1), "1") << blend;
  }
}

TEST_F(VignettesTest, whatEndsARun) {
  // Gaps (4 wide, 7 apart), a colour that stays, or growing discs that hide the earlier ones leave
  // the marks as they are. Five strips are too few where five circles are enough. A disc of radius
  // 3 doesn't fill the hole of 9 that the rings leave, so it stays a second object. With 14
  // strips, a change at step 7 makes two runs of 7, and an image between them is the third object.
  const std::pair<const char*, const char*> kCases[] = {
      {"12 { 0 setgray strip } steps", "0/12"},
      {"12 { i 2 mod setgray strip } steps", "0/12"},
      {"12 { i 7 mul 10 4 50 rectfill } steps", "0/12"},
      {"12 { 10 10 40 50 rectfill } steps", "0/12"},
      {"5 { strip } steps", "0/5"},
      {"12 { i 4 mul 10 4 4 rectfill } steps", "0/12"},
      {"12 { i 7 mul 10 7 4 rectfill } steps", "1/1"},
      {"5 { radius circle fill } steps", "1/1"},
      {"12 { 9 i 3 mul add circle fill } steps", "0/12"},
      {"12 { radius circle radius 3 sub circle fill } steps", "0/12"},
      {"12 { i 2 mod setgray grown } steps", "0/12"},
      {"12 { ring } steps 3 circle fill", "1/2"},
      {"12 { .04 0 translate radius circle fill } steps", "0/12"},
      {"4 setlinewidth [9] 0 setdash 12 { i 4 mul 10 add 10 moveto 0 8 rlineto stroke } steps",
       "0/12"},
      {"14 { i 7 eq { 1 1 8 matrix <00> image } if strip } steps", "2/3"},
      {"12 { i 0 gt { i 20 div dup 1 setrgbcolor } if strip } steps", "1/2"},
      {"14 { i 7 eq { true setoverprint } if strip } steps", "2/2"},
      {"14 { i 7 eq { 30 0 90 90 rectclip } if strip } steps", "2/2"},
      {"14 { strip i 6 eq { save restore } if } steps", "2/2"},
  };
  for (const auto& [marks, outcome] : kCases) EXPECT_EQ(found(marks), outcome) << marks;
}

TEST_F(VignettesTest, nothingOvertakesARunOrMissesIt) {
  // The strips are painted by the image's own data procedure, so a run opens while the image is
  // still being read; both must reach the list in the order that gives the plain page's pixels.
  EXPECT_EQ(found("30 30 scale 1 1 8 matrix { gsave matrix setmatrix 8 { strip } steps grestore "
                  "<c0> } image"),
            "1/2");
  EXPECT_EQ(found("14 { strip i 6 eq { paintpart } if } steps").substr(0, 1), "2");
  // The box must already include a run that is still open: its left edge is strip 0 at 10, and
  // another value makes the job fail on oops.
  EXPECT_EQ(found("8 { strip } steps pagebbox pop pop pop 10 ne { oops } if"), "1/1");
  // EndPage gets the reason 2 when the device is given up; for other reasons it paints the strips
  // itself, so the run opens just before the page goes out.
  EXPECT_EQ(found("", "/EndPage { exch pop 2 ne dup { 8 { strip } steps } if }"), "1/1");
  EXPECT_EQ(plates(details("/Omit [/All]"), detecting("8 { strip } steps")), "Black");
}

TEST_F(VignettesTest, aPatternsCellHasItsOwn) {
  auto pattern = [](const char* type, const char* cell) {
    return std::string(
               "<< /PatternType 1 /TilingType 1 /BBox [0 0 60 70] /XStep 62 /YStep 70 "
               "/PaintType ") +
           type + " /PaintProc { pop " + cell + " } >> matrix makepattern ";
  };
  EXPECT_EQ(found(pattern("1", "12 { strip } steps") + "setpattern 0 0 96 90 rectfill"), "1/1");
  // An uncoloured cell may not set a colour, so the loop is written out in place of steps, and .5
  // stays on the stack as the gray for setpattern.
  EXPECT_EQ(found(".5 " + pattern("2", "0 1 3 { /i exch def radius circle fill } for") +
                  "setpattern 0 0 96 90 rectfill"),
            "1/1");
  // The error comes while the cell's run is open; the page after it must find nothing left over.
  EXPECT_EQ(error_of("", detecting(pattern("1", "8 { strip } steps oops") + "setpattern 5 5 box")),
            "undefined");
  EXPECT_EQ(found("12 { strip } steps"), "1/1");
}

TEST_F(VignettesTest, eventsComeAroundTheObject) {
  const std::string device = std::string(kGray) +
                             " /StartVignette << /a { 0 setgray 0 0 96 30 rectfill } >> "
                             "/EndVignette << /a { 0 setgray 0 50 96 20 rectfill } >>";
  page(device, detecting("8 { strip } steps .8 setgray 80 0 5 96 rectfill"));
  // Pixel 28 is in strip 4 (26 to 30), gray .2 and so ink .8 * 255 = 204: the strip lies over the
  // black of /StartVignette. At height 55 the black of /EndVignette lies over the strip, and the
  // later bar, .2 * 255 = 51, over that.
  EXPECT_EQ(inks_at(28, 20), std::vector{204});
  EXPECT_EQ(inks_at(28, 55), std::vector{255});
  EXPECT_EQ(inks_at(82, 55), std::vector{51});
  // Each body fails within the event, and the error has to reach the job that painted the strips.
  for (const char* body : {"showpage", "oops", "job restore", "<< >> setpagedevice"}) {
    EXPECT_NE(error_of("/StartVignette << /a { " + std::string(body) + " } >>",
                       detecting("8 { strip } steps 0 80 box")),
              "")
        << body;
  }
}

TEST_F(VignettesTest, aBlendOverprintsAsAWhole) {
  page(kSeparated, detecting(".4 .4 0 0 setcmykcolor 0 0 90 90 rectfill true setoverprint "
                             "8 { i 10 div 0 0 .2 setcmykcolor strip } steps"));
  // Strip 0 has no cyan, but the blend does, so the cyan below it is cleared to 0; strip 0 alone
  // would have left it at 102. No step has magenta, so .4 * 255 = 102 shows through, and black is
  // .2 * 255 = 51.
  EXPECT_EQ(inks_at(11, 20), (std::vector{0, 102, 0, 51}));
}

TEST_F(VignettesTest, membersDoNotAddTheirInkToEachOther) {
  page(kSeparated, detecting("<< /TransformedSpotOverprint true >> setuserparams "
                             "0 0 .4 0 setcmykcolor 0 0 90 90 rectfill true setoverprint "
                             "9 { /Gold 1 i 10 div sub ink radius circle fill } steps"));
  // The last circle, step 8, has .2 Gold: its cyan is .2 * 255 = 51 with nothing left of the
  // stronger circles below, while the yellow of the background, .4 * 255 = 102, is kept.
  EXPECT_EQ(inks_at(48, 48), (std::vector{51, 25, 102, 0}));
}

TEST_F(VignettesTest, theOutlineCoversWhatTheMembersPaint) {
  // Slanted edges may differ by up to 30 pixels; the other blends must fit exactly.
  const std::pair<const char*, int> kBlendsAndPixelsOff[] = {
      {"12 { strip } steps", 0},
      {"12 { 60 i 4 mul sub 10 4 50 rectfill } steps", 0},
      {"12 { 10 60 i 4 mul sub 50 -6 rectfill } steps", 0},
      {"20 0 translate 20 rotate 12 { strip } steps", 30},
      {"2 setlinecap 4 setlinewidth 12 { i 4 mul 10 add 10 moveto 0 50 rlineto stroke } steps", 0},
      {"12 { 30 i 2 mul sub setlinewidth 20 20 moveto 80 70 lineto stroke } steps", 30},
      {"12 { radius circle fill } steps", 0},
      {"12 { i 2 mul dup 90 i 4 mul sub dup rectfill } steps", 0},
      {"12 { ring } steps", 0},
      {"12 { ring } steps .7 setgray 9 circle fill", 0},
      {"12 { i 3 mul 9 add circle i 3 mul 12 add hole fill } steps", 0},
      {"12 { grown } steps ends", 0},
      {"3 3 90 90 rectfill 12 { radius circle fill } steps", 0},
  };
  for (const auto& [blend, allowed] : kBlendsAndPixelsOff) {
    Bytes8 left = page(kGray, blend);
    const vignette_area outline = vignette_of(blend).outline_trap;
    ASSERT_TRUE(outline.edges) << blend;
    // Any ink counts as 1. The outline then flips the pixels that it covers, so what is still 1
    // was either painted but not covered or covered but not painted.
    for (uint8_t& pixel : left) pixel = pixel != 0;
    auto flip = [](void* pixels, int32_t y, int32_t x1, int32_t x2) {
      for (int32_t x = x1; x <= x2; ++x) (*static_cast<Bytes8*>(pixels))[size_t(y * 96 + x)] ^= 1;
      return true;
    };
    ASSERT_TRUE(scan_edge_list(*outline.edges, outline.rule, {0, 0, 95, 95}, flip, &left));
    EXPECT_LE(std::ranges::count(left, 1), allowed) << blend;
  }
}

TEST_F(VignettesTest, traits) {
  vignette_traits traits = traits_of("8 { strip } steps");
  EXPECT_EQ(traits.step_kind, VignetteStep::move);
  EXPECT_EQ(traits.shape_class, VignetteShape::rectangle);
  EXPECT_EQ(traits.progression, ColorProgression::linear);
  // Gray 2^i/64 doubles from 1/64 to 32/64, a constant ratio, where i/20 above has a constant
  // difference. The rectangle before the circles makes the blend framed.
  traits = traits_of("3 3 90 90 rectfill 6 { 2 i exp 64 div setgray radius circle fill } steps");
  EXPECT_EQ(traits.shape_class, VignetteShape::ellipse);
  EXPECT_EQ(traits.progression, ColorProgression::geometric);
  EXPECT_TRUE(traits.framed);
  // i*i/64 gives 0, 1, 4, 9 and so on over 64, with neither a constant difference nor a constant
  // ratio.
  traits = traits_of("8 { i i mul 64 div setgray ring } steps");
  EXPECT_EQ(traits.step_kind, VignetteStep::ring);
  EXPECT_EQ(traits.progression, ColorProgression::irregular);
}

}  // namespace
}  // namespace rip
