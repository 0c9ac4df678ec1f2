// The same marks in every layout of the raster. 255 and a set bit are full ink, but for RGB whose
// colorants lie together, which holds light.
#include "tests/pagedev/fixture.h"

namespace rip {
namespace {

// Paints a mark on a small page in each layout and reads single pixels back. page() sets up the
// device, paints and shows; the tests then look at the last kept page, or at the four plates of a
// separated one. Colorants that lie together are read as one pixel of several values, the others
// by plane.
class FormatsTest : public PagesTest {
 protected:
  // The device, then one mark in the middle of a page of 40 by 40.
  void page(const std::string& device, const std::string& marks) {
    EXPECT_EQ(run("<< /PageSize [40 40] " + device + " >> setpagedevice " + marks + " showpage"),
              "");
  }
};

constexpr const char* kMark = " 10 10 20 20 rectfill";

TEST_F(FormatsTest, rgb) {
  const std::string device = "/ProcessColorModel /DeviceRGB /InterleavingStyle ";
  const std::string mark = std::string("1 0 0.2 setrgbcolor") + kMark;
  page(device + "2", mark);
  // 0.2 * 255 = 51.
  EXPECT_EQ(kept_pages.back().pixel(20, 20, 3), (std::vector{255, 0, 51}));
  EXPECT_EQ(kept_pages.back().pixel(0, 0, 3), (std::vector{255, 255, 255}));
  page(device + "3", mark);
  for (int plane = 0; plane < 3; ++plane) {
    EXPECT_EQ(kept_pages.back().pixel(20, 20, 1, plane)[0], (std::vector{255, 0, 51})[plane]);
    EXPECT_EQ(kept_pages.back().pixel(0, 0, 1, plane)[0], 255);
  }
  page(device + "4", mark);
  for (int plane = 0; plane < 3; ++plane) {
    // These planes hold ink, the complement of the light above: 255 - 255 = 0, 255 - 0 = 255, 255
    // - 51 = 204.
    EXPECT_EQ(kept_pages.back().pixel(20, 20, 1, plane)[0], (std::vector{0, 255, 204})[plane]);
  }
}

TEST_F(FormatsTest, cmyk) {
  const std::string device = "/ProcessColorModel /DeviceCMYK /InterleavingStyle ";
  const std::string mark = std::string("1 0 0.2 0.6 setcmykcolor") + kMark;
  const std::vector wanted = {255, 0, 51, 153};
  page(device + "2", mark);
  EXPECT_EQ(kept_pages.back().pixel(20, 20, 4), wanted);
  EXPECT_EQ(kept_pages.back().pixel(0, 0, 4), (std::vector{0, 0, 0, 0}));
  for (const char* style : {"3", "4"}) {
    page(device + style, mark);
    for (int plane = 0; plane < 4; ++plane) {
      EXPECT_EQ(kept_pages.back().pixel(20, 20, 1, plane)[0], wanted[size_t(plane)]) << style;
    }
  }
  // The plates are counted and indexed from 0, so the earlier pages have to go first.
  kept_pages.clear();
  page(device + "1 /Separations true", mark);
  ASSERT_EQ(kept_pages.size(), 4u);
  const char* names[] = {"Cyan", "Magenta", "Yellow", "Black"};
  for (size_t plate = 0; plate < 4; ++plate) {
    EXPECT_EQ(kept_pages[plate].color_name, names[plate]);
    EXPECT_EQ(kept_pages[plate].pixel(20, 20)[0], wanted[plate]);
  }
}

TEST_F(FormatsTest, oneBit) {
  page("/ValuesPerComponent 2",
       "0 setgray 10 10 20 20 rectfill 1 setgray 15 15 moveto 25 15 lineto 25 25 lineto 15 25 "
       "lineto "
       "closepath 20 5 moveto 35 5 lineto 35 20 lineto closepath eofill");
  const KeptPage& page = kept_pages.back();
  // A row of 40 bits is padded to 64.
  EXPECT_EQ(page.parameters.at("BandWidth"), 64);
  // Rows count from the top, so row 30 is y from 9 to 10. Pixels that the edge of the black square
  // merely touches are inked too: column 30 is, column 31 is not.
  EXPECT_TRUE(page.ink(10, 10) && page.ink(30, 10) && page.ink(12, 30));
  // At 30, 30 the white triangle and at 20, 20 the white square lie over the black; the other two
  // were not reached by it.
  EXPECT_FALSE(page.ink(9, 10) || page.ink(31, 10) || page.ink(30, 30) || page.ink(20, 20) ||
               page.ink(35, 25));
}

TEST_F(FormatsTest, tenBitsAreRefused) {
  EXPECT_NE(run("<< /ValuesPerComponent 1024 >> setpagedevice").find("configurationerror"),
            std::string::npos);
}

}  // namespace
}  // namespace rip
