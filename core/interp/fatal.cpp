// Ending the program when nothing can go on.
#include "core/interp/fatal.h"

#include <cstdlib>

#include "core/host_services.h"

namespace rip {

void fatal_stop(std::string_view message) {
  if (host_services.monitor) host_services.monitor(std::string(message) + "\n");
  if (host_services.fatal_exit) host_services.fatal_exit(1, message);
  std::abort();
}

}  // namespace rip
