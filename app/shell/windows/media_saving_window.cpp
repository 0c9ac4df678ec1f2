// The window of the open flats and their pages.
#include <algorithm>

#include "app/managers/windows/shown_unit.h"
#include "app/shell/media_saving/media_saving_start.h"
#include "app/shell/windows/media_windows.h"
#include "app/shell/windows/shell_window.h"
#include "app/shell/windows/views.h"
#include "framework/format.h"
#include "framework/gui/lists.h"

namespace rip {
namespace {

// Lists the open flats with their pages and lets the operator roam, delete or print them and edit
// the settings of media saving. The list works on a copy of the flats as rows, which read_flats
// renews after each action and on updates while the window is shown. The settings are edited in a
// copy as well: choices are stored as they are made, numbers only on Apply. Whether the window is
// open is itself one of those settings, so toggling writes it there before showing or hiding.
constexpr UnitKind kMinutes = {"StandardTimes", "minutes"};
constexpr double kLargestMargin = 99999;

struct FlatRow {
  // Lets read_flats compare the whole list with the former one.
  bool operator==(const FlatRow&) const = default;
  int32_t flat;
  std::string file;  // of a page; empty in a flat's own row
  Names cells;
};

// Rounds to a whole number: 299.6 gives "300".
std::string whole(float number) {
  return FwFormat(FormatMode::plain, "%.0f", double{number});
}

// Puts each flat's row directly before those of its pages, so a flat with two pages takes three
// rows. All rows have six cells, as the list asks for cells by column without a check.
std::vector<FlatRow> rows_of(const MediaSaving& saving) {
  std::vector<FlatRow> rows;
  for (const OpenFlat& flat : saving.flats()) {
    rows.push_back(
        {flat.number,
         "",
         {std::to_string(flat.number), shown_device(flat.device_name), "", whole(flat.coverage),
          whole(flat.x_resolution) + "/" + whole(flat.y_resolution),
          std::to_string(flat.raster_depth)}});
    for (const FlatPage& page : flat.pages) {
      rows.push_back(
          {flat.number, page.pgb_name.text(), {"", "", page.job_name.text(), "", "", ""}});
    }
  }
  return rows;
}

class MediaSavingWindow : public ShellWindow {
 public:
  explicit MediaSavingWindow(MediaSaving& saving);
  void read_flats();

 private:
  // None unless all that are selected are pages, or all are flats.
  std::vector<FlatRow> selected(bool pages);
  void bind_list();
  void bind_settings();
  void store(bool with_numbers);

