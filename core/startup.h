// Starting the interpreter, and everything in the core with it.
#pragma once

#include "core/boot_settings.h"
#include "core/seams/job_control.h"

namespace rip {

// Runs the boot files and then the server loop, which takes its jobs from the device mounted as
// "config". Device types that the core doesn't know are registered before. Never returns: the
// program ends through its `fatal_exit`, or from within one of its devices.
[[noreturn]] void start_interpreter(const BootSettings& settings, HostServices services);

}  // namespace rip
