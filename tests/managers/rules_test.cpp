// The rules of the managers' dialogs that need no window.
#include <gmock/gmock.h>

#include "app/managers/editing/calibration_conflicts.h"
#include "app/managers/editing/move_rows.h"
#include "app/managers/editing/page_effects.h"
#include "app/managers/editing/page_placement.h"
#include "app/managers/editing/page_ranges.h"
#include "app/managers/editing/patch_readings.h"
#include "app/managers/editing/resolution_lists.h"
#include "app/managers/editing/style_rows.h"
#include "app/shell/monitor.h"

namespace rip {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(PageRanges, BecomeAnArrayOrSayWhatIsWrong) {
  std::string many;
  // The loop leaves 63 three-digit numbers with a comma after each, 252 characters in all. That
  // text is still accepted and its last comma is ignored, while one more digit makes the list too
  // long.
  for (int page = 100; page < 163; ++page) many += std::to_string(page) + ",";
  const std::pair<std::string, const char*> cases[] = {
      {"2, 4, 7-11", "[ 2 4 [ 7 11 ] ]"},
      {"5", "[ 5 ]"},
      {"1 2 - 3 4,", "[ 1 [ 2 3 ] 4 ]"},
      {"7-", "(number expected after '-')"},
      {"1-2-3", "(second '-' in page range definition)"},
      {"1--3", "(second '-' in page range definition)"},
      {"1,-3", "(number expected before '-')"},
      {",", "(number expected before ',')"},
      {"1-,2", "(number expected before ',')"},
      {"1x", "(invalid character 'x')"},
      {"1ü", "(invalid character 'ü')"},
      {" ", "(no page numbers)"},
      {many, "162 ]"},
      {many + "1", "Page range is too long"},
  };
  for (const auto& [typed, outcome] : cases) {
    const PageRanges ranges = TranslatePageRanges(typed);
    // Array and fault text are joined, so one expected string serves both kinds of case. A fault's
    // text matches whatever stands in the array before it, and an array matches only if no fault
    // text follows it.
    EXPECT_THAT(ranges.array + translated(ranges.fault), testing::EndsWith(outcome)) << typed;
  }
}

// The first two margins are typed and the last two, typed as 7, must be worked out. In the first
// row the media is 20 wide and 10 long and the page 8 by 9: 10 - 0.5 - 8 leaves 1.5 and 20 - 1 - 9
// leaves 10. Centring shares 10 - 8 equally, 1 on either side. A turned page swaps 8 and 9, which
// gives 0.5 and 11. With kDeviceIsXFed the 20 belongs to the third margin instead: 20 - 0.5 - 8 is
// 11.5.
TEST(Margins, AreWhatTheMediaLeavesOfThePage) {
  struct Case {
    int32_t flags, rotation;
    bool centred, film_saving, time_saving;
    std::array<float, 4> margins;
  };
  const Case cases[] = {
      {0, 0, false, false, false, {0.5, 1, 1.5, 10}},
      {0, 0, true, false, false, {1, 1, 1, 10}},
      {0, 3, false, false, false, {0.5, 1, 0.5, 11}},
      {0, 0, false, true, false, {0.5, 1, 0.5, 11}},  // it fits sideways
      {kDeviceIsXFed, 0, false, true, false, {0.5, 1, 11.5, 0}},
      {kDeviceIsXFed, 0, false, false, true, {0.5, 1, 10.5, 1}},
  };
  for (const Case& one : cases) {
    DeviceConfig config = {};
    config.flags = one.flags | kDeviceHasNoCassettes;
    config.media_width = config.media_length = 30;
    PageLayout layout = {{0.5, 1, 7, 7}, {8, 9}, 20, 10, false, one.centred};
    const LayoutContext context = {&config, -1, one.rotation, one.film_saving, one.time_saving};
    // The media size has to be settled first, because ComputeMargins subtracts the page and the
    // typed margins from it.
    FitMediaSize(layout, context);
    ComputeMargins(layout, context);
    // Halves and whole numbers are exact in a float, so plain equality will do here. The pointer
    // difference prints the index of the row that failed.
    EXPECT_THAT(layout.margins, testing::ElementsAreArray(one.margins)) << &one - cases;
  }
}

TEST(Margins, StayAsTypedOnARollAndSheetsHaveTheDevicesLength) {
  DeviceConfig config = {};
  config.flags = kDeviceHasNoCassettes | kDeviceFixesMediaWidth;
  config.media_width = 12;
  PageLayout layout = {{1, 2, 3, 4}, {8, 9}, 20, 10};
  FitMediaSize(layout, {&config});
  ComputeMargins(layout, {&config});
  EXPECT_THAT(layout.margins, ElementsAre(1, 2, 3, 4));
  // The typed 20 by 10 gives way to the device's width of 12 and a length of 0. With no length to
  // subtract from, the last two margins keep the 3 and 4 that were typed.
  EXPECT_EQ(std::pair(layout.media_width, layout.media_length), std::pair(12.f, 0.f));
  EXPECT_STREQ(LayoutContext{&config}.picture(), "capstan");

  // The context holds a pointer to config, so the contexts made below see the new flag. Now the
  // device's 18 replaces the typed length of 5.
  config.flags |= kDeviceTakesSheets;
  config.media_length = 18;
  layout.media_length = 5;
  FitMediaSize(layout, {&config});
  EXPECT_EQ(layout.media_length, 18);
  EXPECT_STREQ(LayoutContext{&config}.picture(), "fixed");
}

TEST(Effects, AllowForWhatTheDeviceDoesByItself) {
  DeviceConfig config = {};
  config.media_flags = 0x300;
  PageSetup setup;
  // The config goes into both directions, since what is shown and what is stored differ by what
  // the device does. The step is taken on the shown effects and reaches the setup through
  // StoreEffects.
  PageEffects effects = ShownEffects(setup, config);
  EXPECT_EQ(effects.picture(), "psueffects_pml");
  effects.step();
  StoreEffects(effects, setup, config);
  EXPECT_TRUE(setup.negative && setup.mirror);
  EXPECT_EQ(setup.extra_orientation, 3);
}

TEST(Resolutions, ComeInPairsOrFromRanges) {
  DeviceConfig pairs = {};
  pairs.device_class = 6;
  pairs.x_count = pairs.y_count = 3;
  // These entries are thousandths of the resolution in use: 2438400 stands for 2438.4. An index is
  // valid only if both lists match at the same place. 2438.4 is found across and 1200 down, but
  // never together, so there is no index at first.
  std::ranges::copy(std::array{2400000, 1200000, 2438400}, pairs.x_resolutions);
  std::ranges::copy(std::array{1200000, 1200000, 2438400}, pairs.y_resolutions);
  float resolution[] = {2438.4f, 1200};
  EXPECT_EQ(ResolutionIndex(pairs, resolution), std::nullopt);
  // The vertical value is kept and the horizontal one follows it. Two pairs have 1200 down, and
  // the square one at index 1 is taken, not 2400 by 1200 at index 0.
  PairHorizontalResolution(pairs, resolution);
  EXPECT_EQ(ResolutionIndex(pairs, resolution), 1);
  resolution[1] = 2438.4f;
  PairHorizontalResolution(pairs, resolution);
  EXPECT_EQ(ResolutionIndex(pairs, resolution), 2);

  DeviceConfig ranges = pairs;
  ranges.device_class = 0;
  // In this device class the entries are whole numbers, and a negative one opens a range that the
  // next one closes: 300 to 900. Any value inside, such as 450, gets the index where the range
  // starts, 0. 600 lies inside too but has an entry of its own, so its index is 2.
  std::ranges::copy(std::array{-300, 900, 600}, ranges.x_resolutions);
  std::ranges::copy(std::array{-300, 900, 600}, ranges.y_resolutions);
  // Both values are still 2438.4, beyond the range. They become 600, the single entry, and not
  // 900, the nearest end.
  FitResolution(ranges, resolution);
  EXPECT_THAT(resolution, ElementsAre(600, 600));
  EXPECT_EQ(ResolutionIndex(ranges, resolution), 2);
  resolution[1] = 450;
  EXPECT_EQ(ResolutionIndex(ranges, resolution), 0);
}

SeparationStyle two_inks(int32_t ordering) {
  SeparationStyle style;
  style.summary.family = "DeviceCMYK";
  style.ordering = ordering;
  style.most_spots = 2;
  style.colorants = {MakeStyleColorant("Cyan", StyleColorant::kProcess),
                     MakeStyleColorant("Black", StyleColorant::kProcess), MakeOthersColorant()};
  return style;
}

std::string initials(const SeparationStyle& style) {
  // One letter for each row shows the order at a glance: N is a new spot row and the bracket is
  // the row for the other colors.
  std::string text;
  for (const StyleColorant& row : style.colorants) text += row.name.bytes[0];
  return text;
}

TEST(StyleRows, SpotColorsTakeThePlaceOfTheOthersAndKeepToTheirRun) {
  SeparationStyle style = two_inks(2 | 8);
  StyleColorant others;
  // The angle marks this row, to show that it comes back unchanged from the variable others after
  // it has been out of the list.
  style.colorants.back().angle = 30;
  EXPECT_EQ(AddSpotRow(style, others), 0);
  EXPECT_EQ(AddSpotRow(style, others), 1);
  EXPECT_EQ(initials(style), "NNCB");
  // Two spots are the most that two_inks allows. With both places taken there is nothing left for
  // other colors, so their row is gone.
  EXPECT_FALSE(CanAddSpotRow(style));
  EXPECT_EQ(CheckStyleRows(style)->row, 1);

  // The place is a gap between rows, counted before the move. Gap 2 is the end of the spot rows
  // and allowed; gap 3 lies behind Cyan and would break their run. A selection that mixes a spot
  // with Cyan cannot move at all under this ordering.
  EXPECT_EQ(RowDropPlace(style, std::array{0}, 2), 2);
  EXPECT_EQ(RowDropPlace(style, std::array{0}, 3), std::nullopt);
  EXPECT_EQ(RowDropPlace(style, std::array{1, 2}, 2), std::nullopt);
  EXPECT_FALSE(CanDeleteRows(style, std::array{1, 2}));
  style.fewest_spots = 1;
  EXPECT_FALSE(CanDeleteRows(style, std::array{0, 1}));
  // One spot of two leaves room again, so the row of the others returns to the end.
  DeleteSpotRows(style, std::array{1}, others);
  EXPECT_EQ(initials(style), "NCB(");
  EXPECT_EQ(style.colorants.back().angle, 30);

  style.ordering = 14;
  EXPECT_EQ(RowDropPlace(style, std::array{3}, 0), std::nullopt);
  // Under this ordering spots and process inks may mix, so N and C move together. Gap 4 is behind
  // the others, which stay last, so the rows land in front of them.
  move_rows(style.colorants, std::array{0, 1}, *RowDropPlace(style, std::array{0, 1}, 4));
  EXPECT_EQ(initials(style), "BNC(");
  for (StyleColorant& row : style.colorants) row.print = row.presence;
  EXPECT_THAT(CheckStyleRows(style)->message, HasSubstr("all separations are turned off"));
}

TEST(CalibrationConflicts, HaveALineForEachCriterionThatIsAskedFor) {
  SeparationStyle style = two_inks(14);
  style.frequencies[2] = 150;
  style.colorants.push_back(MakeStyleColorant("Gold", StyleColorant::kSpot));
  calset set;
  set.color_space = "DeviceCMYK";
  set.channels = {{"Cyan"}, {"Black"}, {kOtherColorsChannel}};
  set.profile = "Matt";
  set.screen_name = "Line";
  set.frequency_range[1] = 100;
  set.negative_media = true;
  // Nothing is asked for yet, so the differing screen, frequency and sign go unmentioned. Gold has
  // no channel of its own but is covered by the one for other colors.
  EXPECT_EQ(CalibrationConflicts(set, {}, style), "");

  set.channels.resize(1);
  // Only Cyan is left, so Black and Gold both lack data; the spot is named first although it
  // stands last in the style. The profile has no switch here: it is compared once a name is
  // passed. Values that the test does not set, such as 100.0x100.0 and -1, are defaults.
  set.match_resolution = set.match_screen_name = set.match_frequency = true;
  set.match_exposure = set.match_sign = true;
  EXPECT_EQ(CalibrationConflicts(set, {}, style, "Gloss"),
            "    * calset does not include calibration data for spot color 'Gold'\n"
            "    * calset does not include calibration data for 'Black'\n"
            "    * calset profile 'Matt' does not match 'Gloss'\n"
            "    * calset resolution '0.0x0.0' does not match '100.0x100.0'\n"
            "    * calset dot shape 'Line' does not match 'Euclidean'\n"
            "    * calset screen frequency range '0.0-100.0' does not include '150.0'\n"
            "    * calset exposure '0' does not match '-1'\n"
            "    * calset Negative media setting 'Yes' does not match Negative setting 'No'\n");
}

TEST(Readings, MustBeThereInRangeAndMonotonic) {
  auto fault = [](std::optional<float> third, bool relative, bool gaps_allowed) {
    const PatchReading patches[] = {{"A", 1, 10}, {"B", 0.5, 20}, {"C", 0, third}};
    const auto found = CheckReadings(patches, {0, 100}, relative, gaps_allowed);
    return found ? translated(found->message) : "";
  };
  // 10, 20, 15 turns back after B. Either neighbour may be the wrong one, so both are named.
  // Relative readings may turn.
  EXPECT_THAT(fault(15, false, false), HasSubstr("reading for patch 'B' or 'C'."));
  EXPECT_EQ(fault(15, true, false), "");
  EXPECT_THAT(fault(101, false, true),
              HasSubstr("'C' is out of range; the allowable range is 0 to 100"));
  EXPECT_EQ(fault({}, false, false), "Please enter missing value for patch C, or use Extrapolate.");
  EXPECT_EQ(fault({}, false, true), "");

  // 5, 10, 8, 20 rises but for the 8, so index 2 is the stray one.
  EXPECT_THAT(StrayReadings(CurvePoints{{1, 5}, {0.7f, 10}, {0.3f, 8}, {0, 20}}, false),
              ElementsAre(2));
  EXPECT_THAT(StrayReadings(CurvePoints{{1, 0}, {0.5, 18}, {0, 0}}, true), ElementsAre());
  // The narrower the range, the more decimals. The extra parentheses keep the macro from splitting
  // its argument at the commas between the braces.
  EXPECT_THAT(
      (std::array{ReadingDecimals({0, 2.5}), ReadingDecimals({0, 100}), ReadingDecimals({-1, 1})}),
      ElementsAre(3, 2, 4));
}

}  // namespace
}  // namespace rip
