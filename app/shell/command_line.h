// The switches that the programs are started with. One begins with "-" or "/" at the start of an
// argument, in any case; its value is the rest of that, or the next argument.
#pragma once

#include <span>
#include <string>

namespace rip {

struct CommandLine {
  bool reset = false;
  bool no_file_mapping = false;
  bool deny_maximise = false;
  std::string monitor_copy;  // a file
  // For the remote interface.
  std::string host_name, client_reference;
  int base_port = -1, instance = -1;
};

// Warns of what it can't use.
CommandLine ParseCommandLine(std::span<const std::string> arguments);

}  // namespace rip
