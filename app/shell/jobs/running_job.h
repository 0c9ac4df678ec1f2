// The job that the interpreter is at work on, and who hears of its start and its end.
#pragma once

#include <cstdint>
#include <string>

namespace rip {

void JobStarted(int32_t number);
void JobEnded(bool failed);
// The interpreter is through with a page, or with one of its plates, whether or not that goes to a
// device.
void JobPageRipped(int32_t page, bool has_output);
void MarkJobProducedOutput();
// It ends as failed, though it may run to its end.
void FlagJobError();
void FlagLostPage();  // the same, for the page in progress does not go out
bool JobErrorFlagged();

// What is told of a job when it has ended.
struct JobOutcome {
  int32_t pages = 0;     // that went out
  int32_t bare = 0;      // of them: without a mark
  int32_t left_out = 0;  // further ones, with nothing on any plate
  std::string error = {};
  int32_t other_documents = 0;  // of a captured stream: that have failed, too
};
const JobOutcome& GetJobOutcome();
void NoteShownPage(bool bare, bool left_out);
void NoteJobError(const std::string& error);  // the first one counts

bool IsJobRunning();
int32_t CurrentJobNumber();  // 0 while none runs
bool HasJobRippedPages();

}  // namespace rip
