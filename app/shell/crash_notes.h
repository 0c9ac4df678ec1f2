// Without an operator nothing may stop the program for good. When it dies of its own fault it
// leaves word of what it was at, and the next run keeps away from that. When it is killed, or is
// stuck when it is to stop, the job may be at fault or not, so that gets one more try; so does the
// job of a page that the program has died of. A power cut is no job's fault.
#pragma once

#include <cstdint>
#include <string_view>

namespace rip {

struct ThroughputEntry;

// Takes over what the last run has left.
void ReadCrashNote();

// The file that the job runs, as PostScript names it; empty after the job, or when the program ends
// in good order. False, with a message, for one that earlier runs died of.
bool NoteJobFile(std::string_view name);

// The program is ended in the middle of the job, which has done nothing wrong. From any thread.
void ExcuseRunningJob();

// While it lives, the page is to blame.
class PageCrashNote {
 public:
  explicit PageCrashNote(const ThroughputEntry& page);
  ~PageCrashNote();
  PageCrashNote(const PageCrashNote&) = delete;
  PageCrashNote& operator=(const PageCrashNote&) = delete;
};
// True once, for the page that the last run died of.
bool PageCausedCrash(uint32_t page_buffer);
// Once all pages have been asked for: another one may get its number.
void ForgetPageOfCrash();

}  // namespace rip
