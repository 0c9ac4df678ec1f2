// What holds for every dialog that edits settings, and for any way of working them.
#include <cmath>
#include <random>

#include "app/shell/monitor.h"
#include "framework/gui/dialog.h"
#include "framework/gui/lists.h"
#include "tests/calibration/judge.h"
#include "tests/managers/office.h"

namespace rip {
namespace {

// The name labels traces and pictures. Entries of fixed are compared with the start of a control's
// name, so "channel" also covers longer names that begin with it.
struct Way {
  const char* name;
  void (*command)();
  Texts steps;       // from the command's window to the dialog
  Texts fixed = {};  // controls that other tests are about
};

const Texts kPlates = {"#Plates", "edit"};
// The steps are taken by value and extended at the front: {"layout"} becomes {"#Plates", "edit",
// "layout"}. kPlates has to be defined above kWays, whose initialization calls this.
Texts in_plates(Texts steps) {
  steps.insert(steps.begin(), kPlates.begin(), kPlates.end());
  return steps;
}
const Texts kScreenedStyle = {"device=TIFF", "#CMYK separations, 1 bit", "edit"};

// Tests rely on the shape of the steps: the last one opens the dialog, and where the dialog edits
// a name, the one before it selects the row. The objects named here are partly made by furnish(),
// which must run first.
const Way kWays[] = {
    {"page_setup", OpenPageSetupManager, kPlates, {"device", "style", "color", "calibration"}},
    {"page_layout", OpenPageSetupManager, in_plates({"layout"}), {"/PaperType"}},
    {"options", OpenPageSetupManager, in_plates({"options"}), {"/LanguageLevel"}},
    {"extras", OpenPageSetupManager, in_plates({"options", "extras"})},
    {"pdf", OpenPageSetupManager, in_plates({"pdf"})},
    {"color_options", OpenPageSetupManager, in_plates({"color_options"}), {"/TrapType"}},
    {"edgeward_options", OpenPageSetupManager, in_plates({"color_options", "configure"})},
    {"tiff", OpenPageSetupManager, in_plates({"configure"}), {"101", "118", "119"}},
    {"device", DoDeviceManager, {"plugin=tiffout", "#Spare", "edit"}},
    {"screened_style", DoSeparationsManager, kScreenedStyle, {"/RejectPreseparatedJobs"}},
    {"precision", DoSeparationsManager, {"device=TIFF", "#Gray, 1 bit", "edit", "precision"}},
    {"contone_style", DoSeparationsManager, {"device=TIFF", "#CMYK", "edit"}},
    {"cassette", DoCassetteManager, {"#Cassette 1", "edit"}},
    {"media", RunMediaManager, {}, {"/DisableMediaManagement"}},
    {"edgeward_set", DoEdgewardManager, {"#Spare", "edit"}},
    {"seamfold_set", DoSeamfoldManager, {"#NewTrap", "edit"}},
    {"calibration_set",
     OpenCalibrationManager,
     {"device=TIFF", "space=CMYK", "#Set", "edit"},
     {"channel", "system", "solid", "negative", "patch"}},
    {"color_setup", DoColorSetupManager, {"device=TIFF", "space=CMYK", "#ICC", "edit"}},
    {"color_setup_full", DoColorSetupManager, {"device=TIFF", "space=CMYK", "#TFCS", "edit"}},
    {"rendering_intent", DoRenderingIntentManager, {"#Saturation", "edit"}},
};

// At least one dialog must be open, since back() of an empty list is undefined.
FxDialogRecord& top() {
  return *FxOpenDialogs().back();
}

bool is_editable(const FxControlItem& item) {
  // The comparison depends on the order of FxKind: kinds up to folder hold a value, and combo is
  // added because it lies beyond them.
  const bool has_value = item.kind <= FxKind::folder || item.kind == FxKind::combo;
  return has_value && FxControlIsUsable(item) && !item.has(kFxReadOnly);
}

bool is_unit_choice(const FxControlItem& item) {
  // Such a choice is known by its first entry, in the untranslated wording.
  const Texts& entries = item.shown.entries;
  return !entries.empty() && (entries[0] == "inches" || entries[0] == "dpi" || entries[0] == "lpi");
}

class Dialogs : public Office {
 protected:
  Dialogs() { server_.add_plugin("setter_plugin", "Devices/Setter"); }

