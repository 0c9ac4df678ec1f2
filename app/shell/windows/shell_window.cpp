// What the shell's modeless windows share.
#include "app/shell/windows/shell_window.h"

namespace rip {

// Gives the shell's windows a remembered place and a common way to show, hide and refresh. The
// given place holds only until restore_dialog_position finds a saved one, and was_shown_ takes the
// visibility that comes out of that.
ShellWindow::ShellWindow(std::string_view layout, FxRect first_place, std::string_view position)
    : Form(layout) {
  if (!position.empty()) items[0].position = position;
  placement.rect = first_place;
  placement.position_mode = FxPlacement::kAsGiven;
  if (first_place.width > 0) placement.size_mode = FxPlacement::kAsGiven;
  restore_dialog_position(placement, items[0].position);
  was_shown_ = placement.visible;
}

void ShellWindow::show(bool shown) {
  if (shown == is_shown()) return;
  // refresh() passes over a hidden window, so what it shows may be out of date by now.
  if (shown) FxDialogInvalidateAll(*this);
  shown ? FxDialogShow(*this) : FxDialogHide(*this);
}

void ShellWindow::refresh() {
  if (is_shown()) FxDialogRefresh(*this);
}

void add_edit_menu(FcMenuElement& bar) {
  FcMenuElement& edit = FcMenuPopupCreate(bar, "E,,Edit");
  FcMenuCommandCreate(edit, "t,C-X,Cut", FcMenuKind::cut);
  FcMenuCommandCreate(edit, "C,C-C,Copy", FcMenuKind::copy);
  FcMenuCommandCreate(edit, "P,C-V,Paste", FcMenuKind::paste);
  FcMenuCommandCreate(edit, "l,,Clear", FcMenuKind::clear);
}

}  // namespace rip
