// Jobs that the program writes itself.
#pragma once

#include <string>
#include <string_view>

namespace rip {

// The comments that each begins with.
std::string put_ps_job_header(std::string_view title);
// Mounts a device for the volume.
bool write_boot_devices_job(std::string_view file);

}  // namespace rip
