// The start-up screen and the About box.
#include "app/shell/windows/logo_windows.h"

#include "app/shell/gui_timers.h"
#include "app/shell/windows/shell_window.h"

namespace rip {
namespace {

// Shows the start-up screen with moving dots, then turns that same window into the Logo window.
// ShowStartupScreen has to come first and HideStartupScreen second, since the latter uses the logo
// and makes the first About box that the later calls rely on. Two timers drive the changes, one
// for the dots and one for the end of that box.
constexpr int32_t kDotsPeriod = 250, kAboutTime = 10000;
constexpr const char* kDots[] = {" ...", "", ".", "..", "..."};
constexpr FxRect kPlace = {290, 470};

ShellWindow *logo = nullptr, *first_about_box = nullptr;
GuiTimer *dots_timer = nullptr, *about_timer = nullptr;
size_t dots = 0;
int64_t about_box_ends = 0;

bool move_dots() {
  // Wraps round the five texts: 3 goes to 4, and 4 to 0.
  dots = (dots + 1) % std::size(kDots);
  logo->refresh();
  return false;
}

bool end_first_about_box() {
  // The timer only polls; the box goes at the first tick at or after its end.
  if (GuiClock() < about_box_ends) return false;
  first_about_box->show(false);
  StopGuiTimer(about_timer);
  return false;
}

}  // namespace

void ShowStartupScreen() {
  logo = new ShellWindow("logo", kPlace);
  logo->show_text("dots", [] { return kDots[dots]; });
  logo->on_close = [] {
    logo->show(false);
    UpdateAllMenus();
  };
  logo->show(true);
  StartGuiTimer(dots_timer, periodic_timers_held, kDotsPeriod, move_dots);
}

void HideStartupScreen() {
  StopGuiTimer(dots_timer);
  FxControlShow((*logo)["starting"], false);
  logo->refresh();
  logo->show(logo->was_shown_last_time());
  first_about_box = new ShellWindow("about", kPlace);
  first_about_box->items[0].flags |= kFxPassive;
  // Both windows have the same place, so the box appears only if the logo was not restored there.
  first_about_box->show(!logo->is_shown());
  about_box_ends = GuiClock() + kAboutTime;
  StartGuiTimer(about_timer, periodic_timers_held, kDotsPeriod, end_first_about_box);
}

void ToggleLogo() {
  first_about_box->show(false);
  logo->show(!logo->is_shown());
}

bool IsLogoShown() {
  // The pointer is null until ShowStartupScreen has run.
  return logo && logo->is_shown();
}

void RunAboutBox() {
  first_about_box->show(false);
  Form about("about");
  run_dialog(about);
}

}  // namespace rip
