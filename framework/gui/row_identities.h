// Finds the rows of a list again, by what they stand for, after the list has changed.
#pragma once

#include <span>

#include "framework/gui/dialog.h"

namespace rip {

// Ascending. None for a list without `rows.identity`.
std::vector<int64_t> identities_of_rows(const FxControlItem& list, std::span<const int> rows);
std::vector<int> rows_of_identities(const FxControlItem& list, std::span<const int64_t> identities);

// The poll may change a list while an event waits in the queue. What is noted when the event is
// sent moves it, when it is delivered, to the rows that the operator meant.
std::vector<int64_t> identities_in_event(const FxDialogRecord& dialog, const FxControlEvent& event);
void follow_rows_in_event(const FxDialogRecord& dialog, FxControlEvent& event,
                          std::span<const int64_t> identities);

}  // namespace rip
