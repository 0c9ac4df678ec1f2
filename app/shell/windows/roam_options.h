// Roam Options: which separations the views show, and how fast the hand moves them.
#pragma once

#include "app/shell/views/page_set.h"
#include "app/shell/windows/shell_window.h"

namespace rip {

class RoamOptions : public ShellWindow {
 public:
  RoamOptions(const RoamPageSet& pages, std::function<void()> on_switch);
  const std::vector<bool>& visible() const { return visible_; }

 private:
  bool can_switch(bool on);
  void switch_selected(bool on);

  Names names_;
  std::vector<bool> visible_;
  std::function<void()> on_switch_;
};

}  // namespace rip
