// Jobs that have dictionaries made for a real press. Little CMS plays the press.
#include <set>

#include "tests/calibration/judge.h"
#include "tests/crdmaker/made_device.h"
#include "tests/tools/places.h"

namespace rip::plugin::crdmaker {
namespace {

class Press : public testing::Test {
 protected:
  static constexpr const char* kRoot =
      "(%root%) devmount pop (%root%) << /DeviceType 0 /Enable true /Prefix (/) >> setdevparams ";

  // The press's profile is "Offset".
  static std::string install() {
    // The first character of the path gives way to %root%, which is mounted at /, so that the job
    // can read a file of the host.
    return kRoot + ("(%root%" + kPress.substr(1)) +
           ") (r) file << /Profile true /DeviceName (Press) /Name (Offset) >> "
           "/TsnImportICC /ProcSet findresource /InstallProfile get exec pop pop "
           "(%crdgen%) << /DeviceName (Press) /Profile (Offset) >> setdevparams ";
  }
  // That of a made device is "Made".
  static std::string install(const MadeDevice& device) {
    const std::string space = device.inks == 4 ? "CMYK" : "RGB";
    // The profile travels inside the job, up to END. The copying loop is one procedure, so the
    // scanner has read it whole and stands right before the profile's text when it runs. The last,
    // shorter piece is written before the loop ends. Three inks go in as RGB.
    return "/out (%os%Config/Profiles/" + space +
           "/Made) (w) file def { /in currentfile 0 (END) /SubFileDecode filter def "
           "{ in 999 string readstring out 3 -1 roll writestring not { exit } if } loop } exec\n" +
           calprofile_text(device.profile()) +
           "END\nout closefile (%crdgen%) << /ColorSpace (Device" + space +
           ") /DeviceName (Press) /Profile (Made) >> setdevparams ";
  }
  static std::string use(const std::string& style, const std::string& parameters = "") {
    // Reading %crdgen% gives a dictionary made from the parameters set just before; executing that
    // file leaves it on the stack for setcolorrendering.
    return "(%crdgen%) << /RenderingIntentStyle (" + style + ") " + parameters +
           " >> setdevparams (%crdgen%) (r) file cvx exec setcolorrendering ";
  }
  // A pixel for each, behind those that are there.
  std::string paint(const std::vector<Lab>& colours) {
    std::string job =
        "[ /Lab << /WhitePoint [ 0.9642 1 0.8249 ] /Range [ -128 127 -128 127 ] >> ] "
        "setcolorspace ";
    for (const Lab& c : colours) {
      // painted_ counts on through all calls for a job, so pixel i is the colour painted as number
      // i, under the dictionary in use at that moment.
      job +=
          numbers({c.l, c.a, c.b}) + "setcolor " + std::to_string(painted_++) + " 0 1 1 rectfill\n";
    }
    return job;
  }

  std::string run(const std::string& job, const std::string& options = "") {
    folder_.write("job.ps", job);
    return shell(folder_, in_build("bin/runjob ") + options + " job.ps");
  }
  Colors print(const std::string& job, size_t inks = 4) {
    const std::string raster = inks == 4 ? "--raster cmyk" : "--raster rgb";
    // The page is one pixel high and as wide as the number of colours. These jobs print no text of
    // their own, so any output is a failure.
    EXPECT_EQ(run(job + "showpage", raster + " --size " + std::to_string(painted_) + " 1"), "");
    const std::string page = folder_.read(inks == 4 ? "job-1.pam" : "job-1.ppm");
    Colors printed(painted_);
    // Counted from the end of the file, which spares reading the header.
    for (size_t i = 0, count = painted_ * inks; i < count; ++i) {
      printed[i / inks].push_back(uint8_t(page.at(page.size() - count + i)) / 255.0);
    }
    return printed;
  }

