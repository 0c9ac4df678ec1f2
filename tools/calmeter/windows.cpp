// The main window with its menus, and the dialogs of a measurement.
#include "tools/calmeter/windows.h"

#include <algorithm>
#include <utility>

#include "framework/control.h"
#include "framework/gui/alerts.h"
#include "framework/gui/gui.h"
#include "framework/gui/lists.h"
#include "framework/gui/manager_kit.h"
#include "framework/gui/menus.h"
#include "platform/ending.h"
#include "tools/calmeter/calmeter.h"
#include "tools/calmeter/pending.h"

namespace rip {
namespace {

using Texts = std::vector<std::string>;

// Runs the tool behind a main window, whose loop handles messages and starts measurements. The
// window is also the operator that the tool talks to, so a running measurement calls back into it
// for dialogs, alerts, progress and the question whether to go on. Menu handlers that start, abort
// or leave set flags, which the loop and goes_on() look at. The colorants dialog changes the
// caller's entries in place, while the configuration is edited in a copy.
constexpr const char* kReadTarget = "R,C-R,Read Target";
// Shown by the same menu entry while a measurement runs.
constexpr const char* kAbortTarget = "A,C-.,Abort Target";

std::string text_of(const Measurement& measurement) {
  return FwFormat(FormatMode::plain, "%s %s", measurement.filter.c_str(),
                  measurement.system.c_str());
}

// What is set stays among the choices, also when nobody offers it any more.
std::function<Texts()> choices_with(Texts texts, const ConfigName& current) {
  if (!std::ranges::count(texts, current.text())) texts.push_back(current.text());
  // The function holds its own copy of the texts, because the dialog calls it after this one has
  // returned.
  return [texts] { return texts; };
}

std::optional<std::string> run_pending_dialog(const Texts& names) {
  FxDialogRecord dialog("calmeter_pending");
  FxControlItem& list = dialog["pending"];
  list.rows = {.count = [&] { return int(names.size()); },
               .cell = [&](int row, int) { return names[size_t(row)]; }};
  FxListSelect(list, {int(names.size()) - 1});  // the latest
  list.on_activate = [&] { FxDialogEnd(dialog, 1); };
  // Without a selected row the result would be names[size_t(-1)], far outside the list, so OK is
  // kept off.
  dialog.on_update = [&] { FxControlEnable(dialog["ok"], FxListSelectedRow(list) >= 0); };
  if (!run_dialog(dialog)) return {};
  return names[size_t(FxListSelectedRow(list))];
}

// The controls below the list are those of its selected row.
bool run_colorants_dialog(std::vector<ColorantEntry>& colorants, bool all_needed) {
  FxDialogRecord dialog("calmeter_colorants");
  FxControlItem& list = dialog["colorants"];
  // The row that the fields below work on. It keeps its last value when the selection is lost, so
  // the fields always have an entry to show; `colorants` must therefore not be empty.
  size_t row = 0;
  list.rows = {.count = [&] { return int(colorants.size()); },
               .cell =
                   [&](int index, int column) {
                     const ColorantEntry& entry = colorants[size_t(index)];
                     if (column == 0) return entry.name;
                     return entry.selected ? text_of(entry.measurement()) : "(not measured)";
                   }};
  FxListSelect(list, {0});
  list.on_change = [&](const FxControlEvent&) {
    if (FxListSelectedRow(list) >= 0) row = size_t(FxListSelectedRow(list));
    // Each colorant has its own offers, so the choices have to be fetched again for the new row.
    FxControlListChanged(dialog["measurement"]);
  };
  dialog["measure"].field = {
      .type = FxType::truth,
      .get = [&] { return colorants[row].selected; },
      .set = [&](const FxValue& on) { colorants[row].selected = std::get<bool>(on); }};
  dialog["measurement"].field = {.type = FxType::integer,
                                 .get = [&] { return int32_t(colorants[row].chosen); },
                                 .set =
                                     [&](const FxValue& chosen) {
                                       // Kept within the offers: with three of them, 7 becomes 2,
                                       // and so does a negative number, which turns into a huge
                                       // size_t. There must be at least one offer, or the
                                       // subtraction would wrap around.
                                       colorants[row].chosen =
                                           std::min(size_t(std::get<int32_t>(chosen)),
                                                    colorants[row].offered.size() - 1);
                                     }};
  dialog["measurement"].choices = [&] {
    Texts texts;
    for (const Measurement& one : colorants[row].offered) texts.push_back(text_of(one));
    return texts;
  };
  // The list shows both values in its second column and has to follow either.
  dialog["measure"].on_change =
      dialog["measurement"].on_change = [&](const FxControlEvent&) { FxControlListChanged(list); };
  dialog.on_update = [&] {
    const bool has_row = FxListSelectedRow(list) >= 0;
    // When all are needed, none can be switched off, though its measurement may still be changed.
    FxControlEnable(dialog["measure"], has_row && !all_needed);
    FxControlEnable(dialog["measurement"], has_row && colorants[row].selected);
    FxControlEnable(dialog["ok"], std::ranges::any_of(colorants, &ColorantEntry::selected));
  };
  return run_dialog(dialog);
}

std::optional<std::string> run_output_dialog() {
  std::string name = "import";
  FxDialogRecord dialog("calmeter_output");
  dialog["name"].field = FxFieldOf(name, 256);
  dialog.on_ok = [&] {
    // An empty name is accepted and returned as an empty string, which is not the same as the
    // nothing returned when the dialog is cancelled.
    return name.empty() || is_plain_file_name(name) ||
           FxControlRefuse(dialog["name"], "Please give the name of a file, without a folder");
  };
  return run_dialog(dialog) ? std::optional(name) : std::nullopt;
}

class MainWindow final : public Operator {
 public:
  explicit MainWindow(const std::string& folder) : tool_(folder, *this) {
    // A reference, so the fields show new values as soon as configure() has assigned them.
    const Configuration& configuration = tool_.configuration;
    window_["instrument"].field = FxFieldShowing([&] { return configuration.instrument.text(); });
    window_["channel"].field = FxFieldShowing([&] { return configuration.channel.text(); });
    window_["strip"].field = FxFieldShowing([&] { return progress_; });
    make_menus();
  }

