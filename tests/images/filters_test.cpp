// Smoothing and averaging.
#include <fstream>
#include <set>
#include <sstream>

#include "core/images/scaling_filters.h"
#include "tests/images/fixture.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

// Checks the filters that rescale images, first alone and then as painted pages show them.
// `through` chains a Collected sink behind one filter and feeds it rows of numbers, so that the
// output can be compared sample by sample. The page tests depend on the procset that the fixture's
// constructor runs; they paint small images with `picture` and `page` and read back the ink. They
// settle when a dictionary key or user parameter turns smoothing on, and that colours hidden by a
// mask stay out of the result.
class Collected : public image_filter {
 public:
  Collected(Samples& samples, size_t row) : samples_(samples), row_(row) {}
  bool push(const uint16_t* row) override {
    samples_.insert(samples_.end(), row, row + row_);
    return true;
  }

 private:
  Samples& samples_;
  size_t row_;
};

// The filter passes finished rows to `next`, which appends them to `out`. Nothing is called after
// the last input row, so a filter must have pushed all its output by then. `in` has to hold whole
// rows of `row_in` words, components included, since the filter is given only a pointer.
Samples through(image_filter_ptr filter, size_t row_in, size_t row_out, const Samples& in) {
  Samples out;
  filter->next.reset(new Collected(out, row_out));
  std::vector<uint16_t> words(in.begin(), in.end());
  for (size_t i = 0; i < words.size(); i += row_in) EXPECT_TRUE(filter->push(&words[i]));
  return out;
}

class ImageFiltersTest : public ImagesTest {
 protected:
  // The procset as it is delivered, without the machinery of resources.
  ImageFiltersTest() {
    // `defineresource` is replaced by a version that drops the category, stores the instance in
    // userdict under its key and leaves null; `findresource` drops the category and loads the key.
    // This is why a job below can name `ImageFiltering` directly.
    std::stringstream text;
    text << std::ifstream(in_project("resources/dv/ProcSet/ImageFiltering")).rdbuf();
    EXPECT_EQ(run("/defineresource {pop userdict 3 1 roll put null} def "
                  "systemdict /findresource {pop load} put " +
                  text.str()),
              "");
  }
};

TEST_F(ImageFiltersTest, interpolationRunsFromEdgeToEdge) {
  // Halves round up: 100 and 51 average 75.5, giving 76, and 200 and 51 average 125.5, giving 126.
  EXPECT_EQ(through(interpolation_filter_create({2, 2}, {3, 3}, 1), 2, 3, {0, 100, 200, 51}),
            (Samples{0, 50, 100, 100, 88, 76, 200, 126, 51}));
  // Rows are copied where their number stays, and components keep apart.
  EXPECT_EQ(
      through(interpolation_filter_create({2, 2}, {5, 2}, 2), 4, 10, {0, 8, 8, 0, 1, 1, 1, 1}),
      (Samples{0, 8, 0, 8, 4, 4, 8, 0, 8, 0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}));
  // Samples may exceed 8 bits: 40 and 4095 average 2067.5, giving 2068.
  EXPECT_EQ(through(interpolation_filter_create({1, 3}, {1, 7}, 1), 1, 1, {0, 40, 4095}),
            (Samples{0, 0, 20, 40, 2068, 4095, 4095}));
}

TEST_F(ImageFiltersTest, resamplingTakesTheMeanOfAnArea) {
  // Each result covers 1.5 by 1.5 samples, so the middle one counts a quarter in all four. Top
  // left: (9 + 90 / 4) / 2.25 = 14.
  EXPECT_EQ(
      through(resampling_filter_create({3, 3}, {2, 2}, 1), 3, 2, {9, 0, 0, 0, 90, 0, 0, 0, 18}),
      (Samples{14, 10, 10, 18}));
  // Neither 37 / 5 nor 23 / 7 is whole, yet the weights must add up to one, or an even area would
  // change its value.
  EXPECT_EQ(through(resampling_filter_create({37, 23}, {5, 7}, 2), 74, 10, Samples(74 * 23, 255)),
            Samples(70, 255));
}

