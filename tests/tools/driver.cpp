// The script's steps are done inside Qt, from a timer, where the desktop's input would come too.
#include "tests/tools/driver.h"

#include <QtTest/qtest_gui.h>
#include <QtTest/qtestspontaneevent.h>
#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QAccessible>
#include <QApplication>
#include <QComboBox>
#include <QDeadlineTimer>
#include <QFileDialog>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QMenuBar>
#include <QPlainTextEdit>
#include <QScrollBar>
#include <QSettings>
#include <QTableView>
#include <QTimer>
#include <QWheelEvent>
#include <QWindow>
#include <semaphore>
#include <thread>

#include "framework/control.h"
#include "framework/gui/qt/control.h"
#include "framework/gui/qt/window.h"
#include "tests/tools/places.h"

// What Qt and the font libraries keep until the process ends.
extern "C" const char* __lsan_default_suppressions() {
  // LeakSanitizer looks this hook up by its plain C name and passes over leaks whose stack matches
  // one of the patterns.
  return "leak:libfontconfig\nleak:libfreetype\nleak:libqoffscreen\nleak:libglib\n";
}

namespace rip {
namespace {

constexpr int kTurnsToSettle = 3;  // layouts, focus and activation each take Qt a turn

QString plain(QString label) {
  // A doubled ampersand stands for a real one, so it is parked as \1 while the single ones, which
  // mark shortcut letters, are removed. "&Cut && Paste\tCtrl+X" becomes "Cut & Paste".
  return label.section('\t', 0, 0).replace("&&", "\1").remove('&').replace('\1', '&');
}

void mouse(QTest::MouseAction action, QWidget& widget, QPoint point,
           Qt::KeyboardModifiers held = {}) {
  // Sent to the window and not to the widget, so that Qt itself finds the receiver under the
  // point, as it does for a real mouse. The point is given in the widget's coordinates and must be
  // mapped first.
  QTest::mouseEvent(action, widget.window()->windowHandle(),
                    action == QTest::MouseMove ? Qt::NoButton : Qt::LeftButton, held,
                    widget.mapTo(widget.window(), point));
}

QPoint middle_of_row(QTableView& list, int row) {
  // A row past the end means the place below the last one, which drag() uses to drop at the end:
  // with 3 rows, row 3 gives a point on the viewport's bottom line.
  if (row >= list.model()->rowCount()) {
    list.scrollToBottom();
    return {10, list.viewport()->height() - 1};
  }
  // Scrolling comes first, because visualRect depends on the scroll position and a row out of
  // sight can't be hit.
  list.scrollTo(list.model()->index(row, 0));
  return list.visualRect(list.model()->index(row, 0)).center();
}

QWidget& surface_of(QWidget& widget) {
  // A scroll area gets its mouse input and paints its content in the viewport, so positions have
  // to be relative to that.
  auto* area = qobject_cast<QAbstractScrollArea*>(&widget);
  return area ? *area->viewport() : widget;
}

std::string spoken(QWidget& widget) {
  const QAccessibleInterface* face = QAccessible::queryAccessibleInterface(&widget);
  if (face && face->role() == QAccessible::ComboBox) {  // whose name is its value
    // Without a label the list of relations is empty, value(0) holds a null pointer, and the name
    // comes out empty.
    face = face->relations(QAccessible::Label).value(0).first;
  }
  return face ? from_qt(face->text(QAccessible::Name)) : "";
}

void find_flaws(QWidget& holder, Texts& flaws) {
  // Direct children only, since their geometry is relative to the holder and can be compared with
  // its rectangle and with each other.
  QList<QWidget*> children = holder.findChildren<QWidget*>(Qt::FindDirectChildrenOnly);
  children.removeIf([](QWidget* child) { return !child->isVisible() || child->isWindow(); });
  for (QWidget* child : children) {
    const std::string what =
        from_qt(child->objectName() + " \"" + child->property("text").toString()) + '"';
    // A widget that has no minimum to suggest returns -1 for both sides, so it never counts as
    // cut.
    const QSize least = child->minimumSizeHint();
    if (child->width() < least.width() || child->height() < least.height()) {
      flaws.push_back("cut: " + what);
    }
    const bool is_empty = child->size().isEmpty();
    if (!is_empty && !holder.rect().contains(child->geometry()))
      flaws.push_back("outside: " + what);
    for (QWidget* other : children) {
      // Comparing the addresses takes each pair once and keeps a child from being compared with
      // itself.
      if (other < child && other->geometry().intersects(child->geometry())) {
        flaws.push_back("overlaps: " + what);
      }
    }
    const bool is_control = dynamic_cast<Control*>(child) != nullptr;
    if (is_control && (child->focusPolicy() & Qt::TabFocus) && spoken(*child).empty()) {
      flaws.push_back("no spoken name: " + what);
    }
    // Controls and scroll areas are checked as a whole; what they are built from inside is left to
    // them.
    if (!is_control && !qobject_cast<QAbstractScrollArea*>(child)) find_flaws(*child, flaws);
  }
}

}  // namespace

// Shared by the script's thread and the main thread, which take turns: the script runs only while
// turn() waits for main_goes, and the main thread goes on only once the script has handed over a
// request or ended. The two semaphores are the only synchronisation, so the other members need no
// lock as long as the script touches them between steps.
struct Driver::State {
  // ---- On the script's thread ----
  void step(std::function<void()> work, bool settles = true) {
    // Both members must be set before main_goes is released, as the main thread reads them
    // straight after. When step() returns the work has been done, which is why callers may capture
    // their locals by reference.
    request = std::move(work);
    turns_to_wait = settles ? kTurnsToSettle : 0;
    main_goes.release();
    script_goes.acquire();
  }
  template <typename Work>
  auto ask(Work work) {
    // The empty value is what the script gets if the work can't give a better one, so the type
    // needs a default.
    decltype(work()) answer = {};
    // Looking changes nothing that has to settle, so several questions can be answered within one
    // turn.
    step([&] { answer = work(); }, false);
    return answer;
  }
  template <typename Widget = QWidget, typename Work>
  auto ask(const std::string& name, Work work) {
    return ask([&] {
      Widget* widget = find<Widget>(name);
      // find() has already reported the missing control; the script goes on with an empty answer.
      return widget ? work(*widget) : decltype(work(*widget))();
    });
  }
  template <typename Widget = QWidget, typename Work>
  void act(const std::string& name, Work work) {
    // Done as a step of its own, so that the window is active and settled before the work reaches
    // the control.
    activate(name);
    step([&] {
      Widget* widget = find<Widget>(name);
      if (widget && widget->isVisible() && widget->isEnabled()) return void(work(*widget));
      if (widget) ADD_FAILURE() << name << " is hidden or disabled";
    });
  }
  void activate(const std::string& name = {}) {
    // Asked first, because a settling step costs several turns and is only worth it when the
    // active window really changes.
    const bool changes = ask([&] {
      QWidget* wanted = window(name);
      if (!wanted || wanted->isActiveWindow()) return false;
      wanted->activateWindow();
      return true;
    });
    if (changes) step([] {});
  }

