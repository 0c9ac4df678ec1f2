// A window's menus. Their accelerators are only written here: the toolkit watches the keys.
#include "framework/gui/qt/menu_bar.h"

#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QLineEdit>
#include <QMimeData>
#include <QPlainTextEdit>

#include "framework/gui/qt/control.h"

namespace rip {
namespace {

// Clear is not among these, because the two editors have no common call for it; edit() deals with
// it. A command of another kind does nothing here.
template <typename Editor>
void edit_in(Editor& editor, FcMenuKind command) {
  if (command == FcMenuKind::cut) editor.cut();
  if (command == FcMenuKind::copy) editor.copy();
  if (command == FcMenuKind::paste) editor.paste();
  if (command == FcMenuKind::undo) editor.undo();
}

}  // namespace

// The window may have its focus before the bar exists, so focused_ starts from there and the
// signal only brings later changes.
MenuBar::MenuBar(const FxDialogRecord& dialog, QWidget& window)
    : QMenuBar(&window), dialog_(dialog), focused_(window.focusWidget()) {
  setNativeMenuBar(false);
  connect(qApp, &QApplication::focusChanged, this, [this](QWidget*, QWidget* now) {
    // When the focus goes to nobody, to the bar or to an open menu, which is a window of its own,
    // the last field is kept. A command chosen from a menu so still finds the field that it is
    // for.
    if (now && now != this && now->window() == this->window()) focused_ = now;
  });
}

// As the window, it hears nothing of the focus while it is taken down.
MenuBar::~MenuBar() {
  disconnect(qApp, nullptr, this, nullptr);
}

// A field that has been deleted leaves focused_ null, and the window's own focus widget takes its
// place. A choice that can't be typed in has no line edit, so the result may be null.
QWidget* MenuBar::editor() const {
  QWidget* widget = focused_ ? focused_.data() : window()->focusWidget();
  const auto* combo = qobject_cast<QComboBox*>(widget);
  return combo ? combo->lineEdit() : widget;
}

FcEditState MenuBar::edit_state() const {
  FcEditState state;
  if (const auto* line = qobject_cast<QLineEdit*>(editor())) {
    state = {line->hasSelectedText(), !line->isReadOnly()};
  } else if (const auto* lines = qobject_cast<QPlainTextEdit*>(editor())) {
    state = {lines->textCursor().hasSelection(), !lines->isReadOnly()};
  }
  // The clipboard is asked only for a field that can be written to; for others it counts as
  // without text.
  const QMimeData* clipboard = state.writable ? QApplication::clipboard()->mimeData() : nullptr;
  state.clipboard_has_text = clipboard && clipboard->hasText();
  return state;
}

void MenuBar::edit(FcMenuKind command) {
  // Tested again here, because a command need not come from a menu that has just been opened and
  // had its entries set.
  if (!FcMenuEditApplies(command, edit_state())) return;
  if (auto* line = qobject_cast<QLineEdit*>(editor())) {
    command == FcMenuKind::clear ? line->del() : edit_in(*line, command);
  } else if (auto* lines = qobject_cast<QPlainTextEdit*>(editor())) {
    // textCursor() gives a copy, but removing its selection still changes the document itself.
    command == FcMenuKind::clear ? lines->textCursor().removeSelectedText()
                                 : edit_in(*lines, command);
  }
}

// The bar is the parent of each menu and action made here, however deep it stands in the tree. A
// popup is stood for by its menu's own action, which belongs to that menu.
QAction* MenuBar::make_action(const FcMenuElement& element) {
  if (element.form == FcMenuElement::Form::popup) {
    auto* menu = new QMenu(this);
    // The selection and the clipboard change without any call of apply(), so edit commands are
    // enabled or disabled just as their menu opens.
    connect(menu, &QMenu::aboutToShow, this, [this, menu] {
      for (QAction* action : menu->actions()) {
        const auto kind = FcMenuKind(action->data().toInt());
        if (is_edit_command(kind)) action->setEnabled(FcMenuEditApplies(kind, edit_state()));
      }
    });
    return menu->menuAction();
  }
  auto* action = new QAction(this);
  action->setSeparator(element.form == FcMenuElement::Form::separator);
  action->setCheckable(element.form == FcMenuElement::Form::check);
  action->setData(int(element.kind));
  // Setting the check mark in apply_children() doesn't emit triggered, so bringing the menus up to
  // date sends no event. Only the serial number is captured, not the element.
  connect(action, &QAction::triggered, this, [this, serial = element.serial] {
    FxSendControlEvent(&dialog_, {.kind = FxEvent::menu, .value = serial});
  });
  return action;
}

// Matches elements to actions by serial number. If a menu had 1, 2 and 3 and now has 1, 3 and 4,
// then 1 and 3 are taken out of unclaimed_ and used again, 4 is made, and 2 stays behind for
// apply() to delete.
void MenuBar::apply_children(const FcMenuElement& parent, QWidget& menu) {
  QList<QAction*> wanted;
  for (const auto& element : parent.children) {
    const auto known = unclaimed_.extract(element->serial);
    QAction* action = known ? known.mapped() : make_action(*element);
    wanted << (actions_[element->serial] = action);
    const uint32_t flags = FcMenuEffectiveFlags(*element);
    const bool is_hidden = flags & kFxHidden;
    // Its mnemonic would still take the keyboard to the bar, and leave it there.
    action->setText(is_hidden ? QString() : to_qt(FcMenuEntryText(*element)));
    action->setChecked(element->checked);
    action->setVisible(!is_hidden);
    if (!is_edit_command(element->kind)) action->setEnabled(!(flags & kFxDisabled));
    if (QMenu* below = action->menu()) apply_children(*element, *below);
  }
  // A change of order or membership has the whole menu refilled. removeAction() only detaches an
  // action, so those still wanted can be added again.
  if (wanted == menu.actions()) return;
  for (QAction* action : menu.actions()) menu.removeAction(action);
  menu.addActions(wanted);
}

void MenuBar::apply() {
  unclaimed_ = std::exchange(actions_, {});
  const FcMenuElement* bar = dialog_.menu_bar.get();
  if (bar) apply_children(*bar, *this);
  // What no element has claimed goes. A menu's action is deleted through its menu, which owns it;
  // the menu's former entries belong to the bar and are dealt with on their own.
  for (const auto& [serial, action] : std::exchange(unclaimed_, {})) {
    if (QMenu* menu = action->menu()) {
      delete menu;
    } else {
      delete action;
    }
  }
  setHidden(!bar || (bar->flags & kFxHidden));
}

}  // namespace rip
