// What the operator is shown of jobs and other activities while they last. There is a slot for each
// kind that the progress device knows; one that is over within a second is never shown.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace rip {

// What an inner job file hides of slot 0.
struct ProgressReport {
  int kind = 0;  // of dial; the job's becomes 1 once its size is known
  int64_t start_time = 0;
  int64_t values[3] = {};  // by how the device was sought: done, a second amount, the total
  std::string title;
};

struct ProgressSlot : ProgressReport {
  enum Changes : unsigned {
    kKind = 1,
    kValue = 2,  // three bits, one for each
    kTitle = 16,
    kDocument = 32,
    kElapsed = 64,
    kAll = 127,
  };

  int index = 0;
  int32_t job_number = 0;
  int32_t page_number = 0;
  std::string document;
  int64_t elapsed = 0;  // seconds
  unsigned changes = 0;
  bool active = false;
  bool shown = false;
  int64_t since = 0;  // by the timers' clock: its start, or its end when it is no longer active
};

// `depth` is 0, or for a file within the job's own how far in it lies.
void OpenProgressSlot(std::string_view title, int slot, int kind, int depth);
void SetProgressTitle(std::string_view text, int slot);
void SetProgressValue(int64_t value, int which, int slot);
void CloseProgressSlot(int slot, int depth);
void ProgressTick();
// The same for the dials that are up, and no other comes up than this one.
void ProgressTickOpening(int slot);
void CloseAllProgressSlots();
// The next job has the slot: its report ends now, not a second later.
void EndJobProgress();
// Hands all these to the progress device.
void ConnectProgressSlots();

// That of the page which is being output, with the longer side 1.
struct PageShape {
  double width = 1, height = 1;
};
void SetDialPageShape(double width, double height);
PageShape DialPageShape();

// The job has named itself, or says that it is printing; only the names before that are announced.
void NoteJobStarted(std::string_view job_name);
void NoteJobPrinting();
void AnnounceJobName();

// "spooler; document: Report" is "Report (spooler)".
std::string DocumentName(std::string_view job_name);

}  // namespace rip
