// Profiles in jobs: embedded, installed and linked.
#include "tests/calibration/judge.h"
#include "tests/calibration/made_profile.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

using testing::HasSubstr;

// Builds jobs from pieces of PostScript text, runs them with runjob in one folder and compares the
// pixels with transicc's answer. The pieces pass their operands on the PostScript stack, so their
// order in a job matters.
class IccJob : public testing::Test {
 protected:
  // Leaves an open file on the PostScript stack. The device %root% stands for the root of the file
  // system, so the path must be absolute and loses its first slash: /usr/a.icc is opened as
  // %root%usr/a.icc.
  static std::string file_of(const std::string& path) {
    return "(%root%) devmount pop (%root%) << /DeviceType 0 /Enable true /Prefix (/) >> "
           "setdevparams "
           "(%root%" +
           path.substr(1) + ") (r) file ";
  }
  // The dictionary holding /N goes to the filter together with the file; more is put inside it,
  // for entries such as /Range. A reusable stream lets the profile be read more than once.
  static std::string embedded(const std::string& path, size_t channels,
                              const std::string& more = "") {
    return "[ /ICCBased " + file_of(path) + "<< /N " + std::to_string(channels) + more +
           " >> /ReusableStreamDecode filter ] setcolorspace\n";
  }
  // Leaves two results on the stack, a dictionary and above it a boolean for success. The caller
  // has to print or pop both.
  static std::string install(const std::string& path, const std::string& parameters) {
    return file_of(path) + "<< " + parameters + " >> " + call("InstallProfile");
  }
  // The operands of the procedure must already be on the stack when this text runs.
  static std::string call(const std::string& procedure) {
    return "/TsnImportICC /ProcSet findresource /" + procedure + " get exec\n";
  }
  // The two pops drop the dictionary and the boolean of install, so nothing is left in the way of
  // the text that follows.
  static std::string for_job(const std::string& path, const std::string& uses) {
    return install(path, "/JobLocal true " + uses) + "pop pop ";
  }
  // A second profile in the same test needs a name of its own, or it overwrites the first.
  std::string written(const MadeProfile& made, const std::string& name = "made.icc") {
    folder_.write(name, made.bytes());
    return folder_ / name;
  }

  // What the jobs say, one after the other in one data folder.
  std::string run(const std::vector<std::string>& jobs, const std::string& options = "") {
    std::string command = in_build("bin/runjob --out . --dpi 72 ") + options;
    for (size_t i = 0; i < jobs.size(); ++i) {
      // The last job has a fixed name so that print finds its page whatever the number of jobs:
      // two jobs are 0.ps and last.ps, and the page is last-1.ppm or last-1.pam.
      const std::string name = i + 1 == jobs.size() ? "last.ps" : std::to_string(i) + ".ps";
      folder_.write(name, jobs[i]);
      command += " " + name;
    }
    return shell(folder_, command);
  }

  // The last job has set the colour space.
  Colors print(std::vector<std::string> jobs, const Colors& colors, size_t inks) {
    // Each colour fills one square point at x = i. At 72 dpi on a page as wide as the number of
    // colours and one point high, that is one pixel for each colour.
    for (size_t i = 0; i < colors.size(); ++i) {
      jobs.back() += numbers(colors[i]) + "setcolor " + std::to_string(i) + " 0 1 1 rectfill\n";
    }
    jobs.back() += "showpage";
    said_ = run(jobs, std::string(inks == 4 ? "--raster cmyk" : "--raster rgb") + " --size " +
                          std::to_string(colors.size()) + " 1");
    const std::string page = folder_.read(inks == 4 ? "last-1.pam" : "last-1.ppm");
    // A test may print several times in this folder. Without the removal, a job that makes no page
    // would be judged by the page of the print before it.
    std::filesystem::remove(folder_ / (inks == 4 ? "last-1.pam" : "last-1.ppm"));
    // No page gives no colours, which mean_difference counts as the full difference of 1.
    if (page.empty()) return {};
    Colors printed(colors.size());
    // The samples are counted from the end of the file, so the header needn't be parsed. With two
    // colours of three inks the last six bytes are read, and byte 4 belongs to colour 4 / 3 = 1.
    for (size_t i = 0, count = colors.size() * inks; i < count; ++i) {
      printed[i / inks].push_back(uint8_t(page[page.size() - count + i]) / 255.0);
    }
    return printed;
  }

