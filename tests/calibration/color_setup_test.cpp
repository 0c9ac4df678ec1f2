// Profiles that an operator installs, and the colour setups that are made of them.
#include "app/managers/calibration_groups.h"
#include "app/managers/color_setups.h"
#include "app/managers/icc_installation.h"
#include "app/managers/icc_removal.h"
#include "tests/calibration/shop.h"

namespace rip {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class ColorSetups : public Shop {
 protected:
  static void install(const std::string& path, const char* name, int32_t IccInstallRequest::*use) {
    std::optional<IccInstallation> installation = ReadIccProfile(path);
    ASSERT_TRUE(installation);
    IccInstallRequest& request = installation->request;
    request.name = name;
    request.*use = request.resample = 1;
    request.device = "Printing Press";
    EXPECT_TRUE(QueueIccInstall(std::move(*installation)));
  }
  static void install_both() {
    use_contone_plates();
    install(kSrgb, "Web", &IccInstallRequest::interpret);
    install(kPress, "Offset", &IccInstallRequest::calibration);
  }

  static ColorSetup web_to_offset() {
    ColorSetup setup = {.type = "ICC", .name = "Match", .rgb = "Web", .profile = "Offset"};
    setup.picture = "(->ICC perceptual)";
    setup.logo = setup.other = "(->ICC colorimetric)";
    return setup;
  }
  static void use(const ColorSetup& colors) {
    ASSERT_TRUE(SaveColorSetups("Press", "DeviceCMYK", {colors}));
    change_page_setup(
        [](PageSetup& setup) { setup.color_setup = "Match", setup.color_setup_device = "Press"; });
  }

  // Each colour as a fill at y = 2, and as a picture at y = 7.
  static std::string patches(const Colors& colors) {
    std::string job;
    for (const Color& color : colors) {
      std::string samples;
      for (double value : color)
        samples += FwFormat(FormatMode::plain, "%02x", int32_t(value * 255 + 0.5));
      job += numbers(color) + (color.size() == 3 ? "setrgbcolor" : "setcmykcolor") +
             " 0 0 2 4 rectfill 4 4 8 [ 2 0 0 1 0 -5 ] { <" + samples + "> } false " +
             std::to_string(color.size()) + " colorimage 2 0 translate\n";
    }
    return job;
  }
  static Colors row(const std::vector<Plate>& plates, double y, size_t count) {
    Colors colors(count);
    for (size_t i = 0; i < count; ++i) {
      for (const Plate& plate : plates) colors[i].push_back(plate.at(double(2 * i + 1), y));
    }
    return colors;
  }

