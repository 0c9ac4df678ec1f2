// A mark under several clips covers what each of them lets through by itself.
#include <cmath>

#include "tests/pagedev/fixture.h"

namespace rip {
namespace {

// Paints full ink through clips and checks which pixels it reaches. painted() first lays white
// under two unrelated clips, then black under the clips it is given, and returns the raster of the
// page just shown; the page size has to be set before it is called. The other tests hold a clip of
// many slices against the fill of the same path or against the circle that the slices make up, and
// look for the edges of nested clips.
class ClipsTest : public PagesTest {
 protected:
  // The page painted all over under these clips, after something under others.
  std::vector<uint8_t> painted(const std::string& clips) {
    // White adds no ink, but it leaves marks under other clips in the same display list. The
    // rectangles reach beyond the page of 150 by 150, so only the clips limit them.
    EXPECT_EQ(run("gsave 1 setgray 75 75 90 0 360 arc clip newpath -10 -10 400 400 rectfill "
                  "75 75 40 0 360 arc iclip newpath -10 -10 400 400 rectfill grestore gsave " +
                  clips + " 0 setgray -10 -10 400 400 rectfill grestore showpage"),
              "")
        << clips;
    return kept_pages.back().raster();
  }
};

TEST_F(ClipsTest, clipsIntersect) {
  ASSERT_EQ(run("<< /PageSize [150 150] >> setpagedevice"), "");
  // What lies left of a shape counts for it, and what lies beyond the page may be left out.
  const std::string clips[] = {
      " 75 75 60 0 360 arc clip newpath ",
      " -50 20 moveto 100 0 lineto 200 90 lineto 40 160 lineto closepath clip newpath ",
      " 20 20 moveto 130 20 lineto 30 120 lineto 75 0 lineto 120 120 lineto closepath eoclip "
      "newpath ",
      " 30.3 12.7 80 100 rectclip ",
      " 140 10 moveto 145 10 lineto 15 140 lineto 10 140 lineto closepath clip newpath ",
      " 70 70 30 0 360 arc iclip newpath ",
      " [ 0 0 40 150 90 30 50 100 ] rectclip ",
  };
  std::vector<uint8_t> alone[std::size(clips)];
  for (size_t i = 0; i < std::size(clips); ++i) alone[i] = painted(clips[i]);
  for (size_t a = 0; a < std::size(clips); ++a) {
    for (size_t b = 0; b < std::size(clips); ++b) {
      // A third clip that varies with the other two keeps this to 49 triples instead of 343. For b
      // = 3 it is a itself, since (a + 7) % 7 = a, so a clip that comes twice is tried as well.
      size_t c = (a + 2 * b + 1) % std::size(clips);
      std::vector<uint8_t> wanted(alone[a].size());
      // Bytes are 0 or 255 where black is painted or not, so a bitwise AND is the intersection of
      // the clips.
      for (size_t i = 0; i < wanted.size(); ++i)
        wanted[i] = alone[a][i] & alone[b][i] & alone[c][i];
      ASSERT_EQ(painted(clips[a] + clips[b] + clips[c]), wanted)
          << clips[a] << clips[b] << clips[c];
    }
  }
}

TEST_F(ClipsTest, aClipOfThousandsOfSlicesHasThePixelsOfTheirFill) {
  // 598 slices, .17 wide at steps of .2, make a disc of radius 60 around 75. x runs from 15.2 to
  // 134.6, so the root is never taken of a negative number. The first page paints through them as
  // a clip, the second fills them.
  ASSERT_EQ(run("<< /PageSize [150 150] >> setpagedevice 0 setgray "
                "/slices { newpath 1 1 598 { .2 mul 15 add /x exch def "
                "/h 3600 x 75 sub dup mul sub sqrt def x 75 h sub moveto 0 h 2 mul rlineto "
                ".17 0 rlineto 0 h -2 mul rlineto closepath } for } def "
                "gsave slices clip 0 0 150 150 rectfill grestore showpage slices fill showpage"),
            "");
  const auto all = std::span(kept_pages).last(2);
  for (int32_t y = 0; y < 150; ++y) {
    for (int32_t x = 0; x < 150; ++x) {
      ASSERT_EQ(all[0].pixel(x, y)[0], all[1].pixel(x, y)[0]) << x << " " << y;
    }
  }
  // Two blank pages would have passed the comparison.
  EXPECT_EQ(all[0].pixel(75, 75)[0], 255);
}

// Their gaps are narrower than a pixel, so each pixel touches a slice.
TEST_F(ClipsTest, aTurnedClipOfSlicesHasNoDotsBetweenThem) {
  for (const int angle : {8, 15, 45, 100}) {
    ASSERT_EQ(run("<< /PageSize [300 300] >> setpagedevice 0 setgray 150 150 translate " +
                  std::to_string(angle) +
                  " rotate newpath -125 1.8 125 { /y exch def /w 15625 y dup mul sub sqrt def "
                  "w neg y moveto w y lineto w y .9 add lineto w neg y .9 add lineto closepath } "
                  "for clip newpath -150 -150 300 300 rectfill showpage"),
              "");
    const std::vector<uint8_t> pixels = kept_pages.back().raster();
    // Rows may be padded, so their length in bytes comes from the raster and not from the width.
    const size_t row = pixels.size() / 300;
    int wrong = 0;
    for (size_t y = 0; y < 300; ++y) {
      for (size_t x = 0; x < 300; ++x) {
        // Pixel x has its middle at x + .5, and the disc has its own at 150, hence 149.5.
        const double distance = std::hypot(double(x) - 149.5, double(y) - 149.5);
        const bool inked = pixels[y * row + x] == 255;
        // The slices end in steps at the rim of radius 125, so pixels between 123 and 128 are not
        // judged.
        if (distance < 123) wrong += !inked;
        if (distance > 128) wrong += inked;
      }
    }
    EXPECT_EQ(wrong, 0) << angle;
  }
}

// On plates even their gaps of a hundredth of a millimetre may be pixels wide.
TEST_F(ClipsTest, gapsThatNoPressKeepsOpenAreNone) {
  for (const int angle : {0, 17, 90}) {
    // 192 points at 1200 dpi are 3200 pixels, and the scale of .06 makes a unit one pixel. The
    // path is a stack of lines without height, 2.9 pixels apart, as wide as a disc of radius 1500.
    ASSERT_EQ(run("<< /PageSize [192 192] /HWResolution [1200 1200] >> setpagedevice 0 setgray "
                  "96 96 translate .06 dup scale " +
                  std::to_string(angle) +
                  " rotate newpath -1500 2.9 1500 { /y exch def /w 2250000 y dup mul sub sqrt def "
                  "w neg y moveto w y lineto closepath } for clip newpath "
                  "-1600 -1600 3200 3200 rectfill showpage"),
              "");
    const std::vector<uint8_t> pixels = kept_pages.back().raster();
    const size_t row = pixels.size() / 3200;
    int inked = 0;
    for (size_t y = 0; y < 3200; ++y) inked += pixels[y * row + 1600] == 255;
    // The middle column crosses the whole disc, 3000 pixels. At angle 0 it meets only about 3000 /
    // 2.9 = 1034 lines, so open gaps would show at once.
    EXPECT_NEAR(inked, 3000, 6) << angle;
  }
}

// Marks under different clips of one nest use what they have in common.
TEST_F(ClipsTest, nestedClipsComeAndGo) {
  // disc takes a radius and rolls it above the centre, then clips within the clip in force. Each
  // grestore brings back the clip of the level outside.
  ASSERT_EQ(run("<< /PageSize [150 150] >> setpagedevice 0 setgray "
                "/disc { 75 75 3 -1 roll 0 360 arc clip newpath } def "
                "70 disc gsave 40 disc 0 75 200 75 rectfill grestore "
                "gsave 50 disc 0 0 200 50 rectfill gsave 30 disc 0 40 200 20 rectfill grestore "
                "0 0 50 200 rectfill grestore 100 0 50 200 rectfill showpage"),
            "");
  const KeptPage& page = kept_pages.back();
  auto ink = [&](int32_t x, int32_t y) { return page.pixel(x, 150 - y)[0] == 255; };
  // The upper edge of this disc is at 75 + 40 = 115, and the other pairs lie around their edges
  // likewise.
  EXPECT_TRUE(ink(75, 110) && !ink(75, 120));  // 40
  EXPECT_TRUE(ink(75, 30) && !ink(75, 20));    // 50
  // The rectangle under this disc ends at y = 60, between the two points.
  EXPECT_TRUE(ink(75, 55) && !ink(75, 65));    // 30
  EXPECT_TRUE(ink(30, 75) && !ink(20, 75));    // 50 again
  EXPECT_TRUE(ink(140, 75) && !ink(148, 75));  // 70
}

}  // namespace
}  // namespace rip