  // Prints a chart through the last job's colour space and compares it with transicc under the
  // given options. Inks come back from transicc in percent and lights in bytes, hence the two
  // scales. The jobs must also have said nothing.
  void expect_match(const std::vector<std::string>& jobs, size_t channels, size_t inks,
                    const std::string& options) {
    // One channel gets seven steps of its own, since the four common ones would test too few
    // grays. Three channels make 64 colours and four make 256.
    const Colors colors = channels == 1 ? chart(1, {0, .1, .2, .4, .6, .8, 1}) : chart(channels);
    const Colors printed = print(jobs, colors, inks);
    EXPECT_LT(mean_difference(printed, transicc(options, colors, inks == 4 ? 100 : 255)), 0.01)
        << options;
    EXPECT_EQ(said_, "") << options;
  }

  // Shared by all jobs of a test, so what one job installs is there for the next, and the page is
  // read back from here.
  TestFolder folder_;
  // What the jobs of the latest print wrote to standard output; each print replaces it.
  std::string said_;
};

// With curves by each formula that there is.
MadeProfile phone_profile(const std::array<std::pair<unsigned, std::vector<double>>, 3>& curves) {
  // Starts from the monitor profile and gives each of the three channels its own parametric curve,
  // in the order red, green, blue.
  MadeProfile made = monitor_profile();
  for (size_t i = 0; i < 3; ++i) {
    // The kind of formula fills the upper half of a 32-bit word and the lower half stays zero, so
    // kind 3 is written as 0x00030000, followed by its parameters.
    const auto& [kind, numbers] = curves[i];
    made.add(std::string(1, "rgb"[i]) + "TRC", "para",
             big_endian(kind << 16) + fixed_numbers(numbers));
  }
  return made;
}

TEST_F(IccJob, EmbeddedProfilesPrintAsTheyLook) {
  // Kind 3 is a power curve with a straight part near black: below 0.04045 the value is multiplied
  // by 1 / 12.92, above it goes through the power 2.4.
  const std::pair<unsigned, std::vector<double>> srgb = {
      3, {2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045}};
  // The two profiles together use kinds 0 to 4: the first has 3, 3 and 0, the second has 1, 2 and
  // 4.
  const MadeProfile screen = phone_profile({srgb, srgb, {0, {2.2}}}),
                    odd = phone_profile({{{1, {2, 1.02, -0.02}},
                                          {2, {1.8, 0.995, 0, 0.005}},
                                          {4, {2.4, 0.9479, 0.0521, 0.0774, 0.0405, 0, 0}}}});
  // The number beside each path is its count of channels. It goes into /N and sets the size of the
  // chart, so it must agree with the profile.
  const std::pair<std::string, size_t> profiles[] = {
      {"/usr/share/color/icc/Gray.icc", 1},
      {kSrgb, 3},
      {kArgyll + "sRGB.icm", 3},
      {kArgyll + "ProPhoto.icm", 3},
      {"/usr/share/color/icc/colord/ProPhotoRGB.icc", 3},
      {written(rgb_table_profile()), 3},
      {written(screen, "screen.icc"), 3},
      {written(odd, "odd.icc"), 3},
      {kPress, 4}};
  for (const auto& [path, channels] : profiles) {
    // The page is raster RGB, so the reference goes from the same profile to the sRGB that is
    // built into transicc, with the perceptual intent.
    expect_match({embedded(path, channels)}, channels, 3, "-t0 -o '*sRGB' -i " + path);
  }
}

