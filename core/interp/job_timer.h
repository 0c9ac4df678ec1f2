// How long the job may still take. The progress device's clock ends it with `timeout` when the
// deadline has passed.
#pragma once

#include <cstdint>

namespace rip {

// 0 stops the timer.
void job_timer_start(int32_t seconds);
// 0 when it is stopped, else at least 1.
int32_t job_timer_remaining();

}  // namespace rip
