// The timers that keep channels, output and windows going on the interpreter's thread. They run
// from its poll, and from every loop that waits.
//
// A callback may run PostScript or a dialog, and so the timers again. While it runs, its hold count
// is raised: timers that share one never run inside each other.
#pragma once

#include <cstdint>
#include <functional>

namespace rip {

struct GuiTimer;
using GuiTimerCallback = bool (*)();  // true: run again at once

// Milliseconds since the program's start.
int64_t GuiClock();

// Each leaves a slot alone that is filled or empty already. A new timer is due at once.
void StartGuiTimer(GuiTimer*& slot, int& hold, int32_t period, GuiTimerCallback callback);
void StopGuiTimer(GuiTimer*& slot);
// Takes effect at once where it is shorter than what is left. These three take null too.
void SetGuiTimerPeriod(GuiTimer* timer, int32_t period);
bool FireGuiTimerNow(GuiTimer* timer);
bool GuiTimerBlocked(const GuiTimer* timer);

bool RunGuiTimers();  // true when one has asked to run again
void RunGuiTimersOrSleep(int32_t longest_sleep = 5);
// Calls `sleep` for the time until one may run, or not at all.
void SleepUntilGuiTimer(int32_t longest, const std::function<void(int milliseconds)>& sleep);
// For loops that wait: every eighth call in a row with the same token runs the timers.
void PollGuiTimers(int token);
int GuiTimerDepth();  // callbacks in progress

// Raises a count for as long as it lives.
class Held {
 public:
  explicit Held(int& count) : count_(count) { ++count_; }
  ~Held() { --count_; }
  Held(const Held&) = delete;
  Held& operator=(const Held&) = delete;

 private:
  int& count_;
};

extern int gui_timers_suspended;  // while it is held no timer runs
extern int periodic_timers_held;  // the hold count of the windows' timers

// The timer of `operator_side.pump`.
void StartMessagePump();

}  // namespace rip
