// The queues as PostScript sees them: parameters of the device that has the page buffers.
#pragma once

namespace rip {

// Before the interpreter starts. The queues are loaded when %pagefiles% gets its `Prefix`.
void InitThroughput();
// At the end of a job. Output that it has switched off goes on, unless that is to last, or there is
// an operator to see to it.
void EndJobOutputState(bool lasts);
// While it is set the device lists all its files; answers what it was.
bool SetListingFilterBypass(bool bypass);

}  // namespace rip
