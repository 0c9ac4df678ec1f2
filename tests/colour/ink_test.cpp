// Every colour space on every kind of page.
#include "tests/colour/ink.h"

namespace rip {
namespace {

using Ink = std::vector<int>;

// Each test runs short PostScript programs through ink(), which paints an 8 by 8 page and hands
// back the pixel at (4, 4), and compares its components with a table. The programs are pasted in
// front of a closing rectfill, so the simple ones need only leave a colour set. Programs that do
// their own painting end with an empty rectclip, so that this last fill marks nothing. Values
// count ink, except on RGB pages, where they count light, so 0.2 setgray is 204 on gray and 51 on
// RGB. A save and restore around each program keep its graphics state from the next one.
struct Patch {
  // Goes into the job before the final rectfill, and is also the message that tells which row
  // failed.
  const char* program;
  // Whole vectors are compared, so a row needs one number for gray, three for rgb and four for
  // cmyk. A run that keeps no single page gives an empty vector and fails.
  Ink gray, rgb, cmyk;
};

TEST_F(InkTest, deviceSpacesOnEveryPage) {
  const Patch patches[] = {
      {"0.2 setgray", {204}, {51, 51, 51}, {0, 0, 0, 204}},
      {"1 0 0 setrgbcolor", {178}, {255, 0, 0}, {0, 255, 255, 0}},
      {"0.2 0.4 0.6 setrgbcolor", {163}, {51, 102, 153}, {102, 51, 0, 102}},
      {"0.5 1 1 sethsbcolor", {76}, {0, 255, 255}, {255, 0, 0, 0}},
      {"0.4 0 0.2 0.2 setcmykcolor", {87}, {102, 204, 153}, {102, 0, 51, 51}},
      {"1 1 1 1 setcmykcolor", {255}, {0, 0, 0}, {255, 255, 255, 255}},
      {"[/DeviceRGB] setcolorspace 0 0 1 setcolor", {227}, {0, 0, 255}, {255, 255, 0, 0}},
      {"7 setgray", {0}, {255, 255, 255}, {0, 0, 0, 0}},
  };
  // The same program runs on all three models, since one space may be native to one page and
  // converted on another.
  for (const Patch& patch : patches) {
    EXPECT_EQ(ink("Gray", patch.program), patch.gray) << patch.program;
    EXPECT_EQ(ink("RGB", patch.program), patch.rgb) << patch.program;
    EXPECT_EQ(ink("CMYK", patch.program), patch.cmyk) << patch.program;
  }
}

// An index is cut down, not rounded: 1.9 picks entry 1, while 2 would lie beyond the table. Gold
// at 1 turns into 0 0.4 1 0, which is 102 of magenta and 255 of yellow. Cyan has a tint function
// that gives black on purpose, so the 102 on the cyan plate proves that the function was passed
// over there. None leaves the pixel as erased; the black strip beside it covers only the first
// column.
TEST_F(InkTest, spacesMadeOfOthers) {
  const Patch patches[] = {
      {"[/Indexed /DeviceRGB 1 <0000ff 00ff00>] setcolorspace 1.9 setcolor",
       {105},
       {0, 255, 0},
       {255, 0, 255, 0}},
      {"[/Indexed /DeviceGray 2 { 2 div }] setcolorspace 1 setcolor",
       {127},
       {128, 128, 128},
       {0, 0, 0, 127}},
      // An ink that the page has is painted as it is, others through what they are made of.
      {"[/Separation /Cyan /DeviceGray { pop 0 }] setcolorspace 0.4 setcolor",
       {255},
       {0, 0, 0},
       {102, 0, 0, 0}},
      {"[/Separation (Gold) /DeviceCMYK { 0 exch dup 0.4 mul exch 0 }] setcolorspace 1 setcolor",
       {88},
       {255, 153, 0},
       {0, 102, 255, 0}},
      {"[/DeviceN [/Magenta /Black] /DeviceRGB { pop pop 1 1 0 }] setcolorspace 0.2 0.6 setcolor",
       {28},
       {255, 255, 0},
       {0, 51, 0, 153}},
      {"[/Separation /All /DeviceGray {}] setcolorspace 0.6 setcolor",
       {153},
       {102, 102, 102},
       {153, 153, 153, 153}},
      {"0 setgray 0 0 1 8 rectfill [/Separation /None /DeviceGray {}] setcolorspace 1 setcolor",
       {0},
       {255, 255, 255},
       {0, 0, 0, 0}},
      // Light is no ink.
      {"[/Separation /Red /DeviceCMYK {0 exch dup 0}] setcolorspace 1 setcolor",
       {178},
       {255, 0, 0},
       {0, 255, 255, 0}},
      {"[/DeviceN [/Green /Blue] /DeviceRGB {1 exch sub 1}] setcolorspace 1 0.6 setcolor",
       {90},
       {255, 102, 255},
       {0, 153, 0, 0}},
      {"[/Separation /Spot /DeviceRGB << /FunctionType 2 /Domain [0 1] /C0 [1 1 1] /C1 [0 0.2 1] "
       "/N 1 >>] setcolorspace 1 setcolor",
       {197},
       {0, 51, 255},
       {255, 204, 0, 0}},
  };
  // A named ink can match a component on one model and need its alternative space on another, so
  // each row needs all three pages.
  for (const Patch& patch : patches) {
    EXPECT_EQ(ink("Gray", patch.program), patch.gray) << patch.program;
    EXPECT_EQ(ink("RGB", patch.program), patch.rgb) << patch.program;
    EXPECT_EQ(ink("CMYK", patch.program), patch.cmyk) << patch.program;
  }
  // Asking for separations where there are no plates costs none of the inks.
  std::string gold =
      "<< /Separations true /SeparationColorNames [/Gold] >> setpagedevice "
      "[/Separation /Gold /DeviceCMYK { 0 exch dup 0.4 mul exch 0 }] setcolorspace 1 setcolor";
  // The request comes inside the save, after ink() has chosen interleaved components. Gold has to
  // fall back on 0.4 magenta and full yellow here, and on the matching light below.
  EXPECT_EQ(ink("CMYK", gold), std::vector({0, 102, 255, 0}));
  EXPECT_EQ(ink("RGB", gold), std::vector({255, 153, 0}));
}

// The complement of 0.2 0.4 0.6 is 0.8 0.6 0.4, with 0.4 in common. Black generation makes the
// black from that 0.4, and undercolour removal says how much to take from the other three. Halving
// only the first gives 51 of black but still removes the whole 0.4. A removal of -0.2 adds
// instead: 1, 0.8 and 0.6. The squaring function turns 0.6 into 0.36, which is 92.
TEST_F(InkTest, blackGenerationAndRemoval) {
  const std::pair<const char*, Ink> cases[] = {
      {"{} setblackgeneration {} setundercolorremoval 0.2 0.4 0.6 setrgbcolor", {102, 51, 0, 102}},
      {"{pop 0} setblackgeneration {pop 0} setundercolorremoval 0.2 0.4 0.6 setrgbcolor",
       {204, 153, 102, 0}},
      {"{0.5 mul} setblackgeneration 0.2 0.4 0.6 setrgbcolor", {102, 51, 0, 51}},
      // Less than nothing is taken away: ink is added.
      {"{pop -0.2} setundercolorremoval 0.2 0.4 0.6 setrgbcolor", {255, 204, 153, 102}},
      {"<< /FunctionType 2 /Domain [0 1] /N 2 >> setblackgeneration 0.4 setgray 0.4 0.4 0.4 "
       "setrgbcolor",
       {0, 0, 0, 92}},
      // Gray does not go this way.
      {"{pop 0} setblackgeneration 0.4 setgray", {0, 0, 0, 153}},
      {"<< /IgnoreSetBlackGeneration true >> setuserparams {pop 0} setblackgeneration 0 0 0 "
       "setrgbcolor",
       {0, 0, 0, 255}},
  };
  // Only CMYK pages are asked for, as the table has black made from RGB as its subject.
  for (const auto& [program, wanted] : cases) EXPECT_EQ(ink("CMYK", program), wanted) << program;
}

// The functions see light, not ink: 0.4 of cyan is 0.6 of light, squared 0.36, so 0.64 of ink or
// 163. The four of setcolortransfer go to cyan, magenta, yellow and black in that order. A
// negative gray page also fills the coloured plates, but only once the inverted function has
// covered the whole page, by erasepage or by a fill. With a clip of 6 by 6 alone it does not
// count. A procedure is evaluated when it is set, so changing /negative afterwards has no effect.
TEST_F(InkTest, transferFunctions) {
  const std::pair<const char*, Ink> cases[] = {
      {"{dup mul} settransfer 0.4 0 0 0.2 setcmykcolor", {163, 0, 0, 92}},
      {"{dup mul} {} {pop 0.2} {} setcolortransfer 0.4 0.4 0 0.2 setcmykcolor",
       {163, 102, 204, 51}},
      {"{1 exch sub} settransfer 1 1 0 0 setcmykcolor", {0, 0, 255, 255}},
      // Gray puts nothing but black on paper, unless the whole page is a negative.
      {"{dup mul} {} {0.5 mul} {} setcolortransfer 0.2 setgray", {0, 0, 0, 204}},
      {"{1 exch sub} settransfer 0.2 setgray", {255, 255, 255, 51}},
      {"{1 exch sub} settransfer 0.2 setgray 1 1 6 6 rectclip", {0, 0, 0, 51}},
      {"{1 exch sub} settransfer erasepage 0.2 setgray 1 1 6 6 rectclip", {255, 255, 255, 51}},
      {"{1 exch sub} settransfer 1 setgray clippath fill 0.2 setgray 1 1 6 6 rectclip",
       {255, 255, 255, 51}},
      {"{1 exch sub} settransfer erasepage {} settransfer erasepage {1 exch sub} settransfer 0.2 "
       "setgray 1 1 6 6 rectclip",
       {0, 0, 0, 51}},
      {"<< /FunctionType 0 /Domain [0 1] /Range [0 1] /Size [2] /BitsPerSample 8 /DataSource "
       "<ff00> "
       ">> settransfer 0 0 0 1 setcmykcolor",
       {255, 255, 255, 0}},
      {"/negative true def {negative {1 exch sub} if} settransfer /negative false def 0 0 0 0 "
       "setcmykcolor",
       {255, 255, 255, 255}},
      {"{1 exch sub} settransfer {} settransfer 0 0 0 1 setcmykcolor", {0, 0, 0, 255}},
      {"0 0 0 1 setcmykcolor", {0, 0, 0, 255}},  // a restore has undone all that
      {"gsave {1 exch sub} settransfer grestore 0 0 0 1 setcmykcolor", {0, 0, 0, 255}},
      {"<< /TransferFunction [0 0 0.5 0.2 1 1] >> setuserparams 0 0 0 0.8 setcmykcolor",
       {0, 0, 0, 235}},
      {"<< /NegativeJob true >> setuserparams 0.2 0 0 1 setcmykcolor", {204, 255, 255, 0}},
      // An empty function of the halftone stands for itself, unless both hold.
      {"<< /UseAllSetTransfer false >> setuserparams {dup mul} settransfer << /HalftoneType 1 "
       "/Frequency 60 /Angle 45 /SpotFunction /Round /TransferFunction {} >> sethalftone "
       "0.4 0 0 0.2 setcmykcolor",
       {102, 0, 0, 51}},
      {"{dup mul} settransfer << /HalftoneType 1 /Frequency 60 /Angle 45 /SpotFunction /Round "
       "/TransferFunction {} >> sethalftone 0.4 0 0 0.2 setcmykcolor",
       {163, 0, 0, 92}},
  };
  // The rows run in order on one interpreter, so the plain black row also checks that nothing of
  // the earlier functions is left.
  for (const auto& [program, wanted] : cases) EXPECT_EQ(ink("CMYK", program), wanted) << program;
}

TEST_F(InkTest, whatOverprints) {
  // The ground has no black, and overprint is switched on after it, so a row that wants it off
  // must say so itself.
  const std::string below = "0.2 0.4 0.6 0 setcmykcolor 0 0 8 8 rectfill true setoverprint ";
  const std::pair<const char*, Ink> cases[] = {
      {"0 0 0 1 setcmykcolor", {51, 102, 153, 255}},
      {"1 0 0 0 setcmykcolor", {255, 102, 153, 0}},
      {"1 0 0 0 setcmykcolor false setoverprint", {255, 0, 0, 0}},
      {"0.001 0.6 0 1 setcmykcolor", {0, 153, 153, 255}},  // on purpose
      {"0.3 0.3 0.3 setrgbcolor", {51, 102, 153, 178}},
      {"{dup mul} setblackgeneration 0.3 0.3 0.3 setrgbcolor", {51, 102, 153, 125}},
      {"0 0 0 0 setcmykcolor", {0, 0, 0, 0}},  // white covers
      {"0 setgray", {0, 0, 0, 255}},           // as gray does
      {"false setoverprintmode 1 0 0 0 setcmykcolor", {255, 0, 0, 0}},
      {"[/Separation /Magenta /DeviceGray {}] setcolorspace 1 setcolor", {51, 255, 153, 0}},
      {"<< /OverprintWhite true >> setuserparams 0 0 0 0 setcmykcolor", {51, 102, 153, 0}},
      {"<< /OverprintBlack true >> setuserparams false setoverprint 0 0 0 1 "
       "setcmykcolor",
       {51, 102, 153, 255}},
      {"<< /OverprintProcess false >> setuserparams "
       "-1 0 0 1 setcmykcolor",
       {51, 0, 0, 255}},
  };
  for (const auto& [program, wanted] : cases) {
    EXPECT_EQ(ink("CMYK", below + program), wanted) << program;
  }
}

// A proof in light has no plate for black, but shows the same.
TEST_F(InkTest, overprintsOnLightAsOnPlates) {
  // Each entry is a whole painting operation, since fills, masks, images and shadings must agree
  // on overprinting. Those with fill use the path that the program builds beforehand. The Indexed
  // one decodes 0x66, which is 0.4, over 0 to 2.5 and so lands on entry 1, a tint of 0.4 again.
  const std::string paint[] = {
      "0 0 0 0.4 setcmykcolor fill",
      "0 0 0 1 setcmykcolor fill",
      "0.2 0 0 0.4 setcmykcolor fill",
      "0 0 0 0 setcmykcolor fill",
      "0.6 setgray fill",
      "<< /OverprintGray true >> setuserparams 0.6 setgray fill",
      "black 0.4 setcolor fill",
      "black 0 setcolor fill",
      "false setoverprintmode black 0.4 setcolor fill",
      "false setoverprintmode 0 0 0 0.4 setcmykcolor fill",
      "both 0.2 0.4 setcolor fill",
      "0 0 0 0.4 setcmykcolor 8 8 true matrix {<ffffffffffffffff>} imagemask",
      "/DeviceGray setcolorspace << picture /Decode [1 0] >> image",
      "black << picture /Decode [0 1] >> image",
      "magenta << picture /Decode [0 1] >> image",
      "[/Indexed Black 1 <0066>] setcolorspace << picture /Decode [0 2.5] >> image",
      "both << picture /Decode [0 1 0 1] >> image",
      "/DeviceCMYK setcolorspace << picture /Decode [0 0 0 0 0 0 0 1] >> image",
      "black [0] [0.8] shade",
      "/DeviceCMYK setcolorspace [0 0 0 0] [0 0 0 0.8] shade",
  };
  // The data procedure gives eight bytes at a call and is called again while the image needs more,
  // so a space of four components takes it four times. The matrix stretches the single column over
  // the page's width. The function of /both sets cyan and black around two zeros.
  const std::string tools =
      "/Black [/Separation /Black /DeviceGray {1 exch sub}] def /black { Black setcolorspace } def "
      "/magenta { [/Separation /Magenta /DeviceCMYK {0 exch 0 0}] setcolorspace } def "
      "/both { [/DeviceN [/Cyan /Black] /DeviceCMYK {0 0 3 -1 roll}] setcolorspace } def "
      // Eight rows in one tint, of as many components as the space has.
      "/picture { /ImageType 1 /Width 1 /Height 8 /BitsPerComponent 8 /ImageMatrix [.125 0 0 1 0 "
      "0] "
      "/DataSource { <6666666666666666> } } def "
      "/shade { /to exch def /from exch def << /ShadingType 2 /ColorSpace currentcolorspace "
      "/Coords [0 0 8 0] /Function << /FunctionType 2 /Domain [0 1] /C0 from /C1 to /N 1 >> >> "
      "shfill } def ";
  for (const std::string& mark : paint) {
    for (const char* overprint : {"true", "false"}) {
      // Yellow lies below, and the path covers the page. The overprint flag is set after the
      // yellow, so only the mark is affected by it.
      const std::string program = tools +
                                  "0 0 1 0 setcmykcolor 0 0 8 8 rectfill "
                                  "0 0 moveto 8 0 lineto 8 8 lineto 0 8 lineto closepath " +
                                  overprint + " setoverprint " + mark + " 0 0 0 0 rectclip";
      // The same program runs twice, and the plates serve as the reference for the light.
      const Ink plates = ink("CMYK", program), light = ink("RGB", program);
      // A failed page comes back empty, so this stops the test before the loop reads past the end.
      // Four plates and three lights make 7.
      ASSERT_EQ(plates.size() + light.size(), 7u);
      for (size_t i = 0; i < 3; ++i) {
        // Black joins each of the other inks and the sum stops at 255. Plates of 0 0 255 102 ask
        // for light of 153 153 0. One step is allowed for rounding.
        EXPECT_NEAR(255 - light[i], std::min(255, plates[i] + plates[3]), 1) << program << i;
      }
    }
  }
}

// What lies below keeps its hue on a proof, and has no hole where a gray page has lost its hue.
TEST_F(InkTest, blackThatOverprintsTakesNothingAway) {
  // The function puts the tint in fourth place after three zeros, so black as a Separation and as
  // CMYK comes to the same ink.
  const std::string black =
                        "[/Separation /Black /DeviceCMYK {0 exch 0 exch 0 exch}] setcolorspace ",
                    box = " 0 0 8 8 rectfill ";
  // One sample of 0x66, or 0.4, covers the page. The dictionary is left open, and each mark adds
  // its own Decode and closes it.
  const std::string picture =
      "gsave 8 8 scale << /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 8 "
      "/ImageMatrix [1 0 0 1 0 0] /DataSource <66> ";
  // The flag marks what is painted as an image or shading, which a gray page treats differently
  // from a plain fill. With an exponent of 999 the shading stays at 0.4 of black across the
  // sampled pixel.
  const std::pair<std::string, bool> marks[] = {
      {black + "0.4 setcolor" + box, false},
      {"0 0 0 0.4 setcmykcolor" + box, false},
      {black + picture + "/Decode [0 1] >> image grestore ", true},
      {"/DeviceGray setcolorspace " + picture + "/Decode [1 0] >> image grestore ", true},
      // It is solid black at its end.
      {"<< /ShadingType 2 /ColorSpace /DeviceCMYK /Coords [0 0 8 0] /Function << /FunctionType 2 "
       "/Domain [0 1] /C0 [0 0 0 0.4] /C1 [0 0 0 1] /N 999 >> >> shfill ",
       true},
  };
  const std::string none = " 0 0 0 0 rectclip", gray = "0 0 0 0.8 setcmykcolor" + box;
  for (const auto& [mark, is_picture] : marks) {
    const std::string shadow = "true setoverprint " + mark;
    // The light below is scaled by the 0.6 that black lets through: 1, 0.7 and 0.05 become 153,
    // 107 and 8. Plain addition of the inks would give less green and no blue.
    EXPECT_EQ(ink("RGB", "0 0.3 0.95 0 setcmykcolor" + box + shadow + none), (Ink{153, 107, 8}))
        << mark;
    // The ground is 0.3 and 0.8 times 0.59, together 0.772 or 197. A picture of 102 leaves the
    // darker ground standing, while a plain fill puts its 102 in place.
    EXPECT_EQ(ink("Gray", "1 0.8 0 0 setcmykcolor" + box + shadow + none),
              Ink{is_picture ? 197 : 102})
        << mark;
    // Where the ground is black itself, the new black replaces it, 204 giving way to 102. Painting
    // twice must not darken it further.
    EXPECT_EQ(ink("Gray", gray + shadow + shadow + none), Ink{102}) << mark;
  }
  const std::string tint = "true setoverprint 0.3 0 0 0 setcmykcolor" + box + none;
  // The darker of the two lights wins in each component. The tint alone would be 179 255 255, so
  // the dark gray of 51 stays whole.
  EXPECT_EQ(ink("RGB", gray + tint), (Ink{51, 51, 51}));
  // Here the ground is 230 230 128, and only the red drops, to the tint's 179.
  EXPECT_EQ(ink("RGB", "0 0 0.4 0.1 setcmykcolor" + box + tint), (Ink{179, 230, 128}));
  // A lighter one of the same ink shows, also as a pattern.
  const std::string light = "true setoverprint 0.2 0 0 0 setcmykcolor",
                    cyan = "1 0 0 0 setcmykcolor";
  // Full cyan has no red light at all, so 204 shows that the lighter cyan replaced it, unlike the
  // tint over gray above.
  EXPECT_EQ(ink("RGB", cyan + box + light + box + none), (Ink{204, 255, 255}));
  // The overprint flag is set inside the cell's PaintProc, so it must count when the tile is
  // painted.
  EXPECT_EQ(
      ink("RGB", cyan + box +
                     "true setoverprint << /PatternType 1 /PaintType 1 /TilingType 1 "
                     "/BBox [0 0 2 2] /XStep 2 /YStep 2 /PaintProc { pop " +
                     light + " 0 0 2 2 rectfill } >> matrix makepattern setpattern" + box + none),
      (Ink{204, 255, 255}));
}

// A spot colour has a plate of its own on the press, so nothing that overprints takes any of it
// away where other inks stand for it, pixel by pixel. What these inks have beside it is replaced.
TEST_F(InkTest, whatOverprintsLeavesSpotColoursWhole) {
  const std::string box = " 0 0 8 8 rectfill ", none = " 0 0 0 0 rectclip";
  // Wine ignores its tint and always stands for 0.8 magenta and 0.2 black. The shading has equal
  // ends, so it is an even gray of 0.4 wherever it is sampled.
  const std::string tools =
      "/Wine { [/Separation /Wine /DeviceCMYK {pop 0 0.8 0 0.2}] setcolorspace 1 setcolor } def "
      // Of one sample, on the whole page.
      "/picture { /sample exch def << /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 8 "
      "/ImageMatrix [.125 0 0 .125 0 0] /Decode [0 1 0 1 0 1 0 1] /DataSource sample >> image } "
      "def /blend { << /ShadingType 2 /ColorSpace /DeviceGray /Coords [0 0 8 0] /Function "
      "<< /FunctionType 2 /Domain [0 1] /C0 [.4] /C1 [.4] /N 1 >> >> shfill } def ";
  // Overprint mode is off here, so the zeros of a process colour do replace what lies below. That
  // lets the test tell protected spot ink from ordinary ink. The pattern puts Wine only in a
  // square at (6, 6), away from the sampled pixel.
  const std::string wine = "Wine" + box, yellow = "0 0 1 0 setcmykcolor" + box,
                    overprint = "true setoverprint false setoverprintmode ",
                    dots =
                        "<< /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 8 8] /XStep 8 "
                        "/YStep 8 /PaintProc { pop Wine 6 6 1 1 rectfill } >> matrix "
                        "makepattern setpattern" +
                        box;
  // All four come to 0.6 of black, or 153, by way of an image, a shading, a CMYK fill and a gray
  // fill.
  const std::string marks[] = {"/DeviceCMYK setcolorspace <00000099> picture ", "blend ",
                               "0 0 0 0.6 setcmykcolor" + box, "0.4 setgray" + box};
  for (const std::string& mark : marks) {
    // Magenta of 204 survives only where Wine is still on the sampled pixel. Yellow painted
    // without overprint removes it, and the dots miss the pixel. Yellow that overprints Wine goes
    // again under the mark, while Wine stays. The last ground covers Wine with black in one corner
    // only.
    const std::pair<std::string, Ink> grounds[] = {
        {wine, {0, 204, 0, 153}},
        {yellow, {0, 0, 0, 153}},
        {wine + yellow, {0, 0, 0, 153}},
        {yellow + dots, {0, 0, 0, 153}},
        {wine + overprint + yellow, {0, 204, 0, 153}},
        {wine + "7 7 1 1 rectclip 0 0 0 1 setcmykcolor" + box + "initclip ", {0, 204, 0, 153}}};
    for (const auto& [ground, expected] : grounds) {
      const std::string program = tools + ground + overprint + mark + none;
      EXPECT_EQ(ink("CMYK", program), expected) << program;
    }
    // Wine is 204 0 204 in light. With black at 0.6, red and blue come down to 102, and green is
    // already gone.
    EXPECT_EQ(ink("RGB", tools + wine + overprint + mark + none), (Ink{102, 0, 102})) << mark;
  }
  const std::string shadow =
      "[/DeviceN [/Black /Gold] /DeviceCMYK {exch 0 0 4 2 roll}] setcolorspace 0.1 0.5 setcolor" +
      box;
  // Gold brings 0.5 of yellow, and the black of 0.1 stays below Wine's 51. The result must be the
  // same with the parameter and without it.
  for (const std::string feature : {"", "<< /TransformedSpotOverprint true >> setuserparams "}) {
    EXPECT_EQ(ink("CMYK", tools + feature + wine + overprint + shadow + none),
              (Ink{0, 204, 127, 51}));
  }
  // The process inks of a duotone are replaced.
  const std::string duotone =
      "[/DeviceN [/Black /Wine] /DeviceCMYK {0.5 mul 0 exch 0 4 -1 roll}] setcolorspace 0.6 0.4 "
      "setcolor" +
      box;
  // The duotone lays down 51 of magenta and 153 of black. A black of 0.2 clears the magenta and
  // lowers the black to 51, so Wine mixed with a process ink in one space is not kept as Wine
  // alone is.
  EXPECT_EQ(ink("CMYK", tools + wine + duotone + overprint + "0 0 0 0.2 setcmykcolor" + box + none),
            (Ink{0, 0, 0, 51}));
}

}  // namespace
}  // namespace rip
