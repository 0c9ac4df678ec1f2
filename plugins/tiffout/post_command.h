// The command that an operator has run after each page.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "host/plugins/plugin.h"

namespace rip::plugin::tiffout {

// What the placeholders of the command stand for.
struct CommandValues {
  const PageHeader* page;
  std::string file_name;
  std::string stem;
  std::string_view folder, suffix;
  int64_t time;  // seconds since 1970
};

// The longest command, all arguments together.
constexpr size_t kCommandLimit = 1023;

// Splits the command into arguments, at blanks outside quotation marks, and then fills the
// placeholders in each: what comes from a job stays within its argument. Empty when there is no
// command or it grows too long.
std::vector<std::string> expand_command(std::string_view command, const CommandValues& values);

}  // namespace rip::plugin::tiffout
