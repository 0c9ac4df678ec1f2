// The stores of settings, and the rules between them.
#include "app/managers/cassettes.h"
#include "app/managers/media_config.h"
#include "app/managers/needs.h"
#include "app/managers/output_devices.h"
#include "app/managers/separations_manager.h"
#include "app/shell/file_name_parameter.h"
#include "app/shell/memory_sizes.h"
#include "app/shell/units.h"
#include "tests/app/shell.h"

namespace rip {
namespace {

using Stores = Shell;

// Changes settings through their managers, then checks what the managers report and what the files
// under Config hold. Managers and files last for the whole run and nothing resets them between
// tests, so new entries get names of their own and a damaged file is written back whole. A page
// setup is usable only while the device and styles it names are, which is why separations are
// loaded before page setups. The memory, unit and file name tests work on values of their own.
PageSetupEntry& add_setup(const std::string& name, const PageSetup& setup) {
  PageSetupEntry& entry = page_setup_manager.entries.emplace_back(PageSetupEntry{name});
  EXPECT_EQ(SavePageSetup(entry, setup), kConfigValid);
  return entry;
}

// Validates the entry again, since other tests reload the styles it depends on, and returns a copy
// that the caller may alter.
PageSetup plates() {
  PageSetupEntry& entry = *FindPageSetupEntry("Plates");
  RevalidatePageSetup(entry);
  return entry.setup;
}

TEST_F(Stores, TheFactorysSettingsAreAsTheProgramWritesThem) {
  EXPECT_EQ(GetDefaultPageSetup(), "Proof");
  for (const char* file : {"Page Setups/Plates", "Devices/DevCSS/TIFF", "UIPreferences"}) {
    EXPECT_EQ(folder().dv.read(std::string("Config/") + file),
              folder().dv.read(std::string("Config/Factory Settings/") + file));
  }
}

TEST_F(Stores, APasswordIsNotStoredInTheClear) {
  PageSetup setup = plates();
  setup.pdf.password = "sesame";
  PageSetupEntry& entry = add_setup("A/secret%", setup);
  // Searches every file, because the password could leak into another one than the page setup's
  // own.
  for (const auto& file : fs::recursive_directory_iterator(folder().dv / "Config")) {
    if (!file.is_regular_file()) continue;
    EXPECT_EQ(
        count_of(folder().dv.read(file.path().lexically_relative(folder().dv.path())), "sesame"),
        0);
  }
  // Emptied first, so that the password can only come from the file.
  entry.setup = {};
  EXPECT_EQ(LoadPageSetup(entry), kConfigValid);
  EXPECT_EQ(entry.setup.pdf.password, "sesame");
}

TEST_F(Stores, ASaveThatFailsLeavesTheOldPageSetup) {
  PageSetupEntry& entry = add_setup("Kept", plates());
  const std::string before = folder().dv.read("Config/Page Setups/Kept");
  PageSetup wrong = plates();
  wrong.device = "Nothing";
  // The unknown device is found before anything is written, so the old file and its entry stay
  // good.
  EXPECT_EQ(SavePageSetup(entry, wrong), kUnknownDevice);
  EXPECT_EQ(folder().dv.read("Config/Page Setups/Kept"), before);
  EXPECT_TRUE(IsPageSetupUsable("Kept"));
}

TEST_F(Stores, NoStyleGetsTheNumberOfAnother) {
  std::vector<int32_t> numbers;
  for (int i = 0; i < 3; ++i) {
    // Loaded anew in each round, so the next number has to come from what the round before saved.
    // Each copy is removed again, yet its number is not given out twice: 7, 8, 9.
    LoadSeparationsManager();
    SeparationsDevice& device = *GetSeparationsDevice("TIFF");
    StyleBlock block = OpenStyleBlock(device);
    const SeparationStyle source = block.styles.front();
    const SeparationStyle copy = BuildSeparationStyle(block, source.summary, &source);
    numbers.push_back(copy.summary.id);
    PutSeparationStyle(block, device, copy);
    RemoveSeparationStyle(block, device, copy.summary.id);
    EXPECT_TRUE(SaveStyleBlock(block) && SaveSeparationsManager());
  }
  EXPECT_EQ(numbers, (std::vector<int32_t>{7, 8, 9}));
}

// One number without its point, in a style that nobody uses.
TEST_F(Stores, AListOfStylesWithAnErrorStaysAndNothingPrintsWithIt) {
  const std::string file = "Config/Devices/DevCSS/TIFF", whole = folder().dv.read(file);
  std::string damaged = whole;
  // The 19 characters include the .0, so the angle turns from a real number into an integer.
  damaged.replace(damaged.find("/ColorantAngle 45.0"), 19, "/ColorantAngle 45");
  // The damaged round comes first, so the second one also restores the file for later tests.
  for (const bool is_damaged : {true, false}) {
    folder().dv.write(file, is_damaged ? damaged : whole);
    told.clear();
    LoadSeparationsManager();
    LoadPageSetupManager();
    EXPECT_EQ(IsPageSetupUsable("Plates"), !is_damaged);
    EXPECT_EQ(count_of(told, "while loading CSS list for device 'TIFF'") > 0, is_damaged) << told;
    // Loading must not write the list back, or the styles it could not read would be lost.
    EXPECT_EQ(folder().dv.read(file), is_damaged ? damaged : whole);
  }
}

TEST_F(Stores, OfSettingsWithAnErrorAllElseHoldsAndTheFileIsKept) {
  LoadRipConfiguration();
  const std::string whole =
      Server::changed(folder().dv.read("Config/ConfigureRIP"), "/JobTimeout 777 /DiskFree 33");
  // /DiskFree 33 has 12 characters; the 13th keeps the separator after the number, and all that
  // follows is cut off.
  std::string wrong = whole, cut = whole.substr(0, whole.find("/DiskFree 33") + 13);
  // Same length but an unknown key, so just this one setting is wrong.
  wrong.replace(wrong.find("/BandFact"), 9, "/BandFart");
  for (const std::string& text : {wrong, cut}) {
    folder().dv.write("Config/ConfigureRIP", text);
    LoadRipConfiguration();
    EXPECT_EQ(rip_configuration.options.disk_free, 33);
  }
  EXPECT_EQ(folder().dv.read("Config/ConfigureRIP.bad"), wrong);
  // The first damaged file already has the plain .bad name, so the second gets -1 and overwrites
  // nothing.
  EXPECT_EQ(folder().dv.read("Config/ConfigureRIP-1.bad"), cut);
}

TEST_F(Stores, PageSetupsHoldOnToWhatTheyName) {
  ASSERT_TRUE(CreateDeviceOfType("setter_plugin", "Second", "Setter", ""));
  cassette_manager.put({.number = 7, .name = "Seven", .media_type = "Film"});
  PageSetup setup;
  setup.device = "Second";
  setup.style = FirstSeparationStyleId("Second");
  setup.cassette = 7;
  PageSetupEntry& entry = add_setup("On second", setup);
  // A cassette or style in use is refused even though the operator would answer yes here.
  EXPECT_FALSE(MayRemove({Thing::cassette, "7"}));
  EXPECT_FALSE(MayRemove({Thing::style, std::to_string(setup.style), "Second"}));
  // The next number is used by no page setup, so nothing holds it.
  EXPECT_TRUE(MayRemove({Thing::style, std::to_string(setup.style + 1), "Second"}));
  answer = false;
  // For a device the operator's answer counts, and it is now no.
  EXPECT_FALSE(MayRemove({Thing::device, "Second"}));
  ASSERT_TRUE(DeleteDeviceRecord("setter_plugin", "Second"));
  // Deleting the record itself does not ask. The page setup may then vanish or stay, but it must
  // not be usable.
  EXPECT_TRUE(!FindPageSetupEntry("On second") || !entry.usable());

  setup = plates();
  setup.calibration_group = "Nobody's";
  EXPECT_EQ(CheckPageSetup(setup), kUnknownCalibrationGroup);
}

TEST_F(Stores, UnitsAndSizes) {
  EXPECT_NEAR(ConvertUnits(1, "feet", "millimeters"), 304.8, 1e-3);
  // 210 mm / 25.4 * 72 gives 595.28 points.
  EXPECT_NEAR(GetPageSizeWidth("points", "A4"), 595.28, 0.01);
  EXPECT_STREQ(FindPageSizeName(8.5, 11), "Letter");
  EXPECT_STREQ(FindPageSizeName(3, 4), "Other");
  EXPECT_STREQ(GetUnitsMenuEntry("StandardRulings", 0), "lpi");
}

TEST_F(Stores, BandsShrinkToWhatASmallMachineHas) {
  RipConfiguration configuration;
  configuration.options.band_size = configuration.printer_buffer = 16384;
  configuration.options.min_memory_for_sys = 512;
  // Sizes are in KB, so this machine has 24 MB, or 24576. The checks below demand two bands for
  // the printer and 4096 plus six bands for the RIP, so a band can have at most (24576 - 4096) / 8
  // = 2560 of the 16384 asked for.
  const MemorySizes sizes = size_memory(configuration, 24 * 1024);
  EXPECT_LE(2 * sizes.actual.band, sizes.actual.printer);
  EXPECT_LE(sizes.rip + sizes.actual.printer + sizes.actual.network + sizes.actual.system,
            sizes.total);
  EXPECT_GE(sizes.rip, 4096 + 6 * sizes.actual.band);
  EXPECT_EQ(count_of(told, "Could not allocate 16384Kb Band Size"), 1) << told;
}

TEST_F(Stores, ADamagedConfigurationLeavesTheRipItsMemory) {
  RipConfiguration configuration;
  configuration.network_buffer = configuration.printer_buffer = INT32_MAX;
  configuration.options.band_size = configuration.options.min_memory_for_sys = INT32_MAX;
  // 24 << 20 KB is 24 GB. Each of the four settings is about 2 TB, and adding just two of them
  // would overflow 32 bits.
  const MemorySizes sizes = size_memory(configuration, 24 << 20);
  EXPECT_GT(sizes.rip, sizes.total / 2);
}

TEST_F(Stores, ALimitIsWhatTheRipHasUnlessTheMachineHasLess) {
  RipConfiguration configuration;
  configuration.options.limit_memory = true;
  for (const int32_t limit : {6000, 700000}) {
    configuration.options.dv_memory = limit;
    EXPECT_EQ(size_memory(configuration, 24 << 20).rip, limit);
  }
  EXPECT_EQ(told, "");
  // The limit is still 700000 from the loop, but the machine has only 262144 KB. The operator is
  // told, and the RIP gets the same as without a limit.
  const MemorySizes small = size_memory(configuration, 256 * 1024);
  EXPECT_EQ(count_of(told, "Memory limited to 700000 K"), 1) << told;
  configuration.options.limit_memory = false;
  EXPECT_EQ(small.rip, size_memory(configuration, 256 * 1024).rip);
}

TEST_F(Stores, FileNamesOfDocuments) {
  // Returns the converted name, or the number of the result code if the conversion fails; size is
  // the room for the result.
  auto convert = [](std::string_view text, int64_t size = 100) {
    char result[100];
    FileNameParameter parameter = {
        FileNameParameter::kPortable, text.data(), std::ssize(text), "/", "/a/b/doc", result, size};
    const FileNameResult code = ConvertFileNameParameter(parameter);
    return code == FileNameResult::done ? std::string(result, size_t(parameter.result_size))
                                        : std::to_string(int(code));
  };
  // x/.. cancels out, and y is then looked up beside the document, in /a/b.
  EXPECT_EQ(convert("x/../y"), "%/%/a/b/y");
  // Two steps up from /a/b reach the root, and the third has nowhere to go.
  EXPECT_EQ(convert("../../../y"), "2");
  EXPECT_EQ(convert(""), "3");
  // Three bytes cannot hold %/%/a/b/y, which gives the same code as an empty name.
  EXPECT_EQ(convert("y", 3), "3");
  // The bytes FE FF mark UTF-16 text, which is refused with a code of its own.
  EXPECT_EQ(convert("\xFE\xFFy"), "4");
}

}  // namespace
}  // namespace rip
