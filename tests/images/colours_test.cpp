// A sample gives the levels that a fill of its colour gives, however it is kept and painted.
#include <numeric>

#include "core/dl/colorant_marks.h"
#include "core/images/color_cache.h"
#include "tests/images/fixture.h"

namespace rip {
namespace {

// Paints the same random samples once as an image and once as a filled pixel for each, and
// requires equal rasters over many colour spaces, depths and devices. In ImageColoursTest,
// as_fills and as_image write the two programs and compare renders and matches them; its other
// tests check overprinting and which plates count as marked. The tests of the colour cache check
// how far its results may stray from exact conversion and how many conversions it may ask for.
struct Space {
  const char* space;
  int components;
  double low = 0, high = 1;  // of Decode
};

// Tests pick rows by index, so new ones belong at the end: 1 is the reversed gray, 2 RGB, 3
// inverted CMYK and 5 the /Gold tint. Row 1 decodes from 1.5 down to -0.25, beyond the range of
// gray at both ends. The indexed row decodes up to 5 although its table ends at 3, which gives
// fractions and indexes past the end.
const Space kSpaces[] = {
    {"/DeviceGray", 1},
    {"/DeviceGray", 1, 1.5, -0.25},
    {"/DeviceRGB", 3},
    {"/DeviceCMYK", 4, 1, 0},
    {"[/Indexed /DeviceRGB 3 <ff0000 00ff00 123456 ffffff>]", 1, 0, 5},
    {"[/Separation /Gold /DeviceCMYK {0 exch dup .5 mul 0}]", 1},
    {"[/Separation /All /DeviceGray {1 exch sub}]", 1},
    {"[/Separation /None /DeviceGray {}]", 1},
    {"[/DeviceN [/Yellow /Cyan] /DeviceRGB {1 index}]", 2},
    {"[/DeviceN [/Cyan /Magenta /Yellow /Black /Gold] /DeviceCMYK {mul}]", 5},
};

// The order of separations gives the colorant numbers that the tests of marked plates use: 0 cyan,
// 1 magenta, 2 yellow, 3 black and 4 gold.
const std::string kPlates =
    "/ProcessColorModel /DeviceCMYK /Separations true "
    "/SeparationColorNames [/Gold] "
    "/SeparationOrder [/Cyan /Magenta /Yellow /Black /Gold] ";

class ImageColoursTest : public ImagesTest {
 protected:
  // Writes the samples as one interleaved source or, if several is set, as one source for each
  // component. Rows of image data start on a byte boundary, so packed is told how many samples a
  // row has: width in a separate source, width times the components in an interleaved one. The
  // height is not passed but follows from the number of samples.
  static std::string as_image(const Space& space, const Samples& samples, int width, int bits,
                              bool several) {
    auto n = size_t(space.components);
    std::string keys = "/Decode [";
    for (size_t i = 0; i < n; ++i) keys += str(space.low) + str(space.high);
    keys += several ? "] /MultipleDataSources true /DataSource [" : "] /DataSource ";
    for (size_t i = 0; several && i < n; ++i)
      keys += packed(every(samples, n, i), bits, size_t(width));
    keys += several ? "]" : packed(samples, bits, size_t(width) * n);
    return std::string(space.space) + " setcolorspace 3 1 translate " +
           image_dict(width, int(samples.size() / n) / width, bits, keys) + "image";
  }

  // Applies the Decode formula itself, so that the fills do not depend on the image code under
  // test. For example, sample 1 of 2 bits with Decode 1.5 to -0.25 becomes 1.5 - 1.75 / 3, about
  // 0.917. Pixel number p goes to column p % width of row p / width.
  static std::string as_fills(const Space& space, const Samples& samples, int width, int bits) {
    std::string text = std::string(space.space) + " setcolorspace 3 1 translate ";
    for (size_t i = 0, pixel = 0; i < samples.size(); ++pixel) {
      for (int c = 0; c < space.components; ++c) {
        text += str(float(space.low + samples[i++] * (space.high - space.low) / ((1 << bits) - 1)));
      }
      text += "setcolor" + str(int(pixel) % width) + str(int(pixel) / width) + "pixel\n";
    }
    return text;
  }

