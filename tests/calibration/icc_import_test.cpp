// What the import takes, what it refuses, and the calibration profiles that it makes.
#include "calibration/icc/icc_install.h"
#include "framework/resource_paths.h"
#include "tests/calibration/data_folder.h"
#include "tests/calibration/judge.h"
#include "tests/calibration/made_profile.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

using testing::HasSubstr;
using enum IccResult;

// Opens ICC profiles, some from a file and most from bytes made or altered here, and turns them
// into calibration profiles, colour spaces and rendering dictionaries. The tests open a profile
// into import_ first, since the importing calls work on what it holds. The inherited folder and
// said then show what was written and reported. installed() runs a whole installation and reads
// its calibration profile back from the file.
class IccImporting : public testing::Test, protected DeliveredFolder {
 protected:
  IccImporting() : DeliveredFolder(in_build("dv")) {}

  // Needs an open profile in import_. The name is the same each time, so a second call in a test
  // installs over the first.
  calprofile installed() {
    IccInstallRequest request;
    request.describe(*import_);
    request.calibration = request.resample = 1;
    request.name = "Made";
    request.device = "Printing Press";
    request.base_profile = "Linear";
    EXPECT_EQ(install_icc_profile(import_, request), ok) << said;
    return calprofile_read(icc_install_path(request, IccResource::calibration_profile), true)
        .value();
  }

  IccImport import_;
};

TEST_F(IccImporting, HeadersAndDirectoriesAreChecked) {
  const std::string sound = rgb_table_profile().bytes();
  // Overwrites bytes in place, so the length and the offsets of the tags stay as they were and a
  // case differs from the sound profile in one spot only.
  auto changed = [&](size_t at, const std::string& bytes) {
    return std::string(sound).replace(at, bytes.size(), bytes);
  };
  // The positions are those of the ICC format: 8 is the version, 16 the colour space, 20 the
  // connection space, 36 the signature, 68 the illuminant, 128 the number of tags and 140 the size
  // of the first one. A signature that can't be printed is reported in hexadecimal. The last two
  // cases are accepted with a message.
  const std::tuple<std::string, IccResult, const char*> cases[] = {
      {sound.substr(0, 100), io_error, ""},
      {changed(36, "acsq"), not_a_profile, ""},
      {changed(8, "\1"), bad_version, ""},
      {changed(16, "6CLR"), not_a_profile, "as -1 is not a valid number of color channels"},
      {changed(20, "Luv "), not_a_profile, "as 'Luv ' is not one of the connection spaces"},
      {changed(20, "\1uv "), not_a_profile, "as 01757620h is not"},
      {changed(128, "\xff"), inconsistent, ""},
      {changed(140, "\xff\xff\xff\xff"), inconsistent, ""},
      {sound.substr(0, sound.size() - 1), inconsistent, ""},
      {changed(sound.find("desc"), "dusk"), not_a_profile, ""},
      {changed(sound.find("wtpt"), "wept"), ok, "Media white point tag not found"},
      {changed(68, big_endian(0)), ok, "illuminant is invalid - assuming D50"},
  };
  for (const auto& [bytes, result, message] : cases) {
    EXPECT_EQ(icc_import_open(import_, bytes), result) << message;
    EXPECT_EQ(import_ != nullptr, result == ok);
    // Emptying said here lets each case be judged by its own messages.
    EXPECT_THAT(std::exchange(said, {}), HasSubstr(message));
  }
}

TEST_F(IccImporting, ThePressTellsWhatItCanDoAndItsPatchesLookAsItPrints) {
  ASSERT_EQ(icc_import_open_file(import_, kPress), ok);
  EXPECT_EQ(import_->capabilities & ~uint32_t{kIccTechnology}, 0xd228u);
  EXPECT_THAT(import_->summary,
              HasSubstr("MDT data included\nIntent: Perceptual (both directions)\n"));
  const calprofile profile = installed();
  ASSERT_EQ(profile.patches.size(), 6561u);
  EXPECT_STREQ(profile.patches[size_t(profile.white_patch)].name, "0A0A");
  Colors inks, looks;
  // Takes 178 of the patches. The values lie in one flat array with four inks to a patch, so those
  // of patch 37 are at 148 to 151.
  for (size_t i = 0; i < profile.patches.size(); i += 37) {
    inks.emplace_back(&profile.color_values[4 * i], &profile.color_values[4 * i] + 4);
    looks.emplace_back(profile.patches[i].xyz.begin(), profile.patches[i].xyz.end());
  }
  EXPECT_LT(mean_difference(looks, transicc("-t3 -o '*XYZ' -i " + kPress, inks, 100)), 0.0005);
}

