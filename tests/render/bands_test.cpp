// No raster may depend on how its page was cut into bands, nor on whether memory made the page be
// painted in parts.
#include "core/boot_settings.h"
#include "core/pagedev/partial_paint.h"
#include "tests/pagedev/fixture.h"

namespace rip {
namespace {

// Runs one PostScript job under different band memories and display list band heights and compares
// the rasters byte by byte. raster_of() puts the limits into the global boot_settings, sets the
// page device, runs the job and returns the single page that was kept. The operator paintpart lets
// a job paint what it has collected so far, so that a page made in parts can be held against one
// made in one go.
class BandsTest : public PagesTest {
 protected:
  BandsTest() {
    // A false from partial_paint() is an error only when one is pending. The entry is static, so
    // it outlives this constructor.
    static operator_entry part = {[] { return partial_paint() || pending_error == PsError::none; },
                                  system_name(sys::renderbands)};
    define_operator("paintpart", part);
  }
  ~BandsTest() override { boot_settings = {}; }

  std::vector<uint8_t> raster_of(size_t band_memory, double dl_band, const std::string& job) {
    // The limits must stand before setpagedevice runs, which already fails when the memory holds
    // no line.
    boot_settings.band_memory = band_memory;
    boot_settings.dl_band_inches = dl_band;
    kept_pages.clear();
    EXPECT_EQ(run("<< /PageSize [300 400] /HWResolution [100 100] >> setpagedevice " + job), "");
    EXPECT_EQ(kept_pages.size(), 1u);
    return kept_pages.empty() ? std::vector<uint8_t>() : kept_pages[0].raster();
  }
};

// Shapes of all kinds, under clips within clips, some of them reaching out of the page.
constexpr const char* kJob = R"(
  4711 srand
  /place { rand 1000 mod 500 mod 60 sub } def
  /shape {
    place place moveto place place lineto
    rand 1 and 0 eq { place place place place place place curveto } { place place lineto } ifelse
    closepath
  } def
  40 {
    gsave
    rand 7 mod 3 mod { shape rand 1 and 0 eq { clip } { eoclip } ifelse newpath } repeat
    rand 5 mod 0 eq { place place 200 200 rectclip } if
    4 {
      rand 256 mod 255 div setgray
      rand 3 mod 0 eq { place place 50 place rectfill } { shape shape eofill } ifelse
    } repeat
    grestore
    %s
  } repeat
  showpage)";

// The text in between runs after each of the 40 grestores, outside the clips. The job seeds rand
// itself, so its shapes are the same at each run.
std::string job(const char* between) {
  char text[2000];
  snprintf(text, sizeof text, kJob, between);
  return text;
}

TEST_F(BandsTest, anyBandHeightGivesTheSameRaster) {
  std::vector<uint8_t> whole = raster_of(8 << 20, 0.5, job(""));
  // Blank rasters would be equal too, so more than a tenth of the bytes must hold ink.
  size_t ink = whole.size() - size_t(std::count(whole.begin(), whole.end(), uint8_t{0}));
  EXPECT_GT(ink, whole.size() / 10);
  for (size_t memory : {3000, 10000, 50000, 200000}) {
    for (double dl_band : {0.0, 0.1, 0.5, 10.0}) {
      ASSERT_EQ(raster_of(memory, dl_band, job("")), whole) << memory << " " << dl_band;
    }
  }
}

TEST_F(BandsTest, partsGiveTheSameRasterAsAWhole) {
  std::vector<uint8_t> whole = raster_of(8 << 20, 0.5, job(""));
  EXPECT_EQ(raster_of(8 << 20, 0.5, job("paintpart")), whole);
  // paintpart also succeeds when nothing was painted, so the number of openings shows that the
  // page did come in parts.
  EXPECT_GT(kept_pages[0].times_opened, 30);
  EXPECT_EQ(raster_of(20000, 0.1, job("count 0 eq { paintpart } if")), whole);
}

// What was rendered of an erased page is no part of the next one.
TEST_F(BandsTest, erasedPartsAreGone) {
  EXPECT_EQ(run("<< /PageSize [50 50] >> setpagedevice 0 setgray 0 0 20 20 rectfill paintpart "
                "erasepage 30 30 10 10 rectfill showpage"),
            "");
  EXPECT_EQ(kept_pages.back().pixel(5, 45), std::vector{0});
  EXPECT_EQ(kept_pages.back().pixel(35, 15), std::vector{255});
  EXPECT_EQ(deleted_separations, 1);
}

// On the plate of a spot colour, gray brings the background back.
TEST_F(BandsTest, partsKnockOutToTheBackground) {
  for (const char* part : {"", "paintpart "}) {
    const std::string begin =
        "<< /PageSize [50 50] /Separations true /SeparationColorNames [/Gold] "
        "/EraseColor { 0 setgray } >> setpagedevice "
        "[/Separation /Gold /DeviceGray {}] setcolorspace 0.2 setcolor 0 0 20 20 rectfill ";
    EXPECT_EQ(run(begin + part + "0.5 setgray 10 10 20 20 rectfill showpage"), "");
    EXPECT_EQ(kept_pages.back().color_name, "Gold");
    // Gold alone gives 0.2 * 255 = 51. At column 15, row 35, which is 50 - 35 = 15 points up, the
    // gray lies over it and the background returns as 255.
    EXPECT_EQ(kept_pages.back().pixel(5, 45), std::vector{51}) << part;
    EXPECT_EQ(kept_pages.back().pixel(15, 35), std::vector{255}) << part;
  }
}

TEST_F(BandsTest, memoryForNoLineIsAnError) {
  boot_settings.band_memory = 1000;
  EXPECT_NE(run("<< /PageSize [3000 400] >> setpagedevice").find("VMerror"), std::string::npos);
}

}  // namespace
}  // namespace rip
