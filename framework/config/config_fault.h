// For whoever has to mend a file: the key at which the last reading of a record has failed.
#pragma once

#include <string>

namespace rip {

extern std::string config_fault;

}  // namespace rip
