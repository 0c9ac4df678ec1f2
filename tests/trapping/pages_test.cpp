// Zones, parameters and inks, as they show on the plates.
#include "core/devices/progress_dials.h"
#include "tests/trapping/fixture.h"

namespace rip {
namespace {

using Trapping = TrappingTest;

// Paints small PostScript pages with the plug-in at work and compares what comes out: the letters
// of one pixel row, the ink values of single pixels, or what each plate holds. The usual page sets
// a zone with all, paints a ground and then a bar or picture on columns 6 to 13. Where an
// untrapped page serves as the measure, the same art runs without a zone. Several tests also ask
// that something did change, as a page without traps would pass their other checks.
const std::string kBars = " C 0 19 bar Y 6 13 bar ";
constexpr const char* kUntrapped = "CCCCCCYYYYYYYYCCCCCC";
// Yellow is the lighter ink, so it spreads: the fixture's TrapWidth of 2 turns columns 4 and 5 and
// columns 14 and 15 green, and the bar keeps its eight columns.
constexpr const char* kTrapped = "CCCCGGYYYYYYYYGGCCCC";

// One page: what it paints, the letters expected of it and further keys for the page device.
struct Case {
  std::string program;
  const char* row;
  const char* device = "";
};

// Traps show just inside the zone: with one on columns 0 to 4, the trap on 4 and 5 keeps column 4.
// Where zones overlap the later one decides. restore leaves a zone in force and setpagedevice
// removes it, unless TsnDefaultZone supplies one. With the inverting transfer function the plates
// are negative: the green of a trap, cyan and yellow, becomes magenta and black, which is 2.
TEST_F(Trapping, ZonesSayWhereAndHow) {
  for (const auto& [program, wanted, device] : std::vector<Case>{
           {kBars, kUntrapped},
           {"<< >> all" + kBars, kTrapped},
           {kBars + "<< >> all", kTrapped},
           {"save << /TrapWidth 3 >> all restore" + kBars, "CCCGGGYYYYYYYYGGGCCC"},
           {"0 4 << >> zone" + kBars, "CCCCGCYYYYYYYYCCCCCC"},
           {"<< >> all 5 14 << /Enabled false >> zone" + kBars, "CCCCGCYYYYYYYYCGCCCC"},
           {"<< /TrapWidth 4 >> all 10 31 << /TrapWidth 1 >> zone" + kBars, "CCGGGGYYYYYYYYGCCCCC"},
           {"4 16.5 2.2 0 360 arc settrapzone" + kBars, "CCCCGGYYYYYYYYCCCCCC"},
           {"<< >> all << >> setpagedevice matrix setmatrix" + kBars, kUntrapped},
           {"<< /TsnDefaultZone true >> settrapparams showpage matrix setmatrix" + kBars +
                "<< /Deactivate 1 >> setpagedevice",
            kTrapped},
           {"matrix setmatrix" + kBars, kTrapped, "/Install { << >> all }"},
           {"<< /TsnDefaultZone true >> settrapparams showpage matrix setmatrix "
            "10 31 << /TrapWidth 1 >> zone" +
                kBars,
            "CCCCGGYYYYYYYYGCCCCC"},
           {"<< /TsnHighlightTrapColor /Red >> all" + kBars, "CCCCRRYYYYYYYYRRCCCC"},
           {"<< /TsnHighlightTrapColor /Green >> all M 0 19 bar Y 6 13 bar",
            "MMMMGGYYYYYYYYGGMMMM"},
           {"<< /TsnDebugMarks /Stroke /TrapWidth 5 >> all" + kBars, "CCCCCGYYYYYYYYGCCCCC"},
           {"<< /TsnRTFTest true >> all" + kBars, kUntrapped},
           {"{ 1 exch sub } settransfer erasepage << >> all" + kBars, "66662233333333226666"},
           {"<< >> all", "...................."},
       }) {
    EXPECT_EQ(row(program, device), wanted) << program;
  }
  EXPECT_NE(said_.find("No objects in zone 1, continuing...\n"), said_.npos);
}

// One sample that only shows in columns 6 to 13 of 20.
std::string masked(const std::string& sample) {
  // A mask sample of 0 lets paint through. /Decode [1 0] turns the set bits, those of columns 6 to
  // 13, into that.
  const std::string mask =
      image_dict(20, 1, 1, "/ImageMatrix [20 0 0 1 0 0] /Decode [1 0] /DataSource <03fc00>");
  const std::string decode = sample.size() == 8 ? "[0 1 0 1 0 1 0 1]" : "[0 1 0 1 0 1]";
  return "<< /ImageType 3 /InterleaveType 3 /MaskDict " + mask + "/DataDict " +
         image_dict(1, 1, 8, "/Decode " + decode + " /DataSource <" + sample + ">") + ">> image";
}

TEST_F(Trapping, ObjectsAreWhatTheyWerePaintedAs) {
  // Eight wide around 10, so from 6 to 14, which touches nine columns. A TsnTrapWidthRatioLimit of
  // .125 allows 8 * .125 = 1 pixel instead of 2. The line of width 0 below still gets a trap of
  // one pixel.
  const std::string line = " 8 setlinewidth 10 -9 moveto 10 50 lineto stroke";
  // Each program runs after a first << >> all, whose parameters it may replace. A BlackWidth of
  // 1.5 times the TrapWidth of 2 lets yellow run 3 pixels under the black, shown as 4. A bar of
  // cyan and black alone on paper gives up the cyan of its outer 2 pixels, so K comes before 1.
  // With Spread the trap lies in the picture below the bar, with Choke in the bar.
  for (const auto& [program, wanted, device] : std::vector<Case>{
           {"C 0 19 bar false settrapintent Y 6 13 bar", kUntrapped},
           {"gsave false settrapintent grestore" + kBars, kTrapped},
           // It hides the ground from what is painted on it.
           {"Y 0 19 bar false settrapintent M 3 16 bar true settrapintent C 6 13 bar",
            "YYYMMMCCCCCCCCMMMYYY"},
           {"<< /TsnTrapWidthRatioLimit .125 >> all C 0 19 bar Y" + line, "CCCCCGYYYYYYYYYGCCCC"},
           {"<< /TrapWidth 4 /TsnTrapWidthRatioLimit .25 >> all C 0 19 bar Y 0 setlinewidth 10 -9 "
            "moveto 10 50 lineto stroke",
            "CCCCCCCCCGYGCCCCCCCC"},
           {"Y 0 19 bar true setoverprint /Cyan spot 6 13 bar", "YYYYYYGGGGGGGGYYYYYY"},
           // Every plate has the same registration marks, whatever lies below.
           {"Y 0 19 bar /All spot 6 13 bar", "YYYYYY########YYYYYY"},
           {"0 19 picture /All spot 6 13 bar", "CCCCCC########CCCCCC"},
           // Soft shadows: they hide neither the edge below nor a trap of their own colour.
           {kBars + "true setoverprint /Black spot 3 16 bar", "CCC15544444444551CCC"},
           {kBars + "true setoverprint 3 0 translate 14 32 scale 1 1 8 matrix <00> image",
            "CCC15544444444551CCC"},
           {"<< /BlackWidth 1.5 >> all Y 0 19 bar K 6 13 bar", "YYYYYY444KK444YYYYYY"},
           {"1 0 0 1 ink 6 13 bar", "......KK1111KK......"},
           {"<< /ImageTrapPlacement /Spread /TsnImageTrapWidth 3 >> all 0 19 picture Y 6 13 bar",
            "CCCGGGYYYYYYYYGGGCCC"},
           {"<< /ImageToObjectTrapping false >> all 0 19 picture Y 6 13 bar", kUntrapped},
           {"<< /ImageTrapPlacement /Choke >> all 0 19 picture Y 6 13 bar", "CCCCCCGGYYYYGGCCCCCC"},
           // Where the zone ends the object is whole.
           {"<< /Enabled false >> all 0 6 << /Enabled true /ImageTrapPlacement /Choke >> zone "
            "0 19 picture Y 6 13 bar",
            "CCCCCCGYYYYYYYCCCCCC"},
           {"Y 6 13 bar", kTrapped, "/EraseColor { C }"},
           // As programs send line art that has a transparent ground.
           {"C 0 19 bar 20 32 scale /DeviceCMYK setcolorspace " + masked("0000ff00"), kTrapped},
           {"C 0 19 bar 20 32 scale /DeviceRGB setcolorspace " + masked("ffff00"), kTrapped},
       }) {
    EXPECT_EQ(row("<< >> all " + program, device), wanted) << program;
  }
}

// As beside lettering in the white of a photograph, which would only grow bold.
TEST_F(Trapping, NothingSpreadsOverThePaperOfAPicture) {
  // The two samples meet at column 10, within the bar, so its left end lies on cyan and its right
  // end on paper.
  const std::string photo =
      "gsave 20 32 scale 2 1 8 [2 0 0 1 0 0] <ff00000000000000> false 4 colorimage grestore ";
  // The same ground as a shading: constant makes a function with equal ends, and the stitching
  // function changes from one to the other at .5, which is column 10.
  const std::string blend =
      "gsave 0 0 20 32 rectclip /constant { /C exch def << /FunctionType 2 /Domain [0 1] /N 1 "
      "/C0 C /C1 C >> } def << /ShadingType 2 /ColorSpace /DeviceCMYK /Coords [0 0 20 0] "
      "/Function << /FunctionType 3 /Domain [0 1] /Bounds [.5] /Encode [0 1 0 1] /Functions [ "
      "[1 0 0 0] constant [0 0 0 0] constant ] >> >> shfill grestore ";
  // The programs begin inside a dictionary, with the value of ImageTrapPlacement, and close it
  // themselves. With a TsnWhiteDensityLimit of 0 yellow does spread over the paper, on columns 14
  // and 15.
  for (const auto& [program, wanted, device] : std::vector<Case>{
           {"/Spread >> all " + photo, "CCCCGGYYYYYYYY......"},
           {"/Center >> all " + photo, "CCCCCGYYYYYYYY......"},
           {"/Choke >> all " + photo, "CCCCCCGGYYYYYY......"},
           {"/Spread >> all " + blend, "CCCCGGYYYYYYYY......"},
           {"/Spread /TsnWhiteDensityLimit 0 >> all " + photo, "CCCCGGYYYYYYYYYY...."},
           {"/Spread >> all << /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 4 4] /XStep 4 "
            "/YStep 4 /PaintProc { pop C 0 0 4 4 rectfill } >> matrix makepattern setpattern "
            "0 19 bar ",
            kTrapped},
           // Another picture hides the white of the first.
           {"/Spread >> all " + photo + "0 19 picture ", kTrapped},
       }) {
    EXPECT_EQ(row("<< /ImageTrapPlacement " + program + "Y 6 13 bar"), wanted) << program;
  }
}

// As between flat colours. A picture counts with what it has below the lettering on the whole, so
// traps don't change sides with the grain of a photograph.
TEST_F(Trapping, OfLetteringAndPictureTheLighterSpreads) {
  const auto photo = [](const std::string& two_samples) {
    std::string samples;
    for (int i = 0; i < 10; ++i) samples += two_samples;
    return "gsave 20 32 scale 20 1 8 [20 0 0 1 0 0] <" + samples + "> false 4 colorimage grestore ";
  };
  const auto blend = [](const std::string& inks) {
    return "gsave 0 0 20 32 rectclip << /ShadingType 2 /ColorSpace /DeviceCMYK /Coords [0 0 20 0] "
           "/Function << /FunctionType 2 /Domain [0 1] /N 1 /C0 [" +
           inks + "] /C1 [" + inks + "] >> >> shfill grestore ";
  };
  const auto pattern = [](const std::string& inks) {
    return "<< /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 4 4] /XStep 4 /YStep 4 "
           "/PaintProc { pop " +
           inks + " ink 0 0 4 4 rectfill } >> matrix makepattern setpattern 0 19 bar ";
  };
  // inks and sample say the same colour, as hex 33 is 51 of 255, or .2. A trap inside columns 6 to
  // 13 means that the ground counted as the lighter: so it does with .2 cyan under both bars, but
  // with .4 cyan under magenta alone.
  const struct {
    std::string inks, sample;
    const char *yellow, *magenta;
  } kGrounds[] = {{".2 0 0 0", "33000000", "ccccccggYYYYggcccccc", "ccccccbbMMMMbbcccccc"},
                  {".4 0 0 0", "66000000", "cccccgYYYYYYYYgccccc", "ccccccbbMMMMbbcccccc"},
                  {"1 0 0 .8", "ff0000cc", "111155YYYYYYYY551111", "111133MMMMMMMM331111"}};
  const std::string normal = "<< /ImageTrapPlacement /Normal >> all ";
  for (const auto& [inks, sample, yellow, magenta] : kGrounds) {
    for (const std::string& ground : {photo(sample + sample), blend(inks), pattern(inks)}) {
      EXPECT_EQ(row(normal + ground + "Y 6 13 bar"), yellow) << ground;
      EXPECT_EQ(row(normal + ground + "M 6 13 bar"), magenta) << ground;
    }
  }
  // A flat .2 spreads into the bar, as above. Mixed column by column with .6 the picture averages
  // .4, and the trap lies outside the bar on both sides.
  EXPECT_EQ(row(normal + photo("3300000099000000") + "Y 6 13 bar"), "ccccggYYYYYYYYggcccc");
  // Where the picture has no ink, all those of the lettering stay.
  EXPECT_EQ(row(normal + photo("0000000000000000") + "0 .1 1 0 ink 6 13 bar"),
            "......rrrrrrrr......");
}

// Lettering and rules are often filled with one. The ground would close them.
TEST_F(Trapping, APictureOnADarkerGroundKeepsItsForm) {
  const std::string normal = "<< /ImageTrapPlacement /Normal >> all ";
  // From column 6 to 14 cyan falls from .3 to .1. The letters show which inks there are and not
  // how much, so the row can equal that of a flat bar.
  const std::string blend =
      "<< /ShadingType 2 /ColorSpace /DeviceCMYK /Coords [6 0 14 0] /Function << /FunctionType 2 "
      "/Domain [0 1] /N 1 /C0 [.3 0 .8 0] /C1 [.1 0 .8 0] >> >> shfill grestore ";
  // Each rule is .8 high, 15.1 to 15.9 for one, and so stays within one row of pixels; 6 to 13.5
  // touches columns 6 to 13.
  const std::string rules =  // two of a frame's, with much between them
      "[15.1 31.1] { 6 exch moveto 7.5 0 rlineto 0 .8 rlineto -7.5 0 rlineto closepath } forall ";
  const std::string ink = ".2 0 .8 0 ink ";
  const std::string photo =
      "6 0 translate 8 32 scale 2 1 8 [2 0 0 1 0 0] <1100cc005500cc00> false 4 colorimage "
      "grestore ";
  for (const std::string ground : {"K", "1 .5 0 .5 ink", "/Tin spot"}) {
    const std::string below = normal + ground + " 0 19 bar ";
    const std::string flat = row(below + ink + "6 13 bar");
    // All eight columns keep the bar's own inks, so no trap has grown into it. The blend and the
    // pattern are then held against this row.
    EXPECT_EQ(flat.substr(6, 8), "gggggggg");
    EXPECT_EQ(row(below + "gsave 6 0 7.5 32 rectclip " + blend), flat) << ground;
    EXPECT_EQ(row(below +
                  "<< /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 4 4] /XStep 4 /YStep 4 "
                  "/PaintProc { pop " +
                  ink + "0 0 4 4 rectfill } >> matrix makepattern setpattern 6 13 bar"),
              flat)
        << ground;
    for (const std::string& art : {blend, photo}) {
      EXPECT_EQ(row(below + "gsave " + rules + "clip " + art), row(below + ink + rules + "fill "))
          << ground << art;
    }
  }
  // Silver is mostly white, and what is gold in it stays, too.
  const std::string silver = "K 0 19 bar gsave " + rules +
                             "clip 6 0 translate 8 32 scale 8 1 8 [8 0 0 1 0 0] <000000003300cc00" +
                             std::string(48, '0') + "> false 4 colorimage grestore ";
  // Without a zone nothing is trapped, so this says that trapping changes no letter of the row.
  // The next two pairs say the same.
  EXPECT_EQ(row(normal + silver), row(silver));
  // A rule that fades away.
  const std::string fading =
      "1 .6 0 .2 ink 0 19 bar gsave " + rules +
      "clip 6 0 translate 8 32 scale 8 1 8 [8 0 0 1 0 0] <3300cc003300cc003300cc003300cc00"
      "6633990099666600cc991933ff990033> false 4 colorimage grestore ";
  EXPECT_EQ(row(normal + fading), row(fading));
  // A glow that a program has flattened.
  const std::string glow =
      "1 .6 0 .2 ink 0 19 bar gsave 2 0 translate 16 32 scale 8 1 8 [8 0 0 1 0 0] "
      "<ff990033ff99003300cc990000cc990000cc990000cc9900ff990033ff990033> false 4 colorimage "
      "grestore ";
  EXPECT_EQ(row(normal + glow), row(glow));
}

// What a panel hides can't show through a tint that overprints it.
TEST_F(Trapping, ATintOnAPanelIsTrappedWhateverLiesBelowThat) {
  const std::string tint = "true setoverprint /Yellow spot gsave 20 32 scale " +
                           image_dict(1, 1, 8, "/Decode [0 1] /DataSource <ff>") +
                           "image grestore false setoverprint ",
                    panel = "0 0 0 0 ink 0 19 bar ", bar = "C 6 13 bar";
  const std::string alone = row("<< >> all " + panel + tint + bar);
  EXPECT_EQ(alone, row("<< >> all " + tint + bar));
  // That would be the bar without a trap. If it came out, the equalities here could hold on a page
  // where nothing is trapped.
  EXPECT_NE(alone, "YYYYYYCCCCCCCCYYYYYY");
  EXPECT_EQ(row("<< >> all M 2 17 bar " + panel + tint + bar), alone);
  // Without the panel the magenta does show, so it is the panel that makes the rows above equal.
  EXPECT_NE(row("<< >> all M 2 17 bar " + tint + bar), alone);
}

// What overprints leaves the inks below it, also where a rich black is drawn back from its edge.
TEST_F(Trapping, ARichBlackKeepsTheInksBelowAnOverprintingTint) {
  using Inks = std::vector<int>;
  const std::string shadow = "true setoverprint 0 0 0 .3 ink 3 16 bar false setoverprint ",
                    letter = ".6 .4 .4 1 ink 6 13 bar";
  auto edge_of = [&](const std::string& program) {
    row("<< >> all " + program);
    return kept_pages[0].pixel(6, 16, 4);
  };
  // Column 6 is the letter's first. Its cyan, magenta and yellow are drawn back there, and black
  // alone is left.
  EXPECT_EQ(edge_of(shadow + letter), (Inks{0, 0, 0, 255}));
  // The yellow ground shows through the shadow, so it comes back at its full 255 and not as the
  // letter's .4.
  EXPECT_EQ(edge_of("Y 0 19 bar " + shadow + letter), (Inks{0, 0, 255, 255}));
  EXPECT_EQ(edge_of("0 19 picture " + shadow + letter), edge_of("0 19 picture " + letter));
  // Ink upon it has no edge that could open.
  row("<< >> all .6 .4 0 1 ink 0 19 bar true setoverprint Y 6 13 bar");
  // Column 5 is the last one beside the yellow bar. It keeps .6 * 255 = 153 and .4 * 255 = 102
  // instead of being drawn back to plain black.
  EXPECT_EQ(kept_pages[0].pixel(5, 16, 4), (Inks{153, 102, 0, 255}));
  row("<< >> all .6 .4 .4 1 ink 0 19 bar true setoverprint Y 6 13 bar");
  EXPECT_EQ(kept_pages[0].pixel(5, 16, 4), (Inks{153, 102, 102, 255}));
}

// A shared trap lies above both colours, and so above an outline that lies between them.
TEST_F(Trapping, ASharedTrapTakesNoInkFromAnOutlineThatOverprints) {
  // The outline reaches one column beyond the upper bar on each side, so column 5 is outline and
  // trap at once.
  const std::string outline = "true setoverprint K 5 14 bar false setoverprint ",
                    upper = "0 .7 .9 .3 ink 6 13 bar";
  for (const std::string ground : {"0 .5 .8 .5 ink 0 19 bar ", "0 19 picture "}) {
    row("<< /SlidingTrapLimit .5 /ImageTrapPlacement /Center >> all " + ground + upper);
    std::vector<int> trap = kept_pages[0].pixel(5, 16, 4);
    // Column 4 is plain ground, so a difference means that column 5 does hold a trap.
    EXPECT_NE(trap, kept_pages[0].pixel(4, 16, 4)) << ground;
    row("<< /SlidingTrapLimit .5 /ImageTrapPlacement /Center >> all " + ground + outline + upper);
    // The outline adds its own solid black; the other three inks must stay those of the trap
    // without it.
    trap[3] = 255;
    EXPECT_EQ(kept_pages[0].pixel(5, 16, 4), trap) << ground;
  }
}

// A picture on a tinted ground would otherwise lose the ground's ink along its edge.
TEST_F(Trapping, NoTrapBesideAPictureTakesInkAway) {
  // Sums up the ink that traps add, as a page with no traps would pass the comparisons below.
  int added = 0;
  for (const std::string art :
       {".3 0 .8 0 ink 0 19 bar 6 13 picture ", "0 19 picture .3 0 .8 0 ink 6 13 bar "}) {
    for (const std::string placement : {"Spread", "Choke", "Center", "Normal"}) {
      row(art);
      // A copy, as the next row fills kept_pages anew.
      const KeptPage plain = kept_pages[0];
      row("<< /ImageTrapPlacement /" + placement + " >> all " + art);
      for (int x = 0; x < 20; ++x) {
        const std::vector<int> before = plain.pixel(x, 16, 4),
                               after = kept_pages[0].pixel(x, 16, 4);
        for (int ink = 0; ink < 4; ++ink) {
          EXPECT_GE(after[ink], before[ink]) << art << placement << " at " << x;
          added += after[ink] - before[ink];
        }
      }
    }
  }
  EXPECT_GT(added, 0);
}

// Paint in all process inks that overprints lets only spot colours show through.
TEST_F(Trapping, WhatAnOverprintingGroundHidesHasNoTraps) {
  const std::string gold = "[ /Separation /Gold /DeviceCMYK { 0 0 0 } ] setcolorspace .4 setcolor ";
  for (const std::string ground : {".5 .1 .9 .2 ink ", ".5 setgray "}) {
    // Runs the page with the ground either overprinting or knocking out what lies below, and gives
    // columns 4 to 15 of each plate. Both ways must look alike, traps included.
    const auto plates = [&](const std::string& overprint) {
      page(
          "/Trapping true /ProcessColorModel /DeviceCMYK /Separations true "
          "/SeparationColorNames [ /Gold ]",
          "<< >> all .3 .9 .2 .4 ink 0 19 bar " + overprint + " setoverprint " + ground +
              "2 17 bar false setoverprint " + gold + "8 12 bar");
      std::vector<std::vector<int>> rows;
      for (const KeptPage& plate : kept_pages) {
        rows.emplace_back();
        for (int x = 4; x < 16; ++x) rows.back().push_back(plate.pixel(x, 16)[0]);
      }
      return rows;
    };
    const std::vector<std::vector<int>> wanted = plates("false");
    EXPECT_EQ(wanted.size(), 5u);
    EXPECT_EQ(plates("true"), wanted) << ground;
  }
}

// As on joined plates, where a picture may leave the ink of one of them.
TEST_F(Trapping, WhatIsHiddenHasNoTrapsThoughOtherInksShowThroughWhatHidesIt) {
  const std::string inks = "[ /DeviceN [ /Cyan /Black ] /DeviceCMYK { 0 0 3 2 roll } ] ",
                    hidden = "true setoverprint /Cyan spot 2 9 bar ";
  // Each cover sets cyan to 0 and so removes the hidden bar, while the magenta ground, an ink that
  // it doesn't name, shows through. An image, a flat colour and a shading do this in turn.
  for (const std::string& cover :
       {inks + "setcolorspace gsave 20 32 scale " +
            image_dict(2, 1, 8, "/Decode [0 1 0 1] /DataSource <00330066>") + "image grestore ",
        inks + "setcolorspace 0 .3 setcolor 0 19 bar ",
        "<< /ShadingType 2 /Coords [0 0 20 0] /ColorSpace " + inks +
            "/Function << /FunctionType 2 /Domain [0 1] /N 1 /C0 [0 .3] /C1 [0 .6] >> >> "
            "shfill "}) {
    for (const std::string upper : {"K 6 13 bar", "6 13 picture"}) {
      const std::string rest = "true setoverprint " + cover + "false setoverprint " + upper;
      // The hidden bar ends at column 9, under the upper object; a trap that took up its cyan
      // would make the rows differ.
      EXPECT_EQ(row("<< >> all M 0 19 bar " + hidden + rest), row("<< >> all M 0 19 bar " + rest))
          << rest;
    }
  }
}

// Letters on a panel that replaces one ink of its ground: none of the rest of that comes back.
TEST_F(Trapping, TrapsHaveNoMoreOfAnInkThanShowsThroughAPanel) {
  const std::string flat = ".6 .5 .4 0 ink 0 19 bar ",
                    image =
                        "gsave 20 32 scale 1 1 8 matrix <99806600> false 4 colorimage grestore ";
  // The circles add a hundred objects at columns 21 to 29, clear of the bars and of the columns
  // that are read.
  const std::string crowded = "100 { 25 16 4 0 360 arc fill } repeat " + flat;
  for (const std::string& ground : {flat, crowded, image}) {
    for (const std::string letter : {"0 0 .9 0 ink ", ".9 0 0 0 ink ", ".9 0 .9 .3 ink "}) {
      for (const int panel_end : {17, 9}) {
        for (const std::string placement : {"Spread", "Choke", "Center"}) {
          // In this overprint mode inks of 0 leave what is below: cyan and yellow stay, while
          // magenta falls from about .5 to .2.
          const std::string art =
              ground + "true setoverprint true setoverprintmode 0 .2 0 .4 ink 2 " +
              std::to_string(panel_end) + " bar false setoverprint " + letter + "6 13 bar";
          row(art);
          const KeptPage plain = kept_pages[0];
          row("<< /ImageTrapPlacement /" + placement + " >> all " + art);
          int changed = 0;
          // Past the panel the ground's own magenta shows, so the columns near its ends are left
          // out. On the panel .2 * 255 = 51 is the most there may be.
          for (int x = 3; x < panel_end - 2; ++x) {
            EXPECT_LE(kept_pages[0].pixel(x, 16, 4)[1], 51) << art << placement << " at " << x;
            changed += kept_pages[0].pixel(x, 16, 4) != plain.pixel(x, 16, 4);
          }
          EXPECT_GT(changed, 0) << art << placement;
        }
      }
    }
  }
}

// By itself the panel's tint is lighter than the letter, and would make a dark rim in it.
TEST_F(Trapping, APanelThatOverprintsIsAsDarkAsItsGroundMakesIt) {
  using Inks = std::vector<int>;
  row("<< >> all .6 .5 .4 .8 ink 0 19 bar true setoverprint true setoverprintmode 0 .2 0 .3 ink "
      "2 17 bar false setoverprint .2 0 .9 0 ink 6 13 bar");
  // The letter is left as it was painted, .2 and .9 of 255, so the trap lies outside it.
  EXPECT_EQ(kept_pages[0].pixel(6, 16, 4), (Inks{51, 0, 229, 0}));
  // One pixel further the trap unites what meets there: cyan 153 of the ground, magenta 51 and
  // black 76 of the panel, yellow 229 of the letter.
  EXPECT_EQ(kept_pages[0].pixel(5, 16, 4), (Inks{153, 51, 229, 76}));
}

TEST_F(Trapping, InksAreAsTheDeviceDescribesThem) {
  auto details = [](const std::string& inks) {
    return "/TrappingDetails << /ColorantDetails << " + inks + " >> >>";
  };
  const std::string bars = "<< >> all" + kBars;
  // With a density of 1.2 yellow counts as the darker ink, and cyan spreads into the bar instead.
  EXPECT_EQ(row(bars, details("/Yellow << /NeutralDensity 1.2 >>")), "CCCCCCGGYYYYGGCCCCCC");
  EXPECT_EQ(row(bars, details("/Yellow << /ColorantType /Opaque >>")), "CCCCCCGGYYYYGGCCCCCC");
  EXPECT_EQ(row(bars, details("/Yellow << /ColorantType /Opaque >> "
                              "/Cyan << /ColorantType /Opaque >>")),
            row(bars));
  EXPECT_EQ(row(bars, details("/Cyan << /ColorantType /Transparent >>")), kUntrapped);
  // Printed last, it would cover the lettering.
  const std::string on_picture = "<< /ImageTrapPlacement /Normal >> all 0 19 picture K 6 13 bar";
  EXPECT_EQ(row(on_picture, details("/Cyan << /ColorantType /Opaque >>")), "CCCCCCKKKKKKKKCCCCCC");
  EXPECT_NE(row(on_picture), "CCCCCCKKKKKKKKCCCCCC");
  const std::string picture_on = "<< /ImageTrapPlacement /Normal >> all Y 0 19 bar 6 13 picture";
  EXPECT_EQ(row(picture_on, details("/Yellow << /ColorantType /Opaque >>")),
            "YYYYGGCCCCCCCCGGYYYY");

  const std::string tints = " all .8 0 .5 0 ink 0 19 bar .4 0 .6 0 ink 6 13 bar";
  auto trap_of = [&](const std::string& parameters) {
    row("<< /SlidingTrapLimit 1 " + parameters + " >>" + tints);
    return kept_pages[0].pixel(5, 16, 4);
  };
  // The trap takes the larger amount of each ink: .8 of cyan from the ground, .6 of yellow from
  // the bar.
  EXPECT_EQ(trap_of(""), (std::vector{204, 0, 153, 0}));
  // Yellow changes from .5 to .6, a fifth, which is below the limit of .5, so it stays at the
  // ground's 127.
  EXPECT_EQ(trap_of("/ColorantZoneDetails << /Yellow << /StepLimit .5 >> >>")[2], 127);
  // Yellow gets less than the bar's 153 while cyan keeps its 204, as the scaling is given for
  // yellow alone.
  const std::vector<int> scaled =
      trap_of("/ColorantZoneDetails << /Yellow << /TrapColorScaling 0 >> >>");
  EXPECT_TRUE(scaled[0] == 204 && scaled[2] < 153);
}

// Else wide traps would print over light letters.
TEST_F(Trapping, SpotColoursAreAsDarkAsTheyLook) {
  const auto bar = [](const std::string& name, const std::string& look, const std::string& place) {
    return "[ /Separation /" + name + " /DeviceCMYK { pop " + look +
           " } ] setcolorspace 1 setcolor " + place + " bar ";
  };
  // The same colour as a page of its own, for one plate of a joined job: painted in gray, where 0
  // is full ink, with its look given in spots.
  const auto plate = [](const std::string& name, const std::string& look, const std::string& art) {
    return "/spots [[" + look + " (" + name + ") 0]] def << /Separation /" + name +
           " >> setsystemparams 0 setgray " + art + " showpage ";
  };
  const std::string device =
      "/Trapping true /ProcessColorModel /DeviceCMYK /Separations true "
      "/SeparationColorNames [ /Navy /Light ] ";
  const std::string navy = "1 .8 0 .4";
  for (const std::string light : {"0 .25 1 0", "0 0 0 0", "0 0 0 .3"}) {
    // One page in four forms: as a composite, as a composite that reaches Light through another
    // name, as two joined plates, and as joined plates with that name.
    const std::string composite = bar("Navy", navy, "0 19") + bar("Light", light, "6 13"),
                      renamed = "<< /Pale [ /Light ] >> setcolorantmapping " +
                                bar("Navy", navy, "0 19") + bar("Pale", light, "6 13"),
                      end = "<< /Preseparation null >> setpagedevice",
                      ground = plate("Navy", navy, "0 19 bar 1 setgray 6 13 bar"),
                      joined = ground + plate("Light", light, "6 13 bar") + end,
                      joined_renamed = "<< /Pale [ /Light ] >> setcolorantmapping " + ground +
                                       plate("Pale", light, "6 13 bar") + end;
    for (const std::string& art : {composite, renamed, joined, joined_renamed}) {
      // Just the joined forms finish with end, so its presence tells whether the device has to
      // join plates.
      page(device + (art.ends_with(end) ? "/Preseparation << >>" : ""), "<< >> all " + art);
      ASSERT_GE(kept_pages.size(), 6u) << art;
      for (int x = 2; x < 18; ++x) {
        // The process inks take plates 0 to 3; Navy is 4 and Light is 5, as in
        // SeparationColorNames. Navy must leave columns 6 to 13 open, while Light covers 4 to 15,
        // its own eight columns and two more on each side.
        EXPECT_EQ(kept_pages[4].pixel(x, 16)[0] != 0, x < 6 || x > 13) << art << " at " << x;
        EXPECT_EQ(kept_pages[5].pixel(x, 16)[0] != 0, x > 3 && x < 16) << art << " at " << x;
      }
    }
  }
}

TEST_F(Trapping, APlateThatIsLeftOutIsTrappedAgainstAllTheSame) {
  page("/Trapping true /ProcessColorModel /DeviceCMYK /Separations true /SeparationOrder [/Yellow]",
       "<< >> all" + kBars);
  ASSERT_EQ(kept_pages.size(), 1u);
  // One plate goes out, yet its trap reaches column 4 and stops before 3, just as when the cyan
  // plate comes with it.
  EXPECT_EQ(kept_pages[0].pixel(4, 16)[0], 255);
  EXPECT_EQ(kept_pages[0].pixel(3, 16)[0], 0);
  // White lettering, for instance, on tins that are white already.
  const std::string device =
      "/Trapping true /ProcessColorModel /DeviceCMYK /Separations true /SeparationColorNames "
      "[ /Red /Light ] /SeparationOrder [ /Red ]";
  // The same art twice, as a composite and as two plates to be joined. The first string of a pair
  // is added to the device.
  const std::pair<std::string, std::string> kJobs[] = {
      {"",
       "[ /Separation /Red /DeviceCMYK { pop 0 .8 .8 0 } ] setcolorspace 0 19 bar "
       "[ /Separation /Light /DeviceCMYK { pop 0 0 0 0 } ] setcolorspace 6 13 bar"},
      {"/Preseparation << >>",
       "/spots [[0 .8 .8 0 (Red) 0] [0 0 0 0 (Light) 0]] def "
       "<< /Separation /Red >> setsystemparams 0 setgray 0 19 bar 1 setgray 6 13 bar showpage "
       "<< /Separation /Light >> setsystemparams 0 setgray 6 13 bar showpage "
       "<< /Preseparation null >> setpagedevice"},
  };
  for (const auto& [joins, job] : kJobs) {
    page(device + joins, "<< >> all " + job);
    ASSERT_GE(kept_pages.size(), 1u) << job;
    for (int x = 2; x < 18; ++x)
      EXPECT_EQ(kept_pages[0].pixel(x, 16)[0] != 0, x < 6 || x > 13) << job << " at " << x;
  }
}

// The transfer functions that make the film are no longer in force when a joined page goes out.
TEST_F(Trapping, JoinedNegativesHaveTheTrapsOfTheirPositives) {
  // begins and ends do nothing yet. cyan and yellow look them up when they run, so a case can
  // define them anew and change the state around each plate.
  run("/plate { << /Separation 3 -1 roll >> setsystemparams } def "
      "/cyan { /Cyan plate begins 0 setgray 0 19 bar 1 setgray 6 13 bar showpage ends } def "
      "/yellow { /Yellow plate begins 0 setgray 6 13 bar showpage ends } def "
      "/turned { { 1 exch sub } settransfer } def /ends { } def /begins { } def "
      "/paper { gsave initclip clippath 1 setgray fill grestore } def");
  // Paper that the first page paints is that of its own plates alone.
  const std::string covered = "YYYY..CCCCCCCC..YYYY", negative = "66662233333333226666",
                    joins = "/Preseparation << >>", pages = " cyan yellow cyan yellow ",
                    composite = "<< /Separation () >> setsystemparams paper" + kBars + "showpage ",
                    waits = "/EndPage { exch pop 2 eq }",
                    end = "<< /EndPage { pop pop true } >> setpagedevice";
  for (const auto& [program, device, wanted] :
       std::vector<std::tuple<std::string, std::string, std::vector<std::string>>>{
           {pages + composite, joins, {kTrapped, kTrapped, kTrapped}},
           {"turned erasepage" + pages + composite, joins, {negative, negative, negative}},
           {"turned /begins { paper } def" + pages + composite,
            joins,
            {covered, negative, negative}},
           {"/begins { turned paper } def /ends { { } settransfer } def" + pages +
                "/begins { } def erasepage " + composite,
            joins,
            {covered, negative, kTrapped}},
           {"turned erasepage cyan yellow " + end, joins + waits, {negative}},
           {"gsave turned 0 setgray clippath fill grestore" + kBars, "", {kTrapped}},
           {pages, joins, {kTrapped, kTrapped}},
       }) {
    // Several pages go out one after another here, and the default zone serves them all, whereas
    // one from settrapzone would be gone after setpagedevice.
    page(trapped(device),
         "<< /TsnDefaultZone true >> settrapparams << >> setpagedevice " + program);
    ASSERT_GE(kept_pages.size(), wanted.size()) << program;
    for (size_t i = 0; i < wanted.size(); ++i)
      EXPECT_EQ(letters(kept_pages[i]), wanted[i]) << program << " page " << i;
  }
}

TEST_F(Trapping, APageThatStaysIsTrappedAfresh) {
  // renderbands puts the page out and keeps it, so the white bar is painted on a page that has
  // been trapped before.
  row("<< >> all /#copies 2 def C 0 19 bar Y 6 13 bar 1 renderbands 2 renderbands "
      "/#copies 1 def 0 0 0 0 ink 6 9 bar");
  ASSERT_EQ(kept_pages.size(), 4u);
  for (size_t i = 0; i < 3; ++i) EXPECT_EQ(letters(kept_pages[i]), kTrapped);
  // Columns 4 and 5 are cyan again: the yellow beside them is gone, and a trap kept from the
  // earlier pages would still be green.
  EXPECT_EQ(letters(kept_pages[3]), "CCCCCC....YYYYGGCCCC");
}

TEST_F(Trapping, GrayAndRgbPagesStayAsTheyAre) {
  // With no plug-in to bind, these pages have to come out without one.
  host_services.bind_trapping_plugin = nullptr;
  for (const std::string device : {kGray, kRgb}) {
    EXPECT_EQ(page(device + " /Trapping true", "<< >> all" + kBars), page(device, kBars));
  }
}

TEST_F(Trapping, APageIsNeverPaintedInParts) {
  run("<< " + trapped() + " >> setpagedevice" + kBars);
  EXPECT_TRUE(run("paintpart").starts_with("VMerror"));
  EXPECT_EQ(said_, "%%[ Error: Cannot partial paint when using Seamfold ]%%\n");
}

TEST_F(Trapping, BothDialsRunToTheirEnd) {
  // Static, so that the callbacks can reach it without a capture.
  static std::string shown;
  progress_dials.open = [](std::string_view name, int, int, int) { shown += name; };
  progress_dials.position = [](int64_t at, int, int) { shown += " " + std::to_string(at); };
  progress_dials.close = [](int, int) { shown += ". "; };
  run("(%progress%) dup devmount pop << /DeviceType 9 /Enable true >> setdevparams");
  row("<< >> all 300 { C 0 1 bar } repeat");
  // The dials outlast the test, so they are emptied before other tests can call into these
  // functions.
  progress_dials = {};
  EXPECT_NE(shown.find("Trapping transfer 301 256 301. Trap generation 301 256 301. "), shown.npos)
      << shown;
}

TEST_F(Trapping, MemoryComesBack) {
  // Gives the bytes taken in each of the two pools, their size less what is free.
  auto in_use = [] {
    return std::pair(mm_pool_size(mm_pool_temp) - mm_pool_free_size(mm_pool_temp),
                     mm_pool_size(mm_pool_dl) - mm_pool_free_size(mm_pool_dl));
  };
  // A hundred overlapping circles, each one pixel right of the last and in the other colour, give
  // many edges to trap. The first renderbands comes before the measuring, so what is set up once
  // doesn't count as a loss.
  run("<< " + trapped() +
      " >> setpagedevice << /TrapWidth 1 >> all "
      "0 1 99 { dup 2 mod 0 eq { C } { Y } ifelse 16 4 0 360 arc fill } for 1 renderbands");
  const auto before = in_use();
  const size_t committed = mm_committed();
  run("9 { 1 renderbands } repeat");
  // Nine more rounds must leave both pools as full as the first did; anything kept each time would
  // add up.
  EXPECT_EQ(in_use(), before);
  EXPECT_EQ(mm_committed(), committed);
}

}  // namespace
}  // namespace rip
