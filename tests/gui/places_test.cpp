// Where windows stand, and where files are.
#include "framework/dv_paths.h"
#include "framework/gui/file_selection.h"
#include "framework/gui/manager_kit.h"
#include "tests/gui/fixture.h"

namespace rip {
namespace {

// Holds what the error callback was told since the last restart(), which empties it.
std::string reported;

class Positions : public GuiTest {
 protected:
  Positions() { restart(); }

  // Plays the end of one run and the start of the next. Saving comes first, while the earlier
  // files are still set.
  void restart() {
    save_window_positions();
    reported.clear();
    set_window_position_files(
        {folder / "WindowPositions", folder / "Factory",
         [](const fwError&, std::string_view context) { reported += context; }});
  }

  // Calls share the position name "Own". The rectangle is read before the move, so a move shows
  // its effect only at the next call.
  static FxRect open_at(std::optional<FxRect> moved_to = {}) {
    FxDialogRecord dialog(layout_of("dialog \"A\" position \"Own\"\n log text"));
    FxRect opened;
    show(dialog, [&](Driver& op) {
      opened = op.window_rect();
      if (moved_to) op.move_window(*moved_to);
    });
    return opened;
  }
};

TEST_F(Positions, ComeBackAfterARestartUnlessOffTheScreen) {
  save_window_position({.rect = {1, 2, 3, 4}}, "Another");
  restart();
  const FxRect first = open_at(FxRect{40, 60, 700, 300});
  // Nothing is stored for "Own" yet, so the window opens centred, its middle at 683 give or take
  // one.
  EXPECT_NEAR(first.x + first.width / 2, 1366 / 2, 1);
  restart();
  EXPECT_EQ(open_at(FxRect{5000, 60, 700, 300}), (FxRect{40, 60, 700, 300}));
  restart();
  // The stored x of 5000 is past the screen's width of 1366. The size is kept and the window
  // centred: (1366 - 700) / 2 = 333.
  EXPECT_EQ(open_at(), (FxRect{333, 234, 700, 300}));

  FxPlacement placement;
  restore_window_position(placement, "Another");
  EXPECT_EQ(placement.rect, (FxRect{1, 2, 3, 4}));
  // The placement still holds 1, 2, 3, 4 from the call before, so an unknown name must reset it.
  restore_window_position(placement, "Unknown");
  EXPECT_EQ(placement, (FxPlacement{.size_mode = FxPlacement::kAlwaysNew}));
}

TEST_F(Positions, ADamagedFileGivesWayToTheFactorys) {
  open_at(FxRect{40, 60, 700, 300});
  restart();
  // The files change after restart() has named them, so the test relies on their being read no
  // earlier than the next opening.
  std::filesystem::rename(folder / "WindowPositions", folder / "Factory");
  folder.write("WindowPositions", "/WindowPositions << /Positions [ <<");
  EXPECT_EQ(open_at().x, 40);
  EXPECT_EQ(reported, "while loading window positions");
  EXPECT_FALSE(std::filesystem::exists(folder / "WindowPositions"));
}

TEST(Placement, WildNumbersEndOnTheFirstScreen) {
  const FxRect screens[] = {{0, 0, 1000, 800}, {1000, 0, 1000, 800}};
  const auto place = [&](FxRect rect) {
    const FxPlacement stored = {rect, FxPlacement::kAsGiven, FxPlacement::kAsGiven};
    return FxDialogPlaceWindow(stored, {0, 0, 300, 200}, {0, 0, 100, 50}, screens[0], screens);
  };
  EXPECT_EQ(place({900, 10, 400, 300}), (FxRect{900, 10, 400, 300}));
  // 1900 + 400 passes the right edge at 2000, so the window is centred on the first screen: (1000
  // - 400) / 2 = 300 and (800 - 300) / 2 = 250.
  EXPECT_EQ(place({1900, 10, 400, 300}), (FxRect{300, 250, 400, 300}));
  // The width is cut to the screen's 1000 and the height raised to 50, so y is (800 - 50) / 2 =
  // 375.
  EXPECT_EQ(place({INT32_MAX, INT32_MIN, INT32_MAX, -5}), (FxRect{0, 375, 1000, 50}));
}

TEST_F(GuiTest, SeveralFilesComeWithTheirWholeNamesAndTheExtraChoice) {
  for (const char* name : {"a (1) ü.ps", "no ending", "lat\350.ps", "lat\351.ps"})
    folder.write(name, "");
  FxSelectListDescriptor request;
  request.path = folder / "gone/file.ps";
  request.multiple = true;
  request.filters.insert(request.filters.begin(), {"Fonts (*.pfb)", "*.pfb"});
  request.filter_index = 1;
  request.extra_label = "Page Setup:";
  request.extra_entries = {"Proof", "Plates"};
  Texts names;
  drive([&] { names = FxSelectListRun(request); },
        [&](Driver& op) {
          // No extra entry is chosen yet, so the dialog stays open and moves the focus there.
          op.choose_files({"no ending"});
          EXPECT_EQ(op.focused(), "extra");
          op.choose("extra", "Plates");
          op.choose_files({"missing"});
          EXPECT_EQ(op.answer(), "The file " + folder / "missing" + " does not exist.");
          op.choose_files({"missing", "lost"});
          EXPECT_THAT(op.answer(), HasSubstr("missing is ignored."));
          EXPECT_THAT(op.answer(), HasSubstr("lost is ignored."));
          op.choose_files({"a (1) ü.ps", "no ending"});
        });
  EXPECT_THAT(names, ElementsAre(folder / "a (1) ü.ps", folder / "no ending"));
  EXPECT_EQ(request.extra_text, "Plates");
  EXPECT_EQ(request.filter_index, 1);
  EXPECT_EQ(beeps, 1);

  // The request is used again and still holds "Plates", so this run need not choose an extra
  // entry.
  drive([&] { names = FxSelectListRun(request); },
        [&](Driver& op) {
          op.focus("treeView");
          // The list may fill after the dialog opens, so the key is pressed again until a name
          // appears.
          EXPECT_TRUE(op.wait_until([&] {
            op.press("End");
            return !op.text("fileNameEdit").empty();
          }));
          // The byte \351 is é in Latin-1 but not valid UTF-8. The list shows it readably, while
          // the returned path must keep the byte.
          op.choose("older", "laté.ps");
          op.press("Return");
        });
  EXPECT_THAT(names, ElementsAre(folder / "lat\351.ps"));
}

TEST_F(GuiTest, AChooserDeletesNothingAndMakesFoldersOnlyToSaveIn) {
  folder.write("only file", "");
  for (const bool saves : {false, true}) {
    FxSelectListDescriptor request;
    request.path = folder / "";
    request.must_exist = !saves;
    request.extra_label = "Page Setup:";
    request.extra_entries = {"Cancel", "Proof"};  // names, whatever they mean
    request.extra_text = "Cancel";
    speak_german({{"Cancel", "Abbrechen"}, {"Look in:", "Suchen in:"}});
    drive([&] { FxSelectListRun(request); },
          [&](Driver& op) {
            // The entries are data and stay untranslated, although the German table has a word for
            // "Cancel"; the label is translated.
            EXPECT_EQ(op.entries("extra")[0], "Cancel");
            EXPECT_EQ(op.spoken_name("lookInLabel"), "Suchen in:");
            op.turn_wheel("extra", 1);
            EXPECT_EQ(op.text("extra"), "Cancel");
            op.focus("treeView");
            EXPECT_TRUE(op.wait_until([&] {
              op.press("End");
              return op.text("fileNameEdit") == "only file";
            }));
            op.press("Delete");
            // An unchanged title means that the Delete key opened no question.
            EXPECT_EQ(op.title(), "Select File");
            if (saves) {
              op.click("new_folder");
              op.type("made");
              op.press("Return");
            }
            op.choose_files({});
          });
    EXPECT_TRUE(std::filesystem::exists(folder / "only file"));
    EXPECT_EQ(std::filesystem::exists(folder / "made"), saves);
  }
}

TEST_F(GuiTest, TheButtonOfAFolderChoosesOneThatFits) {
  const std::string deep = folder / std::string(40, 'x');
  std::filesystem::create_directory(deep);
  std::filesystem::create_directory(folder / "near");
  std::string path = folder / "";
  FxDialogRecord dialog(layout_of("dialog \"A\"\n folder path \"Folder:\""));
  // A chosen folder gets a slash at its end, so the path to deep is one character longer than this
  // limit.
  dialog["path"].field = FxFieldOf(path, deep.size());
  show(dialog, [&](Driver& op) {
    op.click("path.browse");
    EXPECT_EQ(op.title(), "Select Folder");
    op.choose_files({deep});
    EXPECT_THAT(op.answer(), HasSubstr("too long"));
    op.click("path.browse");
    op.choose_files({"near"});
    op.click("path.browse");
    // Choosing nothing takes the folder already shown, so near/ stays as it is.
    op.choose_files({});
    EXPECT_EQ(op.text("path"), folder / "near/");
  });
  EXPECT_EQ(path, folder / "near/");
}

TEST_F(GuiTest, SettingsNameFoldersAsPostScriptDoes) {
  for (const char* name : {"dv/Work/in", "dv/%odd/in", "far/in"}) {
    std::filesystem::create_directories(folder / name);
  }
  SetDvFolder(folder / "dv/");
  EXPECT_EQ(put_dv_relative_ps_name(folder / "dv/Work/"), "Work/");
  // One folder lies inside the dv folder, one inside with a leading percent sign, which in
  // PostScript begins a device name, and one outside. Each name must lead back to the same native
  // path.
  for (const std::string place : {"dv/Work/", "dv/%odd/", "far/"}) {
    FxSelectListDescriptor request;
    request.folder = true;
    request.path = put_dv_relative_ps_name(folder / place);
    EXPECT_EQ(dv_native_path(request.path), folder / place);
    Texts names;
    drive([&] { names = FxSelectListRun(request); }, [&](Driver& op) { op.choose_files({"in"}); });
    EXPECT_THAT(names, ElementsAre(folder / place + "in/"));
  }
}

}  // namespace
}  // namespace rip
