// What the page output controller may ask for when a band doesn't go out.
#include "core/boot_settings.h"
#include "tests/pagedev/fixture.h"

namespace rip {
namespace {

// Prints a page whose third and later band writes meet chosen answers, then checks the number that
// the job's own procedure kept and the rasters that arrived. The helper page shrinks the bands,
// installs the procedure, empties kept_pages and queues the answers before it paints; its result
// is the value of upsets. The settings are global, so the destructor puts them back for the next
// test.
class RefusalsTest : public PagesTest {
 protected:
  ~RefusalsTest() override { boot_settings = {}; }

  // A page of several bands whose third write meets these answers.
  std::string page(std::vector<int> answers) {
    boot_settings.band_memory = 2000;
    // The procedure stores its operand plus one: 3 after three repeated calls means that the last
    // was given 2, and 0 that it never ran.
    EXPECT_EQ(run("systemdict /statusdict statusdict put "
                  "<< /PageSize [50 60] >> setpagedevice statusdict /printerupset "
                  "{ /upsets exch 1 add def } put /upsets 0 def"),
              "");
    kept_pages.clear();
    refused_writes = {DeviceError::none, DeviceError::none};
    for (int answer : answers) refused_writes.push_back(static_cast<DeviceError>(answer));
    return run("0 setgray 0 0 50 60 rectfill showpage upsets");
  }
  static bool all_ink(const KeptPage& page) {
    std::vector<uint8_t> raster = page.raster();
    for (int32_t y = 0; y < 60; ++y) {
      for (int32_t x = 0; x < 50; ++x) {
        // Rows of 50 pixels are padded to 52 bytes.
        if (raster[size_t(y * 52 + x)] != 255) return false;
      }
    }
    return true;
  }
};

TEST_F(RefusalsTest, theCallIsRepeated) {
  EXPECT_EQ(page({kOutputRetryCall, kOutputRetryCall, kOutputRetryCall}), "3");
  ASSERT_EQ(kept_pages.size(), 1u);
  EXPECT_TRUE(all_ink(kept_pages[0]));
}

TEST_F(RefusalsTest, theSeparationBeginsAgain) {
  EXPECT_EQ(page({kOutputRestartSeparation}), "1");
  // The attempt that was broken off is kept too, at index 0.
  ASSERT_EQ(kept_pages.size(), 2u);
  EXPECT_TRUE(all_ink(kept_pages[1]));
}

TEST_F(RefusalsTest, theRestOfThePageIsNotWanted) {
  EXPECT_EQ(page({kOutputPageFinished}), "0");
  EXPECT_EQ(kept_pages.size(), 1u);
  EXPECT_LT(kept_pages[0].bands.size(), 4u);
  EXPECT_EQ(run("showpage"), "");
}

TEST_F(RefusalsTest, theBandsAreCopied) {
  EXPECT_EQ(page({kOutputBandStore}), "1");
  EXPECT_EQ(kept_pages[0].times_opened, 2);
}

TEST_F(RefusalsTest, failuresEndTheOperator) {
  EXPECT_EQ(page({static_cast<int>(DeviceError::ioerror)}).substr(0, 7), "ioerror");
  EXPECT_EQ(run("showpage"), "");
  EXPECT_TRUE(all_ink(kept_pages.back()));  // the page is still there
}

}  // namespace
}  // namespace rip
