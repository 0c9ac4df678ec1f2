// The object through which clients drive the RIP.
#pragma once

#include <string>

#include "RIPInterface.hh"

namespace rip {

// Its admins are active; the servant itself is not yet.
POA_RIPInterface::RIPControl* new_control_servant(const std::string& instance_name);

}  // namespace rip
