// Time: a monotonic clock, the 20 ms tick, sleep, and the calendar.
#pragma once

#include <cstdint>

namespace rip::platform {

int64_t monotonic_microseconds();
int64_t process_microseconds();  // processor time that this process has used
void sleep_milliseconds(unsigned milliseconds);

// Calls `function` every 20 ms on a thread of its own, until the returned object goes away. Ticks
// may be left out, so the function goes by the clock.
class Tick {
 public:
  explicit Tick(void (*function)());
  ~Tick();
  Tick(const Tick&) = delete;
  Tick& operator=(const Tick&) = delete;

  // The next call comes that soon, and those behind it 20 ms apart again.
  void hurry(int milliseconds);
  // Calls it on the caller's thread: its own may have to wait for a core.
  void call();

 private:
  friend class TicksPaused;
  struct State;
  State* state_;
};

// For a thread that sleeps: while this lives nothing ticks, and at its end everything does, once.
// Waking is nearly all that an idle program costs.
class TicksPaused {
 public:
  TicksPaused();
  ~TicksPaused();
  TicksPaused(const TicksPaused&) = delete;
  TicksPaused& operator=(const TicksPaused&) = delete;
};

struct LocalTime {
  int year, month, day;  // month and day from 1
  int hour, minute, second;
  int weekday, yearday;  // from 0; Sunday is 0
  int utc_offset_minutes;
  bool summer_time;
};

int64_t seconds_since_1970();
LocalTime local_time(int64_t seconds);
LocalTime utc_time(int64_t seconds);

}  // namespace rip::platform
