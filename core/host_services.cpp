// The program around the core, as it has described itself.
#include "core/seams/job_control.h"

namespace rip {

HostServices host_services;

}  // namespace rip
