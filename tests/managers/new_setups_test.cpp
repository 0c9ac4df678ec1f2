// What a shop makes with New, and changes nothing, prints as a press operator wants it, and so do
// the delivered page setups.
#include "tests/managers/office.h"

namespace rip {
namespace {

// Makes a device, a style and a page setup with New, then prints the same jobs with that page
// setup and with the delivered "Plates". The films are sorted by ink, and each has to have the
// tint, ruling and angle of its ink, whatever screen the job itself sets. Jobs go through
// plates(), which takes the films away, so each check sees those of its own job.
class PressOperator : public Office {
 protected:
  // Behind the screen that many drivers set.
  static constexpr const char* kDriver =
      "%!\n60 45 { dup mul exch dup mul add 1 exch sub } setscreen ";

  // The order is fixed: the style is made for the new device, and the page setup chooses both.
  // What isn't set here keeps the value that New gives it, as with the style's name, "New
  // Settings".
  void make_all_with_new() {
    op->run(DoDeviceManager);
    op->click("new");
    op->type("name", "Setter");
    op->choose("type", "TIFF");
    follow({"ok", "ok"});
    op->run(DoSeparationsManager);
    op->choose("device", "Setter");
    op->click("new");
    op->choose("space", "CMYK");
    op->choose("format", op->entries("format").at(0));
    // The first format is taken by its place in the list, so this makes sure that it is the one
    // for halftone separations.
    ASSERT_THAT(op->text("format"), StartsWith("Separations (Halftone)"));
    follow({"ok", "ok", "ok"});
    op->run(OpenPageSetupManager);
    op->click("new");
    op->choose("device", "Setter");
    op->choose("style", "New Settings");
    op->choose("vertical", "2400.00");
    follow({"configure", "104", "117", "ok"});  // files that are named after their jobs
    // A quarter of an inch at 2400 pixels an inch gives the 600 pixels that expect_screens asks
    // for.
    choose_small_pages("0.25", "0.25");
    save_as("New");
    op->click("ok");
  }

  // Those with something on them, by their inks. Names are such as "1. job.ps (C)00.TIF".
  std::map<std::string, Film> plates(const std::string& job, const std::string& setup) {
    print(job, setup);
    std::map<std::string, Film> plates;
    for (Film& film : take_films()) {
      const size_t at = film.name.find('(');
      EXPECT_NE(at, film.name.npos) << film.name;
      // In "1. job.ps (C)00.TIF" the bracket is at 10, so one character is taken from 11 on: "C".
      // Films without ink are left out, and a second film of the same ink would replace the first.
      if (film.ink() > 0) plates[film.name.substr(at + 1, film.name.find(')') - at - 1)] = film;
    }
    return plates;
  }

  void expect_screens(const std::string& job, const std::string& setup) {
    SCOPED_TRACE(setup + ": " + job);
    // Yellow is at 0 degrees with 150 lines an inch, the other three at 141.42 and 30 degrees or
    // more apart.
    const struct {
      const char* ink;
      double ruling, angle;
    } kScreens[] = {{"C", 141.42, 15}, {"M", 141.42, 75}, {"Y", 150, 0}, {"K", 141.42, 45}};
    const std::map<std::string, Film> films = plates(job, setup);
    EXPECT_EQ(films.size(), std::size(kScreens));
    for (const auto& [ink, ruling, angle] : kScreens) {
      // at() would throw for an ink that is absent, so it is passed over.
      if (!films.count(ink)) continue;
      const Film& film = films.at(ink);
      EXPECT_EQ(film.width, 600);
      EXPECT_NEAR(film.ink(), 0.5, 0.02) << ink;
      // The film is measured in pixels: 150 lines an inch at 2400 pixels an inch are 0.0625 lines
      // a pixel, or one line in 16 pixels.
      EXPECT_GT(film.strength_of_screen(ruling / 2400, angle), 0.4) << ink;
    }
  }
};

TEST_F(PressOperator, GetsSoundPlatesFromNewAndFromDeliveredPageSetups) {
  const std::string kTints = "0.5 0.5 0.5 0.5 setcmykcolor clippath fill showpage\n";
  const std::string kPlate = " 0.5 setgray clippath fill showpage\n";
  std::string named = "%!\n", screened = "%!\n";  // jobs that were separated before they came
  for (const char* ink : {"Cyan", "Magenta", "Yellow", "Black"}) {
    // Each plate is a page in gray, and only the comment before it tells its ink.
    named += "%%PlateColor: " + std::string(ink) + "\n" + kPlate;
  }
  // Here only the angles tell the inks, in the order of cyan, magenta, yellow and black. The
  // ruling of 133 must not come through: the plates are to have those of kScreens.
  for (const char* angle : {"15", "75", "0", "45"}) {
    screened += "133 " + std::string(angle) + " { pop } setscreen" + kPlate;
  }
  // Until its first colour this could be a plate for magenta.
  std::string late_colour =
      "%!\n60 75 { pop } setscreen 0.5 setgray clippath fill true setoverprint ";
  // The gray fill from before makes the black plate. With overprint on, the three separations add
  // their own plates and leave it in place, so all four come to a half.
  for (const char* ink : {"Cyan", "Magenta", "Yellow"}) {
    late_colour += "[/Separation /" + std::string(ink) +
                   " /DeviceGray { }] setcolorspace 0.5 setcolor clippath fill ";
  }
  late_colour += "showpage";
  server_.set("Page Setups/Plates", "/PageSize [0.25 0.25]");
  work([&] {
    make_all_with_new();
    for (const char* setup : {"Plates", "New"}) {
      for (const std::string& job :
           {"%!\n" + kTints, kDriver + kTints, late_colour, "%!\ncurrentscreen setscreen " + kTints,
            "%!\ncurrentcolorscreen setcolorscreen " + kTints,
            "%!\ncurrenthalftone sethalftone " + kTints, named, screened}) {
        expect_screens(job, setup);
      }
      // Black that is given as RGB has to end up on the black plate alone, not as a mix of four
      // inks.
      const auto black = plates("%!\n0 0 0 setrgbcolor 0 0 9 9 rectfill showpage", setup);
      EXPECT_EQ(black.size(), 1u) << setup;
      EXPECT_TRUE(black.count("K")) << setup;
      // The procedure turns a tint t into 0 t t 0, that is magenta and yellow. One plate named
      // "Gold" shows that the ink got a plate of its own and wasn't mixed from those two.
      const auto gold = plates(
          "%!\n[/Separation /Gold /DeviceCMYK { 0 exch dup 0 }] setcolorspace 1 setcolor "
          "0 0 9 9 rectfill showpage",
          setup);
      EXPECT_TRUE(gold.size() == 1 && gold.begin()->first == "Gold") << setup;
      // The job has no showpage, and still its page has to come out.
      const auto logo =
          plates("%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 0 0 9 9\n0 0 9 9 rectfill\n", setup);
      EXPECT_EQ(logo.size(), 1u) << setup;
      // The second of the three pages is empty. It has to count all the same, so the inked films
      // begin with "1. " and "3. ".
      print("%!\n0 0 9 9 rectfill showpage showpage 0 0 9 9 rectfill showpage", setup);
      std::string numbers;
      for (const Film& film : take_films()) numbers += film.ink() > 0 ? film.name.substr(0, 3) : "";
      EXPECT_EQ(numbers, "1. 3. ") << setup;
    }
  });
}

}  // namespace
}  // namespace rip
