// The choice of a dot shape, for a separation style and for a calibration set.
#pragma once

#include "app/managers/screen_names.h"
#include "app/managers/windows/form.h"
#include "app/shell/monitor.h"

namespace rip {

constexpr float kLowestRuling = 3, kHighestRuling = 1000;  // lines an inch

inline bool is_threshold_screen(const ScreenNameList& screens, std::string_view screen) {
  return ScreenNameDisplayText(screens, screen) == "Threshold";
}

// The list and the name outlive the form.
inline void offer_screens(Form& form, std::string_view item, const ScreenNameList& screens,
                          ConfigName& screen, const std::function<void()>& changed) {
  Names names;
  for (const ScreenName& one : screens) {
    if (one.enabled) names.push_back(one.external.text());
  }
  form.pick_name(
      item, [names] { return names; },
      [&] { return std::string(ScreenNameExternal(screens, screen)); },
      [&, changed](const std::string& name) {
        screen = ScreenNameInternal(screens, name);
        changed();
      },
      translated);
}

}  // namespace rip
