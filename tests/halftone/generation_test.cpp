// Cells, orders and levels.
#include <cmath>
#include <set>

#include "core/halftone/degrees.h"
#include "core/halftone/spots/accurate_search.h"
#include "core/halftone/spots/builtin_spots.h"
#include "core/halftone/spots/dot_balance.h"
#include "core/halftone/tint_levels.h"
#include "tests/halftone/fixture.h"

namespace rip {
namespace {

using Generation = ScreensTest;

// The range runs over more than a full turn both ways. The arc tangent knows only one turn, so the
// angle is reduced before it is compared.
TEST(Degrees, AgreeWithTheLibrary) {
  for (double angle = -400; angle < 400; angle += 1.37) {
    double sine = std::sin(angle * M_PI / 180), cosine = std::cos(angle * M_PI / 180);
    EXPECT_NEAR(sin_degrees(angle), sine, 1e-14);
    EXPECT_NEAR(cos_degrees(angle), cosine, 1e-14);
    EXPECT_NEAR(atan2_degrees(sine, cosine), reduce_angle(angle, 360), 1e-11);
  }
}

TEST_F(Generation, EachShapesProcedureIsItsFormulaAndHasItsName) {
  for (const auto& [name, formula] : builtin_spot_table()) {
    SCOPED_TRACE(name);
    std::string procedure = "$printerdict /switchscreens get /" + std::string(name) + " get ";
    // The procedure has to be recognised from its contents alone, since only its body is on the
    // stack.
    EXPECT_EQ(run(procedure + "findspotfunctionnumber"),
              std::to_string(builtin_spot_index(name)) + " true");
    // Starting at -1009 includes the very edge, -1, and the uneven steps avoid a regular pattern.
    for (int x = -1009; x < 1009; x += 173) {
      for (int y = -1000; y < 1009; y += 131) {
        std::string place = std::to_string(x) + " 1009 div " + std::to_string(y) + " 1009 div ";
        // The tolerance leaves room for the interpreter's reals, which also pass through text
        // here.
        ASSERT_NEAR(std::stod(run(place + procedure + "exec")),
                    builtin_spot_value(formula, x, y, 1009), 1e-4);
      }
    }
  }
}

TEST_F(Generation, CellsAndLevels) {
  const struct {
    const char* parameters;
    int dpi;
    const char* screen;
    screen_cell cell;
    // Without supercells, a cell has cx * cx + sy * sy pixels and as many levels: 5 and -3 give
    // 34. With a multiplier the pixels are shared among its square of dots: 377 and 101 give
    // 152330, and divided by 23 * 23 that is 288. Levels are capped, as the cell of 240 by 240
    // shows with 32767 and the one with extra grays with 1023.
    int multiplier, levels;
  } cases[] = {
      {"", 600, "100 0", {6, 0, 6, 0}, 1, 36},
      {"", 600, "100 -30", {5, -3, 5, -3}, 1, 34},
      {"", 600, "100 1e12", {4, 4, 4, 4}, 1, 32},
      {"", 72, "1000 15", {1, 0, 1, 0}, 1, 1},
      {"", 2400, "10 0", {240, 0, 240, 0}, 1, 32767},
      {"/OverrideFrequency 50 /OverrideAngle 90", 600, "100 0", {0, 12, 0, 12}, 1, 144},
      {"/AccurateScreens true", 2400, "150 15", {377, 101, 377, 101}, 23, 288},
      {"/AccurateScreens true", 2400, "150 168", {-377, 101, -377, 101}, 23, 288},
      {"/AccurateScreens true", 2400, "150 45", {12, 12, 12, 12}, 1, 288},
      {"/AccurateScreens true", 2400, "150 3.74", {16, 0, 16, 0}, 1, 256},
      {"/AccurateScreens true /ScreenZeroFromRequest true", 2400, "150 0", {15, 0, 15, 0}, 1, 225},
      {"/AccurateScreens true /ScreenExtraGrays true", 2400, "150 45", {24, 24, 24, 24}, 2, 1023},
      {"/AccurateScreens true /MaxScreenTable 0 /ScreenAngles [1 2 3 4]",
       600,
       "100 15",
       {6, 2, 6, 2},
       1,
       40},
  };
  const system_params_record usual = system_params;
  for (const auto& [parameters, dpi, screen, cell, multiplier, levels] : cases) {
    SCOPED_TRACE(std::string(parameters) + " " + screen);
    // Parameters would otherwise pile up from case to case.
    system_params = usual;
    use_device(8, 8, dpi);
    // The screen is set before the parameters, so setsystemparams has to remake the screen in
    // force for the checks to hold.
    EXPECT_EQ(
        run(std::string(screen) + " /Round setscreen << " + parameters + " >> setsystemparams"),
        "");
    const halftone_form& form = *entry().form;
    EXPECT_TRUE(form.key.cell == cell);
    EXPECT_EQ(form.key.multiplier, multiplier);
    EXPECT_EQ(form.top_level(), levels);
    EXPECT_EQ(form.paper_pixels(levels), form.pixels());
    // Every level must add at least one pixel of paper, or two levels would print alike.
    for (int level = 1; level <= levels; ++level)
      ASSERT_GT(form.paper_pixels(level), form.paper_pixels(level - 1));
  }
}

TEST_F(Generation, AccuratePlatesShareARuling) {
  const struct {
    const char* parameters;
    double angles[3];
  } sets[] = {{"/ScreenAngles [15 75 0 45]", {15, 75, 45}},
              {"/ScreenAngles [0 60 15 30]", {0, 60, 30}}};
  for (const auto& [parameters, angles] : sets) {
    for (int dpi : {2400, 2540}) {
      for (double ruling : {133, 144, 150, 165, 175, 200}) {
        // The search depends on these angles, so they are set before it.
        run(std::string("<< ") + parameters + " >> setsystemparams");
        std::vector<double> rulings;
        for (double angle : angles) {
          found_screen found;
          ASSERT_TRUE(accurate_screen_find({double(dpi), double(dpi)}, ruling, angle,
                                           ZeroAdjust::none, found));
          screen_cell cell;
          ASSERT_TRUE(screen_cell_from_frequency({double(dpi), double(dpi)}, found.frequency,
                                                 found.angle, found.multiplier, cell));
          EXPECT_NEAR(std::atan2(cell.sy, cell.cx) * 180 / M_PI, angle, 0.004);
          // A supercell side holds multiplier dots, so the ruling is dpi * multiplier / side. For
          // 377, 101 and 23 at 2400 dpi that is 55200 / 390.3 = 141.4.
          rulings.push_back(dpi * found.multiplier / std::hypot(cell.cx, cell.sy));
        }
        // Plates must agree closely with each other, while the ruling they share may be up to 7
        // percent off the request.
        EXPECT_LT(std::ranges::max(rulings) - std::ranges::min(rulings), 0.02)
            << dpi << " " << ruling;
        EXPECT_NEAR(rulings[0], ruling, 0.0701 * ruling);
      }
    }
  }
}

TEST_F(Generation, UnreachableAccuracyIsAnErrorOnlyOnRequest) {
  use_device(8, 8, 600);
  // No angle can be met to 1e-9 here, and by default that passes without an error.
  EXPECT_EQ(run("100 15 /Round setscreen << /AccurateScreens true /ScreenAngleAccuracy 1e-9 >> "
                "setsystemparams"),
            "");
  // The roll moves the result of stopped below the two objects that the error left, which are then
  // popped.
  EXPECT_EQ(run("gsave { << /ScreenWithinTolerance true >> setsystemparams } stopped grestore 3 1 "
                "roll pop pop"),
            "true");
}

// The spot function asks for an interrupt and then loops forever. The interrupt's handler,
// replaced by giveup, clears the request and stops, which ends the loop and makes stopped return
// true.
TEST_F(Generation, ASpotFunctionThatNeverEndsCanBeInterrupted) {
  static operator_entry interrupt = {[] { return request_interrupt(), true; },
                                     system_name(sys::interrupt)};
  // An interrupt comes again until it is cleared, and here is no server to do that.
  static operator_entry handler = {[] { return clear_interrupt(), op::stop(); },
                                   system_name(sys::stop)};
  define_operator("cancel", interrupt);
  define_operator("giveup", handler);
  interrupts_enabled = true;
  use_device(8, 8, 600);
  int32_t before = screen_of(*current_gstate);
  // How much the broken setscreen leaves on the stack is not known, so the result is rolled to the
  // bottom and everything above it popped.
  EXPECT_EQ(
      run("errordict /interrupt /giveup load put"
          "{ 60 45 { cancel {} loop } setscreen } stopped count 1 roll count 1 sub { pop } repeat"),
      "true");
  // A screen that was given up halfway must not replace the one before.
  EXPECT_EQ(screen_of(*current_gstate), before);
}

// The pixels of ink that each dot of a supercell has, or of paper each gap, at every step.
int widest_spread(const halftone_form& form, bool dots) {
  const screen_cell& cell = form.key.cell;
  const int m = form.key.multiplier;
  const double n = double(cell.pixels());
  std::vector<int> sizes(size_t(m * m));
  int widest = 0;
  // Two fifths of the pixels are enough, as neighbouring dots begin to touch near the middle
  // tones.
  for (size_t i = 0; i < form.pixels() * 2 / 5; ++i) {
    size_t place = dots ? form.pixels() - 1 - i : i;
    // Coordinates are taken at pixel centres and from the middle of the cell.
    double x = form.xs()[place] + 0.5 - double(cell.width()) / 2,
           y = form.ys()[place] + 0.5 - double(cell.height()) / 2;
    // Turns a position along one side of the supercell into a dot number from 0 to m - 1. Adding
    // 1.5 turns keeps the value positive before the remainder wraps it, and gaps are shifted by
    // half a dot.
    auto number = [&](double along) {
      return int(std::floor((along / n + 1.5) * m + (dots ? 0 : 0.5))) % m;
    };
    ++sizes[size_t(number(x * cell.cy + y * cell.sx) * m + number(y * cell.cx - x * cell.sy))];
    // Comparing m * m sizes at each pixel would be slow, so every 97th step is a sample.
    if (i % 97 == 0) widest = std::max(widest, std::ranges::max(sizes) - std::ranges::min(sizes));
  }
  return widest;
}

TEST_F(Generation, TheDotsOfASupercellGrowTogether) {
  use_device(8, 8, 2400);
  for (const char* more : {"/TPS2 true", "/TPS2 false"}) {
    run(std::string("150 15 /Euclidean setscreen << /AccurateScreens true ") + more +
        " >> setsystemparams");
    EXPECT_LE(widest_spread(*entry().form, true), 2) << more;
    EXPECT_LE(widest_spread(*entry().form, false), 2) << more;
  }
}

// Looks through the order for each pixel, which is plain and too slow.
void balance_by_searching(std::vector<screen_sample>& order, size_t groups) {
  // Gaps are counted from the front of the order and dots from its back, each side with its own
  // counts.
  std::vector<int> counts[2] = {std::vector<int>(groups), std::vector<int>(groups)};
  auto first = order.begin(), end = order.end();
  for (int side = 0; first != end; side ^= 1) {
    std::vector<int>& count = counts[side];
    auto group = [&](const screen_sample& sample) { return side ? sample.dot : sample.gap; };
    // The fewest is taken once, before any count changes in this round.
    auto waits = [&, fewest = std::ranges::min(count)](const screen_sample& sample) {
      return count[group(sample)] == fewest;
    };
    // Reversing lets the back be treated as a front; line by line the same steps serve both sides,
    // and the second reversal restores the order.
    if (side) std::reverse(first, end);
    // The last waiting sample is left out of the search unless it is the only one.
    auto last = std::max(first + 1, end - 1), found = std::find_if(first, last, waits);
    // If no sample of the smallest group is found, that group is credited with one, so that it
    // does not hold up the others forever, and the first sample is taken as it stands.
    if (found == last) ++*std::ranges::min_element(count);
    // The rotation brings the found sample forward and keeps the skipped ones in their order.
    if (found != last) std::rotate(first, found, found + 1);
    ++count[group(*first)];
    if (side) std::reverse(first, end--);
    if (!side) ++first;
  }
}

TEST_F(Generation, BalancingDealsTheNearestPixelThatIsInTurn) {
  // A fixed start gives the same samples in each run, so a failure can be repeated.
  uint32_t random = 1;
  auto next = [&](uint32_t range) {
    return ((random = random * 1664525 + 1013904223) >> 16) % range;
  };
  for (uint16_t count : {1, 2, 9, 100, 777}) {
    std::vector<screen_sample> order;
    // The inner call favours small numbers, so one of the two groupings has groups of very uneven
    // size.
    for (uint16_t i = 0; i < count; ++i) order.push_back({0, i, 0, next(9), next(1 + next(9))});
    std::vector<screen_sample> wanted = order;
    balance_by_searching(wanted, 9);
    // The 3 stands for 3 * 3 = 9 groups, the number given to the slow version.
    ASSERT_TRUE(balance_order(order, 3));
    EXPECT_TRUE(std::ranges::equal(order, wanted, {}, &screen_sample::x, &screen_sample::x))
        << count;
  }
}

TEST_F(Generation, ValuesBecomeLevels) {
  auto level = [](float value) {
    uint16_t result;
    const int32_t gray = 0;
    quantise_tints(screen_of(*current_gstate), {&gray, 1}, {&value, 1}, {&result, 1});
    return result;
  };
  use_device(8, 8, 300);
  // The spot function returns just two values, so the pixels fall into two halves and the levels
  // end at 2.
  run("/one 1 def 30 0 {pop 0 gt {one} {0} ifelse} setscreen");
  EXPECT_EQ(std::vector({level(0.001f), level(0.002f), level(0.998f), level(0.999f)}),
            (std::vector<uint16_t>{0, 1, 1, 2}));
  // Printers of low resolution know 256 grays.
  run("20 0 /Round setscreen");
  EXPECT_EQ(level(0.4979f), 112);
  EXPECT_EQ(level(0.4995f), 112);
  // 300 / 20 = 15 pixels a side make 225 levels. 0.0021 * 255 = 0.54 rounds to gray 1, and 225 /
  // 255 = 0.88 rounds to level 1.
  EXPECT_EQ(level(0.0021f), 1);
  use_device(8, 8, 1200);
  run("80 0 /Round setscreen");
  // 1200 / 80 again gives 225 levels, but without the step through 256 grays 0.0021 * 225 = 0.47
  // rounds to 0.
  EXPECT_EQ(level(0.0021f), 0);
}

TEST_F(Generation, DispersedScreensHaveAnOrderForEachInk) {
  use_device(
      8, 8, 300,
      "/ProcessColorModel /DeviceCMYK /Separations true /SeparationColorNames [/Orange /Green]");
  EXPECT_EQ(run("60 45 /Tds-b6 setscreen"), "");
  std::set<std::vector<uint16_t>> beginnings;
  // Four process colours and two separations make six inks.
  for (int32_t colorant = 0; colorant < 6; ++colorant) {
    const halftone_form& form = *entry(colorant).form;
    EXPECT_EQ(form.top_level(), 1023);
    beginnings.emplace(form.xs(), form.xs() + 40);
    // The grains of a light tint keep their distance.
    const int side = form.key.cell.cx;
    // The cell repeats, so distance is measured across its edge too: with a side of 100, 2 and 98
    // are 4 apart.
    auto apart = [&](int a, int b) { return std::min(std::abs(a - b), side - std::abs(a - b)); };
    // One percent of the pixels stands for a light tint. Only every fourth entry is compared, so
    // pixels between them may lie close together.
    for (size_t a = 0; a < form.pixels() / 100; a += 4) {
      for (size_t b = 0; b < a; b += 4) {
        ASSERT_GT(std::hypot(apart(form.xs()[a], form.xs()[b]), apart(form.ys()[a], form.ys()[b])),
                  10);
      }
    }
  }
  // The set drops equal beginnings, so six of them mean that no two inks start alike.
  EXPECT_EQ(beginnings.size(), 6u);
}

}  // namespace
}  // namespace rip
