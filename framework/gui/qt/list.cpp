// A list with columns. It keeps no cells: it asks the owner for those in sight. Rows are dragged by
// the list itself, not by the desktop, whose loop would hold up the interpreter.
#include <QHeaderView>
#include <QHelpEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>
#include <QStyledItemDelegate>
#include <QTableView>
#include <QTimer>
#include <QToolTip>
#include <algorithm>
#include <numeric>
#include <span>

#include "framework/gui/lists.h"
#include "framework/gui/qt/control.h"

namespace rip {
namespace {

constexpr int kDragDistance = 3;
constexpr int kScrollMilliseconds = 50;

class Cells : public QAbstractTableModel {
 public:
  Cells(const FxControlItem& item, QObject* parent) : QAbstractTableModel(parent), item_(item) {}

  int rowCount(const QModelIndex& parent = {}) const override {
    return parent.isValid() ? 0 : int(rows_.size());
  }
  int columnCount(const QModelIndex& parent = {}) const override {
    return parent.isValid() ? 0 : std::max(int(item_.columns.size()), 1);
  }
  QVariant data(const QModelIndex& index, int role) const override {
    if (role != Qt::DisplayRole) return {};
    return to_qt(FxDialogListCellText(item_, index.row(), index.column())).replace('\n', ' ');
  }
  QVariant headerData(int section, Qt::Orientation orientation, int role) const override {
    const bool is_caption = orientation == Qt::Horizontal && size_t(section) < item_.columns.size();
    if (role != Qt::DisplayRole || !is_caption) return {};
    return translated(item_.columns[size_t(section)]);
  }

  // Tells the view which rows have gone and come, so that the one where a selection began is the
  // same afterwards. Without identities they go and come at the end. False when all are as before.
  bool recount() {
    std::vector<int64_t> now(size_t(FxListRowCount(item_)));
    for (size_t row = 0; row < now.size(); row++) {
      now[row] = item_.rows.identity ? item_.rows.identity(int(row)) : int64_t(row);
    }
    if (now == rows_) return false;
    for (size_t row = 0; row < std::max(rows_.size(), now.size()); row++) {
      if (row < std::min(rows_.size(), now.size()) && rows_[row] == now[row]) continue;
      const auto rest = now.begin() + ptrdiff_t(row);
      auto next = now.end();  // the first that was there before
      size_t gone = row;
      while (gone < rows_.size() && (next = std::find(rest, now.end(), rows_[gone])) == now.end()) {
        gone++;
      }
      remove(row, gone);
      insert(row, {rest, next});
    }
    return true;
  }

 private:
  void remove(size_t first, size_t end) {
    if (first == end) return;
    beginRemoveRows({}, int(first), int(end) - 1);
    rows_.erase(rows_.begin() + ptrdiff_t(first), rows_.begin() + ptrdiff_t(end));
    endRemoveRows();
  }
  void insert(size_t row, std::span<const int64_t> added) {
    if (added.empty()) return;
    beginInsertRows({}, int(row), int(row + added.size()) - 1);
    rows_.insert(rows_.begin() + ptrdiff_t(row), added.begin(), added.end());
    endInsertRows();
  }

  const FxControlItem& item_;
  std::vector<int64_t> rows_;  // what they stand for
};

class CellPainter : public QStyledItemDelegate {
 public:
  CellPainter(FxFit fit, QObject* parent) : QStyledItemDelegate(parent), fit_(fit) {}

 private:
  QString shown_text(const QStyleOptionViewItem& option, const QString& text) const {
    const int margin = option.widget->style()->pixelMetric(QStyle::PM_FocusFrameHMargin) + 1;
    return fitted(text, fit_, option.rect.width() - 2 * margin, option.fontMetrics);
  }

  void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override {
    QStyledItemDelegate::initStyleOption(option, index);
    option->text = shown_text(*option, option->text);
    option->textElideMode = Qt::ElideNone;
    // The row is what is chosen, not one of its cells.
    if (option->state & QStyle::State_Selected) option->state &= ~QStyle::State_HasFocus;
  }

  bool helpEvent(QHelpEvent* event, QAbstractItemView* view, const QStyleOptionViewItem& option,
                 const QModelIndex& index) override {
    const QString text = index.data().toString();
    const bool is_whole = option.fontMetrics.horizontalAdvance(text) < option.rect.width() &&
                          shown_text(option, text) == text;
    QToolTip::showText(event->globalPos(), is_whole ? QString() : plain_tool_tip(text), view);
    return true;
  }

  FxFit fit_;
};

class List : public QTableView, public Control {
 public:
  explicit List(const FxControlItem& item);

