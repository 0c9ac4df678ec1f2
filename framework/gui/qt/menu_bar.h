// Keeps a window's menus in step with their tree.
#pragma once

#include <QMenuBar>
#include <QPointer>
#include <map>

#include "framework/gui/menus.h"

namespace rip {

class MenuBar : public QMenuBar {
 public:
  MenuBar(const FxDialogRecord& dialog, QWidget& window);
  ~MenuBar() override;

  // Changes only what differs, so a menu that is open stays open.
  void apply();
  void edit(FcMenuKind command);

 private:
  QAction* make_action(const FcMenuElement& element);
  void apply_children(const FcMenuElement& parent, QWidget& menu);
  QWidget* editor() const;
  FcEditState edit_state() const;

  const FxDialogRecord& dialog_;
  std::map<int32_t, QAction*> actions_;  // by the elements' serial numbers
  std::map<int32_t, QAction*> unclaimed_;
  QPointer<QWidget> focused_;  // in the window, before the menus took the focus
};

}  // namespace rip
