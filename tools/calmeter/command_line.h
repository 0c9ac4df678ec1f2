// The tool without windows and without a word: switches say what to do, and the exit code how it
// went.
#pragma once

#include <span>
#include <string>

namespace rip {

// Answers the exit code. `folder` is the tool's own.
int run_calmeter_switches(std::span<const std::string> arguments, const std::string& folder);

}  // namespace rip
