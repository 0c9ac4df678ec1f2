// From the windows to the colours of a page: calibration, profiles, colour setups and trapping.
#include "framework/resource_paths.h"
#include "tests/calibration/judge.h"
#include "tests/managers/office.h"

namespace rip {
namespace {

using testing::UnorderedElementsAre;

// Drives the program's windows by the names of their controls and judges a choice by the ink it
// puts on film. A test hands its steps to work(); there op clicks, types and answers, and print()
// with take_films() or ink_of() gives the ink as a share from 0 to 1. The share is often put
// through printed(), the gain of an imagined press, to see whether a calibration cancels it. Steps
// build on each other: sets, profiles and page setups made early in a test are named, renamed or
// deleted later in it.
class Colour : public Office {
 protected:
  // The gain is nought at 0 and 100 and largest in the middle: 50 gives 50 + 0.72 * 50 * 0.5 = 68.
  // Typed in as readings, such values ask for a film whose printed() is the wanted tint; for 50
  // that film has about 34 %.
  static double printed(double percent) { return percent + 0.72 * percent * (1 - percent / 100); }

  // The colour fills the whole page, so the film's ink is the tint itself. Only the first film is
  // looked at, and at(0) throws if the job left none.
  double ink_of(const std::string& colour) {
    print(colour + " clippath fill showpage", "Proof");
    return take_films().at(0).ink();
  }
  // Leaves the manager open at these sets, so the caller goes on inside it and has to close it.
  void open_gray_sets() {
    op->run(OpenCalibrationManager);
    follow({"device=TIFF", "space=Monochrome"});
  }
  // The steps choose the use and the device before ok. Installing is the work of a job, so
  // finish_jobs() must come before another window can offer the profile.
  void install(const std::string& file, const Texts& steps) {
    op->run(DoInstallIccProfile);
    op->choose_files({file});
    follow(steps);
    op->click("ok");
    finish_jobs();
  }
};

TEST_F(Colour, TypedReadingsChangeATintAsTheGraphSays) {
  work([&] {
    op->run(PrintCalibration);
    EXPECT_FALSE(op->is_enabled("uncalibrated"));
    select("Proof", "page_setups");
    EXPECT_FALSE(op->is_enabled("calibrated") || op->is_enabled("uncalibrated_press"));
    // The start alone goes past the end value first, which brings up the refusal. With both at 300
    // the range holds a single value, hence the one film.
    op->enter("/StartVal", "300");
    op->click("uncalibrated");
    EXPECT_THAT(op->answer(), HasSubstr("start value must be less than or equal"));
    op->enter("/EndVal", "300");
    look_at("print_target");
    op->click("uncalibrated");
    finish_jobs();
    EXPECT_EQ(take_films().size(), 1u);

    open_gray_sets();
    // A new set begins with readings filled in; clear empties them so that there are gaps to
    // complain about.
    follow({"new", "clear"});
    // The patches run from 100 % down in steps of five.
    for (const int tint : {100, 75, 50, 35, 25, 0}) {
      // Patch 1 is 100 % and patch 21 is 0 %, so 75 goes to patch 21 - 15 = 6. The tints must be
      // multiples of five, as the division drops any remainder.
      op->enter("patch" + std::to_string(21 - tint / 5), std::to_string(printed(tint)));
    }
    look_at("calibration_gaps");
    op->click("ok");
    EXPECT_THAT(op->answer(), testing::EndsWith(", or use Extrapolate."));
    EXPECT_EQ(op->focused(), "patch2");
    op->click("extrapolate");
    // The reading at 75 % is 88.5, so 60 at 95 % would make the curve fall. The 98 typed next lies
    // between 88.5 and 100 again.
    op->enter("patch2", "60");
    op->click("ok");
    EXPECT_THAT(op->answer(), HasSubstr("not monotonic"));
    op->enter("patch2", "98");
    follow({"match_resolution", "ok"});
    EXPECT_EQ(op->answer(), "Please enter a name containing some visible characters.");
    op->type("name", "Film (a/b) 5% ü");
    // The set is now stored for 300 x 300, and the question about Proof's 72 x 72 further down
    // depends on that.
    op->choose("vertical", "300.00");
    EXPECT_THAT(op->answer(), StartsWith("Changing the selection criteria may invalidate"));
    op->click("ok");
    EXPECT_THAT(op->rows("list"),
                ElementsAre("Film (a/b) 5% ü|300.0x300.0|(Any)|(Any)|(n/a)|Y|Linear|E"));
    EXPECT_FALSE(op->is_enabled("edit_calibrated"));
    op->click("ok");

    open_page_setup("Proof");
    // Inside a page setup this list serves for choosing and editing; deletion is refused both
    // before and after the set is selected.
    follow({"calibrations", "#Film (a/b) 5% ü", "delete"});
    EXPECT_THAT(op->answer(), HasSubstr("Use Output -> Calibration Manager to complete task."));
    follow({"select", "ok"});
    EXPECT_THAT(op->answer("no"), HasSubstr("resolution '300.0x300.0' does not match '72.0x72.0'"));
    follow({"calibrations", "delete"});
    EXPECT_THAT(op->answer(), StartsWith("Unable to delete calibration Film"));
    // The no has kept the page setup open, so the set can be edited from here until it matches 72
    // x 72. The oks then close one window after another.
    follow({"edit", "match_resolution", "ok", "ok", "ok", "ok"});
    // By the readings a film of 34 % prints as 50, so about 0.34 is expected here instead of 0.5.
    EXPECT_NEAR(printed(100 * ink_of("0.5 setgray")), 50, 1);

    // Its page setup goes with it to another name, and not to a new set that takes the old one. So
    // does what the next new page setup begins with.
    open_gray_sets();
    follow({"#Film (a/b) 5% ü", "edit"});
    op->type("name", "Film");
    follow({"ok", "new"});
    op->type("name", "Film (a/b) 5% ü");
    follow({"ok", "ok"});
    EXPECT_NEAR(printed(100 * ink_of("0.5 setgray")), 50, 1);
    EXPECT_THAT(server_.dv.read("Config/Devices/DevPrefs/TIFF"),
                HasSubstr("/CalibrationSet (Film)"));

    open_gray_sets();
    follow({"#Film", "delete"});
    // The question names the page setups that lose their calibration. Proof then prints without
    // compensation, and 0.5 comes out as 0.5.
    EXPECT_THAT(op->answer("yes"),
                HasSubstr("(for which calibration will be set to None): Proof ?"));
    op->click("ok");
    EXPECT_NEAR(ink_of("0.5 setgray"), 0.5, 0.01);
  });
}

TEST_F(Colour, ACopyOfASetFollowsTheDriftThatACalibratedTargetShows) {
  work([&] {
    // Serves for two sets, so it clears first; otherwise readings already in the window would mix
    // with the typed ones. Extrapolate fills the patches between, without which ok is refused.
    auto type_gain = [&] {
      op->click("clear");
      for (const int tint : {100, 75, 50, 35, 25, 10, 0}) {
        op->enter("patch" + std::to_string(21 - tint / 5), std::to_string(printed(tint)));
      }
      op->click("extrapolate");
    };
    open_gray_sets();
    op->click("new");
    op->type("name", "Monday");
    type_gain();
    follow({"ok", "ok"});

    // An update of the program or a copy of the data folder gives the same profile a new time.
    const fs::path profile = server_.dv / "Config/Profiles/Gray/Linear";
    fs::last_write_time(profile, fs::last_write_time(profile) + std::chrono::hours(1));
    open_page_setup("Proof");
    follow({"calibrations", "#Monday", "copy", "edit_calibrated"});
    EXPECT_EQ(op->title(), "Edit calibrated target for TIFF");
    // A calibrated target should print true, so this window begins with 50 for the 50 % patch and
    // not with the 68 of Monday's readings.
    EXPECT_NEAR(std::stod(op->text("patch11")), 50, 0.1);
    op->type("name", "Friday");
    type_gain();
    follow({"ok", "select", "ok", "ok"});
    // The second gain was read from a target already corrected for the first, so the film has to
    // undo both: about 22 % becomes 34 after one gain and 50 after two.
    EXPECT_NEAR(printed(printed(100 * ink_of("0.5 setgray"))), 50, 2);

    // A PostScript comment changes the bytes but not the meaning. Unlike the new time above, that
    // is enough to bring up the question.
    server_.dv.write("Config/Profiles/Gray/Linear",
                     server_.dv.read("Config/Profiles/Gray/Linear") + "% another\n");
    open_gray_sets();
    follow({"#Friday", "edit"});
    EXPECT_THAT(op->answer("no"), HasSubstr("appears to have changed"));
    follow({"cancel", "cancel"});
  });
}

TEST_F(Colour, DevicesProfilesAndSetupsWithOddNamesWorkOrAreRefused) {
  // Slash, backslash, parentheses and percent sign mean something in paths or in PostScript:
  // unescaped, they could split a path, end a string or begin a comment. The ü lies outside ASCII.
  const std::string device = "a/b (5%) ü\\";
  work([&] {
    // Two dots name the parent folder. The window stays open after the refusal, so the caller can
    // type another name into the same field.
    auto refuses_dots = [&](const char* field) {
      op->type(field, "..");
      op->click("ok");
      EXPECT_THAT(op->answer(), testing::EndsWith("No file can have it"));
    };
    op->run(DoDeviceManager);
    follow({"plugin=tiffout", "new", "type=TIFF"});
    refuses_dots("name");
    op->type("name", "T*");
    op->click("ok");
    EXPECT_THAT(op->answer(), HasSubstr("must not contain"));
    op->type("name", device);
    follow({"ok", "ok"});
    // The asterisk comes second, so that everything named after the device already exists when the
    // things named * are deleted.
    for (const std::string& name : Texts{device, "*"}) {
      SCOPED_TRACE(name);
      op->run(DoInstallIccProfile);
      op->choose_files({kPress});
      follow({"/InterpretAs", "/ProfileBox", "/ProfileForDevice=" + device});
      refuses_dots("/Name");
      op->type("/Name", name);
      op->click("ok");
      finish_jobs();

      op->run(OpenPageSetupManager);
      follow({"#Proof", "copy", "device=" + device});
      const Texts styles = op->entries("style");
      // The entry is found by how it begins and then chosen by its full text. The iterator points
      // into styles, which therefore has to stay alive.
      const auto style = std::ranges::find_if(
          styles, [](const std::string& one) { return one.starts_with("CMYK Composite"); });
      // A failed ASSERT leaves only this lambda, which is enough to keep the next line from
      // reading through the end iterator.
      ASSERT_NE(style, styles.end()) << testing::PrintToString(styles);
      follow({"style=" + *style, "color_setups", "new", "ICC"});
      // The profile was installed for two uses, so the same name can be chosen here both for CMYK
      // images and as the output profile.
      follow({"/InterpretCMYKImage=" + name, "/Profile=" + name, "intent=(ICC Auto Switching)"});
      op->click("ok");
      refuses_dots("text");
      op->type("text", name);
      follow({"ok", "select", "calibrations", "new"});
      op->type("name", name);
      follow({"profile=" + name, "ok", "select"});
      save_as(name);
      op->click("ok");
      print("0 0 1 setrgbcolor clippath fill showpage", name);
      EXPECT_EQ(take_films().size(), 1u) << said();
      op->run(DoExportColorSetup);
      follow({"choice=" + device, "#" + name, "ok"});
      finish_jobs();
      ASSERT_THAT(said(), Not(HasSubstr("Error")));
    }

    // As a pattern it would take the other's files along.
    op->run(DoColorSetupManager);
    follow({"device=" + device, "space=CMYK", "#*", "delete", "yes", "ok"});
    op->run(OpenCalibrationManager);
    follow({"device=" + device, "space=CMYK", "#*", "delete", "yes", "ok"});
    // The colour setup and the calibration set had to go first, because a profile that one of them
    // names cannot be uninstalled.
    op->run(DoUninstallIccProfiles);
    select("*", "profiles");
    follow({"uninstall", "yes"});
    // The profile named after the device is left, and the page setup of that name must still
    // print.
    EXPECT_EQ(op->rows("profiles").size(), 1u);
    op->click("cancel");
    print("0 0 1 setrgbcolor clippath fill showpage", device);
    EXPECT_EQ(take_films().size(), 1u) << said();
  });
}

TEST_F(Colour, ATargetMayHave36PatchesInAChannel) {
  // Puts a gray target with this many patches into the data folder. It is read when new is
  // clicked, so it can be exchanged while the manager is open. There must be at least two patches,
  // because the colours divide by one less.
  auto deliver_target = [&](int patches) {
    std::string names, colours;
    for (int patch = 0; patch < patches; ++patch) {
      names += "(P" + std::to_string(patch + 1) + ") ";
      // Gray 0 is full ink and gray 1 is none, so the first patch shows 100.00 and the last 0.00.
      // The divisor is a double, since whole numbers would give 0 for all patches but the last.
      colours += std::to_string(patch / (patches - 1.0)) + " ";
    }
    // Repeats one value for each patch, because these arrays must be as long as those of the names
    // and colours.
    auto each = [&](const std::string& key, const std::string& value) {
      std::string text = key + " [";
      for (int patch = 0; patch < patches; ++patch) text += value + " ";
      return text + "]\n";
    };
    server_.dv.write("Config/Targets/DeviceGray",
                     "/Target << /TargetName (Long) /PatchColorSpace /DeviceGray /NumberOfPages 1 "
                     "/PageWidth 99 /PageHeight 99 /PageReferenceName [(a) (b) (c)] "
                     "/PageReferenceX [0 0 9] /PageReferenceY [0 9 9] /NumberOfPatches " +
                         std::to_string(patches) + " /PatchName [" + names + "] /PatchColor [" +
                         colours + "]\n" + each("/PatchPage", "1") + each("/PatchWidth", "9") +
                         each("/PatchHeight", "9") + each("/PatchOriginX", "9") +
                         each("/PatchOriginY", "9") + each("/PatchColorant", "(Gray)") + ">>\n");
  };
  work([&] {
    deliver_target(36);
    open_gray_sets();
    op->click("new");
    EXPECT_EQ(op->text("patch1") + " " + op->text("patch36"), "100.00 0.00");
    look_at("calibration_36");
    op->click("cancel");
    deliver_target(40);
    op->click("new");
    // With too many patches none are shown, rather than the first 36.
    EXPECT_EQ(op->answer(), "Too many patches in the target for this channel");
    EXPECT_FALSE(op->is_visible("patch1"));
    follow({"cancel", "cancel"});
  });
}

TEST_F(Colour, ImportedReadingsAreRepairedAndChannelsAddedAndCopied) {
  std::string file =
      "#Device: TIFF\n#Profile: Linear\n#Target: CMYK 21 steps\n#Colorants: 1\n#Colorant: Magenta\n"
      "#Measurement System: Plus Dot\n#Filter: Visual\n#Readings: 21\n";
  for (int tint = 100; tint >= 0; tint -= 5) {
    // One reading is spoilt: 90 at 50 % stands above the 72.8 at 55 %, so the curve falls there.
    // The middle between its neighbours, 72.8 and 62.8, is 67.8, which the pattern for the
    // proposal below allows.
    file +=
        "M" + std::to_string(tint) + "," + std::to_string(tint == 50 ? 90 : printed(tint)) + "\n";
  }
  fs::create_directory(server_.dv / "caldata");
  work([&] {
    op->run(OpenCalibrationManager);
    follow({"device=TIFF", "space=CMYK", "new"});
    op->type("name", "Plates");
    server_.dv.write("caldata/import", "nonsense\n");
    op->click("import");
    // One failed import gives two messages, and both must be answered before the next step. The
    // window stays open for the second attempt.
    EXPECT_EQ(op->answer(), "Import data contains unknown tag at line 1: nonsense");
    EXPECT_EQ(op->answer(), "Unable to import data from file 'caldata/import'");
    server_.dv.write("caldata/import", file);
    op->click("import");
    EXPECT_THAT(op->rows("list"), ElementsAre("Cyan|(No Change)", "Magenta|Magenta",
                                              "Yellow|(No Change)", "Black|(No Change)"));
    look_at("import_measurements");
    op->click("ok");
    EXPECT_THAT(op->answer("yes"),
                testing::ContainsRegex("proposed:\n\tM50: 90 -> 6[78][.0-9]*\n\nDo"));
    // Takes magenta's repaired readings over into the channel being edited. Patch 11 then shows
    // about 68 and not the 90 of the file, and cyan is compensated like magenta at the end.
    op->click("copy");
    look_at("channel_selection");
    follow({"entry=Magenta", "ok"});
    EXPECT_NEAR(std::stod(op->text("patch11")), 68, 0.3);
    follow({"system=StatusT", "add", "entry=(Other colors in job)", "ok", "add"});
    EXPECT_THAT(op->answer(), StartsWith("Calibration set already includes all"));
    follow({"delete", "ok"});
    EXPECT_EQ(op->answer("yes"),
              "You haven't viewed the following channels: Magenta, Yellow\nFinish editing anyway?");
    follow({"copy", "ok"});

    open_page_setup("Plates");
    // The copy got ~[1] because the name Plates was taken. It is the one chosen here, so the films
    // show whether the curves were copied too.
    follow({"vertical=600.00", "horizontal=600.00", "calibration=Plates~[1]", "ok", "ok"});
    print("0.5 0.5 0.5 0 setcmykcolor clippath fill showpage", "Plates");
    const std::vector<Film> films = take_films();
    // Black is 0 in this colour and leaves no film. Cyan and magenta come down to about 0.34,
    // while yellow, which had no readings, keeps its 0.5.
    ASSERT_EQ(films.size(), 3u);
    EXPECT_NEAR(printed(100 * films[0].ink()), 50, 2.5);
    EXPECT_NEAR(printed(100 * films[1].ink()), 50, 2.5);
    EXPECT_NEAR(films[2].ink(), 0.5, 0.02);
  });
}

TEST_F(Colour, CurvesOfThePressAndOfTonesReachThePlates) {
  server_.set("Page Setups/Plates", "/HWResolution [600 600]");
  work([&] {
    // Gives percent, where ink_of() gives a share, so the result can go straight into printed().
    auto cyan_of = [&](const std::string& tint) {
      print(tint + " 0 0 0 setcmykcolor clippath fill showpage", "Plates");
      return 100 * take_films().at(0).ink();
    };
    // Each call changes one choice in the same page setup and leaves the earlier ones standing, so
    // the order of the calls below matters.
    auto cyan_through = [&](const Texts& choices) {
      open_page_setup("Plates");
      follow(choices);
      follow({"ok", "ok"});
      return cyan_of("0.5");
    };
    op->run(OpenCalibrationManager);
    for (const std::string owner : {"Printing Press", "Tone Curves"}) {
      follow({"device=" + owner, "space=CMYK", "new", "clear"});
      EXPECT_EQ(op->is_enabled("import"), owner == "Printing Press");
      op->type("name", "Gains");
      for (const int tint : {80, 40}) {  // the two of which every press knows the gain
        // 80 goes to patch 5 as 91.5 and 40 to patch 13 as 57.3; extrapolate has to make the whole
        // curve from these two.
        op->enter("patch" + std::to_string(21 - tint / 5), std::to_string(printed(tint)));
      }
      follow({"extrapolate", "smooth"});
      EXPECT_FALSE(op->is_enabled("smooth"));
      follow({"ok", "yes"});
    }
    op->click("ok");
    // With the actual press alone its gain is undone: 50 needs about 34 on the plate, and 10 needs
    // about 6.
    EXPECT_NEAR(printed(cyan_through({"actual_press=Gains"})), 50, 3);
    EXPECT_NEAR(printed(cyan_of("0.1")), 10, 3);
    // The actual press is still set. The intended one asks for 68 in print, which the actual one
    // makes from a plate of 50, so the two gains cancel out.
    EXPECT_NEAR(cyan_through({"intended_press=Gains"}), 50, 3);
    // A tone curve is a wanted change and is not undone. The presses still cancel each other, so
    // 50 moves towards 68, well beyond the 10 asked for.
    EXPECT_GT(std::abs(cyan_through({"tone_curves=Gains"}) - 50), 10);
  });
}

// Such choices as no window offers are written by hand: the press's colours for a proof, a device's
// for plates.
TEST_F(Colour, OkInThePageSetupWindowKeepsWhatPrints) {
  const std::string gains = "/ActualDotGainGroup (Default) /ActualDotGain (Gains)";
  // The keys are laid over the factory page setup, and color_setup is the text that the window
  // must show for them.
  struct Case {
    const char *name, *color_setup;
    std::string keys;
  };
  const Case cases[] = {
      {"Proof", "Of Press",
       "/CSSID 4 /RequiresUCRTrap true /TCMSSetup (Of Press) /TCMSDevice (Press)"},
      {"Plates", "Of TIFF", "/TCMSSetup (Of TIFF) /TCMSDevice (TIFF)"},
      {"Plates", "Of Press",
       "/TCMSSetup (Of Press) /TCMSDevice (Press) /IntendedDotGainGroup (Default) "
       "/IntendedDotGain (Gains)"},
      {"Proof", "(None)", "/CSSID 4 /RequiresUCRTrap true " + gains},
      {"Proof", "(None)", "/RequiresUCRTrap true /OverprintBlack true"},
  };
  work([&] {
    for (const std::string owner : {"Press", "TIFF"}) {
      const std::string folder = "Config/Devices/DevTCMS/" + owner;
      fs::create_directories(server_.dv / folder);
      // The raw string begins with the parenthesis that closes the setup's name. Its backslashes
      // reach the file as they are, so that \(None\) there is a PostScript string with parentheses
      // in its text.
      server_.dv.write(folder + "/DeviceCMYK",
                       "/TCMS [ << /Type (ICC) /SetupName (Of " + owner + R"()
      /SetPageToSourceWhite false /ColorAdjustments (Type B) /Emulating (\(None\))
      /InterpretCMYKImage (\(None\)) /InterpretCMYKOther (\(None\)) /InterpretRGB (\(None\))
      /Lighting (Graphic Arts D50) /Profile (Offset) /Picture () /Logo () /Vignette ()
      /NamedColor () /Other () /PreserveBlack true /OverrideColorManagement true >> ])");
    }
    // Two of the cases name Gains, so the set must exist before their windows open. Its curve does
    // not matter here, and the two ends are enough for extrapolate.
    op->run(OpenCalibrationManager);
    follow({"device=Printing Press", "space=CMYK", "new", "clear"});
    op->type("name", "Gains");
    op->enter("patch1", "100");
    op->enter("patch21", "0");
    follow({"extrapolate", "ok", "yes", "ok"});
    for (const Case& one : cases) {
      const std::string file = "Config/Page Setups/" + std::string(one.name);
      const std::string before = Server::changed(
          server_.dv.read("Config/Factory Settings/Page Setups/" + std::string(one.name)),
          one.keys);
      server_.dv.write(file, before);
      for (const Texts& steps : {Texts(), Texts{"device=Preview", "device=TIFF"}}) {
        // Whoever comes back to a device stores this name where there was none.
        if (!steps.empty() && one.color_setup == std::string("(None)")) continue;
        open_page_setup(one.name);
        EXPECT_EQ(op->text("color"), one.color_setup);
        follow(steps);
        follow({"ok", "ok"});
        // The whole text is compared, so a key that the window adds, drops or moves counts as a
        // change even if the page would print the same.
        EXPECT_EQ(server_.dv.read(file), before) << one.keys << testing::PrintToString(steps);
      }
    }
  });
}

TEST_F(Colour, ADeviceLinkNeedsNoOutputProfile) {
  // Little CMS's linkicc joins both profiles into one table. A page then goes from RGB straight to
  // the press's CMYK, and no output profile is left to apply.
  shell(server_.dv, "linkicc -r2.1 -t0 -n17 -o Link.icc " + kSrgb + " " + kPress);
  work([&] {
    open_page_setup("Proof");
    follow({"style=CMYK", "ok", "ok"});
    const double plain = ink_of("0 0 1 setrgbcolor");
    install(server_.dv / "Link.icc", {"/DeviceLink", "/ProfileForDevice=TIFF"});
    const fs::path link = FindResourceFile("DeviceLinkRGB/TIFF/Link");
    // This name has 27 characters, and 32 with the five of the mark that the list puts before
    // Link.
    fs::copy_file(link, link.parent_path() / "Press 2024 coated link 300a");
    open_page_setup("Proof");
    follow({"color_setups", "new", "ICC"});
    // A setup could hold only a part of the other's name.
    EXPECT_THAT(op->entries("/InterpretRGB"), ElementsAre("(None)", "<->  Link"));
    follow({"/InterpretRGB=<->  Link", "/Profile=(None)"});
    EXPECT_TRUE(op->is_checked("/SetPageToSourceWhite"));
    save_as("Linked");
    follow({"select", "ok", "ok"});
    EXPECT_GT(std::abs(ink_of("0 0 1 setrgbcolor") - plain), 0.02);
  });
}

TEST_F(Colour, ProfilesInAColourSetupChangeAPageAndStayWhileItIsThere) {
  const std::string press = "ISOcoated_v2_300_bas", setup = "Coated (a/b) 5% ü";
  const std::string sky = "0 0 1 setrgbcolor";
  // An ICC header has 128 bytes, so a thousand letters are not refused for being too short but for
  // what they contain.
  server_.dv.write("junk.icc", std::string(1000, 'x'));
  work([&] {
    open_page_setup("Proof");
    follow({"style=CMYK", "ok", "ok"});
    const double plain = ink_of(sky);
    op->run(DoInstallIccProfile);
    op->choose_files({server_.dv / "junk.icc"});
    EXPECT_THAT(op->answer(), HasSubstr("not an ICC profile"));
    install(kSrgb, {"/InterpretAs"});
    install(kPress, {"/ProfileBox", "/ProfileForDevice=TIFF"});

    open_page_setup("Proof");
    // The first ok comes before an output profile is chosen and the second before an intent, so
    // each brings its own refusal.
    follow({"color_setups", "new", "ICC", "/InterpretRGB=sRGB", "ok"});
    EXPECT_THAT(op->answer(), testing::EndsWith("Profile type: ICC Output Profile"));
    follow({"/Profile=" + press, "ok"});
    EXPECT_THAT(op->answer(), StartsWith("Please select an entry for \"ICC Rendering Intents\""));
    op->choose("intent", "(ICC Auto Switching)");
    save_as(setup);
    op->click("delete");
    EXPECT_THAT(op->answer(), HasSubstr("Use Color -> Color Setup Manager to complete task."));
    follow({"select", "ok", "ok"});
    EXPECT_GT(std::abs(ink_of(sky) - plain), 0.02);

    // Checks that both profiles are listed before it tries to remove them. On the second call this
    // also shows that the refused attempt took neither away.
    auto uninstall = [&] {
      op->run(DoUninstallIccProfiles);
      EXPECT_THAT(op->rows("profiles"), ElementsAre(press, "sRGB"));
      op->select_rows("profiles", {0, 1});
      look_at("uninstall_icc");
      follow({"uninstall", "yes"});
    };
    uninstall();
    EXPECT_EQ(op->answer(), "Unable to uninstall the profile '" + press +
                                "' because it is used by the color setup '" + setup + "'");
    follow({"ok", "cancel"});
    op->run(DoColorSetupManager);
    follow({"device=TIFF", "space=CMYK", "#" + setup, "delete"});
    EXPECT_THAT(op->answer("yes"),
                HasSubstr("(for which color setup will be set to None): Proof ?"));
    op->click("ok");
    uninstall();
    EXPECT_THAT(op->rows("profiles"), IsEmpty());
    op->click("cancel");
    // Compared exactly: once the setup is gone, the page must take the same way as at the
    // beginning.
    EXPECT_EQ(ink_of(sky), plain);
  });
}

TEST_F(Colour, AProfileStaysForPagesAndSetsAndOneThatIsLostCanBeReplaced) {
  const std::string press = "ISOcoated_v2_300_bas";
  work([&] {
    install(kPress, {"/ProfileBox", "/ProfileForDevice=TIFF"});
    // Tries to uninstall, returns the answer and closes the window, so it can be called again for
    // the next user of the profile.
    auto refusal = [&] {
      op->run(DoUninstallIccProfiles);
      select(press, "profiles");
      follow({"uninstall", "yes"});
      const std::string answer = op->answer();
      op->click("cancel");
      return answer;
    };
    open_page_setup("Proof");
    follow({"style=CMYK", "calibration=(" + press + ")", "ok", "ok"});
    EXPECT_THAT(refusal(), testing::EndsWith("used by the page setup 'Proof'"));
    op->run(OpenCalibrationManager);
    follow({"device=TIFF", "space=CMYK", "new", "profile=" + press});
    op->type("name", "Coated");
    follow({"ok", "ok"});
    // Proof still names the profile, yet the answer speaks of the set, so a set is reported before
    // a page setup.
    EXPECT_THAT(refusal(), testing::EndsWith("used by the calibration set 'Coated'"));

    const std::string profile = FormatProfilePath("DeviceCMYK", "TIFF", press, false);
    // Deleting the file directly avoids the refusal and leaves the set with a profile that cannot
    // be read. Its window must still open, with ok off until another profile is chosen.
    ASSERT_TRUE(fs::remove(FindResourceFile(profile)));
    op->run(OpenCalibrationManager);
    follow({"device=TIFF", "space=CMYK", "#Coated", "edit"});
    EXPECT_THAT(op->answer(), StartsWith("Error reading profile"));
    EXPECT_FALSE(op->is_enabled("ok"));
    follow({"profile=Linear", "ok", "ok"});
  });
}

TEST_F(Colour, AProfileTakesAnothersPlaceOnlyAfterAQuestion) {
  // Two papers, whose names differ only behind what a name has room for.
  const std::string name = "Inkjet proof paper, semimatt, 2";
  for (const char* weight : {"25 g", "85 g"}) {
    // The common part has 31 characters. Cut to that length, the names for 225 g and 285 g both
    // end in the same 2.
    fs::copy_file(kPress, server_.dv / (name + weight + ".icc"));
  }
  work([&] {
    // Does not wait for the job as install() does, so a second request can meet one that is still
    // pending.
    auto ask_to_install = [&](const std::string& weight, const std::string& use) {
      op->run(DoInstallIccProfile);
      op->choose_files({server_.dv / (name + weight + ".icc")});
      follow({use, "ok"});
    };
    // The first still waits for the interpreter when the second comes.
    ask_to_install("25 g", "/EmulationCheck");
    ask_to_install("85 g", "/EmulationCheck");
    EXPECT_THAT(op->answer("no"), HasSubstr(name));
    EXPECT_EQ(op->focused(), "/Name");
    op->enter("/Name", "Heavy");
    op->click("ok");
    finish_jobs();
    // The first profile is in place by now and no longer waiting; the question must come in this
    // case too.
    ask_to_install("85 g", "/EmulationCheck");
    EXPECT_THAT(op->answer("no"), HasSubstr(name));
    // Another use takes nothing away.
    follow({"/EmulationCheck", "/InterpretAs", "ok"});
    finish_jobs();
    op->run(DoUninstallIccProfiles);
    // The shared name is listed once, although it was installed for two uses.
    EXPECT_THAT(op->rows("profiles"), UnorderedElementsAre("Heavy", name));
    op->click("cancel");
  });
}

TEST_F(Colour, ANewIntentStyleIsOfferedInTheFullFormAndExported) {
  work([&] {
    op->run(DoRenderingIntentManager);
    op->click("new");
    // Saturation is one of the four standard ICC intents, and its name is already taken here.
    op->type("/RenderingIntentName", "Saturation");
    op->click("ok");
    EXPECT_THAT(op->answer(), StartsWith("Please enter a unique name"));
    op->type("/RenderingIntentName", "Lean");
    follow({"/RenderingIntentStyle=Relative Colorimetric", "/MaximumInk=260", "ok", "ok"});
    install(kSrgb, {"/InterpretAs"});
    install(kPress, {"/ProfileBox", "/ProfileForDevice=TIFF"});

    op->run(DoColorSetupManager);
    follow({"device=TIFF", "space=CMYK", "new", "TFCS", "/InterpretRGB=sRGB",
            "/Profile=ISOcoated_v2_300_bas", "/Picture=Lean", "/Logo=Lean", "/Other=Lean"});
    save_as("Full");
    op->click("ok");
    op->run(DoExportColorSetup);
    follow({"choice=TIFF", "#Full", "ok"});
    finish_jobs();
    EXPECT_THAT(server_.files("Export/Full"), Contains("Picture")) << said();
  });
}

TEST_F(Colour, FoldersForTrapsAreStoredByTheirNamesInTheDataFolder) {
  work([&] {
    open_page_setup("Plates");
    follow({"color_options", "/TrapType=Edgeward", "configure", "/TrapFinalFolder.browse"});
    op->choose_files({server_.dv / "Config"});
    // The chosen folder lies inside the data folder, so only the part below it is stored, which
    // still holds if the data folder is moved.
    EXPECT_EQ(op->text("/TrapFinalFolder"), "Config/");
    follow({"cancel", "cancel", "cancel", "cancel"});
  });
}

TEST_F(Colour, ATrapSetMadeFromColorOptionsTrapsTheNextJob) {
  server_.set("Page Setups/Plates", "/HWResolution [300 300]");
  work([&] {
    // Cyan and magenta meet at x = 36 without overlapping. The sum over the films does not depend
    // on which of the two is spread into the other.
    auto ink_on_all_plates = [&] {
      print(
          "1 0 0 0 setcmykcolor 0 0 36 144 rectfill 0 1 0 0 setcmykcolor 36 0 36 144 rectfill "
          "showpage",
          "Plates");
      double sum = 0;
      for (const Film& film : take_films()) sum += film.ink();
      return sum;
    };
    const double untrapped = ink_on_all_plates();
    open_page_setup("Plates");
    follow({"color_options", "/TrapType=Seamfold", "manager", "new", "/TrapWidthUnitsName=points"});
    op->type("/Name", "Wide (a/b) 5% ü");
    op->enter("/TrapWidth", "3.6");
    follow({"ok", "ok", "ok", "ok", "ok"});
    // A trap 3.6 points wide along the whole edge covers 3.6 of 72 points, or 0.05 of the page. At
    // 300 dots per inch that is 15 dots, and the tolerance is 3.
    EXPECT_NEAR(ink_on_all_plates() - untrapped, 3.6 / 72, 0.01);
  });
}

}  // namespace
}  // namespace rip
