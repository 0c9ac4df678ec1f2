// The lines of the log that tell what has become of a file, and of each of its pages.
#pragma once

#include <string>

#include "app/shell/jobs/running_job.h"
#include "app/shell/jobs/setup_text.h"

namespace rip {

struct PageHeader;

// After the job's source has got it back.
void ReportJob(const JobSetup& job, const JobOutcome& outcome, bool failed);
// Its device has it: one copy, whichever way it went.
void ReportPageOut(const PageHeader& page);

}  // namespace rip
