// The functions of the program that plug-ins may call.
#pragma once

#include "host/plugins/plugin.h"

namespace rip {

// The resolver that every plug-in is handed. Null for a number that stands for nothing; the version
// makes no difference.
ServiceFunction pfi_resolve(uint32_t service, int64_t major, int64_t minor);

}  // namespace rip