TEST_F(ImageFiltersTest, masksLoseTheirStairsAndKeepTheirHoles) {
  // Each of the 5 by 5 samples becomes 4 by 4, so the centre sample owns rows and columns 8 to 11
  // of the result. A result of the wrong size gives an empty string, which fails the comparison
  // without reading out of range.
  auto block_at_centre = [](const std::string& rows) {
    Samples in;
    for (char c : rows) {
      if (c != ' ') in.push_back(c == '1');
    }
    Samples out = through(mask_scaling_filter_create({5, 5}), 5, 20, in);
    std::string block;
    for (size_t i = 0; i < 16 && out.size() == 400; ++i) {
      block += (i && i % 4 == 0 ? " " : "") + std::to_string(out[(8 + i / 4) * 20 + 8 + i % 4]);
    }
    return block;
  };
  EXPECT_EQ(block_at_centre("00000 01110 01110 01110 00000"), "1111 1111 1111 1111");
  EXPECT_EQ(block_at_centre("00000 00100 01010 00100 00000"), "0000 0000 0000 0000");
  // One template as it stands, mirrored, and turned to the left.
  EXPECT_EQ(block_at_centre("00000 00000 01000 00110 00000"), "0000 0000 1000 1110");
  EXPECT_EQ(block_at_centre("00000 00000 00010 01100 00000"), "0000 0000 0001 0111");
  EXPECT_EQ(block_at_centre("00000 00010 00010 00100 00000"), "0000 0001 0001 0011");
  // Here the centre sample is itself set, and loses four of its sixteen cells at the lower right,
  // where the line bends away.
  EXPECT_EQ(block_at_centre("00000 00010 01100 00000 00000"), "1111 1111 1110 1000");
}

TEST_F(ImageFiltersTest, imagesAreSmoothedWhenTheyOrTheParametersAsk) {
  auto ramp = [](const std::string& keys) {
    return image_dict(2, 1, 8, "/ImageMatrix [.25 0 0 1 0 0] /DataSource <00ff> " + keys) + "image";
  };
  // Each sample is four pixels wide. The digit 0 is ink of less than a tenth, which differs from
  // the dot of bare paper.
  const std::string smooth = "##9630..", stepped = "####....";
  EXPECT_EQ(picture(8, 1, ramp("")), stepped);
  EXPECT_EQ(picture(8, 1, ramp("/Interpolate true")), smooth);
  EXPECT_EQ(picture(8, 1, "<< /InterpolateAllMasks true >> setuserparams " + ramp("")), stepped);
  EXPECT_EQ(picture(8, 1, "<< /InterpolateAllImages true >> setuserparams " + ramp("")), smooth);
  // Colours have to be blended, not indices: only index 5 is black, so blended indices 6 to 8
  // would all come out white and leave no tones.
  EXPECT_EQ(picture(8, 1,
                    "[/Indexed /DeviceRGB 9 {5 eq {0} {1} ifelse dup dup}] setcolorspace " +
                        ramp("/Interpolate true /Decode [5 9]")),
            smooth);
  // The string is reused for each row. Four samples go to a pixel across: half of them black give
  // ink 127, shown as 4, and one in four gives 2.
  EXPECT_EQ(picture(2, 1,
                    image_dict(8, 4, 8,
                               "/ImageMatrix [4 0 0 4 0 0] /DataSource <ff00ff00ff00ffff> "
                               "/Interpolate true") +
                        "image"),
            "42");
  // A job's own controller.
  EXPECT_EQ(picture(8, 1,
                    "/ImageFiltering << /ProcParams 9 dict /RunImageFilterController {pop "
                    "ImageFiltering /ProcParams get dup /TargetWidth 2.6 put "
                    "/TargetHeight 1 put 1 2 3} >> def " +
                        ramp("/Interpolate true")),
            "###44...");
}

TEST_F(ImageFiltersTest, imagesOfOneBitGetNoTonesThatWouldBeScreened) {
  auto bits = [](int width, int height, const std::string& keys) {
    return image_dict(width, height, 1, keys) + "image";
  };
  // Enlarging one bit stays stepped even when smoothing is asked for, while the reduction below
  // still averages to tones.
  const std::string code = "/ImageMatrix [.25 0 0 1 0 0] /DataSource <40> /Interpolate true";
  EXPECT_EQ(picture(8, 1, bits(2, 1, code)), "####....");
  const std::string fine = "/ImageMatrix [4 0 0 4 0 0] /DataSource <ab> /Interpolate ";
  EXPECT_EQ(picture(2, 1, bits(8, 4, fine + "true")), "42");
  // This key precedes the 256 that `page` adds, and the first of two equal keys counts. On such a
  // device the key Interpolate must make no difference.
  const std::string screened = std::string(kGray) + " /ValuesPerComponent 2 ";
  EXPECT_EQ(page(screened, bits(8, 4, fine + "true")), page(screened, bits(8, 4, fine + "false")));
}

