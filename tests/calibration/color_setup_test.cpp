// Profiles that an operator installs, and the colour setups that are made of them.
#include <random>

#include "app/managers/calibration_groups.h"
#include "app/managers/color_setups.h"
#include "app/managers/icc_removal.h"
#include "tests/calibration/made_profile.h"
#include "tests/calibration/shop.h"

namespace rip {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Prints jobs through installed ICC profiles and colour setups and compares the measured plates
// with what transicc of Little CMS computes for the same colours. A job made by patches() is read
// back by row(), so the two must agree on where a patch lies. Most tests hand work() a list of
// steps that share the server's folder: a step installs, saves a setup or prints, and a later one
// takes the plates and the messages of that print.
class ColorSetups : public Shop {
 protected:
  // The names Web and Offset are the ones that web_to_offset() refers to, so this has to run
  // before such a setup prints.
  static void install_both() {
    use_contone_plates();
    install(kSrgb, "Web", &IccInstallRequest::interpret);
    install(kPress, "Offset", &IccInstallRequest::calibration);
  }

  // Pictures and the rest get different intents, so that the two rows of patches() show which of
  // them was applied.
  static ColorSetup web_to_offset() {
    ColorSetup setup = {.type = "ICC", .name = "Match", .rgb = "Web", .profile = "Offset"};
    setup.picture = "(->ICC perceptual)";
    setup.logo = setup.other = "(->ICC colorimetric)";
    return setup;
  }
  // The page setup is pointed at the name Match whatever the given setup is called, so colors.name
  // has to be Match.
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
      // Rounds to the nearest of 255 steps: 0.2 gives 51, written as 33, and 0.6 gives 153,
      // written as 99.
      for (double value : color)
        samples += FwFormat(FormatMode::plain, "%02x", int32_t(value * 255 + 0.5));
      // The fill covers y from 0 to 4. The matrix halves the 4 by 4 samples in width and lifts
      // them by 5, so the picture covers y from 5 to 9. Its procedure returns one sample and is
      // called again until the picture is full. The translation moves the next colour 2 units to
      // the right.
      job += numbers(color) + (color.size() == 3 ? "setrgbcolor" : "setcmykcolor") +
             " 0 0 2 4 rectfill 4 4 8 [ 2 0 0 1 0 -5 ] { <" + samples + "> } false " +
             std::to_string(color.size()) + " colorimage 2 0 translate\n";
    }
    return job;
  }
  // Patches are 2 units wide, so the middle of patch i is at 2 * i + 1. The plates give one value
  // each, in their own order, and four plates make one CMYK colour.
  static Colors row(const std::vector<MeasuredPlate>& plates, double y, size_t count) {
    Colors colors(count);
    for (size_t i = 0; i < count; ++i) {
      for (const MeasuredPlate& plate : plates) colors[i].push_back(plate.at(double(2 * i + 1), y));
    }
    return colors;
  }

  // Joins all into one text such as "Linear:1 Web:2 ", so that a single comparison covers names,
  // uses and order.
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
  const std::vector<MeasuredPlate> plates = take_plates();
  ASSERT_EQ(plates.size(), 4u) << said;
  const std::string profiles = " -i " + kSrgb + " -o " + kPress;
  const Colors perceptual = transicc("-t0" + profiles, colors, 100);
  const Colors colorimetric = transicc("-t1" + profiles, colors, 100);
  // The intents have to differ by three times the tolerance used below, or the next two checks
  // couldn't tell them apart.
  ASSERT_GT(mean_difference(perceptual, colorimetric), 0.015);
  EXPECT_LT(mean_difference(row(plates, 7, colors.size()), perceptual), 0.005);
  EXPECT_LT(mean_difference(row(plates, 2, colors.size()), colorimetric), 0.005);
  EXPECT_THAT(row(plates, 25, 3)[2], ElementsAre(0, 0, 0, 1));
}

