// How long the job may still take.
#include "core/interp/job_timer.h"

#include <algorithm>

#include "core/interp/errors.h"
#include "platform/clock.h"

namespace rip {

PsError job_ended_by = PsError::none;

namespace {

constexpr int64_t kSecond = 1000000;

int64_t deadline = 0;  // by the job's clock; 0: none
int64_t held_since = 0;
int holds = 0;

// In microseconds. It stands still while the timer is held, and the deadline moves on afterwards.
int64_t job_clock() {
  return holds > 0 ? held_since : platform::monotonic_microseconds();
}

}  // namespace

void job_timer_start(int32_t seconds) {
  clear_timeout();
  deadline = seconds > 0 ? job_clock() + seconds * kSecond : 0;
}

int32_t job_timer_remaining() {
  if (deadline == 0) return 0;
  const int64_t left = deadline - job_clock();
  return static_cast<int32_t>(std::max<int64_t>((left + kSecond - 1) / kSecond, 1));
}

bool job_timer_expired() {
  return deadline != 0 && holds == 0 && job_clock() >= deadline;
}

void job_timer_hold() {
  if (holds++ == 0) held_since = platform::monotonic_microseconds();
}

void job_timer_release() {
  if (--holds == 0 && deadline != 0) deadline += platform::monotonic_microseconds() - held_since;
}

}  // namespace rip
