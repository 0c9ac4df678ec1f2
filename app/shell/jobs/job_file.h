// The file that the running job is read from. Who copies a correction over it writes into what is
// being read: pages that are made after that would have parts of both.
#pragma once

#include <string_view>

#include "framework/plugin_records.h"

namespace rip {

// Before it is opened, as PostScript names it; empty when there is none.
void WatchJobFile(std::string_view name);
// For who has just opened it: whether that may be another one, which has taken its name meanwhile.
bool IsJobFileReplaced();
const FpFileInfo* JobFileWhenOpened();  // null when there is none
// Whether somebody has written into it since. A file that has taken its name is another one.
bool IsJobFileOverwritten();
// The job ends as failed then, and the log says why.
bool FailIfOverwritten();

// What the log tells of such a job.
inline constexpr const char* kOverwritten = "another version was written over it while it was read";

}  // namespace rip
