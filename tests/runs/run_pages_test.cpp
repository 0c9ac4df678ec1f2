// Pages of run lines have the samples of rasters, by both readers, and the words that were asked
// for.
#include <sys/resource.h>

#include <cmath>
#include <csignal>
#include <cstring>
#include <set>

#include "core/dl/device_operations.h"
#include "core/halftone/screen_cell.h"
#include "core/pagedev/buffers/rle_screen_store.h"
#include "core/pagedev/buffers/run_line_source.h"
#include "tests/runs/fixture.h"
#include "tests/tools/cell_lattice.h"

namespace rip {
namespace {

// Ends in a space, like the device strings here, so that further keys can be appended. The second
// key matters where a later object overprints only some inks: the larger ink is then kept instead
// of the later one.
const std::string kRuns = "/RunLength true /RunPartialOverprint true ";
const std::string kRgb = "/ProcessColorModel /DeviceRGB ";
// N takes the last 8 of 64 bits, 56 to 63. Read back as 32-bit words, that is the low byte of the
// second word, so a tag of 5 makes that word 5.
const std::string kTags =
    "<< /A << /Width 64 /TagType 3 /Tags << /N << /Start 56 /Width 8 /Type /integertype >> >> >> "
    ">> setgstatetagdict ";
// Nine inks need conversions that leave nine numbers. From one number, eight rounds of dup leave 1
// + 8; from three, two copies leave 3 + 3 + 3; from four, a copy and a dup leave 4 + 4 + 1.
const std::string kInks =
    "/ProcessColorModel /DeviceN /SeparationColorNames [/a /b /c /d /e /f /g /h /i] "
    "/CustomConversions [{ 8 { dup .9 mul } repeat } { 3 copy 3 copy } { 4 copy dup }] ";

// Prints a program as a raster and as run lines and compares the two through two separate readers,
// the fixture's samples() and bands() below, so that a fault shared by writer and one reader still
// shows.
class RunPages : public RunSession {
 protected:
  // All bands, as the program's own reader gives them.
  Samples bands(const std::vector<std::string>& names, RunPixels pixels = RunPixels::side_by_side) {
    Samples all;
    for (const std::string& name : names) {
      PageBuffer file;
      EXPECT_TRUE(file.open(device_list, name, kOpenRead) == DeviceError::none &&
                  file.present_as_raster(pixels));
      const PageHeader& page = file.page().header;
      // In style 3 a band holds the lines of one plane after those of another, and in style 2 a
      // line holds the samples of all channels side by side. Other styles have one plane of one
      // sample a pixel.
      const int planes = page.interleaving_style == 3 ? page.num_channels : 1;
      const int width = page.image_width * (page.interleaving_style == 2 ? page.num_channels : 1);
      std::vector<Samples> by_plane(size_t(planes), Samples{});
      for (int band = 0; band < page.max_band; ++band) {
        PageBuffer::BandShape shape;
        Samples data(size_t(page.bytes_in_band));
        size_t got = 0;
        EXPECT_TRUE(file.band_shape(band, shape) &&
                    file.read_band(band, data, got) == DeviceError::none);
        for (int line = 0; line < shape.lines; ++line) {
          const auto first = data.begin() + line * page.bytes_in_line;
          Samples& plane = by_plane[size_t(line / (shape.lines / planes))];
          // Only the first width bytes are samples; the rest of the line is padding and would
          // spoil the comparison.
          plane.insert(plane.end(), first, first + width);
        }
      }
      // Joining whole planes, not bands, makes the result independent of where the page was cut
      // into bands, which may differ between rasters and run lines.
      for (const Samples& plane : by_plane) all.insert(all.end(), plane.begin(), plane.end());
    }
    return all;
  }

  void expect_as_raster(const std::string& device, const std::string& runs,
                        const std::string& program, const std::string& raster_program = "") {
    // The raster may have a program of its own, for cases where the run page is painted in a way
    // that must not change its samples.
    const auto raster = print(device, raster_program.empty() ? program : raster_program);
    const auto lines = print(device + kRuns + runs, program);
    EXPECT_TRUE(samples(lines) == samples(raster)) << device << runs;
    EXPECT_TRUE(bands(lines) == bands(raster)) << device << runs;
  }

