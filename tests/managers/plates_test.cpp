// From the windows to the plates: files, devices, styles, effects, cassettes and fonts.
#include "app/managers/cassettes.h"
#include "app/shell/output/current_device.h"
#include "app/shell/output/output_status.h"
#include "app/shell/output/throughput.h"
#include "framework/gui/dialog.h"
#include "tests/managers/office.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

using Plates = Office;

// Ink in the upper left quarter of an upright page of one inch by two.
const std::string kCorner = "0 72 36 72 rectfill showpage";

// The names hold spaces, brackets, a percent sign and letters beyond ASCII, all of which have to
// pass from the file dialog to the job unharmed.
TEST_F(Plates, PrintFileTakesSeveralFilesWhateverTheirNames) {
  const Texts names = {"two words.ps", "a (b) [c].ps", "Grüße 100%.ps"};
  Texts paths;
  for (const std::string& name : names) {
    server_.dv.write(name, kCorner);
    paths.push_back(server_.dv / name);
  }
  work([&] {
    op->run(PrintFile);
    EXPECT_THAT(op->entries("extra"), ElementsAre("Proof", "Plates", "Default Page Setup"));
    op->choose("extra", "Proof");
    op->choose_files(paths);
    finish_jobs();
    const std::vector<Film> films = take_films();
    ASSERT_EQ(films.size(), 3u);
    // The corner is 36 by 72 points of a page of 72 by 144, a quarter of it.
    for (const Film& film : films) EXPECT_NEAR(film.ink(), 0.25, 0.02);

    // The command offers the page setup that was chosen last, and it can be left without a file.
    op->run(PrintFile);
    EXPECT_EQ(op->text("extra"), "Proof");
    op->choose_files({});
  });
}

// Compares the files byte by byte, so a value that the dialog rounds, drops or writes in another
// form shows up.
TEST_F(Plates, TheDeliveredPageSetupsPassThroughTheirDialogUnchanged) {
  work([&] {
    for (const std::string name : {"Proof", "Plates"}) {
      const std::string before = server_.dv.read("Config/Page Setups/" + name);
      open_page_setup(name);
      follow({"ok", "ok"});
      EXPECT_EQ(server_.dv.read("Config/Page Setups/" + name), before);
    }
  });
}

TEST_F(Plates, APageSetupGoesOnTurningPagesThatItsDeviceDoesntOfferToTurn) {
  // Set in the file, since the dialog may not offer it for this device. Just opening and
  // confirming must neither hide nor drop it.
  server_.set("Page Setups/Plates", "/FilmSaving true");
  work([&] {
    open_page_setup("Plates");
    EXPECT_EQ(op->text("optimization"), "Media Saving");
    follow({"ok", "ok"});
    EXPECT_THAT(server_.dv.read("Config/Page Setups/Plates"), HasSubstr("/FilmSaving true"));
  });
}

// Plates are made anew months later, and have to match.
TEST_F(Plates, APageSetupKeepsARulingOfItsOwnUntilItGetsAnotherResolutionOrStyle) {
  server_.set("Page Setups/Plates", "/HWResolution [1200 1200] /FrequencyIndex 14");
  // Each edit starts from what the one before has stored. A style that is changed and changed back
  // within one dialog keeps 14; the new resolution brings 20, and it is still 20 after the last
  // change of style.
  const std::pair<Texts, std::string> kEdits[] = {
      {{"mirror"}, "14"},
      {{"style=Gray, 1 bit", "style=CMYK separations, 1 bit"}, "14"},
      {{"vertical=2400.00"}, "20"},
      {{"style=Gray, 1 bit"}, "20"},
  };
  work([&] {
    for (const auto& [steps, index] : kEdits) {
      open_page_setup("Plates");
      follow(steps);
      follow({"ok", "ok"});
      // The line end belongs to the text, so that 14 isn't found in a longer number.
      EXPECT_THAT(server_.dv.read("Config/Page Setups/Plates"),
                  HasSubstr("/FrequencyIndex " + index + "\r"));
    }
  });
}

