// The host server that offers the files of the RIP's own machine. All of this waits for other
// processes, and throws nothing.
#pragma once

#include <string>

#include "HostInterface.hh"

namespace rip {

// Whether the file lies on this machine.
bool is_on_own_host(HostInterface::File_ptr file);
// A file of this machine as others can reach it, or nil. The operator is told once that there is no
// host server.
HostInterface::File_var open_on_host_server(const std::string& path);

}  // namespace rip