  void open(const Way& way) {
    op->run(way.command);
    follow(way.steps);
  }
  // Confirms so many windows, and cancels the rest.
  void close(size_t confirmed = SIZE_MAX) {
    // The innermost window is closed first. With three open, close(1) presses ok once and then
    // cancel twice; the default confirms them all.
    for (size_t depth = FxOpenDialogs().size(); depth > 0; --depth) {
      const bool confirms = confirmed-- > 0;
      // The count is unsigned, so the decrement at zero wraps to the largest value. Setting it
      // back to zero keeps the remaining windows on cancel.
      confirmed = confirms ? confirmed : 0;
      op->click(confirms ? "ok" : "cancel");
      // Only the question about lost changes after a cancel is answered. An alert raised by ok
      // stays open and fails the check below, which prints its message.
      if (!confirms && op->has_alert()) {
        EXPECT_THAT(op->answer("yes"), HasSubstr("you will lose"));
      }
      ASSERT_EQ(FxOpenDialogs().size(), depth - 1) << (op->has_alert() ? op->text("message") : "");
    }
  }

  // Something for each dialog to edit.
  void furnish() {
    op->run(DoDeviceManager);
    follow({"plugin=tiffout", "new", "type=TIFF"});
    op->type("name", "Spare");
    close();
    for (const char* name : {"NewTrap", "Spare"}) {
      op->run(DoEdgewardManager);
      op->click("new");
      op->type("/Name", name);
      look_at("edgeward_set");
      op->click("ok");
      look_at("trapping_manager");
      close();
    }
    op->run(DoSeamfoldManager);
    op->click("new");
    close();
    open_page_setup("Plates");
    // The way "edgeward_options" goes through configure in this window, which needs Edgeward as
    // the type of trapping in Plates.
    follow({"color_options", "/TrapType=Edgeward"});
    close();
    op->run(DoSeparationsManager);
    follow({"device=TIFF", "#Gray, 1 bit", "edit"});
    for (const char* box : {"/AccurateScreens", "/ScreenExtraGrays"}) {
      // A click toggles, so a box that is already ticked must be left alone.
      if (!op->is_checked(box)) op->click(box);
    }
    close();
    op->run(OpenCalibrationManager);
    follow({"device=TIFF", "space=CMYK", "new"});
    op->type("name", "Set");
    close();
    op->run(DoInstallIccProfile);
    op->choose_files({kPress});
    follow({"/InterpretAs", "/ProfileBox", "/ProfileForDevice=TIFF"});
    look_at("install_icc");
    close();
    // The installation has to be finished before the new profile can be chosen by name below.
    finish_jobs();
    op->run(DoColorSetupManager);
    follow({"device=TIFF", "space=CMYK"});
    for (const std::string type : {"ICC", "TFCS"}) {
      op->click("new");
      look_at("create_color_setup");
      follow({type, "/Profile=ISOcoated_v2_300_bas"});
      for (const char* intent : {"intent", "/Picture", "/Logo", "/Other"}) {
        // Not both types of setup need have all four lists, so each is looked up before its last
        // entry is chosen.
        if (top().find(intent)) op->choose(intent, op->entries(intent).back());
      }
      save_as(type);
    }
    close();
  }

  // Gives one line "name: value" for each editable control, in dialog order. The restart test
  // compares these texts and reads the first control's name from them.
  std::string shown_values() {
    std::string values;
    for (const FxControlItem& item : top().items) {
      if (!is_editable(item)) continue;
      const std::string value = item.kind == FxKind::check
                                    ? std::to_string(op->is_checked(item.name))
                                    : op->text(item.name);
      // For a masked field the text held by the record is taken, not the one on display.
      values += item.name + ": " + (item.has(kFxMasked) ? item.shown.text : value) + "\n";
    }
    return values;
  }