  // The fills are rendered once, as the reference. Both layouts of the data must then match them
  // byte for byte, with no allowance for rounding.
  void compare(const std::string& device, const std::string& before, const Space& space, int bits,
               int width, int height) {
    Samples samples = random_samples(size_t(width * height * space.components), bits);
    Bytes8 fills = page(device, before + as_fills(space, samples, width, bits));
    for (bool several : {false, true}) {
      EXPECT_TRUE(page(device, before + as_image(space, samples, width, bits, several)) == fills)
          << device << space.space << " of " << bits << " bits, " << width << " wide, " << several;
    }
  }
};

TEST_F(ImageColoursTest, everySpaceAndDepthOnEveryRaster) {
  // Tint 1 of /All, the initial colour of that space, puts ink on every plate under one corner of
  // the image. An image that leaves a plate alone where a fill would clear it is thus found out,
  // and the rest of the image lies on bare ground.
  const std::string before = "[/Separation /All /DeviceGray {}] setcolorspace 0 0 9 9 rectfill ";
  for (const std::string& device :
       {std::string(kGray), std::string(kOneBit), std::string(kRgb), std::string(kCmyk), kPlates}) {
    for (const Space& space : kSpaces) {
      // Rows of 27 samples end within a byte at the low depths: with one component they take 27,
      // 54 and 108 bits, so 4, 7 and 14 bytes with padding. The 5 samples of 12 bits below take 60
      // bits and end in half a byte.
      for (int bits : {1, 2, 4, 8}) compare(device, before, space, bits, 27, bits == 8 ? 20 : 3);
      compare(device, before, space, 12, 5, 2);
    }
  }
}

TEST_F(ImageColoursTest, twelveBitsThroughTables) {
  // The page has to hold the image's 91 pixels and its offset of 3. The 91 * 91 = 8281 samples are
  // about twice the 4096 values of 12 bits, so that a table of all values is worth making.
  size_ = 96;
  compare(kGray, "", kSpaces[1], 12, 91, 91);
  compare(kCmyk, "", kSpaces[5], 12, 91, 91);
}

TEST_F(ImageColoursTest, transferAndBlackGenerationInEveryLayout) {
  // Each component gets a transfer curve of its own, so that curves applied to the wrong component
  // show up.
  const std::string before =
      "{dup mul} {1 exch sub} {sqrt} {.5 mul} setcolortransfer "
      "{.5 mul} setblackgeneration {.25 mul} setundercolorremoval ";
  for (const char* model : {"RGB", "CMYK"}) {
    for (int style = 2; style <= 4; ++style) {
      std::string device = "/ProcessColorModel /Device" + std::string(model) +
                           " /InterleavingStyle " + char('0' + style);
      compare(device, before, kSpaces[2], 8, 27, 20);
      compare(device, before, kSpaces[3], 8, 27, 20);
    }
  }
}

TEST_F(ImageColoursTest, betweenTheStepsOfToneTables) {
  const std::string curve = "{sqrt} settransfer ";
  for (const Space& space : {kSpaces[1], kSpaces[2], kSpaces[5]}) {
    compare(kOneBit, "2 0 {add 2 div} setscreen " + curve, space, 8, 27, 20);
    compare(kGray, "<< /TableBasedColor false >> setsystemparams " + curve, space, 8, 27, 20);
    // The program above switched tables off for good. Without this the next space's one-bit
    // comparison would run without them too.
    system_params.TableBasedColor = true;
  }
  // So many pixels that levels are remembered.
  size_ = 104;
  // 10,000 pixels share the 4096 colours that three 4-bit samples can make, so colours recur. The
  // transfer function jumps between 0 and 1 from one hundredth to the next, so a level remembered
  // for a merely similar colour would be plainly wrong.
  compare(kOneBit, "2 0 {add 2 div} setscreen {100 mul cvi 2 mod} settransfer ", kSpaces[2], 4, 100,
          100);
}

TEST_F(ImageColoursTest, overprintLeavesPlatesThatTheSpaceDoesNotName) {
  // Returns the four inks of one pixel after the program has painted on a ground of .2 .4 .6 .8,
  // which is 51, 102, 153 and 204.
  auto inks = [&](const std::string& program) {
    page(kCmyk, ".2 .4 .6 .8 setcmykcolor 0 0 9 9 rectfill " + program);
    return kept_pages.at(0).pixel(0, 0, 4);
  };
  const std::string gray = "1 1 8 [1 0 0 1 0 0] <ff> image";
  // White gray clears all four plates. With overprint it clears black alone, the one plate that
  // gray names, while the CMYK image names all four and so clears even where its samples are 0.
  EXPECT_EQ(inks(gray), (std::vector{0, 0, 0, 0}));
  EXPECT_EQ(inks("true setoverprint " + gray), (std::vector{51, 102, 153, 0}));
  EXPECT_EQ(inks("true setoverprint 1 1 8 [1 0 0 1 0 0] <00ff0000> false 4 colorimage"),
            (std::vector{0, 255, 0, 0}));
  EXPECT_EQ(inks("true setoverprint [/Separation /Magenta /DeviceGray {}] setcolorspace " +
                 image_dict(1, 1, 8, "/DataSource <00>") + "image"),
            (std::vector{51, 0, 153, 204}));
  // On a proof, which has no plate for it.
  const std::string spot =
      "true setoverprint << /TransformedSpotOverprint true >> setuserparams "
      "[/Separation /Relief /DeviceCMYK { dup .6 mul exch 0 exch 0 exch 0 mul }] setcolorspace ";
  // At tint 1 the transform gives .6 0 0 0. Cyan rises from 51 to .6 * 255 = 153, and the zeros
  // leave the other plates as they were. Fill, image and shading must agree on this.
  for (const std::string paint :
       {"1 setcolor 0 0 1 1 rectfill",
        "<< /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 8 /Decode [0 1] "
        "/ImageMatrix [1 0 0 1 0 0] /DataSource <ff> >> image",
        "<< /ShadingType 2 /ColorSpace currentcolorspace /Coords [0 0 9 0] /Function << "
        "/FunctionType 2 /Domain [0 1] /C0 [1] /C1 [1] /N 1 >> >> shfill"}) {
    EXPECT_EQ(inks(spot + paint), (std::vector{153, 102, 153, 204})) << paint;
  }
}

TEST_F(ImageColoursTest, aPlateIsMarkedByWhatTheSamplesPutOnIt) {
  EXPECT_EQ(run("<< /PageSize [20 20] " + kPlates +
                ">> setpagedevice 2 1 8 [1 0 0 1 0 0] <00000000 00010000> false 4 colorimage"),
            "");
  // The data's one sample that is not 0 is a magenta of 1 out of 255. That is enough to mark plate
  // 1, and zeros mark nothing.
  for (int colorant = 0; colorant < 5; ++colorant) {
    EXPECT_EQ(dl_colorant_marked(colorant), colorant == 1) << colorant;
  }
}

// A red sample beside hidden black ones, in all the forms in which a mask can come.
TEST_F(ImageColoursTest, whatAMaskHidesMarksNoPlate) {
  // The matrix scales by width / 4, so a picture and its mask both cover 4 units whatever their
  // widths: 2 samples cover 2 units each, and 8 samples half a unit each.
  auto data = [](int width, int bits, const std::string& source, const std::string& more = "") {
    return image_dict(width, 1, bits,
                      more + "/Decode [0 1 0 1 0 1 0 1] /ImageMatrix [" + str(width / 4.0) +
                          "0 0 1 0 0] /DataSource " + source);
  };
  auto mask = [](int width, int bits, const std::string& source = "") {
    return image_dict(width, 1, bits, "/ImageMatrix [" + str(width / 4.0) + "0 0 1 0 0] " + source);
  };
  const std::string picture = data(2, 8, "<00ffff00 000000ff>");
  // Red marks magenta and yellow, 1 and 2; a 3 means that the black sample showed. A mask bit of 0
  // lets the picture through. Of 8 bits, <0f> shows the first four, exactly the red half, while
  // <03> shows six and so part of the black. With imagemask two bits count and the rest is
  // padding: <3f> begins with 00 and paints nothing although ones follow.
  const struct {
    std::string image;
    std::vector<int> marked;
  } cases[] = {
      {masked(1, mask(2, 8), data(2, 8, "<0000ffff00 ff000000ff>")), {1, 2}},
      {masked(2, mask(2, 1), data(2, 8, "<40 00ffff00 000000ff>")), {1, 2}},
      {masked(3, mask(2, 1, "/DataSource <40>"), picture), {1, 2}},
      {masked(3, mask(8, 1, "/DataSource <0f>"), picture), {1, 2}},
      {masked(3, mask(8, 1, "/DataSource <03>"), picture), {1, 2, 3}},
      {masked(3, mask(2, 1, "/DataSource <40>"), data(2, 2, "<3c03>")), {1, 2}},
      {masked(3, mask(2, 1, "/DataSource <c0>"), picture), {}},
      {data(2, 8, "<00ffff00 000000ff>", "/ImageType 4 /MaskColor [0 0 0 255]") + "image", {1, 2}},
      {"[/DeviceN [/Yellow /Gold] /DeviceCMYK {}] setcolorspace " +
           masked(3, mask(2, 1, "/DataSource <40>"),
                  data(2, 8, "<ff00 00ff>", "/Decode [0 1 0 1]")),
       {2}},
      {"0 0 1 0 setcolor 2 1 true [.5 0 0 1 0 0] <7f> imagemask", {2}},
      {"0 0 1 0 setcolor 2 1 true [.5 0 0 1 0 0] <3f> imagemask", {}},
      {"0 0 1 0 setcolor 2 1 false [.5 0 0 1 0 0] <c0> imagemask", {}},
      {"/TransparentCMYK setcolorspace " +
           data(2, 8, "<000000000000 0001 00ff0000 ffff 00000000>",
                "/ImageType 11 /Decode [-1 1 -1 1 -1 1 -1 1]") +
           "image",
       {1}},
  };
  for (const auto& [image, wanted] : cases) {
    // What is marked must not depend on how the image lies, so each case is also run turned by a
    // quarter and at a slant.
    for (const char* turn : {"", "90 rotate 0 -9 translate ", "30 rotate "}) {
      EXPECT_EQ(run("<< /PageSize [20 20] " + kPlates + ">> setpagedevice 5 5 translate " + turn +
                    "/DeviceCMYK setcolorspace " + image),
                "");
      std::vector<int> marked;
      for (int colorant = 0; colorant < 5; ++colorant) {
        if (dl_colorant_marked(colorant)) marked.push_back(colorant);
      }
      EXPECT_EQ(marked, wanted) << turn << image;
    }
  }
}

// Large enough for the grid: 2 components need 40,960 pixels.
class ColorCacheTest : public ImagesTest {
 protected:
  // Paints a 256 by 256 image whose first component is the column and whose second is the row, and
  // sets transforms to the number of times the tint procedure ran. 128 points at 144 dots an inch
  // are 256 pixels, so each sample has a pixel of its own. The data procedure builds one row a
  // call, with y counting up from -1.
  Bytes8 duotone(const std::string& parameters, const std::string& tint, int& transforms) {
    size_ = 256;
    Bytes8 raster =
        page("/ProcessColorModel /DeviceGray /HWResolution [144 144] /PageSize [128 128]",
             "<< " + parameters +
                 " >> setsystemparams /calls 0 def /y -1 def /row 512 string def "
                 "[/DeviceN [/A /B] /DeviceGray {/calls calls 1 add def " +
                 tint + "}] setcolorspace " +
                 image_dict(256, 256, 8,
                            "/Decode [0 1 0 1] /DataSource {/y y 1 add def 0 1 255 "
                            "{row exch dup 2 mul exch 3 copy put pop 1 add y put} for row}") +
                 "image counted 0 calls 255 and put counted 1 calls -8 bitshift 255 and put "
                 "counted 2 calls -16 bitshift put");
    run_and_keep("counted");
    const uint8_t* count = operand(0).string;
    // An element of a string holds one byte, so the program splits its count in three, lowest
    // first. Two would not do: a call for each of 65,536 pixels already overflows them.
    transforms = count[0] | count[1] << 8 | count[2] << 16;
    pop_operands(1);
    return raster;
  }
  // The string is made before a page is run, so that the page's program can write the count into
  // it and duotone can fetch it afterwards.
  ColorCacheTest() { run("/counted 3 string def"); }