TEST_F(ColorSetups, ColoursAreThePressesWhateverAJobSaysAboutThem) {
  const std::string monitor = server_.dv / "monitor.icc", press = server_.dv / "press.icc";
  server_.dv.write("monitor.icc", monitor_profile().bytes());
  server_.dv.write("press.icc", press_profile().bytes());

  // Lights and inks in turn, and white and black of each before them.
  Colors colors = {{1, 1, 1}, {0, 0, 0, 0}, {0, 0, 0}, {0, 0, 0, 1}};
  // The first four are two whites and two blacks. After them lights have even indices and inks odd
  // ones. The 204 colours take 408 units of the 420 on the page, which leaves some bare paper at
  // the right.
  constexpr size_t kFirst = 4, kColors = 200;
  // A fixed seed gives the same colours on each run.
  std::mt19937 random(1);
  auto between = [&](double low, double high) {
    return low + (high - low) * double(random()) / double(random.max());
  };
  while (colors.size() < kFirst + kColors) {
    colors.push_back({between(0.3, 0.85), between(0.3, 0.85), between(0.3, 0.85)});
    colors.push_back({between(0, 0.6), between(0, 0.6), between(0, 0.6), between(0, 0.3)});
  }

  const std::string set = " pop /ColorRendering findresource setcolorrendering ";
  // A small black square at the origin, which the first white patch then covers. With it a prolog
  // sets its rendering after something has already been painted.
  const std::string picture = "1 1 8 [ 1 0 0 1 0 0 ] { <00> } image ";
  // The empty prolog is the reference; the others try in different ways to put a colour rendering
  // of the job's own in place.
  const std::string prologs[] = {"",
                                 "/Perceptual findcolorrendering" + set,
                                 "true setglobal /Saturation findcolorrendering" + set,
                                 "/DefaultColorRendering 0" + set,
                                 picture + "/RelativeColorimetric findcolorrendering" + set,
                                 "currentcolorrendering " + picture + "setcolorrendering "};
  std::string job = "<< /PageSize [ 420 60 ] >> setpagedevice ";
  // Each prolog gets a strip 10 units high, and six of them fill the 60 of the page. Restore takes
  // back what the prolog has set, and the translation must come after it to last.
  for (const std::string& prolog : prologs) {
    job += "save " + prolog + patches(colors) + "restore 0 10 translate ";
  }
  job += "showpage";

  // By the intents of Little CMS. A style works from patches, so it can't be as exact; and relative
  // to the paper it has a notion of its own.
  const char *perceptual = "(->ICC perceptual)", *colorimetric = "(->ICC colorimetric)";
  // The rows with paper are compared by intent 3 of transicc, absolute colorimetric, since the
  // paper's own colour counts there. The last number is the largest mean distance allowed between
  // the looks.
  struct {
    const char *type, *picture, *other;
    bool paper;
    const char *picture_intent, *other_intent;
    double within;
  } setups[] = {
      {"ICC", perceptual, colorimetric, false, "-t0", "-t1", 0.5},
      {"ICC", colorimetric, colorimetric, true, "-t3", "-t3", 0.5},
      {"TSCS", "Relative Colorimetric", "Relative Colorimetric", false, "-t1", "-t1", 2.5},
      {"TSCS", "Perceptual", "Relative Colorimetric", true, "-t3", "-t3", 1.2},
      {"TFCS", "Perceptual", "Absolute Colorimetric", true, "-t3", "-t3", 1.2}};
  std::vector<Step> steps = {[&] {
    use_contone_plates();
    install(monitor, "Web", &IccInstallRequest::interpret);
    install(press, "Sheet", &IccInstallRequest::interpret);
    install(press, "Sheet", &IccInstallRequest::calibration);
  }};
  // The steps run only in work(), after this loop has ended. They may refer to one because it is a
  // reference to an element of setups; a copy made by the loop would be gone by then.
  for (const auto& one : setups) {
    steps.push_back([&] {
      ColorSetup setup = {.type = one.type, .name = "Match", .profile = "Sheet"};
      setup.rgb = "Web";
      setup.cmyk_image = setup.cmyk_other = "Sheet";
      setup.picture = one.picture;
      setup.logo = setup.other = one.other;
      setup.set_page_to_source_white = one.paper;
      use(setup);
      print(job);
    });
    steps.push_back([&] {
      SCOPED_TRACE(one.type + (" " + std::string(one.other)) + (one.paper ? " with paper" : ""));
      const std::vector<MeasuredPlate> plates = take_plates();
      ASSERT_EQ(plates.size(), 4u);
      // Index 204 is one past the last patch, at x = 409, where nothing is painted, so no plate
      // may carry ink.
      EXPECT_EQ(row(plates, 2, colors.size() + 1).back(), Color(4, 0.0));
      for (const auto& [y, intent] : {std::pair(2, one.other_intent), {7, one.picture_intent}}) {
        const Colors printed = row(plates, y, colors.size());
        // Whatever its prolog tried, each strip must equal the first one exactly.
        for (size_t i = 1; i < std::size(prologs); ++i) {
          EXPECT_EQ(row(plates, y + 10.0 * double(i), colors.size()), printed) << prologs[i];
        }
        for (size_t white : {0, 1}) EXPECT_LT(std::ranges::max(printed[white]), 0.01);
        // Only the fills must give pure black ink; black in a picture is not held to that.
        if (y == 2) {
          for (size_t black : {2, 3}) EXPECT_THAT(printed[black], ElementsAre(0, 0, 0, 1));
        }
        for (size_t kind : {0, 1}) {
          const std::string source = intent + (" -i " + (kind ? press : monitor)) + " -o ";
          Colors ours, theirs;
          // Kind 0 takes the lights at 4, 6, 8 and so on, kind 1 the inks at 5, 7, 9.
          for (size_t i = kFirst + kind; i < colors.size(); i += 2) {
            ours.push_back(printed[i]);
            theirs.push_back(colors[i]);
          }
          theirs = transicc(source + press, theirs, 100);
          // Both sides are turned into Lab through the press profile, so that a different mix of
          // inks with the same look doesn't count as a difference.
          const std::string look = intent + (" -o '*Lab' -i " + press);
          EXPECT_LT(mean_distance(looks(look, ours), looks(look, theirs)), one.within) << y << kind;
        }
      }
    });
  }
  work(steps);
}