TEST_F(IccJob, ProfilesOfLabTakeItsNumbers) {
  // These are L*a*b* numbers and not parts of one; print passes them on to setcolor as they are.
  const Colors colors = {{100, 0, 0}, {50, 0, 0}, {50, 40, 20}, {80, -40, 20}, {40, 20, -60}};
  const Colors plain =
      print({"[ /Lab << /WhitePoint [ 0.9642 1 0.8249 ] >> ] setcolorspace "}, colors, 3);
  const std::string path = kArgyll + "lab2lab.icm";
  // The range bounds the numbers but must not rescale them. All the a* and b* values of the chart
  // lie inside both ranges, so both prints must equal the plain Lab one.
  for (std::string range : {"-128 127 -128 127", "-100 100 -100 100"}) {
    const std::string space = embedded(path, 3, " /Range [ 0 100 " + range + " ]");
    EXPECT_LT(mean_difference(print({space}, colors, 3), plain), 0.002) << range;
  }
}

TEST_F(IccJob, InstalledProfilesRenderWithEachIntent) {
  // Runs as a job of its own before the printing one, so the test also shows that what it installs
  // outlasts the job.
  const std::string installation =
      install(kSrgb, "/Name (Web) /InterpretAs true /DeviceName (Press)") +
      install(kPress,
              "/Name (Offset) /DeviceName (Press) /Profile true /Resample true /CRD0 true "
              "/CRD2 true /CRD3 true");
  // Loads the installed Web space for RGB, then looks in the Offset profile for the rendering
  // whose style has the wanted name and loads its file. For perceptual the PostScript string is
  // (->ICC perceptual), its inner parentheses escaped by backslashes.
  auto job = [&](const std::string& style, const std::string& before = "") {
    return before + "<< /Black true >> setinterceptcolorspace (Web) (%fs%InterpretRGB/Web) 3 " +
           call("LoadCSA") + "/TsnResourceFiles /ProcSet findresource begin " +
           "(DeviceCMYK) (Press) (Offset) readprofile /ExternalCRDs get /CRDStyle (\\(->ICC " +
           style + "\\)) findnamed /CRDFileName get end " + call("LoadCRD") +
           "/DeviceRGB setcolorspace ";
  };
  const std::string profiles = " -i " + kSrgb + " -o " + kPress;
  expect_match({installation, job("perceptual")}, 3, 4, "-t0" + profiles);
  expect_match({installation, job("colorimetric")}, 3, 4, "-t1" + profiles);
  expect_match({installation, job("saturation")}, 3, 4, "-t2" + profiles);
}

// The monitor has a gamma, and many of the colours are beyond it.
// Statistics programs write the colours of a screen so, under its own white.
TEST_F(IccJob, ColoursOfAnotherWhiteAreAdaptedAsProfilesAre) {
  // The matrix takes linear red, green and blue to XYZ under the white point given. Full light on
  // all three gives X = 0.4124 + 0.3576 + 0.1805 = 0.9505, which is that white.
  const std::string space =
      "[ /CIEBasedABC << /WhitePoint [ 0.9505 1 1.089 ] /MatrixLMN [ 0.4124 0.2126 0.0193 0.3576 "
      "0.7152 0.1192 0.1805 0.0722 0.9505 ] /DecodeLMN [ { dup 0.03928 le { 12.92321 div } "
      "{ 0.055 add 1.055 div 2.4 exp } ifelse } bind dup dup ] >> ] setcolorspace ";
  const std::string press = for_job(kPress, "/Profile true /CRD3 true");
  const Colors colors = chart(3);
  // Here both sides are printed by the jobs themselves: the space written out in PostScript must
  // look like the sRGB profile once both are rendered for the same press.
  EXPECT_LT(mean_difference(print({press + space}, colors, 4),
                            print({press + embedded(kSrgb, 3)}, colors, 4)),
            0.005);
}

TEST_F(IccJob, ToneCurvesRenderAlsoWhatIsOutOfGamut) {
  for (const std::string& monitor : {kArgyll + "ClayRGB1998.icm", kSrgb}) {
    const std::string wide = kArgyll + "ProPhoto.icm";
    // The monitor's profile is installed as the destination and the wide one is embedded as the
    // source, in the same job. The reference uses intent 1, relative colorimetric, to go with
    // /CRD3.
    expect_match({for_job(monitor, "/CRD3 true") + embedded(wide, 3)}, 3, 3,
                 "-t1 -i " + wide + " -o " + monitor);
  }
}

