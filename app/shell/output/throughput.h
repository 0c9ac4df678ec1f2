// The queues in which finished pages wait for their device, and are held afterwards. Each change is
// on the disk when it is made, so a new start goes on where the last run has ended.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <string>

#include "core/pagedev/buffers/page_description.h"
#include "core/pagedev/runs/screen_control.h"

namespace rip {

struct ThroughputEntry {
  uint32_t number = 0;  // of the page buffer
  std::string job_name = {};
  int32_t job_number = 0;
  int32_t document = 0;  // in that job's file
  uint64_t size = 0;
  bool locked = false;   // against deletion
  bool foreign = false;  // of an older kind, which can't be edited
  bool is_out = false;   // with all its copies; what waits for output never is
  bool retried = false;  // after a failure, in this run
  bool failed = false;   // and is held for that
  std::string way = {};  // to a printer: pages don't overtake others there
  ScreenControl screens = {};
};

enum QueueIndex { kActiveQueue = 0, kOutputQueue = 1, kHeldQueue = 2, kQueueCount };

struct ThroughputQueue {
  std::deque<ThroughputEntry> entries;
  uint64_t total_size = 0;
};
const ThroughputQueue& GetQueue(QueueIndex queue);
inline size_t GetActiveQueueLength() {
  return GetQueue(kActiveQueue).entries.size();
}

struct QueuePlace {
  QueueIndex queue;
  size_t index;
};
std::optional<QueuePlace> FindPageInQueues(uint32_t number);

enum class DeleteMode : int32_t { when_necessary = 0, always = 1, never = 2 };

struct ThroughputSettings {
  bool output_disabled = true;
  bool visible = true;  // the window
  DeleteMode delete_mode = DeleteMode::when_necessary;
};
const ThroughputSettings& GetThroughputSettings();
void SetThroughputSettings(const ThroughputSettings& settings);
inline DeleteMode GetDeleteMode() {
  return GetThroughputSettings().delete_mode;
}
inline bool IsOutputEnabled() {
  return !GetThroughputSettings().output_disabled;
}
extern int output_pauses;  // see OutputPause
bool IsOutputAllowed();    // also by the windows
void EnableOutput();
bool DisableOutput();  // true when it was enabled
// Tells an operator who has closed the Output Controller that pages wait for him.
void ReportStandstill();

// The folder's pages; what the queues had before is forgotten.
void LoadThroughputState();
bool SaveThroughputState();
// Pages that are out must not come again after a power cut, but nobody waits for the disk at each
// of them: this is done ten times a second, and at a job's end.
void SyncThroughputState();
// What the disk has had no room for.
void SaveMissedThroughputState();
// Without an operator nobody else would put them back into the Active queue. Only those that are
// due, or all.
void RetryFailedPages(bool all);
// Stops the page that is being output, which comes first the next time.
void CloseThroughput();

// ---- Pages come and go ----

uint32_t NextPageBufferNumber();
void OnPageBufferComplete(uint32_t number, bool reverse_order, const PageDescription& page);
// False for one that can't be read. An index beyond the end is the end.
bool QueuePageBuffer(uint32_t number, QueuePlace place);

// Its description is about to change.
void NotePageChange(uint32_t number);

// These leave the files alone, and the saving to the caller.
void InsertQueueEntry(QueuePlace place, ThroughputEntry entry);
ThroughputEntry RemoveQueueEntry(QueuePlace place);
// The first leaves the file to the caller.
void MarkQueueEntry(QueuePlace place, bool locked, bool more_copies = false);
void MarkChangedEntry(QueuePlace place, const PageDescription& page);
void LockQueueEntry(QueuePlace place, bool locked);
// Copies of a page share their screens.
bool IsScreenControlQueued(const ScreenControl& screens);
// Whatever deletes pages by itself asks this first. A page leaves the disk only when its copies are
// out and nobody keeps it or looks at it, or when somebody has removed just that page.
bool MayDeletePage(const ThroughputEntry& entry);
// False when there is none that may go.
bool DeleteOldestHeldPage();

// ---- For output control ----

// Moves the page that is due into the Output queue.
std::optional<uint32_t> TakeNextOutputPage();
enum class PageOutcome {
  completed,
  again,  // it failed, and is the next to be tried
  waits,  // the same for its printer, after a time in which that gets no page
  held,   // it failed, and waits for the operator
  held_for_a_time,
  given_up,  // it would fail at every try: only the operator has it tried again
};
void FinishOutputPage(PageOutcome outcome, const PageDescription& page);

enum class JobReadiness { finished = 0, page_ready = 1, more_to_come = 2 };
JobReadiness JobOutputReadiness(int32_t job);
int32_t JobNumberBeingOutput();  // or -1

}  // namespace rip
