// Each control of the dialogs for styles and page setups is seen in a job, or is known to do
// nothing.
#include <fstream>
#include <regex>

#include "app/shell/output/throughput.h"
#include "tests/calibration/judge.h"
#include "tests/managers/office.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

// Prints the same job under two values of one setting and demands different results, for every
// control in two tables. outcome() writes the settings, prints, and joins the messages with the
// new page buffers into one text; expect_effects() compares two such texts and finally checks that
// equal settings give equal ones. Keys not tried this way stand in plain lists, and the dialog
// files are searched for keys that are in neither. Stored keys that nobody reads are compared with
// a known list.
struct Control {
  std::string key, values[2];
  std::string job;        // comes out otherwise with each of the values
  // Goes into the settings with either value. /NumCopies, for instance, is tried with
  // /EnableNumCopies true.
  std::string also = "";  // that both need
};

// All four process colours get a tint between 0 and 1, so each plate has dots in which a change of
// screening can show.
const std::string kTints = ".2 .4 .6 .5 setcmykcolor clippath fill showpage ";
const std::string kSpot =
    "[/Separation /Gold /DeviceCMYK { 0 exch dup 0 }] setcolorspace 1 setcolor "
    "clippath fill showpage ";
// Asks for 20 lines per inch at 30 degrees, with a spot function that drops y and returns x. This
// gives the overrides of shape, frequency and angle something to replace.
const std::string kScreened = "20 30 { pop } setscreen " + kTints;

// Makes a job that writes out the parameter: == prints the value and flush sends it off, so it
// turns up among the messages.
std::string system_value(const char* name) {
  return "/" + std::string(name) + " currentsystemparam == flush ";
}

// /LimitGrayLevel and /LimitScreenLevel are both read back through ScreenLevels. /ScreenRotate is
// tried with the three overrides off, so that the job's own screen stays in force.
const std::vector<Control> kStyleControls = {
    {"/OverrideSeparations",
     {"true", "false"},
     "<< /SeparationOrder [/Cyan] >> setpagedevice " + kTints},
    {"/UsingLevel1SpotColors", {"true", "false"}, "userdict /findcmykcustomcolor known == flush"},
    {"/RejectPreseparatedJobs", {"true", "false"}, "%!\n%%PlateColor: Cyan\n.5 setgray " + kTints},
    {"/RecombineSeparations",
     {"true", "false"},
     "%!\n%%PlateColor: Cyan\n0 0 9 9 rectfill showpage\n%%PlateColor: Yellow\n0 0 9 9 rectfill "
     "showpage\n"},
    {"/DefaultDotShape", {"(Euclidean)", "(Line)"}, kTints},
    {"/OverrideDotShape", {"true", "false"}, kScreened},
    {"/OverrideFrequency", {"true", "false"}, kScreened},
    {"/OverrideScreenAngles", {"true", "false"}, kScreened},
    {"/ScreenRotate",
     {"true", "false"},
     kScreened,
     "/OverrideDotShape false /OverrideFrequency false /OverrideScreenAngles false"},
    {"/ScreenExtraGrays", {"true", "false"}, system_value("ScreenExtraGrays")},
    {"/LimitGrayLevel", {"128", "512"}, system_value("ScreenLevels")},
    {"/AccurateScreens", {"true", "false"}, kTints},
    {"/ScreenAngleSnap", {"true", "false"}, system_value("ScreenAngleSnap")},
    {"/ScreenAngleAccuracy", {"1.0", "2.0"}, system_value("ScreenAngleAccuracy")},
    {"/ScreenFrequencyAccuracy", {"1.0", "2.0"}, system_value("ScreenFrequencyAccuracy")},
    {"/ScreenZeroAdjust", {"0.1", "0.2"}, system_value("ScreenZeroAdjust")},
    {"/ScreenFrequencyDeviation", {"0.1", "0.2"}, system_value("ScreenFrequencyDeviation")},
    {"/TPS+", {"true", "false"}, system_value("TPS2")},
    {"/ScreenWithinTolerance", {"true", "false"}, system_value("ScreenWithinTolerance")},
    {"/ScreenDotCentered", {"true", "false"}, system_value("ScreenDotCentered")},
    {"/LimitScreenLevel", {"512", "1024"}, system_value("ScreenLevels")},
};

