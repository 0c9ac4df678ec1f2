// Colour setups whose renderings have to be made, in a whole RIP.
#include "app/managers/color_setups.h"
#include "app/managers/rendering_intents.h"
#include "calibration/renderings/kept_renderings.h"
#include "core/devices/progress_dials.h"
#include "tests/calibration/shop.h"
#include "tests/crdmaker/made_device.h"

namespace rip::plugin::crdmaker {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Prints through a whole RIP and judges the plates by the same device model from which the profile
// was written. The constructor writes that profile, use() saves a colour setup and makes the page
// setup name it, and a test then prints PostScript, takes the plates, reads the inks at a point
// and turns them back into Lab with device_. The profile and device_ must therefore describe the
// same device: a test that changes device_ has to call measure() again. kept() shows which
// renderings the RIP has left on disk between jobs.
class MadeRenderings : public Shop {
 protected:
  MadeRenderings() { measure(device_); }

  // The name is a path below Config/Profiles, so "Emulations/News" writes an emulation instead of
  // the device's own profile. Writing under an old name replaces that profile, which is how a test
  // makes kept renderings out of date.
  void measure(const MadeDevice& device, const std::string& name = "CMYK/Made") {
    fs::create_directories(server_.dv / "Config/Profiles/Emulations");
    server_.dv.write("Config/Profiles/" + name, calprofile_text(device.profile()));
  }
  static ColorSetup setup_of(const char* type, const char* picture, const char* other) {
    return {.type = type, .name = "Match", .profile = "Made", .picture = picture, .other = other};
  }
  // The setup is saved before the page setup names it. A failed save returns from here alone and
  // the caller goes on, but the failure is recorded.
  static void use(const ColorSetup& colors) {
    use_contone_plates();
    ASSERT_TRUE(SaveColorSetups("Press", "DeviceCMYK", {colors}));
    change_page_setup(
        [](PageSetup& setup) { setup.color_setup = "Match", setup.color_setup_device = "Press"; });
  }

  // A fill and a picture of one gray.
  static std::string gray(int lightness) {
    // Decode is built from the current colour: with lightness 80 it becomes [ 80 80 0 0 0 0 ], so
    // whatever the sample is, it decodes to the same gray as the fill. The image matrix puts the
    // picture at heights 5 to 9, above the fill at 0 to 4.
    return "[ /Lab << /WhitePoint [ 0.9642 1 0.8249 ] >> ] setcolorspace " +
           std::to_string(lightness) +
           " 0 0 setcolor save 0 0 4 4 rectfill << /ImageType 1 /Width 4 /Height 4 "
           "/BitsPerComponent 8 /Decode [ currentcolor pop pop dup 0 0 0 0 ] "
           "/ImageMatrix [ 1 0 0 1 0 -5 ] /DataSource { <00> } >> image restore showpage ";
  }
  // Ink number n is read from plate number n. With fewer plates than inks, at() throws and the
  // test fails instead of reading past the end.
  static Inks inks_at(const std::vector<MeasuredPlate>& plates, double y, double x = 1) {
    Inks inks;
    for (size_t ink = 0; ink < inks.size(); ++ink) inks[ink] = plates.at(ink).at(x, y);
    return inks;
  }
  // Heights at which to read: within the fill (0 to 4), within the picture (5 to 9) and above
  // both.
  static constexpr double kFill = 2, kPicture = 7, kBareSheet = 12;

  std::vector<std::string> kept() const { return server_.files("colorrenderings"); }

