// The window of a dialog: where it stands, who has the focus, and what Enter and Escape do.
#include "framework/gui/qt/window.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QCheckBox>
#include <QCloseEvent>
#include <QDialog>
#include <QLayout>
#include <QScreen>
#include <QWindow>
#include <algorithm>

#include "framework/gui/qt/form.h"
#include "framework/gui/qt/menu_bar.h"

namespace rip {
namespace {

FxRect rect_of(const QRect& rect) {
  return {rect.x(), rect.y(), rect.width(), rect.height()};
}

Qt::WindowFlags flags_for(const FxDialogRecord& dialog) {
  if (dialog.window->modal) return Qt::Dialog;
  if (dialog.items[0].has(kFxPassive)) return Qt::Dialog | Qt::WindowDoesNotAcceptFocus;
  return dialog.relative ? Qt::Dialog : Qt::Window;
}

bool takes_enter_itself(const FxControlItem& item) {
  return item.has(kFxTakesInput) || (item.kind == FxKind::text && item.lines > 1);
}

bool is_push_button(QWidget* widget) {
  return qobject_cast<QAbstractButton*>(widget) && !qobject_cast<QCheckBox*>(widget);
}

bool is_enter(const QKeyEvent& event) {
  return event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter;
}

class Window : public QDialog {
 public:
  explicit Window(FxDialogRecord& dialog);
  // The focus still moves while Qt takes the controls down, when there is no longer anything to
  // note.
  ~Window() override { disconnect(qApp, nullptr, this, nullptr); }

  FxDialogRecord& dialog() const { return dialog_; }
  Form& form() { return form_; }
  MenuBar* menus() const { return menus_; }

  void apply_menus();
  void fit_height();
  void bring_up();
  void take_down();
  void remember(FxPlacement& placement) const;
  void focus(const FxControlItem& item);
  void keep_focus();

 private:
  QSize room_on(const QScreen& screen) const;
  bool outgrows(QSize room) const {
    return minimumWidth() > room.width() || minimumHeight() > room.height();
  }
  void place();
  void focus_first();
  void note_focus(QWidget* now);
  void press_enter();
  bool closes_on_escape() const;
  void send(FxEvent kind) const { FxSendControlEvent(&dialog_, {.kind = kind}); }
  void request_close();

  void keyPressEvent(QKeyEvent* event) override;
  bool eventFilter(QObject* control, QEvent* event) override;
  void closeEvent(QCloseEvent* event) override;
  bool event(QEvent* event) override;

