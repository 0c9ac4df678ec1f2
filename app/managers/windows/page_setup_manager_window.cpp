// The Page Setup Manager.
#include <algorithm>

#include "app/managers/editing/move_rows.h"
#include "app/managers/editing/page_setup_edit.h"
#include "app/managers/editing/same_record.h"
#include "app/managers/separations_manager.h"
#include "app/managers/windows/commands.h"
#include "app/managers/windows/manager_window.h"
#include "app/managers/windows/page_setup_dialogs.h"
#include "app/managers/windows/shown_unit.h"

namespace rip {
namespace {

class PageSetupManagerWindow final : public ManagerWindow {
 public:
  PageSetupManagerWindow() : ManagerWindow("page_setup_manager") {
    index_rows();
    unit_.keep_up(list_);
  }

 private:
  int count() const override { return int(rows_.size()); }
  std::string cell(int row, int column) const override;
  bool may_edit(int row) const override { return rows_[size_t(row)].entry->usable(); }
  bool may_copy(std::span<const int> rows) const override {
    return rows.size() == 1 && may_edit(rows[0]);
  }
  bool may_remove(std::span<const int>) const override { return count() >= 2; }

  std::optional<Thing> thing(int row) const override {
    return Thing{Thing::page_setup, rows_[size_t(row)].entry->name};
  }
  void edit(int row) override;
  int add() override { return add_from(LoadDefaultPageSetupRecord()); }
  int copy(int row) override { return add_from(rows_[size_t(row)].entry->setup); }
  bool remove(int row) override;
  void after_removal() override;
  void move(std::span<const int> rows, int before) override;
  bool commit() override;

  int add_from(PageSetup setup);
  void index_rows();

  struct Row {
    std::list<PageSetupEntry>::iterator entry;
    std::string style;
  };

  PageSetupManager copy_ = CopyPageSetupList();
  std::vector<Row> rows_;
  Names deleted_;
  DeviceUserPrefsList last_choices_;
  const ShownUnit unit_{form_, "units", copy_.resolution_units, kDpi};
};

void PageSetupManagerWindow::index_rows() {
  rows_.clear();
  for (auto entry = copy_.entries.begin(); entry != copy_.entries.end(); ++entry) {
    const StyleSummary* style = FindSeparationStyle(entry->setup.device, entry->setup.style);
    rows_.push_back({entry, style ? style->name.text() : ""});
  }
}

std::string PageSetupManagerWindow::cell(int row, int column) const {
  const auto& [entry, style] = rows_[size_t(row)];
  const PageSetup& setup = entry->setup;
  if (column == 0) return entry->name;
  if (entry->state <= 0) return {};  // of a file that can't be read nothing is known
  if (column == 1) return shown_device(setup.device);
  if (column == 3) return shown_name(setup.calibration_set);
  if (column == 4) return style;
  const double x = setup.resolution[0] * unit_.factor(), y = setup.resolution[1] * unit_.factor();
  return x == y ? FwFormat(FormatMode::local, "%.1f", x)
                : FwFormat(FormatMode::local, "%.1fx%.1f", x, y);
}

void PageSetupManagerWindow::edit(int row) {
  PageSetupEntry& entry = *rows_[size_t(row)].entry;
  if (!entry.pending && LoadPageSetup(entry) != kConfigValid) return;
  PageSetup setup = entry.setup;
  PageSetupNaming naming = {entry.name, copy_, last_choices_};
  if (RunPageSetupDialog(setup, naming)) {
    changed_ |= !IsSameRecord(kPageSetupRecord, &setup, &entry.setup) ||
                setup.plugin_values != entry.setup.plugin_values;
    entry = {entry.name, kConfigValid, setup, true};
  }
  index_rows();
}

int PageSetupManagerWindow::add_from(PageSetup setup) {
  PageSetupNaming naming = {"", copy_, last_choices_};
  if (RunPageSetupDialog(setup, naming)) {
    PageSetupEntry* old = FindPageSetupEntry(naming.name, copy_);
    (old ? *old : copy_.entries.emplace_back()) = {naming.name, kConfigValid, setup, true};
    changed_ = true;
  }
  index_rows();
  FxControlListChanged(list_);
  auto is_it = [&](const Row& row) { return row.entry->name == naming.name; };
  const auto found = std::ranges::find_if(rows_, is_it);
  return found == rows_.end() ? kNoRow : int(found - rows_.begin());
}

bool PageSetupManagerWindow::remove(int row) {
  const auto entry = rows_[size_t(row)].entry;
  deleted_.push_back(entry->name);
  rows_.erase(rows_.begin() + row);
  copy_.entries.erase(entry);
  return true;
}

void PageSetupManagerWindow::after_removal() {
  if (!copy_.entries.empty()) return;
  copy_.entries.push_back(
      {DefaultPageSetupName(), kConfigValid, LoadDefaultPageSetupRecord(), true});
  index_rows();
  show_rows();
}

void PageSetupManagerWindow::move(std::span<const int> rows, int before) {
  move_rows(rows_, rows, before);
  for (const Row& row : rows_) copy_.entries.splice(copy_.entries.end(), copy_.entries, row.entry);
}

bool PageSetupManagerWindow::commit() {
  // What has become of the others while the window was open holds.
  for (const PageSetupEntry& live : page_setup_manager.entries) {
    PageSetupEntry* own = FindPageSetupEntry(live.name, copy_);
    if (own && !own->pending) *own = live;
    if (!own && row_of(deleted_, live.name) < 0) copy_.entries.push_back(live);
  }
  index_rows();
  FxControlListChanged(list_);
  if (!CommitPageSetupList(copy_)) return false;
  SaveLastChoices(last_choices_);
  return true;
}

}  // namespace

void OpenPageSetupManager() {
  PageSetupManagerWindow().run();
}

}  // namespace rip
