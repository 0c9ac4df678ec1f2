// The readers of profiles, lightings, targets and measurements, and the arithmetic of sets.
#include <gmock/gmock.h>

#include <cstring>

#include "calibration/calibration_import.h"
#include "calibration/import_file.h"
#include "tests/calibration/data_folder.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

using testing::HasSubstr;

struct Fault {
  const char *sound, *broken, *message;
};

std::string with(std::string text, const Fault& fault) {
  return text.replace(text.find(fault.sound), std::string_view(fault.sound).size(), fault.broken);
}

class Records : public testing::Test, protected DeliveredFolder {
 protected:
  Records() : DeliveredFolder(in_build("dv")) {}

  calset_open_set open(CalsetEditMode mode = CalsetEditMode::pseudo_device) {
    calset_init(set_, "Press", "DeviceCMYK");
    set_.profile = "Linear";
    calset_open_set open = calset_open(set_, "Press", "DeviceCMYK", mode).value();
    EXPECT_TRUE(calset_load_profile(open, "Linear", true));
    calset_reset_linear(open);
    return open;
  }

  const std::string profile_ =
      folder.read("Config/Profiles/Gray/Linear") +
      "/ProfileColorData << /WhitePatch (W) /NumPatches 2 /PatchName [ (W) (longer than 7) ] "
      "/PatchColor [ [1] [0] ] /MeasurementXYZ [ [0.9 1 0.8] [0 0 0] ] >>";
  calset set_;
};

TEST_F(Records, AProfileSaysWhatIsWrongWithIt) {
  const Fault faults[] = {
      {"/Profile <<", "/Other <<", "missing /Profile key"},
      {"/DeviceGray", "/DeviceLab", "Unexpected value for /ProfileColorSpace - 'DeviceLab'"},
      {"/DeviceGray", "[ ]", "syntax error in construct /ProfileColorSpace"},
      {"/DeviceGray", "/DeviceRGB", "Size mismatch between /ProfileColorSpace and /PatchColor"},
      {"[ 300 300 ]", "[ 1 2 3 ]", "syntax error in construct /Resolution"},
      {"[ 300 300 ]", "[ 1 2 } ]", "PSIO found syntax error at line 16"},
      {"(Gray)", "(Blue)", "incorrect combination of linearizations for profile color space"},
      {"[ 0 0 1 1 ]", "[ 0 0 1 ]", "syntax error in construct /Linearizations"},
      {"[ 0 0 1 1 ]", "[ 0 0 0.99 1 ]",
       "range of x coords in default curve for channel Gray is not 0 to 1"},
      {"[ 0 0 100 1 ]", "[ 0 0 50 1 100 1 ]",
       "y coords in conversion table 'Minus Dot' for channel Gray are not strictly increasing"},
      {"/NumPatches 2", "/NumPatches 0", "Bad value for /NumPatches"},
      {"/NumPatches 2", "/NumPatches 2000000000", "Color tables have inconsistent sizes"},
      {"[1] [0]", "[1] [0 0]", "/PatchColor subarrays have inconsistent sizes"},
      {"[0 0 0] ]", "[0 0 0 0] ]", "Too many values in /MeasurementXYZ subarray"},
      {"[0 0 0] ]", "[0 0 [0]] ]", "/MeasurementXYZ array is invalid"},
      {"Patch (W)", "Patch (longer than 7)", "syntax error in construct /WhitePatch"},
  };
  for (const Fault& fault : faults) {
    EXPECT_FALSE(calprofile_parse(with(profile_, fault), "", true)) << fault.broken;
    EXPECT_EQ(calprofile_error_text(), fault.message);
  }
  folder.write("Config/Profiles/Gray/Cut", profile_ + "(");
  EXPECT_FALSE(calprofile_read("DeviceGray/Profile/Press/Cut", true));
  EXPECT_EQ(calprofile_read("DeviceGray/Profile/Press/Cut", false).value().linearization_name,
            "Cut");
}

