// The shell without its interpreter, with an operator who answers as he is told. It starts once for
// all tests of a run.
#pragma once

#include <gtest/gtest.h>

#include "app/shell/gui_timers.h"
#include "app/shell/operator_side.h"
#include "app/shell/start_up.h"
#include "tests/server/server.h"

namespace rip {

class Shell : public testing::Test {
 protected:
  Shell() {
    told.clear();
    answer = true;
    static const bool started = start();
    static_cast<void>(started);
  }

  static Server& folder() {
    static Server server;
    return server;
  }
  static void run_timers_until(const std::function<bool()>& reached) {
    for (int rounds = 0; !reached(); ++rounds) {
      ASSERT_LT(rounds, 60000) << told;
      RunGuiTimersOrSleep(1);
    }
  }

  static inline std::string told;  // monitor, alerts and questions
  static inline bool answer = true;

 private:
  static bool start() {
    folder().add_plugin("setter_plugin", "Devices/Setter");
    folder().add_plugin("stream_plugin", "Inputs");
    setenv("RIP_DV", folder().dv.path().c_str(), 1);
    operator_side.show_monitor_text = [](std::string_view text) { told += text; };
    operator_side.show_alert = [](const std::string& text) { told += text + "\n"; };
    operator_side.ask = [](const std::string& question, bool) {
      return told += question + "\n", answer;
    };
    StartShell({}, 1);
    told.clear();
    return true;
  }
};

}  // namespace rip