TEST_F(Plates, ASheetAndItsMarginsStayWithAnotherPageSizeAndWhenTheDeviceComesBack) {
  server_.add_plugin("setter_plugin", "Devices/Setter");
  server_.set("Page Setups/Plates",
              "/Margins [0.5 0.25 0 0] /MediaWidth 10 /MediaLength 13 /MediaCenterPageWidth true "
              "/MediaCenterPageLength true");
  // The second and third edits leave the device and come back within one dialog, once by way of
  // "Setter" alone and once also by way of "Film".
  const Texts kEdits[] = {
      {"layout", "/PaperType=A5", "ok"},
      {"device=Setter", "device=TIFF"},
      {"device=Film", "device=Setter", "device=TIFF"},
  };
  work([&] {
    // Makes "Film", a second device of the same type, and then a style for it, so that the third
    // edit has a device to pass through.
    op->run(DoDeviceManager);
    follow({"plugin=tiffout", "new", "type=TIFF"});
    op->type("name", "Film");
    follow({"ok", "ok"});
    op->run(DoSeparationsManager);
    follow({"device=Film", "new", "ok", "ok", "ok"});
    for (const Texts& steps : kEdits) {
      open_page_setup("Plates");
      follow(steps);
      follow({"ok", "ok"});
      const std::string stored = server_.dv.read("Config/Page Setups/Plates");
      // Each value has to be there exactly once. The last text is two margins on lines that follow
      // each other, which also checks their order.
      for (const char* kept : {"/MediaWidth 10.0", "/MediaLength 13.0", "0.5\r\n\t\t\t0.25"}) {
        EXPECT_EQ(count_of(stored, kept), 1) << kept << testing::PrintToString(steps);
      }
    }
  });
}

// The page setup is deleted while the channel still refers to it; then a file is put in the
// channel's folder to make it look.
TEST_F(Plates, AChannelNamesThePageSetupThatItHasLost) {
  work([&] {
    op->run(OpenPageSetupManager);
    select("Plates");
    op->click("delete");
    op->answer("yes");
    op->click("ok");
    server_.dv.write("Spool/Plates/job.ps", kCorner);
    std::string monitor;
    // said() hands out only what is new, so the pieces are joined, in case the message comes in
    // parts.
    EXPECT_TRUE(op->wait_until([&] {
      return count_of(monitor += said(), "Channel Plates uses invalid page setup Plates.") > 0;
    }));
  });
}

TEST_F(Plates, StoppingDropsTheFilesThatWait) {
  // Never ends by itself, so the second file is sure to be waiting when printing is stopped.
  server_.dv.write("first.ps", "(first\\n) print flush { } loop");
  server_.dv.write("second.ps", "(second\\n) print flush");
  work([&] {
    op->run(PrintFile);
    op->choose_files({server_.dv / "first.ps", server_.dv / "second.ps"});
    std::string monitor;
    // Stops only once the first job has spoken. What it said until then is taken away, so the last
    // check sees only what came after.
    ASSERT_TRUE(op->wait_until([&] { return count_of(monitor += said(), "first\n") > 0; }));
    op->run(AbortPrintingFile);
    finish_jobs();
    EXPECT_THAT(said(), testing::AllOf(HasSubstr("interrupt"), Not(HasSubstr("second"))));
  });
}

