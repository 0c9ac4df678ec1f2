// Tiling patterns, against the same tiles painted by hand.
#include "core/dl/colorant_marks.h"
#include "core/dl/display_list.h"
#include "tests/patterns/fixture.h"

namespace rip {
namespace {

using PatternsTest = DrawingTest;

// Elements 2 to 5 of the Implementation array are the two step vectors in pixels. With tiling type
// 1 a step of 10 * 4.17 = 41.7 becomes 42; type 3 may go further, here from 70 by 3 to 64 by 32;
// type 2 keeps 2.5 and loses the sign. Skewed steps are replaced by shorter ones of the same
// lattice: (100, 0) and (190, 1) give (190 - 200, 1) = (-10, 1). A singular matrix gives four
// zeros and no error yet.
TEST_F(PatternsTest, stepsAreFittedToThePixels) {
  const std::pair<const char*, const char*> cases[] = {
      {"<< >> tiling [4.17 0 0 4.17 0 0]", "42.0 0.0 0.0 42.0"},
      {"<< /TilingType 3 >> tiling [7 0 0 .3 0 0]", "64.0 0.0 0.0 32.0"},
      {"<< /TilingType 2 /XStep -2.5 >> tiling [1 0 0 -.25 0 0]", "2.5 0.0 0.0 2.5"},
      {"<< >> tiling [10 .3 .3 10 0 0]", "100.0 3.0 3.0 100.0"},
      {"<< >> tiling [10 0 19 .1 0 0]", "100.0 0.0 -10.0 1.0"},
      {"<< >> tiling [0 2 -3 0 0 0]", "30.0 0.0 0.0 20.0"},
      {"<< >> tiling [1 1 1 1 0 0]", "0.0 0.0 0.0 0.0"},
  };
  for (auto [pattern, steps] : cases) {
    EXPECT_EQ(
        run(std::string(pattern) + " makepattern /Implementation get 2 4 getinterval aload pop"),
        steps);
  }
  // makepattern returns a read-only copy, and the dictionary it was given does not get the new
  // key.
  EXPECT_EQ(run("<< >> tiling dup matrix makepattern wcheck exch /Implementation known"),
            "false false");
}

// The keys of a case are laid over a valid tiling, so what the case names is all that can be wrong
// with it.
TEST_F(PatternsTest, faultyDictionaries) {
  const std::pair<const char*, const char*> cases[] = {
      {"/XStep 0", "rangecheck"},
      {"/BBox [1 0 1 9]", "rangecheck"},
      {"/BBox [0 0 9]", "rangecheck"},
      {"/PaintType 3", "rangecheck"},
      {"/TilingType 0", "rangecheck"},
      {"/Implementation 1", "rangecheck"},
      {"/PatternType 3", "rangecheck"},
      {"/YStep (1)", "typecheck"},
      {"/PaintProc [1]", "typecheck"},
      {"/PatternType 2", "undefined"},
      {"/PatternType 2 /Shading << /ShadingType 8 >>", "rangecheck"},
  };
  for (auto [keys, error] : cases) {
    EXPECT_EQ(error_of(std::string("<< ") + keys + " >> made"), error) << keys;
  }
  // makepattern lets the singular matrix through, as the zero steps above show, so the error has
  // to come from using the pattern.
  EXPECT_EQ(error_of("<< >> tiling [1 1 1 1 0 0] makepattern setpattern 0 0 9 9 rectfill"),
            "undefinedresult");
}

// Cells of 11 by 11 pixels.
constexpr const char* kCells[] = {
    "0 .6 1 0 setcmykcolor 1 1 6 4 rectfill .4 setgray 3 0 moveto 10 9 lineto 0 7 lineto fill",
    "5 5 4.5 0 360 arc clip 0 1 9 { dup 10 div 0 .5 setrgbcolor 0 .5 10 rectfill } for",
    "true setoverprint 0 0 .7 0 setcmykcolor 0 0 9 6 rectfill 1 0 0 0 setcmykcolor 4 0 2 9 "
    "rectfill",
    "3 2 8 [.3 0 0 .2 0 0] <ff0000 00ff00 0000ff 808080 ffff00 102030> false 3 colorimage",
    "<< /ShadingType 4 /DataSource [0 0 0 0  0 10 2 1  0 3 10 .5] >> gray shfill",
    "<< /Coords [1 0 9 0] >> axial shfill",
    "<< /TilingType 2 /XStep 3 /YStep 4 /PaintProc { pop .3 setgray 0 0 1 1 rectfill } >> made "
    "setpattern 1 1 moveto 9 2 lineto 5 9 lineto fill",
};

// The second and the last, whose rows overlap, are no lattices of whole pixels. The third has too
// large a brick to be kept.
struct Lattice {
  // In units of the pattern's space, which are pixels on these pages.
  double x_step, y_step;
};
// by_hand drops the sign of the vertical step, so -14.5 must look the same as 14.5. With a step of
// 2000 a single row of tiles, the one at height 40, falls on the page.
constexpr Lattice kLattices[] = {{13, 11}, {12.25, -14.5}, {37, 2000}, {11.5, 9.75}};

// Paints the tiles one by one, row after row, so that where they overlap the later one lies on
// top. The origin of a tile is rounded down to a pixel: with a step of 12.25, tile 1 starts at
// 12.25 + 5 = 17.25, thus at 17. The 5 and 40 must match the translation in pattern_of, and the
// range from -4 to 12 must cover the page: 12 * 19 + 5 = 233 is enough for 224 pixels. The text
// relies on str to set blanks around a number.
std::string by_hand(const Lattice& lattice, const std::string& cell) {
  return "-4 1 12 { /j exch def -4 1 12 { gsave" + str(lattice.x_step) + "mul 5 add floor j" +
         str(std::abs(lattice.y_step)) + "mul 40 add floor translate 0 0 10 10 rectclip " + cell +
         " grestore } for } for";
}

// Sets the pattern that by_hand imitates. For paint type 2 the caller has to put the color
// components in front, because setpattern looks for them below the pattern.
std::string pattern_of(const Lattice& lattice, int paint_type, const std::string& cell) {
  return " << /TilingType 2 /PaintType" + str(paint_type) + "/XStep" + str(lattice.x_step) +
         "/YStep" + str(lattice.y_step) + "/PaintProc { pop " + cell +
         " } >> tiling 5 40 matrix translate makepattern gsave 3 3 scale grestore setpattern ";
}

// The ground is there so that overprinting cells have something to leave or to cover.
constexpr const char* kGround = "screened .2 .5 .3 .1 setcmykcolor 0 30 96 30 rectfill 0 setgray ";
// An open path; clip and fill both close it by themselves, so the two ways of painting get the
// same outline.
constexpr const char* kShape = " 3 9 moveto 90 2 lineto 70 93 lineto 40 50 lineto 9 80 lineto ";

TEST_F(PatternsTest, tilesAreWhatWouldBePaintedByHand) {
  // Little enough for several bands, so that tiles are cut by the edges of bands.
  boot_settings.band_memory = 3000;
  for (const std::string& device : all_devices()) {
    for (const Lattice& lattice : kLattices) {
      for (const char* cell : kCells) {
        // By hand the shape is the clip and the tiles are painted into it; below, the shape is
        // filled with the pattern.
        const Bytes8 wanted =
            page(device, kGround + (kShape + ("clip newpath " + by_hand(lattice, cell))));
        EXPECT_TRUE(page(device, kGround + pattern_of(lattice, 1, cell) + kShape + "fill") ==
                    wanted)
            << device << "; " << lattice.x_step << "; " << cell;
      }
    }
  }
}

TEST_F(PatternsTest, uncoloredCellsTakeTheColorOfTheShape) {
  size_ = 224;  // so that large shapes go their own way
  const std::string cell =
      "0 0 moveto 10 10 lineto stroke 4 4 true [1 0 0 1 -6 0] <a050a050> imagemask";
  for (const std::string& device : all_devices()) {
    for (const Lattice& lattice : {Lattice{19, 17}, Lattice{19.5, 17}}) {
      for (const char* box : {" 2 3 40 50 ", " 0 0 223 223 "}) {
        for (const char* overprint : {"false", "true"}) {
          const std::string before = kGround + (overprint + std::string(" setoverprint"));
          // The hand-painted cells take the current color, the pattern takes the operands in front
          // of it. Both pages set the same current color, so they differ in nothing but the way of
          // painting.
          const std::string color = " 0 .8 .5 0 ", set = color + "setcmykcolor";
          EXPECT_TRUE(page(device, before + set + color + pattern_of(lattice, 2, cell) + box +
                                       "rectfill") ==
                      page(device, before + set + box + "rectclip " + by_hand(lattice, cell)))
              << device << lattice.x_step << box << overprint;
        }
      }
    }
  }
}

// The steps equal the sides of the box, so the cells just touch and their contents fill them to
// the edge. Lengths such as 6.025, which is 60.25 pixels, and the turned or skewed matrices put
// the seams between pixels, where rounding could open a gap or let the paper through. All 224 *
// 224 bytes must be full ink.
TEST_F(PatternsTest, cellsThatMeetLeaveNoGap) {
  size_ = 224;
  for (const char* type : {"1", "2", "3"}) {
    for (const char* length : {"6", "6.025", "6.2", "7.049", "7.05", "7.09"}) {
      for (const char* turn : {"[10 0 0 10 3 3]", "[-10 0 0 10 .5 0]", "[0 10 -10 0 0 .7]",
                               "[7.1 7.1 -7.1 7.1 0 0]", "[9.9 -.5 .5 9.9 3 .2]",
                               "[-8.7 5 5 8.7 .5 0]", "[10 2 0 10 0 0]", "[10 0 -3 10 0 0]"}) {
        const std::string box = std::string(length) + " " + length;
        for (const char* ground : {"2 2 8 [2 0 0 2 0 0] <00000000> image", "0 0 1 1 rectfill"}) {
          const Bytes8 raster =
              page(kGray, "<< /TilingType " + std::string(type) + " /BBox [0 0 " + box +
                              "] /XStep " + length + " /YStep " + length + " /PaintProc { pop " +
                              box + " scale " + ground + " } >> tiling " + turn +
                              " makepattern setpattern 0 0 224 224 rectfill");
          EXPECT_EQ(std::ranges::count(raster, 255), 224 * 224)
              << type << " " << length << turn << ground;
        }
      }
    }
  }
}

TEST_F(PatternsTest, aBoxFarFromTheOriginLiesWhereTheSameOneNearItDoes) {
  size_ = 224;
  // The translation by -at cancels the offset of the box, so both calls describe the same tiles on
  // the page and differ only in the size of the numbers that are subtracted.
  const auto laid = [&](int turn, const std::string& at) {
    return page(kGray, "/at " + at + " def gsave " + str(turn) + " rotate at neg dup translate " +
                           "<< /TilingType 2 /BBox [at at at 70.2 add at 60.3 add] /XStep 70.2 "
                           "/YStep 60.3 /PaintProc { pop at at 40 30 rectfill } >> made grestore "
                           "setpattern 0 0 224 224 rectfill");
  };
  for (int turn : {0, 30}) EXPECT_TRUE(laid(turn, "0") == laid(turn, "4000")) << turn;
}

// One pattern has a brick, and painting it tile by tile must come to the same.
TEST_F(PatternsTest, skewedAndOverlappingTilesDoNotDependOnBandsOrParts) {
  // The first pattern is skewed. The second is turned by 20 degrees and has a step of 6 for a box
  // of 10, so its tiles overlap and their order shows.
  const std::string job =
      std::string(kGround) + "/p << /XStep 7 /YStep 8 /PaintProc { pop " + kCells[0] +
      " } >> tiling [23 9 -5 24 3 3] makepattern def /q << /XStep 6 /PaintProc { pop " + kCells[3] +
      " } >> tiling 20 matrix rotate makepattern def p setpattern ";
  size_ = 224;
  for (const std::string& device : all_devices()) {
    // First the whole page in memory, as the reference; then small bands, with the rectangle cut
    // in two at 99 and the page painted in parts between the fills.
    boot_settings.band_memory = 8 << 20;
    const Bytes8 whole = page(device, job + "0 0 224 224 rectfill q setpattern" + kShape + "fill");
    boot_settings.band_memory = 3000;
    EXPECT_TRUE(
        page(device, job + "0 0 224 99 rectfill paintpart 0 99 224 200 rectfill q setpattern " +
                         "paintpart" + kShape + "fill") == whole)
        << device;
  }
}

TEST_F(PatternsTest, theOverlapsOfNestedPatternsMultiply) {
  // With a step of 1.5 for a box of 10, a point lies under about 6.7 * 6.7 = 44 tiles. That is
  // allowed once; nested, it would be about 44 * 44, nearly 2000, and is refused.
  run("/dense { << /PaintProc 3 -1 roll /TilingType 2 /XStep 1.5 /YStep 1.5 >> made setpattern "
      "0 0 9 9 rectfill } def /inner { { pop 0 0 9 9 rectfill } dense } def");
  EXPECT_EQ(error_of("inner"), "");
  EXPECT_EQ(error_of("{ pop inner } dense"), "limitcheck");
}

TEST_F(PatternsTest, aProcedureRunsOnceForAPage) {
  // The procedure leaves its dictionary on the stack, and the result must still be the bare count.
  run("<< /PageSize [96 96] >> setpagedevice /runs 0 def "
      "/counted { << /PaintProc { /runs runs 1 add def 0 0 5 5 rectfill } >> made } def "
      "/a counted def /b counted def /both { [a b] { gsave setpattern 0 0 50 50 rectfill grestore "
      "} forall } def");
  // Two patterns, each used twice on the page, make two runs. After showpage the recorded cells
  // are gone, so both run once more and the count goes to 4.
  EXPECT_EQ(run("both both runs"), "2");
  EXPECT_EQ(run("showpage both both runs"), "4");
  // A cell of a million units a side must cost no more memory than what is recorded in it,
  // whatever its area.
  const size_t used = mm_pool_size(mm_pool_dl) - mm_pool_free_size(mm_pool_dl);
  run("<< /BBox [0 0 1e6 1e6] /XStep 1e6 /YStep 1e6 /PaintProc { pop 0 0 1e6 1e6 rectfill } >> "
      "made "
      "setpattern 0 0 96 96 rectfill");
  EXPECT_LT(mm_pool_size(mm_pool_dl) - mm_pool_free_size(mm_pool_dl), used + 2000);
}

TEST_F(PatternsTest, platesThatOnlyACellMarksAreNotBlank) {
  // The pattern marks magenta alone, and the mesh has yellow at one vertex and nothing else. There
  // is no showpage, since the marks are read from the page still being built.
  run(std::string("<< ") + kPlates +
      "/PageSize [96 96] >> setpagedevice "
      "<< /PaintProc { pop 0 1 0 0 setcmykcolor 0 0 5 5 rectfill } >> made setpattern 0 0 50 50 "
      "rectfill "
      "<< /ShadingType 4 /ColorSpace /DeviceCMYK /DataSource "
      "[0 0 0 0 0 0 0  0 50 0 0 0 .5 0  0 0 50 0 0 0 0] >> shfill");
  for (int32_t colorant = 0; colorant < 5; ++colorant) {
    // The order is that of SeparationOrder, so 1 is magenta and 2 is yellow.
    EXPECT_EQ(dl_colorant_marked(colorant), colorant == 1 || colorant == 2) << colorant;
  }
}

TEST_F(PatternsTest, aScreenThatIsABitmapIsPaintedOnPagesOfBytes) {
  // The spot function knows two values, split by the sign of x, so half gray inks one half of a
  // screen cell.
  const std::string screen = "9 0 { pop 0 gt { 1 } { 0 } ifelse } setscreen ";
  const Bytes8 bytes =
      page(kGray, screen + ".5 setgray 0 0 96 47 rectfill 0 setgray 0 48 96 9 rectfill");
  page(kOneBit, screen + ".5 setgray 0 0 96 47 rectfill 0 setgray 0 48 96 9 rectfill");
  int ink = 0;
  for (int i = 0; i < size_ * size_; ++i) {
    ASSERT_EQ(bytes[size_t(i)], kept_pages[0].ink(i % size_, i / size_) ? 255 : 0) << i;
    ink += bytes[size_t(i)] / 255;
  }
  // Pixels that an edge touches are painted, so the heights 47 and 9 cover 48 and 10 rows. Half of
  // the first 48 is ink, which equals 24 full rows.
  EXPECT_EQ(ink, 96 * (24 + 10));
}

// ---------------------------------------------------------------- hostile jobs

TEST_F(PatternsTest, whatAProcedureDoesStaysInItsCell) {
  // The marks before and after the pattern show whether the procedure has changed the stack or the
  // graphics state of the job around it.
  auto with_procedure = [&](const std::string& body) {
    return page(kGray, ".5 setgray 0 0 9 9 rectfill save /s exch def << /PaintProc { pop " + body +
                           " 0 0 5 5 rectfill } >> made setpattern 0 9 40 40 rectfill "
                           "0 setgray 50 50 9 9 rectfill");
  };
  const Bytes8 wanted = with_procedure("");
  for (const char* body : {"grestoreall grestore", "1 2 3", "gsave gsave", "save restore",
                           "initmatrix", "gsave nulldevice 0 0 9 9 rectfill grestore"}) {
    EXPECT_TRUE(with_procedure(body) == wanted) << body;
  }
}

TEST_F(PatternsTest, anErrorComesEachTimeAndLeavesThePageSound) {
  const std::pair<const char*, const char*> cases[] = {
      {"0 0 5 5 rectfill nosuchname", "undefined"},
      {"showpage", "undefinedresult"},
      {"erasepage", "undefinedresult"},
      {"s restore", "invalidrestore"},
      {"<< /PageSize [9 9] >> setpagedevice", "undefinedresult"},
      {"p setpattern 0 0 5 5 rectfill", "limitcheck"},
  };
  for (auto [body, error] : cases) {
    kept_pages.clear();
    // The save object is there for the body that restores it, and the scale of 2 is there to be
    // checked after the errors.
    run(std::string("<< /PageSize [96 96] >> setpagedevice 2 2 scale save /s exch def "
                    "/p << /PaintProc { pop ") +
        body + " } >> made def p setpattern");
    // The second fill must fail like the first: a failed cell may not be kept as if it were
    // finished.
    for (int again = 0; again < 2; ++again) {
      EXPECT_TRUE(run("0 0 40 40 rectfill").starts_with(error)) << body;
    }
    EXPECT_EQ(run("0 setgray 0 0 1 1 rectfill 1 0 dtransform pop showpage"), "2.0") << body;
    ASSERT_EQ(kept_pages.size(), 1u);
    // The square is 2 by 2 pixels in the bottom corner. With the pixels its edges touch it takes 3
    // columns, but 2 rows, as the third would lie below the page.
    EXPECT_EQ(std::ranges::count(kept_pages[0].raster(), 255), 6) << body;
  }
  // A cell without colors of its own may not set one.
  EXPECT_EQ(error_of("0 << /PaintType 2 /PaintProc { 1 setgray } >> made 0 setgray setpattern 0 0 "
                     "9 9 rectfill"),
            "undefined");
  // Each is recorded before the next, so none is made within another.
  EXPECT_EQ(error_of("20 { << /PaintProc { pop 0 0 5 5 rectfill } >> made setpattern 0 0 9 9 "
                     "rectfill } repeat"),
            "limitcheck");
}

TEST_F(PatternsTest, forgedImplementations) {
  // Element 1 of the array is the graphics state of the cell; a job can reach it and put other
  // things in its place.
  EXPECT_EQ(error_of("<< >> made dup /Implementation get 2 3.0 put setpattern"), "typecheck");
  EXPECT_EQ(error_of("<< >> made dup setpattern /Implementation get 1 1 put 0 0 9 9 rectfill"),
            "undefined");
  // currentgstate overwrites the captured state, here with the page's own, that of a null device
  // or one with a huge scale and clip.
  for (const char* state : {"", "nulldevice", "1e9 1e9 scale 0 0 1 1 rectclip"}) {
    EXPECT_EQ(error_of(std::string("<< >> made dup /Implementation get 1 get gsave ") + state +
                       " currentgstate pop grestore setpattern 0 0 90 90 rectfill showpage"),
              "");
  }
  // The other way round, the state of a cell becomes that of the page.
  EXPECT_EQ(error_of("gsave << >> made /Implementation get 1 get setgstate 0 0 9 9 rectfill "
                     "grestore showpage"),
            "");
}

TEST_F(PatternsTest, extremeSizesEndSoon) {
  for (const char* type : {"1", "2", "3"}) {
    for (const char* step : {"1e-30", "10", "1e30"}) {
      for (const char* box : {"0 0 1e-30 1e-30", "0 0 10 10", "-1e30 -1e30 1e30 1e30"}) {
        for (const char* angle : {"0", "33"}) {
          const std::string keys = std::string("/TilingType ") + type + " /XStep " + step +
                                   " /YStep " + step + " /BBox [" + box + "] ";
          const std::string error =
              error_of("<< " + keys + "/PaintProc { pop clippath fill } >> tiling " + angle +
                       " matrix rotate makepattern setpattern 0 0 96 96 rectfill showpage");
          // What matters is that all 54 combinations come to an end; a limit or an unusable matrix
          // may be reported, no other error.
          EXPECT_TRUE(error == "" || error == "limitcheck" || error == "undefinedresult")
              << keys << error;
        }
      }
    }
  }
}

}  // namespace
}  // namespace rip
