// Jobs that the program writes itself.
#pragma once

#include <string>
#include <string_view>

#include "app/shell/jobs/job_requests.h"

namespace rip {

// The comments that each begins with.
std::string put_ps_job_header(std::string_view title);
// Writes the request's file, under another name while a job that waits has that one, and starts the
// queue. False after an alert.
bool queue_generated_job(JobRequest request, std::string_view title, std::string_view body);
// Mounts a device for the volume.
bool write_boot_devices_job(std::string_view file);

}  // namespace rip
