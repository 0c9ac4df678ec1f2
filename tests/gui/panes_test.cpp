// Lists, logs and views.
#include <numeric>

#include "framework/gui/lists.h"
#include "framework/gui/log.h"
#include "framework/gui/pixel_view.h"
#include "framework/gui/toolkit.h"
#include "framework/text.h"
#include "tests/gui/fixture.h"

namespace rip {
namespace {

// Three lists over vectors of page numbers, with each callback leaving a trace: cells asked for,
// changes told, the page opened and the drops.
class Lists : public GuiTest {
 protected:
  Lists() {
    bind("active", active);
    bind("held", held);
    bind("output", output);
    // bind gave this list a drop handler as it did the others. Without one it takes no drops,
    // although accepts_drop still says yes.
    dialog["output"].on_drop = nullptr;
  }

  void bind(const char* name, std::vector<int>& pages) {
    FxControlItem& list = dialog[name];
    // Both parameters are references, so the captures reach the vector and the item themselves and
    // stay good after bind returns. A test can replace the pages and the list reads the new ones.
    list.rows = {.count = [&] { return int(pages.size()); },
                 .cell =
                     [&](int row, int column) {
                       cells_asked++;
                       // The second column carries characters that markup or mnemonics would
                       // swallow, so the tests can see that cells are shown as plain text.
                       return (column ? "<b>&" : "") + std::to_string(pages.at(size_t(row)));
                     },
                 .identity = [&](int row) { return pages.at(size_t(row)); }};
    list.on_change = [&](const FxControlEvent&) { changes++; };
    list.on_activate = [&] { opened = pages.at(size_t(FxListSelectedRow(list))); };
    list.accepts_drop = [](const FxControlItem&, int) { return true; };
    list.on_drop = [&](FxControlItem& source, int row) {
      // Written as source, selected rows, target and row: "active{ 0 } active2" is row 0 of active
      // dropped at row 2 of active.
      drops.push_back(source.name + testing::PrintToString(FxListSelection(source)) + " " +
                      list.name + std::to_string(row));
    };
  }