TEST_F(ImageFiltersTest, masksAreSmoothedAloneAndWithTheirImages) {
  auto diagonal = [](int bits, const std::string& keys) {
    return image_dict(2, 2, bits, "/ImageMatrix [.25 0 0 .25 0 0] " + keys);
  };
  const std::string smooth =
      picture(8, 8, diagonal(1, "/Interpolate true /DataSource <4080>") + "imagemask");
  EXPECT_NE(smooth, picture(8, 8, diagonal(1, "/DataSource <4080>") + "imagemask"));
  EXPECT_EQ(smooth, picture(8, 8,
                            "<< /InterpolateAllMasks true >> setuserparams " +
                                diagonal(1, "/Decode [1 0] /DataSource <8040>") + "imagemask"));
  // Mask and gray samples alternate here, four bits each. The mask reads 0 f, then f 0, the same
  // diagonal as <4080>, and the gray is black throughout.
  EXPECT_EQ(smooth,
            picture(8, 8,
                    "<< /ImageType 3 /InterleaveType 1 /MaskDict " +
                        diagonal(4, "/Interpolate true") + "/DataDict " +
                        diagonal(4, "/Interpolate true /DataSource <00f0 f000>") + ">> image"));
}

// One gray, and black wherever the mask hides it: whatever is smoothed, nothing but the gray shows.
TEST_F(ImageFiltersTest, whatAMaskHidesIsNeverBlended) {
  constexpr int kSide = 24;
  const Samples hidden = random_samples(kSide * kSide, 1);
  auto row_of = [](const Samples& all, int row) {
    return Samples(all.begin() + row * kSide, all.begin() + (row + 1) * kSide);
  };
  Samples gray, together, fine;
  std::string by_row;
  for (int bit : hidden) {
    gray.push_back(bit ? 0 : 128);
    together.insert(together.end(), {bit, gray.back()});
  }
  for (int row = 0; row < kSide; ++row) {
    by_row += packed(row_of(hidden, row), 1, kSide) + packed(row_of(gray, row), 8, kSide);
    // Doubles the mask both ways: i runs through two rows of 48, and i = 50 gives 25 % 24, column
    // 1 of the second row.
    for (int i = 0; i < 4 * kSide; ++i) fine.push_back(hidden[size_t(row * kSide + i / 2 % kSide)]);
  }
  // `packed` puts brackets around each row, but the rows have to form one string.
  std::erase_if(by_row, [](char c) { return c == '<' || c == '>'; });

  // The matrix maps any side to the unit square, so a mask of 48 samples still covers an image of
  // 24.
  auto part = [](int side, int bits, const std::string& keys) {
    return image_dict(side, side, bits,
                      "/ImageMatrix [" + str(side) + "0 0" + str(side) + "0 0] " + keys);
  };
  for (int size : {5, 24, 31, 120}) {
    for (const char* smooth : {"/Interpolate true ", ""}) {
      const std::string mask = "/Interpolate true ";
      const std::string images[] = {
          masked(1, part(kSide, 8, mask),
                 part(kSide, 8, smooth + ("/DataSource " + packed(together, 8, 2 * kSide)))),
          masked(2, part(kSide, 1, mask),
                 part(kSide, 8, smooth + ("/DataSource <" + by_row + ">"))),
          masked(3, part(kSide, 1, mask + "/DataSource " + packed(hidden, 1, kSide)),
                 part(kSide, 8, smooth + ("/DataSource " + packed(gray, 8, kSide)))),
          masked(3, part(2 * kSide, 1, mask + "/DataSource " + packed(fine, 1, 2 * kSide)),
                 part(kSide, 8, smooth + ("/DataSource " + packed(gray, 8, kSide)))),
      };
      size_ = 120;
      for (const std::string& image : images) {
        const Bytes8 raster = page(kGray, str(size) + str(size) + "scale " + image);
        const std::set<int> inks(raster.begin(), raster.end());
        // Gray 128 is ink 127. Both values must occur, so a page left blank fails too.
        EXPECT_EQ(inks, (std::set{0, 127})) << size << smooth << image.substr(0, 50);
      }
    }
  }
}

}  // namespace
}  // namespace rip