  // A measurement runs from here and not from its handler, so that the menus stay alive meanwhile.
  void run() {
    FxDialogShow(window_);
    tool_.start();
    // The window was up before the start, and its fields have to show the configuration as it is
    // now.
    FxDialogRefresh(window_);
    while (!leaves()) {
      FcControlPoll(false, false);
      // Waits only when the pump answers false, so that messages in a row are handled without
      // pauses.
      if (!FcControlPumpMessages()) FxSleepBriefly(kIdleMilliseconds);
      if (measuring_) measure();
    }
    tool_.instruments.instrument_close();
  }

  void report(Failure, const std::string& text) override {
    // The code is of no use here, since the program doesn't end with it. Once it is leaving, an
    // alert would only hold up the end.
    if (!leaves()) FxAlertText(FxAlertKind::warning, text);
  }
  bool confirm(const std::string& question, bool) override {
    // Asked again after the question, because the tool may have been told to leave while it was
    // open; the answer is then no.
    return !leaves() && FxQuestionText(FxAlertKind::question, measuring_, question) && !leaves();
  }
  std::optional<std::string> choose_pending(const Texts& names) override {
    return run_pending_dialog(names);
  }
  bool choose_colorants(std::vector<ColorantEntry>& colorants, bool all_needed) override {
    return run_colorants_dialog(colorants, all_needed);
  }
  std::optional<std::string> choose_output_file() override { return run_output_dialog(); }

  void show_progress(const std::string& text) override {
    progress_ = text;
    FxDialogRefresh(window_);
  }
  bool goes_on() override {
    // The main loop is held up by the measurement, so this is where a press of Abort or Exit gets
    // handled. Without it neither flag would change between the calls to the instrument.
    FcControlPumpMessages();
    return !aborted_ && !leaves();
  }

 private:
  static constexpr int kIdleMilliseconds = 200;

