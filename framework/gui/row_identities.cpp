// Finds the rows of a list again after it has changed.
#include "framework/gui/row_identities.h"

#include <algorithm>

#include "framework/gui/lists.h"

namespace rip {

// Row numbers go stale when a list changes, so these functions note the identities of rows and
// look the rows up again later. What identities_in_event returns is kept and handed to
// follow_rows_in_event, which rewrites the event if the identities at its row numbers no longer
// agree. Identities stay sorted throughout, because both the comparison and the search rely on it.
std::vector<int64_t> identities_of_rows(const FxControlItem& list, std::span<const int> rows) {
  std::vector<int64_t> identities;
  if (!list.rows.identity) return identities;
  const int count = FxListRowCount(list);
  for (const int row : rows) {
    if (row >= 0 && row < count) identities.push_back(list.rows.identity(row));
  }
  std::ranges::sort(identities);
  return identities;
}

std::vector<int> rows_of_identities(const FxControlItem& list,
                                    std::span<const int64_t> identities) {
  std::vector<int> rows;
  const int count = list.rows.identity ? FxListRowCount(list) : 0;
  for (int row = 0; row < count && rows.size() < identities.size(); row++) {
    // The search needs ascending identities, as identities_of_rows returns them. Rows that are
    // gone are left out, and the result is in list order.
    if (std::ranges::binary_search(identities, list.rows.identity(row))) rows.push_back(row);
  }
  return rows;
}

std::vector<int64_t> identities_in_event(const FxDialogRecord& dialog,
                                         const FxControlEvent& event) {
  if (event.item < 0) return {};
  const FxControlItem& list = dialog.items[size_t(event.item)];
  if (event.kind == FxEvent::drop) return identities_of_rows(list, {&event.row, 1});
  return identities_of_rows(list, event.rows);
}

void follow_rows_in_event(const FxDialogRecord& dialog, FxControlEvent& event,
                          std::span<const int64_t> identities) {
  if (identities.empty() || std::ranges::equal(identities, identities_in_event(dialog, event))) {
    return;
  }
  event.rows = rows_of_identities(dialog.items[size_t(event.item)], identities);
  // A drop has one target row; -1 says that it no longer exists.
  if (event.kind == FxEvent::drop) event.row = event.rows.empty() ? -1 : event.rows[0];
}

}  // namespace rip
