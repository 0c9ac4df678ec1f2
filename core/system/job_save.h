// The save around a job.
#pragma once

namespace rip {

// Gives the server loop the operators that make it and restore it.
[[nodiscard]] bool job_save_init();

// From the server's save to its restore, whether the job has left that save or not.
extern bool job_is_running;

}  // namespace rip