TEST_F(ColorSetups, TheAlternativeOfAProfileThatCantBeConvertedIsManaged) {
  MadeProfile strange = monitor_profile(), gray("mntr", "GRAY", "Lab ");
  // ICC defines the function types 0 to 4 for parametric curves, so type 9 gives a curve that
  // can't be evaluated.
  strange.add("rTRC", "para", big_endian(9 << 16) + fixed_numbers({2.2}));
  gray.add("kTRC", "curv", big_endian(0));
  server_.dv.write("strange.icc", strange.bytes());
  // Cut off at 200 bytes, the profile ends soon after its 128 byte header.
  server_.dv.write("short.icc", monitor_profile().bytes().substr(0, 200));
  server_.dv.write("gray.icc", gray.bytes());
  std::string job, plain;
  for (const auto& [file, count] : {std::pair("strange", 3), {"short", 3}, {"gray", 1}}) {
    const std::string color = (count == 3 ? "0.2 0.4 0.8" : "0.6") +
                              std::string(" setcolor 0 0 4 18 rectfill 4 0 translate ");
    // The stream names no alternative, so /N decides: three components mean DeviceRGB and one
    // means DeviceGray. The second page paints the same numbers in just those spaces.
    job += "[ /ICCBased (%os%" + std::string(file) + ".icc) (r) file << /N " +
           std::to_string(count) + " >> /ReusableStreamDecode filter ] setcolorspace " + color;
    plain += (count == 3 ? "/DeviceRGB" : "/DeviceGray") + (" setcolorspace " + color);
  }
  work({install_both,
        [&] {
          install(kPress, "Inks", &IccInstallRequest::interpret);
          ColorSetup setup = web_to_offset();
          setup.cmyk_image = setup.cmyk_other = "Inks";
          use(setup);
          print(job + "showpage " + plain + "showpage");
        },
        [&] {
          const std::vector<MeasuredPlate> plates = take_plates();
          ASSERT_EQ(plates.size(), 8u);
          EXPECT_EQ(count_of(said(), "its alternative color space is used"), 3);
          // Without ink here the comparison below would also hold for two empty pages.
          EXPECT_GT(plates[0].at(1, 9), 0.8);
          for (size_t i = 0; i < 4; ++i) EXPECT_TRUE(plates[i].pixels == plates[i + 4].pixels);
        }});
}

