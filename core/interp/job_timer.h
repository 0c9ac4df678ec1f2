// How long the job may still take. The progress device ends it with `timeout` when the
// deadline has passed.
#pragma once

#include <cstdint>

#include "core/interp/errors.h"

namespace rip {

// 0 stops the timer.
void job_timer_start(int32_t seconds);
// 0 when it is stopped, else at least 1.
int32_t job_timer_remaining();
bool job_timer_expired();

// The job's time runs only while the job does. Whoever has it wait for an operator, a device or a
// disk holds the timer for as long. Where it waits for its sender nobody does: a silent one is what
// the limit is there for.
void job_timer_hold();
void job_timer_release();

class JobTimerHeld {
 public:
  JobTimerHeld() { job_timer_hold(); }
  ~JobTimerHeld() { job_timer_release(); }
  JobTimerHeld(const JobTimerHeld&) = delete;
  JobTimerHeld& operator=(const JobTimerHeld&) = delete;
};

// The timeout or interrupt that the job has had, if any. It may catch that and go on; but what it
// leaves to run behind its end, or behind a restore, does not run any more.
extern PsError job_ended_by;

}  // namespace rip
