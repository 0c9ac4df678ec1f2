// The line of the log that tells what has become of a file.
#pragma once

#include <string>

#include "app/shell/jobs/running_job.h"
#include "app/shell/jobs/setup_text.h"

namespace rip {

// After the job's source has got it back.
void ReportJob(const JobSetup& job, const JobOutcome& outcome, bool failed);

}  // namespace rip
