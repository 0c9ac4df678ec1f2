// A look at what the job's file says further on.
#pragma once

#include <string>

namespace rip {

// Of the page behind this one. Empty when there is none, or the file can't be read twice.
std::string label_of_next_page();

}  // namespace rip
