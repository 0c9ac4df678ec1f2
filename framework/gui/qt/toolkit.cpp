// Qt as the kit's toolkit. It has no loop of its own here: it runs only when the pump lets it.
#include <QAbstractButton>
#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QComboBox>
#include <QKeyEvent>
#include <QLabel>
#include <QPointer>
#include <QSessionManager>
#include <QShortcutEvent>
#include <QSlider>
#include <QThread>
#include <QTimer>
#include <QTranslator>
#include <clocale>

#include "framework/control.h"
#include "framework/gui/qt/control.h"
#include "framework/gui/qt/desktop_colours.h"
#include "framework/gui/qt/window.h"
#include "framework/messages.h"
#include "platform/ending.h"
#include "platform/process.h"

namespace rip {
namespace {

constexpr int kPollMilliseconds = 50;
constexpr const char* kPlatformVariable = "QT_QPA_PLATFORM";

FcAccelerator accelerator_of(const QKeyEvent& event) {
  const int key = event.key();
  const bool is_character =
      (key >= 'A' && key <= 'Z') || (key >= '0' && key <= '9') || key == Qt::Key_Period;
  FcAccelerator accelerator;
  if (is_character) accelerator.key = char(key);
  if (key >= Qt::Key_F1 && key <= Qt::Key_F24) {
    accelerator.key = 'F' + std::to_string(key - Qt::Key_F1 + 1);
  }
  const Qt::KeyboardModifiers held = event.modifiers();
  if (held & Qt::ControlModifier) accelerator.modifiers |= FcAccelerator::kCtrl;
  if (held & Qt::AltModifier) accelerator.modifiers |= FcAccelerator::kAlt;
  // Some keyboards need Shift for the full stop itself.
  if ((held & Qt::ShiftModifier) && key != Qt::Key_Period)
    accelerator.modifiers |= FcAccelerator::kShift;
  return accelerator;
}

// The desktop's session is about to end, and the program with it, unless the operator refuses.
void ask_at_logout(QSessionManager& session) {
  // Without questions there may be no logout at all: the session is only being saved.
  if (!session.allowsInteraction()) return;
  FcMenuQuit();
  session.cancel();
}

// Qt has the arrows go on from a button to whatever comes next, where one more would change a
// value.
bool is_stray_arrow(QWidget& widget, const QEvent& event) {
  if (event.type() != QEvent::KeyPress || !qobject_cast<QAbstractButton*>(&widget)) return false;
  const int key = static_cast<const QKeyEvent&>(event).key();
  const bool back = key == Qt::Key_Left || key == Qt::Key_Up;
  if (!back && key != Qt::Key_Right && key != Qt::Key_Down) return false;
  const auto takes_it = [](const QWidget& one) {
    return one.isVisible() && one.isEnabled() && (one.focusPolicy() & Qt::TabFocus);
  };
  QWidget* next = &widget;
  do {
    next = back ? next->previousInFocusChain() : next->nextInFocusChain();
  } while (next != &widget && !takes_it(*next));
  return !qobject_cast<QAbstractButton*>(next);
}

// Of controls that have one mnemonic, Qt takes now this one and now that, on from the last dialog.
// The first one gets the focus, and the next when the key is pressed again.
bool is_shared_mnemonic(QWidget& widget, const QEvent& event) {
  if (event.type() != QEvent::Shortcut) return false;
  const auto& shortcut = static_cast<const QShortcutEvent&>(event);
  if (!shortcut.isAmbiguous()) return false;
  const QWidget* window = widget.window();
  const QList<QLabel*> labels = window->findChildren<QLabel*>();
  const auto has_it = [&](QWidget* one) {
    const auto* button = qobject_cast<QAbstractButton*>(one);
    const auto names_it = [&](const QLabel* label) {
      return label->buddy() == one && QKeySequence::mnemonic(label->text()) == shortcut.key();
    };
    return one->isVisible() && one->isEnabled() &&
           (button ? QKeySequence::mnemonic(button->text()) == shortcut.key()
                   : std::ranges::any_of(labels, names_it));
  };
  QWidget *first = nullptr, *next = nullptr;
  bool is_past_focus = false;
  for (QWidget* one = window->nextInFocusChain(); one != window; one = one->nextInFocusChain()) {
    if (!has_it(one)) continue;
    if (!first) first = one;
    if (is_past_focus && !next) next = one;
    is_past_focus = is_past_focus || one->hasFocus();
  }
  if (!first) return false;
  (next ? next : first)->setFocus(Qt::ShortcutFocusReason);
  return true;
}

// Sees every event before any widget does, and what is meant for the whole program.
class EventWatch : public QObject {
  bool eventFilter(QObject* receiver, QEvent* event) override {
    const QEvent::Type type = event->type();
    if (type == QEvent::Quit) {  // the session has ended: there is nobody to ask any more
      platform::request_stop();
      return true;
    }
    if (auto* widget = qobject_cast<QWidget*>(receiver)) {
      note_touch(*widget, *event);
      if (is_unasked_wheel(*widget, *event) || is_stray_arrow(*widget, *event) ||
          is_shared_mnemonic(*widget, *event)) {
        return true;
      }
    }
    if (type != QEvent::KeyPress && type != QEvent::ShortcutOverride) return false;
    const auto& key = *static_cast<QKeyEvent*>(event);
    if (!receiver->isWindowType() || key.isAutoRepeat() || QApplication::activePopupWidget()) {
      return false;
    }
    const FxDialogRecord* window = dialog_of(QApplication::activeWindow());
    const FcMenuElement* element = FcMenuFindAccelerator(window, accelerator_of(key));
    if (!element) return false;
    if (type == QEvent::KeyPress) {
      FxSendControlEvent(element->dialog, {.kind = FxEvent::menu, .value = element->serial});
    }
    event->accept();
    return true;
  }