  // After all lines of the first page.
  RunLineDecoder decoded(const std::vector<std::string>& names) {
    PageBufferReader page(path(names.at(0)));
    // Lines are read in order from the first, as a line may replay what an earlier one stored. The
    // counts in kinds add up over the page, while pixels are those of the last line.
    for (int y = 0; y + 1 < page.height(); ++y) page.read_runs(y);
    return page.read_runs(page.height() - 1);
  }

  static std::vector<std::string> devices() {
    return {"",
            kPlates,
            kRgb + "/InterleavingStyle 2 ",
            kRgb + "/InterleavingStyle 3 ",
            kRgb + "/InterleavingStyle 4 ",
            std::string(kCmyk) + "/InterleavingStyle 2 ",
            std::string(kCmyk) + "/InterleavingStyle 3 ",
            std::string(kCmyk) + "/InterleavingStyle 4 "};
  }
};

TEST_F(RunPages, HaveTheSamplesOfRastersInEveryLayout) {
  const std::string cache = "/RunCacheSize 64 /RunCacheNumber 40 /RunCacheConsecutive true ";
  for (const std::string& device : devices()) {
    expect_as_raster(device, "", scene());
    // Unequal resolutions and a coloured page make mistakes in either direction, or in areas that
    // nothing paints, visible.
    const std::string tinted =
        device + "/HWResolution [200 150] /EraseColor { .8 .9 .7 setrgbcolor } ";
    expect_as_raster(tinted, cache, scene(kNextScreen));
    // The raster is of the plain scene, so neither the other screen nor painting the page in parts
    // may alter a sample.
    expect_as_raster(tinted, cache, scene(std::string(kNextScreen) + "paintpart"), scene());
  }
}

TEST_F(RunPages, TenBitsAreFinerThanEight) {
  for (const std::string& device : devices()) {
    const Samples raster = samples(print(device, scene()));
    const auto lines = print(device + kRuns + "/ValuesPerComponent 1024", scene());
    const Samples top_bits = samples(lines);
    // The tolerance is 3 steps of 255, since the top eight bits of a ten-bit value need not equal
    // the value rounded to eight bits at once.
    EXPECT_TRUE(std::ranges::equal(raster, top_bits, [](int a, int b) {
      return std::abs(a - b) <= 3;
    })) << device;
  }
  const auto lines =
      print(kRuns + "/ValuesPerComponent 1024", "500 1023 div setgray clippath fill");
  // Ink is the complement of gray: 1023 - 500 = 523. Eight bits could not tell this value from its
  // neighbours.
  EXPECT_EQ(decoded(lines).pixels[0][9].ink, 523);
  // The program's own reader gives the top eight bits, 523 >> 2 = 130.
  EXPECT_EQ(bands(lines)[9], 523 >> 2);
}

TEST_F(RunPages, SheetsAddTheInksOfTheirColorants) {
  const std::string sheets = kPlates + std::string("/SeparationDetails << /SeparationStyle 3 >> ");
  expect_as_raster(sheets, "", scene(kNextScreen));
  // Each line of such a sheet is of two bands.
  boot_settings.band_memory = 12 << 10;
  // The procedure takes the array left before it: the roll brings it above the two copies of the
  // dictionary and the key, ready for put. Cyan and black thus get different Positions, and the
  // second rectangle crosses the first from x 30 to 39.
  expect_as_raster(kPlates, "",
                   "/at { << /HalftoneType 1 /Frequency 9 /Angle 45 /SpotFunction { pop } >> "
                   "dup /Positions 4 -1 roll put } def << /HalftoneType 5 /Separations true "
                   "/Default [] at /Cyan [[0 0 1]] at /Black [[20 -9 1]] at >> sethalftone "
                   ".5 0 0 .2 setcmykcolor 10 20 30 25 rectfill "
                   ".8 0 0 .3 setcmykcolor 30 10 9 40 rectfill");
}

TEST_F(RunPages, MoreThanFourInksSideBySideAreThoseOfTheirPlanes) {
  const auto planes = print(kInks + "/InterleavingStyle 3", scene());
  const auto lines = print(kInks + kRuns + "/InterleavingStyle 2", scene());
  // Makes sure that the long form of a colour was really used; otherwise the comparisons below
  // would pass without testing it.
  EXPECT_GT(decoded(lines).kinds[kRunLongColor], 0);
  EXPECT_TRUE(samples(lines) == samples(planes));
  // The page is stored side by side, so the reader is asked to sort its inks into planes to match
  // the raster of style 3.
  EXPECT_TRUE(bands(lines, RunPixels::in_planes) == bands(planes));
}

TEST_F(RunPages, BandsAndLinesMayOutgrowThePool) {
  // Bar i stands at x = 7i mod 95, one wide and nine high from y 20. As 7 and 95 have no common
  // factor the bars spread over all 95 columns, some 31 on top of one another in each, so a few
  // lines get very many runs.
  const std::string busy =
      "1 1 3000 { dup 200 mod 255 div setgray 7 mul 95 mod 20 1 9 rectfill } for " + scene();
  for (size_t workers : {0, 2}) {
    boot_settings.workers = workers;
    for (size_t kilobytes : {12, 80}) {
      boot_settings.band_memory = kilobytes << 10;
      expect_as_raster("", "", busy);
      expect_as_raster(std::string(kCmyk) + "/InterleavingStyle 2 ", "",
                       busy + "paintpart " + busy);
    }
  }
}

TEST_F(RunPages, WorkersWriteTheSameBytes) {
  // Zero workers and three must give the same file, however the bands were shared out.
  boot_settings.band_memory = 60 << 10;
  std::vector<std::string> files;
  for (size_t workers : {0, 3}) {
    boot_settings.workers = workers;
    const std::string bytes =
        folder().read(print(kRuns + "/RunCacheSize 99 /RunCacheNumber 9", scene())[0]);
    // Compared from this mark on, which leaves out whatever the file has before it.
    files.push_back(bytes.substr(bytes.find("pgbimage")));
  }
  EXPECT_TRUE(files[0] == files[1]);
}

// A poll may end an object in the middle of a string. Its characters go up through the bands.
TEST_F(RunPages, PatternedAndTaggedTextHasTheSameBytesWhereverItIsCut) {
  boot_settings.band_memory = 100 << 10;
  boot_settings.dl_band_inches = 0;
  // Three rows of sixteen set bits, at the high end of each word. The fourth word stays zero and
  // lies beyond the 12 bytes that the form declares.
  uint32_t bits[4] = {0xffff0000, 0xffff0000, 0xffff0000};
  const bitmap_form letter = {FormKind::bitmap, 16, 3, 4, 0, 12, reinterpret_cast<uint8_t*>(bits)};
  // A whole step and a fractional one, so that pattern cells fall on pixel borders in one case and
  // between them in the other.
  for (const char* step : {"5", "5.3"}) {
    // Equal files fall together in a set, so one element at the end means that both ways of
    // cutting the text gave the same bytes.
    std::set<std::string> stored;
    for (int together : {9, 2}) {
      pages.clear();
      EXPECT_EQ(
          run("/before save def << " + kRuns + "/PageSize [200 64] >> setpagedevice " + kTags +
              "/A /N 5 setgstatetag << /PatternType 1 /PaintType 1 /TilingType 2 "
              "/BBox [0 0 5 5] /XStep " +
              step +
              " /YStep 5 /PaintProc { pop .3 setgray "
              "0 0 2 5 rectfill .6 setgray 3 0 1 5 rectfill } >> matrix makepattern "
              "setpattern 0 0 1 1 rectfill"),  // leaves the paint prepared
          "");
      EXPECT_TRUE(dl_commit_object(together));
      // Three rows of three letters, each letter 20 further right. Letter 4, for example, goes to
      // x 80, y 20, as i / 3 is a whole division.
      for (int32_t i = 0; i < 9; ++i) EXPECT_TRUE(device_ops.add_form(&letter, 20 * i, i / 3 * 20));
      // The text must be committed before the next program changes its colour and tag.
      EXPECT_TRUE(dl_commit_object());
      EXPECT_EQ(run("0 setgray /A /N 6 setgstatetag 190 0 5 64 rectfill showpage before restore"),
                "");
      const std::string bytes = folder().read(pages.at(0));
      stored.insert(bytes.substr(bytes.find("pgbimage")));
    }
    EXPECT_EQ(stored.size(), 1u) << step;
  }
}

TEST_F(RunPages, SpansLongerThanARunAndPagesWiderThanAPosition) {
  // The rectangle is 2^17 + 3 pixels long and starts off the left edge, so both the length and the
  // positions after it go beyond 16 bits.
  const std::string wide = "/PageSize [140000 2] ", fill = ".5 setgray 3 0 131075 1 rectfill";
  expect_as_raster(wide, "", fill);
  expect_as_raster(wide + kCmyk + "/InterleavingStyle 2 ", "", fill);
  // The width is 2^24, one more than 24 bits can hold. Ten characters are just the name of the
  // error, without what follows it.
  EXPECT_EQ(run("<< /RunLength true /PageSize [16777216 1] >> setpagedevice").substr(0, 10),
            "limitcheck");
}

TEST_F(RunPages, CopiesOfAPageInPartsAreAllWhole) {
  const Samples whole = samples(print("", scene()));
  const auto copies = print(kRuns, scene("paintpart") + "2 renderbands erasepage");
  // Two copies come from renderbands and a third page from the end of the job. That one was erased
  // before, so only the first two are compared with the whole page.
  ASSERT_EQ(copies.size(), 3u);
  for (const std::string& copy : {copies[0], copies[1]}) EXPECT_TRUE(samples({copy}) == whole);
}

TEST_F(RunPages, AnEnlargedImageStoresEachRowOnce) {
  const std::string image = "96 64 scale 3 4 8 [3 0 0 4 0 0] <102030405060708090a0b0c0> image";
  for (const auto& [keys, stored] :
       {std::pair("/RunCacheSize 64 /RunCacheNumber 9", 4),
        {"/RunCacheSize 64 /RunCacheNumber 3", 2},
        {"/RunCacheSize 4 /RunCacheNumber 99", 0},
        {"/RunCacheSize 4 /RunCacheNumber 99 /RunCacheConsecutive true", 4},
        {"", 0}}) {
    // Each of the image's 4 rows covers 16 of the 64 lines: one store and 15 replays if it is
    // kept, 16 packed lines if not. With two rows kept that makes 2, 30 and 32. Kinds is a copy
    // that may be changed, as looking up a kind that did not occur adds it with zero.
    auto kinds = decoded(print(kRuns + keys, image)).kinds;
    EXPECT_EQ(kinds[kRunStore], stored) << keys;
    EXPECT_EQ(kinds[kRunReplay], stored * 15) << keys;
    EXPECT_EQ(kinds[kRunPacked], 64 - stored * 16) << keys;
  }
}

TEST_F(RunPages, OnlyColoursUnderPartialOverprintKeepTheLargerInk) {
  // Managed colours give some yellow where the job had none.
  const std::string program =
      "0 0 .8 0 setcmykcolor 0 0 96 20 rectfill 0 0 .1 0 setcmykcolor 0 20 96 20 rectfill "
      "<< /DeviceCMYKOther [/DeviceN [/p /q /r /s] /DeviceCMYK { exch pop .3 exch }] >> "
      "setinterceptcolorspace << /OverprintProcess true >> setuserparams true setoverprint "
      ".4 .6 0 0 setcmykcolor 0 0 20 64 rectfill";
  const std::string device = std::string(kCmyk) + "/InterleavingStyle 2 ";
  expect_as_raster(device, "", program);
  EXPECT_GT(decoded(print(device + kRuns, program)).kinds[kRunCombine], 0);
  const RunLineDecoder plain = decoded(print(device + "/RunLength true", program));
  EXPECT_FALSE(plain.kinds.contains(kRunCombine));
  // The last line lies in the lower part, where yellow was .8. The later run gives .3 of 1023,
  // about 307; had the larger ink been kept it would be near 818.
  EXPECT_NEAR(plain.pixels[2][5].ink, 307, 4);  // the later run has won
}

TEST_F(RunPages, RunsCarryTheTagsOfTheirObjects) {
  for (const char* between : {"", "paintpart"}) {
    PageBufferReader page(path(print(
        kRuns, "0 0 9 64 rectfill " + kTags + "/A /N 5 setgstatetag 20 9 9 20 rectfill " + between +
                   " /A /N 6 setgstatetag 40 0 9 20 rectfill 60 15 9 40 rectfill")[0]));
    for (int y = 0; y < 64; ++y) {
      const RunLineDecoder& line = page.read_runs(y);
      for (const auto& [x, tag] : {std::pair(4, 0u), {24, 5}, {44, 6}, {64, 6}}) {
        const RunLineDecoder::Pixel& pixel = line.pixels[0][size_t(x)];
        // Outside the rectangles nothing was painted, so there is no tag to compare.
        if (!pixel.painted) continue;
        // A negative index means that the run has no tags, which counts as 0. Otherwise the set is
        // looked up by tag type 3, and its second word holds N in its low byte.
        EXPECT_EQ(pixel.tags < 0 ? 0 : line.tag_sets[size_t(pixel.tags)].at(3).at(1), tag)
            << x << " " << y;
      }
    }
  }
}

TEST_F(RunPages, RequestsThatCannotBeMetAreRefused) {
  // Some values are wrong only in their company: 2 values per component are taken for a raster and
  // 1024 for run lines, but neither the other way round.
  for (const char* request :
       {"/RunLength true /ValuesPerComponent 2", "/ValuesPerComponent 1024", "/ScreeningLate false",
        "/RunLength true /RunOverlap false", "/RunCacheSize -1", "/RunCacheNumber -1",
        "/ScreeningAccelerator (none)"}) {
    EXPECT_EQ(error_of(std::string("<< ") + request + " >> setpagedevice"), "configurationerror")
        << request;
  }
}

// ---------------------------------------------------------------- screens

int32_t word_at(const std::string& bytes, size_t at) {
  int32_t word;
  // Copied rather than cast, as an offset into a string need not be aligned for a word.
  std::memcpy(&word, &bytes.at(at), 4);
  return word;
}

// From the bytes of its file alone.
struct StoredScreen {
  explicit StoredScreen(const std::string& file)
      : lattice(word_at(file, 28), word_at(file, 32), word_at(file, 36), word_at(file, 40)),
        levels(word_at(file, 68)),
        divisor(word_at(file, 84)),
        rank(size_t(word_at(file, 64))) {
    std::memcpy(&per_level, &file.at(52), 8);
    std::vector<uint16_t> order(2 * rank.size());
    // The fixed part takes 92 bytes. Two 16-bit numbers for each place follow, all the x first and
    // then all the y, and whatever is left is a table of words by level. With 9 places the table
    // would begin at 92 + 36 = 128.
    const size_t end = 92 + 2 * order.size();
    std::memcpy(order.data(), &file.at(92), 2 * order.size());
    paper_pixels.resize((file.size() - end) / 4);
    std::copy(file.begin() + ptrdiff_t(end), file.end(),
              reinterpret_cast<char*>(paper_pixels.data()));
    // Turns the stored order round: the file lists places by turn, while inks() needs the turn of
    // a given place.
    for (size_t i = 0; i < rank.size(); ++i)
      rank[lattice.place_of(order[i], order[rank.size() + i])] = i;
    if (!paper_pixels.empty()) return;  // thresholds begin at the page's corner
    centre =
        cell_centre({word_at(file, 28), word_at(file, 32), word_at(file, 36), word_at(file, 40)},
                    word_at(file, 60), word_at(file, 80));
  }