  // With intent 1, relative to the paper.
  std::vector<Lab> measure(const Colors& printed, const std::string& intent = "-t3") {
    std::string input;
    // transicc takes ink in percent. Its intent 3 is absolute colorimetric.
    for (const Color& inks : printed) input += numbers(inks, 100) + "\n";
    folder_.write("inks", input);
    std::istringstream values(
        shell(folder_, "transicc -n " + intent + " -i " + kPress + " -o '*Lab' <inks"));
    std::vector<Lab> looks;
    for (Lab lab; values >> lab.l >> lab.a >> lab.b;) looks.push_back(lab);
    EXPECT_EQ(looks.size(), printed.size());
    return looks;
  }

  static std::vector<Lab> gray_ramp() {
    std::vector<Lab> ramp;
    for (int l = 100; l >= 10; l -= 3) ramp.push_back({double(l), 0, 0});
    return ramp;
  }

  TestFolder folder_;
  size_t painted_ = 0;
};

TEST_F(Press, AbsoluteColoursComeBack) {
  Colors inside;
  for (Color inks : chart(3, {0.08, 0.3, 0.5, 0.7, 0.9})) {
    for (double black : {0.05, 0.3, 0.6}) inside.emplace_back(inks).push_back(black);
  }
  // The colours to ask for are measured from inks, so the press is known to be able to print them.
  const std::vector<Lab> wanted = measure(inside);
  std::vector<Lab> outside;
  for (double hue = 0; hue < 6.28; hue += 0.3) {
    // A chroma of 110 all around the hues, with the lightness rising from 30 to 78.
    outside.push_back({30 + 8 * hue, 110 * std::cos(hue), 110 * std::sin(hue)});
  }
  const std::string job =
      install() + "false false setrelativeneutrals " + use("Absolute Colorimetric") + paint(wanted);
  const Colors printed = print(job + paint(outside));
  const std::vector<Lab> looks = measure(printed);
  double sum = 0, worst = 0;
  for (size_t i = 0; i < wanted.size(); ++i) {
    sum += length(looks.at(i) - wanted[i]);
    worst = std::max(worst, length(looks[i] - wanted[i]));
  }
  RecordProperty("errors", numbers({sum / double(wanted.size()), worst}));
  EXPECT_LT(sum / double(wanted.size()), 1.5);
  EXPECT_LT(worst, 4);
  // On the surface one of the colours is all but left out.
  for (size_t i = wanted.size(); i < printed.size(); ++i) {
    EXPECT_LT(std::min({printed[i][0], printed[i][1], printed[i][2]}), 0.1) << i - wanted.size();
  }
}

TEST_F(Press, RelativeStylesPrintNeutralRampsFromBarePaper) {
  std::vector<Lab> colours = gray_ramp();
  const size_t grays = colours.size();
  colours.insert(colours.end(), {{50, 0, 50}, {50, 0, 70}});
  std::string job = install();
  for (const char* style : {"Relative Colorimetric", "Perceptual"}) {
    job += use(style, "/MaximumInk 3 /Properties << /KTableSize 32 >>") + paint(colours);
  }
  const Colors printed = print(job);
  const std::vector<Lab> looks = measure(printed, "-t1");
  // Both styles paint the same 33 colours, 31 grays and two yellows, so the second style starts at
  // pixel 33.
  for (size_t first : {size_t(0), colours.size()}) {
    // Lightness 100 has to be paper without a trace of ink, and from there each gray must be
    // darker than the one before.
    EXPECT_EQ(printed[first], Color(4, 0.0));
    for (size_t i = first + 1; i < first + grays; ++i) {
      EXPECT_LT(looks.at(i).l, looks[i - 1].l) << i;
      EXPECT_LT(distance_in_ab(looks[i], {}), 2) << i;
    }
  }
  // The press ends at about the first of the two yellows.
  const auto gain = [&](size_t i) { return looks.at(i + 1).b - looks.at(i).b; };
  // Relative Colorimetric cuts off what lies outside, so both yellows end at nearly the same b.
  // Perceptual compresses instead and has to keep them apart.
  EXPECT_LT(gain(grays), 1);
  EXPECT_GT(gain(colours.size() + grays), 4);
}

// The darkest that a press prints is purple, and dark photographs aren't.
TEST_F(Press, ShadowsKeepTheirHue) {
  std::vector<Lab> shadows;
  for (double l : {2, 5, 10}) {
    for (double hue = 0; hue < 6.28; hue += 1.57) {
      shadows.push_back({l, 6 * std::cos(hue), 6 * std::sin(hue)});
    }
  }
  std::string job = install();
  // A limit of 4 is all four inks in full, so only the first round is held back by it.
  for (const std::string inks : {"2.4", "4"}) {
    job += use("Perceptual", "/MaximumInk " + inks) + paint(shadows);
  }
  const std::vector<Lab> looks = measure(print(job), "-t1");
  for (size_t i = 0; i < looks.size(); ++i) {
    // Only a and b are compared; how light the shadow comes out is left open.
    EXPECT_LT(distance_in_ab(looks[i], shadows[i % shadows.size()]), 3.5) << i;
  }
}

TEST_F(Press, MoreBlackLeavesAGrayAsItIs) {
  const MadeDevice device = {.steps = 6, .table = {17, 17, 17}};
  const Lab gray = {35, 0, 0};
  std::string job = install(device) + "false false setrelativeneutrals ";
  for (const std::string name : {"Minimum", "Light", "Medium", "Heavy", "Maximum"}) {
    job += use("Absolute Colorimetric",
               "/BlackGeneration (" + name + ") /Properties << /KTableSize 40.0 >>");
    job += paint({gray});
  }
  double black = -1;
  for (const Color& inks : print(job)) {
    // exchange hands back the black of the setting before and stores this one, so each has to
    // exceed the last by more than 0.05. Starting at -1 lets the first pass with no black at all.
    EXPECT_GT(inks[3], std::exchange(black, inks[3]) + 0.05);
    EXPECT_LT(length(device.lab({inks[0], inks[1], inks[2], inks[3]}) - gray), 2.5);
  }
}

TEST_F(Press, ThreeInksTakeCorrectionsAndPosterise) {
  const MadeDevice device = {.inks = 3, .steps = 9, .table = {21, 21, 21}};
  std::string job = install(device) + "false false setrelativeneutrals ";
  for (const char* shares : {"1 0 0", "0 -0.5 0", "0 0 1", "0 0 0"}) {
    // The shares lie on the stack in the order ld, rg, by, so they are taken off from the back.
    job += shares + std::string(" /by exch def /rg exch def /ld exch def ") +
           use("Absolute Colorimetric",
               "/ManualOverrideLD ld /ManualOverrideRG rg /ManualOverrideBY by "
               "/Properties << /BYRange 12 >>");
    job += paint({{50, 0, 0}});
  }
  job += use("Saturation", "/Properties << /NumberOfColours 4 >>");
  const Colors printed = print(job + paint(gray_ramp()), 3);
  // A share times its range: 1 moves the lightness by 20, -0.5 moves a by -10, and 1 moves b by
  // the 12 that is set as /BYRange.
  const Lab moved[] = {{70, 0, 0}, {50, -10, 0}, {50, 0, 12}, {50, 0, 0}};
  std::set<double> levels;
  // The first four pixels are the corrected grays, the others the ramp in Saturation. Printed
  // values are light here, so 1 minus them are the inks.
  for (size_t i = 0; i < printed.size(); ++i) {
    const Color& light = printed[i];
    if (i >= std::size(moved)) {
      levels.insert(light.begin(), light.end());
    } else {
      EXPECT_LT(length(device.lab({1 - light[0], 1 - light[1], 1 - light[2]}) - moved[i]), 1.5)
          << i;
    }
  }
  // Four levels are 0, 1/3, 2/3 and 1, which are whole bytes: 0, 85, 170 and 255. Equal bytes
  // divide to equal doubles, so the set can be compared exactly.
  EXPECT_THAT(levels, testing::ElementsAre(0, 85 / 255.0, 170 / 255.0, 1));
}

TEST_F(Press, TheDeviceChecksWhatItIsGiven) {
  // try prints the name of the error or fine, and clears the stack for the next attempt. Values of
  // a wrong range or type are refused by set at once, while names that don't exist are taken and
  // only fail in make. Each case then puts a usable value in, so that it can't disturb the next.
  const std::string job =
      "/try { stopped { $error /errorname get = } { (fine) = } ifelse clear } def "
      "/set { (%crdgen%) exch setdevparams } def /make { (%crdgen%) (r) file cvx exec } def "
      "/analysis { (%crdgen%) currentdevparams /Analysis known = } def analysis " +
      install({.steps = 3}) +
      "analysis { << /Properties << /KFactor 2.5 >> >> set } try "
      "{ << /ManualOverrideRG -2 >> set } try { << /MaximumInk (all) >> set } try "
      "<< /Properties << /KTableSize 8 >> >> set "
      "(%crdgen%) currentdevparams /Properties get /KTableSize get = "
      "[ [ /Profile (Lost) (Made) ] [ /Lighting (Dark) (Monitor D65) ] [ /Emulation (Lost) () ] "
      "  [ /Profile (Linear) (Made) ] [ /RenderingIntentStyle (Wild) (Saturation) ] "
      "  [ /BlackGeneration (Some) (Light) ] ] { /case exch def "
      "  << case 0 get case 1 get >> set { make } try << case 0 get case 2 get >> set } forall "
      // A generation that is left lying does not hold up the next, nor outlast a restore.
      "/first (%crdgen%) (r) file def save (%crdgen%) (r) file read pop pop restore "
      "{ make setcolorrendering } try { first read } try";
  const std::string no = "Can't make a color rendering dictionary: ";
  // analysis says false before the device has been set up and true after. At the end, make
  // succeeds although older files are open, and reading on from the first one then fails with a
  // message of its own.
  EXPECT_EQ(run(job),
            "false\ntrue\nrangecheck\nrangecheck\ntypecheck\n8\n" +  //
                no + "there is no \"DeviceCMYK/Profile/Press/Lost\"\nioerror\n" + no +
                "there is no \"Lighting/Dark\"\nioerror\n" +                     //
                no + "there is no \"Emulation/Lost\"\nioerror\n" +               //
                no + "the profile has too few patches\nioerror\n" +              //
                no + "there is no render style \"Wild\"\nioerror\n" +            //
                no + "there is no black generation \"Some\"\nioerror\nfine\n" +  //
                no + "its generation has been ended\nioerror\n");
}

TEST_F(Press, AJobsOwnCriterionIsMadeOnceAndNeedsNoPassword) {
  // setreproductioncriteria is called after a system password is set, and without giving it. exch
  // puts the save object on top for restore, while the name found for /Other stays on the stack.
  // /Picture then comes to the same name, and as kept is printed for each file in the folder, once
  // means that a single one was written.
  const std::string job =
      install({.steps = 3}) +
      "<< /SystemParamsPassword (secret) >> setsystemparams "
      "<< /Other << /ProfileDate 0 /RenderingIntentStyle (Perceptual) /DeviceName (Press) "
      "/Profile (Made) >> >> setreproductioncriteria "
      "save /Other findcolorrenderingintent pop exch restore "
      "/Picture findcolorrenderingintent pop eq = "
      "(%os%colorrenderings/*) { pop (kept) = } 99 string filenameforall "
      "<< /Logo << /ProfileDate 0 /RenderingIntentStyle 5 >> >> setreproductioncriteria "
      "/Logo setcolorrenderingintent";
  // The 5 in /Logo is no string, which is noticed only when the intent is used. Nothing catches
  // this error, so it ends the job, and just the start of its report is compared.
  EXPECT_THAT(run(job), testing::StartsWith("true\nkept\nCan't make a color rendering dictionary: "
                                            "/RenderingIntentStyle has a wrong value\n"
                                            "%%[ Error: ioerror"));
}

}  // namespace
}  // namespace rip::plugin::crdmaker
