// Copies a plug-in package into the data folder of every RIP that it knows of.
#pragma once

#include <string>

namespace rip {

// Errors go to standard error, and into an alert where there is a display. `has_display` starts the
// dialog kit when it is first called, which is when there is something to show. True when all was
// copied.
bool install_package(const std::string& list_file, bool (*has_display)());

}  // namespace rip