TEST_F(ColorSetups, AMonitorHasNoPaper) {
  const std::string monitor = server_.dv / "monitor.icc", press = server_.dv / "press.icc";
  server_.dv.write("monitor.icc", monitor_profile().bytes());
  server_.dv.write("press.icc", press_profile({0.7, 0.7, 0.5}).bytes());
  // As earlier versions have written it.
  auto give_the_monitors_white = [&](const std::string& file) {
    // Replaces the D50 white in an installed file by that of D65.
    std::string text = server_.dv.read(file);
    for (const auto& [now, before] :
         {std::pair("div 0.964200 mul}", "div 0.950500 mul}"),
          {"div 0.824900 mul}", "div 1.089100 mul}"},
          {" 0.964200 div 0.000000", " 0.950500 div 0.000000"},
          {" 0.824900 div]", " 1.089100 div]"},
          {"RelativeWhitePoint [ 0.964200 1.000000 0.8249", "RelativeWhitePoint [ 0.9505 1 1.0891"},
          {"RelativeWhitePoint [0.964200 1.000000 0.8249",
           "RelativeWhitePoint [0.9505 1 1.0891"}}) {
      // No file needs to contain all the patterns. One that is absent is skipped, and of the
      // others the first occurrence is replaced.
      const size_t at = text.find(now);
      if (at != text.npos) text.replace(at, strlen(now), before);
    }
    // At least one pattern must have matched, or the second proof would only repeat the first.
    EXPECT_NE(text, server_.dv.read(file));
    server_.dv.write(file, text);
  };
  int old_profiles = 0;
  auto print_proof = [&] { print("1 1 1 setrgbcolor 0 0 4 4 rectfill showpage"); };
  auto expect_proof = [&] {
    // The first proof expects no such warning and leaves 1 behind, so the second, made with the
    // altered files, expects one.
    EXPECT_EQ(count_of(said(), "install it again"), std::exchange(old_profiles, 1));
    const MeasuredPlate page = take_plates().at(0);
    const Colors wanted = transicc("-t3 -i " + press + " -o " + monitor, {{0, 0, 0, 0}}, 255);
    for (size_t i = 0; i < 3; ++i) {
      // The first pixel is in the top left corner, where nothing was painted, and must show the
      // paper of the press.
      EXPECT_NEAR(uint8_t(page.pixels.at(i)) / 255.0, wanted[0].at(i), 0.006);
      // The last row starts at the bottom left, inside the fill of RGB white, which must stay full
      // white although the paper around it is tinted.
      EXPECT_EQ(uint8_t(page.pixels.at(size_t(page.width * (page.height - 1)) * 3 + i)), 255);
    }
  };
  work({[&] {
          install(monitor, "Web", &IccInstallRequest::interpret);
          install(press, "Sheet", &IccInstallRequest::interpret);
          install(monitor, "Screen", &IccInstallRequest::calibration, "TIFF");
        },
        [&] {
          ColorSetup setup = {.type = "ICC", .name = "Proof", .rgb = "Web", .profile = "Screen"};
          setup.cmyk_image = setup.cmyk_other = "Sheet";
          setup.picture = setup.logo = setup.other = "(->ICC colorimetric)";
          setup.set_page_to_source_white = true;
          ASSERT_TRUE(SaveColorSetups("TIFF", "DeviceRGB", {setup}));
          change_page_setup([](PageSetup& page) { page.style = 3, page.color_setup = "Proof"; });
          print_proof();
        },
        [&] {
          expect_proof();
          for (const char* file :
               {"colorspaces/DeviceRGB/Web", "Devices/TIFF/colorrenderings/TIFF/Screena"}) {
            give_the_monitors_white(file);
          }
          const std::string sheet = "colorspaces/DeviceCMYK/Sheet";
          std::string text = server_.dv.read(sheet);
          // Two spaces pad the new name to the 13 characters of the old one, so the rest of the
          // file stays in place.
          server_.dv.write(sheet, text.replace(text.find("/Colorimetric"), 13, "/Perceptual  "));
          print_proof();
        },
        expect_proof});
}