  // ---- On the main thread ----
  void turn();
  QWidget* window(const std::string& name = {}) const;
  QWidget* menu(const Texts& labels) const;
  template <typename Widget>
  Widget* find(const std::string& name) const;

  std::binary_semaphore script_goes{0}, main_goes{0};
  std::function<void()> request;
  // Work that run() leaves here is started by turn() after the step, outside of it.
  std::function<void()> as_from_poll;
  int turns_to_wait = kTurnsToSettle;
  // While is_stepping is set, a turn that comes from an event loop inside the request returns at
  // once and doesn't start a second step.
  bool is_stepping = false, has_ended = false;
  // The beginning of the title that window() looks for; empty accepts every title.
  std::string wanted_title;
};

void Driver::State::turn() {
  // Turns with an event still to deliver aren't counted, since the order of the tests stops before
  // the decrement. After a settling step, 3, 2 and 1 each return here and the fourth quiet turn
  // goes on.
  if (is_stepping || has_deliverable_event() || turns_to_wait-- > 0) return;
  // A modal window left open would keep the program in its loop and the test would hang, so it is
  // reported and closed. With several of them each gets its own pass, after the settling turns.
  if (has_ended) {
    QWidget* modal = QApplication::activeModalWidget();
    if (!modal) return;
    ADD_FAILURE() << "the script has left \"" << from_qt(modal->windowTitle()) << "\" open";
    FxDialogRecord* dialog = dialog_of(modal);
    dialog ? FxDialogEnd(*dialog, 0) : void(modal->close());
    turns_to_wait = kTurnsToSettle;
    return;
  }
  is_stepping = true;
  do {
    script_goes.release();
    main_goes.acquire();
    // The script's end releases main_goes without a new request. The old one must not run again,
    // because the locals it refers to are gone.
    if (!has_ended) request();
  } while (!has_ended && turns_to_wait == 0);
  is_stepping = false;
  // From a timer of its own, so that the script goes on while it waits in a dialog.
  if (as_from_poll) QTimer::singleShot(0, std::exchange(as_from_poll, {}));
}

QWidget* Driver::State::window(const std::string& name) const {
  // A modal window takes all the input, so it wins even if the control named is in another one.
  if (QWidget* modal = QApplication::activeModalWidget()) return modal;
  QWidget* latest = nullptr;
  for (const FxDialogRecord* dialog : FxOpenDialogs()) {
    for (QWidget* widget : QApplication::topLevelWidgets()) {
      if (dialog_of(widget) != dialog || !widget->isVisible()) continue;
      if (!name.empty() && !widget->findChild<QWidget*>(to_qt(name))) continue;
      // No early exit: among several windows that fit, the last in the order of FxOpenDialogs is
      // taken.
      if (widget->windowTitle().startsWith(to_qt(wanted_title))) latest = widget;
    }
  }
  // With neither a control nor a title asked for, the script stays in the dialog that is active,
  // even if a later one is open.
  const bool stays =
      name.empty() && wanted_title.empty() && dialog_of(QApplication::activeWindow());
  return stays && QApplication::activeWindow()->isVisible() ? QApplication::activeWindow() : latest;
}

template <typename Widget>
Widget* Driver::State::find(const std::string& name) const {
  const QWidget* holder = window(name);
  QWidget* widget = holder ? holder->findChild<QWidget*>(to_qt(name)) : nullptr;
  if (widget && widget->focusProxy() && dynamic_cast<Control*>(widget->focusProxy())) {
    widget = widget->focusProxy();  // the part of a combo that is in use
  }
  // A control of another class than the caller asked for gives null as well and is reported in the
  // same way.
  auto* found = qobject_cast<Widget*>(widget);
  if (!found) {
    ADD_FAILURE() << "no such control, or one of another kind: " << name << " in \""
                  << (holder ? from_qt(holder->windowTitle()) : "") << '"';
  }
  return found;
}

QWidget* Driver::State::menu(const Texts& labels) const {
  QWidget* menu = window() ? window()->findChild<QMenuBar*>() : nullptr;
  for (const std::string& label : labels) {
    QWidget* below = nullptr;
    for (QAction* action : menu ? menu->actions() : QList<QAction*>()) {
      // An entry without a submenu gives null here, as does a label that isn't found. The
      // remaining labels then meet an empty list, and the failure is reported once, after the
      // loop.
      if (action->isVisible() && plain(action->text()) == to_qt(label)) below = action->menu();
    }
    // Entries may be filled in or enabled only when a menu is about to show, so the signal is sent
    // without opening it.
    if ((menu = below)) Q_EMIT static_cast<QMenu*>(menu)->aboutToShow();
  }
  if (!menu) ADD_FAILURE() << "no such menu: " << testing::PrintToString(labels);
  return menu;
}

void start_test_gui(FxGuiParams params) {
  // A platform set from outside is kept, for instance to watch a test on a real screen. It has to
  // be decided before FxGuiInit, when Qt chooses its platform.
  if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) {
    qputenv("QT_QPA_PLATFORM",
            ("offscreen:configfile=" + in_project("tests/tools/screen.json")).c_str());
  }
  // Qt's file chooser would keep its history among the user's settings.
  QSettings::setPath(QSettings::NativeFormat, QSettings::UserScope, "/dev/null");
  if (!FxGuiInit(std::move(params))) FcControlFatal("the kit does not start");
  // Off the screen, Qt says of every window that it can't raise it or tell its size.
  qInstallMessageHandler([](QtMsgType, const QMessageLogContext&, const QString& text) {
    if (!text.startsWith("This plugin does not support")) std::cerr << text.toStdString() << '\n';
  });
}