TEST_F(IccImporting, AnRgbPrinterHasInksAndItsResponsesBecomeTables) {
  MadeProfile made = rgb_table_profile();
  ASSERT_EQ(icc_import_open(import_, made.bytes()), ok);
  calprofile profile = installed();
  EXPECT_EQ(profile.color_kind, calprofile_color_kind::cmy);
  EXPECT_NEAR(profile.patches[size_t(profile.white_patch)].xyz[1], 1, 0.001);
  // The profile is RGB but its calibration is in inks, so white has none of them and black has
  // them in full.
  EXPECT_EQ(profile.color_values[3 * size_t(profile.white_patch)], 0);
  EXPECT_EQ(profile.color_values[3 * size_t(profile.black_patch)], 1);
  EXPECT_EQ(profile.linearization_of("Cyan")->tables.size(), 4u);

  // Two points of a response: device value 0 measures 1.5, and 0x8000, half the range, measures 0.
  // The table has the measurement first, as {1.5, 0} and {0, 0.5}.
  const std::string ramp =
      big_endian(0) + fixed_numbers({1.5}) + big_endian(0x80000000) + big_endian(0);
  // Three channels and one kind of measurement, whose data starts 16 bytes into the tag. There
  // follow its signature, the number of points for each channel, three XYZ values of 12 bytes and
  // the three ramps.
  made.add("resp", "rcs2",
           big_endian(0x30001) + big_endian(16) + "StaT" + big_endian(2) + big_endian(2) +
               big_endian(2) + std::string(36, '\0') + ramp + ramp + ramp);
  ASSERT_EQ(icc_import_open(import_, made.bytes()), ok);
  const calprofile_conversion_table table = installed().linearization_of("Yellow")->tables.at(0);
  EXPECT_EQ(table.name, "StatusT");
  EXPECT_EQ(table.values, (ProfilePairs{{1.5, 0}, {0, 0.5}}));
  // With its last byte gone the tag still lets the profile open; only making the calibration
  // profile fails.
  made.tags["resp"].pop_back();
  ASSERT_EQ(icc_import_open(import_, made.bytes()), ok);
  EXPECT_EQ(icc_import_calprofile(import_, kIccEmulation, {"Emulation/e", "e"}), load_failed);
}

TEST_F(IccImporting, AFailureLeavesWhatWasInstalled) {
  // The order matters: the RGB link is installed first, and the refused CMY link of the same name
  // must leave that file as it was.
  for (const auto& [inks, result] : {std::pair{"RGB ", ok}, {"CMY ", unsuitable_data}}) {
    MadeProfile link("link", "RGB ", inks);
    link.add_table("A2B0", 3, 3, [](unsigned bits) { return std::vector(3, bits / 7.0); });
    ASSERT_EQ(icc_import_open(import_, link.bytes()), ok);
    EXPECT_EQ(icc_import_colorspace(import_, kIccDeviceLink, "DeviceLinkRGB/Press/L", "L"), result);
    EXPECT_THAT(folder.read("Config/Press/colorspaces/DeviceLinkRGB/Press/L"),
                HasSubstr("  /DeviceRGB\n]\n"));
  }
}

TEST_F(IccImporting, IntentsThatShareATableShareTheirDictionary) {
  MadeProfile made = rgb_table_profile();
  made.tags["B2A0"] = made.tags["B2A1"] = made.tags["B2A2"] = made.tags["A2B0"];
  std::string bytes = made.bytes();
  // A directory entry is a signature, an offset and a size, 4 bytes each. Giving both entries the
  // offset of B2A0 makes the three intents share one table.
  for (const char* tag : {"B2A1", "B2A2"})
    bytes.replace(bytes.find(tag) + 4, 4, bytes.substr(bytes.find("B2A0") + 4, 4));
  ASSERT_EQ(icc_import_open(import_, bytes), ok);
  const std::string name = "P-" + std::to_string(import_->positions[0]);
  for (IccCapability intent : {kIccPerceptual, kIccSaturation, kIccColorimetric}) {
    EXPECT_EQ(icc_import_crd(import_, intent, "ICCcrd/Press/P", false), ok);
  }
  // The name carries the position of the shared table, so three imports leave just these two
  // files, and the dictionary still states the first intent.
  EXPECT_THAT(ListBootFsNames("ICCcrd/Press/*"), testing::ElementsAre(name, name + "a"));
  EXPECT_THAT(folder.read("Config/Press/colorrenderings/Press/" + name),
              HasSubstr("Intent: Perceptual"));
}

}  // namespace
}  // namespace rip
