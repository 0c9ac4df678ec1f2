// The whole round: a target is printed, measured and imported, and tints come out as they are asked
// for.
#include "app/managers/calibration_groups.h"
#include "app/shell/jobs/calibration_jobs.h"
#include "calibration/calibration_import.h"
#include "calibration/import_file.h"
#include "calibration/services.h"
#include "framework/resource_paths.h"
#include "tests/calibration/shop.h"
#include "tests/calmeter/calmeter_folder.h"

namespace rip {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// The plates of cyan, magenta, yellow and black come first, as 0 to 3; spot inks follow from this
// index on.
constexpr size_t kInks = 4;
const std::string kSpace = "DeviceCMYK";

// Tints of 0, 5 ... 100 %, each 3 points wide, on all plates that there are.
const std::string kTints =
    "/tints { [ /Separation 3 -1 roll /DeviceGray { } ] setcolorspace "
    "  0 1 20 { dup 20 div setcolor 3 mul 0 3 18 rectfill } for } def "
    "true setoverprint currentpagedevice /Private get /SeparationOrder get { tints } forall "
    "showpage";

// The middle of a patch that kTints draws. The tint must be a multiple of 5: 50 % is patch 10, so
// x = 10 * 3 + 1.5 = 31.5, at half of the height of 18.
double tint_on(const MeasuredPlate& plate, int percent) {
  return plate.at(percent / 5 * 3 + 1.5, 9);
}

// Each test hands work a list of steps. A step queues or prints a job, and the next one takes its
// plates, plays the measuring tool on them, edits the set or checks the tints. Page setups and
// sets stay as a step leaves them, so the order of the steps matters.
class Loop : public Shop {
 protected:
  using Meter = std::function<double(double ink)>;

  // The answer is positive when the job has been queued, and 0 when it could not be written.
  static void queue(CalibrationJobKind kind, TargetColorants colorants = TargetColorants::process) {
    EXPECT_GT(queue_calibration_job({kind, colorants, "Plates"}), 0);
  }

  // As the measuring tool does it: by the word that the last job has left.
  void measure(const std::string& system, const Meter& meter) {
    // Stands in for instrument and tool: the ink on the plates is read at the patches of the
    // target, turned into readings by meter, and written as the file that import takes up.
    const std::vector<MeasuredPlate> plates = take_plates();
    const std::vector<std::string> pending = server_.files("caldata/trgetpnd");
    // Exactly one target may be waiting, or it would be unclear which one the plates belong to. A
    // test that prints a target without measuring it has to remove its file first.
    ASSERT_EQ(pending.size(), 1u);
    FwCfgNode root;
    ASSERT_EQ(ParseConfigFile("%os%caldata/trgetpnd/" + pending[0], root), FwCfgResult::ok);
    // Removed once it is read, so that the next round again finds a single one.
    fs::remove(server_.dv / ("caldata/trgetpnd/" + pending[0]));
    const FwCfgNode& info = *FwCfgNodeFind(root, "PendingInfo");
    auto text = [&](const char* key) { return FwCfgNodeFind(info, key)->text; };
    std::vector<std::string> colorants;
    std::vector<std::vector<std::string>> systems;
    ASSERT_TRUE(FwCfgGenericFind(info, "ColorSpace", colorants) &&
                FwCfgGenericFind(info, "MeasurementSystems", systems));
    EXPECT_THAT(systems[0], testing::Contains(system));
    const auto target = caltarget_read("%os%caldata/trgetmap/" + text("MappedTargetName"));
    ASSERT_TRUE(target);
    std::string file =
        "#Device: " + text("Device") + "\n#Profile: " + text("Profile") +
        "\n#Target: " + target->name + "\n#Colorants: " +
        std::to_string(colorants.size() - size_t(std::ranges::count(colorants, "None"))) + "\n";
    for (size_t i = 0; i < colorants.size(); ++i) {
      // None marks a channel that isn't to be read. The index still advances, because it also
      // picks the channel of the target and the plate.
      if (colorants[i] == "None") continue;
      file += "\n#Colorant: " + colorants[i] + "\n#Measurement System: " + system +
              "\n#Filter: Visual\n#Readings: 21\n";
      // A gray target is printed on the black plate, which is the fourth.
      const MeasuredPlate& plate = plates.at(colorants[i] == "Gray" ? 3 : i);
      for (size_t patch : caltarget_patches_of(*target, target->channels[i])) {
        // The origin is a corner of the patch; 9 points further in both directions the reading is
        // clear of its edges.
        const double ink =
            plate.at(target->patch_origin_x[patch] + 9, target->patch_origin_y[patch] + 9);
        file += '"' + target->patch_names[patch] + "\"," + std::to_string(meter(ink)) + "\n";
      }
    }
    server_.dv.write(kImportFile, file);
  }
  // The readings are in percent of area, so a printed area of 0.5 is written as 50. A smaller gain
  // in a later round plays a press that has drifted.
  void measure_areas(double gain = 0.18) {
    measure("Plus Dot", [=](double ink) { return 100 * printed_area(ink, gain); });
  }

