// How long the job may still take. The progress device's clock ends it with `timeout` when the
// deadline has passed.
#pragma once

#include <cstdint>

#include "core/interp/errors.h"

namespace rip {

// 0 stops the timer.
void job_timer_start(int32_t seconds);
// 0 when it is stopped, else at least 1.
int32_t job_timer_remaining();

// The timeout or interrupt that the job has had, if any. It may catch that and go on; but what it
// leaves to run behind its end, or behind a restore, does not run any more.
extern PsError job_ended_by;

}  // namespace rip