  // Goes by the length of a: a shorter b throws from at, and bytes of a longer b past that length
  // are not compared.
  static int largest_difference(const Bytes8& a, const Bytes8& b) {
    int most = 0;
    for (size_t i = 0; i < a.size(); ++i) most = std::max(most, std::abs(a[i] - b.at(i)));
    return most;
  }
};

TEST_F(ColorCacheTest, aGridStandsInForTheTintTransform) {
  int calls;
  Bytes8 exact = duotone("/TableBasedColor false", "mul", calls);
  // Without tables the procedure runs at least once for each of the 65,536 pixels; with them at
  // most 2 * 32 * 32 + 9 = 2057 times, at the price of one level.
  EXPECT_GE(calls, 256 * 256);
  EXPECT_LE(largest_difference(exact, duotone("/TableBasedColor true", "mul", calls)), 1);
  EXPECT_LE(calls, 2 * 32 * 32 + 9);

  Bytes8 dithered = duotone("/FasterImageColor true", "mul", calls);
  EXPECT_LE(calls, 32 * 32 + 9);
  // Between 32 grid points lie 31 steps of about 8 levels. Integer division makes the limit 16 + 1
  // = 17 for a single pixel, while the averages below may differ by 1 only.
  EXPECT_LE(largest_difference(exact, dithered), 2 * 255 / 31 + 1);
  EXPECT_NEAR(std::accumulate(dithered.begin(), dithered.end(), 0.0) / 65536,
              std::accumulate(exact.begin(), exact.end(), 0.0) / 65536, 1);
  EXPECT_EQ(dithered.back(), 0);
  // The dither has to be repeatable: the same page painted again gives the same bytes.
  EXPECT_TRUE(dithered == duotone("/FasterImageColor true", "mul", calls));
}

TEST_F(ColorCacheTest, cellsThatAreNotSmoothAreConvertedExactly) {
  // The tint drops the second component and steps from 0 to 1 between columns 130 and 131, since
  // .51 * 255 is 130.05. Interpolation across the step would give grays in between, so no
  // difference is allowed. The limit of 6000 calls shows that the smooth cells still use the grid.
  const std::string jump = "pop .51 gt {1} {0} ifelse";
  int calls;
  Bytes8 exact = duotone("/TableBasedColor false", jump, calls);
  EXPECT_EQ(largest_difference(exact, duotone("/TableBasedColor true", jump, calls)), 0);
  EXPECT_LT(calls, 6000);
}

// As gray in RGB becomes black ink alone.
TEST_F(ColorCacheTest, grayHasNoSpecksOfOtherInks) {
  size_ = 256;
  // The data procedure gives both components of a pixel the number of its row. The transform takes
  // the first ink from their difference, which is therefore 0 all over, and sets the last two to
  // 0.
  auto photograph = [this](const std::string& tables) {
    return page(kCmyk,
                "<< /TableBasedColor " + tables +
                    " >> setsystemparams /y -1 def /row 512 string def "
                    "[/DeviceN [/A /B] /DeviceCMYK {2 copy sub abs .7 mul 3 1 roll pop 0 0}] "
                    "setcolorspace " +
                    image_dict(256, 256, 8,
                               "/Decode [0 1 0 1] /DataSource {/y y 1 add def 0 1 511 "
                               "{row exch y put} for row}") +
                    "image");
  };
  const Bytes8 exact = photograph("false"), quick = photograph("true");
  const uint8_t paper = exact.at(3);
  for (size_t i = 0; i < exact.size(); ++i) {
    // Only bare paper is compared: where the exact page has no ink the quick one must have none,
    // but levels of ink that is there may differ.
    ASSERT_TRUE(exact[i] != paper || quick.at(i) == paper) << i;
  }
}

// The inks of a lithograph by their sum, and how often they were asked for.
struct SumOfInks : ExactColors {
  static constexpr size_t kInks = 6;
  // Reads kInks floats for each colour and writes one level. Six full inks give 6 * 40 = 240,
  // which stays below the top of 255. The count adds up over calls, so each run needs an object of
  // its own.
  bool convert(const float* values, uint16_t* levels, int count) override {
    calls += count;
    for (int i = 0; i < count; ++i, values += kInks) {
      levels[i] = uint16_t(std::accumulate(values, values + kInks, 0.f) * 40);
    }
    return true;
  }
  int calls = 0;
};

TEST_F(ColorCacheTest, grainOfEachInkCostsLittleMoreThanExactColours) {
  constexpr int kBlocks = 6000, kPixels = 100;
  const std::vector<Interval> ranges(SumOfInks::kInks, Interval{0, 1});
  const uint16_t top = 255;
  // The generator starts from 1 in each run, so both runs see the same inputs and their levels can
  // be compared. When memory is short, every 50th block is followed by a purge, 120 in all, and
  // the cache has to go on working after each.
  auto convert = [&](bool short_of_memory, SumOfInks& exact) {
    image_color_cache cache(exact, ranges, {&top, 1});
    std::vector<uint16_t> inputs(kPixels * SumOfInks::kInks), levels(kBlocks * kPixels);
    uint32_t random = 1;
    for (int block = 0; block < kBlocks; ++block) {
      for (uint16_t& input : inputs) {
        random = random * 1664525 + 1013904223;
        // Takes the upper half of the number, as the low bits of such a generator repeat after few
        // steps. The remainder can reach kImageLookupLevels itself, so full ink occurs as well.
        input = uint16_t((random >> 16) % (kImageLookupLevels + 1));
      }
      EXPECT_TRUE(cache.interpolate(inputs.data(), &levels[size_t(block * kPixels)], kPixels));
      if (short_of_memory && block % 50 == 0) image_color_cache::purge(1);
    }
    return levels;
  };
  SumOfInks exact, again;
  const std::vector<uint16_t> levels = convert(false, exact);
  // The limit is four conversions for each of the 600,000 colours. The second check demands equal
  // levels, so whatever a purge drops must not change a result.
  EXPECT_LT(exact.calls, 4 * kBlocks * kPixels);
  EXPECT_TRUE(levels == convert(true, again));
}

}  // namespace
}  // namespace rip
