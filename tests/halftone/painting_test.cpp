// Tints on the page: one unbroken screen under everything, whatever bands and caches there are.
#include <cstring>
#include <set>
#include <thread>

#include "core/dl/device_operations.h"
#include "core/geometry/bitmap_form.h"
#include "core/halftone/cache_sizing.h"
#include "core/halftone/tint_levels.h"
#include "core/pagedev/partial_paint.h"
#include "tests/halftone/fixture.h"

namespace rip {
namespace {

using Rows = std::vector<std::string>;

// Paints small pages from PostScript and compares their bits with drawn rows, with a screen worked
// out from the form's pixel order, or with the same job painted under other settings; later tests
// call the level caches, turn maps and screen lists directly. The PostScript sets the screen, and
// entry() and screen_of(*current_gstate) look up what it left behind, so a run or picture has to
// come before them. A halftone set by one picture carries over to the next within a test.
class Painting : public ScreensTest {
 protected:
  // The operator entries are statics, initialised once and registered anew for each fixture. Their
  // lambdas capture nothing and read the static stencil_ when called, so they find the form of the
  // test that is running.
  Painting() {
    static operator_entry part = {[] { return partial_paint() || pending_error == PsError::none; },
                                  system_name(sys::renderbands)};
    define_operator("paintpart", part);
    static operator_entry stencil = {[] {
                                       int32_t x = operand(1).integer, y = operand(0).integer;
                                       pop_operands(2);
                                       return device_ops.prepare_paint(0) &&
                                              device_ops.add_form(stencil_, x, y);
                                     },
                                     system_name(sys::renderbands)};
    define_operator("stencil", stencil);
    stencil_ = form_alloc(mm_pool_temp, 70, 40);
    for (int32_t y = 0; y < 40; ++y) std::memset(stencil_->row(y), 255 - y, 8);
  }

  static inline bitmap_form* stencil_;