void drive(const std::function<void()>& program, const std::function<void(Driver&)>& script) {
  Driver::State state;
  std::thread thread([&] {
    // The script begins only when the first turn lets it, after the settling turns.
    state.script_goes.acquire();
    Driver driver(state);
    script(driver);
    // Set before the release, so that the main thread sees it on waking and doesn't look for a
    // request.
    state.has_ended = true;
    state.main_goes.release();
  });
  // Qt fires no timer inside its own handler, and a step may end in a dialog.
  const QObject life;
  std::function<void()> turn = [&] {
    // The next turn is ordered before this one is carried out, so turns keep coming even if this
    // one is held up in a loop. The context object drops the pending timer when drive() returns,
    // since the timer refers to locals here.
    QTimer::singleShot(0, Qt::PreciseTimer, &life, turn);
    state.turn();
  };
  QTimer::singleShot(0, Qt::PreciseTimer, &life, turn);
  // The program may return before the script is through; the loop below then keeps the events and
  // the turns going.
  if (program) program();
  while (!state.has_ended) {
    // Without the kit no more turns would come and the script would wait forever.
    if (!FxGuiIsInitialised()) FcControlFatal("the kit has stopped before the script");
    FcControlPoll(true, false);
    FcControlPumpMessages();
  }
  thread.join();
}

