// Works the kit's windows in tests as an operator would, with real keys and clicks, and reads what
// they really show. Controls are found by the names in their layouts. Link gui_driver.
//
//   drive([&] { confirmed = run_options_dialog(options); },
//         [&](Driver& op) {
//           op.type("/NumCopies", "0");
//           op.click("ok");
//           EXPECT_THAT(op.answer("ok"), HasSubstr("out of range"));
//           op.click("cancel");
//         });
//
// The script has a thread of its own, so that it reads straight through nested dialogs, but the two
// never run at the same time: it may read the program's data. Each step returns when the program
// has handled it and waits again.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "framework/gui/gui.h"
#include "framework/gui/window_positions.h"

namespace rip {

// Starts the kit, off the screen unless QT_QPA_PLATFORM says otherwise. After FpControlInit.
void start_test_gui(FxGuiParams params = {});

using Texts = std::vector<std::string>;

class Driver {
 public:
  // Steps go to the topmost modal window; without one, to the window named here by the start of its
  // title, or else the latest that shows the control. A file or folder has a "NAME.browse".
  void use_window(const std::string& title);

  // ---- Acting. A control that is missing, hidden or disabled fails the test. ----
  void click(const std::string& name);
  void type(const std::string& name, const std::string& text);   // in place of what it holds
  void enter(const std::string& name, const std::string& text);  // and leaves it with Tab
  void type(const std::string& text);                            // wherever the focus is
  // "Alt+N", "Return", "Tab, Space". What happens `meanwhile` does so before the kit hears of a
  // key.
  void press(const std::string& keys, const std::function<void()>& meanwhile = {});
  void focus(const std::string& name);
  void choose(const std::string& name, const std::string& entry);
  void select_rows(const std::string& list, const std::vector<int>& rows);
  void double_click(const std::string& list, int row);
  // Presses on a row and lets go before another; behind the last for a row that is not there.
  void drag(const std::string& list, int row, const std::string& target, int before);
  // In screen pixels from the control's corner.
  void drag(const std::string& name, int x0, int y0, int x1, int y1, bool shift = false);
  // Towards the user.
  void turn_wheel(const std::string& name, int notches, bool shift = false);
  // Whatever a hand does to a control in passing: a notch of the wheel, a drag from elsewhere that
  // ends there, a press of the right button.
  void brush(const std::string& name);
  void choose_menu(const Texts& labels);  // without their marks, as in {"Output", "Roam"}
  void close_window();
  void move_window(FxRect rect);
  // Presses a button of the alert or question ("ok", "yes", "no"), and gives its message.
  std::string answer(const std::string& button = "ok");
  // In the file chooser; none cancels. Its extra choice is the control "extra".
  void choose_files(const Texts& names);
  // Runs as from the poll: for whatever calls the kit or the program.
  void run(const std::function<void()>& work);
  // Lets the program go on until the answer is true; false after a minute.
  bool wait_until(const std::function<bool()>& holds);

  // ---- Looking ----
  std::string title();  // empty when no window is shown
  bool has_alert();
  std::string text(const std::string& name);
  std::string selected_text(const std::string& name);
  bool is_checked(const std::string& name);
  bool is_enabled(const std::string& name);
  bool is_visible(const std::string& name);
  std::string focused();
  Texts entries(const std::string& choice);
  Texts rows(const std::string& list);  // each with its cells joined by '|'
  std::vector<int> selected_rows(const std::string& list);
  int top_line(const std::string& name);  // of a list or log
  // The entries that are shown: "(Label)" when disabled, "+Label" when checked, "-" a separator.
  Texts menu(const Texts& labels = {});
  std::string spoken_name(const std::string& name);  // what a screen reader hears
  uint32_t pixel(const std::string& name, int x, int y);
  FxRect window_rect();
  // Texts that are cut, and controls that overlap, lie outside the window or have no spoken name.
  Texts flaws();
  void save_picture(const std::string& path);

 private:
  friend void drive(const std::function<void()>&, const std::function<void(Driver&)>&);
  struct State;
  explicit Driver(State& state) : state_(state) {}
  State& state_;
};

// Runs the program, and then the pump until the script has ended. A modal window that the script
// leaves open fails the test and is cancelled.
void drive(const std::function<void()>& program, const std::function<void(Driver&)>& script);

}  // namespace rip
