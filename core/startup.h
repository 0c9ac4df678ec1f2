// Starting the interpreter, and everything in the core with it.
#pragma once

#include "core/boot_settings.h"
#include "core/host_services.h"

namespace rip {

// Runs the boot files and then the server loop, which takes its jobs from the device mounted as
// "config". Device types that the core doesn't know are registered before. Never returns: the
// program ends through its `fatal_exit`, or from within one of its devices.
[[noreturn]] void start_interpreter(const BootSettings& settings, HostServices services);

// For the program's end: closes files and lets go of all memory. Nothing of the core may be used
// afterwards, though the call that the program ends from lies deep inside it.
void stop_interpreter();
// In its place after a failure, when nothing in the interpreter can be relied on: only deletes what
// would be left lying on disk.
void abandon_interpreter();

}  // namespace rip