  // A reference, so the object has to outlive the window.
  MediaSaving& saving_;
  MediaSavingSettings edited_;
  std::vector<FlatRow> rows_;
};

MediaSavingWindow* saving_window = nullptr;

MediaSavingWindow::MediaSavingWindow(MediaSaving& saving)
    : ShellWindow("media_saving", {660, 300}), saving_(saving), edited_(saving.settings()) {
  bind_list();
  bind_settings();
  on_close = [] {
    ToggleMediaSavingWindow();
    UpdateAllMenus();
  };
}

void MediaSavingWindow::read_flats() {
  const std::vector<FlatRow> rows = rows_of(saving_);
  // The list is told of a change only if some row differs, but the controls are refreshed in
  // either case.
  if (std::exchange(rows_, rows) != rows) FxControlListChanged((*this)["list"]);
  refresh();
}

std::vector<FlatRow> MediaSavingWindow::selected(bool pages) {
  std::vector<FlatRow> rows;
  for (int row : FxListSelection((*this)["list"])) {
    // A flat's row has no file, so when pages are wanted, empty() == true means the wrong kind;
    // when flats are wanted, a page gives false == false. One such row, or one past the end, makes
    // the whole answer empty.
    if (size_t(row) >= rows_.size() || rows_[size_t(row)].file.empty() == pages) return {};
    rows.push_back(rows_[size_t(row)]);
  }
  return rows;
}

void MediaSavingWindow::bind_list() {
  (*this)["list"].rows = {
      .count = [this] { return int(rows_.size()); },
      .cell = [this](int row, int column) { return rows_[size_t(row)].cells[size_t(column)]; },
      .identity =
          [this](int index) {
            // Identifies a row by its flat's number or a hash of its page's file, not by its
            // position, which shifts as flats and pages come and go.
            const FlatRow& row = rows_[size_t(index)];
            return row.file.empty() ? row.flat : int64_t(std::hash<std::string>()(row.file));
          }};
  // Roaming takes exactly one page, whereas deleting and printing take one or more.
  enable_when("roam", [this] { return selected(true).size() == 1 && !ViewsHoldUpOutput(); });
  enable_when("delete", [this] { return !selected(true).empty() && !IsRoamViewOpen(); });
  enable_when("print", [this] { return !selected(false).empty() && !IsRoamViewOpen(); });
  on_press("roam", [this] {
    for (const FlatRow& page : selected(true)) StartRoam(saving_.folder(), {page.file});
  });
  on_press("delete", [this] {
    Names files;
    // The names are gathered first, so that the pages are deleted in one call.
    for (const FlatRow& page : selected(true)) files.push_back(page.file);
    saving_.delete_pages(files);
    read_flats();
  });
  on_press("print", [this] {
    // selected() returns copies, so the loop does not depend on rows_ while flats are being
    // output.
    for (const FlatRow& flat : selected(false)) saving_.OutputFlat(flat.flat);
    read_flats();
  });
}

void MediaSavingWindow::bind_settings() {
  (*this)["margin"].field = with_range(FxFieldOf(edited_.margin), 0, kLargestMargin);
  (*this)["margin_units"].field = FxFieldOf(edited_.margin_units);
  (*this)["time"].field = FxFieldOf(edited_.time);
  (*this)["time_units"].field = FxFieldOf(edited_.time_units);
  (*this)["time_out"].field = FxFieldOf(edited_.time_out);
  (*this)["order"].field = FxFieldOf(edited_.strategy);
  (*this)["order"].choices = [] {
    return Names(std::begin(kFlatStrategyNames), std::end(kFlatStrategyNames));
  };
  ShownUnit(*this, "margin_units", edited_.margin_units, kPoints).convert({"margin"});
  ShownUnit(*this, "time_units", edited_.time_units, kMinutes).convert({"time"});
  enable_when("waiting", [this] { return bool(edited_.time_out); });
  for (const char* name : {"margin_units", "time_units", "time_out", "order"}) {
    FxControlItem& item = (*this)[name];
    // Keeps the handler that the control already has and runs it before storing. The fields and
    // units therefore have to be bound above this loop, or their handlers could replace this one.
    item.on_change = [this, first = item.on_change](const FxControlEvent& event) {
      if (first) first(event);
      store(false);
    };
  }
  on_press("apply", [this] { store(true); });
}

// Margin and time wait for Apply.
void MediaSavingWindow::store(bool with_numbers) {
  const MediaSavingSettings applied = saving_.settings();
  MediaSavingSettings settings = edited_;
  // The visible flag in edited_ dates from when the window was made. The toggle changes it
  // elsewhere, so the applied value has to be taken.
  settings.visible = applied.visible;
  // With a margin of 10 applied and 20 typed, changing the order stores the new order with 10. The
  // 20 stays in edited_ until Apply.
  if (!with_numbers) {
    settings.margin = applied.margin;
    settings.time = applied.time;
  }
  // If the settings are refused, the edited time goes back to the applied one; the other edits
  // stay.
  if (!saving_.set_settings(settings)) edited_.time = applied.time;
}

}  // namespace

void ShowMediaSavingWindow() {
  if (!GetMediaSaving()) return;
  // Made once and kept; later calls only read the flats again and show or hide it.
  if (!saving_window) saving_window = new MediaSavingWindow(*GetMediaSaving());
  saving_window->read_flats();
  saving_window->show(IsMediaSavingWindowOpen());
  if (saving_window->is_shown()) OfferUnprocessedPages();
}

void ToggleMediaSavingWindow() {
  MediaSaving* saving = GetMediaSaving();
  if (!saving) return;
  MediaSavingSettings settings = saving->settings();
  settings.visible = !settings.visible;
  // The whole settings are copied and written back, so only visible changes.
  saving->set_settings(settings);
  ShowMediaSavingWindow();
}

bool IsMediaSavingWindowOpen() {
  return GetMediaSaving() && GetMediaSaving()->settings().visible;
}

void UpdateMediaSavingWindow() {
  // A hidden window is not kept up to date, since ShowMediaSavingWindow reads the flats before
  // showing it.
  if (saving_window && saving_window->is_shown() && GetMediaSaving()) saving_window->read_flats();
}

}  // namespace rip