  bool leaves() const { return leaving_ || platform::stop_requested(); }

  void make_menus() {
    FcMenuElement& bar = FcMenuBarCreate(window_);
    FcMenuElement& file = FcMenuPopupCreate(bar, "F,,File");
    purge_ = &FcMenuCommandCreate(file, "P,C-P,Purge...", [this] {
      purge_pending_command(tool_.configuration.caldata(), *this);
    });
    FcMenuSeparatorCreate(file);
    configure_ = &FcMenuCommandCreate(file, "F,C-F,Configure...", [this] { configure(); });
    // One entry for both commands. When idle, the old value is false, so `aborted_` is cleared and
    // the measurement is asked for. During one, the old value is true: `aborted_` is set and
    // `measuring_` stays as it is.
    read_ = &FcMenuCommandCreate(file, kReadTarget,
                                 [this] { aborted_ = std::exchange(measuring_, true); });
    FcMenuSeparatorCreate(file);
    FcMenuCommandCreate(file, "E,C-X,Exit", FcMenuKind::quit, [this] { leave(); });
    FcMenuCommandCreate(FcMenuPopupCreate(bar, "H,,Help"), "About Calmeter...", [] {
      FxDialogRecord about("calmeter_about");
      run_dialog(about);
    });
  }

  // The desktop's session may end under a dialog.
  void leave() {
    leaving_ = true;
    // A copy, since ending a dialog may change the list that is being walked.
    const std::vector open(FxOpenDialogs().begin(), FxOpenDialogs().end());
    for (FxDialogRecord* dialog : open) {
      // The main window is not ended here; its loop stops by `leaving_`.
      if (dialog != &window_) FxDialogEnd(*dialog, 0);
    }
  }

  void show_measuring(bool on) {
    FcMenuElementSetText(*read_, on ? kAbortTarget : kReadTarget);
    // Neither may run from the menu during a measurement: one deletes pending files, the other can
    // close the instrument. The entry for reading stays on, as it now aborts.
    FcMenuElementEnable(*purge_, !on);
    FcMenuElementEnable(*configure_, !on);
    show_progress("");
  }

  void measure() {
    show_measuring(true);
    tool_.read_target_command();
    // The flag falls only after the command has returned; until then a press of the entry means
    // abort.
    show_measuring(measuring_ = false);
  }

  void configure() {
    // The dialog writes into this copy, so cancelling leaves the tool's configuration as it was.
    Configuration edited = tool_.configuration;
    FxDialogRecord dialog("calmeter_configure", kConfigurationKeys, &edited);
    Texts instruments;
    for (const InstrumentRecord& one : tool_.instruments.all()) instruments.push_back(one.name);
    dialog["/MeasuringInstrument"].choices = choices_with(instruments, edited.instrument);
    dialog["/CommsChannel"].choices =
        choices_with({std::begin(kChannels), std::end(kChannels)}, edited.channel);
    dialog["/MeasurementType"].choices =
        choices_with(measurement_type_names(), edited.measurement_type);
    dialog["/Media"].choices = choices_with({std::begin(kMedia), std::end(kMedia)}, edited.media);
    // The file is written before the tool takes the new values over.
    dialog.on_ok = [&] { return write_configuration(tool_.configuration_path(), edited, *this); };
    if (!run_dialog(dialog)) return;
    // Compared before the assignment below, while the old name is still known. The instrument is
    // closed only if another was chosen.
    if (!(edited.instrument == tool_.configuration.instrument))
      tool_.instruments.instrument_close();
    tool_.configuration = edited;
    FxDialogRefresh(window_);
  }

  FxDialogRecord window_{"calmeter"};
  FcMenuElement *purge_, *configure_, *read_;
  std::string progress_;
  bool measuring_ = false;
  bool aborted_ = false;
  bool leaving_ = false;
  // Declared last: it is given `*this` as its operator, so the window and the flags have to exist
  // before it and outlast it.
  Calmeter tool_;
};

}  // namespace

void run_calmeter_windows(const std::string& folder) {
  MainWindow(folder).run();
}

}  // namespace rip