  std::vector<int> active = {1, 2, 3, 4}, held = {7}, output = {9};
  int cells_asked = 0, changes = 0, opened = 0;
  Texts drops;
  FxDialogRecord dialog{layout_of(R"(
dialog "Queues"
  list output "Output" lines 1 drag
  row
    list active "Active" multiple drag columns "Page" "Job"
    list held "Held" multiple drag
)")};
};

TEST_F(Lists, WhatWaitsInTheQueueMeansTheRowsThatTheOperatorSaw) {
  FxControlItem& list = dialog["active"];
  show(dialog, [&](Driver& op) {
    // The events are queued first and the pages replaced in the same step, so the events are
    // handled when their row numbers no longer fit the list.
    const auto before_the_poll = [&](std::vector<FxControlEvent> events, std::vector<int> pages) {
      op.run([&] {
        for (FxControlEvent& event : events) {
          event.item = event.source = list.index;
          FxSendControlEvent(&dialog, event);
        }
        active = pages;
        FxControlListChanged(list);
        FxDialogRefresh(dialog);
      });
    };
    // Row 2 was page 3 when the operator chose it. In the new pages it is row 1, and still page 3
    // is what opens.
    before_the_poll({{.rows = {2}}, {.kind = FxEvent::activated}}, {2, 3, 4, 5});
    EXPECT_EQ(std::exchange(opened, 0), 3);
    // Row 3 was page 5, which now stands at row 2, and the selected page 3 has moved to row 0.
    before_the_poll({{.kind = FxEvent::drop, .row = 3}}, {3, 4, 5, 6});
    // The drop was aimed at page 5, which has left the queue, so it is dropped altogether and the
    // list of drops stays at one.
    before_the_poll({{.kind = FxEvent::drop, .row = 2}}, {3, 4, 6});
    EXPECT_THAT(drops, ElementsAre("active{ 0 } active2"));
    // Page 4 was selected and is gone, so nothing opens and the zero set by the exchange above
    // remains.
    before_the_poll({{.rows = {1}}, {.kind = FxEvent::activated}}, {3, 6});
    EXPECT_EQ(opened, 0);
  });
}

TEST_F(Lists, TheSelectionFollowsItsRowsAndOnlyTheOperatorsChangesAreTold) {
  // There are four rows, so 99 is left out of the selection.
  FxListSelect(dialog["active"], {0, 1, 2, 99});
  show(dialog, [&](Driver& op) {
    EXPECT_THAT(op.rows("active"), ElementsAre("1|<b>&1", "2|<b>&2", "3|<b>&3", "4|<b>&4"));
    EXPECT_THAT(op.selected_rows("active"), ElementsAre(0, 1, 2));
    EXPECT_EQ(changes, 0);
    op.select_rows("active", {1, 3});
    EXPECT_EQ(changes, 2);
    op.run([&] {
      active = {4, 5, 6, 1, 3};
      FxControlListChanged(dialog["active"]);
      FxDialogRefresh(dialog);
    });
    // Pages 2 and 4 were selected. Page 4 is now at row 0 and page 2 is gone, and neither move
    // counts as a change by the operator.
    EXPECT_THAT(op.selected_rows("active"), ElementsAre(0));
    op.double_click("active", 2);
    EXPECT_EQ(opened, 6);

    op.run([&] {
      // Without identities the list depends on being told of each change. Rows 1 and 2 are
      // selected; deleting row 1 leaves the other at row 1, and inserting at the top moves it to
      // row 2.
      dialog["active"].rows.identity = nullptr;
      FxListSelect(dialog["active"], {1, 2});
      active.erase(active.begin() + 1);
      FxColumnListRowChanged(dialog["active"], FxRowChange::deleted, 1);
      active.insert(active.begin(), 8);
      FxColumnListRowChanged(dialog["active"], FxRowChange::inserted, 0);
    });
    EXPECT_THAT(op.selected_rows("active"), ElementsAre(2));
    op.press("End, Return");
    EXPECT_EQ(opened, 3);
    // Two from selecting rows, one from the double click and one from End; what the program did
    // added none.
    EXPECT_EQ(changes, 4);
  });
}

// Pages leave the queue while the operator is on his way from one end of a job to the other.
TEST_F(Lists, AnExtendedSelectionBeginsAtTheRowThatWasClicked) {
  active.resize(100);
  std::iota(active.begin(), active.end(), 1);
  show(dialog, [&](Driver& op) {
    const auto change = [&](std::vector<int> pages) {
      op.run([&] {
        active = std::move(pages);
        FxControlListChanged(dialog["active"]);
        FxDialogRefresh(dialog);
      });
    };
    const auto selected = [&] {
      std::vector<int> pages;
      for (int row : FxListSelection(dialog["active"])) pages.push_back(active.at(size_t(row)));
      return pages;
    };
    op.select_rows("active", {60});
    // Remembered as a page and not as a row, because the rows above it are about to change.
    const int top = active.at(size_t(op.top_line("active")));
    // Five pages go from the front, two come in near it, page 90 goes and page 101 joins the end,
    // so page 61 moves from row 60 to row 57.
    std::vector<int> later(active.begin() + 5, active.end());
    std::erase(later, 90);
    later.insert(later.begin() + 2, {201, 202});
    later.push_back(101);
    change(later);
    EXPECT_EQ(active.at(size_t(op.top_line("active"))), top);
    op.press("Shift+Up, Shift+Up");
    EXPECT_THAT(selected(), ElementsAre(59, 60, 61));
    change({59, 60, 61, 62});
    // The selection began at page 61 and had reached 59. Three steps down pass 60 and 61 and end
    // at 62, so the pages from 61 to 62 are selected.
    op.press("Shift+Down, Shift+Down, Shift+Down");
    EXPECT_THAT(selected(), ElementsAre(61, 62));
    // The two selected pages have changed places and stay selected, now listed in their new order.
    change({62, 61, 7});
    EXPECT_THAT(selected(), ElementsAre(62, 61));
    EXPECT_THAT(op.rows("active"), ElementsAre("62|<b>&62", "61|<b>&61", "7|<b>&7"));
  });
}

TEST_F(Lists, RowsThatChangeUnderHeldKeysLeaveNoneOut) {
  show(dialog, [&](Driver& op) {
    op.select_rows("active", {0});
    // The list grows by a page while the keys are being pressed, and still each press must extend
    // the selection by exactly one row.
    op.press("Shift+Down, Shift+Down, Shift+Down", [&] {
      active.push_back(active.back() + 1);
      FxControlListChanged(dialog["active"]);
      FxDialogRefresh(dialog);
    });
    EXPECT_THAT(op.selected_rows("active"), ElementsAre(0, 1, 2, 3));
  });
}

TEST_F(Lists, RowsAreDraggedWithinAndBetweenLists) {
  show(dialog, [&](Driver& op) {
    op.select_rows("active", {1, 3});
    op.drag("active", 1, "active", 0);
    // The held list has one row, so a drop far below it counts as row 1, after the last.
    op.drag("active", 3, "held", 99);
    op.drag("active", 3, "output", 0);  // takes none
    op.drag("output", 0, "active", 2);
    // As a click this selects row 0 alone, which is the row that the keys below then move.
    op.drag("active", 5, 5, 7, 7);  // too short, and so a click
    // Row 0 cannot go up, so Alt+Up tells nothing. Down means a drop at row 2, behind the next
    // row, and Right one at the end of the held list.
    op.press("Alt+Up, Alt+Down, Alt+Right");
  });
  EXPECT_THAT(drops,
              ElementsAre("active{ 1, 3 } active0", "active{ 1, 3 } held1", "output{ 0 } active2",
                          "active{ 0 } active2", "active{ 0 } held1"));
}

// Marks stand before the names, mostly blanks.
TEST_F(Lists, KeysFindRowsByTheirNamesAndTheBlankSelectsTheOneWhereTheyAre) {
  const Texts names = {"1. book", "2. book", "1. map", "2. map"};
  // Each call builds its own dialog, so no selection or search is carried over from the last. The
  // selection is read after the dialog has been shown.
  const auto selected_after = [&](const std::string& keys, const std::string& typed = "") {
    FxDialogRecord marked{layout_of(R"(
dialog "Queues"
  list jobs "Jobs" multiple columns "" "Job"
)")};
    marked["jobs"].rows = {
        .count = [&] { return int(names.size()); },
        .cell = [&](int row, int column) { return column ? names[size_t(row)] : " "; }};
    show(marked, [&](Driver& op) {
      op.focus("jobs");
      op.press(keys);
      if (!typed.empty()) op.type(typed);
    });
    return FxListSelection(marked["jobs"]);
  };
  EXPECT_THAT(selected_after("Space"), ElementsAre(0));
  // No row is current at first: the first Down goes to row 0 and the second to row 1.
  EXPECT_THAT(selected_after("Down, Down, Space"), ElementsAre(1));
  // With Ctrl the arrows move without selecting, so row 3 from End stays and Ctrl+Space adds row
  // 1.
  EXPECT_THAT(selected_after("End, Ctrl+Up, Ctrl+Up, Ctrl+Space"), ElementsAre(1, 3));
  // Within a typed name the blank belongs to the search and does not select: "1. m" passes over
  // "1. book" and finds row 2.
  EXPECT_THAT(selected_after("Down", "1. m"), ElementsAre(2));
}

TEST_F(Lists, ALongListAsksOnlyForWhatIsInSight) {
  active.resize(100000);
  std::iota(active.begin(), active.end(), 0);
  FxListSelect(dialog["active"], {70000});
  show(dialog, [&](Driver& op) {
    const int top = op.top_line("active");
    EXPECT_NEAR(top, 70000, 20);
    op.run([&] {
      active.push_back(100000);
      // The new row goes to the end, far below what is in sight, so the top line must not move.
      FxColumnListRowChanged(dialog["active"], FxRowChange::inserted, -1);
    });
    EXPECT_EQ(op.top_line("active"), top);
    // The row lies beyond 65535. Cut to 16 bits it would be row 64, and the wrong page would open.
    op.double_click("active", 65600);
    op.press("Ctrl+A");
  });
  EXPECT_EQ(opened, 65600);
  EXPECT_EQ(FxListSelection(dialog["active"]).size(), active.size());
  // The list has over a hundred thousand rows, so neither finding the selected row nor selecting
  // them all may ask for every cell.
  EXPECT_LT(cells_asked, 1000);
}

TEST(Cells, AreFittedAtWholeCharacters) {
  // The measure counts characters, so the two bytes of an umlaut count as one and a cut between
  // them would show.
  const auto fit = [](FxFit where, int width) {
    return FxFitText("äbcdefghiö", where, width,
                     [](std::string_view text) { return int(FwStrCountCharacters(text)); });
  };
  EXPECT_EQ(fit(FxFit::end, 10), "äbcdefghiö");
  EXPECT_EQ(fit(FxFit::end, 9), "äbcdef...");
  EXPECT_EQ(fit(FxFit::start, 4), "...ö");
  // Three of the six places go to the dots. Of the other three the front gets two and the end one.
  EXPECT_EQ(fit(FxFit::middle, 6), "äb...ö");
  // Not even the dots fit here, but they are still what is returned.
  EXPECT_EQ(fit(FxFit::middle, 2), "...");
  EXPECT_EQ(fit(FxFit::none, 2), "äbcdefghiö");
}

TEST_F(GuiTest, OldTextOfALogIsProtected) {
  FxDialogRecord dialog(layout_of("dialog \"Executive\"\n log text input"));
  FxControlItem& log = dialog["text"];
  Texts lines;
  log.on_change = [&](const FxControlEvent& event) {
    lines.push_back(std::get<std::string>(event.value));
  };
  FxLogAppend(log, "PS>");
  show(dialog, [&](Driver& op) {
    // Backspace, X, Delete, Ctrl+X and Ctrl+V would each alter old text, so each beeps once.
    // Moving and selecting there is allowed and silent.
    op.press("Backspace, Left, X, Delete, Ctrl+A, Ctrl+X, Ctrl+V, Ctrl+End");
    EXPECT_EQ(beeps, 5);
    op.type("1 2");
    // The two bytes of an "ä" arrive in separate calls, so the first has to be held back until the
    // second comes. The stray byte after it becomes U+FFFD, and the bell leaves no character.
    op.run([&] { FxLogAppend(log, "\xC3"); });
    op.run([&] { FxLogAppend(log, "\xA4\a\xFF\n"); });
    op.type(" add\nlost");
    op.press("Ctrl+U, K, Ctrl+R, Return, Escape");
    // Output that arrived during typing stands before the unfinished "1 2". Ctrl+U took "lost"
    // away, and Ctrl+R wrote the "k" once more on a line of its own.
    EXPECT_EQ(op.text("text"), "PS>ä\uFFFD\n1 2 add\nk\nk\n");
    op.press("Ctrl+D");
  });
  EXPECT_THAT(lines, ElementsAre("1 2 add\n", "k\n"));
  EXPECT_EQ(beeps, 6);
  EXPECT_FALSE(FxDialogIsVisible(dialog));
}

TEST_F(GuiTest, ALogKeepsItsLastMegabyteAndTheOperatorsPlace) {
  FxDialogRecord dialog(layout_of("dialog \"Monitor\"\n log text"));
  const auto add = [&](int count) {
    // Each line has 49 letters and a line end, 50 bytes in all.
    for (int line = 0; line < count; line++)
      FxLogAppend(dialog["text"], std::string(49, 'x') + '\n');
  };
  show(dialog, [&](Driver& op) {
    op.run([&] { add(200); });
    // At the end of the text the log follows what is added.
    EXPECT_GT(op.top_line("text"), 150);
    op.press("Ctrl+Home");
    op.run([&] { add(200); });
    // Away from the end it stays where the operator is reading, though 200 more lines came in
    // below.
    EXPECT_EQ(op.top_line("text"), 0);
    op.press("Ctrl+End");
    // Each of these adds 750000 bytes, so both together go past the limit and the oldest text has
    // to make way.
    op.run([&] { add(15000); });
    op.run([&] { add(15000); });
    op.run([&] { FxLogAppend(dialog["text"], std::string(20000, 'y') + "end"); });
    const std::string text = op.text("text");
    // The log may be cut in larger pieces, so its size need only come within an eighth of the
    // limit.
    EXPECT_NEAR(double(text.size()), double(kFxLogSize), kFxLogSize / 8.0);
    EXPECT_TRUE(text.ends_with("yend"));
    EXPECT_GT(op.top_line("text"), 20000);
  });
}

// Qt reads the scale factor when it starts. This must therefore be the first base of View: it is
// built before GuiTest starts the toolkit and destroyed after GuiTest has shut it down.
struct ScaledScreen : testing::WithParamInterface<const char*> {
  ScaledScreen() { setenv("QT_SCALE_FACTOR", GetParam(), 1); }
  ~ScaledScreen() { unsetenv("QT_SCALE_FACTOR"); }
};
class View : public ScaledScreen, public GuiTest {};

TEST_P(View, ShowsItsOwnersPixelsOneToOneAndAsksOnlyForNewOnes) {
  FxDialogRecord dialog(layout_of("dialog \"Roam\"\n view page width 30 lines 10 stretch"));
  // With both coordinates below 4096 each pixel has a colour of its own within 24 bits, so a wrong
  // offset shows at once.
  const auto colour = [](int x, int y) { return uint32_t(x << 12 | y); };
  int64_t asked = 0;
  Texts pointer;
  dialog["page"].paint = [&](const FxPixels& pixels) {
    asked += pixels.area.width * pixels.area.height;
    for (int y = 0; y < pixels.area.height; y++) {
      for (int x = 0; x < pixels.area.width; x++)
        pixels.row(y)[x] = colour(pixels.area.x + x, pixels.area.y + y);
    }
  };
  dialog["page"].on_pointer = [&](const FxPointer& at) {
    if (at.action != FxPointer::kShift)
      pointer.push_back(testing::PrintToString(std::tuple(int(at.action), at.x, at.shift)));
  };
  // Opened before the script so that its view exists and can be given its extent.
  FxDialogOpenModeless(dialog);
  FxPixelView& view = *FxViewOf(dialog["page"]);
  view.set_extent(4000, 3000);
  show(dialog, [&](Driver& op) {
    // The 9999 lies beyond the 3000 rows, so the view stops at its lower end.
    op.run([&] { view.scroll_to(1000, 9999); });
    const FxRect sight = view.visible();
    // Of a line beyond the last a part may be in sight.
    EXPECT_THAT(sight.y + sight.height, testing::AnyOf(3000, 3001));
    const auto shows = [&](int left, int top) {
      // Columns at the left edge, further in and close to the right edge would show a picture that
      // is stretched or drifts when the screen is scaled.
      for (const int x : {0, 1, 2, 101, sight.width - 2}) {
        EXPECT_EQ(op.pixel("page", x, 33), colour(left + x, top + 33)) << x;
      }
    };
    shows(1000, sight.y);
    asked = 0;
    op.press("Right");
    shows(1008, sight.y);
    // One step is 8 pixels, so just a strip of 8 columns is painted anew. Its height leaves out
    // the part of a line beyond the last.
    EXPECT_EQ(asked, 8 * (3000 - sight.y));
    op.press("Up, Left");
    shows(1000, sight.y - 8);
    op.turn_wheel("page", -2);
    // Two notches up make 240 pixels, and the Up before them made 8.
    shows(1000, sight.y - 248);
    op.turn_wheel("page", 1, true);
    shows(1120, sight.y - 248);
    op.drag("page", 30, 10, 60, 10, true);
    op.run([&] {
      // The extent is now smaller than the window, so what lies outside it is grey. The
      // crosshair's row is outside as well, but its column still crosses the picture.
      view.set_extent(10, 10);
      view.show_crosshair(5, 50);
    });
    EXPECT_EQ(op.pixel("page", 20, 20), 0x7F7F7Fu);
    // The crosshair inverts what it covers: colour(5, 1) is 0x005001 and shows as 0xFFAFFE.
    EXPECT_EQ(op.pixel("page", 5, 1), 0xFFFFFF - colour(5, 1));
  });
  // The press, the move and the release, each with the shift key held.
  EXPECT_THAT(pointer, ElementsAre("(0, 30, true)", "(1, 60, true)", "(2, 60, true)"));
}
// At 1.25 the edges of pixels need not fall on whole units, which the even factors 1 and 2 would
// not bring out.
INSTANTIATE_TEST_SUITE_P(Screens, View, testing::Values("1", "1.25", "2"));

}  // namespace
}  // namespace rip
