// Arranges the controls of a dialog. Every distance is the style's and every size the font's.
#include "framework/gui/qt/form.h"

#include <QBoxLayout>
#include <QGridLayout>
#include <QGroupBox>
#include <QScrollArea>
#include <QScrollBar>
#include <algorithm>
#include <utility>

namespace rip {
namespace {

// Builds nested widgets and layouts from a flat list of items that name their parents by index.
// The constructor starts at item 0, and the arrange_ methods and make_cell call one another down
// the tree, leaving the widgets made for an item in lines_ at its index. Which cells grow is
// worked out from the items alone, before their widgets exist. Later, apply hands changes to
// single controls and notes that states have changed; show_states, called after it, enables, hides
// and aligns in one pass.
bool is_pane(const FxControlItem& item) {
  return item.kind == FxKind::list || item.kind == FxKind::log || item.kind == FxKind::view;
}

bool is_tall(const FxControlItem& item) {
  return is_pane(item) || item.kind == FxKind::canvas || item.kind == FxKind::picture ||
         (item.kind == FxKind::text && item.lines > 1);
}

bool is_shown_value(const FxControlItem& item) {
  return item.kind == FxKind::label || item.kind == FxKind::value;
}

// Whether its label is a widget of its own.
bool has_caption(const FxControlItem& item) {
  // Check boxes and buttons carry the label on their own face.
  if (item.label.empty() || item.kind == FxKind::check || item.kind == FxKind::button) return false;
  // A label without a getter shows its label as its text, so a caption would say it twice. For the
  // other kinds the order of FxKind decides: those after view have no caption here.
  return is_shown_value(item) ? bool(item.field.get) : item.kind <= FxKind::view;
}

// Text of several lines is the exception among tall controls: its caption stays at the left.
bool has_caption_above(const FxControlItem& item) {
  return has_caption(item) && is_tall(item) && item.kind != FxKind::text;
}

bool closes(const FxControlItem* item) {
  return item->kind == FxKind::buttons || item->name == "ok" || item->name == "cancel";
}

// Climbs the parents until one has the flag or the root, whose parent is negative, is passed.
bool inherits_flag(const FxControlItem& item, uint32_t flag) {
  return item.has(flag) ||
         (item.parent >= 0 && inherits_flag(item.dialog->items[size_t(item.parent)], flag));
}

// Not for the root, which has no parent to look up.
FxKind kind_around(const FxControlItem& item) {
  return item.dialog->items[size_t(item.parent)].kind;
}

bool stands_in_row(const FxControlItem& item) {
  const FxKind around = kind_around(item);
  return around == FxKind::row || around == FxKind::toolbar || around == FxKind::buttons;
}

QWidget* make_widget(const FxControlItem& item) {
  switch (item.kind) {
    case FxKind::check:
    case FxKind::button:
      return make_button(item);
    case FxKind::label:
    case FxKind::value:
      return make_label(item);
    case FxKind::list:
      return make_list(item);
    case FxKind::picture:
      return make_picture(item);
    case FxKind::slider:
      return make_slider(item);
    case FxKind::canvas:
      return make_canvas(item);
    case FxKind::log:
      return make_log(item);
    case FxKind::view:
      return make_pixel_view(item);
    default:
      // What remains is taken for a field, so make_cell has to deal with containers, spaces and
      // rules before it comes to this.
      return make_field(item);
  }
}

QLabel* plain_label(QWidget& parent) {
  auto* label = new QLabel(&parent);
  label->setTextFormat(Qt::PlainText);
  return label;
}

// What a screen reader calls a control; without a text of its own, the title around it.
QString spoken_name(const FxControlItem& item) {
  const std::string caption = FxControlCaption(item);
  // A field without a caption in a group called "Size" is read out as "Size"; the climb ends at
  // the root even if that has no title.
  if (!caption.empty() || item.parent < 0) return to_qt(caption);
  return spoken_name(item.dialog->items[size_t(item.parent)]);
}

void keep_room(QWidget* widget) {
  // An item need not have a label, so null is accepted.
  if (!widget) return;
  QSizePolicy policy = widget->sizePolicy();
  policy.setRetainSizeWhenHidden(true);
  widget->setSizePolicy(policy);
}

}  // namespace

// Item 0 must exist and is the dialog itself. lines_ gets its full length here and isn't resized
// while the form is built, so references to its elements stay good during the recursion.
Form::Form(const FxDialogRecord& dialog, QWidget& window)
    : dialog_(dialog),
      lines_(dialog.items.size()),
      frame_(new QVBoxLayout(&window)),
      body_(new QWidget(&window)) {
  Items body = children_of(dialog.items[0]), closing;
  // Only direct children of the dialog are moved to the bar at the bottom; a button named "ok"
  // inside a group stays there.
  std::ranges::copy_if(body, std::back_inserter(closing), closes);
  std::erase_if(body, closes);
  // The dialog's own cell is the body without the bar, so that align_labels finds the grid of the
  // body in it.
  lines_[0].cell = body_;
  frame_->addWidget(body_, 1);
  arrange_down(body, *body_);
  if (closing.empty()) {
    // A lone list, log or view reaches to the edges of the window.
    if (body.size() == 1 && is_pane(*body[0])) frame_->setContentsMargins({});
    return;
  }
  auto* bar = new QWidget(&window);
  frame_->addSpacing(height_of(window, 1) / 3);
  frame_->addWidget(bar);
  arrange_across(closing, *bar, true);
}

Form::Items Form::children_of(const FxControlItem& item) const {
  Items children;
  for (const FxControlItem& child : dialog_.items) {
    // A value without a label is not shown. Its line stays empty, which is why apply and
    // show_states test the parts they use.
    const bool is_seen = child.kind != FxKind::value || !child.label.empty();
    if (child.parent == item.index && is_seen) children.push_back(&child);
  }
  return children;
}

// Tells whether an item can use spare height. A container can if something inside it can, at
// whatever depth.
bool Form::grows_down(const FxControlItem& item) const {
  // A pane that names no number of lines takes what there is.
  if (is_pane(item)) return item.has(kFxStretch) || item.lines == 0;
  if (item.kind == FxKind::space) return item.has(kFxStretch) && !stands_in_row(item);
  if (!is_container(item.kind)) return is_tall(item) && item.has(kFxStretch);
  return std::ranges::any_of(children_of(item), [this](auto* child) { return grows_down(*child); });
}

bool Form::grows_across(const FxControlItem& item) const {
  // A space of no width in a row is a spring that pushes its neighbours apart.
  if (item.kind == FxKind::space) return stands_in_row(item) && item.width == 0;
  if (item.has(kFxStretch | kFxCentred) || is_pane(item)) return true;
  switch (item.kind) {
    case FxKind::text:
    case FxKind::file:
    case FxKind::folder:
    case FxKind::slider:
      return item.width == 0;
    case FxKind::choice:
    case FxKind::combo:
      // In a row, a choice keeps to its own width, so that it doesn't crowd out what stands beside
      // it.
      return item.width == 0 && !stands_in_row(item);
    case FxKind::group:
      return true;
    default:
      return is_container(item.kind) &&
             std::ranges::any_of(children_of(item), [this](auto* in) { return grows_across(*in); });
  }
}

// The item whose label stands in the column of labels for this line: a row lends its first.
const FxControlItem* Form::labelled_in_form(const FxControlItem& item) const {
  if (item.kind != FxKind::row)
    return has_caption(item) && !has_caption_above(item) ? &item : nullptr;
  const Items children = children_of(item);
  const auto is_low = [](auto* child) { return !is_tall(*child) && !is_container(child->kind); };
  // With something tall or nested in the row, no label is lent, and the first control keeps its
  // caption beside or above it in the row.
  if (children.empty() || !std::ranges::all_of(children, is_low)) return nullptr;
  return labelled_in_form(*children[0]);
}

QLabel* Form::make_caption(const FxControlItem& item, QWidget& parent) {
  // The label has no text until apply brings one. Noting it in the line is what tells make_control
  // that a caption exists already.
  return lines_[size_t(item.index)].label = plain_label(parent);
}

// Puts together what belongs to one item: its caption, unless that stands in the form's column,
// the control, its unit and its browse button.
QWidget* Form::make_control(const FxControlItem& item, QWidget& parent) {
  Line& line = lines_[size_t(item.index)];
  auto* cell = new QWidget(&parent);
  const bool above = has_caption_above(item);
  auto* box = new QBoxLayout(above ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight, cell);
  box->setContentsMargins({});
  if (has_caption(item) && !line.label) box->addWidget(make_caption(item, *cell));

  line.widget = make_widget(item);
  // The widget and its Control are two bases of one object, hence the cast across; it gives null
  // for a widget that is no Control.
  line.control = dynamic_cast<Control*>(line.widget);
  line.widget->setObjectName(to_qt(item.name));
  set_tip(*line.widget, translated(item.tip));
  // Also serves as the stretch factor, 1 or 0. Buttons below one another in a column fill it, and
  // so come out equally wide.
  const bool fills = above || grows_across(item) ||
                     (item.kind == FxKind::button && kind_around(item) == FxKind::column);
  box->addWidget(line.widget, fills);
  if (line.label) line.label->setBuddy(line.widget);

  if (!item.unit.empty()) box->addWidget(line.unit = plain_label(*cell));
  if (item.kind == FxKind::file || item.kind == FxKind::folder) {
    box->addWidget(line.browse = make_browse_button(item));
    line.browse->setObjectName(to_qt(item.name + ".browse"));
  }
  // Spare width goes behind the last part, so that a unit stays next to its value. In a row the
  // row itself sees to that.
  if (!fills && !stands_in_row(item)) box->addStretch(1);
  // Otherwise the cell would take a share of the spare height, which belongs to the items that
  // grow.
  if (!grows_down(item)) cell->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
  return cell;
}

QWidget* Form::make_cell(const FxControlItem& item, QWidget& parent) {
  QWidget* cell = nullptr;
  if (item.kind == FxKind::space) {
    cell = new QWidget(&parent);
    cell->setMinimumSize(width_of(parent, item.width), height_of(parent, item.lines));
  } else if (item.kind == FxKind::rule) {
    auto* rule = new QFrame(&parent);
    rule->setFrameStyle(int(stands_in_row(item) ? QFrame::VLine : QFrame::HLine) | QFrame::Sunken);
    // Leaves some air on both sides of the upright line.
    if (stands_in_row(item)) rule->setMinimumWidth(width_of(parent, 2));
    cell = rule;
  } else if (!is_container(item.kind)) {
    cell = make_control(item, parent);
  } else {
    cell = item.kind == FxKind::group ? new QGroupBox(&parent) : new QWidget(&parent);
    cell->setObjectName(to_qt(item.name));
    if (item.kind == FxKind::grid) {
      arrange_grid(item, *cell);
    } else if (item.kind == FxKind::group || item.kind == FxKind::column) {
      arrange_down(children_of(item), *cell);
    } else {
      arrange_across(children_of(item), *cell, item.kind == FxKind::buttons);
      if (item.kind == FxKind::toolbar) cell->layout()->setSpacing(2);
    }
  }
  if (item.has(kFxKeepsRoom)) {
    keep_room(cell);
    // The label may stand in the form's column, outside the cell, and then needs the same policy
    // of its own.
    keep_room(line(item).label);
  }
  return lines_[size_t(item.index)].cell = cell;
}

// Takes two columns: the label's and the control's.
void Form::put_into_grid(const FxControlItem& item, QGridLayout& grid, int row, int column) {
  QWidget& holder = *grid.parentWidget();
  if (const FxControlItem* labelled = labelled_in_form(item)) {
    // The caption has to be made before the cell, or make_control would find none in the line and
    // make a second one.
    grid.addWidget(make_caption(*labelled, holder), row, column,
                   is_tall(item) ? Qt::AlignTop : Qt::Alignment());
    grid.addWidget(make_cell(item, holder), row, column + 1);
  } else {
    // Without a label at the left, the cell spans both columns.
    grid.addWidget(make_cell(item, holder), row, column, 1, 2);
  }
  grid.setColumnStretch(column + 1, 1);
  if (grows_down(item)) grid.setRowStretch(row, 1);
}

void Form::arrange_down(const Items& items, QWidget& holder) {
  auto* grid = new QGridLayout(&holder);
  // A group keeps its margins, which hold its content off the frame; elsewhere nesting would
  // indent the content further at each level.
  if (!qobject_cast<QGroupBox*>(&holder)) grid->setContentsMargins({});
  int row = 0;
  for (const FxControlItem* item : items) put_into_grid(*item, *grid, row++, 0);
  if (std::ranges::none_of(items, [this](auto* item) { return grows_down(*item); })) {
    // If nothing grows, an empty last row takes the spare height and the lines stay together at
    // the top.
    grid->setRowStretch(row, 1);
  }
}

void Form::arrange_across(const Items& items, QWidget& holder, bool to_the_right) {
  auto* box = new QHBoxLayout(&holder);
  box->setContentsMargins({});
  const bool grows = std::ranges::any_of(items, [this](auto* item) { return grows_across(*item); });
  const bool is_high = std::ranges::any_of(items, [](auto* item) {
    return is_pane(*item) || item->kind == FxKind::group || item->kind == FxKind::column;
  });
  if (std::ranges::count_if(items, [](auto* item) { return is_container(item->kind); }) > 1) {
    // Containers side by side are set further apart than single controls, so that they can be told
    // from one another.
    box->setSpacing(width_of(holder, 2));
  }
  // Spare width that no item takes goes before the items here, or behind them at the end, which
  // puts them to the right or the left.
  if (!grows && to_the_right) box->addStretch(1);
  for (const FxControlItem* item : items) {
    // Beside something high, a low control begins level with its top instead of floating at half
    // height. A rule is left out, because it has to run the full height.
    const bool at_top =
        is_high && !is_container(item->kind) && !grows_down(*item) && item->kind != FxKind::rule;
    // Beside a list, a group takes no more than it needs.
    const bool yields = item->kind == FxKind::group && !grows_down(*item) &&
                        !item->has(kFxStretch) &&
                        std::ranges::any_of(items, [this](auto* it) { return grows_down(*it); });
    box->addWidget(make_cell(*item, holder), grows_across(*item) && !yields,
                   at_top ? Qt::AlignTop : Qt::Alignment());
  }
  if (!grows && !to_the_right) box->addStretch(1);
}

void Form::arrange_grid(const FxControlItem& item, QWidget& holder) {
  auto* grid = new QGridLayout(&holder);
  grid->setContentsMargins({});
  int place = 0;
  for (const FxControlItem* child : children_of(item)) {
    // Each child takes two grid columns. With across = 2, child number 3, counted from 0, goes to
    // row 1 and column 2, its control to column 3.
    put_into_grid(*child, *grid, place / item.across, place % item.across * 2);
    place++;
  }
  if (!grows_down(item)) grid->setRowStretch(grid->rowCount(), 1);
}

// The fields of groups that stand below one another begin on one line, as do those between them.
void Form::align_labels(const FxControlItem& item) {
  std::vector<std::pair<QGridLayout*, int>> grids;  // each with its distance from the left
  int widest = 0;
  const auto add = [&](const FxControlItem& holder) {
    // The cast holds because dialogs, columns and groups are filled by arrange_down, which gives
    // them a QGridLayout.
    auto* grid = static_cast<QGridLayout*>(line(holder).cell->layout());
    const QWidget& cell = *line(holder).cell;
    const int left =
        &holder == &item ? 0 : grid->contentsMargins().left() + cell.contentsMargins().left();
    for (const FxControlItem* child : children_of(holder)) {
      const FxControlItem* labelled = labelled_in_form(*child);
      if (!labelled) continue;
      // Measured from the left edge of the outer item, so a label inside a group counts with the
      // group's margins.
      widest = std::max(widest, left + line(*labelled).label->sizeHint().width());
      grids.emplace_back(grid, left);
    }
  };
  add(item);
  for (const FxControlItem* child : children_of(item)) {
    if (child->kind == FxKind::group) add(*child);
  }
  // With a label of 80 outside and one of 70 in a group whose margins take 12, the widest is 82.
  // The outer column becomes 82 and the group's 70, and both kinds of field begin at 82.
  for (const auto& [grid, left] : grids) grid->setColumnMinimumWidth(0, widest - left);
}

void Form::apply(const FxControlItem& item, uint32_t changes) {
  const Line& parts = line(item);
  // A new label counts as well, since its width may move the column of labels.
  if (changes & (kFxEnablingChanged | kFxVisibilityChanged | kFxLabelChanged))
    states_changed_ = true;
  if (changes & kFxVisibilityChanged) visibility_changed_ = true;
  if (changes & kFxLabelChanged) {
    if (parts.label) parts.label->setText(translated(item.label));
    if (parts.unit) parts.unit->setText(translated(item.unit));
    if (auto* group = qobject_cast<QGroupBox*>(parts.cell)) group->setTitle(translated(item.label));
    // Comes before the control's own apply, because a choice or combo reads its accessible name
    // there and passes it on.
    if (parts.widget) parts.widget->setAccessibleName(spoken_name(item));
  }
  if (parts.control) parts.control->apply(changes);
}

// Does nothing unless apply has noted a change since the last call. Returns whether visibility was
// among the changes, and so whether the form may need a different size.
bool Form::show_states() {
  if (!std::exchange(states_changed_, false)) return false;
  for (const FxControlItem& item : dialog_.items) {
    const Line& parts = line(item);
    if (!parts.cell) continue;
    // Qt disables and hides what is inside a cell along with it, so the item's own flags are
    // enough here.
    parts.cell->setEnabled(!item.has(kFxDisabled));
    parts.cell->setHidden(item.has(kFxHidden));
    if (parts.browse) parts.browse->setEnabled(!item.has(kFxReadOnly));
    if (parts.label) {  // it may stand outside the row that its control is in
      parts.label->setEnabled(!inherits_flag(item, kFxDisabled));
      parts.label->setHidden(inherits_flag(item, kFxHidden));
    }
    if (item.kind == FxKind::dialog || item.kind == FxKind::column) align_labels(item);
  }
  return std::exchange(visibility_changed_, false);
}

void Form::set_least_width(int width) {
  // A strut can't be taken out of the layout again, so the least width only grows and a smaller
  // one is ignored.
  if (width <= least_width_) return;
  least_width_ = width;
  frame_->addStrut(width);
}

// Moves the body into a scroll area in the same place, and is meant to be called once, as the body
// leaves the frame. Returns the width of the upright bar and the height of the level one, the room
// they may take from the content.
QSize Form::make_scrollable() {
  scrolled_ = new QScrollArea(frame_->parentWidget());
  scrolled_->setFrameShape(QFrame::NoFrame);
  // The area itself is not to be a stop for Tab between the controls.
  scrolled_->setFocusPolicy(Qt::NoFocus);
  scrolled_->setWidgetResizable(true);
  // replaceWidget hands over the old layout item, which is what gets deleted here; the body itself
  // lives on and goes into the area.
  delete frame_->replaceWidget(body_, scrolled_);
  scrolled_->setWidget(body_);
  return {scrolled_->verticalScrollBar()->sizeHint().width(),
          scrolled_->horizontalScrollBar()->sizeHint().height()};
}

void Form::scroll_to(QWidget& control) {
  // Controls in the bar at the bottom stand outside the body and don't scroll.
  if (scrolled_ && body_->isAncestorOf(&control)) scrolled_->ensureWidgetVisible(&control);
}

}  // namespace rip