  void change(const FxControlItem& item) {
    const Texts& entries = item.shown.entries;
    if (item.kind == FxKind::check) return op->click(item.name);
    if (!entries.empty()) {
      // Moves to the next entry and wraps: number 2 of three entries gives 3 % 3 = 0. With no
      // choice yet, at -1, it takes entry 0. A single entry stays as it is.
      return op->choose(item.name, entries[size_t(item.shown.number + 1) % entries.size()]);
    }
    if (item.kind == FxKind::choice) return;
    if (item.kind == FxKind::folder) return op->enter(item.name, "Elsewhere/");
    if (item.kind == FxKind::text) return op->enter(item.name, item.shown.text + "7");
    const FxRange range = FxControlRange(item);
    const double now = FxValueNumber(item.field.get());
    // The step is 5 in the last decimal shown: with two decimals 5 * 0.01 = 0.05, which survives
    // rounding to the displayed text.
    const double step = item.kind == FxKind::integer ? 1 : 5 * std::pow(0.1, item.decimals);
    // Equal bounds mean that there is no range. Otherwise a value that would pass the upper bound
    // goes down instead: 10.00 with an upper bound of 10 becomes 9.95.
    const bool has_room = range.lower == range.upper || now + step <= range.upper;
    op->enter(item.name, FxValueText(float(has_room ? now + step : now - step),
                                     item.kind == FxKind::integer ? 0 : item.decimals));
  }
  // Units first, so that the numbers are typed in the ones that they will be shown in.
  void change_all(const Way& way, int most = 100) {
    for (const bool units : {true, false}) {
      for (const FxControlItem& item : top().items) {
        auto is_it = [&](const std::string& start) { return item.name.starts_with(start); };
        if (!is_editable(item) || std::ranges::any_of(way.fixed, is_it)) continue;
        // The budget is spent only on controls that belong to the current pass, so with a limit of
        // 2 unit choices are changed before numbers.
        if (is_unit_choice(item) == units && most-- > 0) change(item);
      }
    }
  }
};

// Each run takes a third of the dialogs.
class EveryDialog : public Dialogs, public testing::WithParamInterface<size_t> {
 protected:
  static std::vector<Way> ways() {
    std::vector<Way> share;
    // The parameter is the first index: 1 takes the ways 1, 4, 7 and so on. The stride must equal
    // the number of values in the instantiation below, or some ways would be left out or run
    // twice.
    for (size_t way = GetParam(); way < std::size(kWays); way += 3) share.push_back(kWays[way]);
    return share;
  }
};
INSTANTIATE_TEST_SUITE_P(Third, EveryDialog, testing::Values(0, 1, 2));

TEST_P(EveryDialog, OkWithoutAChangeAndCancelAtAnyDepthLeaveEverySettingAsItWas) {
  work([&] {
    furnish();
    for (const Way& way : ways()) {
      SCOPED_TRACE(way.name);
      op->run(way.command);
      // The media window opens directly and has no steps, so there is no last one to split off.
      // For the others the manager is looked at before the final step.
      if (!way.steps.empty()) {
        follow({way.steps.begin(), way.steps.end() - 1});
        if (top().find("list")) look_at(std::string("manager_of_") + way.name);
        follow({way.steps.back()});
      }
      look_at(way.name);
      // The last unit of each choice is saved first, so that the comparison below starts from
      // settings that were already stored with these units.
      for (const FxControlItem& item : top().items) {
        if (is_editable(item) && is_unit_choice(item))
          op->choose(item.name, item.shown.entries.back());
      }
      close();

      const auto before = settings();
      open(way);
      // Typing back the rounded text that a field shows must not count as a change, even where the
      // stored number is more precise.
      for (const FxControlItem& item : top().items) {
        if (is_editable(item) && item.kind == FxKind::real)
          op->enter(item.name, op->text(item.name));
      }
      const size_t depth = FxOpenDialogs().size();
      close();
      ASSERT_EQ(settings(), before);
      // With a depth of 3 this confirms 0, 1 and 2 windows. The outermost is cancelled each time,
      // so changes accepted further in must be dropped too.
      for (size_t confirmed = 0; confirmed < depth; ++confirmed) {
        open(way);
        change_all(way, 2);
        close(confirmed);
        ASSERT_EQ(settings(), before) << confirmed;
      }
    }
  });
}

// The language for tests has wider texts, and none of them is what the records hold.
TEST_F(Dialogs, AllFitInAnotherLanguage) {
  work([&] { furnish(); });
  // The language is switched between two runs: the first furnishes in the usual one, the second
  // opens the same objects in the other.
  setenv("LANG", "INV", 1);
  work([&] {
    for (const Way& way : kWays) {
      SCOPED_TRACE(way.name);
      op->run(way.command);
      for (const std::string& step : way.steps) {
        // Colour spaces are chosen by their displayed text and need translating; the 6 is the
        // length of "space=". The other steps are followed as they stand.
        follow({step.starts_with("space=") ? "space=" + translated(step.substr(6)) : step});
      }
      look_at(std::string("inv_") + way.name);
      close();
    }
  });
  unsetenv("LANG");
  // The language is back to normal here, and a job shows that what was confirmed in the other one
  // can still be used.
  server_.drop("job.ps", "showpage");
  EXPECT_THAT(server_.run(), Not(HasSubstr("Error")));
}

TEST_P(EveryDialog, EachFieldComesBackAfterARestart) {
  work([&] { furnish(); });
  // Each way is a copy, because the step that selects its row may be altered below.
  for (Way way : ways()) {
    SCOPED_TRACE(way.name);
    work([&] {
      open(way);
      const std::string before = shown_values();
      change_all(way);
      EXPECT_NE(shown_values(), before);
      // The values are written down before the windows close and are read back from this file
      // after the restart.
      server_.dv.write("shown", shown_values());
      close();
    });
    // The name is among what has changed.
    const std::string first =
        server_.dv.read("shown").substr(0, server_.dv.read("shown").find(':'));
    // Changing a text appends a 7, so a renamed "#Spare" must be looked for as "#Spare7" in the
    // next run. The row is the last step but one, ahead of "edit".
    if (first == "name" || first.ends_with("Name")) way.steps.end()[-2] += "7";
    work([&] {
      open(way);
      EXPECT_EQ(shown_values(), server_.dv.read("shown"));
      close(0);
    });
  }
  EXPECT_THAT(settings()["Config/Page Setups/Plates"], HasSubstr("/Password ()"));
  // After all these changes one page must still print, and give exactly one film.
  server_.drop("job.ps", "showpage");
  server_.run();
  EXPECT_EQ(server_.files("Output", ".TIF").size(), 1u);
}

// With MONKEY=SEED it takes other ways, and longer ones.
TEST_F(Dialogs, AnyButtonsAndAnyTextLeaveAFolderThatTheServerStartsOn) {
  const Texts words = {"",
                       " ",
                       "0",
                       "1",
                       "-1",
                       "50",
                       "1e30",
                       "99999999999",
                       "(x)",
                       "a/b",
                       "%",
                       "..",
                       "Press",
                       "plates",
                       "ü(",
                       "\\",
                       "0123456789012345678901234567890123456789"};
  const char* seed = getenv("MONKEY");
  std::mt19937 random(seed ? unsigned(atoi(seed)) : 1);
  // The list must not be empty, as the remainder by zero is undefined; choices without entries are
  // therefore checked before the call.
  auto one_of = [&](const auto& list) { return list[random() % std::size(list)]; };
  auto act = [&] {
    std::vector<const FxControlItem*> items;
    for (const FxControlItem& item : top().items) {
      const bool is_pressed = item.kind == FxKind::button || item.kind == FxKind::list;
      if (is_editable(item) || (is_pressed && FxControlIsUsable(item))) items.push_back(&item);
      if (item.name == "ok" && FxControlIsUsable(item))
        items.insert(items.end(), items.size() / 8, &item);
    }
    const FxControlItem& item = *one_of(items);
    // The name is copied because the action may close the dialog that holds the item.
    const std::string name = item.name;
    if (item.kind == FxKind::list) {
      const int rows = FxListRowCount(item);
      if (rows == 0) return;
      const int row = int(random() % unsigned(rows)), other = int(random() % unsigned(rows));
      if (item.has(kFxDraggable) && random() % 3 == 0) return op->drag(name, row, name, other);
      // One time in four two rows are selected, which may turn out to be the same row twice.
      return op->select_rows(name, random() % 4 ? std::vector{row} : std::vector{row, other});
    }
    if (item.kind == FxKind::check || item.kind == FxKind::button) return op->click(name);
    if (item.kind == FxKind::choice || item.mode == FxComboMode::list) {
      if (!item.shown.entries.empty()) op->choose(name, one_of(op->entries(name)));
      return;
    }
    op->enter(name, one_of(words));
  };
  work([&] {
    furnish();
    const std::vector<void (*)()> commands = {
        OpenPageSetupManager, DoDeviceManager,        DoSeparationsManager,    DoCassetteManager,
        RunMediaManager,      OpenCalibrationManager, DoEdgewardManager,       DoSeamfoldManager,
        DoColorSetupManager,  DoUninstallIccProfiles, DoRenderingIntentManager};
    for (int steps = seed ? 1500 : 300; steps > 0; --steps) {
      // Without an open window a random command is started; otherwise the topmost one is worked,
      // alerts included.
      FxOpenDialogs().empty() ? op->run(one_of(commands)) : act();
    }
    // Questions are answered yes first, so that a cancel which asks about lost changes really
    // closes its window and the loop comes to an end.
    while (!FxOpenDialogs().empty())
      op->click(top().find("yes") ? "yes" : top().find("cancel") ? "cancel" : "ok");
  });
  // The server now starts on whatever the random steps saved, and must neither complain about it
  // nor fail when stopped.
  server_.start();
  server_.wait_for("Publishing");
  EXPECT_THAT(server_.said(), testing::AllOf(Not(HasSubstr("Corrupt")), Not(HasSubstr("Unknown"))));
  EXPECT_EQ(server_.stop(), 0);
}

}  // namespace
}  // namespace rip
