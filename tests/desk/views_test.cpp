// Reading, drawing and reducing pages, against the plainest arithmetic.
#include <gtest/gtest.h>

#include "app/shell/views/page_picture.h"
#include "app/shell/views/page_reduction.h"
#include "app/shell/windows/figures.h"
#include "core/host_services.h"
#include "tests/desk/made_page.h"
#include "tests/server/server.h"

namespace rip {
namespace {

using Names = std::vector<std::string>;

// Keeps the page files of one test in a folder of its own and opens, draws and reduces them by
// name.
class Views : public testing::Test {
 protected:
  // The set is returned even when opening is expected to fail. Such callers only check the error
  // and drop the set.
  std::unique_ptr<RoamPageSet> open(const Names& names, RoamError expected = RoamError::none) {
    auto pages = std::make_unique<RoamPageSet>(folder_ / "", 16 << 10);
    EXPECT_EQ(pages->open(names), expected);
    return pages;
  }
  // Empty when it fails.
  static std::vector<uint32_t> draw(RoamContext& picture, FxRect area) {
    // The rows follow each other without a gap, so pixel i lies at column i % width and row i /
    // width of the area. The checks below count on that.
    std::vector<uint32_t> pixels(size_t(area.width * area.height));
    return picture.RoamDraw({area, pixels.data(), area.width}) ? pixels : std::vector<uint32_t>();
  }
  // Gives the number of steps taken, the last one included, or -1 when the reduction fails. A
  // result of 1 means that the first step was already the last, as when a finished reduced file is
  // found.
  static int reduce(RoamPageSet& pages, int factor) {
    PageReduction reduction(pages, factor);
    int steps = 1;
    auto state = reduction.step();
    for (; state == PageReduction::State::going_on; state = reduction.step()) ++steps;
    return state == PageReduction::State::done ? steps : -1;
  }
  void write(const MadePage& page, const std::string& name) {
    ASSERT_TRUE(page.write(folder_ / "", name));
  }

