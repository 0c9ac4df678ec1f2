// What the program is given for a spooled file: not its bytes, but a line that opens and runs it.
#pragma once

#include <string>

namespace rip::plugin::spool {

// Empty when the file's path makes no name that a job could use.
std::string spool_job_text(const std::string& folder, const std::string& name);

}  // namespace rip::plugin::spool
