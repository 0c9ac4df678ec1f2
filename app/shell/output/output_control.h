// Sends the pages of the Active queue to their devices, one at a time. All the work is done in the
// steps of one timer, which runs only while there is some.
#pragma once

namespace rip {

// There may be a page that can go now.
void OutputNextPage();
// The running job, which has made pages, has ended.
void OutputJobEnd();
// The page in progress is dropped, and is the next to be output.
void StopOutput();

bool IsOutputActive();
bool OutputWaitsForAccelerator();  // which is the interpreter's; no device is open meanwhile
bool IsOutputDue();                // or about to be
// A device has taken something only just now, and will be ready again within milliseconds.
bool IsOutputFlowing();
// In the mode "Multiple" the interpreter waits while a page is output.
bool OutputWantsPriority();

// While it is held no step runs: another call of a device is in progress.
extern int output_nesting;

}  // namespace rip
