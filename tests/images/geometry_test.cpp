// Which sample each pixel shows, at any angle and size, under any clip, in any band.
#include <cmath>

#include "core/geometry/matrix.h"
#include "tests/images/fixture.h"

namespace rip {
namespace {

// Paints images under the matrices below, which shift, flip, turn, skew, enlarge and reduce, and
// compares the raster pixel by pixel. `expect_samples` takes each pixel back through the inverse
// matrix to find the sample it should show. Other tests need no such model: they set the page
// against one made another way, from single fills, from a clip applied afterwards, or with other
// bands and partial paints. The last ones count ink along joints and try images that are extremely
// thin, huge or flattened.
const ps_matrix kMatrices[] = {
    make_matrix(1, 0, 0, 1, 3, 2),           make_matrix(1, 0, 0, -1, -11, 50),
    make_matrix(-1, 0, 0, 1, 60, -4),        make_matrix(0, 1, 1, 0, 5, -3),
    make_matrix(0, -2.3, -0.7, 0, 50, 70),   make_matrix(3.7, 0, 0, -9.2, -40.3, 90.1),
    make_matrix(0.31, 0, 0, 0.43, 7.2, 9),   make_matrix(0.97, 0.26, -0.26, 0.97, 12, -3),
    make_matrix(-5, 3.1, -3.1, -5, 150, 60), make_matrix(0.3, -0.4, 0.4, 0.3, 5, 40),
    make_matrix(1, 0, 0.6, 1, -5, 5),        make_matrix(0.02, 1.5, 1.5, 0, 2, -9),
};

class ImageGeometryTest : public ImagesTest {
 protected:
  // 53 is no multiple of 8, so rows of one-bit samples end in padding that must not be painted.
  static constexpr int kWidth = 53, kHeight = 41;
  ImageGeometryTest() { size_ = 64; }

  static std::string concat(const ps_matrix& m) {
    return "[" + str(m.a) + str(m.b) + str(m.c) + str(m.d) + str(m.tx) + str(m.ty) + "] concat ";
  }