// ---- Acting ----

void Driver::use_window(const std::string& title) {
  // Written directly from the script's thread, which is allowed because the main thread is waiting
  // between steps.
  state_.wanted_title = title;
  state_.activate();
}

void Driver::click(const std::string& name) {
  state_.act(name, [](QWidget& widget) {
    // A check box takes clicks only as far as its text goes.
    mouse(QTest::MouseClick, widget, {std::min(widget.width() / 2, 8), widget.height() / 2});
  });
}

void Driver::focus(const std::string& name) {
  state_.act(name, [](QWidget& widget) { widget.setFocus(Qt::MouseFocusReason); });
}

void Driver::type(const std::string& name, const std::string& text) {
  focus(name);
  // Selecting everything and deleting it empties the field, so the text replaces what was there.
  // The keys go to whatever has the focus, hence focus() before.
  press("Ctrl+A, Backspace");
  type(text);
}

void Driver::enter(const std::string& name, const std::string& text) {
  type(name, text);
  // Tab moves the focus on, so what the control does on losing it has been done when this returns.
  press("Tab");
}

void Driver::type(const std::string& text) {
  state_.activate();
  state_.step([&] {
    QWidget* window = state_.window();
    // Taken by whole code points, so that a character beyond 16 bits arrives as one key and not as
    // two halves.
    for (const char32_t code : window ? to_qt(text).toUcs4() : QList<uint>()) {
      // Qt numbers the letter keys by their capitals: 'a' is sent as key 0x41 with the text "a". A
      // line feed becomes Return with a carriage return as its text.
      const auto key = code == '\n' ? Qt::Key_Return : Qt::Key(QChar::toUpper(code));
      QTest::sendKeyEvent(QTest::Click, window->windowHandle(), key,
                          QString::fromUcs4(&code, 1).replace('\n', '\r'), Qt::NoModifier);
    }
  });
}

void Driver::press(const std::string& keys, const std::function<void()>& meanwhile) {
  // Each key gets its own step, so in "Ctrl+A, Backspace" the second is sent only when the first
  // has settled.
  for (const QString& name : to_qt(keys).split(", ")) {
    const QKeyCombination key = QKeySequence(name)[0];
    state_.activate();
    state_.step([&] {
      QWidget* window = state_.window();
      ASSERT_TRUE(window) << "no window for " << keys;
      // As from a keyboard, a letter comes with Alt too.
      const bool types = key.key() < 0x7F && !(key.keyboardModifiers() & ~Qt::AltModifier);
      const QString text = types ? QString(QChar(key.key()).toLower()) : QString();
      QTest::sendKeyEvent(QTest::Click, window->windowHandle(), key.key(), text,
                          key.keyboardModifiers());
      // Called within the same step, before the windows can settle, and once for each key in the
      // list.
      if (meanwhile) meanwhile();
    });
  }
}

