// The options of the views.
#include "app/shell/windows/roam_options.h"

#include <algorithm>

#include "app/shell/preferences.h"
#include "framework/gui/lists.h"

namespace rip {

// Lists a page set's separations and lets the user switch them on and off. Names and flags are
// kept in two vectors of the same order, with all flags on at first. Buttons and list both end in
// switch_selected, which asks can_switch, sets the flags and then calls on_switch_, so that the
// owner can read visible() anew.
RoamOptions::RoamOptions(const RoamPageSet& pages, std::function<void()> on_switch)
    : ShellWindow("roam_options", {480, 440}),
      visible_(pages.colorants().size(), true),
      on_switch_(std::move(on_switch)) {
  for (const RoamPageSet::Colorant& colorant : pages.colorants()) {
    names_.push_back(colorant.entry->name);
  }
  (*this)["list"].rows = {.count = [this] { return int(names_.size()); },
                          .cell =
                              [this](int row, int column) {
                                if (column == 0) return names_[size_t(row)];
                                return translated(visible_[size_t(row)] ? "On" : "Off");
                              }};
  // If any selected separation is off, all selected ones go on; otherwise they go off.
  on_press("list", [this] { switch_selected(can_switch(true)); });
  for (const bool on : {true, false}) {
    on_press(on ? "on" : "off", [this, on] { switch_selected(on); });
    enable_when(on ? "on" : "off", [this, on] { return can_switch(on); });
  }
  (*this)["display"].field = FxFieldOf(ui_preferences.roam_display_option);
  (*this)["speed"].field = FxFieldOf(ui_preferences.roam_hand_speed);
}

// One separation always stays on.
bool RoamOptions::can_switch(bool on) {
  const std::vector<int>& rows = FxListSelection((*this)["list"]);
  const auto selected_on =
      std::ranges::count_if(rows, [&](int row) -> bool { return visible_[size_t(row)]; });
  if (on) return selected_on < std::ssize(rows);
  // With four on, three of them can go off together, but not all four, as 4 < 4 fails.
  return selected_on > 0 && selected_on < std::count(visible_.begin(), visible_.end(), true);
}

void RoamOptions::switch_selected(bool on) {
  if (!can_switch(on)) return;
  for (int row : FxListSelection((*this)["list"])) visible_[size_t(row)] = on;
  FxControlListChanged((*this)["list"]);
  on_switch_();
}

}  // namespace rip