// The windows are worked in one process and the job is printed in a second one, so each choice has
// to come from the files. The names hold characters that mean something in paths, in PostScript or
// in formats.
TEST_F(Plates, ANewDeviceStyleAndPageSetupGivePlatesAsTheyWereChosen) {
  const std::string device = "Setter/2 (ü) 100%", setup = "(a/b%c) Größe 3456789012345 x";
  // size() counts bytes: the name has 29 characters, of which two take two bytes each.
  ASSERT_EQ(setup.size(), 31u);
  work([&] {
    op->run(DoDeviceManager);
    op->click("new");
    op->type("name", device);
    op->choose("type", "TIFF");
    follow({"ok", "ok"});

    op->run(DoSeparationsManager);
    op->choose("device", device);
    op->click("new");
    op->type("name", "With (Gold) 50%/ä");
    op->choose("space", "CMYK");
    op->choose("format", op->entries("format").at(0));
    ASSERT_THAT(op->text("format"), StartsWith("Separations (Halftone)"));
    op->click("ok");
    op->click("new");
    // The tab ends the entry, as an operator would leave the field.
    op->type("Gold (ü)\t");
    op->enter("angle", "30");
    EXPECT_THAT(op->rows("separations"), Contains("Gold (ü)|Yes|30.0|Normal"));
    select("600.0", "rulings");
    op->enter("frequency", "50");
    follow({"/AccurateScreens", "ok", "ok"});  // which would look for a ruling near this one

    op->run(OpenPageSetupManager);
    op->click("new");
    op->choose("device", device);
    // Without a style the page setup must not be accepted; the message leaves the dialog open for
    // the choices below.
    op->click("ok");
    EXPECT_EQ(op->answer(), "Please select a Separations Style (or Cancel any changes)");
    op->choose("style", "With (Gold) 50%/ä");
    op->choose("vertical", "600.00");
    op->choose("horizontal", "600.00");
    op->click("configure");
    op->choose("112", "Packbits");
    op->click("ok");
    choose_small_pages();
    save_as(setup);
    op->click("ok");
  });
  work([&] {
    // With overprint on, the gold on top doesn't knock out the four tints, so all five plates keep
    // their half. The brackets in the ink's name are escaped, as they stand in a PostScript
    // string.
    print(
        "true setoverprint 0.5 0.5 0.5 0.5 setcmykcolor clippath fill "
        "[/Separation (Gold \\(ü\\)) /DeviceGray { }] setcolorspace 0.5 setcolor clippath fill "
        "showpage",
        setup);
    const std::vector<Film> films = take_films();
    ASSERT_EQ(films.size(), 5u);
    // In the order of the films: cyan, magenta, yellow and black, then the gold with the angle
    // typed above.
    const double angles[] = {15, 75, 0, 45, 30};
    for (size_t plate = 0; plate < films.size(); ++plate) {
      const Film& film = films[plate];
      EXPECT_THAT(film.info,
                  testing::AllOf(HasSubstr("Resolution: 600, 600"), HasSubstr("PackBits"),
                                 HasSubstr("Image Width: 600 Image Length: 1200")));
      EXPECT_NEAR(film.ink(), 0.5, 0.03);
      EXPECT_GT(film.strength_of_screen(50.0 / 600, angles[plate]), 0.4) << plate;
      // The same measure at a wrong angle has to be weak, or the check before it would prove
      // little. Yellow is at 0 itself, so it is tried at 45.
      EXPECT_LT(film.strength_of_screen(50.0 / 600, angles[plate] == 0 ? 45 : 0), 0.2) << plate;
    }
  });
}

