// How the program ends, in order, whatever it is doing at the moment.
#pragma once

#include <string>
#include <string_view>

#include "app/shell/monitor.h"
#include "platform/error.h"

namespace rip {

// Without a message the exit status is 0, with one 1.
[[noreturn]] void fatal_exit();
[[noreturn]] void fatal_exit_text(const std::string& text);
template <typename... Arguments>
[[noreturn]] void fatal_exit(std::string_view format, const Arguments&... arguments) {
  fatal_exit_text(message_text(format, arguments...));
}

// With `ask` it returns when the RIP is busy and the operator thinks better of it.
void QuitIfIdle(bool ask);

// Start-up says how far it has come, and so how much there is to undo.
enum class RunStage { starting, locked, managers_created, interpreting };
void SetRunStage(RunStage stage);
bool IsInterpreterRunning();
bool IsShuttingDown();

// One program at a time works in a data folder.
platform::Error LockDataFolder();

}  // namespace rip
