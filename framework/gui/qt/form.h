// Turns the items of a dialog into widgets, and arranges them.
#pragma once

#include <QLabel>

#include "framework/gui/qt/control.h"

class QBoxLayout;
class QGridLayout;
class QScrollArea;

namespace rip {

// Widgets are made in reading order, which is thereby the order of the Tab key too.
class Form {
 public:
  // What stands for one item. All but the cell may be missing.
  struct Line {
    QWidget* cell = nullptr;  // holds all but a label that stands in the column of labels
    QWidget* widget = nullptr;
    Control* control = nullptr;  // the same
    QLabel* label = nullptr;
    QLabel* unit = nullptr;
    QWidget* browse = nullptr;
  };

  Form(const FxDialogRecord& dialog, QWidget& window);

  const Line& line(const FxControlItem& item) const { return lines_[size_t(item.index)]; }
  void apply(const FxControlItem& item, uint32_t changes);
  // True when something has come or gone since the last call.
  bool show_states();
  bool grows_down(const FxControlItem& item) const;
  void set_least_width(int width);
  // For more than a screen holds: all but the closing buttons gets scroll bars. Returns their room.
  QSize make_scrollable();
  bool is_scrollable() const { return scrolled_; }
  void scroll_to(QWidget& control);

 private:
  using Items = std::vector<const FxControlItem*>;

  Items children_of(const FxControlItem& item) const;
  bool grows_across(const FxControlItem& item) const;
  const FxControlItem* labelled_in_form(const FxControlItem& item) const;
  QLabel* make_caption(const FxControlItem& item, QWidget& parent);
  QWidget* make_control(const FxControlItem& item, QWidget& parent);
  QWidget* make_cell(const FxControlItem& item, QWidget& parent);
  void put_into_grid(const FxControlItem& item, QGridLayout& grid, int row, int column);
  void arrange_down(const Items& items, QWidget& holder);
  void arrange_across(const Items& items, QWidget& holder, bool to_the_right);
  void arrange_grid(const FxControlItem& item, QWidget& holder);
  void align_labels(const FxControlItem& item);

  const FxDialogRecord& dialog_;
  std::vector<Line> lines_;
  QBoxLayout* frame_;
  QWidget* body_;
  QScrollArea* scrolled_ = nullptr;  // around the body, if it is more than the screen holds
  int least_width_ = 0;
  bool states_changed_ = true;
  bool visibility_changed_ = false;
};

}  // namespace rip