// Goes through all sixteen effects, one click on the picture at a time, and compares three things
// for each: the name of the picture, the fields of the dialog and the printed film.
TEST_F(Plates, EffectsComeOutAsThePictureShowsThem) {
  work([&] {
    for (int step = 0; step < 16; ++step) {
      open_page_setup("Proof");
      // In the picture the page's upper left quarter has the stem and most of the bowl of an R.
      const bool negative = op->is_checked("negative");
      int inked = 0;
      op->run([&] {
        const std::string name = FxOpenDialogs().back()->find("effects")->shown.text;
        // The last letter tells the turn: u, r, d and l stand for 0 to 3 quarter turns.
        const int turns = int(std::string("urdl").find(name.back()));
        // An "m" before it is for the mirrored pictures. There 0 and 1 change places, and so do 2
        // and 3: a name that ends with "mr" has the ink at 1 ^ 1 = 0, the upper left.
        inked = name.end()[-2] == 'm' ? turns ^ 1 : turns;  // with the clock, from the upper left
      });
      // The turn changes with every second step, so step 5 is at 5 / 2 % 4 * 90 = 180 degrees. The
      // second half of the steps is negative.
      EXPECT_EQ(op->text("rotate"), std::to_string(step / 2 % 4 * 90));
      EXPECT_EQ(negative, step >= 8);
      follow({"ok", "ok"});
      print(kCorner, "Proof");
      const Film film = take_films().at(0);
      // After an odd number of quarter turns the page of 72 by 144 lies on its side.
      EXPECT_EQ(film.width, step / 2 % 2 ? 144 : 72);
      // Corners 0 and 3 are on the left, 0 and 1 at the top. The square of 0.4 keeps a distance of
      // 0.05 from the edges of its quarter.
      const double left = inked == 0 || inked == 3 ? 0.05 : 0.55, top = inked < 2 ? 0.05 : 0.55;
      EXPECT_EQ(film.ink(left, top, left + 0.4, top + 0.4), negative ? 0 : 1) << step;
      EXPECT_NEAR(film.ink(), negative ? 0.75 : 0.25, 0.02) << step;
      open_page_setup("Proof");
      // Leaves the next effect for the next round; the sixteenth click leads back to the first,
      // which is checked after the loop.
      follow({"effects", "ok", "ok"});
    }

    open_page_setup("Proof");
    EXPECT_FALSE(op->is_checked("negative") || op->is_checked("mirror"));
    op->enter("/Scaling[0]", "0");
    op->click("ok");
    EXPECT_EQ(op->answer(), "Cannot have zero horizontal scaling factor.");
    // Turns the page of 72 by 144 into one of 144 by 72.
    op->enter("/Scaling[0]", "200");
    op->enter("/Scaling[1]", "50");
    op->click("/Feature");
    op->click("ok");
    EXPECT_THAT(op->answer(), HasSubstr("Please select a Feature"));
    op->choose("/FeatureFile", "Draft");
    follow({"options", "/JobPrepFlag", "ok"});
    EXPECT_EQ(op->answer(), "Please choose a prep file.");
    op->choose("/JobPrepFile", "Letter As A4");
    follow({"ok", "layout"});
    op->choose("/MediaUnits", "points");
    op->enter("/Margins[0]", "36");
    op->enter("/Margins[1]", "18");
    follow({"ok", "ok", "ok"});
    print(kCorner, "Proof");
    const Film film = take_films().at(0);
    // The margins are added to the scaled page: 180 by 90 in all.
    EXPECT_EQ(std::pair(film.width, film.height), std::pair(36 + 144, 18 + 72));
    // Both margins are a fifth of the film, 36 of 180 and 18 of 90, so 0.19 stays just inside
    // them.
    EXPECT_EQ(film.ink(0, 0, 0.19, 1) + film.ink(0, 0, 1, 0.19), 0);
    // The scaled corner is 72 by 36 and begins after the margins, so it covers 0.2 to 0.6 in both
    // directions.
    EXPECT_EQ(film.ink(0.21, 0.21, 0.4, 0.4), 1);
    // The job paints nothing to the right of 0.6, so ink there can only come from the feature.
    EXPECT_GT(film.ink(0.62, 0.21, 1, 1), 0) << "the feature writes across the page";
  });
}

