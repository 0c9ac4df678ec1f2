// A note that plug-ins and the program share.
#pragma once

namespace rip {

// While a plug-in writes a page under a name that ends in ".TMP" or ".TEM", this file of the data
// folder may have the path. If the program is killed meanwhile, its next start deletes both.
constexpr const char* kUnfinishedPageNote = "tmp/unfinished page";

}  // namespace rip