  // From the order alone: a pixel is paper when one of the first is a whole step of the cell away.
  static Rows screen_by_hand(int level, int width, int height) {
    const halftone_form& form = *entry().form;
    const screen_cell& cell = form.key.cell;
    // Both numbers stay the same when the pixel moves by a whole cell vector, (cx, sy) or (-sx,
    // cy). With cx = cy = 3, sx = sy = 1 and n = 10, the step (3, 1) gives 3 * 3 + 1 * 1 = 10 and
    // 1 * 3 - 3 * 1 = 0, both 0 modulo n. Adding n brings negative remainders into range: -3
    // becomes 7.
    auto place_in_cell = [&, n = cell.pixels()](int64_t x, int64_t y) {
      return std::pair(((x * cell.cy + y * cell.sx) % n + n) % n,
                       ((y * cell.cx - x * cell.sy) % n + n) % n);
    };
    std::set<std::pair<int64_t, int64_t>> paper;
    for (size_t i = 0; i < form.paper_pixels(level); ++i)
      paper.insert(place_in_cell(form.xs()[i], form.ys()[i]));
    cell_point origin = entry().tile().origin;
    Rows rows;
    for (int y = 0; y < height; ++y) {
      std::string& row = rows.emplace_back();
      for (int x = 0; x < width; ++x)
        row += paper.count(place_in_cell(x - origin.x, y - origin.y)) ? '.' : '#';
    }
    return rows;
  }
};

TEST_F(Painting, HalfATintOfTheSmallestCellIsACheckerboard) {
  use_device(4, 2, 72);
  Rows rows = picture("60 45 /Round setscreen .5 setgray clippath fill");
  EXPECT_TRUE(rows == (Rows{"#.#.", ".#.#"}) || rows == (Rows{".#.#", "#.#."}));
}

TEST_F(Painting, EveryCellRepeatsAlongItsVectors) {
  for (const char* resolution : {"[600 600]", "[600 300]", "[400 1000]"}) {
    for (const char* screen :
         {"75 0", "100 0", "17 90", "53 45", "40 15", "9 108", "3.3 200", "61 345"}) {
      SCOPED_TRACE(std::string(resolution) + screen);
      run(std::string("<< /ValuesPerComponent 2 /PageSize [220 9] /HWResolution ") + resolution +
          " >> setpagedevice -7 1000003 sethalftonephase " + screen + " /EllipseA setscreen");
      // Writing the gray as level / top_level makes it fall on a known level, so that
      // screen_by_hand can be given the same number.
      int level = entry().form->top_level() * 2 / 5;
      std::string tint =
          std::to_string(level) + " " + std::to_string(entry().form->top_level()) + " div setgray ";
      Rows rows = picture(tint + "clippath fill");
      EXPECT_TRUE(rows == screen_by_hand(level, int(rows[0].size()), int(rows.size())));
    }
  }
}

TEST_F(Painting, ThresholdsStartAtTheTopLeftAndMoveWithThePhase) {
  use_device(6, 3, 72);
  const std::string set =
      "<< /HalftoneType 3 /Width 3 /Height 2 /Thresholds <ff0180 7fff00> >> sethalftone ";
  const std::string fill = " 255 div setgray clippath fill";
  // A pixel is inked where its threshold exceeds the gray. In the first row 127 leaves ff and 80
  // inked but not 01; in the second 7f equals 127 and stays paper. Raising the gray to 128 frees
  // 80 as well.
  EXPECT_EQ(picture(set + "127" + fill), (Rows{"#.##.#", ".#..#.", "#.##.#"}));
  EXPECT_EQ(picture("128" + fill), (Rows{"#..#..", ".#..#.", "#..#.."}));
  // Threshold 00 counts as 01, since otherwise its pixels would stay paper even at gray 0.
  EXPECT_EQ(picture("0" + fill), Rows(3, "######"));
  // The halftone is still the one set by the first picture. The phase moves it one pixel right and
  // one down, so the old second row .#. comes out first, as ..#.
  EXPECT_EQ(picture("1 1 sethalftonephase 128" + fill), (Rows{"..#..#", ".#..#.", "..#..#"}));
}

TEST_F(Painting, TwoRectanglesOfThresholdsInterlock) {
  use_device(5, 5, 72);
  const Rows knights = {"#....", "..#..", "....#", ".#...", "...#."};
  const char* fill = " >> sethalftone .5 setgray clippath fill";
  EXPECT_EQ(
      picture(std::string("<< /HalftoneType 10 /Xsquare 2 /Ysquare 1 /Thresholds <ff01010101>") +
              fill),
      (Rows{"#....", "...#.", ".#...", "....#", "..#.."}));
  // The samples are 16 bits wide, five for 1 * 1 + 2 * 2 pixels. Half of ffff lies between 7ff0
  // and 8010, so 8010 alone is inked.
  EXPECT_EQ(
      picture(std::string("<< /HalftoneType 16 /Width 1 /Height 1 /Width2 2 /Height2 2 /Thresholds "
                          "(8010 7ff0 0001 0000 7f00>) /ASCIIHexDecode filter") +
              fill),
      knights);
}

TEST_F(Painting, OldDriversFillWithBitmapsWhateverIsOverridden) {
  use_device(8, 8, 72);
  run("<< /OverrideFrequency 30 /OverrideSpotFunctionName /Line >> setsystemparams /bits "
      "<f080808000000001> def");
  // Both turn x and y from -1..1 into 0..7, take byte y of the string and shift it right by 7 - x;
  // they differ in how the shift is written. For x = y = -0.875, 0.125 * 4 truncates to 0, which
  // picks the top bit of f0.
  const char* procedures[] = {
      "{1 add 4 mul cvi bits exch get exch 1 add 4 mul cvi 7 sub bitshift 1 and}",
      "{1 add 4 mul cvi bits exch get exch 1 add 4 mul cvi 7 exch sub neg bitshift 1 and}"};
  std::set<Rows> pictures;
  for (const char* procedure : procedures) {
    pictures.insert(
        picture(std::string("9 0 ") + procedure + " setscreen .9 setgray clippath fill"));
    EXPECT_TRUE(screen_uses_own_form(screen_of(*current_gstate)));
  }
  // Eight of 64 pixels are inked, while .9 setgray on its own would call for about 6: the page
  // shows the driver's bitmap itself. The set holds one picture because both procedures must give
  // the same.
  const Rows corner = {"####....", "#.......", "#.......", "#.......",
                       "........", "........", "........", ".......#"};
  EXPECT_EQ(pictures, std::set{corner});
  default_cell cell;
  ASSERT_TRUE(screen_default_cell(screen_of(*current_gstate), mm_pool_temp, cell));
  EXPECT_EQ(*reinterpret_cast<uint32_t*>(cell.bitmap->row(0)), 0xf0000000);
}

constexpr const char* kMarks = R"(
  /marks {
    3 20 stencil 45 33 stencil
    gsave 150 60 50 0 360 arc clip 90 30 stencil 90 85 200 9 rectfill grestore
    7 setlinewidth 10 110 moveto 290 70 lineto stroke 230 3 moveto 299 9 lineto 240 60 lineto fill
  } def
)";

TEST_F(Painting, AllMarksAreCutFromOneScreen) {
  use_device(300, 120, 300);
  run(std::string(kMarks) + "27 15 /Round setscreen");
  Rows solid = picture("marks"), tint = picture(".4 setgray clippath fill");
  // The expected picture keeps the full-page tint where the solid marks have ink, and paper
  // elsewhere. A mark that started the screen afresh at its own corner would differ.
  for (size_t y = 0; y < tint.size(); ++y) {
    for (size_t x = 0; x < tint[y].size(); ++x) tint[y][x] = solid[y][x] == '#' ? tint[y][x] : '.';
  }
  EXPECT_EQ(picture(".4 setgray marks"), tint);
}

TEST_F(Painting, NeitherBandsNorPartialPaintsNorCachesChangeABit) {
  run(std::string(kMarks) + R"(
    /Gold [ /Separation /Gold /DeviceGray {} ] def
    /job {
      false setoverprint
      30 15 /Round 30 75 /Round 33 0 /Line 30 45 /Euclidean setcolorscreen
      0 1 39 { dup 40 div .2 1 2 index sub .1 setcmykcolor 6 mul 0 5 100 rectfill } for
      part Gold setcolorspace .3 setcolor marks
      part 45 30 /Diamond setscreen true setoverprint 0 .6 0 0 setcmykcolor 0 30 300 20 rectfill
      showpage
    } def)");
  const std::string inks =
      "/ProcessColorModel /DeviceCMYK /EraseColor { 20 10 /Line setscreen .1 .2 .3 1 setcmykcolor "
      "} ";
  for (const char* style : {"/Separations true /SeparationColorNames [/Gold]",
                            "/InterleavingStyle 3", "/InterleavingStyle 4"}) {
    SCOPED_TRACE(style);
    // job looks up part when it runs, so the definition put before it decides whether the page is
    // painted early at two points. The device is set up again in each call, after band_memory has
    // been changed.
    auto painted = [&](const std::string& setting) {
      use_device(300, 120, 300, inks + style);
      return rasters("/part {} def " + setting + " job", style[1] == 'S' ? 1 : 4);
    };
    boot_settings.band_memory = 1 << 20;
    auto wanted = painted("<< /HTCacheUpperThreshold 1 /PreAllocation 1 >> setsystemparams");
    EXPECT_EQ(wanted.size(), style[1] == 'S' ? 5u : 4u);
    boot_settings.band_memory = 2000;
    EXPECT_TRUE(painted("<< /PreAllocation 3 >> setsystemparams") == wanted);
    EXPECT_TRUE(painted("<< /HTCacheUpperThreshold 0 >> setsystemparams") == wanted);
    EXPECT_TRUE(painted("/part /paintpart load def") == wanted);
  }
}

TEST_F(Painting, PaintersShareFewBitmapsWithoutTakingThemFromEachOther) {
  use_device(8, 8, 600);
  run("20 15 /Round setscreen");
  const halftone_form& form = *entry().form;
  for (size_t passing : {0, 2}) {
    LevelCache cache(entry().form);
    ASSERT_TRUE(passing == 0 || cache.allocate(3, passing));
    std::atomic<int> wrong = 0;
    auto paint = [&](uint32_t random) {
      LevelHold hold;
      std::vector<uint32_t> wanted(form.tile.words());
      for (int i = 0; i < 300; ++i) {
        random = random * 1664525 + 1013904223;
        // The top four bits give 16 levels, 400 to 415, so the four threads compete for few levels
        // and often want the same one.
        auto level = static_cast<uint16_t>(400 + (random >> 28));
        const uint32_t* bitmap = cache.bitmap(level, hold);
        halftone_build_level_bitmap(form, level, wanted.data(), nullptr, 0);
        wrong += !std::equal(wanted.begin(), wanted.end(), bitmap);
      }
    };
    // The temporaries live to the end of the whole comma expression, so the four threads run side
    // by side and are joined before wrong is read.
    std::jthread(paint, 1), std::jthread(paint, 2), std::jthread(paint, 3), std::jthread(paint, 4);
    EXPECT_EQ(wrong, 0);
  }
}

TEST_F(Painting, AMapOfTurnsGivesTheBitsOfEveryLevel) {
  use_device(8, 8, 600);
  for (const char* screen : {"20 15 /Round setscreen", "150 45 /Line setscreen",
                             "<< /HalftoneType 3 /Width 5 /Height 3 /Thresholds <00ff8001 02030405 "
                             "060790a0 b0c0d0> >> sethalftone"}) {
    run(screen);
    halftone_form& form = *entry().form;
    const std::shared_ptr<const turn_map> map = turn_map_of(form);
    ASSERT_TRUE(map);
    EXPECT_EQ(turn_map_of(form), map);
    std::vector<uint32_t> bitmap(form.tile.words());
    // The step grows with the form and keeps the count near 50: a top level of 500 gives steps of
    // 11, so 1, 12 and on to 496.
    for (int32_t level = 1; level < form.top_level(); level += 1 + form.top_level() / 50) {
      halftone_build_level_bitmap(form, level, bitmap.data(), nullptr, 0);
      size_t wrong = 0;
      for (size_t i = 0; i < bitmap.size(); ++i) {
        wrong += turn_map_word(&map->levels[i * 32], uint16_t(level)) != bitmap[i];
      }
      EXPECT_EQ(wrong, 0u) << screen << ", level " << level;
    }
  }
}

TEST_F(Painting, AMergedScreenTakesOneColorantFromAnother) {
  use_device(8, 8, 300, "/ProcessColorModel /DeviceCMYK /Separations true");
  run("50 15 /Round setscreen gsave");
  int32_t target = screen_of(*current_gstate);
  run("40 75 /Line setscreen");
  int32_t source = screen_of(*current_gstate), merged = screen_merge(target, source, 1);
  EXPECT_EQ(find_screen_form(merged, 1), find_screen_form(source, 1));
  EXPECT_EQ(find_screen_form(merged, 0), find_screen_form(target, 0));
  // Repeating a merge finds the same screen again, and merging what is there already yields 0.
  EXPECT_EQ(screen_merge(target, source, 1), merged);
  EXPECT_EQ(screen_merge(merged, source, 1), 0);

  screen_copy_for_colorant(7, "Green", 3, {2, 5});
  EXPECT_EQ(find_screen_form(merged, 7), find_screen_form(source, 1));
  EXPECT_EQ(find_screen_entry(merged, 7)->phase, (cell_point{2, 5}));

  // No graphics state refers to the merged screen. An erasepage between begin and end leaves it in
  // place, and the next one after end drops it.
  halftone_use_begin();
  run("erasepage");
  halftone_use_end();
  EXPECT_TRUE(find_screen(merged));
  run("erasepage");
  EXPECT_FALSE(find_screen(merged));
}

TEST_F(Painting, BitmapsOfAllLevelsOfAHugeCellAreNotAllKept) {
  use_device(8, 8, 2400);
  run("5 15 /Round setscreen");
  form_prepare_levels(screen_of(*current_gstate), 0);
  EXPECT_EQ(entry().form->levels_wanted, kMostTintLevels - 1);
  // Measured after the levels are requested, so the limit covers the page preparation. A cell of
  // about 480 by 480 pixels takes 28800 bytes a level, and some 3640 such bitmaps would reach the
  // limit.
  size_t before = mm_committed();
  PageScreens screens;
  const int32_t gray = 0;
  ASSERT_TRUE(halftone_cache_prepare_page({&gray, 1}, screens));
  EXPECT_LT(mm_committed() - before, size_t{100} << 20);
}

// Parts of pages are painted then, and would take many times as long if each tint were built anew.
TEST_F(Painting, WhileMemoryIsLowNoTintIsBuiltTwice) {
  use_device(8, 8, 600);
  run("60 45 /Round setscreen");
  std::vector<void*> blocks;
  while (!mm_memory_low()) blocks.push_back(mm_alloc(mm_pool_temp, 1 << 16));
  const int32_t screen = screen_of(*current_gstate), gray = 0;
  for (const std::vector<uint16_t>& levels : {std::vector<uint16_t>{3, 4}, {}}) {
    levels.empty() ? form_prepare_levels(screen, gray)
                   : form_prepare_levels_listed(screen, gray, levels, 1);
    PageScreens screens;
    ASSERT_TRUE(halftone_cache_prepare_page({&gray, 1}, screens));
    const page_screen& painted = screens.find(screen, gray);
    LevelHold hold;
    const uint32_t* first = painted.turns() ? nullptr : painted.level_bitmap(3, hold);
    // A turn map serves whatever level is asked for. Without one, levels 3 and 4 must have
    // separate bitmaps: equal pointers would mean one buffer refilled at each change of tint.
    EXPECT_TRUE(painted.turns() || painted.level_bitmap(4, hold) != first) << levels.size();
  }
  for (void* block : blocks) mm_free(mm_pool_temp, block, 1 << 16);
}

}  // namespace
}  // namespace rip