// Follows a roll of 24 inches through three pages of 2 inches each. The first leaves 22 and gives
// no warning, the second brings the cut, and the third leaves 18, which is below the 21 of the
// warning.
TEST_F(Plates, ACassetteWarnsAndIsCutAsTheMediaManagerSays) {
  server_.add_plugin("setter_plugin", "Devices/Setter");
  work([&] {
    op->run(DoCassetteManager);
    op->click("new");
    // The width is still empty, so the title and the proposed number 2 stand side by side.
    EXPECT_EQ(op->title() + op->text("/Width") + op->text("/Number"), "New Cassette2");
    op->type("/Name", "Cassette 1");
    op->click("ok");
    EXPECT_EQ(op->answer(), "Please choose a unique cassette name");
    op->type("/Name", "Roll");
    op->choose("units", "inches");
    op->enter("/Width", "12");
    op->enter("/Remaining", "24");
    op->click("ok");
    // Entered in inches, shown divided by twelve: 12 and 24 become 1.00 and 2.00.
    EXPECT_THAT(op->rows("list"), Contains("|Roll||1.00|2.00"));
    op->click("ok");
    op->run([] { SelectMenuDevice("Setter"), MountCassette("Setter", 2); });

    op->run(RunMediaManager);
    follow({"/EnableCutAfterNthPage"});
    op->enter("/CutAfterNthPage", "2");
    op->choose("/MediaWarnUnit", "inches");
    op->enter("/MediaWarnings[2]", "21");
    // The entry in the third field has to show in the first one as well.
    EXPECT_EQ(op->text("/MediaWarnings[0]"), "21.000");
    op->click("ok");

    op->run(OpenPageSetupManager);
    op->click("new");
    op->choose("device", "Setter");
    op->choose("style", "Monochrome");
    op->click("ok");
    EXPECT_THAT(op->answer(),
                StartsWith("Please select a Cassette for the Output device \"Setter\""));
    op->click("cassettes");
    select("Roll");
    op->click("select");
    EXPECT_EQ(op->text("cassette"), "Roll");
    choose_small_pages();
    save_as("Film");
    op->click("ok");

    print(kCorner, "Film");
    EXPECT_THAT(said(), testing::AllOf(HasSubstr("cassette 2"), Not(HasSubstr("cut"))));
    EXPECT_EQ(GetOutputStatus(StatusKind::media).text, "");
    print(kCorner, "Film");
    EXPECT_THAT(said(), HasSubstr("because Cut after a set number of pages selected."));
    // Output is switched on again after the cut, before the third page.
    op->run(EnableOutput);
    print(kCorner, "Film");
    EXPECT_EQ(GetOutputStatus(StatusKind::media).text, "Media low");

    op->run(DoCassetteManager);
    // 1.50 is 18 inches: the three pages are taken off. The mark in front shows the mounted
    // cassette, which can't be deleted.
    EXPECT_THAT(op->rows("list"), Contains(">|Roll||1.00|1.50"));
    EXPECT_FALSE(op->is_enabled("delete"));
    op->click("cut");
    EXPECT_EQ(op->answer("yes"),
              "Are you sure you have manually cut the media in the cassette \"Roll\" ?");
    op->click("ok");
    // After a cut by hand no exposed media is left to count.
    EXPECT_EQ(GetCassette(2).exposed, 0);
  });
}

TEST_F(Plates, AScreeningPluginIsOfferedForScreenedStyles) {
  server_.add_plugin("softscreen", "Screenin");
  server_.set("Page Setups/Plates", "/HWResolution [600 600]");
  work([&] {
    open_page_setup("Plates");
    follow({"accelerate", "/AccelerationEnabled", "ok"});
    // Acceleration without a device is refused, and the dialog stays open for the choice.
    EXPECT_THAT(op->answer(), StartsWith("You have enabled acceleration."));
    op->choose("/Device", "softscreen");
    look_at("acceleration");
    // The first "ok" closes the acceleration, the second the page setup. The manager is still
    // open, so "Proof" can be edited from there.
    follow({"ok", "ok", "#Proof", "edit"});
    EXPECT_FALSE(op->is_enabled("accelerate"));
    follow({"cancel", "ok"});
  });
  // A new process shows that the choice was stored, and then prints a tint through the plugin.
  work([&] {
    open_page_setup("Plates");
    op->click("accelerate");
    EXPECT_EQ(op->text("/Device"), "softscreen");
    follow({"cancel", "cancel", "cancel"});
    print("0.5 setgray clippath fill showpage", "Plates");
    EXPECT_NEAR(take_films().at(0).ink(), 0.5, 0.05);
  });
}