void Driver::choose(const std::string& name, const std::string& entry) {
  focus(name);
  state_.act<QComboBox>(name, [&](QComboBox& choice) {
    const int row = choice.findText(to_qt(entry));
    ASSERT_GE(row, 0) << name << " has no entry " << entry;
    choice.setCurrentIndex(row);
    // setCurrentIndex doesn't send activated, which Qt keeps for a choice made by the user, so it
    // is sent by hand.
    Q_EMIT choice.activated(row);
  });
}

void Driver::select_rows(const std::string& list, const std::vector<int>& rows) {
  for (const int& row : rows) {
    state_.act<QTableView>(list, [&](QTableView& view) {
      // The first click replaces the old selection and the others add to it. The address is
      // compared and not the number, so a row listed twice still has just one plain click. An
      // empty list clicks nothing and leaves the selection.
      const auto held = &row == rows.data() ? Qt::NoModifier : Qt::ControlModifier;
      mouse(QTest::MouseClick, *view.viewport(), middle_of_row(view, row), held);
    });
  }
}

void Driver::double_click(const std::string& list, int row) {
  state_.act<QTableView>(list, [&](QTableView& view) {
    mouse(QTest::MouseDClick, *view.viewport(), middle_of_row(view, row));
  });
}

void Driver::drag(const std::string& list, int row, const std::string& target, int before) {
  state_.act<QTableView>(list, [&](QTableView& view) {
    // The button stays down between the steps, so the lists can react to the press before the move
    // and the release follow.
    mouse(QTest::MousePress, *view.viewport(), middle_of_row(view, row));
  });
  for (const auto action : {QTest::MouseMove, QTest::MouseRelease}) {
    state_.act<QTableView>(target, [&](QTableView& view) {
      mouse(action, *view.viewport(), middle_of_row(view, before));
    });
  }
}

void Driver::drag(const std::string& name, int x0, int y0, int x1, int y1, bool shift) {
  for (const auto action : {QTest::MousePress, QTest::MouseMove, QTest::MouseRelease}) {
    // The points are in device pixels, as in pixel(), and are divided by the ratio for Qt: at a
    // ratio of 2, (100, 40) becomes (50, 20).
    const QPoint point = action == QTest::MousePress ? QPoint(x0, y0) : QPoint(x1, y1);
    state_.act(name, [&](QWidget& widget) {
      mouse(action, surface_of(widget), point / widget.devicePixelRatioF(),
            shift ? Qt::ShiftModifier : Qt::NoModifier);
    });
  }
}

void Driver::turn_wheel(const std::string& name, int notches, bool shift) {
  // Qt counts 120 for one notch and takes positive as away from the user, so 2 notches arrive as
  // -240 and scroll down.
  constexpr int kNotch = 120;
  state_.act(name, [&](QWidget& widget) {
    QWidget& surface = surface_of(widget);
    const QPoint middle = surface.rect().center();
    QWheelEvent event(middle, surface.mapToGlobal(middle), {}, {0, -notches * kNotch}, {},
                      shift ? Qt::ShiftModifier : Qt::NoModifier, Qt::NoScrollPhase, false);
    // As a real one it takes the focus along, and goes on to what lies around the control.
    QSpontaneKeyEvent::setSpontaneous(&event);
    qApp->notify(&surface, &event);
  });
}

void Driver::brush(const std::string& name) {
  // Goes over the control with everything short of a left click on it: the wheel, a drag that
  // starts in the window's corner and ends here, and a right click.
  turn_wheel(name, 1);
  state_.act(name, [&](QWidget& widget) {
    QWidget &surface = surface_of(widget), &window = *widget.window();
    const QPoint middle = surface.rect().center();
    mouse(QTest::MousePress, window, {1, 1});
    mouse(QTest::MouseMove, surface, middle);
    mouse(QTest::MouseRelease, surface, middle);
    QTest::mouseClick(window.windowHandle(), Qt::RightButton, {}, surface.mapTo(&window, middle));
    // An open context menu would catch the input of the next step.
    if (QWidget* menu = QApplication::activePopupWidget()) menu->close();
  });
}