  MadeDevice device_ = {.steps = 4, .table = {11, 11, 11}};
};

TEST_F(MadeRenderings, TheyAreMadeWhenFirstUsedAndKeptUntilSomethingChanges) {
  // The picture and the fill get different intents, so that a page with both needs two renderings
  // and the two results can be told apart.
  work({[] { use(setup_of("TSCS", "Perceptual", "Absolute Colorimetric")); }});
  const auto print_in_server = [&](const std::string& job) {
    server_.drop("job.ps", job, "Plates");
    EXPECT_THAT(server_.run(), testing::Not(HasSubstr("Error")));
    return take_plates();
  };
  // An empty page already makes one rendering. The second is made when a picture is first drawn,
  // so the count goes from 1 to 2.
  print_in_server("showpage");
  EXPECT_EQ(kept().size(), 1u);

  const std::vector<MeasuredPlate> plates = print_in_server(gray(80));
  EXPECT_LT(length(device_.lab(inks_at(plates, kFill)) - Lab{80, 0, 0}), 2);
  // The picture's intent moves 80 to about 77. An unmoved 80 would fail, since the limit is 78.5.
  EXPECT_NEAR(device_.lab(inks_at(plates, kPicture)).l, 77, 1.5);
  ASSERT_EQ(kept().size(), 2u);
  EXPECT_EQ(server_.files("RenderingIntentCriteria"), kept());

  // A line that prints "kept one" is put before each kept rendering, so the log tells when the
  // file is run. The criteria file holds a seal of the rendering's text, which has to be replaced
  // to match the marked text, or the rendering would count as damaged and be made again.
  for (const std::string& name : kept()) {
    const std::string file = "colorrenderings/" + name;
    const std::string criteria_file = "RenderingIntentCriteria/" + name;
    const std::string made = server_.dv.read(file), marked = "(kept one) = " + made;
    const std::string criteria = server_.dv.read(criteria_file);
    server_.dv.write(file, marked);
    server_.dv.write(criteria_file, criteria.substr(0, criteria.find(rendering_seal(made))) +
                                        rendering_seal(marked));
  }
  // Two pages with a fill and a picture each, yet two messages and not four: a rendering is run
  // once and serves both pages.
  print_in_server(gray(80) + gray(40));
  EXPECT_EQ(count_of(server_.said(), "kept one"), 2);

  // One is cut off. The other would still run.
  const std::string first = "colorrenderings/" + kept()[0], second = "colorrenderings/" + kept()[1];
  fs::resize_file(server_.dv / first, 1000);
  // "(kept one)" becomes "(torn one)", of the same length and still valid PostScript. Nothing but
  // the seal gives the change away.
  server_.dv.write(second, server_.dv.read(second).replace(1, 4, "torn"));
  // Compared without tolerance: a rendering that is made again from the same profile has to give
  // the very same inks.
  EXPECT_EQ(inks_at(print_in_server(gray(80)), kPicture), inks_at(plates, kPicture));
  EXPECT_EQ(count_of(server_.said(), "torn one"), 0);

  device_.purity = 0.9;
  measure(device_);
  EXPECT_LT(length(device_.lab(inks_at(print_in_server(gray(50)), kFill)) - Lab{50, 0, 0}), 2);
  // The two for the old measurements stay, and two for the new ones join them.
  EXPECT_EQ(kept().size(), 4u);
}

TEST_F(MadeRenderings, TheOperatorsStylesAndAnEmulationCount) {
  const MadeDevice newspaper = {.steps = 3, .purity = 0.6};
  measure(newspaper, "Emulations/News");
  ColorSetup setup = setup_of("TFCS", "Light", "Thin");
  // What a step prints is looked at in the step after it, where the plates and the messages are
  // complete.
  work({[&] {
          RenderingIntent thin = {.name = "Thin", .style = "Relative Colorimetric"};
          thin.black_generation = "Minimum";
          thin.maximum_ink = 200;
          thin.lightness = 100;  // which does not count
          RenderingIntent light = {.name = "Light", .style = "Absolute Colorimetric"};
          // With this set, the style's lightness counts: the picture's gray 50 comes out near 60,
          // while the 100 given to Thin leaves the fill near 49.
          light.manual_override = true;
          light.lightness = 50;
          ASSERT_TRUE(SaveRenderingIntents({thin, light}));
          use(setup);
          print(gray(50));
        },
        [&] {
          const std::vector<MeasuredPlate> plates = take_plates();
          const Inks fill = inks_at(plates, kFill);
          // 200 percent of ink is a sum of 2, and the rest allows for rounding on the plates.
          EXPECT_LE(fill[0] + fill[1] + fill[2] + fill[3], 2.01);
          EXPECT_NEAR(device_.lab(fill).l, 49, 3);
          EXPECT_NEAR(device_.lab(inks_at(plates, kPicture)).l, 60, 1.5);
          setup.emulating = "News";
          setup.lighting = "Monitor D65";
          use(setup);
          print("currentcolorrendering /WhitePoint get == " + gray(0));
        },
        [&] {
          EXPECT_THAT(said(), HasSubstr("[0.9505 1.0 1.089]"));
          // Black in the proof may not be darker than the darkest that the emulated press can do,
          // which is all four inks in full.
          EXPECT_GT(device_.lab(inks_at(take_plates(), kPicture)).l, newspaper.lab({1, 1, 1, 1}).l);
          // No saved style has this name. A setup of type TSCS takes it, but this type reports it
          // as an undefined resource.
          use(setup_of("TFCS", "Light", "Perceptual"));
          print("showpage");
        },
        [&] {
          EXPECT_THAT(said(), HasSubstr("undefinedresource; OffendingCommand: (Perceptual)"));
        }});
}

TEST_F(MadeRenderings, AProofShowsThePaperOfThePressThatItEmulates) {
  const MadeDevice press = {.steps = 4, .paper = {0.74, 0.76, 0.45}};
  measure(press, "Emulations/Cream");
  ColorSetup setup = setup_of("TSCS", "Perceptual", "Relative Colorimetric");
  setup.emulating = "Cream";
  setup.rgb = "Web";
  setup.set_page_to_source_white = true;
  // It saves the setup as it stands at the call, so a change made between two calls counts. In
  // global allocation mode, storing a local object in a global one is an error, and look() accepts
  // no error.
  const auto print_white = [&] {
    use(setup);
    print("true setglobal " + gray(100));
  };
  const auto look = [&] {
    EXPECT_THAT(said(), testing::Not(HasSubstr("Error")));
    const std::vector<MeasuredPlate> plates = take_plates();
    // White has to look like the bare paper of the press everywhere, also where the job paints
    // nothing.
    for (const double y : {kFill, kPicture, kBareSheet}) {
      EXPECT_LT(length(device_.lab(inks_at(plates, y)) - press.lab({})), 2) << y;
    }
  };
  work({[&] {
          install(kSrgb, "Web", &IccInstallRequest::interpret);
          install(kPress, "Sheet", &IccInstallRequest::interpret);
          print_white();
        },
        [&] {
          look();
          setup.cmyk_image = setup.cmyk_other = "Sheet";
          print_white();
        },
        look});
}

// Separating them once more would make them lighter.
TEST_F(MadeRenderings, AProofShowsInksAsTheEmulatedPressPrintsThem) {
  const Colors inks = {{0, 0, 0, 0},       {0, 0, 0, 0.4},       {0, 0, 0, 0.6},
                       {0, 0, 0, 0.8},     {0.4, 0.3, 0.3, 0},   {0.6, 0.4, 0.4, 0.2},
                       {0.2, 0.6, 0.6, 0}, {0.7, 0.6, 0.6, 0.7}, {0, 0, 0, 1}};
  std::string job;
  // Each set of inks gets a fill with a picture above it, four units wide, so number i is read at
  // 4 * i + 1. Every ink goes into Decode twice, so the zero samples of the string decode to
  // exactly those inks.
  for (size_t i = 0; i < inks.size(); ++i) {
    std::string decode;
    for (double ink : inks[i]) decode += numbers({ink, ink});
    job += numbers(inks[i]) + "setcmykcolor 0 0 4 4 rectfill << /ImageType 1 /Width 4 /Height 4 " +
           "/BitsPerComponent 8 /Decode [ " + decode + "] /ImageMatrix [ 1 0 0 1 0 -5 ] " +
           "/DataSource { 16 string } >> image 4 0 translate ";
  }
  work({[&] {
          install(kSrgb, "Web", &IccInstallRequest::interpret);
          install(kPress, "Sheet", &IccInstallRequest::interpret);
          install(kPress, "Sheet", &IccInstallRequest::emulation);
          ColorSetup setup = setup_of("TSCS", "Perceptual", "Saturation");
          setup.emulating = setup.cmyk_image = setup.cmyk_other = "Sheet";
          setup.rgb = "Web";
          use(setup);
          // The translations have moved the origin by nine times four units, so this RGB black
          // lies at 36 to 40, right after the pure black ink that ends the list.
          print(job + "0 0 0 setrgbcolor 0 0 4 4 rectfill showpage");
        },
        [&] {
          const std::vector<MeasuredPlate> plates = take_plates();
          for (const double y : {kFill, kPicture}) {
            Colors shown;
            for (size_t i = 0; i < inks.size(); ++i) {
              const Lab lab = device_.lab(inks_at(plates, y, 4 * double(i) + 1));
              shown.push_back({lab.l, lab.a, lab.b});
            }
            EXPECT_LT(mean_distance(shown, looks("-t3 -i '" + kPress + "' -o'*Lab'", inks)), 1)
                << y;
          }
          // The plates have it in black ink alone.
          const double behind = 4 * double(inks.size()) + 1;
          // It compares x = 37, the RGB black, with x = 33, the black ink.
          EXPECT_EQ(inks_at(plates, kFill, behind), inks_at(plates, kFill, behind - 4));
        }});
}

TEST_F(MadeRenderings, PagesGoOutMeanwhileAndAnInterruptLeavesNothing) {
  constexpr int kCrdGenDial = 9;
  // A table this large takes long enough to make that the first page's plates can go out
  // meanwhile.
  measure({.table = {1000, 120, 120}});
  // Static, so that the handler below can reach it without a capture and a later step can exchange
  // what it does.
  static std::function<void(int64_t)> dial_moved;
  dial_moved = [&](int64_t done) {
    // The interrupt waits for both: the dial has moved, and all four plates of the first page are
    // there. It thus falls in the middle of making the second page's rendering.
    if (done > 0 && server_.files("Output/Plates", ".TIF").size() == 4) RequestJobInterrupt();
  };
  work({[&] {
          use(setup_of("TSCS", "Perceptual", kNoName));
          progress_dials.position = [](int64_t position, int which, int kind) {
            if (kind == kCrdGenDial && which == 0) dial_moved(position);
          };
          print("1 0 0 0 setcmykcolor 0 0 4 4 rectfill showpage " + gray(50));
        },
        [&] {
          EXPECT_THAT(said(), HasSubstr("interrupt"));
          EXPECT_EQ(take_plates().size(), 4u);
          EXPECT_THAT(kept(), ElementsAre());
          // From here on the dial interrupts nothing, and the smaller table keeps the remaining
          // jobs short.
          dial_moved = [](int64_t) {};
          measure(device_);
          // As on a full disk.
          fs::remove_all(server_.dv / "colorrenderings");
          // A plain file in the folder's place makes every write below it fail.
          server_.dv.write("colorrenderings", "");
          print(gray(50));
        },
        [&] {
          EXPECT_THAT(said(), HasSubstr("can't be written"));
          EXPECT_THAT(server_.files("RenderingIntentCriteria"), ElementsAre());
          fs::remove(server_.dv / "colorrenderings");
          print(gray(50));
        },
        [&] { EXPECT_EQ(take_plates().size(), 4u); }});
}

TEST_F(MadeRenderings, ASetupsDictionariesAreExported) {
  // The count printed at the end must be 0, which shows that the procedure takes its five operands
  // and leaves nothing behind. The job runs twice, the second time over what the first has
  // exported.
  const std::string job =
      "/TsnTKPExport /ProcSet findresource begin\n"
      " (tiffout) (Press) (DeviceCMYK) (Match) () TKPMakeCRDDistribution\nend\n count =";
  work({[&] {
          ColorSetup setup = setup_of("TSCS", "Perceptual", "Saturation");
          setup.logo = "Saturation";
          ASSERT_TRUE(SaveColorSetups("Press", "DeviceCMYK", {setup}));
          print(job + " " + job);
        },
        [&] {
          EXPECT_THAT(said(), HasSubstr("\n0\n"));
          EXPECT_THAT(server_.files("Export/Match"), ElementsAre("Logo", "Other", "Picture"));
          // Three uses are exported but two renderings are kept, because the logo and the rest
          // share one intent.
          EXPECT_EQ(kept().size(), 2u);
          EXPECT_THAT(deciphered(server_.dv.read("Export/Match/Picture")),
                      HasSubstr(" 32768] def"));
        }});
}

}  // namespace
}  // namespace rip::plugin::crdmaker