  // `ink_of` tells the ink for a sample, and for none at -1. Centres on an edge may go either way.
  template <typename Ink, typename Shown>
  void expect_samples(const ps_matrix& matrix, int rows, Ink&& ink_of, Shown&& shown) {
    ps_matrix inverse;
    ASSERT_TRUE(matrix_inverse(matrix, inverse));
    int wrong = 0;
    for (int i = 0; i < size_ * size_; ++i) {
      bool fits = false;
      // Four points a thousandth of a pixel around the centre are tried, and a match with any is
      // enough. Away from sample edges all four hit the same sample, so the test stays strict
      // there.
      for (ps_point off : {ps_point{.499, .499}, {.501, .499}, {.499, .501}, {.501, .501}}) {
        ps_point at = transform_point({i % size_ + off.x, i / size_ + off.y}, inverse);
        bool inside = at.x >= 0 && at.x < kWidth && at.y >= 0 && at.y < rows;
        fits |= shown(i % size_, i / size_) == ink_of(inside ? int(at.y) * kWidth + int(at.x) : -1);
      }
      wrong += !fits;
    }
    EXPECT_EQ(wrong, 0) << concat(matrix) << rows;
  }
};

TEST_F(ImageGeometryTest, aPixelShowsTheSampleUnderItsCentre) {
  // Seven bits in 8-bit samples keep the ink between 128 and 255, so no sample can be mistaken for
  // bare paper.
  Samples samples = random_samples(kWidth * kHeight, 7);
  for (const ps_matrix& matrix : kMatrices) {
    // Data that end early paint their whole rows.
    for (int rows : {kHeight, 17}) {
      // Nine samples too many begin a row that is never completed: with 17 rows, 910 samples are
      // given and the last nine must not show.
      Samples given(samples.begin(),
                    samples.begin() + std::min(rows * kWidth + 9, kWidth * kHeight));
      // `once` makes the string end the data; a plain string would be started again and fill the
      // missing rows.
      Bytes8 raster = page(kGray, concat(matrix) +
                                      image_dict(kWidth, kHeight, 8,
                                                 "/DataSource " + packed(given, 8, 1) + " once") +
                                      "image");
      expect_samples(
          matrix, rows, [&](int i) { return i < 0 ? 0 : 255 - samples[size_t(i)]; },
          [&](int x, int y) { return raster[size_t(y * size_ + x)]; });
    }
  }
}

TEST_F(ImageGeometryTest, bitsAsMasksAndAsImagesOnBothKindsOfRaster) {
  Samples samples = random_samples(kWidth * kHeight, 1);
  const std::string dict =
      image_dict(kWidth, kHeight, 1, "/DataSource " + packed(samples, 1, kWidth));
  for (const ps_matrix& matrix : kMatrices) {
    for (const char* paint : {"image", "imagemask"}) {
      // Sample 0 puts down ink both as black in an image and as the painted value of a mask. White
      // samples and places off the image both count as no ink.
      auto ink_of = [&](int i) { return i >= 0 && samples[size_t(i)] == 0; };
      Bytes8 gray = page(kGray, concat(matrix) + dict + paint);
      expect_samples(matrix, kHeight, ink_of,
                     [&](int x, int y) { return gray[size_t(y * size_ + x)] != 0; });
      page(kOneBit, concat(matrix) + dict + paint);
      const KeptPage& bits = kept_pages.at(0);
      Bytes8 words = bits.raster();
      expect_samples(matrix, kHeight, ink_of, [&](int x, int y) {
        // The one-bit raster holds its bytes in reverse within each group of four, and the
        // leftmost pixel is the highest bit. For x = 10, byte 1 ^ 3 = 2 is read, and bit 5 of it.
        return (words[size_t(y * size_ / 8 + (x / 8 ^ 3))] >> (7 - x % 8) & 1) != 0;
      });
    }
  }
}

TEST_F(ImageGeometryTest, cellsOfEverySizeAreScreenedAsFillsAre) {
  const std::string screen = "9 20 {dup mul exch dup mul add 1 exch sub} setscreen ";
  std::string image =
      image_dict(kWidth, kHeight, 4, "/DataSource " + packed(random_samples(999, 4), 4, 999));
  std::vector<ps_matrix> matrices(std::begin(kMatrices), std::end(kMatrices));
  // These two add cells far larger than a pixel, the second 300 wide on a page of 64.
  matrices.push_back(make_matrix(40, 0, 0, 23, -9, -5));
  matrices.push_back(make_matrix(300, 0, 0, 5, -280, 1));
  for (const ps_matrix& matrix : matrices) {
    Bytes8 gray = page(kGray, concat(matrix) + image + "image");
    std::string fills;
    // The gray page tells the tone of each pixel, which is then filled singly on the screened
    // device. Each fill ends its line because `page` runs a program line by line.
    for (int i = 0; i < size_ * size_; ++i) {
      fills += str(float(1 - gray[size_t(i)] / 255.0)) + "setgray" + str(i % size_) +
               str(i / size_) + "pixel\n";
    }
    EXPECT_TRUE(page(kOneBit, screen + concat(matrix) + image + "image") ==
                page(kOneBit, screen + fills))
        << concat(matrix);
  }
}

TEST_F(ImageGeometryTest, aClipTakesAwayAndChangesNothing) {
  const std::string clip =
      "40 50 moveto 40 11 60 11 60 50 curveto 9 60 lineto 13 3 lineto eoclip "
      "newpath 11 20 44 100 rectclip ";
  // The clip filled with black is 255 inside and 0 outside, so a bitwise AND with it keeps or
  // clears each ink value.
  Bytes8 inside = page(kGray, clip + "0 0 64 64 rectfill");
  for (int bits : {1, 4, 8}) {
    std::string image = image_dict(kWidth, kHeight, bits,
                                   "/DataSource " + packed(random_samples(999, bits), bits, 999));
    for (const ps_matrix& matrix : kMatrices) {
      Bytes8 wanted = page(kGray, concat(matrix) + image + "image");
      for (size_t i = 0; i < wanted.size(); ++i) wanted[i] &= inside[i];
      EXPECT_TRUE(page(kGray, clip + concat(matrix) + image + "image") == wanted) << concat(matrix);
    }
  }
}

TEST_F(ImageGeometryTest, nothingDependsOnBandsOrOnPartialPaints) {
  auto job = [&](const std::string& between) {
    std::string text =
        "40 50 moveto 40 11 90 11 90 50 curveto 0 64 lineto clip newpath "
        "0 20 200 100 rectclip ";
    std::string data = "/DataSource " + packed(random_samples(999, 8), 8, 1);
    for (const ps_matrix& matrix : kMatrices) {
      text += "gsave " + concat(matrix) + "/DeviceRGB setcolorspace << /ImageType 3 " +
              "/InterleaveType 3 /MaskDict " +
              image_dict(20, 20, 1, data + " /ImageMatrix [.4 0 0 .5 0 0]") + "/DataDict " +
              image_dict(kWidth, kHeight, 8, data + " /Decode [0 1 0 1 0 1]") +
              ">> image grestore " + between;
    }
    return text;
  };
  for (const char* device : {kOneBit, kRgb, kCmyk}) {
    // The previous device left small bands behind; the reference page needs the default settings
    // again.
    boot_settings = {};
    Bytes8 whole = page(device, job(""));
    boot_settings.band_memory = 600;
    boot_settings.dl_band_inches = 0.05;
    EXPECT_TRUE(page(device, job("")) == whole) << device;
    // Both jobs paint the extra pixel, so the partial paint after each image is the only
    // difference between them.
    EXPECT_TRUE(page(device, job(" 63 63 pixel paintpart ")) == page(device, job(" 63 63 pixel ")));
  }
}

TEST_F(ImageGeometryTest, aClipBoxAboveASmallerShapeIsTheSameInEveryBand) {
  // The box begins at y = 12, but the curve rises no higher than (50 + 3 * 11 + 3 * 11 + 50) / 8 =
  // 20.75. The rows between lie in the box and outside the shape, and must stay bare even when a
  // band holds nothing else.
  const std::string job =
      "gsave 0 0 moveto 64 0 lineto 0 64 lineto clip 1 setgray fill grestore "
      "10 50 moveto 10 11 60 11 60 50 curveto clip newpath 0 12 200 100 rectclip "
      "0 0 64 64 rectfill";
  Bytes8 whole = page(kGray, job);
  EXPECT_EQ(std::count(whole.begin(), whole.begin() + 20 * size_, 0), 20 * size_);
  boot_settings.band_memory = 600;
  EXPECT_TRUE(page(kGray, job) == whole);
}

// Programs count in units whose length is rounded, so joints come to lie beside the half of a
// pixel.
TEST_F(ImageGeometryTest, noPixelIsLeftOutBetweenTwoParts) {
  // Each column is one pixel wide and made of two images that meet at `joint`. With a unit of .25,
  // x = 1 puts the joint at 6 * .25 = 1.5, exactly on a pixel's centre; the other units move it
  // slightly to either side. `up` and `down` cover the same square from opposite ends.
  const std::string columns =
      "/up { 1 1 true [1 0 0 1 0 0] <80> imagemask } def "
      "/down { 1 1 true [1 0 0 -1 0 1] <80> imagemask } def "
      "1 1 60 { /x exch def /joint x 4 mul 2 add def gsave x 0 translate 1 unit scale "
      "gsave 1 joint scale lower grestore 0 joint translate 1 250 joint sub scale upper grestore } "
      "for ";
  for (const char* unit : {".25", ".2499999", ".249999", ".2500001", ".250001", ".25001"}) {
    for (const char* parts :
         {"/lower { up } def /upper { up } def ", "/lower { up } def /upper { down } def ",
          "/lower { down } def /upper { up } def ", "/lower { down } def /upper { down } def "}) {
      for (const char* turn : {"", "64 0 translate 90 rotate ", "0 64 translate 1 -1 scale "}) {
        const std::string job = "/unit " + std::string(unit) + " def " + parts + turn + columns;
        const Bytes8 raster = page(kGray, job);
        // 250 units make about 62.5 pixels, so 62 in each of 60 columns are certain and the one at
        // the end may go either way.
        EXPECT_GE(std::count(raster.begin(), raster.end(), 255), 60 * 62) << job;
      }
    }
  }
}

TEST_F(ImageGeometryTest, thinAndAbsurdImages) {
  const std::string one = " 1 1 true [1 0 0 1 0 0] <80> imagemask";
  // The image covers no pixel centre in height, yet shows as one row. Along its length centres
  // still decide: 1.2 to 4.2 takes in three.
  EXPECT_EQ(picture(5, 3, "1.2 1.2 translate 3 .01 scale" + one), "..... .###. .....");
  EXPECT_EQ(picture(3, 3, "1 1 translate 1e-30 1e-30 scale" + one), "... .#. ...");
  EXPECT_EQ(picture(4, 4, "45 rotate 9 .001 scale" + one), "#... .#.. ..#. ...#");
  EXPECT_EQ(picture(3, 2, "1 1 translate 1e30 1e30 scale" + one), "... .##");
  EXPECT_EQ(picture(3, 2, "30 rotate 1e30 1e30 scale -.5 -.5 translate" + one), "### ###");
  // A flattened user space paints nothing and raises no error, whereas a singular ImageMatrix, in
  // the last line of this test, is an error.
  EXPECT_EQ(picture(3, 2, "[1 1 2 2 0 0] concat" + one), "... ...");
  // The height is only claimed: `once` ends the data after two rows, and just these are painted.
  // The next two give a string that never runs out, and must stop with an error.
  EXPECT_EQ(picture(3, 3, "2 2147483647 8 [1 0 0 1 0 0] <00ff ff00> once image"), "#.. .#. ...");
  EXPECT_EQ(run("2147483647 2147483647 8 [1 0 0 1 0 0] <00> image").substr(0, 10), "limitcheck");
  EXPECT_EQ(run("1 2147483647 8 [1 0 0 1 0 0] <00> image").substr(0, 10), "limitcheck");
  // The string carries on over the end of a row: eight samples use it two and two thirds times, so
  // the second row starts with 80.
  EXPECT_EQ(picture(8, 2, "8 2 8 matrix <00ff80> image"), "#.4#.4#. 4#.4#.4#");
  EXPECT_EQ(run("1 1 8 [1 0 0 0 0 0] <00> image").substr(0, 15), "undefinedresult");
}

}  // namespace
}  // namespace rip