  // Makes the set if it is not there, and commits.
  static void edit(const CalibrationPlace& place, const std::string& name, CalsetEditMode mode,
                   const std::function<void(calset_open_set&)>& change) {
    // A group that does not exist yet starts as an empty one, so the first edit of a test also
    // makes the group.
    CalibrationGroup sets = LoadCalibrationGroup(place, true).value_or(CalibrationGroup());
    auto set = std::ranges::find_if(sets, [&](const calset& one) { return one.name == name; });
    // insert may move the sets, so the iterator is taken anew from its result.
    if (set == sets.end()) set = sets.insert(set, NewCalibrationSet(place.owner, place.space));
    set->name = name;
    set->profile = "Linear";
    auto open = calset_open(*set, place.owner, place.space, mode);
    ASSERT_TRUE(open && calset_load_profile(*open, "Linear"));
    // Only a set of unknown status, as a new one has, is made linear. One that exists keeps the
    // readings of the round before, which a calibrated edit builds on.
    if (set->status == calset::kUnknown) calset_reset_linear(*open);
    change(*open);
    // Set before the close and the save, so the stored group shows the set as changed.
    set->status = calset::kEditedUncalibrated;
    calset_close(open, true);
    ASSERT_TRUE(SaveCalibrationGroup(sets, place, false));
    // Until this the saved group is a pending change.
    CommitCalibrationGroups();
  }
  static void import(calset_open_set& open) {
    // Needs the file that measure or the measuring tool has written, and at least one channel in
    // it that fits the set.
    const auto channels = ImportCalibrationData(open);
    ASSERT_TRUE(channels && !channels->empty() && calset_import_readings(open, *channels));
  }
  // Of inks whose solids are weaker than the profile's.
  static void import_weak(calset_open_set& open) {
    // The solids are set before the import, so that the readings are taken in against them.
    for (size_t ink = 0; ink < kInks; ++ink) EXPECT_TRUE(calset_set_solid(open, ink, 1.1f));
    import(open);
  }
  // Dot areas for cyan, by the tints that they were read on.
  static auto entering(ReadingMode mode, std::map<int, float> areas) {
    // Tints are stored the other way round, as 1 - tint / 100, while areas stay in percent: {50,
    // 75} becomes the point (0.5, 75), and no tint at all is at 1. The areas are captured by value
    // because the function is called later.
    return [=](calset_open_set& open) {
      CurvePoints readings;
      for (const auto& [tint, area] : areas) readings.push_back({1 - float(tint) / 100, area});
      ASSERT_TRUE(calset_set_readings(open, 0, mode, readings));
    };
  }

  // The page setup keeps the set, so later steps of a test just print kTints to go through it
  // again.
  void print_through_set() {
    change_page_setup([](PageSetup& setup) {
      setup.calibration_group = kDefaultGroup;
      setup.calibration_set = "Set";
    });
    print(kTints);
  }
  // Passes the ink of each patch through area, which says how the press shows it, and expects the
  // tint that was asked for, within 0.01 over all 21 tints. The number of plates must fit exactly,
  // and the log must have no error.
  void expect_true_tints(const Meter& area, size_t count = kInks) {
    const std::vector<MeasuredPlate> plates = take_plates();
    ASSERT_EQ(plates.size(), count);
    for (const MeasuredPlate& plate : plates) {
      for (int tint = 0; tint <= 100; tint += 5) {
        EXPECT_NEAR(area(tint_on(plate, tint)), tint / 100.0, 0.01);
      }
    }
    EXPECT_THAT(said(), testing::AllOf(Not(HasSubstr("Error")), Not(HasSubstr("****"))));
  }
  // Makes a step for the list and does not check at once; the plates are taken when work comes to
  // it. Cyan is plate 0.
  Step cyan_has(int tint, double ink, double within = 0.006) {
    return [=, this] { EXPECT_NEAR(tint_on(take_plates().at(0), tint), ink, within) << tint; };
  }

