// The list and the buttons of a manager.
#include "app/managers/windows/manager_window.h"

#include "app/managers/editing/move_rows.h"
#include "framework/gui/lists.h"

namespace rip {

// Connects a list and its optional buttons to the virtual methods of a derived manager. A press
// first passes the permission methods, then calls the derived edit, add, copy or remove, and the
// list is shown anew afterwards. OK and Select both go through commit, and only Select sets
// was_selected_, so a caller can tell the two apart after run.
ManagerWindow::ManagerWindow(std::string_view layout, const ManagerRequest& request)
    : form_(layout), list_(form_["list"]), may_remove_(request.may_remove) {
  list_.flags |= kFxRaw;
  list_.rows = {.count = [this] { return count(); },
                .cell = [this](int row, int column) { return cell(row, column); }};
  list_.on_activate = [this] { edit_selection(); };
  if (list_.has(kFxDraggable)) {
    list_.on_drop = [this](FxControlItem&, int before) {
      const std::vector<int> rows = selection();
      // A drop that would leave the rows where they are does not call move. The selection follows
      // the rows to their new places either way.
      if (moved_rows(rows, before) != rows) move(rows, before);
      FxListSelect(list_, moved_rows(rows, before));
    };
  }
  offer_button(
      "edit", [this] { return can_edit(); }, [this] { edit_selection(); });
  offer_button(
      "new", [this] { return may_add(); }, [this] { show_new_row(add()); });
  offer_button(
      "copy", [this] { return may_copy(selection()); },
      [this] {
        // Works on a copy, because show_new_row selects the new row and so changes the vector that
        // selection() refers to.
        for (const int row : std::vector(selection())) show_new_row(copy(row));
      });
  offer_button(
      "delete", [this] { return !selection().empty() && may_remove(selection()); },
      [this] { remove_selection(); });
  offer_button(
      "select", [this] { return selected_row() != kNoRow && may_select(); },
      [this] {
        // When commit fails the window stays open and was_selected_ stays false.
        was_selected_ = commit();
        if (was_selected_) FxDialogEnd(form_, 1);
      });
  form_.on_ok = [this] { return commit(); };
  form_.on_close = [this] { confirm_cancel_edit(form_, changed_, &list_); };
}

bool ManagerWindow::run() {
  return run_dialog(form_);
}

void ManagerWindow::offer_button(std::string_view name, Form::Condition enabled,
                                 std::function<void()> handler) {
  // A layout may lack the button; its action is then simply not offered.
  if (!form_.find(name)) return;
  form_.enable_when(name, std::move(enabled));
  form_.on_press(name, std::move(handler));
}

const std::vector<int>& ManagerWindow::selection() const {
  return FxListSelection(list_);
}

int ManagerWindow::selected_row() const {
  return FxListSelectedRow(list_);
}

void ManagerWindow::show_rows(int selected) {
  FxControlListChanged(list_);
  FxListSelect(list_, {selected});
}

bool ManagerWindow::may_go(int row) const {
  const std::optional<Thing> wanted = thing(row);
  return !wanted || may_remove_(*wanted);
}

void ManagerWindow::edit_selection() {
  // Activating a row in the list also leads here, past the condition of the button.
  if (!can_edit()) return;
  edit(selected_row());
  FxControlListChanged(list_);
}

void ManagerWindow::show_new_row(int row) {
  if (row != kNoRow) show_rows(row);
}

void ManagerWindow::remove_selection() {
  std::vector<int> kept;
  int gone = 0;
  // The row numbers date from before any removal, so each is lowered by the rows already gone,
  // which needs them in ascending order. With 1, 3 and 4 selected and 3 refused, 1 goes, 3 is
  // asked about as 2 and kept, 4 is removed as 3, and row 2 is selected at the end.
  for (const int selected : std::vector(selection())) {
    if (!may_go(selected - gone) || !remove(selected - gone)) {
      kept.push_back(selected - gone);
      continue;
    }
    ++gone;
    // The question about the next one is asked in front of the list.
    show_rows();
    FxDialogRefresh(form_);
  }
  // With nothing removed the rows were never shown anew, so the first selection still stands.
  if (gone == 0) return;
  FxListSelect(list_, kept);
  FxControlFocus(form_["ok"]);
  after_removal();
}

}  // namespace rip