  bool inks(int x, int y, int ink) const {
    // Rounds to the nearest level, counted from full ink. With 100 levels and ink 51 the division
    // gives 5227 / 255 = 20, so the level is 80; full ink gives level 0.
    const int level = levels - (levels * ink + 127) / 255;
    auto paper = size_t(level * per_level + 0.5);
    if (paper > rank.size() / 2) paper -= size_t(divisor);
    if (!paper_pixels.empty()) paper = paper_pixels.at(size_t(level));
    // Places whose rank is below the paper count stay paper, the others are inked. Zero ink is
    // tested by itself, as the count may have been lowered by the divisor and would then leave
    // some places inked.
    return ink > 0 && rank[lattice.place_of(x + centre.x, y + centre.y)] >= paper;
  }

  CellLattice lattice;
  int levels, divisor;
  double per_level = 1;
  // By place in the lattice, its turn in the stored order. Low ranks are the first to become
  // paper.
  std::vector<size_t> rank;
  std::vector<uint32_t> paper_pixels;  // by level, of a threshold screen
  cell_point centre;
};

TEST_F(RunPages, StoredScreensAloneScreenTheRuns) {
  const std::string device = "/HWResolution [300 300] ";
  // Two spot functions and two threshold arrays that differ in one value alone. Their grays run
  // from 13 to 149 in steps of 8, below the lowest threshold and above the highest.
  const std::string program =
      "40 15 { dup mul exch dup mul add 1 exch sub } setscreen 77 255 div setgray 0 0 60 40 "
      "rectfill "
      "30 45 { abs exch abs add 2 div } setscreen 179 255 div setgray 30 20 60 40 rectfill "
      "[<102030405060708090> <113030405060708090>] { /t exch def << /HalftoneType 3 /Width 3 "
      "/Height 3 /Thresholds t >> sethalftone 0 1 17 { dup 8 mul 13 add 255 div setgray 5 mul 9 5 "
      "4 "
      "rectfill } for 0 30 translate } forall";
  const Samples wanted = samples(print(device + "/ValuesPerComponent 2", program));
  // The page is printed twice, so that the second time its screens are stored already. There must
  // still be four files and not eight.
  print(device + kRuns, program);
  PageBufferReader page(path(print(device + kRuns, program)[0]));
  EXPECT_EQ(files("RLE Screens").size(), 4u);
  std::map<int, StoredScreen> screens;
  for (const auto& screen : page.screens()) {
    screens.emplace(screen.index, folder().read("RLE Screens/" + screen.name));
  }
  Samples screened;
  for (int y = 0; y < page.height(); ++y) {
    // The pixels of a line come without their positions, so x is counted along.
    for (int x = 0; const RunLineDecoder::Pixel& pixel : page.read_runs(y).pixels[0]) {
      screened.push_back(pixel.painted && screens.at(pixel.screen).inks(x, y, pixel.ink) ? 255 : 0);
      ++x;
    }
  }
  EXPECT_TRUE(screened == wanted);
}

TEST_F(RunPages, OnlyScreensOfTheCacheGoByTheirFilesThere) {
  const std::string accurate =
      "<< /AccurateScreens true >> setsystemparams "
      "<< /HalftoneType 1 /Frequency 20 /Angle 45 /SpotFunction /Round >> sethalftone ";
  const std::string pretender =
      "<< /HalftoneType 3 /Width 2 /Height 1 /Thresholds (Az) "
      "/HalftoneName (Screens/x) cvn >> sethalftone ";
  const std::string by_name = "<< /UseScreenCacheName true >> setuserparams ";
  // A screen goes by its cache file only if it comes from the cache and the user parameter is set.
  // A halftone that merely has such a name is stored like the rest.
  for (const auto& [screen, cached] : {std::pair(accurate, false),
                                       {by_name + accurate, true},
                                       {by_name + kNextScreen, false},
                                       {pretender, false}}) {
    PageBufferReader page(path(print(kRuns, screen + ".5 setgray clippath fill").at(0)));
    const std::string name = page.screens().at(0).name;
    EXPECT_EQ(name.starts_with("Screens/"), cached) << name;
    EXPECT_TRUE(std::filesystem::exists(path((cached ? "" : "RLE Screens/") + name))) << name;
  }
}

// The two folders have different screens under the first name that this one could have.
TEST_F(RunPages, ARedirectedPageFindsItsScreensInBothFolders) {
  const std::string tint = ".5 setgray clippath fill ";
  EXPECT_EQ(run("(%aside%) dup devmount pop << /DeviceType 0 /Enable true /SearchOrder -1 /Prefix "
                "(Aside/) >> setdevparams (%redirect%) dup devmount pop << /DeviceType 30 /Enable "
                "true /IODevice (aside) >> setdevparams"),
            "");
  // The same name with a different n gives each folder another screen under the first number.
  print(kRuns + "/RasterRDWR (redirect)", "/n 7 def " + (kNextScreen + tint));
  print(kRuns, "/n 8 def " + (kNextScreen + tint));
  const Samples wanted = samples(print("", scene()));
  std::string name;
  host_services.page_buffer_redirected = [&](std::string_view, const std::string& as,
                                             const PageDescription&) { name = as; };
  for (const char* between : {"", "paintpart"}) {
    print(kRuns,
          "(%pagebuffer%) << /RasterRedirectRDWR (redirect) /OutputRedirect true >> "
          "setdevparams " +
              (kNextScreen + scene(between)));
    EXPECT_TRUE(samples({"Aside/" + name}) == wanted) << between;
    const PageBufferReader page(path("Aside/" + name));
    const std::string screen = "RLE Screens/" + page.screens().at(0).name;
    // The number .001 is taken in both folders, each time by a different screen, so this one gets
    // the next, and the same in both.
    EXPECT_TRUE(screen.ends_with(".002")) << screen;
    EXPECT_TRUE(folder().read(screen) == folder().read("Aside/" + screen));
  }
  // Three pages and two screens.
  EXPECT_EQ(files("Aside").size(), 5u);
}

TEST_F(RunPages, TheStoreTellsScreensApartAndKeepsToItsFolder) {
  RleScreen screen = {{.next = nullptr,
                       .index = 1,
                       .frequency = 2,
                       .angle = 3,
                       .id = 4,
                       .colorant = 0,
                       .description = {{2, 0, 1, 0}, 0, 0, 1, 1, 2, 2, {}, 0, 0, {}},
                       .name = "../up/*"},
                      {0, 1, 0, 0},
                      {}};
  auto stored = [&] {
    std::string name;
    EXPECT_EQ(rle_screen_store({&device_list, 1}, screen, name), DeviceError::none);
    return name;
  };
  // Each dot, slash and star of the name is written as = and its code in hexadecimal, 2E, 2F and
  // 2A, so the name cannot lead out of the folder.
  const std::string stem = "=2E=2E=2Fup=2F=2A/02000100.";
  EXPECT_EQ(stored(), stem + "001");
  // The same screen again finds its own file and makes no second one.
  EXPECT_EQ(stored(), stem + "001");
  folder().write("RLE Screens/" + stem + "003", "half written");
  screen.orders = {1, 0, 0, 0};
  // The orders differ now, so this is another screen. It takes the number after the highest one
  // there and leaves the unfinished file alone, though 002 is free.
  EXPECT_EQ(stored(), stem + "004");
  EXPECT_FALSE(rle_screen_read(device_list, "../RLE Screens", screen));
}

// ---------------------------------------------------------------- the devices

TEST_F(RunPages, AreReadAsBlocksInAsManyReadsAsTheRoomTakes) {
  const std::string name = print(
      kRuns,
      kNextScreen +
          std::string(
              "1 1 600 { dup 200 mod 255 div setgray 7 mul 90 mod 63.2 1 .5 rectfill } for"))[0];
  device_entry* device = device_find("lines");
  const int32_t handle = device->type->open_file(device, name.c_str(), kOpenRead);
  std::vector<uint32_t> pool(4000);
  band_descriptor to = {pool};
  device->type->ioctl(device, handle, pgb_ioctl_set_scratch, &to);
  auto read = [&](size_t place) {
    // Room is in words and is set anew for each read. The length passed to read_file is 0, as the
    // descriptor says how much may be written.
    to.room = 600;
    return device->type->read_file(device, handle, reinterpret_cast<uint8_t*>(&pool[place]), 0);
  };
  // A block takes 1036 bytes, or 259 words. Two of them fit into 600 words and a third would not,
  // so five blocks come as two, two and one.
  EXPECT_EQ(read(1), 2072);
  EXPECT_EQ(to.outcome, band_descriptor::kLineGoesOn);
  EXPECT_EQ(read(1000), 2072);
  // The second read joins its blocks to those of the first: the first word of the last earlier
  // block now holds 4000, the byte offset of word 1000.
  EXPECT_EQ(pool[1 + kRunBlockWords], 4000u);
  EXPECT_EQ(read(2000), 1036);
  EXPECT_EQ(to.outcome, band_descriptor::kLineComplete);
  EXPECT_EQ(read(1), 1036);
  // A zero link, since this line has a single block.
  EXPECT_EQ(std::vector(&pool[1], &pool[4]), (std::vector<uint32_t>{0, 0x8FF04, kRunEnd}));
  // Word 3900 plus a room of 600 would end at 4500, beyond the 4000 words of the pool.
  EXPECT_EQ(read(3900), -1);
  device->type->close_file(device, handle);

  // A page cannot be opened once the screens that it names are gone.
  std::filesystem::remove_all(path("RLE Screens"));
  EXPECT_LT(device->type->open_file(device, name.c_str(), kOpenRead), 0);
}

TEST_F(RunPages, DamagedBandsAreErrors) {
  const std::string name = print(kRuns, ".5 setgray 0 0 96 64 rectfill")[0],
                    good = folder().read(name);
  const size_t last_run = good.size() - 8;
  // Each case spoils one word near the end of the file. Where 97 appears it is one more than the
  // page's 96 pixels, and the replay asks for a row although a page without cache keys stores
  // none.
  for (const auto& [at, word] : {std::pair(last_run, 97u << 16),
                                 {last_run, 7},
                                 {last_run, 5u << 24 | kRunReplay},
                                 {last_run, 9 << 8 | kRunPacked},
                                 {last_run - 4, 97 << 8 | kRunPosition},
                                 {last_run - 8, 1036 << 16 | kRunHeader},
                                 {last_run - 12, 1}}) {
    std::string bytes = good;
    std::memcpy(&bytes[at], &word, 4);
    folder().write("bad", bytes);
    PageBuffer file;
    Samples band(96 * 64);
    size_t got = 0;
    // Opening still succeeds; the damage has to be found when the band is read.
    ASSERT_TRUE(file.open(device_list, "bad", kOpenRead) == DeviceError::none &&
                file.present_as_raster());
    EXPECT_EQ(file.read_band(0, band, got), DeviceError::ioerror) << word;
    EXPECT_THROW(samples({"bad"}), std::runtime_error) << word;
  }
}

TEST_F(RunPages, AJobThatWritesToTheDevicesGetsErrors) {
  print(kRuns, scene());
  run("<< /RunLength true >> setpagedevice showpage");
  EXPECT_EQ(error_of("(%pagebuffer%) (w) file dup <04000000> writestring closefile"), "ioerror");
  EXPECT_EQ(error_of("(%screeninfo%) (w) file dup 64 string writestring closefile"), "ioerror");
}

TEST_F(RunPages, TheControllerTakesNoPageWithoutLineOutputAndReducesNone) {
  for (const char* keys : {"/RunLineOutput false", "/ResamplingFactor 2"}) {
    const std::string request = "<< " + kRuns + keys + " >> setpagedevice ";
    // The request itself is accepted, and the error comes only when a page is shown.
    EXPECT_EQ(error_of(request), "") << keys;
    EXPECT_EQ(error_of(request + scene() + "showpage"), "ioerror") << keys;
  }
  EXPECT_TRUE(files("").empty());
}

// It ends in a screen's file, in the header, in a band of the first pass and in one of a later.
TEST_F(RunPages, AFullDiskLeavesNoPageAndTheNextPrints) {
  boot_settings.band_memory = 80 << 10;
  const std::string program = kNextScreen + scene("paintpart");
  const auto good = print(kRuns, program);
  const auto size = rlim_t(folder().read(good[0]).size());
  const Samples wanted = samples(good);
  for (rlim_t limit : {rlim_t{99}, rlim_t{2000}, rlim_t{5000}, size / 2, size - 4}) {
    // The screens go too. If they stayed they would not be written again, and the smallest limit
    // would not be met in a screen's file.
    for (const std::string& name : files("")) std::filesystem::remove(path(name));
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // Only the soft limit is lowered. The hard one stays, or the old limit could not be set again.
    const rlimit small = {limit, before.rlim_max};
    // A write beyond the limit raises this signal, which would end the process. Ignored, it lets
    // the write fail with an error that the program can report.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    const std::string error = error_of("<< " + kRuns + ">> setpagedevice " + program + "showpage");
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);
    EXPECT_EQ(error, "ioerror") << limit;
    // Whatever is left lies in the folder of screens, so no part of a page remains.
    EXPECT_EQ(files(""), files("RLE Screens")) << limit;
    EXPECT_TRUE(samples(print(kRuns, program)) == wanted) << limit;
  }
}

}  // namespace
}  // namespace rip
