// The queues as PostScript sees them: parameters of the device that has the page buffers.
#pragma once

namespace rip {

// Before the interpreter starts. The queues are loaded when %pagefiles% gets its `Prefix`.
void InitThroughput();
// Output that a job has switched off within its save goes on behind that, unless there is an
// operator to see to it.
void KeepOutputState();
void TakeBackOutputState();
// While it is set the device lists all its files; answers what it was.
bool SetListingFilterBypass(bool bypass);

}  // namespace rip
