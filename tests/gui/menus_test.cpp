/*
 * Checks menus by working them in running windows and comparing what they list and which commands
 * ran. The fixture gives each test a main window and a second one, each with a text field bound to
 * a string, and a File menu on the main bar. Commands made with a noting handler add a word to a
 * shared list, whose order is compared once the windows are done. The tests cover how an entry's
 * text is read, how states pass from a popup to its entries, which window's accelerator wins, and
 * how edit commands find their field.
 */
#include "framework/gui/menus.h"

#include "framework/gui/alerts.h"
#include "tests/gui/fixture.h"

namespace rip {
namespace {

class Menus : public GuiTest {
 protected:
  Menus() {
    main["name"].field = FxFieldOf(name);
    other["note"].field = FxFieldOf(note);
  }

  FcMenuHandler noting(const std::string& what) {
    return [this, what] { chosen.push_back(what); };
  }

  // The order matters: the records need to exist before the bar is made on one of them, and the
  // bar before the popup. The strings come first because the fields refer to them.
  std::string name = "Plates", note;
  Texts chosen;
  FxDialogRecord main{layout_of("dialog \"Main\" main\n text name")};
  FxDialogRecord other{layout_of("dialog \"Other\"\n text note")};
  FcMenuElement& bar = FcMenuBarCreate(main);
  FcMenuElement& file = FcMenuPopupCreate(bar, "F,,File");
};

TEST_F(Menus, TextsHaveThreeParts) {
  // The parts are mnemonic, accelerator and text, and commas after the second belong to the text.
  // The mnemonic prefers a letter of its own case: "o" marks "ones" in "Other ones", but the first
  // O in "Other Ones", which has no small one. Parts that do not fit, such as "c-O" or "ab", leave
  // no trace.
  const std::pair<const char*, const char*> cases[] = {
      {"p,C-O,Open", "O&pen\tCtrl+O"},
      {"x,c-O,Taken key", "Taken key"},
      {"R&D", "R&&D"},
      {",S-C-F12,Far, far", "Far, far\tCtrl+Shift+F12"},
      {"o,,Other Ones", "&Other Ones"},
      {"o,,Other ones", "Other &ones"},
      {"Ü,X-A,Prüfen", "Pr&üfen"},
      {"ab,C-Home,Back", "Back"},
      {"K,A-.,Kill", "&Kill\tAlt+."}};
  for (const auto& [text, entry] : cases) {
    EXPECT_EQ(FcMenuEntryText(FcMenuCommandCreate(file, text, noting(""))), entry);
  }
}

TEST_F(Menus, StatesAreInheritedAndKept) {
  FcMenuElement& more = FcMenuPopupCreate(file, "More");
  FcMenuCommandCreate(more, ",C-A,Always", noting("always"));
  FcMenuCommandCreate(more, "Never", noting("never"), kFxHidden);
  FcMenuSeparatorCreate(file);
  FcMenuElement& mark = FcMenuCheckItemCreate(file, ",F5,Mark", noting("mark"));
  // The handler destroys the entry that is running it, the last child of File, so the menu must
  // survive losing it during the call.
  FcMenuCommandCreate(file, "Once", [&] { FcObjectDestroy(*file.children.back()); });
  show(main, [&](Driver& op) {
    op.press("F5");
    // Hiding the popup also silences the accelerator of the entry inside, so this Ctrl+A notes
    // nothing and "always" comes from the later one.
    FcMenuElementShow(more, false);
    op.press("Ctrl+A");
    EXPECT_THAT(op.menu({"File"}), ElementsAre("-", "+Mark", "Once"));
    FcMenuElementShow(more, true);
    FcMenuElementEnable(mark, false);
    op.press("F5, Ctrl+A");
    op.choose_menu({"File", "Once"});
    // Parentheses stand for disabled and a plus for checked: the mark keeps its check while it is
    // off, and F5 no longer reaches it.
    EXPECT_THAT(op.menu({"File"}), ElementsAre("More", "-", "(+Mark)"));
    EXPECT_THAT(op.menu({"File", "More"}), ElementsAre("Always"));
  });
  EXPECT_THAT(chosen, ElementsAre("mark", "always"));
}

TEST_F(Menus, AcceleratorsWorkFromEveryWindowAndRestUnderAModalOne) {
  FcMenuCommandCreate(file, ",A-.,Kill", noting("kill"));
  FcMenuCommandCreate(file, ",C-W,Close", noting("main"));
  FcMenuCommandCreate(file, ",C-Q,Quit", FcMenuKind::quit, noting("quit"));
  FcMenuCommandCreate(FcMenuPopupCreate(FcMenuBarCreate(other), "Own"), ",C-W,Close",
                      noting("own"));
  FxDialogShow(main);
  show(other, [&](Driver& op) {
    op.use_window("Other");
    // The Kill of the main window works from here too, but Ctrl+W is in both menus and the window
    // in use goes first.
    op.press("Alt+., Ctrl+W");
    op.run([] { FxSysMessageBox(FxAlertKind::warning, "Wait"); });
    // While the alert is open, neither accelerator may run. Escape then closes it.
    op.press("Alt+., Ctrl+Q, Escape");
    op.use_window("Main");
    op.press("Ctrl+W, Escape");
    // The main window goes through its quit command and, as that handler only notes a word, is
    // still there afterwards.
    op.close_window();
    EXPECT_EQ(op.title(), "Main");
  });
  EXPECT_THAT(chosen, ElementsAre("kill", "own", "main", "quit"));
}

TEST_F(Menus, EditCommandsWorkOnTheFieldWithTheFocus) {
  FcMenuCommandCreate(file, ",C-X,Cut", FcMenuKind::cut);
  FcMenuCommandCreate(file, ",C-C,Copy", FcMenuKind::copy);
  FcMenuCommandCreate(file, ",C-V,Paste", FcMenuKind::paste);
  FcMenuCommandCreate(file, "Undo", FcMenuKind::undo);
  FcMenuCommandCreate(file, "Clear", FcMenuKind::clear);
  FxDialogShow(other);
  show(main, [&](Driver& op) {
    op.use_window("Main");
    EXPECT_THAT(op.menu({"File"}), ElementsAre("Cut", "Copy", "(Paste)", "Undo", "Clear"));
    // Cutting takes the selected "Plates" away, so nothing is left to cut, copy or clear, but now
    // there is something to paste.
    op.choose_menu({"File", "Cut"});
    EXPECT_THAT(op.menu({"File"}), ElementsAre("(Cut)", "(Copy)", "Paste", "Undo", "(Clear)"));
    op.press("Ctrl+V, Ctrl+V, Ctrl+A");
    op.choose_menu({"File", "Clear"});
    EXPECT_EQ(op.text("name"), "");
    op.choose_menu({"File", "Undo"});
    EXPECT_EQ(op.text("name"), "PlatesPlates");
    op.use_window("Other");
    // The field's string gets the pasted text once Return has been pressed.
    op.press("Ctrl+V, Return");
  });
  EXPECT_EQ(note, "Plates");
}

}  // namespace
}  // namespace rip