TEST_F(IccJob, LinksGoStraightToTheInks) {
  // The first link goes from RGB to the press with 17 grid points, the second from CMYK to the
  // same press with 9 points in 8-bit tables, so both depths of table are read.
  shell(folder_, "linkicc -r2.1 -t0 -n17 -o rgb.icc " + kSrgb + " " + kPress +
                     "; linkicc -r2.1 -t1 -n9 -8 -o cmyk.icc " + kPress + " " + kPress);
  // Both links are installed in each job, and the device space set last decides which of them is
  // used.
  const std::string both = "<< /Black true >> setinterceptcolorspace " +
                           for_job(folder_ / "rgb.icc", "/DeviceLink true") +
                           for_job(folder_ / "cmyk.icc", "/DeviceLink true");
  expect_match({both + "/DeviceRGB setcolorspace "}, 3, 4, "-l " + folder_ / "rgb.icc");
  expect_match({both + "/DeviceCMYK setcolorspace "}, 4, 4, "-l " + folder_ / "cmyk.icc");
}

TEST_F(IccJob, WhatCannotBeConvertedPrintsInItsAlternative) {
  folder_.write("junk.icc", std::string(200, 'x'));
  MadeProfile strange = monitor_profile();
  // The ICC format defines the parametric kinds 0 to 4, so kind 9 has no formula. The rest of this
  // profile stays intact, unlike the junk file, which is no profile at all.
  strange.add("gTRC", "para", big_endian(9 << 16) + fixed_numbers({2.2}));
  for (const std::string& path : {written(strange), folder_ / "junk.icc"}) {
    const Colors colors = {{0.2, 0.4, 0.6}};
    // With three channels the alternative prints the colour with its own numbers, so the expected
    // result is the input itself.
    EXPECT_LT(mean_difference(print({embedded(path, 3)}, colors, 3), colors), 0.002);
    EXPECT_THAT(said_, HasSubstr("its alternative color space is used"));
  }
}

TEST_F(IccJob, NoTextOfAProfileIsRun) {
  MadeProfile made = rgb_table_profile();
  // Holds what could break out of a quoted text: a closing parenthesis, line ends, a line that
  // ends a resource, and a last backslash that would escape the parenthesis after it. If any of it
  // ran, an exclamation mark would show in the output.
  const std::string evil = ") (!)print\r(!)print\n%%EndResource\n\x95\x90### Color data follows\\";
  made.describe(evil + std::string(900, ')'));
  made.add("cprt", "text", evil + std::string(300, '('));
  // The text of a desc tag is preceded by its length, so this one is put together by hand.
  made.add("dmdd", "desc", big_endian(uint32_t(evil.size())) + evil);
  const std::string path = written(made);
  // The first count must be 0, so the installation left nothing more than its two results. The
  // second is taken after the written emulation file has run, which leaves four objects.
  EXPECT_EQ(
      run({install(path, "/JobLocal true /InterpretAs true") +
           "= /DescriptionTag get length 1200 gt = count = 1 1 1 setrgbcolor 0 0 1 1 rectfill " +
           install(path, "/Name (e) /DeviceName (Press) /Emulation true") +
           "= pop (%fs%Emulation/e) run count ="}),
      "true\ntrue\n0\ntrue\n4\n");
}

TEST_F(IccJob, ABadProfileIsReportedAndTheNextJobRuns) {
  // The tag begins with eight bytes of type and reserve, then the counts of input and output
  // channels, so byte 10 is the number of grid points.
  MadeProfile made = rgb_table_profile();
  made.tags["A2B0"][10] = 1;  // a grid of one point
  // The three jobs share one run. After the message the first prints false three times: for the
  // installation, for /InterpretAs in its dictionary, and for the status of the file, which must
  // not exist. The last job shows that the failures before it have no effect on it.
  EXPECT_EQ(run({install(written(made), "/Name (n) /DeviceName (Press) /InterpretAs true") +
                     "= /InterpretAs get = (%fs%InterpretRGB/n) status =",
                 "(no file) << /Name (x) >> " + call("InstallProfile") + "= pop", "(next) ="}),
            "Failed to load a necessary item from file \"InterpretRGB/n\"\n\nfalse\nfalse\nfalse\n"
            "File \"x\" not found\n\nfalse\nnext\n");
}