  static std::string listed(const IccProfileFilter& filter = {}) {
    std::string text;
    for (const auto& one : ListInstalledIccProfiles(filter))
      text += one.name + ":" + std::to_string(one.uses) + " ";
    return text;
  }
  static bool uninstall(const std::string& name) { return UninstallIccProfiles({&name, 1}); }
};

TEST_F(ColorSetups, AnRgbJobInTheSpoolFolderGetsThePressesValues) {
  work({install_both, [] { use(web_to_offset()); }});
  const Colors colors = chart(3, {0.2, 0.6, 1});
  server_.drop(
      "rgb.ps",
      "<< /PageSize [ 72 40 ] >> setpagedevice save " + patches(colors) +
          "restore 0 0 0 setrgbcolor /Helvetica-Bold 36 selectfont 0 12 moveto (I) show showpage",
      "Plates");
  const std::string said = server_.run();
  const std::vector<Plate> plates = take_plates();
  ASSERT_EQ(plates.size(), 4u) << said;
  const std::string profiles = " -i " + kSrgb + " -o " + kPress;
  const Colors perceptual = transicc("-t0" + profiles, colors, 100);
  const Colors colorimetric = transicc("-t1" + profiles, colors, 100);
  ASSERT_GT(mean_difference(perceptual, colorimetric), 0.015);
  EXPECT_LT(mean_difference(row(plates, 7, colors.size()), perceptual), 0.005);
  EXPECT_LT(mean_difference(row(plates, 2, colors.size()), colorimetric), 0.005);
  EXPECT_THAT(row(plates, 25, 3)[2], ElementsAre(0, 0, 0, 1));
}

TEST_F(ColorSetups, SwitchesLinksAndWhatIsMissing) {
  const Colors blacks = {{0, 0, 0, 1}, {0.2, 0.4, 0, 0}};
  const Colors lights = {{0.2, 0.6, 1}};
  shell(server_.dv, "linkicc -r2.1 -t0 -n17 -o link.icc " + kSrgb + " " + kPress);
  ColorSetup setup = web_to_offset();
  work({install_both,
        [&] {
          install(kPress, "Inks", &IccInstallRequest::interpret);
          install(server_.dv / "link.icc", "Link", &IccInstallRequest::device_link);
          setup.cmyk_other = "Inks";
          setup.rgb = std::string(kDeviceLinkMark) + "Link";
          setup.preserve_black = false;
          use(setup);
          print(patches(blacks) + patches(lights) + "showpage");
        },
        [&] {
          const std::vector<Plate> plates = take_plates();
          EXPECT_GT(row(plates, 2, 1)[0].at(0), 0.3);
          EXPECT_LT(mean_difference(row(plates, 7, 2), blacks), 0.002);
          EXPECT_LT(mean_difference({row(plates, 2, 3)[2]},
                                    transicc("-l " + server_.dv / "link.icc", lights, 100)),
                    0.01);
          EXPECT_FALSE(uninstall("Link"));
          // What a job makes last is not the next one's.
          print("serverdict begin 0 exitserver");
        },
        [&] {
          change_page_setup([](PageSetup& page) { page.color_setup = kNoName; });
          print(patches(blacks) + "showpage");
        },
        [&] {
          EXPECT_LT(mean_difference(row(take_plates(), 2, 2), blacks), 0.002);
          setup.rgb = "Lost";
          use(setup);
          print("showpage");
        },
        [&] {
          EXPECT_THAT(said(),
                      HasSubstr("undefinedresource; OffendingCommand: (%fs%InterpretRGB/Lost)"));
          EXPECT_TRUE(take_plates().empty());
        }});
}

TEST_F(ColorSetups, AJobInstallsADevicesOwnProfile) {
  fs::copy_file(kArgyll + "ProPhoto.icm", server_.dv / "wide.icc");
  ColorSetup setup = {.type = "ICC", .name = "Wide", .rgb = "Web", .profile = "Wide"};
  setup.other = "(->ICC colorimetric)";
  work({[&] {
          install(kSrgb, "Web", &IccInstallRequest::interpret);
          print(
              "(wide.icc) (r) file << /Name (Wide) /DeviceName (TIFF) /Profile true /CRD3 true >> "
              "/TsnImportICC /ProcSet findresource /InstallProfile get exec");
        },
        [&] {
          EXPECT_TRUE(CalibrationSetInGroup("TIFF", "DeviceRGB", kStandardCurvesGroup, "Wide"));
          ASSERT_TRUE(SaveColorSetups("TIFF", "DeviceRGB", {setup}));
          change_page_setup([](PageSetup& page) { page.style = 3, page.color_setup = "Wide"; });
          print("1 0 0 setrgbcolor clippath fill showpage");
        },
        [&] {
          Color red;
          for (char value : take_plates().at(0).pixels.substr(0, 3))
            red.push_back(uint8_t(value) / 255.0);
          const std::string profiles = "-t1 -i " + kSrgb + " -o " + server_.dv / "wide.icc";
          EXPECT_LT(mean_difference({red}, transicc(profiles, {{1, 0, 0}}, 255)), 0.005);
          EXPECT_FALSE(uninstall("Wide"));
          ASSERT_TRUE(SaveColorSetups("TIFF", "DeviceRGB", {}));
          EXPECT_TRUE(uninstall("Wide"));
          EXPECT_THAT(server_.files("Devices", "Widea"), ElementsAre());
        }});
}

TEST_F(ColorSetups, TheSourcesPaperCanLieUnderThePage) {
  ColorSetup setup = web_to_offset();
  setup.set_page_to_source_white = true;
  setup.rgb = "Bluish";
  work({install_both,
        [&] {
          install(kArgyll + "sRGB.icm", "Bluish", &IccInstallRequest::interpret);
          use(setup);
          print("showpage " + patches({{1, 1, 1}}) + "showpage");
        },
        [&] {
          std::vector<Plate> plates = take_plates();
          ASSERT_EQ(plates.size(), 8u);
          EXPECT_GT(plates[0].at(30, 9), 0.03);
          EXPECT_EQ(plates[4].at(30, 9), plates[0].at(30, 9));
          EXPECT_EQ(plates[4].at(1, 2), plates[0].at(30, 9));
        }});
}

TEST_F(ColorSetups, LinksHaveNamesThatASetupCanHold) {
  IccInstallRequest request;
  request.device = "TIFF";
  request.device_link = 1;
  request.name = "Press 2024 coated link 30";
  EXPECT_EQ(CheckIccInstallation(request), nullptr);
  request.name = "Press 2024 coated link 300";
  EXPECT_EQ(CheckIccInstallation(request), nullptr);
  request.name = "Press 2024 coated link 300a";
  EXPECT_THAT(CheckIccInstallation(request), HasSubstr("26 letters at most"));
}

TEST_F(ColorSetups, AProfileLastsUntilItIsUninstalledWithItsDictionaries) {
  work({install_both,
        [&] {
          install(kPress, "Offset-2", &IccInstallRequest::calibration);
          install(kSrgb, "Linear", &IccInstallRequest::emulation);
          use(web_to_offset());
        },
        [] {}});
  server_.dv.write("colorspaces/DeviceRGB/Foreign",
                   "%!PS\n%%ICC Profile\n%%Creator: Else\n%%EndComments\n");
  work({[&] {
    EXPECT_EQ(listed(), "Linear:1 Offset:8 Offset-2:8 Web:2 ");
    EXPECT_EQ(listed({"TIFF", "DeviceRGB"}), "Linear:1 Web:2 ");
    EXPECT_FALSE(uninstall("Offset"));
    EXPECT_THAT(said(), HasSubstr("'Offset' because it is used by the color setup 'Match'"));

    std::vector groups = {OpenColorSetupGroup("Press", "DeviceCMYK")};
    std::swap(groups[0].shown, groups[0].deleted);
    groups[0].hidden.push_back({.type = "TKP", .name = "Kept"});
    groups[0].changed = true;
    EXPECT_TRUE(CommitColorSetupGroups(groups));
    EXPECT_EQ(OpenColorSetupGroup("Press", "DeviceCMYK").hidden.size(), 1u);
    EXPECT_EQ(FindPageSetupEntry("Plates")->setup.color_setup.text(), kNoName);
    ASSERT_TRUE(SaveColorSetups("Press", "DeviceCMYK", {}));

    const size_t dictionaries = server_.files("Config/Press/colorrenderings").size();
    EXPECT_TRUE(uninstall("Offset") && uninstall("Linear"));
    EXPECT_EQ(listed(), "Offset-2:8 Web:2 ");
    EXPECT_EQ(server_.files("Config/Press/colorrenderings").size(), dictionaries / 2);
    EXPECT_EQ(server_.files("Config/Profiles", "Linear").size(), 3u);
  }});
}

}  // namespace
}  // namespace rip