  FxDialogRecord& dialog_;
  Form form_;
  MenuBar* menus_ = nullptr;
  QPointer<QWidget> owner_;
  QPointer<QWidget> worked_in_;  // the last control with the focus that is no button
  bool is_placed_ = false;
  bool waits_for_main_window_ = false;
  QSize own_size_;  // as the kit made it, which is not worth remembering
};

Window* window_of(const FxDialogRecord* dialog) {
  for (QWidget* widget : QApplication::topLevelWidgets()) {
    if (dialog && dialog_of(widget) == dialog) return static_cast<Window*>(widget);
  }
  return nullptr;
}

Window::Window(FxDialogRecord& dialog)
    : QDialog(nullptr, flags_for(dialog)), dialog_(dialog), form_(dialog, *this) {
  if (dialog.window->modal) setWindowModality(Qt::ApplicationModal);
  setAttribute(Qt::WA_ShowWithoutActivating, dialog.items[0].has(kFxPassive));
  connect(qApp, &QApplication::focusChanged, this, [this](auto*, auto* now) { note_focus(now); });
  for (QWidget* widget : findChildren<QWidget*>()) {
    const auto* control = dynamic_cast<Control*>(widget);
    if (control && !takes_enter_itself(control->item())) widget->installEventFilter(this);
  }
}

void Window::apply_menus() {
  if (!menus_ && !dialog_.menu_bar) return;
  if (!menus_) layout()->setMenuBar(menus_ = new MenuBar(dialog_, *this));
  menus_->apply();
  // No menu goes behind the bar's overflow button.
  form_.set_least_width(menus_->sizeHint().width());
}

// A window with nothing that could use more room is as high as what it shows.
void Window::fit_height() {
  if (!is_placed_ || isMaximized() || form_.is_scrollable()) return;
  if (form_.grows_down(dialog_.items[0])) return;
  QCoreApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);
  layout()->activate();
  const bool was_own = size() == own_size_;
  resize(width(), sizeHint().height());
  if (was_own) own_size_ = size();
}

// What a screen holds within a frame and its title.
QSize Window::room_on(const QScreen& screen) const {
  return screen.availableSize() - QSize(width_of(*this, 4), height_of(*this, 4));
}

void Window::place() {
  const QScreen* first = owner_ ? owner_->screen() : QApplication::primaryScreen();
  std::vector<FxRect> screens = {rect_of(first->availableGeometry())};
  for (const QScreen* other : QApplication::screens()) {
    if (other != first) screens.push_back(rect_of(other->availableGeometry()));
  }
  const FxPlacement& placement = dialog_.placement;
  const Window* relative = window_of(dialog_.relative);
  const bool on_relative = relative && placement.centre == FxPlacement::kOnRelative;

  ensurePolished();
  // Qt doesn't notice what has come or gone within a row while the window was hidden.
  for (QWidget* cell : findChildren<QWidget*>()) cell->updateGeometry();
  layout()->activate();
  QSize natural = sizeHint();
  // Room for the title between the buttons of the frame.
  const int title = fontMetrics().horizontalAdvance(windowTitle()) * 4 / 3 + width_of(*this, 18);
  natural.setWidth(std::max(natural.width(), std::min(title, width_of(*this, 70))));
  const QSize room = room_on(*first);
  if (outgrows(room)) {
    natural = (natural + form_.make_scrollable()).boundedTo(room);
    layout()->activate();
  }
  const FxRect rect =
      FxDialogPlaceWindow(placement, rect_of({{}, natural}), rect_of({{}, minimumSize()}),
                          on_relative ? rect_of(relative->frameGeometry()) : screens[0], screens);
  resize(rect.width, rect.height);
  move(rect.x, rect.y);
  own_size_ = size();
  setWindowState(Qt::WindowNoState);
  if (placement.state == FxPlacement::kMaximised) setWindowState(Qt::WindowMaximized);
  if (placement.state == FxPlacement::kMinimised && !isModal()) setWindowState(Qt::WindowMinimized);
  is_placed_ = true;
}

void Window::remember(FxPlacement& placement) const {
  if (!is_placed_) return;
  placement.state = isMinimized()   ? FxPlacement::kMinimised
                    : isMaximized() ? FxPlacement::kMaximised
                                    : FxPlacement::kNormal;
  // The window manager may tell the size of a maximised window before its state.
  const bool fills_screen = frameGeometry().contains(screen()->availableGeometry());
  if (placement.state != FxPlacement::kNormal || fills_screen) return;
  placement.rect = rect_of({pos(), size()});
  if (placement.position_mode == FxPlacement::kNewThenFollow) {
    placement.position_mode = FxPlacement::kAsGiven;
  }
  if (placement.size_mode == FxPlacement::kNewThenFollow && size() != own_size_) {
    placement.size_mode = FxPlacement::kAsGiven;
  }
}

void Window::focus(const FxControlItem& item) {
  const Form::Line& line = form_.line(item);
  if (!line.widget) return;
  line.widget->setFocus(Qt::OtherFocusReason);
  line.control->select_text();
}

void Window::focus_first() {
  for (const bool only_marked : {true, false}) {
    for (const FxControlItem& item : dialog_.items) {
      const QWidget* widget = form_.line(item).widget;
      if (!widget || !FxControlIsUsable(item) || item.has(kFxReadOnly)) continue;
      const bool is_tool = dialog_.items[size_t(item.parent)].kind == FxKind::toolbar;
      const bool takes_it = (widget->focusPolicy() & Qt::TabFocus) && !is_tool;
      if (only_marked ? item.has(kFxFirstFocus) : takes_it) return focus(item);
    }
  }
}

void Window::note_focus(QWidget* now) {
  if (!now || now->window() != this) return;
  form_.scroll_to(*now);
  if (dynamic_cast<Control*>(now) && !is_push_button(now)) worked_in_ = now;
}

// Qt leaves the keyboard with nobody when a button disables itself, as most do that act on a
// selection. It goes back to where the operator came from.
void Window::keep_focus() {
  if (focusWidget() || !isVisible() || dialog_.items[0].has(kFxPassive)) return;
  if (worked_in_ && worked_in_->isEnabled() && worked_in_->isVisible()) {
    return worked_in_->setFocus(Qt::OtherFocusReason);
  }
  focus_first();
}

void Window::bring_up() {
  Window* main = window_of(FxGetMainWindow());
  waits_for_main_window_ = main && main != this && main->isMinimized() && !isModal();
  if (waits_for_main_window_) return;
  const bool passive = dialog_.items[0].has(kFxPassive);
  if (isVisible()) {
    if (passive) return;
    setWindowState(windowState() & ~Qt::WindowMinimized);
    raise();
    return activateWindow();
  }
  if (isModal()) owner_ = FxOwnerWindow();
  if (passive && main && main->isVisible()) owner_ = main;
  if (!isModal() && dialog_.relative) owner_ = window_of(dialog_.relative);
  if (!focusWidget()) focus_first();
  place();
  // Not Qt's parent, which would delete this window with itself.
  if (owner_ && winId()) windowHandle()->setTransientParent(owner_->windowHandle());
  show();
  // What only informs may come up while a question waits, and must not cover it.
  QWidget* question = passive ? QApplication::activeModalWidget() : nullptr;
  if (question) question->raise();
}

void Window::take_down() {
  const bool had_keyboard = isActiveWindow();
  waits_for_main_window_ = false;
  hide();
  if (isModal() && had_keyboard && owner_) owner_->activateWindow();
}

void Window::press_enter() {
  if (is_push_button(focusWidget())) return static_cast<QAbstractButton*>(focusWidget())->click();
  commit_typing(*this);
  // Whether it is enabled counts when the field's value has been taken, so the kit looks at that.
  for (const FxControlItem& item : dialog_.items) {
    if (item.kind != FxKind::button || !item.has(kFxDefault) || item.has(kFxHidden)) continue;
    return FxSendControlEvent(&dialog_, {.kind = FxEvent::activated, .item = item.index});
  }
  const auto* control = dynamic_cast<Control*>(focusWidget());
  if (control && control->item().kind == FxKind::list) {
    FxSendControlEvent(&dialog_, {.kind = FxEvent::activated, .item = control->item().index});
  }
}

bool Window::closes_on_escape() const {
  const auto is_console = [](const FxControlItem& item) { return item.has(kFxTakesInput); };
  return !dialog_.items[0].has(kFxMainWindow) && std::ranges::none_of(dialog_.items, is_console);
}

void Window::request_close() {
  commit_typing(*this, true);
  send(FxEvent::close);
}

void Window::keyPressEvent(QKeyEvent* event) {
  if (event->isAutoRepeat()) return;  // a key that is held must not answer the next window too
  if (is_enter(*event)) return press_enter();
  if (event->key() == Qt::Key_Escape && closes_on_escape()) return request_close();
  event->ignore();
}

// On some desktops check boxes, choices and even the frames of groups would keep Enter.
bool Window::eventFilter(QObject*, QEvent* event) {
  if (event->type() != QEvent::KeyPress || !is_enter(*static_cast<QKeyEvent*>(event))) return false;
  keyPressEvent(static_cast<QKeyEvent*>(event));
  return true;
}

void Window::closeEvent(QCloseEvent* event) {
  event->ignore();
  request_close();
}

bool Window::event(QEvent* event) {
  const QEvent::Type type = event->type();
  if (type == QEvent::Move || type == QEvent::Resize || type == QEvent::WindowStateChange) {
    send(FxEvent::placed);
  }
  // A choice may have got longer entries.
  if (type == QEvent::LayoutRequest && isVisible() && !form_.is_scrollable() &&
      outgrows(room_on(*screen()))) {
    place();
  }
  if (type == QEvent::WindowStateChange && dialog_.items[0].has(kFxMainWindow) && !isMinimized()) {
    for (const FxDialogRecord* other : FxOpenDialogs()) {
      Window* window = window_of(other);
      if (window && window->waits_for_main_window_) window->bring_up();
    }
  }
  return QDialog::event(event);
}

class WindowView : public FxWindowView {
 public:
  explicit WindowView(FxDialogRecord& dialog) : window_(dialog) {}

