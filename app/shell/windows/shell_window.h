// A modeless window of the shell. Those that last for the run are never destroyed: the program may
// end from one of their handlers.
#pragma once

#include "app/managers/windows/form.h"
#include "framework/gui/menus.h"

namespace rip {

class ShellWindow : public Form {
 public:
  // Until the operator has moved it, it stands at `first_place`; with no width, in its own size.
  // These places are chosen so that on a small screen no window hides another.
  ShellWindow(std::string_view layout, FxRect first_place, std::string_view position = {});

  bool is_shown() const { return FxDialogIsVisible(*this); }
  void show(bool shown);
  bool was_shown_last_time() const { return was_shown_; }
  void refresh();  // if it is shown

 private:
  bool was_shown_;
};

// Cut, Copy, Paste and Clear.
void add_edit_menu(FcMenuElement& bar);

// The menus of all windows follow the program's state.
void UpdateAllMenus();

}  // namespace rip
