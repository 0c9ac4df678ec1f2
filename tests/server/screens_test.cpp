// What a separation style does to the screens of a job, and the list of their names.
#include <gtest/gtest.h>

#include "tests/server/server.h"

namespace rip {
namespace {

// Runs small jobs under a separation style and reads back which screen every ink has ended up
// with. Plates sets up the server with the style, this PostScript goes behind the text of a job
// and prints one row per ink, and lines_after() collects the rows, joined by semicolons. four()
// builds the same text for the wanted values. As the report runs last, it shows what the style has
// made of the screens that the job asked for.
const std::string kReport =
    "{ (screen ) print 4 array astore == } << /Report /Current /Duplicate true"
    " /Output [ /HalftoneColor /HalftoneName /Frequency /Angle ] >> screenforall flush ";

class Plates : public Server {
 public:
  // At 0.2 inches and 2400 dots per inch the page is 480 dots wide and high, so fine screens cost
  // little time.
  explicit Plates(const std::string& style) {
    set("Page Setups/Plates", "/PageSize [0.2 0.2] /HWResolution [2400 2400] /FrequencyIndex 23");
    set("Devices/DevCSS/TIFF", style);
  }
  // The number keeps a second job from replacing the first in the spool. The last argument sends
  // it to the page setup made above.
  void job(const std::string& text) { drop("job" + std::to_string(++jobs_), text, "Plates"); }

