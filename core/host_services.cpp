// The program around the core, as it has described itself.
#include "core/host_services.h"

namespace rip {

HostServices host_services;

}  // namespace rip
