// A note that plug-ins and the program share.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/process.h"

namespace rip {

// While a plug-in writes a page under a name that ends in ".TMP" or ".TEM", this file of the data
// folder may have the path. If the program is killed meanwhile, its next start deletes both.
constexpr const char* kUnfinishedPageNote = "tmp/unfinished page";

// Behind the path once the file is whole, and is about to get its own name. When it has got that,
// the next start does not output the page again; the program deletes the note as soon as its queues
// know that. After a power cut the name may not be on the disk, so this holds only while the
// machine runs. `copy` is how many were out before: the page may wait for its next one.
inline std::string whole_page_note(int32_t job, int32_t copy, std::string_view page) {
  return '\0' + platform::machine_run() + '\0' + std::to_string(job) + ' ' + std::to_string(copy) +
         '\0' + std::string(page);
}

}  // namespace rip