void Driver::choose_menu(const Texts& labels) {
  state_.activate();
  state_.step([&] {
    // All labels but the last lead to the menu and the last names the entry, so there must be at
    // least one.
    const QWidget* menu = state_.menu({labels.begin(), labels.end() - 1});
    for (QAction* action : menu ? menu->actions() : QList<QAction*>()) {
      const bool is_it = plain(action->text()) == to_qt(labels.back()) && action->isVisible();
      // Leaves the work on success; a disabled entry is passed over and ends in the failure below.
      if (is_it && action->isEnabled()) return action->trigger();
    }
    ADD_FAILURE() << "missing or disabled: " << testing::PrintToString(labels);
  });
}

void Driver::close_window() {
  state_.step([&] {
    if (QWidget* window = state_.window()) window->close();
  });
}

void Driver::move_window(FxRect rect) {
  state_.step([&] {
    QWidget* window = state_.window();
    ASSERT_TRUE(window);
    window->resize(rect.width, rect.height);
    window->move(rect.x, rect.y);
  });
}

std::string Driver::answer(const std::string& button) {
  if (!has_alert()) {
    ADD_FAILURE() << "there is no alert over \"" << title() << '"';
    return {};
  }
  // Read before the click, which may close the alert and take the message with it.
  std::string message = text("message");
  click(button);
  return message;
}

void Driver::choose_files(const Texts& names) {
  state_.activate();
  state_.step([&] {
    auto* chooser = qobject_cast<QFileDialog*>(state_.window());
    ASSERT_TRUE(chooser) << "no file chooser is open";
    QStringList quoted;
    // Several names are typed the way Qt's chooser reads them, each in quotes with blanks between.
    // A single name goes in bare, and no names at all means cancelling.
    for (const std::string& name : names) quoted << '"' + to_qt(name) + '"';
    auto* line = chooser->findChild<QLineEdit*>();
    line->setFocus();
    line->setText(names.size() == 1 ? to_qt(names[0]) : quoted.join(' '));
    // accept() is protected in QFileDialog but public in QDialog, hence the cast.
    names.empty() ? chooser->reject() : static_cast<QDialog*>(chooser)->accept();
  });
}

void Driver::run(const std::function<void()>& work) {
  // Only stored in the step and started by turn() afterwards. Work that waits in a dialog would
  // otherwise hold the step open, and the script could never answer that dialog.
  state_.step([&] { state_.as_from_poll = work; });
}

bool Driver::wait_until(const std::function<bool()>& holds) {
  // The condition is tested on the script's thread, between steps, so it may itself ask the
  // driver. After a minute the answer is false, and it is up to the caller to make that a failure.
  for (const QDeadlineTimer end(60000); !holds(); state_.step([] {})) {
    if (end.hasExpired()) return false;
  }
  return true;
}

// ---- Looking ----

std::string Driver::title() {
  return state_.ask([&] { return state_.window() ? spoken(*state_.window()) : ""; });
}

bool Driver::has_alert() {
  return state_.ask([] {
    FxDialogRecord* dialog = dialog_of(QApplication::activeModalWidget());
    // An alert is told from other modal dialogs by its message item and by a first item labelled
    // with the program's caption.
    return dialog && dialog->find("message") && dialog->items[0].label == FcControlCaption();
  });
}

std::string Driver::text(const std::string& name) {
  return state_.ask(name, [](QWidget& widget) {
    if (auto* choice = qobject_cast<QComboBox*>(&widget)) return from_qt(choice->currentText());
    if (auto* lines = qobject_cast<QPlainTextEdit*>(&widget)) return from_qt(lines->toPlainText());
    // The text as shown, so a field that hides its input gives the masking characters.
    if (auto* line = qobject_cast<QLineEdit*>(&widget)) return from_qt(line->displayText());
    if (auto* button = qobject_cast<QAbstractButton*>(&widget))
      return from_qt(plain(button->text()));
    return from_qt(widget.accessibleName());
  });
}

std::string Driver::selected_text(const std::string& name) {
  return state_.ask(name, [](QWidget& widget) {
    auto* lines = qobject_cast<QPlainTextEdit*>(&widget);
    auto* line = qobject_cast<QLineEdit*>(&widget);
    // Only a combo that can be edited has a line edit; any other gives null and so an empty
    // answer. In a text of several lines Qt separates the selected ones by U+2029 and not by a
    // line feed.
    if (auto* choice = qobject_cast<QComboBox*>(&widget)) line = choice->lineEdit();
    return from_qt(lines ? lines->textCursor().selectedText() : line ? line->selectedText() : "");
  });
}

