// Fields, buttons and the loop of modal dialogs.
#include <cstring>

#include "framework/gui/alerts.h"
#include "framework/gui/canvas.h"
#include "framework/gui/manager_kit.h"
#include "tests/gui/fixture.h"

namespace rip {
namespace {

// Opens dialogs made from a text layout and operates them as a person would, with keys, clicks and
// typed text. A key table ties the fields to a Settings record; other windows bind their fields to
// plain variables. The function given to run_modal or show acts while the window is open, and the
// checks afterwards look at the stored values, the result of the dialog and the number of beeps. A
// result of 1 means that OK was accepted, 0 that the dialog ended without it.
struct Settings {
  char folder[24] = "/work/";
  char name[8] = "Plates";
  int32_t copies = 1;
  float margins[2] = {0.123456f, 2};
  int32_t negative = 0;
  int32_t buffering = 1;
  char screen[32] = "Round";
};
// For texts, the number after the offset is the size of the buffer with its final null byte, so a
// folder may have 23 bytes. For reals it is the number of elements, which the layout names one by
// one as /Margins[0] and /Margins[1].
constexpr ConfigKey kKeys[] = {
    {ConfigKind::text, "/Folder", offsetof(Settings, folder), 24},
    {ConfigKind::text, "/Name", offsetof(Settings, name), 8},
    {ConfigKind::integer, "/Copies", offsetof(Settings, copies), 0, 24, 1},
    {ConfigKind::reals, "/Margins", offsetof(Settings, margins), 2, -9, 9},
    {ConfigKind::boolean, "/Negative", offsetof(Settings, negative)},
    {ConfigKind::integer, "/Buffering", offsetof(Settings, buffering)},
    {ConfigKind::text, "/Screen", offsetof(Settings, screen), 32}};

class Dialog : public GuiTest {
 protected:
  Dialog() {
    // Binds by address: the tests change settings directly and the dialog works on the same
    // record.
    FxDialogBindKeys(dialog, kKeys, &settings);
    dialog["more"].on_activate = [this] { presses++; };
  }

