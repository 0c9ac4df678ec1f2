// The start of a program that is a RIP.
#pragma once

#include <string>
#include <vector>

#include "app/shell/command_line.h"

namespace rip {

// `program` tells its temporary files from those of others. One with windows has filled
// `operator_side`.
[[noreturn]] void boot_gui_rip(const std::vector<std::string>& arguments, unsigned program);
// All of that but the interpreter's start.
void StartShell(const std::vector<std::string>& arguments, unsigned program);

extern CommandLine command_line;

// Those of the operator's language, in the Messages folder.
std::string PutTranslationFilePath(std::string_view language);

}  // namespace rip