  void apply(const FxControlItem& item, uint32_t changes) override {
    window_.form().apply(item, changes);
    // Doubled, because Qt takes it for the place of a mark.
    if (item.index == 0) window_.setWindowTitle(translated(item.label).replace("[*]", "[*][*]"));
  }
  void applied() override {
    if (window_.form().show_states()) window_.fit_height();
    window_.keep_focus();
  }
  void apply_menus() override { window_.apply_menus(); }
  void append_to_log(const FxControlItem& log, std::string_view text) override {
    static_cast<LogControl*>(window_.form().line(log).control)->append(text);
  }
  void clear_log(const FxControlItem& log) override {
    static_cast<LogControl*>(window_.form().line(log).control)->empty();
  }
  FxPixelView* pixel_view(const FxControlItem& view) override {
    return dynamic_cast<FxPixelView*>(window_.form().line(view).widget);
  }

  void show() override { window_.bring_up(); }
  void hide() override { window_.take_down(); }
  void remember(FxPlacement& placement) const override { window_.remember(placement); }
  void focus(const FxControlItem& item) override { window_.focus(item); }
  void drop_press() override {
    for (QAbstractButton* button : window_.findChildren<QAbstractButton*>()) {
      if (auto* control = dynamic_cast<Control*>(button)) control->drop_press();
    }
  }
  void edit(FcMenuKind command) override {
    if (window_.menus()) window_.menus()->edit(command);
  }
  bool save_picture(const std::string& path) override {
    return window_.grab().save(to_qt(path), "PNG");
  }

 private:
  Window window_;
};

}  // namespace

std::unique_ptr<FxWindowView> make_dialog_window(FxDialogRecord& dialog) {
  return std::make_unique<WindowView>(dialog);
}

FxDialogRecord* dialog_of(const QWidget* window) {
  const auto* own = dynamic_cast<const Window*>(window);
  return own ? &own->dialog() : nullptr;
}

QWidget* FxOwnerWindow() {
  for (QWidget* window : {QApplication::activeModalWidget(), QApplication::activeWindow(),
                          static_cast<QWidget*>(window_of(FxGetMainWindow()))}) {
    if (window && window->isVisible() && !window->isMinimized()) return window;
  }
  return nullptr;
}

}  // namespace rip
