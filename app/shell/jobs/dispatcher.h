// Chooses the next job: a new configuration first, then those that were asked for, the channels in
// turn, and the Executive. While there is none it keeps the rest of the program going.
#pragma once

#include <string>

#include "app/shell/jobs/setup_text.h"

namespace rip {

// False when an interrupt came first.
bool dispatch_next_job(JobSetup& job);
// Gives the job back to its source. A channel may have another that belongs to it: then `job` is
// that one afterwards, else none.
void end_config_job(JobSetup& job, bool failed, bool without_page = false);

}  // namespace rip