bool Driver::is_checked(const std::string& name) {
  return state_.ask<QAbstractButton>(name, [](QAbstractButton& box) { return box.isChecked(); });
}

bool Driver::is_enabled(const std::string& name) {
  return state_.ask(name, [](QWidget& widget) { return widget.isEnabled(); });
}

bool Driver::is_visible(const std::string& name) {
  return state_.ask(name, [](QWidget& widget) { return widget.isVisible(); });
}

std::string Driver::focused() {
  return state_.ask([&] {
    QWidget* widget = state_.window() ? state_.window()->focusWidget() : nullptr;
    // The focus may be on an unnamed part inside a control, whose parent has the name that scripts
    // use.
    if (widget && widget->objectName().isEmpty()) widget = widget->parentWidget();
    return widget ? from_qt(widget->objectName()) : "";
  });
}

Texts Driver::entries(const std::string& name) {
  return state_.ask<QComboBox>(name, [](QComboBox& choice) {
    Texts texts;
    for (int row = 0; row < choice.count(); row++) texts.push_back(from_qt(choice.itemText(row)));
    return texts;
  });
}

Texts Driver::rows(const std::string& list) {
  return state_.ask<QTableView>(list, [](QTableView& view) {
    const QAbstractItemModel& model = *view.model();
    Texts texts;
    for (int row = 0; row < model.rowCount(); row++) {
      QStringList cells;
      for (int column = 0; column < model.columnCount(); column++) {
        // The displayed text of each cell, so a row reads like "name|size" however the model
        // stores it.
        cells << model.index(row, column).data().toString();
      }
      texts.push_back(from_qt(cells.join('|')));
    }
    return texts;
  });
}

std::vector<int> Driver::selected_rows(const std::string& list) {
  return state_.ask<QTableView>(list, [](QTableView& view) {
    std::vector<int> rows;
    for (const QModelIndex& index : view.selectionModel()->selectedRows())
      rows.push_back(index.row());
    // The selection comes in no promised order, and scripts compare it with a sorted list.
    std::ranges::sort(rows);
    return rows;
  });
}

int Driver::top_line(const std::string& name) {
  return state_.ask<QAbstractScrollArea>(
      name, [](QAbstractScrollArea& area) { return area.verticalScrollBar()->value(); });
}

Texts Driver::menu(const Texts& labels) {
  return state_.ask([&] {
    Texts texts;
    const QWidget* menu = state_.menu(labels);
    for (const QAction* action : menu ? menu->actions() : QList<QAction*>()) {
      if (!action->isVisible()) continue;
      // A checked entry reads "+Grid", a disabled one "(Grid)", one that is both "(+Grid)", and a
      // separator "-".
      const std::string label = (action->isChecked() ? "+" : "") + from_qt(plain(action->text()));
      texts.push_back(action->isSeparator() ? "-"
                      : action->isEnabled() ? label
                                            : '(' + label + ')');
    }
    return texts;
  });
}

std::string Driver::spoken_name(const std::string& name) {
  return state_.ask(name, spoken);
}

uint32_t Driver::pixel(const std::string& name, int x, int y) {
  return state_.ask(name, [=](QWidget& widget) {
    // The mask drops the alpha byte, so an opaque 0xFF102030 gives 0x102030.
    return uint32_t(surface_of(widget).grab().toImage().pixel(x, y) & 0xFFFFFF);
  });
}

FxRect Driver::window_rect() {
  return state_.ask([&] {
    const QWidget* window = state_.window();
    // Qt counts the window's frame in the position but not in the size, the same way move_window()
    // sets them.
    return window ? FxRect{window->x(), window->y(), window->width(), window->height()} : FxRect();
  });
}

Texts Driver::flaws() {
  return state_.ask([&] {
    Texts flaws;
    if (state_.window()) find_flaws(*state_.window(), flaws);
    return flaws;
  });
}

void Driver::save_picture(const std::string& path) {
  // Fails the test when no window is open as well as when the file can't be written.
  EXPECT_TRUE(
      state_.ask([&] { return state_.window() && state_.window()->grab().save(to_qt(path)); }));
}

}  // namespace rip
