// The job that the interpreter is at work on, and who hears of its start and its end.
#pragma once

#include <cstdint>

namespace rip {

void JobStarted(int32_t number);
void JobEnded(bool failed);
// The interpreter is through with a page, whether or not that goes to a device.
void JobPageRipped(bool has_page);
void MarkJobProducedOutput();
// A page of it could not be output: it ends as failed, though it may run to its end.
void FlagJobError();
bool JobErrorFlagged();

bool IsJobRunning();
int32_t CurrentJobNumber();   // 0 while none runs
int32_t CurrentPageNumber();  // pages so far

}  // namespace rip