  TestFolder folder_;
};

// Of the square with that corner.
uint32_t expected_pixel(const std::vector<MadePage>& pages, int x, int y, int side = 1,
                        int hidden = -1) {
  // Part 0 ends in bits 16 to 23, part 1 below it, and part 2 in the lowest byte.
  uint32_t pixel = 0;
  for (int part = 0; part < 3; ++part) {
    int left = 255, index = 0;  // of the paper's light, or of the dark on a screen
    for (const MadePage& page : pages) {
      for (int channel = 0; channel < page.channels; ++channel) {
        // Channels are counted on through all the pages, and a hidden one still takes its number.
        // `hidden` thus names a plate only while each plate has one channel.
        if (index++ == hidden) continue;
        int sum = 0;
        for (int i = 0; i < side * side; ++i)
          sum += page.sample(channel, x + i % side, y + i / side);
        // The mean of the square, brought to 0 to 255. With 8 of 16 one-bit samples set it is 8 *
        // 255 / 16 = 127, as the division cuts off.
        int amount = sum * (page.depth == 1 ? 255 : 1) / (side * side);
        const bool is_light = page.depth == 8 && page.style != 4;
        // The amount is turned over when exactly one of the two holds: the page is negative, or it
        // is an RGB page whose samples do not stand for light. A negative RGB page of the second
        // kind is therefore left as it is.
        if (page.negative != (page.is_rgb() && !is_light)) amount = 255 - amount;
        const int solid = page.colour(channel, part);
        // Adding 127 before dividing by 255 rounds to the nearest. An ink part of 55 at amount 128
        // gives (200 * 128 + 127) / 255 = 100.
        const int depth = ((page.is_rgb() ? solid : 255 - solid) * amount + 127) / 255;
        // One-bit pages at full size take the darkest ink at a point. All others let each ink
        // weaken what the earlier ones left: 128 under a depth of 155 becomes (128 * 100 + 127) /
        // 255 = 50.
        left = page.depth == 1 && side == 1 ? std::min(left, 255 - depth)
                                            : (left * (255 - depth) + 127) / 255;
      }
    }
    // For RGB the sum was kept as darkness, so it is turned into light only here.
    pixel = pixel << 8 | uint32_t(pages[0].is_rgb() ? 255 - left : left);
  }
  return pixel;
}

// Both depths, with gray, process and RGB colours, some of them negative. Fields not given keep
// the defaults of MadePage.
const MadePage kShapes[] = {{1, 1, 1},
                            {8, 1, 1},
                            {1, 1, 1, "DeviceGray", true},
                            {8, 2, 4},
                            {8, 2, 6},
                            {8, 3, 4},
                            {8, 4, 4},
                            {1, 3, 4},
                            {1, 4, 6},
                            {8, 2, 3, "DeviceRGB"},
                            {8, 3, 3, "DeviceRGB", true},
                            {8, 4, 3, "DeviceRGB"},
                            {1, 3, 3, "DeviceRGB"}};

TEST_F(Views, EveryShapeIsDrawnAndReduced) {
  for (const MadePage& page : kShapes) {
    SCOPED_TRACE(&page - kShapes);
    write(page, "a.PGB");
    auto pages = open({"a.PGB"});
    RoamContext picture(*pages);
    // Neither area starts at a multiple of eight columns, so a row of one-bit samples is entered
    // in the middle of a byte.
    for (const FxRect area : {FxRect{250, 60, 351, 143}, FxRect{3, 0, 300, 70}}) {
      const std::vector<uint32_t> pixels = draw(picture, area);
      ASSERT_FALSE(pixels.empty());
      for (int i = 0; i < std::ssize(pixels); ++i) {
        ASSERT_EQ(pixels[size_t(i)],
                  expected_pixel({page}, area.x + i % area.width, area.y + i / area.width))
            << i;
      }
    }
    for (const int factor : {2, 4, 5, 8, 24, 64}) {
      // An empty file takes the place of the reduction left by the previous factor or shape. More
      // than one step then shows that the work was really done anew.
      folder_.write("a.RP0", "");
      ASSERT_GT(reduce(*pages, factor), 1);
      auto reduced = open({"a.RP0"});
      // The reduced page is rounded up, so a rest at the edge gets a pixel too: 601 columns by 8
      // would give 76.
      EXPECT_EQ(reduced->header().image_width, (page.width + factor - 1) / factor);
      RoamContext small(*reduced);
      // Rounded down, unlike the page itself, so only squares that are whole are compared. Of
      // those 76 columns the last would be left out.
      const int width = page.width / factor;
      const std::vector<uint32_t> pixels = draw(small, {0, 0, width, page.height / factor});
      ASSERT_FALSE(pixels.empty());
      for (int i = 0; i < std::ssize(pixels); ++i) {
        ASSERT_EQ(pixels[size_t(i)],
                  expected_pixel({page}, i % width * factor, i / width * factor, factor))
            << factor << " " << i;
      }
    }
  }
}

// Stripes of paper, red, cyan and black, with blank bands above them.
TEST_F(Views, EveryPageThatJobsCanAskForShowsItsColours) {
  const std::string runs = " /RunLength true", bits = " /ValuesPerComponent 2";
  const std::string plates = "1 /Separations true", cmy = " /ProcessColorModel /DeviceCMY",
                    rgb = " /ProcessColorModel /DeviceRGB";
  // Each request follows "/InterleavingStyle " in the job, so it has to begin with the number of
  // the style.
  Names requests = {plates + rgb + " /SeparationColorNames [/Spot]",
                    "4" + rgb + runs + " /ValuesPerComponent 1024",
                    "2" + rgb + " /ResamplingFactor 2", "2" + cmy + " /NegativePrint true",
                    plates + rgb + " /NegativePrint true"};
  for (const std::string& model : {cmy, cmy + "K", rgb, rgb + "K"}) {
    for (const std::string& style :
         {plates, std::string("2"), std::string("3"), std::string("4")}) {
      for (const std::string& form : {std::string(), runs, bits}) {
        // Four models, four styles and three forms make 48. Style 2 with two values per component
        // is left out for each model, which leaves 44, and 49 with the five above.
        if (style != "2" || form != bits) requests.push_back(style + model + form);
      }
    }
  }
  Server server;
  server.dv.write("PageBuffers/CNTL", "/ThroughPut << /DeleteMode 0 >>");
  server.set("Devices/DevCSS/TIFF", "/OverrideSeparations false");
  server.set("ConfigureRIP", "/BandSize 64");
  std::string job;
  for (const std::string& request : requests) {
    // The 0 is a left edge that grows by 80 before each square is filled, so red starts at 80,
    // cyan at 160 and black at 240, while the first 80 units stay paper. The squares are 80 high
    // on a page of 480, so all above them is blank. save and restore keep one request from
    // changing the next.
    job += "save << /PageSize [320 480] /InterleavingStyle " + request +
           " >> setpagedevice 0 [[1 0 0] [0 1 1] [0 0 0]] { aload pop setrgbcolor 80 add "
           "dup 0 80 80 rectfill } forall pop showpage restore\n";
  }
  // Printed after the last page, so seeing it means that the whole job has been run. The flush
  // sends it on at once.
  server.drop("a", job + "(all done) = flush");
  server.start();
  server.wait_for("all done");
  server.stop();

  const std::string folder = server.dv / "PageBuffers/";
  // A page with separations has several files, which are gathered under its number. The map sorts
  // by that number, which puts the pages in the order of the requests.
  std::map<int, Names> files_of_page;
  for (const std::string& name : server.files("PageBuffers", ".PGB")) {
    RoamPageSet pages(folder, 0);
    ASSERT_EQ(pages.open({&name, 1}), RoamError::none) << name;
    files_of_page[pages.header().page_number].push_back(name);
  }
  // The loop below moves one request on for each page, so the counts must agree or it would pair
  // them wrongly or run past the end.
  ASSERT_EQ(files_of_page.size(), requests.size());
  auto request = requests.begin();
  for (auto& [number, names] : files_of_page) {
    SCOPED_TRACE(*request);
    // A negative page shows each colour reversed. Exclusive or with 0xFFFFFF turns it back, so one
    // list of colours serves for all requests.
    const uint32_t sense = request++->ends_with("NegativePrint true") ? 0xFFFFFF : 0;
    // The second round opens the reduced files that the first one made. It depends on the
    // reduction and the change of names at the end of this loop.
    for (const bool is_reduced : {false, true}) {
      RoamPageSet pages(folder, 0);
      ASSERT_EQ(pages.open(names), RoamError::none);
      RoamContext picture(pages);
      const int width = pages.header().image_width, height = pages.header().image_height;
      // The top right corner lies in a blank band. The other four points are three rows above the
      // bottom, in the middle of each stripe: at 1/8, 3/8, 5/8 and 7/8 of the width.
      std::vector<uint32_t> seen = draw(picture, {width - 1, 0, 1, 1});
      for (int stripe = 0; stripe < 4; ++stripe) {
        seen.push_back(draw(picture, {width * (2 * stripe + 1) / 8, height - 3, 1, 1}).at(0));
      }
      for (uint32_t& pixel : seen) pixel ^= sense;
      EXPECT_EQ(seen, (std::vector<uint32_t>{0xFFFFFF, 0xFFFFFF, 0xFF0000, 0x00FFFF, 0}))
          << is_reduced;
      if (!is_reduced) reduce(pages, 6);
      for (std::string& name : names) name = ReducedFileName(name);
    }
  }
}

TEST_F(Views, ThirtyTwoPlatesAreOverlaidAndSwitched) {
  std::vector<MadePage> plates;
  Names names;
  for (int ink = 0; ink < 32; ++ink) {
    // emplace_back returns the new element, so the same page and name are kept for the comparison
    // and written to the folder.
    write(plates.emplace_back(MadePage{.first_ink = ink}), names.emplace_back(std::to_string(ink)));
  }
  auto pages = open(names);
  EXPECT_EQ(pages->RoamGetJobTitle() + pages->RoamGetSeparationLetters().substr(0, 3),
            "1. Job C**");
  RoamContext picture(*pages);
  // None hidden, then the first and the last of the 32, where an index that is off by one would
  // show.
  for (const int hidden : {-1, 0, 31}) {
    std::vector<bool> visible(32, true);
    if (hidden >= 0) visible[size_t(hidden)] = false;
    picture.RoamSetVisibleSeparations(visible);
    const std::vector<uint32_t> pixels = draw(picture, {0, 40, 600, 1});
    for (int x = 0; x < 600; ++x)
      ASSERT_EQ(pixels.at(size_t(x)), expected_pixel(plates, x, 40, 1, hidden));
  }
}

// The page is higher than what is kept of it, and made for a plug-in that decodes its bands.
TEST_F(Views, BandsThatWereForgottenAreReadAgain) {
  const MadePage page = {.depth = 1,
                         .style = 4,
                         .channels = 2,
                         .width = 40,
                         .height = 9000,
                         .plugin_decompression = 7};
  write(page, "a");
  auto pages = open({"a"});
  // Goes down to the last row and then back up, so bands read early are needed again after others
  // took their place. The set of pages lasts through all five draws, while each has a new context.
  for (const int top : {0, 3000, 6000, 2900, 0}) {
    RoamContext picture(*pages);
    const std::vector<uint32_t> pixels = draw(picture, {39, top, 1, 3000});
    for (int y = 0; y < 3000; ++y)
      ASSERT_EQ(pixels.at(size_t(y)), expected_pixel({page}, 39, top + y));
  }
}

// A box in the middle of painting a window would let that window be closed under it.
TEST_F(Views, ABandThatDoesNotDecodeRaisesNoAlertOfItsOwn) {
  ASSERT_TRUE(MadePage().write(folder_ / "", "a.PGB", [](auto& band) { band[9] = 1; }));
  // Overwrites the last two bytes of a file and keeps its length, so the damage shows only when
  // the data is decoded.
  auto damage = [&](const char* name) {
    std::string file = folder_.read(name);
    folder_.write(name, file.replace(file.size() - 2, 2, "\xFA\xFA"));
  };
  // Any alert now fails the test. The service is shared by the whole process, so it has to be
  // emptied again at the end.
  host_services.alert = [](std::string_view text) { ADD_FAILURE() << text; };
  const int steps = reduce(*open({"a.PGB"}), 4);
  damage("a.RP0");
  // As many steps as the first time, and not 1: the damaged reduction was made again from the
  // page.
  EXPECT_EQ(reduce(*open({"a.PGB"}), 4), steps);
  damage("a.PGB");
  auto pages = open({"a.PGB"});
  RoamContext picture(*pages);
  EXPECT_TRUE(draw(picture, {0, 200, 1, 1}).empty());
  host_services.alert = {};
}

TEST_F(Views, BadPagesAreRefusedAndNeverDrawn) {
  write({}, "a");
  write({.width = 600}, "narrower");
  // Pages of one set must agree in size, and a width of 600 differs from the default page.
  open({"a", "narrower"}, RoamError::mismatched);
  open({"a", "gone"}, RoamError::unreadable);
  auto pages = open({"a"});
  RoamContext picture(*pages);
  EXPECT_FALSE(draw(picture, {0, 0, 10, 10}).empty());
  // The file is cut after it was opened, so the loss can only be found while reading. The rows at
  // the top could be drawn before; those from 190 on are now refused.
  std::filesystem::resize_file(folder_ / "a", std::filesystem::file_size(folder_ / "a") - 100);
  EXPECT_TRUE(draw(picture, {0, 190, 10, 10}).empty());
  EXPECT_EQ(reduce(*pages, 4), -1);
  // A reduction that fails leaves no file behind that a later one could take for finished.
  EXPECT_FALSE(std::filesystem::exists(folder_ / "a.RP0"));
}

TEST_F(Views, AReducedFileIsUsedAgainUnlessItIsDamaged) {
  write({}, "a.PGB");
  auto pages = open({"a.PGB"});
  const int steps = reduce(*pages, 4);
  const std::string whole = folder_.read("a.RP0");
  EXPECT_EQ(reduce(*pages, 4), 1);
  // Cut short by 50 bytes, the file is not taken as finished. It is made again in the full number
  // of steps and comes out the same, byte for byte.
  folder_.write("a.RP0", whole.substr(0, whole.size() - 50));
  EXPECT_EQ(reduce(*pages, 4), steps);
  EXPECT_EQ(folder_.read("a.RP0"), whole);

  write({.negative = true}, "a.PGB");
  // The page is now negative, yet one step is enough, and the reduced file opens as negative too.
  EXPECT_EQ(reduce(*open({"a.PGB"}), 4), 1);
  EXPECT_TRUE(open({"a.RP0"})->header().image_negate);

  RipConfiguration wanted = {.reduced_roam_factor = 8,
                             .min_reduced_roam_width = 800,
                             .min_reduced_roam_height = 800,
                             .options = {}};
  // By 8 the page would be 625 by 375, with both sides under 800. By 4 it is 1250 by 750, and the
  // width alone is enough. The square below would be 750 by 750 even at 2, so it gets 0, no
  // reduction.
  EXPECT_EQ(ChooseReductionFactor(5000, 3000, wanted), 4);
  EXPECT_EQ(ChooseReductionFactor(1500, 1500, wanted), 0);
}

TEST(Figures, AreRoundedAsTheOperatorExpects) {
  EXPECT_EQ(FormatSize(15 << 10) + FormatSize(20 << 20) + FormatSize(3ull << 30),
            "15Kb20.0Mb3.00Gb");
  // 3725 seconds are 3600 + 2 * 60 + 5. Below an hour only minutes and seconds are given.
  EXPECT_EQ(FormatElapsed(3725) + " " + FormatElapsed(59), "1:02:05 0:59");
  // 1536 bytes are 1.5Kb and round up to 2Kb, and with a total of 0 the brackets are left out. The
  // long long constants are needed, since 3 << 30 does not fit in an int.
  EXPECT_EQ(FormatBytesRead(1536, 0) + FormatBytesRead(3ll << 30, 4ll << 30),
            "2Kb3072.00Mb (4194304Kb)");
}

}  // namespace
}  // namespace rip