TEST_F(Records, AProfileIsReadAsItWasWritten) {
  calprofile profile = calprofile_parse(profile_, "", true).value();
  profile.color_kind = calprofile_color_kind::named;
  profile.comments = "(two\r\nlines\\ 100% \xC3\xA9 " + std::string(kColorDataMarker);
  profile.halftone = {150, "Round"};
  profile.valid_resolutions = {{600, 1200}};
  profile.patches[1].xyz = {1e-7, 0.25, 3};
  const std::string text = calprofile_text(profile);
  const calprofile again = calprofile_parse(text, "", true).value();
  EXPECT_EQ(calprofile_text(again), text);
  EXPECT_EQ(again.black_patch, calprofile::kNoPatch);
  EXPECT_STREQ(again.patches[1].name, "longer ");
  EXPECT_EQ(calprofile_parse(text, "", false).value().comments, profile.comments);
}

TEST_F(Records, Lightings) {
  EXPECT_FLOAT_EQ(float(lighting_read("Lighting/Monitor D65").value().xyz[2]), 1.089f);
  EXPECT_FALSE(
      lighting_parse(with(folder.read("Config/Lighting/Monitor D65"), {"[ ]", "[ 1 ]", ""})));
  EXPECT_EQ(lighting_error_text(),
            "Error processing lighting file - syntax error in construct /LightingSpectral");
}

TEST_F(Records, ATargetSaysWhatIsWrongWithIt) {
  const std::string target =
      "/Target << /TargetName (T) /PatchColorSpace [ (Cyan) (Orange) ] /NumberOfPages 1 "
      "/PageWidth 9 /PageHeight 9 /PageReferenceX [] /PageReferenceY [] /PageReferenceName [] "
      "/NumberOfPatches 4 /PatchName [ (a) (b) (c) (d) ] /PatchPage [ 1 1 1 1 ] "
      "/PatchColor [ [0 0] [0.25 0] [1 1] [1 0] ] /PatchGroup [ (Cyan) (Cyan) (Cyan) (Cyan) ] "
      "/PatchWidth [ 1 1 1 1 ] /PatchHeight [ 1 1 1 1 ] /PatchOriginX [ 1 2 3 4 ] "
      "/PatchOriginY [ 1 1 1 1 ] >>";
  const caltarget sound = caltarget_parse(target).value();
  EXPECT_EQ(caltarget_patch_value(sound, 1), 0.75);
  EXPECT_EQ(caltarget_patch_channel(sound, 2), -1);
  const Fault faults[] = {
      {"[ (Cyan) (Orange) ]", "/DeviceN", "Unhandled PatchColorSpace in T\n"},
      {"1 2 3 4", "1 2 3", "Length of PatchOriginX != NumberOfPatches in T\n"},
      {"0.25 0", "1.25 0", "A PatchColor is < 0 or > 1 in T\n"},
      {"0.25 0", "0.25", ""},
      {"0.25 0", "0 0", "PatchColorant Cyan has 2 white point patches in T\n"},
      {"[0 0]", "[0.1 0]", "PatchColorant Cyan does not have a white-point patch in T\n"},
      {"[1 0]", "[0.1 0]", "PatchColorant Cyan is not monotonic in T\n"},
  };
  for (const Fault& fault : faults) {
    EXPECT_FALSE(caltarget_parse(with(target, fault))) << fault.broken;
    EXPECT_EQ(std::exchange(said, {}), fault.message);
  }
}