// The job for /JobPrepFlag prints true or false for whether a file was run; the one for
// /JobPrepFile prints once or otherwise, which tells the two files apart.
const std::vector<Control> kPageSetupControls = {
    {"/OverrideResolution",
     {"true", "false"},
     "<< /HWResolution [72 72] >> setpagedevice " + kTints},
    {"/Exposure", {"5", "7"}, kTints},
    {"/Feature", {"true", "false"}, kTints, "/FeatureFile (Draft)"},
    {"/FeatureFile", {"(Draft)", "(Other)"}, kTints, "/Feature true"},
    {"/TrimPage", {"true", "false"}, "0 0 9 9 rectfill showpage"},
    {"/Scaling", {"[1.0 1.0]", "[2.0 1.0]"}, kTints},
    {"/PageSize", {"[1.0 1.0]", "[2.0 1.0]"}, kTints},
    {"/MediaWidth", {"3.0", "4.0"}, kTints},
    {"/MediaLength", {"3.0", "4.0"}, kTints},
    {"/Margins", {"[0.0 0.0 0.0 0.0]", "[0.1 0.2 0.3 0.4]"}, kTints},
    {"/MediaCenterPageWidth", {"true", "false"}, kTints, "/MediaWidth 3.0"},
    {"/MediaCenterPageLength", {"true", "false"}, kTints, "/MediaLength 3.0"},
    {"/LanguageLevel", {"1", "2"}, "/setpagedevice where = flush"},
    {"/JobPrepFlag", {"true", "false"}, "/prepared where = flush", "/JobPrepFile (prep)"},
    {"/JobPrepFile", {"(prep)", "(other)"}, "prepared = flush", "/JobPrepFlag true"},
    {"/ColorExtension", {"true", "false"}, "/setcmykcolor where = flush", "/LanguageLevel 1"},
    {"/PoorPattern", {"true", "false"}, system_value("PoorPattern")},
    {"/ImagemaskBug", {"true", "false"}, system_value("ImagemaskBug")},
    {"/VignetteReplacement",
     {"true", "false"},
     "currentuserparams /VignetteReplacement get == flush"},
    {"/AutoShowpage", {"true", "false"}, "clippath fill"},
    {"/MissingFonts", {"true", "false"}, "/Nobody findfont pop"},
    {"/PreserveMono", {"true", "false"}, "%!\n%%PlateColor: Cyan\n0 0 9 9 rectfill showpage\n"},
    {"/EnableNumCopies", {"true", "false"}, kTints, "/NumCopies 3"},
    {"/NumCopies", {"2", "3"}, kTints, "/EnableNumCopies true"},
};

// Those that say how others are shown or filled in.
const std::string kShown =
    "/ResolutionUnits /ScreenFrequencyUnits /PaperType /PageSizeUnits /MediaUnits ";
// Those that other tests look at: flats, calibration, accelerators.
const std::string kSeenElsewhere =
    "/MediaSaving /Calibration /MissingCalibrationSet /AccelerationEnabled /ScreenOnOutput "
    "/Device ";
// Keys entered here pass without being tried in a job. Each needs a space behind it, also where
// two pieces of the text join, because the search looks for key and space.
const std::string kOnlyStored =
    "/AllPages /UserPages /BoundingBox /TypesAccept /TypesError /HonorColorManagement /UsePassword "
    "/Password "
    "/PhotoshopRGBCalibrated /PhotoshopDuotones /IllustratorColGrads /QuarkColGrads "
    "/FreehandColGrads /QuarkReplaceGraduatedFills /IllustratorMissingFonts "
    "/QuarkCommentsRecombine "
    "/TrapProofs /TrapProofFolder /TrapProofHighlightTraps /TrapProofHighlightColor "
    "/TrapProofFatten /TrapProofFattenWidth /TrapProofFattenUnitsName /TrapFinalFolder "
    "/TrapFinalPaginated ";