TEST_F(Plates, FontsAreInstalledListedProofedUsedAndDeleted) {
  // Replaces the folder with one of links to the fonts of the build, so that installing and
  // deleting change only this test's own folder.
  fs::remove(server_.dv / "fonts");
  fs::create_directory(server_.dv / "fonts");
  for (const auto& font : fs::directory_iterator(in_build("dv/fonts"))) {
    fs::create_symlink(font, fs::path(server_.dv / "fonts") / font.path().filename());
  }
  // The brackets don't pair up, so in a PostScript string that didn't escape them the string would
  // end early and the word after it would run.
  fs::copy("/usr/share/texmf/fonts/type1/public/lm/lmr10.pfb", server_.dv / "a) quit (.pfb");
  fs::copy("/usr/share/fonts/truetype/liberation/LiberationSerif-Regular.ttf",
           server_.dv / "ü.ttf");
  server_.dv.write("none.pfb", "no font");
  server_.set(Server::kProof, "/PageSize [8 11]");
  const Texts fonts = {"LMRoman10-Regular", "LiberationSerif"};
  auto select_fonts = [&] {
    const Texts rows = op->rows("list");
    std::vector<int> chosen;
    // A font that isn't in the list gives the number of rows, one past the last, which the check
    // after the loop catches.
    for (const std::string& font : fonts)
      chosen.push_back(int(std::ranges::find(rows, font) - rows.begin()));
    ASSERT_LT(std::ranges::max(chosen), std::ssize(rows));
    op->select_rows("list", chosen);
  };
  work([&] {
    // Two commands at once must not take each other's file.
    op->run([] { InstallFonts(), ListFonts(); });
    op->choose_files({server_.dv / "a) quit (.pfb", server_.dv / "none.pfb", server_.dv / "ü.ttf"});
    finish_jobs();
    const std::string monitor = said();
    EXPECT_THAT(monitor, HasSubstr("it is no font file"));
    // Installing and listing each have to name the font, so it comes at least twice.
    for (const std::string& font : fonts) EXPECT_GE(count_of(monitor, font), 2) << font;

    size_t pages[2] = {};
    // The flag is also the place in pages: 0 for the short proof, 1 for the long one, which has to
    // fill more pages.
    for (const bool long_format : {false, true}) {
      op->run(ProofFonts);
      select_fonts();
      op->choose("choice", "Proof");
      if (long_format) op->click("check");
      look_at("proof_fonts");
      op->click("ok");
      finish_jobs();
      pages[long_format] = take_films().size();
    }
    EXPECT_GT(pages[0], 0u);
    EXPECT_GT(pages[1], pages[0]);
  });
  // Prints the name that the found font has itself, so a substitute would show by its other name.
  const std::string job =
      "[/LMRoman10-Regular /LiberationSerif] { findfont /FontName get == } forall";
  // Runs in a new process, so the fonts have to be found from the folder and not from memory.
  work([&] {
    print(job, "Proof");
    EXPECT_THAT(said(), HasSubstr("/LMRoman10-Regular\n/LiberationSerif\n"));
    op->run(DeleteFonts);
    select_fonts();
    op->click("ok");
    finish_jobs();
    // Opens the list anew after the deletion has finished; neither font may be in it.
    op->run(DeleteFonts);
    EXPECT_THAT(op->rows("list"), Not(Contains(testing::AnyOfArray(fonts))));
    op->click("cancel");
  });
}

}  // namespace
}  // namespace rip
