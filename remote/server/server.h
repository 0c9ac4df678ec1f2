// The CORBA server, for the programs that link it.
#pragma once

#include "remote/hooks/link.h"

namespace rip {

extern const RemoteServer corba_server;

}  // namespace rip