TEST_F(Records, MeasurementsAreCheckedAgainstTheSet) {
  std::string file =
      "#Device: Press\r\n## a comment\n#Profile: Linear\n#Target: CMYK 21 steps\n#Colorants: 1\n \n"
      "#Colorant: Gold\n#Measurement System: Plus Dot\n#Filter: Red\n#Readings: 21\n";
  for (int tint = 100; tint >= 0; tint -= 5) {
    file += "\"P0" + std::to_string(tint) + "\"," + std::to_string(tint * 0.9) + "\n";
  }
  calset_open_set editor = open();
  const Fault faults[] = {
      {": Press", ": Curves",
       "Device 'Tone Curves' used for import data does not match device 'Printing Press'"},
      {"#Target", "##Target", "Import data does not specify target ID"},
      {"#Filter", "#Filler", "unknown tag at line 9: #Filler: Red"},
      {"Colorants: 1", "Colorants: 2000000000", "Import data is incomplete"},
      {"Readings: 21", "Readings: 37", "too many readings for colorant 'Gold', maximum is 36"},
      {"Readings: 21", "Readings: 20", "unexpected extra data"},
      {",90.0", ",much", "badly formed reading: colorant 'Gold', reading 'much"},
      {"P095", "P094", "Patch values for colorant 'Gold' do not match target"},
      {"Plus Dot", "Lab", "does not support the use of measurement system 'Lab'"},
  };
  for (const Fault& fault : faults) {
    folder.write("import", with(file, fault));
    EXPECT_FALSE(ImportCalibrationData(editor, "import"));
    EXPECT_THAT(said, testing::EndsWith("Unable to import data from file 'import'"));
    EXPECT_THAT(std::exchange(said, {}), HasSubstr(fault.message));
  }
  folder.write("import", file);
  auto channels =
      ImportCalibrationData(editor, "import", [](std::vector<ChannelMapping>& mappings) {
        EXPECT_THAT(mappings[0].choices, testing::ElementsAre(kNoChange));
        mappings[4].colorant = mappings[4].choices[0];
        return true;
      }).value();
  ASSERT_EQ(channels.size(), 1u);
  channels.push_back({"Cyan", "Cyan", "Plus Dot", "", {{0, 100}, {0.4f, 40}, {0.6f, 50}, {1, 0}}});
  EXPECT_FALSE(calset_import_readings(editor, channels));
  EXPECT_THAT(said, HasSubstr("channel Cyan is not monotonic; please adjust the reading for patch "
                              "level ' 0.40' or ' 0.60'."));
  set_.negative_media = true;
  channels.back().readings = {{0, 0}, {0.3f, 50}, {0.6f, 40}, {1, 100}};
  EXPECT_FALSE(calset_import_readings(editor, channels));
  EXPECT_THAT(said, testing::EndsWith("patch level ' 0.60' or ' 0.30'."));
  set_.negative_media = false;
  EXPECT_EQ(set_.channels[4].readings.size(), 2u);
  EXPECT_TRUE(calset_import_readings(editor, {channels.data(), 1}));
  EXPECT_NEAR(set_.channels[4].readings[0].x, 0.1, 0.001);
}

TEST_F(Records, ACurveGivesBackItsReadingsInEachSystem) {
  calset_open_set editor = open();
  const std::pair<const char*, CurvePoints> cases[] = {
      {"Plus Dot", {{0, 100}, {0.5, 68}, {1, 0}}},
      {"Minus Dot", {{0, 0}, {0.5, 32}, {1, 100}}},
      {"StatusT", {{0, 1.7f}, {0.5, 0.572f}, {1, 0.1f}}},
      {"Dot Gain", {{0, 0}, {0.5, 18}, {1, 0}}},
  };
  for (const auto& [system, readings] : cases) {
    set_.channels[0].measurement_system = system;
    ASSERT_TRUE(calset_set_readings(editor, 0, ReadingMode::entered, readings)) << said;
    EXPECT_NEAR(set_.channels[0].readings[1].x, 0.32, 0.002) << system;
    EXPECT_NEAR(calset_channel_curve(editor, 0).value()[10].y, readings[1].y, 0.002) << system;
  }
  editor.mode = CalsetEditMode::calibrated;
  EXPECT_FALSE(calset_channel_curve(editor, 0));
  EXPECT_EQ(said, "Measurement system 'Dot Gain' cannot be used in calibrated mode");
}

TEST_F(Records, SolidsAndChannelsSurviveTheirFile) {
  calset_open_set editor = open();
  EXPECT_FALSE(calset_set_solid(editor, 4, 3.3f));
  EXPECT_TRUE(calset_set_solid(editor, 4, 1.2f));
  for (int i = 0; i < 4; ++i) calset_remove_channel(set_, 0);
  std::vector<calset> sets = {set_}, again;
  const FwCfgNode tree = ConfigTreeOf(kCalibrationGroupRecord, &sets);
  ASSERT_EQ(ReadConfigTree(tree, kCalibrationGroupRecord, &again), FwCfgResult::ok);
  const CalsetChannel& channel = again.at(0).channels.at(0);
  EXPECT_EQ(channel.solid, 1.2f);
  EXPECT_EQ(channel.kind, CalsetChannel::kOthers);
  EXPECT_EQ(channel.readings, set_.channels[0].readings);
}

}  // namespace
}  // namespace rip