  static double on_press(double ink) { return printed_area(ink); }
  // The same set name can exist under both: one place belongs to the output device, the other to
  // the press.
  const CalibrationPlace device_ = {"TIFF", kSpace}, press_ = {"Press", kSpace};
};

TEST_F(Loop, DotAreasMakeTintsTrueAndASecondRoundFollowsTheDrift) {
  work({[&] { use_contone_plates(), queue(CalibrationJobKind::uncalibrated); },
        [&] {
          // The set is made from the target measured just before, and the tints go through it in
          // the same step, so the next step can judge them.
          measure_areas(), edit(device_, "Set", CalsetEditMode::uncalibrated, import),
              print_through_set();
        },
        [&] { expect_true_tints(on_press); }});
  // The calibrated target is itself printed through the set. It is read with a gain of 0.12, and
  // the tints must then come out true for that gain and no longer for the first one. An
  // uncalibrated target after it still has 0.5 of ink in its middle patch.
  work({[&] { queue(CalibrationJobKind::calibrated); },
        [&] {
          measure_areas(0.12), edit(device_, "Set", CalsetEditMode::calibrated, import),
              print(kTints);
        },
        [&] { expect_true_tints([](double ink) { return printed_area(ink, 0.12); }); },
        // The uncalibrated target passes the set by.
        [&] { queue(CalibrationJobKind::uncalibrated); },
        [&] { EXPECT_NEAR(take_plates().at(0).at(30, 290), 0.5, 0.003); },
        [&] { EXPECT_THAT(server_.files("tmp"), ElementsAre()); }});
}

TEST_F(Loop, TheMeasuringToolClosesTheRound) {
  // Has to outlive all the steps, since they run the tool in it.
  const CalmeterFolder tool;
  // Each ink is read from its TIFF, and imported, by itself.
  auto measure_and = [&](const char* pending, const std::function<void(size_t ink)>& then) {
    // The name of the pending file is also that of the mapped target, so one word serves both here
    // and for the tool.
    const auto target = caltarget_read(std::string("%os%caldata/trgetmap/") + pending);
    for (size_t ink = 0; ink < kInks; ++ink) {
      // The file name of a plate has the letter of its ink in parentheses, such as (C) for ink 0.
      const std::string mark = std::string("(") + "CMYK"[ink] + ")";
      const std::vector<std::string> plates = server_.files("Output/Plates", ".TIF");
      const auto plate = std::ranges::find_if(
          plates, [&](const std::string& name) { return name.find(mark) != name.npos; });
      ASSERT_NE(plate, plates.end());
      tool.lay_on_instrument(*target, ink, server_.dv / ("Output/Plates/" + *plate));
      // The tool counts its channels from 1, so ink 0 is asked for as 1.
      ASSERT_EQ(tool.run({"-n", pending, "-c", std::to_string(ink + 1), "-r", "Plus Dot"}), 0);
      // Called after each ink, while the import file holds what the tool has just written.
      then(ink);
    }
    // Taken at the end, because the TIFF files are laid on the instrument one by one until then.
    take_plates();
  };
  // Once calibrated, each patch must measure what its name asks for: the number after the first
  // letter is the tint in percent, so a patch named C50 has to read 50, give or take 1.
  auto expect_aims = [&](size_t) {
    const auto read =
        parse_import_file(server_.dv.read(kImportFile), {"TIFF", "Linear", "CMYK 21 steps"});
    ASSERT_TRUE(read && read->at(0).readings.size() == 21);
    for (const auto& [patch, area] : read->at(0).readings)
      EXPECT_NEAR(area, std::stoi(patch.substr(1)), 1);
  };
  work({[&] {
          // No question is expected in this round. One that comes fails the test with its text,
          // and is answered with no.
          calibration_services.confirm = [](std::string_view question) {
            ADD_FAILURE() << question;
            return false;
          };
          use_contone_plates();
          queue(CalibrationJobKind::uncalibrated);
        },
        [&] {
          // The set is edited four times, once for each ink, so an import of one ink must leave
          // the others' readings in place.
          measure_and("Target1",
                      [&](size_t) { edit(device_, "Set", CalsetEditMode::uncalibrated, import); });
          print_through_set();
        },
        [&] { take_plates(), queue(CalibrationJobKind::calibrated); },
        [&] { measure_and("Target2", expect_aims); }});
}

TEST_F(Loop, DensitiesDoSoTooAlsoForASpotColour) {
  // Turns printed area into density: bare paper reads 0.07 and a solid 0.07 + 1.55 = 1.62, with
  // the areas between mixed as reflected light before the logarithm.
  auto density = [](double ink) {
    return 0.07 - std::log10(1 - on_press(ink) * (1 - std::pow(10, -1.55)));
  };
  work({[&] {
          use_contone_plates({"Gold"});
          queue(CalibrationJobKind::uncalibrated, TargetColorants::process_and_spot);
        },
        [&] {
          measure("StatusT", density);
          edit(device_, "Set", CalsetEditMode::uncalibrated, [](calset_open_set& open) {
            // The channel must be there before the import, or the readings of Gold would have no
            // place to go.
            calset_add_channel(open, "Gold");
            import(open);
          });
          print_through_set();
        },
        [&] { expect_true_tints(on_press, kInks + 1); },
        [&] {
          edit(device_, "Set", CalsetEditMode::uncalibrated, [](calset_open_set& open) {
            // Replaces the readings of Gold, channel 4 after the process inks, by a straight line.
            // Its tint of 50 % must then be 0.5 on the plate.
            open.set->channels[4].readings = {{0, 0}, {1, 1}};
          });
          print(kTints);
        },
        [&] { EXPECT_NEAR(tint_on(take_plates().at(4), 50), 0.5, 0.003); }});
}

TEST_F(Loop, AnInkIsAddedWithTheCurveThatItsStripWasPrintedThrough) {
  auto add_gold = [](calset_open_set& open) {
    const size_t black = size_t(calset_channel_index(*open.set, "Black"));
    const size_t gold = open.set->channels.size();
    // Copied before the import, which gives Black new readings. The strip of Gold was printed
    // through this older curve, so it has to be the one that the new channel starts with.
    const CurvePoints served = open.set->channels[black].readings;
    import(open);
    ASSERT_TRUE(calset_add_channel(open, "Gold"));
    EXPECT_EQ(open.set->channels[gold].readings, served);
    // Point 10 of the 21 is the tint of 50 %.
    EXPECT_NEAR(calset_channel_curve(open, gold).value()[10].y, 50, 0.1);
    // What is read afterwards still goes by the strip.
    calset_copy_channel(*open.set, black, gold);
    import(open);
  };
  using enum CalibrationJobKind;
  // The same round is gone through for a set of the device and for one of the press, which differ
  // in the kinds of target and in the fields of the page setup.
  for (const bool press : {false, true}) {
    SCOPED_TRACE(press);
    const CalibrationPlace& place = press ? press_ : device_;
    work({[&] {
            if (!press) use_contone_plates({"Gold"});
            // The pass before has left its set in the page setup; the first target must be printed
            // without it.
            change_page_setup([](PageSetup& setup) { setup.calibration_set = kNoName; });
            queue(press ? uncalibrated_press : uncalibrated);
          },
          [&] {
            measure_areas();
            press ? edit(place, "Set", CalsetEditMode::pseudo_device, import_weak)
                  : edit(place, "Set", CalsetEditMode::uncalibrated, import);
            // The target that follows has to go through the set just made, so the page setup must
            // name it before the job is queued.
            change_page_setup([&](PageSetup& setup) {
              (press ? setup.actual_group : setup.calibration_group) = kDefaultGroup;
              (press ? setup.actual_dot_gain : setup.calibration_set) = "Set";
            });
            queue(press ? calibrated_press : calibrated, TargetColorants::process_and_spot);
          },
          [&] {
            measure_areas(0.12), edit(place, "Set", CalsetEditMode::calibrated, add_gold);
            // The log is taken here and dropped, so that expect_true_tints judges what the tints
            // alone have said.
            said(), print(kTints);
          },
          [&] { expect_true_tints([](double ink) { return printed_area(ink, 0.12); }, 5); }});
  }
}

TEST_F(Loop, NegativeFilmIsMeasuredAsItIs) {
  work({[&] {
          use_contone_plates();
          // The plates now carry ink where the page has none, and they are measured so, without
          // being turned back.
          change_page_setup([](PageSetup& setup) { setup.negative = true; });
          queue(CalibrationJobKind::uncalibrated);
        },
        [&] {
          measure_areas();
          edit(device_, "Set", CalsetEditMode::uncalibrated, [](calset_open_set& open) {
            // The set has to be marked as negative too, and before the import, so that the
            // readings are understood in this sense.
            open.set->negative_media = true;
            import(open);
          });
          print_through_set();
        },
        [&] { expect_true_tints([](double ink) { return 1 - on_press(ink); }); }});
}

TEST_F(Loop, AGraySetServesAllPlates) {
  work({[&] {
          use_contone_plates(),
              queue(CalibrationJobKind::uncalibrated, TargetColorants::monochrome);
        },
        [&] {
          measure_areas();
          // The set lies under DeviceGray although the pages are CMYK. The flag in the page setup,
          // set next, makes its one curve serve the four plates.
          edit({"TIFF", "DeviceGray"}, "Set", CalsetEditMode::uncalibrated, import);
          change_page_setup([](PageSetup& setup) { setup.calibration_is_gray = true; });
          print_through_set();
        },
        [&] { expect_true_tints(on_press), queue(CalibrationJobKind::calibrated); },
        [&] { EXPECT_NEAR(on_press(take_plates().at(1).at(30, 290)), 0.5, 0.01); }});
}

TEST_F(Loop, PressesAreMadeToLookLikeOthers) {
  // Takes pointers to members, so that one function can fill either the fields of the actual press
  // or those of the intended one.
  auto use = [](ConfigName PageSetup::*group, ConfigName PageSetup::*curve, const char* name) {
    change_page_setup([=](PageSetup& setup) { setup.*group = kDefaultGroup, setup.*curve = name; });
  };
  work(
      {[&] { use_contone_plates({"Gold"}), queue(CalibrationJobKind::uncalibrated_press); },
       [&] {
         measure_areas(), edit(press_, "Ours", CalsetEditMode::pseudo_device, import_weak);
         use(&PageSetup::actual_group, &PageSetup::actual_dot_gain, "Ours");
         print(kTints);
       },
       // Gold has not been measured, and gains as black does.
       [&] { expect_true_tints(on_press, kInks + 1), queue(CalibrationJobKind::calibrated_press); },
       [&] {
         EXPECT_NEAR(on_press(take_plates().at(0).at(30, 290)), 0.5, 0.01);
         // The calibrated target just printed isn't measured, only looked at. Its file must go,
         // since measure accepts no more than one.
         fs::remove_all(server_.dv / "caldata/trgetpnd");
         queue(CalibrationJobKind::uncalibrated_press);
       },
       [&] {
         // Dot gain is what the area has grown beyond the ink, so the ink is subtracted: with a
         // gain of 0.1 in the middle, 0.5 of ink reads as 10.
         measure("Dot Gain", [](double ink) { return 100 * (printed_area(ink, 0.1) - ink); });
         edit(press_, "Theirs", CalsetEditMode::pseudo_device, import);
         use(&PageSetup::intended_group, &PageSetup::intended_dot_gain, "Theirs");
         // With both presses named, the tints are made to look on ours as they would on theirs.
         // There 50 % prints as 0.6, and that is what our press must show.
         print(kTints);
       },
       [&] { EXPECT_NEAR(on_press(tint_on(take_plates().at(0), 50)), 0.6, 0.01); }});
}

TEST_F(Loop, APageOfOneInkIsMadeForItsPressToo) {
  work({[&] {
          // This press prints a tint of 50 as 75.
          edit({"Press", "DeviceGray"}, "Ours", CalsetEditMode::pseudo_device,
               entering(ReadingMode::entered, {{0, 0}, {50, 75}, {100, 100}}));
          change_page_setup([](PageSetup& setup) {
            setup.style = 2;
            setup.frequency_index = 0;
            setup.actual_group = kDefaultGroup;
            setup.actual_dot_gain = "Ours";
          });
          // A gray of 0.25 asks for 75 % of ink, which this press gives from a tint of 50, so the
          // plate must have 0.5.
          print("0.25 setgray 0 0 60 18 rectfill showpage");
        },
        [&] { EXPECT_NEAR(take_plates().at(0).at(30, 9), 0.5, 0.01); }});
}

TEST_F(Loop, SmoothingExtrapolationAndToneCurvesShow) {
  // A straight line except at 50, which reads 54. Smoothing spreads this bump, so the tint beside
  // it must change.
  const std::map<int, float> bump = {{0, 0},   {40, 40}, {45, 45},  {50, 54},
                                     {55, 55}, {60, 60}, {100, 100}};
  // Makes a step that enters the areas in the given mode and prints through them. Both are
  // captured by value, as the step runs after the call has returned.
  auto device = [&](ReadingMode mode, const std::map<int, float>& areas) -> Step {
    return [=, this] {
      edit(device_, "Set", CalsetEditMode::uncalibrated, entering(mode, areas)),
          print_through_set();
    };
  };
  // Filled by one step and compared in a later one, so it must live outside them.
  double rough = 0;
  // Extrapolation fills the missing readings. With 5 % printing as 20, a tint of 10 needs half of
  // that ink, 0.025. With 60 at 50 and 100 at the solid, 80 lies halfway, at 0.75. With no solid
  // the line goes on at 30 / 25 = 1.2, so 75 needs 0.625.
  work({[&] { use_contone_plates(); }, device(ReadingMode::entered, bump),
        [&] { rough = tint_on(take_plates().at(0), 55); }, device(ReadingMode::smoothed, bump),
        [&] { EXPECT_GT(std::abs(tint_on(take_plates().at(0), 55) - rough), 0.003); },
        // A press that gains much in light tints: they get less, but not nothing.
        device(ReadingMode::extrapolated, {{0, kNoReading}, {5, 20}, {10, 30}, {100, 100}}),
        cyan_has(10, 0.025),
        device(ReadingMode::extrapolated,
               {{0, 0}, {25, 30}, {50, 60}, {75, kNoReading}, {100, 100}}),
        cyan_has(80, 0.75),
        device(ReadingMode::extrapolated, {{0, 0}, {25, 30}, {50, 60}, {75, kNoReading}}),
        cyan_has(75, 0.625),
        [&] {
          // The set of the step before stays in force. The tone curve turns 50 into 60, and the
          // set then needs 60 / 1.2 = 50, so the plate has 0.5.
          edit({"Curves", kSpace}, "Darker", CalsetEditMode::pseudo_device,
               entering(ReadingMode::entered, {{0, 0}, {50, 60}, {100, 100}}));
          change_page_setup([](PageSetup& setup) { setup.tone_curves = "Darker"; });
          print(kTints);
        },
        cyan_has(50, 0.5)});
}

TEST_F(Loop, ASetThatDoesNotHoldWarnsOrEndsTheJob) {
  work({[&] {
          use_contone_plates({"Gold"});
          // The change does nothing, so the set is linear and has no channel for Gold. The first
          // print borrows the curve of Black, warns, and still makes all five plates.
          edit(device_, "Set", CalsetEditMode::uncalibrated, [](calset_open_set&) {});
          print_through_set();
        },
        [&] {
          EXPECT_THAT(said(), HasSubstr("Black used as default"));
          EXPECT_EQ(take_plates().size(), kInks + 1);
          // With this option the same lack is an error that ends the job.
          change_page_setup([](PageSetup& setup) { setup.options.missing_calibration_set = true; });
          print(kTints);
        },
        [&] { EXPECT_THAT(said(), HasSubstr("Error: rangecheck")); }});
}

TEST_F(Loop, ASweepHasAPageForEachExposureAndEachSpotItsOwn) {
  work({[&] {
          use_contone_plates({"Gold", "Silver"});
          // From 10 to 12 with a step of 0 must still give three pages, each with six plates: four
          // process inks and two spots.
          queue_calibration_job({.kind = CalibrationJobKind::exposure_sweep,
                                 .page_setup = "Plates",
                                 .sweep_start = 10,
                                 .sweep_step = 0,
                                 .sweep_end = 12});
        },
        [&] {
          EXPECT_EQ(take_plates().size(), 3 * 6u);
          queue(CalibrationJobKind::uncalibrated, TargetColorants::spot);
        },
        [&] {
          // One sign for each plate, # where the ink is solid at this place. The twelve plates are
          // two pages of six: on the first only plate 5 is solid, which is Gold, and on the second
          // only plate 6, Silver.
          std::string solids;
          for (const MeasuredPlate& plate : take_plates())
            solids += plate.at(340, 530) > 0.9 ? '#' : '.';
          EXPECT_EQ(solids, "....#......#");
          EXPECT_THAT(server_.dv.read("caldata/trgetpnd/Target3"), HasSubstr("(None) (Silver)"));
          // A plain file in place of the temporary folder keeps the job from being written, so the
          // queue answers 0 and says why.
          fs::remove_all(server_.dv / "tmp");
          server_.dv.write("tmp", "in the way");
          EXPECT_EQ(queue_calibration_job({}), 0);
          EXPECT_THAT(said(), HasSubstr("Unable to write"));
        }});
}

TEST_F(Loop, EachStyleHasItsTargetAndItsSets) {
  // For each style number: the colour space of its sets, and the colorants that the pending target
  // must list.
  const std::tuple<int32_t, const char*, const char*> styles[] = {
      {1, "DeviceGray", "[ (Gray) ]"},
      {3, "DeviceRGB", "[ (Red) (Green) (Blue) (None) ]"},
      {4, "DeviceCMYK", "(Yellow) (Black) (None) ]"}};
  // The steps are gathered first and run together at the end, after the loop variables are gone;
  // that is why each step captures them by value.
  std::vector<Step> steps;
  for (const auto& [style, space, colorants] : styles) {
    steps.push_back([style = style, space = space] {
      for (const char* owner : {"Press", "Curves"}) {
        edit({owner, space}, "New", CalsetEditMode::pseudo_device, [](calset_open_set&) {});
      }
      edit({"TIFF", space}, "Set", CalsetEditMode::uncalibrated, [&](calset_open_set& open) {
        entering(ReadingMode::entered, {{0, 0}, {30, 50}, {100, 100}})(open);
        // Makes the set hold only for the resolution, screen and sign that it was made for. The
        // resolution entered is 600 for style 1 and 72 for the others, and the log must speak of
        // uncalibrated screens for style 1 alone.
        open.set->match_resolution = open.set->match_screen_name = open.set->match_sign = true;
        open.set->resolution[0] = open.set->resolution[1] = style == 1 ? 600 : 72;
      });
      change_page_setup([&](PageSetup& setup) {
        setup.style = style;
        setup.options.language_level = 1;
        setup.frequency_index = 0;
        setup.calibration_group = kDefaultGroup;
        setup.calibration_set = "Set";
      });
      queue(CalibrationJobKind::calibrated);
    });
    steps.push_back([this, style = style, colorants = colorants] {
      const std::string log = said();
      EXPECT_THAT(log, Not(HasSubstr("Error")));
      EXPECT_EQ(count_of(log, "Uncalibrated screens"), style == 1);
      EXPECT_THAT(server_.dv.read("caldata/trgetpnd/Target1"), HasSubstr(colorants));
      // Clears the pending target, so that the next style's file is called Target1 again.
      fs::remove_all(server_.dv / "caldata");
      const MeasuredPlate page = take_plates().at(0);
      if (style != 3) return;
      // Three bytes for each pixel, so this is the first channel at column 30 of row 305. The set
      // says that 30 of ink prints as 50, so the middle patch gets 0.3 of ink, which is 0.7 of
      // light.
      EXPECT_NEAR(uint8_t(page.pixels.at(size_t(3 * (305 * page.width + 30)))) / 255.0, 0.7, 0.005);
    });
  }
  work(steps);
}

TEST_F(Loop, AnEditThatAKillHasLeftIsCommittedOrDiscarded) {
  const CalibrationPlace other = {"TIFF", kSpace, "Other"};
  // Leaves an edit half done: the first set is marked deleted, a copy of it as edited, and the
  // other group is deleted. It saves but does not commit, so this is the state in which the work
  // breaks off.
  auto delete_all = [&] {
    CalibrationGroup sets = *LoadCalibrationGroup(device_, true);
    CopyCalibrationSet(sets, sets[0]);
    CopyCalibrationSet(sets, sets[1]);
    sets[0].status = calset::kDeleted;
    sets[1].status = calset::kEditedCalibrated;
    ASSERT_TRUE(SaveCalibrationGroup(sets, device_, false) && DeleteCalibrationGroup(other));
    EXPECT_THAT(CalibrationGroupNames("TIFF", kSpace), ElementsAre("Default"));
  };
  work({[&] {
          use_contone_plates();
          for (const auto& place : {device_, other})
            edit(place, "Set", CalsetEditMode::uncalibrated, [](auto&) {});
          print_through_set();
        },
        delete_all});
  // A new run finds both groups pending. Discarding brings back the other group and the set that
  // the page setup uses; then the same edit is left behind once more.
  work({[&] {
          EXPECT_EQ(CountPendingCalibrationGroups(), 2);
          DiscardCalibrationGroups();
          EXPECT_EQ(CountPendingCalibrationGroups(), 0);
          EXPECT_TRUE(IsPageSetupUsable("Plates") &&
                      CalibrationGroupExists("TIFF", kSpace, "Other"));
        },
        delete_all,
        // As far as a commit had come.
        [&] { BootFsDeleteFile(FormatCalibrationGroupPath(CalibrationFolder::original, other)); }});
  // One original file is gone already, as in a commit cut short. Settling must finish from there
  // and leave nothing pending.
  work({[&] {
    SettlePendingCalibrationGroups();
    EXPECT_EQ(CountPendingCalibrationGroups(), 0);
    const CalibrationGroup sets = *LoadCalibrationGroup(device_, false);
    ASSERT_EQ(sets.size(), 2u);
    // The deleted set is gone and its two copies remain, in the order in which they were made.
    EXPECT_EQ(sets[0].name.text() + sets[1].name.text(), "Set~[1]Set~[2]");
    EXPECT_EQ(sets[0].status, calset::kCalibrated);
    EXPECT_TRUE(IsPageSetupUsable("Plates"));
    // The set that the page setup named no longer exists. The setup is cleared of it and so stays
    // usable.
    EXPECT_EQ(FindPageSetupEntry("Plates")->setup.calibration_set.text(), kNoName);
    ClearCalibrationFolders();
    EXPECT_FALSE(CalibrationGroupExists("TIFF", kSpace, kDefaultGroup));
  }});
}

TEST_F(Loop, StandardCurvesFollowTheProfiles) {
  std::string profile = server_.dv.read("Config/Profiles/CMYK/Linear");
  // Adds a middle point to the straight line, at 0.5 and 0.7. The length 11 is that of the text
  // searched for; if it were missing, replace would throw.
  profile.replace(profile.find("[ 0 0 1 1 ]"), 11, "[ 0 0 0.5 0.7 1 1 ]");
  server_.dv.write("Config/Profiles/CMYK/Light", profile);
  work({[&] {
          EXPECT_THAT(said(), HasSubstr("Updating standard calibration curves for Press"));
          use_contone_plates();
          // The curves of the press are brought up to date by the start itself, as the log shows;
          // those of the device are asked for here.
          UpdateStandardCalibrationCurves("TIFF", kSpace);
          change_page_setup([](PageSetup& setup) {
            setup.calibration_group = setup.actual_group = kStandardCurvesGroup;
            setup.calibration_set = setup.actual_dot_gain = "Light";
          });
          // The middle point leaves 1 - 0.7 = 0.3 of ink at 50 %. The uncalibrated target has the
          // same 0.3, whereas it passes a measured set by.
          print(kTints);
        },
        cyan_has(50, 0.3), [&] { queue(CalibrationJobKind::uncalibrated); },
        [&] { EXPECT_NEAR(take_plates().at(0).at(30, 290), 0.3, 0.003); }});
  work({[&] {
    // In a second run the profiles are unchanged, so nothing is updated again.
    EXPECT_THAT(said(), Not(HasSubstr("Updating")));
    // A profile that cannot be used is skipped with a message.
    server_.dv.write("Config/Profiles/CMYK/Broken", "/Profile 1");
    UpdatePressStandardCurves();
    EXPECT_THAT(said(), HasSubstr("Profile Broken for device Press is incorrect, skipping..."));
  }});
}

}  // namespace
}  // namespace rip