 private:
  int jobs_ = 0;
};

// With "/Round 150.0" and the rosette the text begins "[/Cyan /Round 150.0 15.0]; [/Magenta". The
// list of angles must have four entries, as the iterator moves on without a check.
std::string four(const std::string& screen, std::vector<const char*> angles) {
  std::string text;
  auto angle = angles.begin();
  for (const char* ink : {"Cyan", "Magenta", "Yellow", "Black"}) {
    text +=
        std::string(text.empty() ? "" : "; ") + "[/" + ink + " " + screen + " " + *angle++ + "]";
  }
  return text;
}

TEST(StyleScreens, GiveTheFirstScreenAndOverrideOnRequest) {
  const std::string off =
      "/OverrideScreenAngles false /OverrideDotShape false /OverrideFrequency false ";
  const std::string on =
      "/OverrideScreenAngles true /OverrideDotShape true /OverrideFrequency true ";
  const std::vector rosette = {"15.0", "75.0", "0.0", "45.0"};
  // Says that it is the cyan separation but paints in gray, with a line screen at 30 degrees.
  // Recombined without overrides, that angle shows up for both Cyan and Black, while Magenta and
  // Yellow keep those of the style.
  const std::string plate =
      "<< /Separation (Cyan) >> setsystemparams << /HalftoneType 1 /Frequency 60 /Angle 30 "
      "/SpotFunction /Line >> sethalftone 0.5 setgray 0 0 9 9 rectfill";
  // A dot shape that does not exist, (Gone), gives Euclidean. A cyan plate without a screen of its
  // own is painted in black at cyan's 15 degrees, not at 45.
  const struct {
    std::string style, job, screens;
  } kCases[] = {
      {off + "/DefaultDotShape (HexChain)", "", four("/HexChain 150.0", rosette)},
      {off + "/DefaultDotShape (Gone)", "<< /PageSize [9 9] >> setpagedevice",
       four("/Euclidean 150.0", rosette)},
      {off, "60 30 /Line setscreen", four("/Line 60.0", {"30.0", "30.0", "30.0", "30.0"})},
      {on + "/DefaultDotShape (Round)", "60 30 /Line setscreen", four("/Round 150.0", rosette)},
      {off, "currentscreen setscreen", four("/Euclidean 150.0", rosette)},
      {off, "<< /Separation (Cyan) >> setsystemparams 0.5 setgray 0 0 9 9 rectfill",
       four("/Euclidean 150.0", {"15.0", "75.0", "0.0", "15.0"})},
      {off + "/RecombineSeparations true", plate,
       four("/Line 60.0", {"30.0", "75.0", "0.0", "30.0"})},
      {on + "/RecombineSeparations true", plate, four("/Euclidean 150.0", rosette)},
      {on,
       "<< /Separation (Cyan) >> setsystemparams << /HalftoneType 5 /Default << /HalftoneType 1 "
       "/Frequency 60 /Angle 30 /SpotFunction /Line >> >> sethalftone 0.5 setgray 0 0 9 9 rectfill",
       four("/Euclidean 150.0", {"15.0", "75.0", "0.0", "15.0"})},
  };
  for (const auto& [style, job, screens] : kCases) {
    Plates server("/AccurateScreens false " + style);
    server.job(job + " " + kReport);
    EXPECT_EQ(lines_after(server.run(), "screen "), screens) << style << job;
  }
}

// Its black lies at the angle by which a job's magenta is known.
TEST(StyleScreens, OfTheHouseAreNoPlateOfTheJob) {
  // A job that leaves the screen alone stays black at 75. One that sets 75 itself is taken for a
  // magenta plate, and gets the 45 of the house's magenta. A plate named in a comment goes by that
  // name, whatever its angle.
  const std::string house =
      "/OverrideScreenAngles false /ColorantList [ " + Server::ink_row("Cyan", 2, "15.0") +
      Server::ink_row("Magenta", 2, "45.0") + Server::ink_row("Yellow", 2, "0.0") +
      Server::ink_row("Black", 2, "75.0");
  const std::string tint = " 0.5 setgray 0 0 9 9 rectfill ";
  const struct {
    std::string job, ink, angle;
  } kCases[] = {
      {"currentscreen setscreen", "(K)", "75.0"},
      {"currenthalftone sethalftone", "(K)", "75.0"},
      {"currentscreen exch pop 75 exch setscreen", "(M)", "45.0"},
      {"%%PlateColor: Black\n<< /HalftoneType 5 /Default << /HalftoneType 1 /Frequency 100 "
       "/Angle 45 /SpotFunction /Line >> >> sethalftone",
       "(K)", "45.0"},
  };
  for (const auto& [job, ink, angle] : kCases) {
    Plates server("/AccurateScreens false " + house + "]");
    server.job("%!PS-Adobe-3.0\n%%Page: 1 1\n" + job + tint + kReport + "showpage");
    const std::string screens = lines_after(server.run(), "screen ");
    // The search starts at the row of Black, since the same angle may stand in the row of another
    // ink.
    EXPECT_NE(screens.find(" " + angle + "]", screens.find("[/Black")), std::string::npos)
        << job << screens;
    const std::vector files = server.files("Output", ".TIF");
    ASSERT_EQ(files.size(), 1u) << job;
    EXPECT_NE(files[0].find(ink), std::string::npos) << job << files[0];
  }
}

TEST(StyleScreens, LeaveRoomForTints) {
  Server server;
  server.set(Server::kProof, "/CSSID 1 /HWResolution [150 150] /FrequencyIndex 28");
  server.drop("job", kReport);
  // A cell of 150 / 30 = 5 dots a side has about 25 dots to make tints from.
  EXPECT_EQ(lines_after(server.run(), "screen "), "[/Gray /Euclidean 30.0 45.0]");
}

TEST(StyleScreens, SetTheirParametersAnewForEachJob) {
  Plates server(
      "/AccurateScreens true /ScreenExtraGrays true /LimitGrayLevel 512 /LimitScreenLevel 1024 "
      "/ScreenDotCentered true /TPS+ false /OverrideFrequency false");
  // The parameters are changed at the very end, after the report, so the second job would print
  // other values if they carried over.
  const std::string job =
      "(has ) print [ [ /AccurateScreens /ScreenLevels /ScreenDotCentered /TPS2 /OverrideFrequency "
      "]"
      " { currentsystemparam } forall { } << /Report /Current /Duplicate false /Output [ "
      "/ActualFrequency ] >>"
      " screenforall ] == flush .3 .3 .3 .3 setcmykcolor clippath fill showpage"
      " << /AccurateScreens false /TPS2 true /OverrideFrequency 60 >> setsystemparams";
  server.job(job);
  server.job(job);
  // 512 and 1024 are the two limits of the style, and the 0.0 is its /OverrideFrequency false.
  const std::string has = "[true [512 1024] true false 0.0 141.432 141.432 150.0 141.421]";
  EXPECT_EQ(lines_after(server.run(), "has "), has + "; " + has);
  // Two jobs of four inks, as the tint has 30 percent of each.
  EXPECT_EQ(server.files("Output", ".TIF").size(), 8u);
  EXPECT_EQ(count_of(server.dv.read("Config/Screen Names"), "/InternalName"), 26);
}

}  // namespace
}  // namespace rip
