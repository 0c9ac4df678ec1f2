// The save around a job.
#pragma once

namespace rip {

// Gives the server loop the operators that make it and restore it.
[[nodiscard]] bool job_save_init();

}  // namespace rip