  void apply(uint32_t changes) override;
  QSize sizeHint() const override;
  QSize minimumSizeHint() const override;

 private:
  struct Place {
    List* list = nullptr;
    int row = -1;
  };

  int row_height() const { return verticalHeader()->defaultSectionSize(); }
  QSize size_around(int width, int rows) const;
  std::vector<int> column_widths(bool least) const;
  void fit_columns();
  void show_selection(bool rows_moved);
  std::vector<int> selected_rows() const;

  Place place_under(QPoint global) const;
  void mark(Place place);
  void drag_to(QPoint global);
  void scroll_while_dragging();
  void end_drag();
  void drop_at(Place place);
  void move_by_key(int key);

  QModelIndex name_in(int row) const;

  void selectionChanged(const QItemSelection& now, const QItemSelection& before) override;
  void keyboardSearch(const QString& typed) override;
  QModelIndex moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) override;
  void resizeEvent(QResizeEvent* event) override;
  void paintEvent(QPaintEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;

  Cells* cells_;
  bool is_applying_ = true;  // a change of the selection is not the operator's; so at first too
  bool is_fitting_ = false;  // nor one of the columns
  bool operator_sized_columns_ = false;

  std::optional<QPoint> pressed_at_;  // on a row that may be dragged
  bool dragging_ = false;
  QPoint pointer_;
  Place target_;
  int drop_mark_ = -1;  // the row before which a drag of any list would drop
  QTimer scroll_timer_;
};

List::List(const FxControlItem& item) : Control(item), cells_(new Cells(item, this)) {
  setModel(cells_);
  setItemDelegate(new CellPainter(item.fit(), this));
  setSelectionBehavior(SelectRows);
  setSelectionMode(item.has(kFxMultiple) ? ExtendedSelection : SingleSelection);
  setEditTriggers(NoEditTriggers);
  setTabKeyNavigation(false);
  setShowGrid(false);
  setWordWrap(false);
  setHorizontalScrollMode(ScrollPerPixel);

  verticalHeader()->hide();
  verticalHeader()->setMinimumSectionSize(1);
  verticalHeader()->setDefaultSectionSize(fontMetrics().height() * 4 / 3);
  QHeaderView& header = *horizontalHeader();
  header.setHidden(std::ranges::all_of(item.columns, &std::string::empty));
  header.setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
  header.setHighlightSections(false);
  header.setSectionsClickable(false);
  header.setMinimumSectionSize(width_of(*this, 2));

  connect(&header, &QHeaderView::sectionResized, this, [this] {
    if (is_fitting_ || operator_sized_columns_) return;
    operator_sized_columns_ = true;
    horizontalHeader()->setStretchLastSection(true);
  });
  connect(this, &QTableView::doubleClicked, this, [this] { send({.kind = FxEvent::activated}); });
  connect(&scroll_timer_, &QTimer::timeout, this, [this] { scroll_while_dragging(); });
}

// ---- Sizes ----

QSize List::size_around(int width, int rows) const {
  const int captions = horizontalHeader()->isHidden() ? 0 : horizontalHeader()->sizeHint().height();
  return {width + verticalScrollBar()->sizeHint().width() + 2 * frameWidth(),
          rows * row_height() + captions + 2 * frameWidth()};
}

std::vector<int> List::column_widths(bool least) const {
  const int count = cells_->columnCount();
  const int usual = item_.width ? item_.width / count : count == 1 ? 28 : 16;
  std::vector<int> widths;
  for (int column = 0; column < count; column++) {
    const int characters =
        size_t(column) < item_.widths.size() ? item_.widths[size_t(column)] : usual;
    const QString caption = cells_->headerData(column, Qt::Horizontal, Qt::DisplayRole).toString();
    widths.push_back(std::max(width_of(*this, least ? std::min(characters, 8) : characters),
                              fontMetrics().horizontalAdvance(caption) + width_of(*this, 2)));
  }
  return widths;
}

QSize List::sizeHint() const {
  const std::vector<int> widths = column_widths(false);
  return size_around(std::reduce(widths.begin(), widths.end()), item_.lines ? item_.lines : 8);
}

QSize List::minimumSizeHint() const {
  const std::vector<int> widths = column_widths(true);
  return size_around(std::reduce(widths.begin(), widths.end()), item_.lines ? item_.lines : 3);
}

// The room beyond what the captions need goes to the columns that are meant to be wide.
void List::fit_columns() {
  const std::vector<int> least = column_widths(true), natural = column_widths(false);
  std::vector<int> shares;
  for (size_t column = 0; column < least.size(); column++) {
    shares.push_back(natural[column] > least[column] ? natural[column] : 1);
  }
  int room = std::max(viewport()->width() - std::reduce(least.begin(), least.end()), 0);
  int all_shares = std::reduce(shares.begin(), shares.end());
  is_fitting_ = true;
  for (size_t column = 0; column < least.size(); column++) {
    const int more = room * shares[column] / all_shares;
    setColumnWidth(int(column), least[column] + more);
    room -= more;
    all_shares -= shares[column];
  }
  is_fitting_ = false;
}

void List::resizeEvent(QResizeEvent* event) {
  if (!operator_sized_columns_) fit_columns();
  QTableView::resizeEvent(event);
}

// ---- Rows and their selection ----

std::vector<int> List::selected_rows() const {
  std::vector<int> rows;
  for (const QItemSelectionRange& range : selectionModel()->selection()) {
    for (int row = range.top(); row <= range.bottom(); row++) rows.push_back(row);
  }
  std::ranges::sort(rows);
  rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
  return rows;
}

void List::show_selection(bool rows_moved) {
  const std::vector<int> rows = FxListNewestSelection(item_);
  if (!rows_moved && rows == selected_rows()) return;
  if (!rows.empty() && !std::ranges::binary_search(rows, currentIndex().row())) {
    selectionModel()->setCurrentIndex(name_in(rows[0]), QItemSelectionModel::NoUpdate);
  }
  // What is selected last is what Shift goes on to extend or shorten.
  QItemSelection others, last_one;
  for (size_t first = 0, last = 0; first < rows.size(); first = ++last) {
    while (last + 1 < rows.size() && rows[last + 1] == rows[last] + 1) last++;
    const int row = currentIndex().row();
    (rows[first] <= row && row <= rows[last] ? last_one : others)
        .select(cells_->index(rows[first], 0),
                cells_->index(rows[last], cells_->columnCount() - 1));
  }
  selectionModel()->select(others, QItemSelectionModel::ClearAndSelect);
  selectionModel()->select(last_one, QItemSelectionModel::Select);
}

void List::apply(uint32_t changes) {
  is_applying_ = true;
  setAutoScroll(false);  // the list stays where the operator has scrolled to
  QScrollBar& bar = *verticalScrollBar();
  const QPersistentModelIndex top = bar.value() ? cells_->index(bar.value(), 0) : QModelIndex();
  const bool rows_moved = cells_->recount();
  if (rows_moved && top.isValid()) {
    updateGeometries();
    bar.setValue(top.row());
  }
  show_selection(rows_moved);
  setAutoScroll(true);
  is_applying_ = false;
  if ((changes & kFxSelectionChanged) && !item_.shown.selected.empty()) {
    // Later: a window that is being opened does not know yet how many rows it shows.
    QTimer::singleShot(0, this,
                       [this, row = item_.shown.selected[0]] { scrollTo(cells_->index(row, 0)); });
  }
  viewport()->update();
}

void List::selectionChanged(const QItemSelection& now, const QItemSelection& before) {
  QTableView::selectionChanged(now, before);
  if (!is_applying_) send({.rows = selected_rows()});
}

// Columns without a caption hold marks, which name no row.
QModelIndex List::name_in(int row) const {
  const auto named = std::ranges::find_if_not(item_.columns, &std::string::empty);
  return cells_->index(row, named == item_.columns.end() ? 0 : int(named - item_.columns.begin()));
}

// Qt looks in the current column for what is typed, and so for the text of the space bar, which
// selects a row: among marks, which may be blanks, that would lead on to another row. So would the
// nothing that Ctrl and the space bar type.
void List::keyboardSearch(const QString& typed) {
  if (typed.isEmpty() || !typed[0].isPrint()) return;
  selectionModel()->setCurrentIndex(name_in(currentIndex().row()), QItemSelectionModel::NoUpdate);
  QTableView::keyboardSearch(typed);
}

QModelIndex List::moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) {
  const bool starts = action == MoveDown && !selectionModel()->hasSelection() &&
                      currentIndex().row() <= 0 && modifiers == Qt::NoModifier;
  if (starts) selectRow(0);
  if (action == MoveHome || starts || !currentIndex().isValid()) return name_in(0);
  if (action == MoveEnd) return name_in(cells_->rowCount() - 1);
  return QTableView::moveCursor(action, modifiers);
}

// ---- Dragging ----

// Below the last row is the place behind it.
List::Place List::place_under(QPoint global) const {
  const QWidget* child = window()->childAt(window()->mapFromGlobal(global));
  auto* list = child ? dynamic_cast<List*>(child->parentWidget()) : nullptr;
  if (!list || child != list->viewport()) return {};
  const int row = list->rowAt(child->mapFromGlobal(global).y());
  const Place place = {list, row < 0 ? list->cells_->rowCount() : row};
  return FxListAcceptsDrop(list->item_, item_, place.row) ? place : Place();
}

void List::mark(Place place) {
  for (const Place& changed : {Place{target_.list, -1}, place}) {
    if (!changed.list) continue;
    changed.list->drop_mark_ = changed.row;
    changed.list->viewport()->update();
  }
  target_ = place;
}

void List::drag_to(QPoint global) {
  pointer_ = global;
  mark(place_under(global));
  const bool several = item_.shown.selected.size() > 1;
  viewport()->setCursor(!target_.list ? Qt::ForbiddenCursor
                        : several     ? Qt::ClosedHandCursor
                                      : Qt::DragMoveCursor);
}

// The further the pointer is above or below the list, the faster.
void List::scroll_while_dragging() {
  const QPoint point = viewport()->mapFromGlobal(pointer_);
  if (target_.list || point.x() < 0 || point.x() >= viewport()->width()) return;
  const int above = -point.y(), below = point.y() - viewport()->height();
  QScrollBar& bar = *verticalScrollBar();
  if (above > 0) bar.setValue(bar.value() - 1 - 2 * above / row_height());
  if (below > 0) bar.setValue(bar.value() + 1 + 2 * below / row_height());
}

void List::end_drag() {
  dragging_ = false;
  pressed_at_.reset();
  scroll_timer_.stop();
  viewport()->unsetCursor();
  mark({});
}

void List::drop_at(Place place) {
  if (place.list)
    place.list->send({.kind = FxEvent::drop, .row = place.row, .source = item_.index});
}

// Up and down within the list; left and right to the end of the next list that takes the rows.
void List::move_by_key(int key) {
  const std::vector<int> rows = selected_rows();
  if (rows.empty()) return;
  if (key == Qt::Key_Up) return drop_at({this, rows.front() - 1});
  if (key == Qt::Key_Down) {
    if (rows.back() + 1 < cells_->rowCount()) drop_at({this, rows.back() + 2});
    return;
  }
  const auto next =
      key == Qt::Key_Right ? &QWidget::nextInFocusChain : &QWidget::previousInFocusChain;
  for (QWidget* widget = (this->*next)(); widget != this; widget = (widget->*next)()) {
    auto* list = dynamic_cast<List*>(widget);
    if (list && FxListAcceptsDrop(list->item_, item_, list->cells_->rowCount())) {
      return drop_at({list, list->cells_->rowCount()});
    }
  }
}

void List::keyPressEvent(QKeyEvent* event) {
  const int key = event->key();
  if (dragging_ && key == Qt::Key_Escape) return end_drag();
  const bool is_arrow = key >= Qt::Key_Left && key <= Qt::Key_Down;
  if (is_arrow && (event->modifiers() & Qt::AltModifier) && item_.has(kFxDraggable)) {
    return move_by_key(key);
  }
  QTableView::keyPressEvent(event);
}

void List::mousePressEvent(QMouseEvent* event) {
  end_drag();
  QTableView::mousePressEvent(event);
  const bool on_row = indexAt(event->position().toPoint()).isValid();
  if (on_row && event->button() == Qt::LeftButton && item_.has(kFxDraggable)) {
    pressed_at_ = event->globalPosition().toPoint();
  }
}

void List::mouseMoveEvent(QMouseEvent* event) {
  if (!item_.has(kFxDraggable)) return QTableView::mouseMoveEvent(event);
  if (!pressed_at_ || !(event->buttons() & Qt::LeftButton)) return end_drag();
  const QPoint global = event->globalPosition().toPoint(), moved = global - *pressed_at_;
  if (!dragging_ && std::max(std::abs(moved.x()), std::abs(moved.y())) >= kDragDistance &&
      selectionModel()->hasSelection()) {
    dragging_ = true;
    scroll_timer_.start(kScrollMilliseconds);
  }
  if (dragging_) drag_to(global);
}

void List::mouseReleaseEvent(QMouseEvent* event) {
  if (dragging_) {
    drop_at(place_under(event->globalPosition().toPoint()));
  } else {
    QTableView::mouseReleaseEvent(event);
  }
  end_drag();
}

void List::paintEvent(QPaintEvent* event) {
  QTableView::paintEvent(event);
  if (drop_mark_ < 0) return;
  const int y = drop_mark_ * row_height() - verticalOffset();
  QPainter(viewport()).fillRect(0, std::max(y - 1, 0), viewport()->width(), 2, palette().text());
}

}  // namespace

QWidget* make_list(const FxControlItem& item) {
  return new List(item);
}

}  // namespace rip
