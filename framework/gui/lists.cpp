// Lists with columns.
#include "framework/gui/lists.h"

#include <algorithm>

#include "framework/gui/row_identities.h"
#include "framework/gui/toolkit.h"
#include "framework/text.h"

namespace rip {
namespace {

void note_identities(FxControlItem& list) {
  list.shown.identities = identities_of_rows(list, list.shown.selected);
}

void drop_missing_rows(FxControlItem& list) {
  const int count = FxListRowCount(list);
  std::erase_if(list.shown.selected, [count](int row) { return row < 0 || row >= count; });
}

}  // namespace

int FxListRowCount(const FxControlItem& list) {
  const bool blank = list.has(kFxDisabled) && list.has(kFxBlankWhenDisabled);
  return list.rows.count && !blank ? std::max(list.rows.count(), 0) : 0;
}

std::string FxDialogListCellText(const FxControlItem& list, int row, int column) {
  if (!list.rows.cell || row < 0 || row >= FxListRowCount(list)) return {};
  return FxControlTranslate(list, list.rows.cell(row, column));
}

const std::vector<int>& FxListSelection(const FxControlItem& list) {
  // An owner that asks between changing its rows and the refresh must not get the old numbers.
  if (list.shown.changes & kFxListChanged) follow_selection(list.dialog->items[size_t(list.index)]);
  return list.shown.selected;
}

int FxListSelectedRow(const FxControlItem& list) {
  const std::vector<int>& rows = FxListSelection(list);
  return rows.size() == 1 ? rows[0] : -1;
}

void FxListSelect(FxControlItem& list, std::vector<int> rows) {
  std::ranges::sort(rows);
  rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
  if (!list.has(kFxMultiple) && rows.size() > 1) rows.resize(1);
  list.shown.selected = std::move(rows);
  drop_missing_rows(list);
  note_identities(list);
  list.shown.changes |= kFxSelectionChanged;
}

void FxListSetHeading(FxControlItem& list, size_t column, std::string_view heading) {
  list.columns.at(column) = heading;
  FxControlListChanged(list);
}

void follow_selection(FxControlItem& list) {
  FxShown& shown = list.shown;
  if (shown.identities.empty()) return drop_missing_rows(list);
  shown.selected = rows_of_identities(list, shown.identities);
  note_identities(list);
}

void FxColumnListRowChanged(FxControlItem& list, FxRowChange change, int row) {
  std::vector<int>& selected = list.shown.selected;
  if (row >= 0 && change != FxRowChange::replaced) {
    if (change == FxRowChange::deleted) std::erase(selected, row);
    for (int& later : selected) {
      if (later >= row) later += change == FxRowChange::inserted ? 1 : -1;
    }
  }
  FxControlListChanged(list);
  FxDialogRefresh(*list.dialog);
}

bool FxListAcceptsDrop(const FxControlItem& target, const FxControlItem& source, int row) {
  if (!target.on_drop || row < 0 || !FxControlIsUsable(target)) return false;
  return target.accepts_drop ? target.accepts_drop(source, row) : &target == &source;
}

std::string FxFitText(std::string_view text, FxFit fit, int width,
                      const std::function<int(std::string_view)>& measure) {
  if (fit == FxFit::none || measure(text) <= width) return std::string(text);
  std::vector<size_t> starts;
  for (std::string_view rest = text; !rest.empty();) {
    starts.push_back(text.size() - rest.size());
    rest.remove_prefix(std::max<size_t>(first_character(rest).length, 1));
  }
  const size_t count = starts.size();
  starts.push_back(text.size());

  const auto keeping = [&](size_t kept) {
    const size_t front = fit == FxFit::end ? kept : fit == FxFit::start ? 0 : (kept + 1) / 2;
    std::string shortened(text.substr(0, starts[front]));
    return shortened.append("...").append(text.substr(starts[count - (kept - front)]));
  };
  size_t fits = 0, too_many = count;
  while (too_many > fits + 1) {
    const size_t kept = (fits + too_many) / 2;
    (measure(keeping(kept)) <= width ? fits : too_many) = kept;
  }
  return keeping(fits);
}

}  // namespace rip
