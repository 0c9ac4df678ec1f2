// The save around a job.
#pragma once

namespace rip {

// Gives the server loop the operators that make it and restore it.
[[nodiscard]] bool job_save_init();

// From the server's save to its restore, whether the job has left that save or not.
extern bool job_is_running;

// What others have made to last is not the job's to take: within the server's save `quit` ends the
// job alone, as superstop does. False elsewhere.
bool job_ends_alone();

// Else `quit` restores all saves at once. The job's last page goes out before.
void end_job_at_quit();

}  // namespace rip