class Controls : public Office {
 protected:
  // All that a job leaves: what is said, and its pages.
  std::string outcome(const std::string& file, const std::string& settings, const Control& control,
                      const std::string& value) {
    std::string keys = control.also;
    // An empty value leaves the key out, which gives the run with unchanged settings.
    if (!value.empty()) keys += " " + control.key + " " + value;
    server_.dv.write(file, Server::changed(settings, keys));
    // Takes away the messages of earlier jobs, so that the next call returns only what this one
    // says.
    said();
    print(control.job, "Plates");
    // Job numbers differ from run to run and would make any two outcomes unequal. They are cut out
    // here, and again from the page buffers below.
    std::string all = std::regex_replace(said(), std::regex("\\([^()]*job [0-9]+, [^)]*\\)"), "");
    for (const std::string& name : server_.files("PageBuffers", ".PGB")) {
      // insert() gives false for a name met before, so the pages of earlier jobs are passed over.
      // This relies on new buffers having new names.
      if (!seen_.insert(name).second) continue;
      all += std::regex_replace(server_.dv.read("PageBuffers/" + name),
                                std::regex("/JobNumber +[0-9]+"), "");
    }
    return all;
  }

  void expect_effects(const std::string& file, const std::vector<Control>& controls) {
    server_.set("Page Setups/Plates",
                "/HWResolution [300 300] /FrequencyIndex 3 /ExtraOrientation 1");
    fs::create_directories(server_.dv / "PrepFiles");
    // Both files define the same name with different texts, so a job can tell which of them was
    // run.
    server_.dv.write("PrepFiles/prep", "/prepared (once) def");
    server_.dv.write("PrepFiles/other", "/prepared (otherwise) def");
    server_.dv.write("Page Features/Other", "/BeginPage { pop 0.5 setgray } def");
    work([&] {
      op->run([] { DisableOutput(); });
      // Read once, so that each outcome starts from the same text and no control's value carries
      // over to the next.
      const std::string settings = server_.dv.read(file);
      for (const Control& control : controls) {
        const std::string one = outcome(file, settings, control, control.values[0]);
        EXPECT_NE(one, outcome(file, settings, control, control.values[1])) << control.key;
      }
      // The rest would be worthless if everything came out otherwise each time.
      const Control none = {"", {}, kTints};
      // A time or a number that outcome() failed to cut out would show here as a difference.
      EXPECT_EQ(outcome(file, settings, none, ""), outcome(file, settings, none, ""));
    });
  }

  std::set<std::string> seen_;
};

TEST_F(Controls, OfStylesAreSeenInJobs) {
  expect_effects("Config/Devices/DevCSS/TIFF", kStyleControls);
}

TEST_F(Controls, OfPageSetupsAreSeenInJobs) {
  expect_effects("Config/Page Setups/Plates", kPageSetupControls);
}

TEST(ControlsOfDialogs, AllHaveALine) {
  std::string known = kShown + kSeenElsewhere + kOnlyStored;
  for (const auto* controls : {&kStyleControls, &kPageSetupControls}) {
    for (const Control& control : *controls) known += control.key + " ";
  }
  for (const char* dialog :
       {"screened_style", "contone_style", "screening_options", "page_setup", "page_layout",
        "page_setup_options", "option_extras", "pdf_options", "edgeward_options", "acceleration"}) {
    std::ifstream layout(in_project("resources/dialogs/managers/") + dialog + ".dialog");
    // A file that did not open would yield no words, and the loop would pass without having
    // checked anything.
    ASSERT_TRUE(layout) << dialog;
    for (std::string kind, name; layout >> kind;) {
      if (kind[0] != '/') continue;
      // A word such as /Scaling[0] is looked up as /Scaling; without a bracket the whole word is
      // kept. The space stops /TrapProofFatten from being found in /TrapProofFattenWidth, and the
      // slash stops /Password from being found in /UsePassword.
      EXPECT_THAT(known, HasSubstr(kind.substr(0, kind.find('[')) + " ")) << dialog;
    }
  }
}

// A key that is stored and that nobody reads is a control without effect, or soon will be.
TEST(StoredKeys, AreReadOrKnownNotToBe) {
  std::ifstream list(in_project("tests/managers/stored_only.txt"));
  const std::string known(std::istreambuf_iterator<char>(list), {});
  // Compared in full, so the list must change both when a key loses its last reader and when one
  // gains its first.
  EXPECT_EQ(shell(TestFolder(), in_project("tools/unread_keys")), known);
}

}  // namespace
}  // namespace rip
