// The notation of layouts, and every layout that the project has.
#include <fstream>

#include "framework/gui/gui.h"
#include "tests/gui/fixture.h"
#include "tests/tools/made_up_values.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

namespace fs = std::filesystem;

// The ending includes its dot, because extension() returns it that way.
std::vector<fs::path> files_below(std::initializer_list<const char*> folders, const char* ending) {
  std::vector<fs::path> files;
  for (const char* folder : folders) {
    // With an error code the iterator for a folder that cannot be opened equals the end, so the
    // loop is skipped where it would otherwise throw.
    std::error_code missing;
    for (const auto& file : fs::recursive_directory_iterator(in_project(folder), missing)) {
      if (file.path().extension() == ending) files.push_back(file);
    }
  }
  return files;
}

// A file that does not load fails the test with the parser's message, but the caller still gets
// the layout and goes on.
FxLayout load(const fs::path& file) {
  FxLayout layout;
  std::string message;
  EXPECT_TRUE(FxLayoutLoad(file, layout, message)) << message;
  return layout;
}

TEST(Layout, DamageIsReportedWithItsLine) {
  const std::pair<const char*, const char*> cases[] = {
      {"", "f:1: there is no 'dialog' line"},
      {"# note\n\ncheck a", "f:3: 'dialog' must be the first line, and no other"},
      {"dialog\n chek a", "f:2: unknown kind 'chek'"},
      {"dialog\n check \"A\"", "f:2: 'check' needs a name"},
      {"dialog\n check a \"A", "f:2: a text has no closing quote"},
      {"dialog\n check a \"A\" \"B\"", "f:2: a text that belongs to nothing"},
      {"dialog\n check a wide", "f:2: unknown word 'wide'"},
      {"dialog\n text a width 1e9", "f:2: 'width' is not followed by what it needs"},
      {"dialog\n list a columns \"A\" widths 3 4",
       "f:2: 'widths' is not followed by what it needs"},
      {"dialog\n check a\n check a", "f:3: the name 'a' is taken"},
      {"dialog\n check a\n  check b", "f:3: the line above holds no others"},
      {"dialog\n  row\n    ok\n   cancel", "f:4: the indentation matches no line above"},
      {"dialog\r\nok\r\n", "f:2: the line must be indented"},
      {"dialog\n\tok", "f:2: indent with blanks, not with tabs"}};
  for (const auto& [text, expected] : cases) {
    FxLayout layout;
    std::string message;
    EXPECT_FALSE(FxLayoutParse(text, "f", layout, message));
    EXPECT_EQ(message, expected);
  }
}

// Owners are checked when their windows open. This finds the name that no source has at all.
TEST(Layout, EveryNameIsKnownToTheProgram) {
  // All sources are joined into one string, so a name counts as known wherever it is quoted, even
  // in the code of another dialog.
  std::string sources;
  for (const char* ending : {".cpp", ".h"}) {
    for (const fs::path& file :
         files_below({"app", "framework/gui", "calibration", "host", "tools"}, ending)) {
      std::ifstream stream(file);
      sources.append(std::istreambuf_iterator<char>(stream), {});
    }
  }
  const auto is_quoted = [&](const std::string& text) {
    return sources.find('"' + text + '"') != sources.npos;
  };
  for (const fs::path& file : files_below({"resources/dialogs"}, ".dialog")) {
    for (const FxLayoutLine& line : load(file)) {
      // Names that are numbered, such as "patch12" and "/Margins[2]", are put together.
      const std::string stem = line.name.substr(0, line.name.find_last_not_of("[0123456789]") + 1);
      // So are those with an ending, such as "held_items" and "Lightness.slider".
      const size_t cut = line.name.find_last_of("_.");
      const bool known = is_quoted(line.name) || is_quoted(stem) ||
                         (cut != std::string::npos && is_quoted(line.name.substr(cut)));
      EXPECT_TRUE(known) << line.name << " in " << file;
    }
  }
}