  void note_touch(QWidget& widget, const QEvent& event) {
    const bool is_clicked = event.type() == QEvent::MouseButtonPress &&
                            static_cast<const QMouseEvent&>(event).button() == Qt::LeftButton;
    const bool is_typed_in = event.type() == QEvent::KeyPress && widget.hasFocus();
    if (is_clicked || is_typed_in) touched_ = &widget;
  }

  // A wheel that is turned to scroll passes over much that it must not change. So it is only for
  // the control that the operator has last clicked or typed in: a window gives the focus to its
  // first one by itself, and Qt would give it to what lies under the pointer.
  bool is_unasked_wheel(QWidget& widget, QEvent& event) const {
    if (event.type() == QEvent::Polish && widget.focusPolicy() == Qt::WheelFocus) {
      widget.setFocusPolicy(Qt::StrongFocus);
    }
    const bool has_value = qobject_cast<QComboBox*>(&widget) || qobject_cast<QSlider*>(&widget);
    if (event.type() != QEvent::Wheel || !has_value) return false;
    const QObject* touched = touched_;  // or a part of it, such as its list
    while (touched && touched != &widget) touched = touched->parent();
    if (touched && widget.hasFocus()) return false;
    event.ignore();  // so that it reaches what scrolls around the widget
    return true;
  }

