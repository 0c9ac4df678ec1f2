// Lists with columns: their selection, changes of single rows, and cells that are too long.
#pragma once

#include "framework/gui/dialog.h"

namespace rip {

int FxListRowCount(const FxControlItem& list);
// As the operator reads it; empty outside the list.
std::string FxDialogListCellText(const FxControlItem& list, int row, int column);

// The selected rows, ascending.
const std::vector<int>& FxListSelection(const FxControlItem& list);
int FxListSelectedRow(const FxControlItem& list);  // -1 unless there is exactly one
// The rows count in the list as it is now, shown yet or not. The owner is not told.
void FxListSelect(FxControlItem& list, std::vector<int> rows);

void FxListSetHeading(FxControlItem& list, size_t column, std::string_view heading);

// The owner has changed one row. The selection moves with the others, and the list is refreshed.
enum class FxRowChange { inserted = 1, deleted = 2, replaced = 3 };
void FxColumnListRowChanged(FxControlItem& list, FxRowChange change, int row);

// As many characters as fit into `width`, with "..." in place of the others.
std::string FxFitText(std::string_view text, FxFit fit, int width,
                      const std::function<int(std::string_view)>& measure);

}  // namespace rip