// Each layout is shown twice, first with its own texts and then with doubled ones, which stand in
// for longer translations. The size limit holds for the first pass alone, but neither pass may
// have flaws.
TEST_F(GuiTest, EveryLayoutFitsTheScreenAndHoldsLongerTexts) {
  for (const fs::path& file :
       files_below({"resources/dialogs", "plugins", "tests/gui"}, ".dialog")) {
    SCOPED_TRACE(file);
    FxLayout layout = load(file);
    for (const bool doubled : {false, true}) {
      // The record is built anew in each pass, so that it takes up the texts doubled at the end of
      // the pass before.
      FxDialogRecord dialog(layout);
      make_up_values(dialog);
      show(dialog, [&](Driver& op) {
        const FxRect rect = op.window_rect();
        EXPECT_TRUE(doubled || (rect.width <= 1366 && rect.height <= 768 - 60))  // a frame, a panel
            << rect.width << " by " << rect.height;
        EXPECT_THAT(op.flaws(), IsEmpty());
        // One pixel by one is less than any content needs, so this shows what the dialog does when
        // it is squeezed as far as it goes.
        op.move_window({0, 0, 1, 1});
        EXPECT_THAT(op.flaws(), IsEmpty());
      });
      // This runs after the window was shown, so the first pass sees the texts as they are in the
      // file. Empty texts stay empty when doubled.
      for (FxLayoutLine& line : layout) {
        for (std::string* text : {&line.label, &line.unit, &line.button}) *text += *text;
        for (std::string& text : line.columns) text += text;
      }
    }
  }
}

TEST_F(GuiTest, NoControlChangesInPassing) {
  FxDialogRecord dialog(load(in_project("tests/gui/every_kind.dialog")));
  make_up_values(dialog);
  const auto values = [&] {
    std::vector<FxValue> all;
    for (const FxControlItem& item : dialog.items) {
      // A control without a getter yields an empty value, which keeps the list as long as the
      // items and in their order.
      all.push_back(item.field.get ? item.field.get() : FxValue());
    }
    return all;
  };
  show(dialog, [&](Driver& op) {
    const std::vector<FxValue> before = values();
    for (const FxControlItem& item : dialog.items) {
      if (item.name.empty() || is_container(item.kind) || item.name == "hidden_value") continue;
      SCOPED_TRACE(item.name);
      // The focus rests on another control first, so the wheel and the brush act on one that the
      // operator has not entered.
      op.focus("new");
      op.turn_wheel(item.name, 1);
      EXPECT_EQ(op.focused(), "new");
      op.brush(item.name);
      EXPECT_TRUE(values() == before);
      // Focus alone is not enough for the wheel to change a value; the loop further down shows
      // that a key press in the control is.
      op.focus(item.name);  // as a window gives it to its first control
      op.turn_wheel(item.name, 1);
      EXPECT_TRUE(values() == before);
    }
    for (const auto& [touched, key] : {std::pair("units", "Home"), {"gain", "End"}}) {
      op.focus(touched);
      op.press(key);
      // The values are read after the key, which may itself have changed one, so that the
      // difference below can come from the wheel alone.
      const std::vector<FxValue> first = values();
      op.turn_wheel(touched, 1);
      EXPECT_FALSE(values() == first) << touched;
    }
  });
}

TEST_F(GuiTest, KeysChangeOnlyTheControlThatHasTheFocus) {
  FxDialogRecord dialog(load(in_project("tests/gui/every_kind.dialog")));
  make_up_values(dialog);
  show(dialog, [&](Driver& op) {
    for (const FxControlItem& item : dialog.items) {
      if (item.name.empty() || is_container(item.kind) || item.name == "hidden_value") continue;
      for (const char* key : {"Down", "Right", "Up", "Left", "PageDown", "End", "Home", "Delete",
                              "Backspace", "Space", "1", "m"}) {
        const auto others = [&] {
          std::vector<FxValue> all;
          for (const FxControlItem& other : dialog.items) {
            // The control under test is left out, since its own value may change; controls without
            // a getter have nothing to compare.
            if (&other != &item && other.field.get) all.push_back(other.field.get());
          }
          return all;
        };
        op.focus(item.name);
        // Read after the focus has moved, so that nothing done on leaving the last control is
        // blamed on the key.
        const std::vector<FxValue> before = others();
        // One press might do no more than move the focus. The second and third would then change
        // the neighbour, and that is what must not happen.
        for (int times = 0; times < 3; ++times) op.press(key);
        EXPECT_TRUE(others() == before) << item.name << ' ' << key;
      }
    }
  });
}

