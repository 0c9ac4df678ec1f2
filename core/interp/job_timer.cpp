// How long the job may still take.
#include "core/interp/job_timer.h"

#include <algorithm>

#include "core/devices/progress_interval.h"
#include "core/interp/errors.h"
#include "platform/clock.h"

namespace rip {

PsError job_ended_by = PsError::none;

namespace {

int32_t timer_seconds = 0;
int64_t deadline = 0;  // in seconds of the monotonic clock

}  // namespace

void job_timer_start(int32_t seconds) {
  progress_clock_set(seconds);
  clear_timeout();
  timer_seconds = seconds;
  deadline = platform::monotonic_microseconds() / 1000000 + seconds;
}

int32_t job_timer_remaining() {
  if (timer_seconds == 0) return 0;
  return static_cast<int32_t>(
      std::max<int64_t>(deadline - platform::monotonic_microseconds() / 1000000, 1));
}

}  // namespace rip
