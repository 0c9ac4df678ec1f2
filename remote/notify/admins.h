// The four objects with which clients register their consumers.
#pragma once

#include "RIPInterface.hh"

namespace rip {

struct Admins {
  RIPInterface::MonitorAdmin_var monitor;
  RIPInterface::ProgressAdmin_var progress;
  RIPInterface::JobStatusAdmin_var job_status;
  RIPInterface::RIPStatusAdmin_var rip_status;
};
Admins activate_admins();

}  // namespace rip