// The choice stands between the button and the two checks. Arrows must neither enter it nor change
// its entry, so the button keeps the focus and the upper check does not lead upwards, while the
// checks lead to each other.
TEST_F(GuiTest, ArrowsLeadFromAButtonOnlyToAnother) {
  FxDialogRecord dialog(
      layout_of("dialog \"A\"\n button a \"A\"\n choice b \"B:\" entries \"1\" \"2\" \"3\"\n"
                " check c \"C\"\n check d \"D\""));
  make_up_values(dialog);
  show(dialog, [&](Driver& op) {
    const std::string before = op.text("b");
    for (const auto& [from, keys, to] : {std::tuple("a", "Down, Down, Right", "a"),
                                         {"c", "Up, Up, Left", "c"},
                                         {"c", "Down", "d"},
                                         {"d", "Left", "c"}}) {
      op.focus(from);
      op.press(keys);
      EXPECT_EQ(op.focused(), to);
      EXPECT_EQ(op.text("b"), before);
    }
  });
}

// A mnemonic that no control has must not type into the field, and one that works a button must
// not take the focus out of it.
TEST_F(GuiTest, TheKeyboardStaysWhereTheOperatorWorks) {
  FxDialogRecord dialog(
      layout_of("dialog \"A\"\n text a \"A:\"\n text b \"B:\"\n button off \"&Off\"\n"
                " choice c \"C:\" entries \"1\" \"2\"\n check d \"D\""));
  make_up_values(dialog);
  // The button disables itself while it is being activated, the moment at which a focus that had
  // moved to it would be lost or passed on.
  dialog["off"].on_activate = [&] { FxControlEnable(dialog["off"], false); };
  show(dialog, [&](Driver& op) {
    op.focus("b");
    const std::string before = op.text("b");
    op.press("Alt+Z");
    EXPECT_EQ(op.text("b"), before);
    op.press("Alt+O");
    EXPECT_FALSE(op.is_enabled("off"));
    EXPECT_EQ(op.focused(), "b");
  });
}

// Three controls share the V. Each press goes on to the next, and the fourth comes round to the
// first again.
TEST_F(GuiTest, AMnemonicThatTwoControlsHaveBeginsWithTheFirstInEachDialog) {
  FxDialogRecord dialog(
      layout_of("dialog \"A\"\n text name \"Name:\"\n text dpi \"&Vertical:\"\n"
                " text scaling \"&Vertical:\"\n button view \"&View\"\n"));
  make_up_values(dialog);
  for (int time = 0; time < 2; time++) {
    show(dialog, [&](Driver& op) {
      op.focus("name");
      for (const char* control : {"dpi", "scaling", "view", "dpi"}) {
        op.press("Alt+V");
        EXPECT_EQ(op.focused(), control);
      }
      // One press more leaves the round at "scaling", so the second showing would not begin with
      // "dpi" if the place were kept from the first.
      op.press("Alt+V");
    });
  }
}

// The row is hidden in the same step as the window, so the height has to be worked out again when
// the window is next shown.
TEST_F(GuiTest, AWindowIsAsHighAsWhatItShowsWhenItComesBack) {
  FxDialogRecord dialog(
      layout_of("dialog \"A\"\n label \"Stays\"\n row gone\n  label \"Goes\"\n  label \"too\"\n"));
  show(dialog, [&](Driver& op) {
    const int height = op.window_rect().height;
    op.run([&] {
      FxControlShow(dialog["gone"], false);
      FxDialogHide(dialog);
    });
    op.run([&] { FxDialogShow(dialog); });
    EXPECT_LT(op.window_rect().height, height);
  });
}

TEST_F(GuiTest, MoreThanAScreenHoldsScrolls) {
  // The pairs are too high, too wide and both: 200 lines of one text, 2 lines of 20, and 80 lines
  // of 20, which makes 1600 texts.
  for (const auto& [lines, across] : {std::pair(200, 1), {2, 20}, {80, 20}}) {
    std::string text = "dialog \"Large\"\n ok\n grid across " + std::to_string(across) + "\n";
    for (int t = 0; t < lines * across; t++)
      text += "  text t" + std::to_string(t) + " \"Text:\"\n";
    FxDialogRecord dialog(layout_of(text));
    make_up_values(dialog);
    // Clicking "ok" ends the modal run and gives the result 1, which shows that the button can
    // still be reached beside all those fields.
    const int result = run_modal(dialog, [&](Driver& op) {
      EXPECT_LT(op.window_rect().width, 1366);
      EXPECT_LT(op.window_rect().height, 768);
      EXPECT_THAT(op.flaws(), IsEmpty());
      op.click("ok");
    });
    EXPECT_EQ(result, 1);
  }
}

}  // namespace
}  // namespace rip
