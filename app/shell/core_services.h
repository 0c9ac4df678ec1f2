// What the shell does for the interpreter and for the layers beside it.
#pragma once

#include "core/host_services.h"

namespace rip {

// Fills `host_services` and `resource_homes`, which plug-ins and stores need before the interpreter
// starts.
void ConnectCoreServices();
void RegisterShellDevices();
// Behind all of the program's own.
void RegisterPluginDevices();

}  // namespace rip