TEST_F(IccJob, WhatIsNotInstalledIsNotSaidToBe) {
  // The four calls ask for a device that does not exist, for no device, for a link that the
  // profile isn't, and for nothing beyond a name. The first three fail with a message each; the
  // last succeeds.
  const std::string use = " /Name (Web) /InterpretAs true ";
  EXPECT_EQ(run({install(kSrgb, use + "/DeviceName (Pres)") + "= pop " + install(kSrgb, use) +
                 "= pop " + install(kSrgb, "/Name (Web) /DeviceName (Press) /DeviceLink true") +
                 "= pop " + install(kSrgb, "/Name (Web)") + "= pop"}),
            "Profile \"Web\" is not installed: there is no device \"Pres\"\nfalse\n"
            "Profile \"Web\" is not installed: there is no device \"\"\nfalse\n"
            "Profile \"Web\" is of no kind that can be installed so\nfalse\ntrue\n");
}

TEST_F(IccJob, TheFilesOfAJobGoWithIt) {
  // Counts the profile files in the temporary folder: 0 is the start, and each name found is
  // dropped and replaced by adding 1.
  const std::string files = "0 (%fs%tmp/icc*) { pop 1 add } 99 string filenameforall =\n";
  // The profile is embedded between save and restore, so its file must go at the restore.
  const std::string page = "save " + embedded(kSrgb, 3) + "0 0 1 1 rectfill " + files + "restore ";
  // The installation leaves 2 files. Each page counts 3 with its own and restores to 2, so the
  // second page says 3 again, and the next job finds 0.
  EXPECT_EQ(run({for_job(kSrgb, "/InterpretAs true /CRD3 true") + page + page + files, files}),
            "3\n3\n2\n0\n");
}

TEST_F(IccJob, EmbeddedProfilesNeedNoPasswordAndNoNamesOfTheJob) {
  const std::string space = embedded(kArgyll + "ProPhoto.icm", 3);
  // Splits the text just before the operator, so that the password and the redefined names come
  // after the array is built but before setcolorspace runs.
  const size_t use = space.rfind("setcolorspace");
  expect_match(
      {space.substr(0, use) +
       "<< /SystemParamsPassword (s) >> setsystemparams /div 1 def /exp { } def " +
       space.substr(use) + "<< /Password (s) /SystemParamsPassword () >> setsystemparams "},
      3, 3, "-t1 -o '*sRGB' -i " + kArgyll + "ProPhoto.icm");
}

TEST_F(IccJob, TheDeviceChecksItsParameters) {
  // Prints the name of the error, or ok, and clears the stack so that operands left by a failed
  // call do not reach the next one.
  auto tried = [](const std::string& code) {
    return "{ " + code + " } stopped { $error /errorname get } { /ok } ifelse = clear ";
  };
  auto set = [&](const std::string& entry) {
    return tried("(%icc%) << " + entry + " >> setdevparams");
  };
  // An unknown entry such as /Odd is accepted, while a known one of the wrong type or a name of 40
  // letters is refused. The values read back at the end show the name with 31 letters, and CRD2
  // set while CRD3 stays false.
  EXPECT_EQ(run({tried("(%icc%) (w) file") + set("/Emulation (x)") + set("/Name 1") +
                 set("/Odd 1") + set("/Name (" + std::string(40, 'n') + ")") + set("/CRD2 true") +
                 "(%icc%) currentdevparams dup /Name get length = dup /CRD2 get = /CRD3 get ="}),
            "invalidaccess\ntypecheck\ntypecheck\nok\nrangecheck\nok\n31\ntrue\nfalse\n");
}

}  // namespace
}  // namespace rip
