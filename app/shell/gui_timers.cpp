// The timers of the shell.
#include "app/shell/gui_timers.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <vector>

#include "app/shell/operator_side.h"
#include "platform/clock.h"

namespace rip {

struct GuiTimer {
  int64_t due = 0;
  int32_t period = 0;
  GuiTimerCallback callback = nullptr;
  int* hold = nullptr;  // null while the record is free
  uint64_t use = 0;     // tells this timer from others that have had the record
};

int gui_timers_suspended = 0;
int periodic_timers_held = 0;

namespace {

// A little less than a tick, so that the pump is due at each.
constexpr int32_t kPumpPeriod = 18, kLongestPumping = 100;
constexpr int32_t kShortestPause = 10;  // of the ticks

// Records are used again, never freed: a run in progress may still point at one.
std::deque<GuiTimer> records;
std::vector<GuiTimer*> active;  // the shortest period first
uint64_t uses = 0;
int depth = 0;
GuiTimer* pump_timer = nullptr;
uint64_t events_handled = 0;

bool pump_events() {
  const int64_t end = GuiClock() + kLongestPumping;
  bool more = true;
  while (more && GuiClock() < end) {
    more = operator_side.pump();
    events_handled += more;
  }
  return more;
}

}  // namespace

int64_t GuiClock() {
  static const int64_t start = platform::monotonic_microseconds();
  return (platform::monotonic_microseconds() - start) / 1000;
}

void StartGuiTimer(GuiTimer*& slot, int& hold, int32_t period, GuiTimerCallback callback) {
  if (slot) return;
  auto free = std::ranges::find(records, nullptr, &GuiTimer::hold);
  slot = free == records.end() ? &records.emplace_back() : &*free;
  *slot = {0, period, callback, &hold, ++uses};
  auto longer =
      std::ranges::find_if(active, [&](GuiTimer* other) { return other->period >= period; });
  active.insert(longer, slot);
}

void StopGuiTimer(GuiTimer*& slot) {
  if (!slot) return;
  std::erase(active, slot);
  *slot = {};
  slot = nullptr;
}

void SetGuiTimerPeriod(GuiTimer* timer, int32_t period) {
  if (!timer) return;
  timer->period = period;
  timer->due = std::min(timer->due, GuiClock() + period);
}

bool GuiTimerBlocked(const GuiTimer* timer) {
  return gui_timers_suspended > 0 || (timer && timer->hold && *timer->hold > 0);
}

bool FireGuiTimerNow(GuiTimer* timer) {
  if (!timer || !timer->hold || GuiTimerBlocked(timer)) return false;
  Held deeper(depth), held(*timer->hold);
  const uint64_t use = timer->use;
  timer->due = GuiClock() + timer->period;
  bool again = timer->callback();
  if (timer->use != use) return true;
  if (again) timer->due = 0;
  return again;
}

bool RunGuiTimers() {
  const int64_t now = GuiClock();
  bool again = false;
  for (GuiTimer* timer : std::vector(active)) {
    if (timer->due <= now) again |= FireGuiTimerNow(timer);
  }
  return again;
}

void SleepUntilGuiTimer(int32_t longest, const std::function<void(int milliseconds)>& sleep) {
  const int64_t now = GuiClock();
  int64_t wait = longest;
  for (const GuiTimer* timer : active) {
    if (timer == pump_timer) continue;  // an event ends the sleep
    if (!GuiTimerBlocked(timer)) wait = std::min(wait, timer->due - now);
  }
  if (wait <= 0) return;
  std::optional<platform::TicksPaused> asleep;
  if (wait >= kShortestPause) asleep.emplace();
  sleep(static_cast<int>(wait));
}

void RunGuiTimersOrSleep(int32_t longest_sleep) {
  const uint64_t handled_before = events_handled;
  // What the operator has done may be what the caller waits for.
  if (RunGuiTimers() || events_handled != handled_before) return;
  if (!pump_timer || !operator_side.sleep || GuiTimerBlocked(pump_timer)) {
    return SleepUntilGuiTimer(longest_sleep, [](int milliseconds) {
      platform::sleep_milliseconds(static_cast<unsigned>(milliseconds));
    });
  }
  SleepUntilGuiTimer(longest_sleep, [](int milliseconds) {
    operator_side.sleep(milliseconds);
    pump_timer->due = 0;
  });
}

void PollGuiTimers(int token) {
  static int last = 0;
  static unsigned calls = 0;
  calls = token == 0 ? 0 : (token == last ? calls + 1 : 1);
  last = token;
  if (calls > 0 && calls % 8 == 0) RunGuiTimersOrSleep();
}

int GuiTimerDepth() {
  return depth;
}

void StartMessagePump() {
  if (operator_side.pump) StartGuiTimer(pump_timer, periodic_timers_held, kPumpPeriod, pump_events);
}

}  // namespace rip