  QPointer<QObject> touched_;
};

// Qt's own words, such as those of its file chooser, in the operator's language.
class Words : public QTranslator {
 public:
  bool isEmpty() const override { return false; }
  QString translate(const char*, const char* text, const char*, int) const override {
    const FwHeldText local = FwMessageLookupFixed(text);
    return local ? to_qt(*local) : QString();
  }
};

// Qt aborts when no platform will start, so the last one that it is offered always does.
std::unique_ptr<QApplication> start_application() {
  const bool was_set = qEnvironmentVariableIsSet(kPlatformVariable);
  const QByteArray chosen = qgetenv(kPlatformVariable);
  QByteArray offered = chosen;
  if (chosen.isEmpty() && !qEnvironmentVariableIsEmpty("DISPLAY")) offered += "xcb;";
  if (chosen.isEmpty() && !qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY")) offered += "wayland;";
  if (offered.isEmpty()) return nullptr;
  qputenv(kPlatformVariable, offered + ";minimal");

  // Only the program's name: the switches of the command line are ours.
  static std::string program = platform::program_path();
  static char* arguments[] = {program.data(), nullptr};
  static int count = 1;
  const auto handler =
      qInstallMessageHandler([](QtMsgType, const QMessageLogContext&, const QString&) {});
  auto application = std::make_unique<QApplication>(count, arguments);
  qInstallMessageHandler(handler);
  std::setlocale(LC_ALL, "C");  // Qt has taken the environment's
  was_set ? qputenv(kPlatformVariable, chosen) : qunsetenv(kPlatformVariable);
  if (QApplication::platformName() == "minimal") return nullptr;
  return application;
}

void set_font_of_language() {
  const FwFont wanted = FwMessageFont();
  if (wanted.name.empty()) return;
  QFont font = QApplication::font();
  font.setFamily(to_qt(wanted.name));
  if (wanted.size > 0) font.setPointSize(wanted.size);
  QApplication::setFont(font);
}

// When it loses the display or the session's manager, Qt calls exit. That destroys the thread's own
// objects first, so that the program still has all its statics here.
struct ExitWatch {
  ~ExitWatch() {
    if (!FxGuiIsInitialised() || !gui_toolkit()->is_running()) return;
    const auto display_lost = gui_params().display_lost;
    if (!display_lost) return;
    FxGuiShutdown();
    display_lost();
  }
};

class QtToolkit : public FxToolkit {
 public:
  explicit QtToolkit(std::unique_ptr<QApplication> application)
      : application_(std::move(application)) {
    QApplication::setQuitOnLastWindowClosed(false);
    set_font_of_language();
    take_desktop_colours();
    application_->installEventFilter(&events_);
    QCoreApplication::installTranslator(&words_);
    QObject::connect(application_.get(), &QApplication::commitDataRequest, application_.get(),
                     ask_at_logout, Qt::DirectConnection);
    alarm_.setSingleShot(true);
    alarm_.setTimerType(Qt::PreciseTimer);
    // Where Qt loops by itself, as for a question of its file chooser, the program goes on.
    QObject::connect(&poll_timer_, &QTimer::timeout, [this] {
      poll_timer_.setInterval(kPollMilliseconds);
      if (QThread::currentThread()->loopLevel() > 0) FcControlPoll(true, false);
    });
  }

  // The program may end from the poll while a chooser is open, and no widget may outlive Qt.
  ~QtToolkit() override {
    for (QWidget* window : QApplication::topLevelWidgets()) {
      if (!window->inherits("QFileDialog")) continue;
      delete window;
      break;
    }
  }

  std::unique_ptr<FxWindowView> make_window(FxDialogRecord& dialog) override {
    return make_dialog_window(dialog);
  }
  std::unique_ptr<FxChooserView> make_chooser(const FxSelectListDescriptor& request) override {
    return make_file_chooser(request);
  }

  bool run(int milliseconds) override {
    depth_++;
    if (milliseconds > 0) alarm_.start(milliseconds);
    // Put off each time, so that it wakes nobody unless Qt fails to come back.
    if (FcControlHasPoll()) poll_timer_.start(milliseconds + kPollMilliseconds);
    const bool handled = QAbstractEventDispatcher::instance()->processEvents(
        milliseconds > 0 ? QEventLoop::WaitForMoreEvents : QEventLoop::AllEvents);
    if (milliseconds > 0) alarm_.stop();
    depth_--;
    if (handled && depth_ == 0) QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    return handled;
  }
  bool is_running() const override { return depth_ > 0; }
  void beep() override { QApplication::beep(); }

 private:
  std::unique_ptr<QApplication> application_;
  EventWatch events_;
  Words words_;
  QTimer alarm_, poll_timer_;
  int depth_ = 0;
};

}  // namespace

bool FxGuiInit(FxGuiParams params) {
  if (FxGuiIsInitialised()) return true;
  std::unique_ptr<QApplication> application = start_application();
  if (!application) return false;
  const std::string icon = params.icon;
  FxDialogKitInit(std::move(params), std::make_unique<QtToolkit>(std::move(application)),
                  dialog_resources());
  static thread_local ExitWatch watch;
  if (!icon.empty()) QApplication::setWindowIcon(picture_icon(icon));
  return true;
}

}  // namespace rip
