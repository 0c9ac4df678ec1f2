// What all managers are: a list on a working copy, which only OK and Select make the real one.
//
// A layout has the list "list", and of the buttons "edit", "new", "copy", "delete" and "select"
// those that its manager offers.
#pragma once

#include <optional>
#include <span>

#include "app/managers/windows/form.h"
#include "app/managers/windows/managers.h"

namespace rip {

class ManagerWindow {
 public:
  bool run();  // true when it was confirmed

 protected:
  static constexpr int kNoRow = -1;

  explicit ManagerWindow(std::string_view layout, const ManagerRequest& request = {});
  virtual ~ManagerWindow() = default;

  virtual int count() const = 0;
  virtual std::string cell(int row, int column) const = 0;  // as the operator reads it

  // What goes with the row, which others may need. Nothing for a row that is only in this window.
  virtual std::optional<Thing> thing(int row) const = 0;
  // Asked before a row is removed; an edit asks it before the row gets another name.
  bool may_go(int row) const;

  virtual void edit(int row) = 0;
  // Both answer the row that they have made, or kNoRow.
  virtual int add() = 0;
  virtual int copy(int row) = 0;
  virtual bool remove(int row) = 0;  // false when it stays
  virtual void after_removal() {}
  // For a list that can be dragged.
  virtual void move(std::span<const int> /*rows*/, int /*before*/) {}
  // False keeps the window open, with all its changes.
  virtual bool commit() = 0;

  virtual bool may_edit(int /*row*/) const { return true; }
  virtual bool may_add() const { return true; }
  virtual bool may_copy(std::span<const int> rows) const { return rows.size() == 1; }
  virtual bool may_remove(std::span<const int> /*rows*/) const { return true; }
  virtual bool may_select() const { return false; }

  const std::vector<int>& selection() const;
  int selected_row() const;  // kNoRow unless there is exactly one
  // After the rows have changed.
  void show_rows(int selected = kNoRow);
  bool was_selected() const { return was_selected_; }

  Form form_;
  FxControlItem& list_;
  bool changed_ = false;  // Cancel asks

 private:
  void offer_button(std::string_view name, Form::Condition enabled, std::function<void()> handler);
  bool can_edit() const { return selected_row() != kNoRow && may_edit(selected_row()); }
  void edit_selection();
  void show_new_row(int row);
  void remove_selection();

  const std::function<bool(const Thing&)> may_remove_;
  bool was_selected_ = false;
};

}  // namespace rip