TEST_F(ColorSetups, SwitchesLinksAndWhatIsMissing) {
  const Colors blacks = {{0, 0, 0, 1}, {0.2, 0.4, 0, 0}};
  const Colors lights = {{0.2, 0.6, 1}};
  shell(server_.dv, "linkicc -r2.1 -t0 -n17 -o link.icc " + kSrgb + " " + kPress);
  // Kept outside the steps because they change it in turn: what one step sets still holds when a
  // later one saves it again.
  ColorSetup setup = web_to_offset();
  work({install_both,
        [&] {
          install(kPress, "Inks", &IccInstallRequest::interpret);
          install(server_.dv / "link.icc", "Link", &IccInstallRequest::device_link);
          setup.cmyk_other = "Inks";
          // The mark in front of the name tells that rgb refers to a device link and not to a
          // profile.
          setup.rgb = std::string(kDeviceLinkMark) + "Link";
          setup.preserve_black = false;
          use(setup);
          print(patches(blacks) + patches(lights) + "showpage");
        },
        [&] {
          const std::vector<MeasuredPlate> plates = take_plates();
          // With preserve_black off, a fill of black ink alone goes through Inks and comes out
          // with cyan too. The pictures have no CMYK profile in this setup, so their inks must
          // arrive unchanged.
          EXPECT_GT(row(plates, 2, 1)[0].at(0), 0.3);
          EXPECT_LT(mean_difference(row(plates, 7, 2), blacks), 0.002);
          // The light comes after the two blacks, so it is the third patch.
          EXPECT_LT(mean_difference({row(plates, 2, 3)[2]},
                                    transicc("-l " + server_.dv / "link.icc", lights, 100)),
                    0.01);
          // The saved setup still refers to the link, so it can't go.
          EXPECT_FALSE(uninstall("Link"));
          // What a job makes last is not the next one's.
          print("serverdict begin 0 exitserver");
        },
        [&] {
          change_page_setup([](PageSetup& page) { page.color_setup = kNoName; });
          said();
          // After its page the job says "plain" only if the current rendering is the default one
          // again and the Z of its white point is above 1, so nothing of the former setup may be
          // left.
          print(patches(blacks) +
                "showpage /DefaultColorRendering /ColorRendering findresource dup "
                "currentcolorrendering eq exch /WhitePoint get 2 get 1 gt and { (plain) = } if");
        },
        [&] {
          EXPECT_THAT(said(), HasSubstr("plain"));
          EXPECT_LT(mean_difference(row(take_plates(), 2, 2), blacks), 0.002);
          // No profile has this name, so the job must stop with an error and give no plates.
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
  // Nothing of this name was installed: the job gets a warning but prints all the same.
  setup.emulating = "Newspaper";
  work({[&] {
          install(kSrgb, "Web", &IccInstallRequest::interpret);
          // Here a job does the installing, by calling the procedure itself with a dictionary of
          // options.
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
          EXPECT_THAT(said(), HasSubstr("Warning: \"Newspaper\" is not emulated"));
          Color red;
          for (char value : take_plates().at(0).pixels.substr(0, 3))
            red.push_back(uint8_t(value) / 255.0);
          const std::string profiles = "-t1 -i " + kSrgb + " -o " + server_.dv / "wide.icc";
          EXPECT_LT(mean_difference({red}, transicc(profiles, {{1, 0, 0}}, 255)), 0.005);
          // The profile can't go while the setup refers to it. Once an empty list of setups is
          // saved, it goes along with its files.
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
  MadeProfile bluish = rgb_table_profile();
  // The source's white has a luminance of 0.8, so it is darker than bare paper and has to be
  // printed as a tint.
  bluish.add("wtpt", "XYZ ", fixed_numbers({0.75, 0.8, 0.75}));
  server_.dv.write("bluish.icc", bluish.bytes());
  work({install_both,
        [&] {
          install(server_.dv / "bluish.icc", "Bluish", &IccInstallRequest::interpret);
          use(setup);
          // The first page paints nothing and the second one white patch, which gives plates 0 to
          // 3 and 4 to 7.
          print("showpage " + patches({{1, 1, 1}}) + "showpage");
        },
        [&] {
          std::vector<MeasuredPlate> plates = take_plates();
          ASSERT_EQ(plates.size(), 8u);
          EXPECT_GT(plates[0].at(30, 9), 0.03);
          EXPECT_EQ(plates[4].at(30, 9), plates[0].at(30, 9));
          // White painted by the job must equal the tint that lies under the unpainted part of the
          // page.
          EXPECT_EQ(plates[4].at(1, 2), plates[0].at(30, 9));
        }});
}

TEST_F(ColorSetups, LinksHaveNamesThatASetupCanHold) {
  IccInstallRequest request;
  request.device = "TIFF";
  request.device_link = 1;
  // This name has 25 characters and the next one 26, and both pass. The third has 27 and gets a
  // message, where a valid request gives a null pointer.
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
  // A profile file of another creator must not appear in the list, nor add to the uses counted
  // below.
  server_.dv.write("colorspaces/DeviceRGB/Foreign",
                   "%!PS\n%%ICC Profile\n%%Creator: Else\n%%EndComments\n");
  work({[&] {
    EXPECT_EQ(listed(), "Linear:1 Offset:8 Offset-2:8 Web:2 ");
    EXPECT_EQ(listed({"TIFF", "DeviceRGB"}), "Linear:1 Web:2 ");
    EXPECT_FALSE(uninstall("Offset"));
    EXPECT_THAT(said(), HasSubstr("'Offset' because it is used by the color setup 'Match'"));

    std::vector groups = {OpenColorSetupGroup("Press", "DeviceCMYK")};
    // Moves Match from the shown setups to the deleted ones and leaves none shown. The page setup
    // that named it must then fall back to kNoName, while the hidden setup has to outlast the
    // commit.
    std::swap(groups[0].shown, groups[0].deleted);
    groups[0].hidden.push_back({.type = "TKP", .name = "Kept"});
    // The vectors were edited directly, so the flag is set by hand.
    groups[0].changed = true;
    EXPECT_TRUE(CommitColorSetupGroups(groups));
    EXPECT_EQ(OpenColorSetupGroup("Press", "DeviceCMYK").hidden.size(), 1u);
    EXPECT_EQ(FindPageSetupEntry("Plates")->setup.color_setup.text(), kNoName);
    ASSERT_TRUE(SaveColorSetups("Press", "DeviceCMYK", {}));

    // Offset and Offset-2 come from the same profile and have equally many dictionaries here, so
    // removing one of them must leave half.
    const size_t dictionaries = server_.files("Config/Press/colorrenderings").size();
    EXPECT_TRUE(uninstall("Offset") && uninstall("Linear"));
    EXPECT_EQ(listed(), "Offset-2:8 Web:2 ");
    EXPECT_EQ(server_.files("Config/Press/colorrenderings").size(), dictionaries / 2);
    // The delivered files named Linear must outlast the uninstalling of an emulation with the same
    // name.
    EXPECT_EQ(server_.files("Config/Profiles", "Linear").size(), 3u);
  }});
}

}  // namespace
}  // namespace rip
