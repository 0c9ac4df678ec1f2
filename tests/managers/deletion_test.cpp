// Deleting what is in use, and what becomes of edits that can't be saved.
#include <sys/resource.h>

#include <csignal>

#include "tests/managers/office.h"

namespace rip {
namespace {

using Deletion = Office;

// The same question guards both deleting a device and renaming it. Page setups refer to a device
// by name, so a new name costs them their device just as a deletion does.
TEST_F(Deletion, ADeviceAsksForItsPageSetupsAlsoWhenItIsRenamed) {
  work([&] {
    const std::string question =
        "Delete device TIFF even though used by 2 page setups (which will be deleted): Proof, "
        "Plates ?";
    op->run(DoDeviceManager);
    follow({"#TIFF", "delete"});
    EXPECT_EQ(op->answer("no"), question);
    op->click("edit");
    op->type("name", "Press");
    op->click("ok");
    EXPECT_EQ(op->answer(),
              "The names `Press' and `Printing Press' are reserved for internal use.");
    // One press of ok raised two alerts in a row; this one is answered without another click.
    EXPECT_EQ(op->answer(), "Please enter a unique device name");
    op->type("name", "Files");
    op->type("address", "here");
    op->click("ok");
    // Answering no refuses only the new name: the row stays TIFF, while the address typed in the
    // same window is taken over as "here".
    EXPECT_EQ(op->answer("no"), question);
    EXPECT_THAT(op->rows("list"), ElementsAre("TIFF|TIFF|here"));
    op->click("ok");

    // From within a page setup there is no question, only refusal. Switching the edited setup to
    // Preview does not free TIFF either; the message then points to the Device Manager.
    open_page_setup("Plates");
    follow({"devices", "delete"});
    EXPECT_THAT(op->answer(), StartsWith("Unable to delete device TIFF because it is used by"));
    follow({"cancel", "device=Preview", "devices", "#TIFF", "delete"});
    EXPECT_THAT(op->answer(), HasSubstr("Use Corvel RIP -> Device Manager to complete task."));
    op->click("select");
    // Two fields are compared as one string: the vertical resolution, 2400.00, and directly behind
    // it the name of the style.
    EXPECT_EQ(op->text("vertical") + op->text("style"), "2400.00CMYK separations, 1 bit");
    follow({"cancel", "cancel"});

    // This time the answer is yes, so Proof and Plates go with the old name and the list below
    // must have exactly one row.
    op->run(DoDeviceManager);
    follow({"#TIFF", "edit"});
    op->type("name", "Files");
    follow({"ok", "yes", "ok"});
    op->run(OpenPageSetupManager);
    EXPECT_THAT(op->rows("list"), ElementsAre(StartsWith("Default Page Setup|Preview|100.0|")));
    select("Default Page Setup");
    EXPECT_FALSE(op->is_enabled("delete"));
    op->click("edit");
    EXPECT_THAT(op->entries("device"), ElementsAre("Files", "Pardell Printer", "Preview"));
    follow({"cancel", "cancel"});
  });
}

TEST_F(Deletion, DevicesOutliveTheLossOfTheirList) {
  work([&] {
    const auto before = settings();
    // The loop walks a copy of the settings, so removing the files themselves does not disturb it.
    for (const auto& [file, text] : before) {
      if (text.find("/DeviceAddress") != text.npos) fs::remove(server_.dv / file);
    }
    // Without this check the test would also pass if no file held /DeviceAddress and nothing had
    // been removed.
    ASSERT_NE(settings(), before);
    op->run(DoDeviceManager);
    follow({"plugin=tiffout", "new", "type=TIFF"});
    op->type("name", "Second");
    follow({"ok", "ok"});
    // Saving a device list that was begun anew must not take the existing page setup files with
    // it.
    EXPECT_TRUE(settings().contains("Config/Page Setups/Plates"));
  });
}

TEST_F(Deletion, StylesCassettesAndTrapSetsInUseAreRefused) {
  server_.add_plugin("setter_plugin", "Devices/Setter");
  work([&] {
    open_page_setup("Plates");
    // Seamfold is chosen while there is no set to go with it, so ok is refused until the manager
    // has made one.
    follow({"color_options", "/TrapType=Seamfold", "ok"});
    EXPECT_THAT(op->answer(), StartsWith("Please select a valid setting for Trapping Preferences"));
    follow({"manager", "new", "ok", "delete"});
    EXPECT_THAT(op->answer(), HasSubstr("Use Output -> Seamfold Manager to complete task."));
    // Three cases for a style follow: used by the setup being edited, used by the saved setup
    // Proof, and used by neither. Only the last, RGB, is really deleted.
    follow({"ok", "ok", "styles", "delete"});
    EXPECT_THAT(op->answer(), HasSubstr("in the page setup which is being edited."));
    follow({"#Gray, 8 bits", "delete"});
    EXPECT_THAT(op->answer(), HasSubstr("referred to in page setup \"Proof\""));
    follow({"#RGB", "delete", "ok"});
    EXPECT_THAT(op->entries("style"), Not(Contains("RGB")));
    follow({"cassettes", "new"});
    op->type("/Name", "Roll");
    follow({"ok", "delete"});
    EXPECT_THAT(op->answer(), HasSubstr("Use Output -> Cassette Manager to complete task."));
    follow({"ok", "ok", "new", "device=Setter", "cassette=Roll"});
    op->choose("style", op->entries("style").at(0));
    save_as("Film");
    // Film and the changed Plates have to be saved here, since the managers opened below name them
    // in their refusals.
    op->click("ok");

    op->run(DoSeamfoldManager);
    follow({"#NewTrap", "delete"});
    EXPECT_THAT(op->answer(), HasSubstr("referred to in page setup \"Plates\""));
    // A set that Plates refers to by name can't be given another name either.
    op->click("edit");
    EXPECT_FALSE(op->is_enabled("/Name"));
    follow({"cancel", "cancel"});
    op->run(DoCassetteManager);
    // Two rows are deleted with one click, and each is refused for its own reason, so two alerts
    // come one after the other.
    op->select_rows("list", {0, 1});
    op->click("delete");
    EXPECT_EQ(op->answer(), "Can't delete current cassette for device \"Setter\"");
    EXPECT_EQ(op->answer(), "Can't delete cassette referred to in page setup \"Film\"");
    op->click("cancel");
  });
}

TEST_F(Deletion, TheDefaultPageSetupIsMadeAnewOnlyAtOk) {
  work([&] {
    open_page_setup("Default Page Setup");
    follow({"negative", "ok"});
    op->drag("list", 2, "list", 0);
    op->click("ok");
    const auto before = settings();
    // The pass with cancel comes first and must leave all three rows for the pass with ok. In
    // both, the settings on disk are unchanged until the button is pressed.
    for (const char* button : {"cancel", "ok"}) {
      op->run(OpenPageSetupManager);
      EXPECT_THAT(op->rows("list").at(0), StartsWith("Default Page Setup"));
      op->select_rows("list", {0, 1, 2});
      op->click("delete");
      EXPECT_EQ(op->answer("yes"),
                "Delete page setup Proof even though used by 1 input channel: Proof ?");
      op->answer("yes");
      EXPECT_EQ(settings(), before);
      op->click(button);
    }
    // The negative setting saved at the start is gone: after ok the default setup exists again,
    // but with fresh values.
    open_page_setup("Default Page Setup");
    EXPECT_FALSE(op->is_checked("negative"));
    follow({"cancel", "copy"});
    save_as("(x)");
    EXPECT_THAT(op->answer(), HasSubstr("Names in '()' are reserved"));
    // The refused name leaves the window open, so the next one is typed into the same field.
    op->type("text", "Default Page Setup");
    op->click("ok");
    EXPECT_EQ(op->answer("no"), "Do you wish to overwrite setup \"Default Page Setup\"?");
    follow({"ok", "yes"});
    // Overwriting replaces the default setup by its own copy, so the count stays at one.
    EXPECT_EQ(op->rows("list").size(), 1u);
    op->click("ok");
  });
}

TEST_F(Deletion, NamesThatLookLikePathsOrLikeEachOtherKeepTheirOwnFiles) {
  // The first name differs from an existing one only in case; the others hold separators, dots,
  // wildcards, a leading space or a device prefix, which can't all serve as file names unchanged.
  const Texts names = {"default page setup", "...", "../x", "/", "*", "a\\b?", " x", "%os%a"};
  work([&] {
    op->run(OpenPageSetupManager);
    for (const std::string& name : names) {
      follow({"#Proof", "copy"});
      save_as(name);
    }
    follow({"#Default Page Setup", "delete", "ok"});
  });
  work([&] {
    for (const std::string& name : names) {
      // If two names shared a file, or a name led outside the folder, its job would find no setup
      // of its own and the count of films would be off.
      print("showpage", name);
      EXPECT_EQ(take_films().size(), 1u) << name;
    }
    op->run(OpenPageSetupManager);
    for (const std::string& name : names) follow({"#" + name, "delete"});
    op->click("ok");
    const auto before = settings();
    op->run(DoDeviceManager);
    follow({"new", "type=TIFF"});
    // This name differs from TIFF only in case; deleting it must leave the files of TIFF alone.
    op->type("name", "tiff");
    follow({"ok", "ok"});
    op->run(DoDeviceManager);
    follow({"#tiff", "delete", "ok"});
    // The map is not const because the lookup below uses operator[]: a missing file then reads as
    // empty text and fails the comparison.
    auto after = settings();
    for (const auto& [file, text] : before) EXPECT_TRUE(after[file] == text) << file;
  });
  EXPECT_EQ(server_.files("Config/Page Setups").size(), 2u);
}

TEST_F(Deletion, APageSetupInErrorIsListedAndCanOnlyBeDeleted) {
  // A run with nothing to do comes first, so the broken file is added to settings that already
  // exist.
  work([] {});
  server_.dv.write("Config/Page Setups/Broken", "/PageSetup << nonsense");
  work([&] {
    op->run(OpenPageSetupManager);
    EXPECT_THAT(op->answer(), StartsWith("Corrupt File"));
    op->click("cancel");
    op->run(PrintFile);
    EXPECT_THAT(op->entries("extra"), Not(Contains("Broken")));
    op->choose_files({});
    op->run(PrintCalibration);
    EXPECT_THAT(op->rows("page_setups"), Not(Contains("Broken")));
    op->click("cancel");
    op->run(OpenPageSetupManager);
    select("Broken");
    // The expectation holds only if both buttons are disabled.
    EXPECT_FALSE(op->is_enabled("edit") || op->is_enabled("copy"));
    follow({"delete", "ok"});
    EXPECT_FALSE(settings().contains("Config/Page Setups/Broken"));
  });
}

TEST_F(Deletion, ASaveThatFailsKeepsTheWindowsChangesAndTheOldFile) {
  server_.add_plugin("setter_plugin", "Devices/Setter");
  // Each entry makes one change and stops with the manager still open, so that the ok in the loop
  // below is what saves it.
  const std::pair<void (*)(), Texts> edits[] = {
      {OpenPageSetupManager, {"#Plates", "edit", "mirror", "ok"}},
      {DoSeparationsManager, {"device=TIFF", "#RGB", "delete"}},
      {DoCassetteManager, {"units=meters"}},
      {RunMediaManager, {"/CutAfterJob"}},
      {DoEdgewardManager, {"new", "ok"}},
      {DoRenderingIntentManager, {"#Saturation", "delete"}},
      {DoDeviceManager, {"plugin=setter_plugin", "#Setter", "delete"}},
  };
  work([&] {
    // Exceeding the file size limit raises SIGXFSZ, which by default ends the process. Ignored, it
    // lets the write fail with an error that the program can report.
    std::signal(SIGXFSZ, SIG_IGN);
    auto limit_files = [](rlim_t bytes) {
      // Only the soft limit is lowered; the hard one stays infinite, so the limit can be raised
      // again afterwards.
      const rlimit limit = {bytes, RLIM_INFINITY};
      setrlimit(RLIMIT_FSIZE, &limit);
    };
    for (const auto& [command, steps] : edits) {
      op->run(command);
      // The media window is changed before the first ok too. The second click on /CutAfterJob then
      // differs from what that ok saved.
      if (command == RunMediaManager) follow(steps);
      op->click("ok");  // so that there is an old file
      op->run(command);
      follow(steps);
      const std::string title = op->title();
      const auto before = settings();
      limit_files(4);
      op->click("ok");
      int alerts = 0;
      for (; op->has_alert(); ++alerts) op->answer();
      // The limit is lifted before anything else is written, the test's own messages included.
      limit_files(RLIM_INFINITY);
      EXPECT_GT(alerts, 0) << title;
      // The window must still be open, or the ok below would go to another one; hence ASSERT.
      ASSERT_EQ(op->title(), title);
      EXPECT_EQ(settings(), before) << title;
      // Nothing is entered again before this second ok, so a changed file proves that the window
      // kept its edits.
      op->click("ok");
      EXPECT_NE(settings(), before) << title;
    }
  });
}

}  // namespace
}  // namespace rip
