// Jobs that clients queue. These run on a request's thread, answer the job's number, and throw
// what the client is to get.
#pragma once

#include "RIPInterface.hh"
#include "remote/hooks/link.h"

namespace rip {

struct JobArguments {
  const TsnTypes::UniString& setup_name;
  const TsnTypes::OctetString& override_postscript;
};

CORBA::ULong queue_local_file(const TsnTypes::UniString& file_name, JobArguments arguments);
CORBA::ULong queue_host_file(HostInterface::File_ptr file, JobArguments arguments);
CORBA::ULong queue_calibration(const RemoteCalibration& calibration, JobArguments arguments);

}  // namespace rip
