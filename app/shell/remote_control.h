// The shell's side of remote clients: their server's start, and what they may have the shell do.
#pragma once

#include <cstdint>

#include "app/shell/command_line.h"

namespace rip {

// Only where the command line asks for it. These two end the program when they fail.
void StartRemoteInterface(const CommandLine& line);
// Once the boot job is over: from here on commands are carried out.
void OpenToRemoteCommands();

// Interrupts it if it runs, else takes it out of the queue. False when it is in neither place.
bool KillJobByNumber(int32_t number);

}  // namespace rip
