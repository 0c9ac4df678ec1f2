// Which plates a page gives, and what is on them.
#include "core/graphics/gstate.h"
#include "core/halftone/halftone_state.h"
#include "core/halftone/halftone_table.h"
#include "core/separation/colorant_set.h"
#include "tests/separation/fixture.h"

namespace rip {
namespace {

using Inks = std::vector<int>;

TEST_F(PlatesTest, spotColoursGetPlatesForTheirPage) {
  const std::string device = details("/Add true");
  // Unused is only set as a colour space and never painted with, so it gets no plate, and neither
  // does None. Gold and Teal follow the process inks in the order in which they are first painted.
  EXPECT_EQ(plates(device,
                   "/Unused spot /All 1 ink 0 0 box /Gold 1 ink 20 0 box "
                   "[/DeviceN [/Cyan /Teal /None] /DeviceRGB {}] setcolorspace "
                   ".2 .4 1 setcolor 40 0 box"),
            "Cyan Magenta Yellow Black Gold Teal");
  // The box in All was painted before Gold and Teal had plates, yet it has to be solid on those as
  // well. A plate that is added late must take over what All has left on the page so far.
  EXPECT_EQ(inks_at(5, 5), Inks(6, 255));
  EXPECT_EQ(inks_at(25, 5), (Inks{0, 0, 0, 0, 255, 0}));
  // .2 * 255 = 51 goes to Cyan and .4 * 255 = 102 to Teal. The third tint, 1, belongs to None and
  // marks nothing.
  EXPECT_EQ(inks_at(45, 5), (Inks{51, 0, 0, 0, 0, 102}));
  // Added plates last for one page: Gold is not on the second page, where only Teal is painted.
  EXPECT_EQ(plates(device, "/Gold 1 ink gsave 0 0 box showpage grestore /Teal 1 ink 0 0 box"),
            "Cyan Magenta Yellow Black Gold Cyan Magenta Yellow Black Teal");
}

// With /Omit [/All] the blank plates are dropped, so the single name Gold shows two things at
// once: that the plate was added, and that the object has marked it.
TEST_F(PlatesTest, everyKindOfObjectAddsAndMarksItsPlate) {
  const std::string space = "[/Separation /Gold /DeviceGray {}] ";
  const std::string cell = "<< /PatternType 1 /TilingType 1 /BBox [0 0 9 9] /XStep 9 /YStep 9 ";
  for (const std::string& marks : {
           std::string("/Gold .5 ink 0 0 moveto 50 50 lineto stroke"),
           std::string("/Gold 1 ink 8 1 true matrix <f0> imagemask"),
           "/Gold spot " + image_dict(2, 1, 8, "/DataSource <0080>") + "image",
           "[/Indexed " + space + "1 <00ff>] setcolorspace 1 setcolor 0 0 box",
           "<< /ShadingType 2 /Coords [0 0 90 0] /ColorSpace " + space +
               "/Function << /FunctionType 2 /Domain [0 1] /N 1 >> >> shfill",
           cell + "/PaintType 1 /PaintProc { pop /Gold 1 ink 0 0 3 3 rectfill } >> "
                  "matrix makepattern setpattern 0 0 box",
           "[/Pattern " + space + "] setcolorspace 1 " + cell +
               "/PaintType 2 /PaintProc { pop 0 0 3 3 rectfill } >> matrix makepattern setcolor "
               "0 0 box",
       }) {
    // With two values per component the marks go through the screen that is set ahead of them,
    // which is another way onto the plate than the deeper samples of the default.
    for (const char* depth : {"", "/ValuesPerComponent 2"}) {
      EXPECT_EQ(
          plates(details("/Add true /Omit [/All]") + depth, "9 0 /dot load setscreen " + marks),
          "Gold")
          << marks << depth;
    }
  }
}

TEST_F(PlatesTest, coloursBeyondTheLimitAreMadeOfProcessInks) {
  // Tin is named by the device and counts toward the two extra inks. Gold takes the last place,
  // and Teal, which comes third, gets no plate.
  EXPECT_EQ(plates(details("/Add true /MaxExtraSpotColorants 2") + "/SeparationColorNames [/Tin]",
                   "/Gold 1 ink 0 0 box /Teal 1 ink 20 0 box"),
            "Cyan Magenta Yellow Black Tin Gold");
  // Teal at full tint is painted by its alternate colour, cyan 1 and magenta .5, which gives 255
  // and 127 (127.5 cut off). Its box leaves Tin and Gold at 0.
  EXPECT_EQ(inks_at(25, 5), (Inks{255, 127, 0, 0, 0, 0}));
}

// Each round paints in an ink with a new name, from 1 to 1100, and erases the page at once. No
// more than one added plate is in use at a time, so the count must not grow with the rounds.
TEST_F(PlatesTest, numbersOfAddedPlatesAreUsedAgain) {
  size_ = 12;
  page(details("/Add true /Omit [/All]"),
       "1 1 1100 { 9 string cvs 1 ink 0 0 box erasepage } for /Last 1 ink 0 0 box");
  // An assertion and not an expectation, since the next line reads the first plate and needs it to
  // be there.
  ASSERT_EQ(kept_pages.size(), 1u);
  EXPECT_EQ(kept_pages[0].color_name, "Last");
}

TEST_F(PlatesTest, anInkHasOnePlateHoweverOftenItIsNamed) {
  // Gold stands here once as a name and once as a string. Both mean the same ink, so one plate is
  // expected.
  const std::string named =
      kSeparated +
      std::string("/SeparationColorNames [/Cyan /Magenta /Yellow /Black /Gold (Gold)]");
  const std::string again = "/Gold addtoseparationcolornames (Cyan) addtoseparationcolornames";
  // The second program names Gold and Cyan again by operator, once as a name and once as a string.
  // The results must be those of the program that does nothing.
  for (const std::string& program : {std::string(" "), again}) {
    EXPECT_EQ(plates(named, program), "Cyan Magenta Yellow Black Gold");
    // The order also selects: Magenta, Yellow and Black are not in it and stay away. The second
    // Gold, a string, adds nothing.
    EXPECT_EQ(plates(named + "/SeparationOrder [/Gold /Cyan (Gold)]", program), "Gold Cyan");
    // Painting in Gold on a device that may add plates must find the one that was named and not
    // add another.
    EXPECT_EQ(
        plates(named + "/SeparationDetails << /Add true >>", program + " /Gold 1 ink 0 0 box"),
        "Cyan Magenta Yellow Black Gold");
  }
  // All stands for every plate and None for no plate, so naming them, by device key or by
  // operator, gives no plate of their own.
  EXPECT_EQ(plates(kSeparated + std::string("/SeparationColorNames [/All () /None]"),
                   "() addtoseparationcolornames /All addtoseparationcolornames"),
            "Cyan Magenta Yellow Black");
}

TEST_F(PlatesTest, operatorsNameInksUntilTheJobEnds) {
  const std::string add = "/Gold addtoseparationcolornames ", mark = "/Gold .4 ink 0 0 box";
  const std::string map = "<< /Gold [/Cyan /Magenta] >> setcolorantmapping ";
  // One device gives plates only to inks that are named, the other adds them when they are
  // painted. An ink named by operator has to come out alike on both.
  for (const std::string& device : {std::string(kSeparated), details("/Add true")}) {
    EXPECT_EQ(plates(device, add + mark), "Cyan Magenta Yellow Black Gold");
    EXPECT_EQ(inks_at(5, 5), (Inks{0, 0, 0, 0, 102}));
    // A mapped ink loses its plate, whichever comes first, the naming or the mapping. Its tint .4
    // goes in full to both targets, 102 and 102, where the alternate colour would have given 102
    // and 51.
    for (const std::string& program : {map + mark, add + map + mark, map + add + mark}) {
      EXPECT_EQ(plates(device, program), "Cyan Magenta Yellow Black");
      EXPECT_EQ(inks_at(5, 5), (Inks{102, 102, 0, 0})) << program;
    }
  }
  // Here the device itself names Gold, so its plate stays, though the mapping leaves it empty. The
  // second page shows that the mapping outlasts showpage. showpage also resets the matrix, so it
  // is set again to keep the box where inks_at looks.
  EXPECT_EQ(plates(kSeparated + std::string("/SeparationOrder [/Cyan /Magenta /Gold] "
                                            "/SeparationColorNames [/Gold]"),
                   map + mark + " showpage matrix setmatrix " + mark),
            "Cyan Magenta Gold Cyan Magenta Gold");
  EXPECT_EQ(inks_at(5, 5), (Inks{102, 102, 0, 102, 102, 0}));
  // The mapping works on a composite page as well, since Cyan and Magenta have channels there.
  page(kCmyk, map + mark);
  EXPECT_EQ(kept_pages[0].pixel(5, 5, 4), (Inks{102, 102, 0, 0}));
  // Without separations, naming Gold gives it no channel, so it is made of its alternate colour:
  // .4 cyan and .2 magenta, or 102 and 51.
  page(kCmyk, add + mark);
  EXPECT_EQ(kept_pages[0].pixel(5, 5, 4), (Inks{102, 51, 0, 0}));
  // Tints add up, and process inks are moved as well.
  page(kSeparated, map +
                       "[/DeviceN [/Cyan /Gold] /DeviceCMYK {0 0}] setcolorspace .2 .4 setcolor "
                       "0 0 box << /Yellow [/Black] >> setcolorantmapping "
                       "0 0 .2 .4 setcmykcolor 20 0 box");
  // Cyan has .2 of its own and .4 moved from Gold, together .6 or 153. Magenta has only the .4
  // from Gold, or 102.
  EXPECT_EQ(inks_at(5, 5), (Inks{153, 102, 0, 0}));
  // The yellow of .2 joins the black of .4 on the Black plate, .6 or 153, and nothing is left on
  // Yellow.
  EXPECT_EQ(inks_at(25, 5), (Inks{0, 0, 0, 153}));

  // They hold on every device that the job asks for, as drivers do for each page.
  const std::string next = "<< /PageSize [95 96] >> setpagedevice matrix setmatrix ";
  const std::string marks = "/Gold .4 ink 0 0 box /Teal 1 ink 20 0 box";
  // Teal is named and Gold mapped below two saves, and two changes of page device follow before
  // anything is painted. Neither may drop what the operators have set.
  EXPECT_EQ(plates(kSeparated, "save pop save pop /Teal addtoseparationcolornames " + map + next +
                                   next + marks),
            "Cyan Magenta Yellow Black Teal");
  EXPECT_EQ(inks_at(5, 5), (Inks{102, 102, 0, 0, 0}));
  EXPECT_EQ(inks_at(25, 5), (Inks{0, 0, 0, 0, 255}));
  // The same marks in the next job find neither the name nor the mapping. Teal has no plate again,
  // and Gold is made of cyan and magenta, 102 and 51.
  EXPECT_EQ(plates(kSeparated, marks), "Cyan Magenta Yellow Black");
  EXPECT_EQ(inks_at(5, 5), (Inks{102, 51, 0, 0}));

  // A shop has more customers with names of their own for its inks than a page has inks.
  EXPECT_EQ(plates(details("/Add true"),
                   "<< 0 1 2999 { 10 string cvs cvn [ /House ] } for >> setcolorantmapping "
                   "(2998) cvn .4 ink 0 0 box /Teal 1 ink 20 0 box"),
            "Cyan Magenta Yellow Black House Teal");
  // 2998 is one of 3000 names that are mapped to House. Only the painted one matters, and its .4
  // arrives on the House plate as 102.
  EXPECT_EQ(inks_at(5, 5), (Inks{0, 0, 0, 0, 102, 0}));

  // A device that was there before the job has what it had.
  run("<< /ProcessColorModel /DeviceCMYK /Separations true /PageSize [96 96] >> setpagedevice");
  // The first job adds Gold, removes Cyan and maps Magenta between a save and its restore. The
  // second does nothing but show a page, and it must see the device as it was before the first.
  for (const char* job : {"/Gold addtoseparationcolornames /Cyan removefromseparationcolornames "
                          "<< /Magenta [/Black] >> setcolorantmapping showpage",
                          "showpage"}) {
    // Cleared for each job, so that the checks below see only the plates of the second one.
    kept_pages.clear();
    run(std::string("save ") + job + " restore");
  }
  // Four plates, the first of them Cyan: Gold is gone again and the removed ink is back.
  ASSERT_EQ(kept_pages.size(), 4u);
  EXPECT_EQ(kept_pages[0].color_name, "Cyan");
}

// A proof has no channel for a shop's own inks, and what is printed in them must not be missing
// there.
TEST_F(PlatesTest, aMappingToInksThatACompositePageLacksLeavesItsColours) {
  // One box or bar for each way to ask for a colour: CMYK, gray, RGB, three Separation spaces, and
  // last a yellow bar that overprints some of the others. Each could lose ink if a mapping moved
  // it to a name without a channel.
  const std::string marks =
      "0 .4 1 .2 setcmykcolor 0 0 box .4 setgray 20 0 box .2 .4 .8 setrgbcolor 40 0 box "
      "/Gold .6 ink 60 0 box [/Separation /Yellow /DeviceCMYK {0 0 3 -1 roll 0}] setcolorspace "
      ".4 setcolor 0 20 box [/Separation /Rust /DeviceCMYK {dup dup .4 mul 0 4 1 roll}] "
      "setcolorspace "
      "1 setcolor 20 20 box true setoverprint 0 0 .6 0 setcmykcolor 0 25 90 10 rectfill ";
  // The two gray pages are the Yellow and the Black plate of one job, to be joined into a
  // composite page. The name waits on the stack and `3 -1 roll` lifts it above the key. Setting
  // /Preseparation to null at the end stops the joining.
  const std::string joined = "/Preseparation << >> ",
                    plate = "<< /Separation 3 -1 roll >> setsystemparams .4 setgray ",
                    two_plates = "/Yellow " + plate + "0 0 box showpage /Black " + plate +
                                 "matrix setmatrix 5 5 box showpage "
                                 "<< /Preseparation null >> setpagedevice ";
  // The three procedures turn gray, RGB and CMYK into six inks. Gray .4 becomes 0 0 0 .6 0 0, RGB
  // becomes its complement followed by three zeros, and CMYK gets two zeros behind it.
  const std::string six =
      "/ProcessColorModel /DeviceN /InterleavingStyle 2 /CalibrationColorModel /DeviceCMYK "
      "/SeparationColorNames [/Cyan /Magenta /Yellow /Black /Orange /Green] /CustomConversions "
      "[{1 exch sub 0 0 0 4 -1 roll 0 0} {3 {1 exch sub 3 1 roll} repeat 0 0 0} {0 0}] ";
  for (const std::string& device : {std::string(kCmyk), std::string(kRgb), std::string(kGray),
                                    kCmyk + std::string(" /SeparationColorNames [/Gold] "), six}) {
    // `/Yellow [/Magenta /Gelb]` is the mixed case on the CMYK devices: one target has a channel
    // and the other has none. The mapping must then be left out as a whole, and not move half of
    // the ink to Magenta.
    for (const char* mapping :
         {"/Yellow [/Gelb]", "/Black [/Braun] /Gray [/Braun]", "/Yellow [/Magenta /Gelb]",
          "/Gold [/Ocker] /Red [/Rot]", "/Rust [/Red]"}) {
      const std::string map = "<< " + std::string(mapping) + " >> setcolorantmapping ";
      // The page without the mapping is the measure. The whole rasters must agree, so any mark
      // that is lost or moved shows up, wherever it lies.
      EXPECT_EQ(page(device, map + marks), page(device, marks)) << device << mapping;
      if (device == six) continue;
      EXPECT_EQ(page(device + joined, map + two_plates), page(device + joined, two_plates))
          << device << mapping;
    }
  }
  // One that takes more channels has one for the ink, from the first object on.
  page(kCmyk + std::string(" /SeparationDetails << /Add true >> /RasterDetails << /ColorModel "
                           "/DeviceCMYK /Colorants [/Cyan /Magenta /Yellow /Black] /LeftOut [] >>"),
       "<< /Yellow [/Gelb] >> setcolorantmapping 0 .2 .4 0 setcmykcolor 0 0 box "
       "/Gelb .6 ink 20 0 box");
  // The first box is painted before Gelb is used as a colour, yet its yellow of .4 is already in
  // the fifth channel as 102, and the yellow channel is 0.
  EXPECT_EQ(kept_pages.at(0).pixel(5, 5, 5), (Inks{0, 51, 0, 0, 102}));
}

TEST_F(PlatesTest, blankPlatesAreLeftOutByName) {
  // Gold is painted with a tint of 0, so its plate is added but stays blank. Magenta is the only
  // ink that marks the page.
  const std::string marks = "/Gold 0 ink 0 0 box 0 1 0 0 setcmykcolor 20 0 box";
  // Being named is not enough to be left out: Magenta has a mark and stays. Yellow, Black and Gold
  // are blank but not named, so they stay as well.
  EXPECT_EQ(plates(details("/Add true /Omit [/Cyan (Magenta)]"), marks),
            "Magenta Yellow Black Gold");
  // ExtraSpot speaks for the added inks. The blank Gold goes, while Cyan, Yellow and Black are
  // blank process plates and remain.
  EXPECT_EQ(plates(details("/Add true /Omit [/ExtraSpot]"), marks), "Cyan Magenta Yellow Black");
  const std::string slugs =
      "/BeginPage { pop /All 1 ink 50 50 box } "
      "/EndPage { exch pop 2 ne /All 1 ink 70 70 box }";
  // The boxes that BeginPage and EndPage paint in All are on every plate, but they do not make a
  // plate count as marked. Only Magenta has a mark of the job itself.
  EXPECT_EQ(plates(details("/Omit [/All]") + slugs, marks), "Magenta");
  // A page with nothing but the device's own marks gives no plates at all.
  EXPECT_EQ(plates(details("/Omit [/All]") + slugs, ""), "");
}

// A letterhead or an underbase, say: below and above letters in black alone.
TEST_F(PlatesTest, aGrayPageHasThePlatesOfWhatTheDevicePaints) {
  // The device paints Tin and some cyan before the page and Gold after it. EndPage gets a reason
  // code on top of the page count and answers true unless the code is 2, which means that the
  // device is being given up; then neither the box nor a page comes.
  const std::string device =
      kSeparated + std::string(
                       "/SeparationColorNames [/Tin /Gold /Bare] /BeginPage { pop /Tin 1 ink 50 50 "
                       "box 1 0 0 0 setcmykcolor 90 90 box 0 setgray } "
                       "/EndPage { exch pop 2 ne dup { /Gold 1 ink 70 70 box } if } "
                       "/SeparationDetails << /SeparationStyle 1 /Omit [");
  const std::string text = " 0 setgray 0 0 box ";
  const std::string plate_of = "<< /Separation 3 -1 roll >> setsystemparams" + text;
  // Bare is named but never painted, so no row has it. The cyan of BeginPage brings no Cyan plate
  // to a gray page either. Tin and Gold go with a page named Black but not with one named Cyan,
  // and a paintpart in the middle changes nothing.
  const struct {
    std::string omit, marks, plates;
  } kPages[] = {
      {"", text, "Black Tin Gold"},
      {"", text + "paintpart" + text, "Black Tin Gold"},
      {"/Gold /Black", text, "Black Tin"},
      {"/Black", "", ""},
      {"", "(Black) " + plate_of, "Separations-1 Tin Gold"},
      {"", "(Cyan) " + plate_of, "Separations-1"},
  };
  for (const auto& [omit, marks, expected] : kPages) {
    page(device + omit + "] >>", marks);
    // paintpart hands out rasters with a PrintPage of 0. They are dropped here, since they would
    // repeat the names of the finished plates.
    std::erase_if(kept_pages, [](KeptPage& kept) { return kept.parameters["PrintPage"] == 0; });
    std::string names;
    for (const KeptPage& plate : kept_pages) names += (names.empty() ? "" : " ") + plate.color_name;
    EXPECT_EQ(names, expected) << omit << marks;
    // The system parameter outlives the page, so it is set back after each row. Otherwise the next
    // page would be taken for a plate of the same ink.
    run("<< /Separation () >> setsystemparams");
  }
}

// Whether its file is separated or not. The page in colour behind it has all.
TEST_F(PlatesTest, noBarePlatesAreJoinedToThoseOfTheJob) {
  const std::string named = "<< /Separation (Black) >> setsystemparams ";
  // Swaps light and dark, as for a negative. Rows that use it also paint the page bare, with a
  // white fill or with erasepage, before or after the mark.
  const std::string turned = "{1 exch sub} settransfer ";
  // The rows differ in how the page tells its ink: not at all, by a negative transfer, by a screen
  // at 45 degrees, or by name. Two of them show two gray pages before joining ends.
  const struct {
    std::string tell, plates;
  } kPages[] = {{"", "Black"},
                {turned + "clippath 1 setgray fill ", "Black"},
                {turned + "erasepage 0 setgray 0 0 box showpage erasepage ", "Black Black"},
                {"85 45 {pop} setscreen ", "Black"},
                {named, "Black"},
                {"<< /Separation (Magenta) >> setsystemparams ", "Magenta"},
                {named + "0 setgray 0 0 box showpage << /Separation (Gold) >> setsystemparams ",
                 "Black Gold"}};
  for (const auto& [tell, expected] : kPages) {
    // The gray pages come while plates are being joined, and the colour page after that has ended.
    // The joined page may bring only the inks that the job gave, while the page behind it brings
    // all four process plates, even the three blank ones.
    EXPECT_EQ(plates(details("/Add true /SeparationStyle 1") + " /Preseparation << >> ",
                     tell + "0 setgray 0 0 box showpage << /Preseparation null >> setpagedevice "
                            "1 0 0 0 setcmykcolor 0 0 box"),
              expected + " Cyan Magenta Yellow Black");
    // Takes the ink's name away again, or the next row would start as a plate of Magenta or Gold.
    run("<< /Separation () >> setsystemparams");
  }
  // Behind a gray page of a negative, black leaves the other inks of a page in colour alone, too.
  EXPECT_EQ(plates(details("/SeparationStyle 1 /Omit [/All]") + "/Preseparation << >> ",
                   turned + "erasepage 0 setgray 0 0 box showpage "
                            "0 setgray 0 0 box 1 0 0 0 setcmykcolor 20 0 box"),
            "Black Cyan Black");
  // The last sheet goes out when the job has ended.
  EXPECT_EQ(
      plates(details("/SeparationStyle 1") + "/Preseparation << >> /EndPage { exch pop 2 eq }",
             "0 setgray 0 0 box showpage << /EndPage { exch pop 2 ne } /Preseparation null >> "
             "setpagedevice "
             "1 0 0 0 setcmykcolor 0 0 box"),
      "Black Cyan Magenta Yellow Black");
}

// Drawing programs put them on every page.
TEST_F(PlatesTest, registerMarksNeedNoFurtherPlate) {
  // The register mark in All lies on every plate but must not by itself keep one that is otherwise
  // blank. It adds at most Black. Only in the last row, where nothing else is on the page, do all
  // plates come, the named Tin included.
  const struct {
    const char *marks, *plates;
  } kPages[] = {
      {"0 setgray 0 0 box", "Black"},
      {"/Gold 1 ink 0 0 box", "Black Gold"},  // where text in All is black
      {"0 .5 0 0 setcmykcolor 0 0 box", "Magenta Black"},
      {"", "Cyan Magenta Yellow Black Tin"},
  };
  const std::string device = details("/Add true /Omit [/All]") + "/SeparationColorNames [/Tin]";
  const std::string all = " /All 1 ink 20 20 moveto 30 20 lineto stroke ";
  for (const auto& [marks, expected] : kPages) {
    EXPECT_EQ(plates(device, all + marks), expected);
    // The marks of the job may come before or after the one in All, and the choice of plates must
    // not depend on it.
    EXPECT_EQ(plates(device, marks + all), expected);
  }
  // Black is not in the order, so it is not given even though All was painted. Cyan is in it but
  // has only the register mark, and goes as blank.
  EXPECT_EQ(plates(device + " /SeparationOrder [/Cyan /Tin]", all + "/Tin 1 ink 0 0 box"), "Tin");
}

TEST_F(PlatesTest, partialPaintsChangeNoPlate) {
  const std::string device = details("/Add true /Omit [/All]");
  // The same job with or without paintpart in two places. After the first part a yellow box of .5
  // comes that overlaps the one in Gold, so Yellow gets its first mark of its own only when a part
  // is already out.
  auto job = [](const std::string& part) {
    return "/Gold 1 ink 0 0 box /All 1 ink 30 0 box" + part + "0 0 .5 0 setcmykcolor 5 5 box" +
           part;
  };
  const Bytes8 whole = page(device, job(" "));
  page(device, job(" paintpart "));
  std::erase_if(kept_pages, [](KeptPage& kept) { return kept.parameters["PrintPage"] == 0; });
  // Cyan and Magenta have nothing but the box in All and are left out, after two parts as on a
  // page painted in one go.
  ASSERT_EQ(kept_pages.size(), 3u);  // Yellow, Black and Gold
  Bytes8 parts;
  for (const KeptPage& kept : kept_pages) {
    const Bytes8 plate = kept.raster();
    parts.insert(parts.end(), plate.begin(), plate.end());
  }
  // The rasters of the finished plates, one behind the other, must equal what page() returned for
  // the undivided job.
  EXPECT_EQ(parts, whole);
  // Once a part has been painted it is too late for a new plate, so an ink that would need one
  // ends the job with VMerror.
  EXPECT_EQ(error_of(device, "0 0 box paintpart /Gold 1 ink 0 0 box"), "VMerror");
}

TEST_F(PlatesTest, proofsShowSomeOfTheInks) {
  const std::string marks = ".2 .4 .6 .8 setcmykcolor 0 0 box /All 1 ink 20 0 box";
  const std::string style = std::string(kCmyk) + " /SeparationDetails << /SeparationStyle ";
  // Style 2 gives one composite raster for each ink, with the other three channels empty. The
  // second shows Magenta alone: .4 or 102, and 255 where All was painted.
  EXPECT_EQ(plates(style + "2 >>", marks), "Cyan Magenta Yellow Black");
  EXPECT_EQ(kept_pages[1].pixel(5, 5, 4), (Inks{0, 102, 0, 0}));
  EXPECT_EQ(kept_pages[1].pixel(25, 5, 4), (Inks{0, 255, 0, 0}));
  // Style 3 adds one ink with each proof. The third has cyan, magenta and yellow, 51, 102 and 153,
  // and not yet the black of .8.
  EXPECT_EQ(plates(style + "3 >>", marks),
            "Progressive-1 Progressive-2 Progressive-3 Progressive-4");
  EXPECT_EQ(kept_pages[2].pixel(5, 5, 4), (Inks{51, 102, 153, 0}));
  plates(
      "/ProcessColorModel /DeviceCMYK /InterleavingStyle 3 /ValuesPerComponent 2 "
      "/SeparationDetails << /SeparationStyle 2 >>",
      marks);
  // Here each channel is a plane of its own. The cyan plane of the Magenta proof must be zero
  // throughout, while its magenta plane must not.
  EXPECT_EQ(kept_pages[1].raster(0), Bytes8(kept_pages[1].raster(0).size()));
  EXPECT_NE(kept_pages[1].raster(1), kept_pages[1].raster(0));
}

TEST_F(PlatesTest, rastersWithSeveralChannelsCanBePaintedInParts) {
  // Five inks in one raster: gray g becomes 0 0 0 1-g 0, RGB gets two zeros behind it and CMYK
  // one.
  const std::string inks =
      "/ProcessColorModel /DeviceN /SeparationColorNames [/Cyan /Magenta /Yellow /Black /Orange] "
      "/CustomConversions [{1 exch sub 0 0 0 4 -1 roll 0} {0 0} {0}] ";
  // The first device gives all inks in one raster, the second a raster with several channels for
  // each plate. Both have to carry what was painted over into the next part.
  for (const std::string& device :
       {inks + "/InterleavingStyle 2", details("/SeparationStyle 1") + "/InterleavingStyle 2"}) {
    const std::string first = ".2 .4 .6 .8 setcmykcolor 5 5 50 50 rectfill ";
    // Overlaps the first square between 30 and 55. There the new colour must replace inks that
    // were painted before the part went out.
    const std::string second = "0 .5 0 0 setcmykcolor 30 30 50 50 rectfill";
    const Bytes8 whole = page(device, first + second);
    page(device, first + "paintpart " + second);
    std::erase_if(kept_pages, [](KeptPage& kept) { return kept.parameters["PrintPage"] == 0; });
    Bytes8 parts;
    for (const KeptPage& kept : kept_pages) {
      const Bytes8 raster = kept.raster();
      parts.insert(parts.end(), raster.begin(), raster.end());
    }
    EXPECT_EQ(parts, whole) << device;
  }
}

// In a proof of its own, and in the last one of those that go on.
TEST_F(PlatesTest, anInkWithoutAChannelIsShownInOthers) {
  const std::string marks =
      "true setoverprint .2 0 0 0 setcmykcolor 0 0 box /Gold .4 ink 0 0 box 20 0 box";
  // Gold at .4 is shown as .4 cyan and .2 magenta, which is 102 and 51, or 153 and 204 in RGB as
  // light. Over the cyan of .2, overprinting adds up to .6: 153 in CMYK, and 255 - 153 = 102 in
  // red.
  const struct {
    const char* model;
    Inks alone, overprinted;
  } kRasters[] = {{"CMYK", {102, 51, 0, 0}, {153, 51, 0, 0}},
                  {"RGB", {153, 204, 255}, {102, 204, 255}}};
  for (const auto& [model, alone, overprinted] : kRasters) {
    for (const char* arrangement : {"2", "3", "4"}) {
      const std::string device = "/Separations true /ProcessColorModel /Device" +
                                 std::string(model) + " /InterleavingStyle " + arrangement +
                                 " /SeparationColorNames [/Gold] /SeparationDetails "
                                 "<< /Omit [/All] /SeparationStyle ";
      const int channels = int(alone.size());
      // Reads the last raster in the form in which its channels are kept: together in each pixel
      // for arrangement 2, otherwise one plane at a time.
      auto last_page = [&](int x) {
        if (*arrangement == '2') return kept_pages.back().pixel(x, 5, channels);
        Inks inks;
        for (int plane = 0; plane < channels; ++plane) {
          const int sample = kept_pages.back().pixel(x, 5, 1, plane)[0];
          // The planes of arrangement 4 read the other way round in RGB, so they are turned back
          // to light before they are compared with the table.
          inks.push_back(*arrangement == '4' && channels == 3 ? 255 - sample : sample);
        }
        return inks;
      };
      // In style 2 the last proof is Gold's own, so the cyan under it must not show at x = 5.
      EXPECT_TRUE(plates(device + "2 >>", marks).ends_with(" Gold"));
      EXPECT_EQ(last_page(5), alone) << device;
      plates(device + "3 >>", marks);
      // In style 3 the last proof holds all inks. At x = 5 Gold lies over cyan and the two add up,
      // while at x = 25 it is by itself.
      EXPECT_EQ(last_page(5), overprinted) << device;
      EXPECT_EQ(last_page(25), alone) << device;
    }
  }
}

// A device that takes only colour gets its plates in that.
TEST_F(PlatesTest, platesComeInTheRastersOfTheirDevice) {
  const std::string marks = ".2 .4 .6 .8 setcmykcolor 0 0 box";
  const std::string device =
      "/ProcessColorModel /DeviceCMYK /Separations true /InterleavingStyle 2 "
      "/SeparationDetails << /SeparationStyle 1 /Add true >> ";
  EXPECT_EQ(plates(device, marks + " /Gold .4 ink 20 0 box"), "Cyan Magenta Yellow Black Gold");
  // Each plate is a CMYK raster with its ink in the black channel. Here it is the Magenta plate
  // with .4, or 102.
  EXPECT_EQ(kept_pages[1].pixel(5, 5, 4), (Inks{0, 0, 0, 102}));
  EXPECT_EQ(kept_pages[4].pixel(25, 5, 4), (Inks{0, 0, 0, 102}));
  const std::string rgb =
      "/RasterDetails << /ColorModel /DeviceRGB /Colorants [/Red /Green /Blue] /LeftOut [] >> ";
  EXPECT_EQ(plates(device + rgb, marks), "Cyan Magenta Yellow Black");
  // In RGB the plate is drawn in gray light: yellow .6 is 153 of ink, and 255 - 153 = 102 in each
  // channel.
  EXPECT_EQ(kept_pages[2].pixel(5, 5, 3), (Inks{102, 102, 102}));
  const std::string gray =
      "/ProcessColorModel /DeviceGray /InterleavingStyle 2 /SeparationDetails "
      "<< /SeparationStyle 0 >> ";
  EXPECT_EQ(plates(gray + rgb, ".2 setgray 0 0 box"), "Gray");
  // A gray of .2 is light already, so 51 goes into all three channels unturned.
  EXPECT_EQ(kept_pages[0].pixel(5, 5, 3), (Inks{51, 51, 51}));
}

// The dictionary is left open on purpose. Tests add an entry for each colorant and close it with
// `>> sethalftone`.
const std::string kLayout = "<< /HalftoneType 5 /Separations true /Default screen ";

TEST_F(PlatesTest, aHalftoneNamesThePlates) {
  // The colorants that have a screen get a plate, and Magenta has no entry. Yellow has a name in
  // place of a screen, which sends its ink to the Gold plate, so the yellow of .4 is read there as
  // 102.
  EXPECT_EQ(plates(kSeparated, kLayout + "/Gold screen /Black screen /Cyan screen /Yellow /Gold "
                                         ">> sethalftone 0 0 .4 0 setcmykcolor 0 0 box"),
            "Cyan Black Gold");
  EXPECT_EQ(inks_at(5, 5), (Inks{0, 0, 102}));
  // Without separations the same kind of halftone leaves the page a single raster.
  EXPECT_EQ(plates(kCmyk, kLayout + "/Cyan screen >> sethalftone"), "Composite");
}

TEST_F(PlatesTest, sheetsAddMovedColorants) {
  const std::string layout = kLayout +
                             "/Cyan [[0 0 7] [37 20 7]] at /Magenta [[-3 -35 7]] at "
                             "/Black [[0 0 2]] at >> sethalftone ";
  // The sheets must be the same with ample band memory and with 4 KB, which is less than the 96 *
  // 96 = 9216 samples of one sheet. Moved marks then have to arrive far from where they were
  // painted.
  for (int kilobytes : {8192, 4}) {
    boot_settings.band_memory = size_t(kilobytes) * 1024;
    EXPECT_EQ(plates(kSeparated, layout + ".2 .4 0 1 setcmykcolor 10 30 40 40 rectfill"),
              "Separations-1 Separations-2");
    EXPECT_EQ(inks_at(10, 30), (Inks{255, 51}));
    // Cyan of .2 and magenta of .4 meet here on the second sheet and add up to .6 or 153. The
    // magenta comes from the row 35 further up.
    EXPECT_EQ(inks_at(10, 65), (Inks{255, 153}));
    // The second copy of cyan is moved by 37 columns and 20 rows, so the corner at (10, 30) lands
    // at (47, 10). One column further left is still bare.
    EXPECT_EQ(inks_at(47, 10), (Inks{0, 51}));
    EXPECT_EQ(inks_at(46, 10), (Inks{0, 0}));
    // The magenta copy alone, moved 3 columns to the left, reads .4 or 102.
    EXPECT_EQ(inks_at(7, 95), (Inks{0, 102}));

    page(kSeparated + std::string("/ValuesPerComponent 2"),
         layout + "1 1 0 0 setcmykcolor 10 30 40 40 rectfill");
    // The far edges 50 and 70 belong to the square, since a fill paints every pixel that it
    // touches.
    auto in_square = [](int x, int y) { return x >= 10 && x <= 50 && y >= 30 && y <= 70; };
    for (int y = 0; y < size_; ++y) {
      for (int x = 0; x < size_; ++x) {
        // A pixel is inked if it lies in the square or if taking back one of the two moves puts it
        // there: (47, 10) goes back to (10, 30). With both inks solid, overlaps make no
        // difference.
        ASSERT_EQ(kept_pages[1].ink(x, y),
                  in_square(x, y) || in_square(x - 37, y + 20) || in_square(x + 3, y - 35));
      }
    }
  }
  // Column 1 moved by -3 and column 70 moved by 37 lie outside the 96 columns, and the page fails
  // instead of losing the marks.
  EXPECT_EQ(error_of(kSeparated, layout + "1 1 box showpage"), "rangecheck");
  EXPECT_EQ(error_of(kSeparated, layout + "70 1 box showpage"), "rangecheck");
}

TEST_F(PlatesTest, aBackgroundTakesOnlyItsOwnMarks) {
  // Slug is placed on both the sheet of Cyan and that of Black, and is marked as background. Its
  // bar of .2 is painted before each test's own marks.
  const std::string layout = kLayout +
                             "/Cyan [[0 0 1]] at /Black [[0 0 2]] at "
                             "/Slug [[0 0 1] [0 0 2]] at dup /Background true put "
                             ">> sethalftone /Slug .2 ink 0 0 40 10 rectfill ";
  // The sheet of Black has only the bar of Slug on it. Background does not count as a mark, so
  // that sheet is blank and is left out.
  EXPECT_EQ(plates(details("/Omit [/All]"), layout + ".4 0 0 0 setcmykcolor 0 0 box"),
            "Separations-1");
  // The cyan of .4 adds to the bar of .2: .6 or 153.
  EXPECT_EQ(inks_at(5, 5), Inks{153});
  page(kSeparated, layout + "/All .4 ink 0 0 box");
  // All reaches Cyan and Black but not the background. Had it also set Slug to .4, the two would
  // add up to 204.
  EXPECT_EQ(inks_at(5, 5), (Inks{153, 153}));
  // A background ink cannot share a colour space with another ink.
  EXPECT_EQ(
      error_of(kSeparated, layout + "[/DeviceN [/Slug /Cyan] /DeviceGray {pop}] setcolorspace"),
      "rangecheck");
}

TEST_F(PlatesTest, aDeviceMayInsistOnItsPlates) {
  // The job asks for a gray composite, for one ink and for blank plates to go. None of this may
  // take effect, so all four plates come although the page is empty.
  EXPECT_EQ(plates(kSeparated + std::string("/OverrideSeparations true"),
                   "<< /Separations false /ProcessColorModel /DeviceGray /SeparationOrder [/Cyan] "
                   "/SeparationDetails << /Omit [/All] >> >> setpagedevice"),
            "Cyan Magenta Yellow Black");
}

TEST_F(PlatesTest, inksThatAreNamedLaterComeBehindTheOrderedOnes) {
  const std::string device = kSeparated + std::string(
                                              "/SeparationColorNames [/Tin] "
                                              "/SeparationOrder [/Tin /Black /Cyan] ");
  const std::string gold = "/Gold addtoseparationcolornames ",
                    named = "<< /SeparationColorNames [/Gold] >> setpagedevice matrix setmatrix ",
                    mark = "/Gold .4 ink 0 0 box ";
  // Magenta is a process ink that the order leaves out, and naming it does not bring it back. Gold
  // is new to the device and goes behind the ordered plates.
  EXPECT_EQ(plates(device, gold + "/Magenta addtoseparationcolornames " + mark),
            "Tin Black Cyan Gold");
  EXPECT_EQ(inks_at(5, 5).back(), 102);
  // The new list takes the place of the old one, so Tin is no longer an ink and drops out of the
  // order. Gold is named but not ordered, and comes last.
  EXPECT_EQ(plates(device, named + mark), "Black Cyan Gold");
  EXPECT_EQ(inks_at(5, 5).back(), 102);
  // Of the ordered inks only Tin exists in RGB, and the three process plates come ahead of it.
  EXPECT_EQ(plates(device, "<< /ProcessColorModel /DeviceRGB >> setpagedevice "),
            "Red Green Blue Tin");
  // A device that insists on its plates makes the ink of those.
  EXPECT_EQ(plates(kSeparated + std::string("/OverrideSeparations true"),
                   gold + "/Black removefromseparationcolornames " + mark),
            "Cyan Magenta Yellow Black");
  // Gold gets no plate and Black keeps its own, so .4 of Gold is made of cyan .4 and magenta .2.
  EXPECT_EQ(inks_at(5, 5), (Inks{102, 51, 0, 0}));
}

TEST_F(PlatesTest, theDeviceOrTheUserMayRejectPreseparatedPages) {
  // A gray page with its screen at 15 degrees, an angle that stands for cyan, is taken for a plate
  // of a separated job.
  const std::string cyan = " save pop 60 15 /dot load setscreen .5 setgray 0 0 box showpage";
  const std::string rejects = "<< /RejectPreseparatedJobs true >> ";
  // The device key and the user parameter must each be enough to refuse the page. The last check
  // runs it without either, so the refusal comes from them and not from the page.
  EXPECT_EQ(error_of("", rejects + "setpagedevice" + cyan), "configurationerror");
  EXPECT_EQ(error_of("", rejects + "setuserparams" + cyan), "configurationerror");
  EXPECT_EQ(error_of("", cyan), "");
}

TEST_F(PlatesTest, aPreseparatedPageHasTheScreenOfItsInk) {
  // Only Cyan has an angle that overrides the job's, 30 degrees. A page with that screen has
  // therefore been recognised as Cyan.
  const std::string device =
      "/ValuesPerComponent 2 /DefaultScreenAngles << /Cyan << /Angle 30 /Override true >> >> ";
  const Bytes8 detected = page(device + details("/SeparationStyle 1"),
                               "save pop 21 15 /dot load setscreen .5 setgray 0 0 90 90 rectfill");
  ASSERT_EQ(kept_pages.size(), 1u);
  page(device + kSeparated, "21 15 /dot load setscreen .5 0 0 .5 setcmykcolor 0 0 90 90 rectfill");
  // The halves of cyan and black on the separated page are the measure: the gray page must equal
  // the Cyan plate, at 30 degrees, and differ from the Black one, which keeps the job's 15.
  EXPECT_EQ(detected, kept_pages[0].raster());
  EXPECT_NE(detected, kept_pages[3].raster());
  // The page is named Brand, and Brand is mapped to Cyan. The name decides even though the screen
  // is at 45 degrees.
  const Bytes8 mapped =
      page(device + details("/SeparationStyle 1"),
           "<< /Brand [/Cyan] >> setcolorantmapping << /Separation /Brand >> setsystemparams "
           "21 45 /dot load setscreen .5 setgray 0 0 90 90 rectfill");
  EXPECT_EQ(mapped, detected);
  // Printer descriptions had two customs.
  for (const auto& [angle, is_cyan] :
       {std::pair("71.5651", true), {"18.4349", false}, {"75", false}}) {
    const Bytes8 made = page(
        device + details("/SeparationStyle 1"),
        "save pop 21 " + std::string(angle) + " /dot load setscreen .5 setgray 0 0 90 90 rectfill");
    // Equal rasters mean that the angle was read as Cyan's and replaced by 30 degrees. At the
    // other two angles the page must look different.
    EXPECT_EQ(made == detected, is_cyan) << angle;
  }
}

// Programs save gray scans in colour, and people paint a film in the ink that it is for. Whether
// the plates are joined or not.
TEST_F(PlatesTest, whateverIsGrayOnANamedPlateIsInItsInk) {
  const std::string placed = "gsave 10 10 translate 60 20 scale 3 2 8 [3 0 0 2 0 0] ",
                    from_dict =
                        "gsave 10 10 translate 60 20 scale << /ImageType 1 /Width 3 /Height "
                        "2 /BitsPerComponent 8 /ImageMatrix [3 0 0 2 0 0] ",
                    mark = " grestore /All .6 ink 80 80 box ";
  const std::string gray = placed + "<40ff80ff20ff> image grestore .4 setgray 80 80 box ";
  // Each way gives the samples 40 ff 80 ff 20 ff again: as equal red, green and blue, as black of
  // 255 less the sample (40 becomes bf), or as a tint of the film's own ink turned by /Decode [1
  // 0]. The box of .4 gray returns as a tint of .6.
  const std::string ways[] = {
      placed + "{ <404040ffffff808080ffffff202020ffffff> } false 3 colorimage" + mark,
      placed + "<40ff80ff20ff> dup dup true 3 colorimage" + mark,
      "[ /Indexed /DeviceRGB 3 <404040808080202020ffffff> ] setcolorspace " + from_dict +
          "/Decode [0 255] /DataSource <000301030203> >> image" + mark,
      placed + "<000000bf000000000000007f00000000000000df00000000> false 4 colorimage" + mark,
      placed + "<000000000000> dup dup <bf007f00df00> true 4 colorimage" + mark,
      "[ /Indexed /DeviceCMYK 3 <000000bf0000007f000000df00000000> ] setcolorspace " + from_dict +
          "/Decode [0 255] /DataSource <000301030203> >> image" + mark,
      "/DeviceCMYK setcolorspace " + from_dict +
          "/Decode [1 0 1 0 1 0 1 0] /DataSource "
          "<ffffff40ffffffffffffff80ffffffffffffff20ffffffff> >> image" +
          mark,
      "/% spot " + from_dict + "/Decode [1 0] /DataSource <40ff80ff20ff> >> image" + mark,
      "/All .6 ink 80 80 box /% spot " + from_dict +
          "/Decode [1 0] /DataSource <40ff80ff20ff> >> image grestore ",
      placed + "<40ff80ff20ff> image grestore /% .6 ink 80 80 box "};
  // Makes one page for each of three inks, each named by the system parameter. A % in the marks
  // stands for the ink of that film. Only the first is replaced, so a program may hold one at
  // most.
  const auto films = [](const std::string& marks) {
    std::string job;
    for (const std::string ink : {"Ocker", "Krapplack", "Cyan"}) {
      std::string film = marks;
      if (const size_t place = film.find('%'); place != film.npos) film.replace(place, 1, ink);
      job += "<< /Separation (" + ink + ") >> setsystemparams " + film + " showpage\n";
    }
    return job;
  };
  for (const char* join : {"", " /Preseparation << >> "}) {
    const std::string device = details("/Add true /Omit [/All] /SeparationStyle 1") + join;
    const Bytes8 wanted = page(device, films(gray));
    EXPECT_EQ(kept_pages.size(), 3u);
    // One film in gray is the measure for all ways, and each of the three inks must get the same
    // samples, whether the plates are joined or not.
    for (const std::string& way : ways) EXPECT_EQ(page(device, films(way)), wanted) << join << way;
  }
  // Black by way of a profile is gray but for a hair.
  const auto lettering = [&](const char* color) {
    return page(details("/Add true /SeparationStyle 1"),
                films(color + std::string(" setrgbcolor 80 80 box ")));
  };
  // The components are at most .0084 apart. That has to pass for gray, with the same result as
  // .0923 in all three.
  EXPECT_EQ(lettering(".0923 .09 .0839"), lettering(".0923 .0923 .0923"));
  // Where a colour comes the page has all of it.
  const std::string device = details("/Add true /SeparationStyle 1");
  // In each picture only the fifth sample has a colour, red in the first two and a cyan of 20 in
  // the others. What comes before it looks gray, so the page cannot be judged by its first
  // samples.
  for (const char* picture : {"<404040808080ffffff202020ff0000404040> false 3 colorimage grestore",
                              "<4080ff20ff40> <4080ff200040> dup true 3 colorimage grestore",
                              "<000000bf0000007f00000000000000df20000000000000bf> false 4 "
                              "colorimage grestore",
                              "<000000002000> <000000000000> dup <bf7f00df00bf> true 4 "
                              "colorimage grestore"}) {
    const Bytes8 wanted = page(device, placed + picture);
    EXPECT_EQ(kept_pages.size(), 4u);
    // Naming the page Ocker must make no difference once there is colour in it: the same four
    // process plates come as without a name.
    EXPECT_EQ(page(device, "<< /Separation (Ocker) >> setsystemparams " + placed + picture),
              wanted);
    run("<< /Separation () >> setsystemparams");
  }
}

// `#1` is a quarter of light as numbers, `~1` as a byte of each component, `$1` as whole numbers.
std::string in_space(std::string text, const std::string& space) {
  const size_t components = space == "Gray" ? 1 : space == "RGB" ? 3 : 4;
  // Replaces until the mark is no longer found, so a value must not contain its own mark, or the
  // loop would not end.
  const auto put = [&](const std::string& mark, const std::string& value) {
    for (size_t at; (at = text.find(mark)) != text.npos;) text.replace(at, mark.size(), value);
  };
  // Writes one number for each component. Gray and RGB repeat the light, while CMYK has three
  // zeros and the ink: `#1` is .25 three times in RGB, and 0 0 0 .75 in CMYK.
  const auto color = [&](const char* format, auto value, auto ink) {
    std::string all;
    for (size_t i = 0; i < components; ++i) {
      char one[16];
      std::snprintf(one, sizeof one, format, components < 4 ? value : i < 3 ? value - value : ink);
      all += one;
    }
    return all;
  };
  for (int i = 0; i <= 4; ++i) {
    const std::string digit = std::to_string(i);
    // Rounds down, so `~1` is 63 as light, and the ink is taken as 255 - 63 = 192. Both describe
    // the same tone exactly, which comparing whole rasters needs.
    const int byte = 255 * i / 4;
    put("#" + digit, color(" %g", i / 4., 1 - i / 4.));
    put("~" + digit, color("%02x", byte, 255 - byte));
    put("$" + digit, color(" %d", byte, 255 - byte));
  }
  // The format holds no placeholder, so the two numbers go unused and only the count of components
  // matters.
  put("%ranges", color(" 0 1", 0, 0));
  put("%space", "/Device" + space);
  return text;
}

// Programs write gray blends and pictures with transparent parts in colour, too.
TEST_F(PlatesTest, grayBlendsAndCutOutPicturesAreInTheInkOfANamedPlate) {
  const std::string function =
      "/Function << /FunctionType 2 /Domain [0 1] /C0 [#4] /C1 [#1] /N 1 >> ";
  // Twelve points around the edge of a square of 90, as a Coons patch wants them. The tensor patch
  // below adds its four inner points.
  const std::string patch = "0 0 0 30 0 60 0 90 30 90 60 90 90 90 90 60 90 30 90 0 60 0 30 0 ";
  // Closes its own dictionary, whereas the mask below stays open so that cut_out can put a data
  // source before it and the closing behind it.
  const std::string picture =
      "/Width 2 /Height 2 /Decode [%ranges] /ImageMatrix [2 0 0 2 0 0] "
      "/ImageType 1 /BitsPerComponent 8 >> ";
  const std::string mask =
      "/Width 2 /Height 2 /Decode [0 1] /ImageMatrix [2 0 0 2 0 0] "
      "/ImageType 1 /BitsPerComponent";
  const auto shading = [](const std::string& keys) {
    return "<< /ColorSpace %space /ShadingType " + keys + ">> ";
  };
  // The interleave type decides how data and mask are joined: within each sample, row by row, or
  // from a source of its own, which then has to be given in own_mask.
  const auto cut_out = [&](const std::string& type, const std::string& data,
                           const std::string& own_mask) {
    return "%space setcolorspace gsave 90 90 scale << /ImageType 3 /InterleaveType " + type +
           "/DataDict << /DataSource " + data + picture + "/MaskDict << " + own_mask +
           " >> >> image grestore ";
  };
  // All seven shading types, pictures with a mask or a masked colour, and patterns that hold such
  // a thing. The marks stand for tones, so that in_space can write each program in gray, RGB and
  // CMYK with equal light.
  const std::string marks[] = {
      shading(
          "1 /Domain [0 1 0 1] /Matrix [90 0 0 90 0 0] /Function << /FunctionType 0 /Domain "
          "[0 1 0 1] /Range [%ranges] /Size [2 2] /BitsPerSample 8 /DataSource <~0~1~2~4> >> ") +
          "shfill ",
      shading("2 /Coords [0 0 90 0] " + function) + "shfill ",
      shading("3 /Coords [40 40 0 40 40 40] " + function) + "shfill ",
      shading("4 /DataSource [0 0 0 #0 0 90 0 #4 0 0 90 #2] ") + "shfill ",
      shading("4 /BitsPerFlag 8 /BitsPerCoordinate 8 /BitsPerComponent 8 /Decode [0 90 0 90 "
              "%ranges] /DataSource (000000~000ff00~40000ff~2>) /ASCIIHexDecode filter ") +
          "shfill ",
      shading("4 /DataSource [0 0 0 0 0 90 0 1 0 0 90 .5] " + function) + "shfill ",
      "<< /ColorSpace [/Indexed %space 2 <~0~4~1>] /ShadingType 4 /DataSource "
      "[0 0 0 0 0 90 0 1 0 0 90 2] >> shfill ",
      shading("5 /VerticesPerRow 2 /DataSource [0 0 #0 90 0 #4 0 90 #2 90 90 #1] ") + "shfill ",
      shading("6 /DataSource [0 " + patch +
              "#0 #1 #2 #4 2 90 9 80 9 70 9 60 9 50 9 40 9 30 9 20 9 #1 #2] ") +
          "shfill ",
      shading("7 /DataSource [0 " + patch + "30 30 30 60 60 60 60 30 #0 #1 #2 #4] ") + "shfill ",
      "<< /PatternType 2 /Shading " + shading("2 /Background [#2] /Coords [0 0 50 0] " + function) +
          ">> matrix makepattern setpattern 0 0 90 90 rectfill ",
      cut_out("1 ", "<00~1ff~2ff~100~4>", mask + " 8"),
      cut_out("2 ", "<00~1~240~2~4>", mask + " 1"),
      cut_out("3 ", "<~1~2~2~4>", "/DataSource <0040> " + mask + " 1"),
      "%space setcolorspace gsave 90 90 scale << /MaskColor [$2] /DataSource <~1~2~2~4> "
      "/ImageType 4 " +
          picture + "image grestore ",
      "<< /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 9 9] /XStep 9 /YStep 9 /PaintProc "
      "{ pop 9 9 scale %space setcolorspace << /DataSource <~1~2~2~4> " +
          picture + "image } >> matrix makepattern setpattern 0 0 90 90 rectfill "};
  for (const char* join : {"", " /Preseparation << >> "}) {
    const std::string device = details("/Add true /Omit [/All] /SeparationStyle 1") + join;
    for (const std::string& mark : marks) {
      // Joined plates have no patterns.
      if (*join && mark.find("setpattern") != mark.npos) continue;
      const auto films = [&](const char* space) {
        std::string job;
        for (const std::string ink : {"Ocker", "Krapplack", "Cyan"}) {
          job += "<< /Separation (" + ink + ") >> setsystemparams " + in_space(mark, space) +
                 "showpage\n";
        }
        return page(device, job);
      };
      const Bytes8 wanted = films("Gray");
      ASSERT_EQ(kept_pages.size(), 3u);
      // Blank films would be equal to each other as well, so the measure itself must have marks.
      EXPECT_NE(wanted, Bytes8(wanted.size())) << mark;
      // The tones come as three equal components here and as black alone in the next line. Both
      // must give the films of the gray program, byte for byte.
      EXPECT_EQ(films("RGB"), wanted) << join << in_space(mark, "RGB");
      EXPECT_EQ(films("CMYK"), wanted) << join << in_space(mark, "CMYK");
    }
  }
  // Where a colour comes the page has all of it.
  const std::string device = details("/Add true /SeparationStyle 1");
  // Each of these has one red sample, corner or end among its grays, so the page must be treated
  // as one in colour.
  for (const std::string& mark :
       {cut_out("1 ", "{ <00~1ff~200~100ff0000> }", mask + " 8"),
        cut_out("2 ", "{ <00~1~24000ff00~4> }", mask + " 1"),
        cut_out("3 ", "{ <~1~2ff0000~4> }", "/DataSource <0040> " + mask + " 1"),
        shading("2 /Coords [0 0 90 0] /Function << /FunctionType 2 /Domain [0 1] /C0 [#4] "
                "/C1 [1 0 0] /N 1 >> ") +
            "shfill ",
        shading("4 /BitsPerFlag 8 /BitsPerCoordinate 8 /BitsPerComponent 8 /Decode [0 90 0 90 "
                "%ranges] /DataSource (000000~000ff00~40000ffff0000>) /ASCIIHexDecode filter ") +
            "shfill "}) {
    const Bytes8 wanted = page(device, in_space(mark, "RGB"));
    EXPECT_EQ(kept_pages.size(), 4u);
    // The name Ocker must then have no effect, and the page must equal the one without it.
    EXPECT_EQ(page(device, "<< /Separation (Ocker) >> setsystemparams " + in_space(mark, "RGB")),
              wanted)
        << mark;
    run("<< /Separation () >> setsystemparams");
  }
}

// A tint that nobody has announced is built anew for each row, and photographs take minutes. The
// first page has no plate but that of its gray, which the device lacks.
TEST_F(PlatesTest, allTintsOfPicturesAndGradientsAreAnnounced) {
  const std::string device =
      details("/Add true /SeparationStyle 1") +
      "/SeparationColorNames [ /Gold ] /SeparationOrder [ /Gold ] /ValuesPerComponent 2 ";
  // A row of 256 samples in which each byte holds its own index, so that every tone of 8 bits
  // occurs once.
  const std::string picture = "gsave 90 90 scale " +
                              image_dict(256, 1, 8,
                                         "/ImageMatrix [256 0 0 1 0 0] /DataSource 256 string 0 1 "
                                         "255 { 2 copy dup put pop } for ") +
                              "image grestore ";
  // Under the name Gold the gray goes to that ink. The page without a name paints in All, and
  // there the form of Black is looked at.
  const struct {
    std::string name, space;
  } kPages[] = {{"Gold", "/DeviceGray"}, {"", "[ /Separation /All /DeviceGray { } ]"}};
  for (const auto& [name, space] : kPages) {
    for (const std::string& marks :
         {space + " setcolorspace " + picture,
          "<< /ShadingType 2 /Coords [0 0 90 0] /ColorSpace " + space +
              " /Function << /FunctionType 2 /Domain [0 1] /N 1 >> >> shfill "}) {
      // There is no showpage, so the graphics state still has the screen and the colorants of the
      // page when they are looked up below.
      run("/job save def << " + device + " /PageSize [96 96] >> setpagedevice << /Separation (" +
          name + ") >> setsystemparams 9 45 /dot load setscreen " + marks);
      const int32_t painted = colorant_set_lookup_index(page_colorants(*current_gstate),
                                                        name.empty() ? "Gold" : "Black");
      const halftone_form* form = find_screen_form(screen_of(*current_gstate), painted);
      ASSERT_TRUE(form);
      // Without the two ends, bare and solid, a form with top level n has the levels 1 to n - 1.
      // All of these must have been asked for before painting begins.
      EXPECT_EQ(form->levels_wanted, form->top_level() - 1) << marks;
      run("job restore");
    }
  }
}

TEST_F(PlatesTest, aPreseparatedPageIsCalledAsItsInkIsMapped) {
  // The ink that the page is named after, and the name it has if the map moves it. Tin and Magenta
  // are in none of the maps, so theirs are the same.
  const std::pair<const char*, const char*> names[] = {
      {"Tin", "Tin"}, {"Cyan", "Blue"}, {"Black", "Dark"}, {"Magenta", "Magenta"}};
  for (const char* map : {"/Cyan [/Blue]", "/Black [/Dark]", "/Cyan [/Blue] /Black [/Dark]"}) {
    for (const auto& [name, mapped] : names) {
      // The new name is looked for in the text of the map: Blue is not in `/Black [/Dark]`, so
      // Cyan keeps its name there.
      const bool is_mapped = std::string_view(map).find(mapped) != std::string_view::npos;
      // Something is painted before there is a mapping or a name, and erasepage takes it away
      // again. The plate must be called after what is in force when the second rectangle comes.
      EXPECT_EQ(plates(details("/SeparationStyle 1") + "/InterleavingStyle 2",
                       std::string("0 setgray 0 0 9 9 rectfill << ") + map +
                           " >> setcolorantmapping erasepage << /Separation /" + name +
                           " >> setsystemparams .5 setgray 0 0 90 90 rectfill"),
                is_mapped ? mapped : name)
          << map;
    }
  }
}

}  // namespace
}  // namespace rip