  // Declared before dialog and so destroyed after it, as the dialog's fields refer to this record.
  Settings settings;
  int presses = 0;
  // The letter after "&" works with Alt. A choice stores the number of its entry, and the empty
  // entry, a separator, counts too: Single is 0, Multiple 1, Parallel 3. The combo stores the text
  // itself.
  FxDialogRecord dialog{layout_of(R"(
dialog "Settings"
  group files "Files"
    text /Name "&Name:"
    folder /Folder "Folder:" button "Ch&ange"
  integer /Copies "&Copies:" unit "pages"
  row
    real /Margins[0] "Left:"
    real /Margins[1]
  check /Negative "Ne&gative"
  choice /Buffering "&Buffering:" entries "Single" "Multiple" "" "Parallel"
  combo /Screen "&Screen:" entries "Round" "Line"
  ok
  cancel
  button more "&More..."
)")};
};

TEST_F(Dialog, EveryValueReachesItsKeyByKeyboardAlone) {
  const int result = run_modal(dialog, [&](Driver& op) {
    EXPECT_EQ(op.title(), "Settings");
    EXPECT_EQ(op.selected_text("/Name"), "Plates");
    Texts order;
    // Twelve steps lead once round all the stops, so the focus is back on /Name for the typing
    // that follows.
    for (int step = 0; step < 12; step++, op.press("Tab")) order.push_back(op.focused());
    EXPECT_THAT(order, ElementsAre("/Name", "/Folder", "/Folder.browse", "/Copies", "/Margins[0]",
                                   "/Margins[1]", "/Negative", "/Buffering", "/Screen", "more",
                                   "ok", "cancel"));
    op.type("Prüfäö");
    op.press("Tab");
    op.type("/tmp");
    // Toggles Negative, goes to Buffering and one entry down, presses More and ends in Screen,
    // where the next text goes.
    op.press("Alt+G, Alt+B, Down, Alt+M, Alt+S");
    op.type("Square");
    op.press("Alt+C");
    op.type(" 12 ");
    op.press("Return");
  });
  EXPECT_EQ(result, 1);
  // The buffer has 8 bytes: "Prüfä" takes 7 in UTF-8 and the null byte one, so the two bytes of
  // "ö" no longer fit.
  EXPECT_STREQ(settings.name, "Prüfä");  // cut at a whole character
  EXPECT_STREQ(settings.folder, "/tmp/");
  EXPECT_STREQ(settings.screen, "Square");
  EXPECT_EQ(settings.copies, 12);
  EXPECT_EQ(settings.negative, 1);
  EXPECT_EQ(settings.buffering, 3);           // over the separator
  // The field shows two decimals; passing through it without typing must not write the shortened
  // number back.
  EXPECT_EQ(settings.margins[0], 0.123456f);  // more digits than are shown
  EXPECT_EQ(presses, 1);
  EXPECT_EQ(beeps, 0);
}

TEST_F(Dialog, ARefusedValueTakesTheFocusBackAndDropsThePress) {
  // An empty message means that the value is refused with a beep alone. The last member is the
  // text in the field after the refusal, which can be a tidied form: 9.5 comes back as 9.50.
  struct Case {
    std::string name, typed, button, message, shown;
  };
  const std::string out_of_range = "Value out of range: \"Copies\" should be between 1 and 24";
  const Case cases[] = {
      {"/Copies", "30", "ok", out_of_range, "30"},
      {"/Copies", "0", "more", out_of_range, "0"},
      {"/Copies", "3x", "ok", "", "3x"},
      {"/Copies", "99999999999", "more", "", "99999999999"},
      {"/Copies", "", "Return", "", ""},
      {"/Margins[0]", "1e99", "ok", "", "1e99"},
      {"/Margins[1]", "9.5", "Return", "Value out of range: It should be between -9.00 and 9.00",
       "9.50"},
      {"/Folder", "/a/folder/of/just/24/by", "ok",
       "The path is too long: It should have at most 23 bytes", "/a/folder/of/just/24/by"}};
  for (const Case& c : cases) {
    SCOPED_TRACE(c.typed);
    // The dialog and its record serve all cases, so each one starts from fresh values.
    settings = {};
    beeps = 0;
    const int result = run_modal(dialog, [&](Driver& op) {
      op.type(c.name, c.typed);
      c.button == "Return" ? op.press("Return") : op.click(c.button);
      EXPECT_EQ(op.has_alert() ? op.answer() : "", c.message);
      EXPECT_EQ(op.focused(), c.name);
      EXPECT_EQ(op.selected_text(c.name), c.shown);
      if (c.message.empty()) {
        op.press("Return");  // as who has not heard the beep does
        EXPECT_EQ(op.focused(), c.name);
      }
      op.type("nonsense that is far too long for any of them");
      op.click("cancel");  // without a further complaint
    });
    // Neither was the dialog accepted nor did More run, although some cases click it.
    EXPECT_EQ(result + presses, 0);
    // The silent cases press Return a second time and beep again; the others beep once, with their
    // alert.
    EXPECT_EQ(beeps, c.message.empty() ? 2 : 1);
  }
}

TEST_F(Dialog, OkChecksOnlyWhatCanBeEdited) {
  // Both values are out of range from the start. OK complains about one after the other, until the
  // first is disabled and the second hidden.
  settings.copies = 99;
  settings.margins[0] = 50;
  dialog.on_update = [&] {
    FxControlEnable(dialog["/Copies"], !settings.negative);
    // The parent is an index into items; hiding that row takes both margins away, not only the
    // first.
    FxControlShow(dialog.items[size_t(dialog["/Margins[0]"].parent)], settings.buffering != 0);
  };
  dialog["/Copies"].flags |= kFxBlankWhenDisabled;
  const int result = run_modal(dialog, [&](Driver& op) {
    op.click("ok");
    EXPECT_THAT(op.answer(), HasSubstr("Copies"));
    op.click("/Negative");
    EXPECT_FALSE(op.is_enabled("/Copies"));
    EXPECT_EQ(op.text("/Copies"), "");
    op.click("ok");
    EXPECT_THAT(op.answer(), HasSubstr("Left"));
    const int height = op.window_rect().height;
    op.choose("/Buffering", "Single");
    EXPECT_FALSE(op.is_visible("/Margins[1]"));
    EXPECT_LT(op.window_rect().height, height);
    op.click("ok");
  });
  // Accepted although 99 and 50 are still stored, because neither can be edited any more.
  EXPECT_EQ(result, 1);
}

TEST_F(Dialog, ThePollLeavesFocusAndHalfTypedTextAlone) {
  run_modal(dialog, [&](Driver& op) {
    op.type("/Copies", "-");
    // The settings change behind the open dialog, and an alert opens on top of it, while /Copies
    // holds a lone minus sign.
    op.run([&] {
      settings.copies = 7;
      std::strcpy(settings.name, "Other");
      FxDialogInvalidateAll(dialog);
      FxDialogRefresh(dialog);
      FxAlert(FxAlertKind::warning, "Job %s failed", "<b>R&D</b>");
    });
    const int before = polls;
    EXPECT_EQ(FxModalDepth(), 2);
    EXPECT_EQ(op.title(), "Product");
    // The text put in for %s is shown as it is, not read as markup.
    EXPECT_EQ(op.answer(), "Job <b>R&D</b> failed");
    EXPECT_GT(polls, before);
    EXPECT_EQ(op.text("/Name"), "Other");
    // The field being typed in keeps its text, while /Name above has taken up the new value.
    EXPECT_EQ(op.text("/Copies"), "-");
    op.type("5");
    // Home and Delete remove the minus from "-5", so 5 is stored and not the 7 set meanwhile.
    op.press("Home, Delete, Return");
  });
  EXPECT_EQ(settings.copies, 5);
  EXPECT_EQ(beeps, 0);
}

TEST_F(Dialog, AnActionOnWhatIsNotShownYetIsRefused) {
  run_modal(dialog, [&](Driver& op) {
    // The list changes before the window has shown it. A choice made from the old picture is
    // refused with a beep; taken by its old number, Single would have stored 0.
    dialog["/Buffering"].entries = {"Multiple", "Single"};
    FxControlListChanged(dialog["/Buffering"]);
    op.choose("/Buffering", "Single");
    EXPECT_THAT(op.entries("/Buffering"), ElementsAre("Multiple", "Single"));
    op.press("Escape");
  });
  EXPECT_EQ(settings.buffering, 1);
  EXPECT_EQ(beeps, 1);
}

TEST_F(Dialog, TheOwnerGetsItsOwnTextsAndNumbersInAnyLanguage) {
  // "Screen:" has no translation here and keeps its own text.
  speak_german(
      {{"Line", "Linie"}, {"Round", "Rund"}, {"Settings", "Einstellungen"}, {"Left:", "Links:"}});
  run_modal(dialog, [&](Driver& op) {
    EXPECT_EQ(op.title(), "Einstellungen");
    EXPECT_EQ(op.spoken_name("/Margins[0]"), "Links:");
    EXPECT_EQ(op.text("/Margins[0]"), "0,12");
    EXPECT_EQ(op.spoken_name("/Screen"), "Screen:");
    EXPECT_EQ(op.text("/Screen"), "Rund");
    op.choose("/Screen", "Linie");
    // What is stored is the owner's word, not the translated one on the screen; a typed "Rund" is
    // turned back in the same way.
    EXPECT_STREQ(settings.screen, "Line");
    op.enter("/Screen", "Rund");
    op.enter("/Margins[1]", "1,5");
    op.click("ok");
  });
  EXPECT_STREQ(settings.screen, "Round");
  EXPECT_EQ(settings.margins[1], 1.5f);
}

TEST_F(Dialog, AComboIsAListAListWithTypingOrAField) {
  run_modal(dialog, [&](Driver& op) {
    op.run([&] {
      FxControlSetMode(dialog["/Screen"], FxComboMode::field);
      FxDialogRefresh(dialog);
    });
    op.enter("/Screen", "Own");
    EXPECT_STREQ(settings.screen, "Own");
    FxControlSetMode(dialog["/Screen"], FxComboMode::list);
    op.click("/Negative");
    // "Own" is no entry, so a plain list shows nothing; the letter L then picks Line.
    EXPECT_EQ(op.text("/Screen"), "");
    op.press("Alt+S, L, Return");
  });
  EXPECT_STREQ(settings.screen, "Line");
}

TEST_F(Dialog, FlagsDecideWhatIsStored) {
  std::vector<FxValue> told;
  for (const char* name : {"/Copies", "/Margins[1]"}) {
    dialog[name].on_change = [&](const FxControlEvent& event) { told.push_back(event.value); };
  }
  dialog["/Copies"].flags |= kFxDisplayOnly;
  dialog["/Margins[1]"].flags |= kFxMayBeEmpty;
  dialog["/Negative"].flags |= kFxInverted;
  dialog["/Name"].flags |= kFxReadOnly;
  dialog["/Buffering"].flags |= kFxNumbers;
  dialog["/Buffering"].entries = {"128", "1", "4096"};
  dialog["/Margins[0]"].field = FxFieldScaled(dialog["/Margins[0]"].field, [] { return 25.4; });
  run_modal(dialog, [&](Driver& op) {
    op.enter("/Copies", "5");
    // A display-only field hands the new value to on_change but doesn't store it, so the old 1
    // shows again.
    EXPECT_EQ(op.text("/Copies"), "1");
    op.enter("/Margins[1]", "");
    EXPECT_TRUE(dialog["/Margins[1]"].has(kFxUnset));
    op.enter("/Margins[1]", "2");
    op.enter("/Name", "x");
    // Inverted: a stored 0 shows as checked, and the click that clears the box stores 1.
    EXPECT_TRUE(op.is_checked("/Negative"));
    op.click("/Negative");
    // With kFxNumbers the entry itself is stored, 4096, and not its position 2.
    op.choose("/Buffering", "4096");
    op.type("/Margins[0]", "229\n");
    // The bounds are scaled like the value: 9 * 25.4 = 228.6, so 229 is refused and 228.6 is
    // stored as 9.
    EXPECT_THAT(op.answer(), HasSubstr("between -228.60 and 228.60"));
    op.type("228.6\n");
  });
  EXPECT_THAT(told, ElementsAre(FxValue(5), FxValue(), FxValue(2.0f)));
  EXPECT_STREQ(settings.name, "Plates");
  EXPECT_EQ(settings.negative, 1);
  EXPECT_EQ(settings.buffering, 4096);
  EXPECT_FLOAT_EQ(settings.margins[0], 9);
}

TEST_F(Dialog, NamesAreCheckedAndChangesAreNotLostUnasked) {
  dialog.on_ok = [&] {
    // A false result keeps the dialog open. The %s is filled with the field's label, without its
    // colon.
    return check_text_given(dialog["/Name"], settings.name, "Please enter a %s") &&
           !check_reserved_name(settings.name, true);
  };
  dialog.on_close = [&] {
    confirm_cancel_edit(dialog, std::strcmp(settings.name, "Plates") != 0, &dialog["/Copies"]);
  };
  // Nothing has changed yet, so the window closes without a question.
  run_modal(dialog, [&](Driver& op) { op.close_window(); });
  const int result = run_modal(dialog, [&](Driver& op) {
    op.type("/Name", "\n");
    EXPECT_EQ(op.answer(), "Please enter a Name");
    op.type("(Mine)\n");
    EXPECT_EQ(op.answer(), "Names in '()' are reserved for standard settings.");
    op.press("Escape");
    EXPECT_THAT(op.text("message"), HasSubstr("you will lose your changes"));
    op.press("Return");  // No
    // After No, the focus goes to the control that on_close named, not to the field last used.
    EXPECT_EQ(op.focused(), "/Copies");
    op.click("cancel");
    op.press("Alt+Y");
  });
  EXPECT_EQ(result, 0);
  EXPECT_EQ(parse_reserved_name("(Factory)"), "Factory");
  EXPECT_EQ(parse_reserved_name("(Factory"), std::nullopt);
  // The result is cut at 31 bytes, and the closing bracket falls away.
  EXPECT_EQ(make_reserved_name(std::string(31, 'x')), '(' + std::string(30, 'x'));
}

TEST_F(GuiTest, TheRulesOfAWindowMayDeleteIt) {
  auto window = std::make_unique<FxDialogRecord>(layout_of("dialog \"A\"\n button go \"Go\""));
  bool is_over = false;
  (*window)["go"].on_activate = [&] { is_over = true; };
  // The window goes while its own on_update runs, so nothing may touch it once this returns.
  window->on_update = [&] {
    if (is_over) window.reset();
  };
  show(*window, [&](Driver& op) { op.click("go"); });
  EXPECT_EQ(window, nullptr);

  FxDialogRecord needless(layout_of("dialog \"B\"\n ok"));
  needless.on_update = [&] { FxDialogCloseModeless(needless); };
  // The rules close this dialog before anyone can act, and it ends like a cancelled one.
  EXPECT_EQ(FxDialogRunModal(needless), 0);
}

TEST_F(GuiTest, AHandlerMayDeleteItsWindowOrStopTheKitUnderOpenDialogs) {
  auto window =
      std::make_unique<FxDialogRecord>(layout_of("dialog \"A\"\n button go \"Go\" default"));
  (*window)["go"].on_activate = [&] {
    EXPECT_TRUE(FcControlIsPumping());
    // A handler already runs inside the pump, so a nested call must decline.
    EXPECT_FALSE(FcControlPumpIfIdle());
    window.reset();
  };
  show(*window, [&](Driver& op) {
    op.type("\n\n");  // the second is still queued when the window goes
    EXPECT_EQ(op.title(), "");
  });

  FpControlInit({.caption = "Product", .poll = [](bool, bool) {
                   // Outer raises the depth to 1, and the poll opens Inner. The poll then runs at
                   // depth 2, opens nothing more and shuts the kit down under both, which must
                   // answer false.
                   if (FxModalDepth() == 1) FxSysQuestion(FxAlertKind::question, true, "Inner");
                   FxGuiShutdown();
                   return false;
                 }});
  EXPECT_FALSE(FxSysQuestion(FxAlertKind::question, true, "Outer"));
  EXPECT_EQ(FxModalDepth(), 0);
}

TEST_F(GuiTest, SlidersPicturesAndCanvases) {
  FxDialogRecord dialog(layout_of(R"(
dialog "Looks"
  slider gain "Gain:" range 0 10
  slider level "Level:" range 0 10
  picture sign tip "Sign"
  canvas bar
)"));
  float gain = 4;
  int32_t level = 4;
  std::string picture = "warning";
  dialog["gain"].field = FxFieldOf(gain);
  dialog["level"].field = FxFieldOf(level);
  dialog["sign"].field = FxFieldOf(picture);
  dialog["sign"].on_activate = [&] { picture = "question"; };
  dialog["bar"].draw = [&] {
    FxCanvasFillRect(dialog["bar"], 0, 0, 1, 1, FxColour::white);
    FxCanvasFillRect(dialog["bar"], 0, 0, 1, gain / 10, FxColour::red);
  };
  show(dialog, [&](Driver& op) {
    op.press("Right, Right, PgUp");
    EXPECT_NEAR(gain, 4.6, 1e-5);
    // The red part grows towards this pixel: at 4.6 of 10 it is still white, at 10 it is red.
    EXPECT_EQ(op.pixel("bar", 0, 0), 0xFFFFFFu);
    op.press("End, Right");
    // End goes to the top of the range, and a further step stays there.
    EXPECT_EQ(gain, 10);
    EXPECT_EQ(op.pixel("bar", 0, 0), 0xFF0000u);
    op.press("Tab, Left");
    EXPECT_EQ(level, 3);
    EXPECT_EQ(op.pixel("sign", 12, 30), 0xF0B429u);
    op.click("sign");
    op.press("Shift+Tab");
    EXPECT_EQ(op.pixel("sign", 12, 30), 0x2F7FD1u);
    EXPECT_EQ(op.spoken_name("sign"), "Sign");
  });
}

TEST_F(GuiTest, ANameThatTheOwnerForgotIsReported) {
  FxDialogRecord dialog(layout_of("dialog \"A\"\n text /Nmae\n button go\n label \"Text\"\n ok"));
  FxDialogOpenModeless(dialog);
  // The label and the OK button need no binding and aren't reported. The exchange also empties the
  // collected warnings.
  EXPECT_EQ(std::exchange(warnings, ""),
            "Dialog \"A\": /Nmae is not bound\nDialog \"A\": go is not bound\n");
}

}  // namespace
}  // namespace rip
