// The job that is running.
#include "app/shell/jobs/running_job.h"

#include <optional>
#include <utility>

#include "app/shell/jobs/job_sources.h"
#include "app/shell/output/output_control.h"
#include "app/shell/progress_slots.h"
#include "core/interp/syntax/joined_jobs.h"
#include "remote/hooks/hooks.h"

namespace rip {
namespace {

// Holds the one record of the running job, into which its pages, output and errors are noted.
// JobStarted begins it and JobEnded empties it, so whoever wants the outcome must read or copy it
// before the end. Both tell the remote side. Errors are kept with the document they belong to, so
// that later sheets of a failed one are not counted as pages.
struct RunningJob {
  bool running = false;
  int32_t number = 0;
  bool has_ripped = false;
  bool has_output = false;
  bool error = false;
  bool lost_page = false;
  std::optional<int32_t> failed_document = {};  // the last one
  JobOutcome outcome = {};
} running_job;

}  // namespace

void JobStarted(int32_t number) {
  // A job that was never ended is closed as not failed, so that its output and the remote side
  // hear of its end.
  JobEnded(false);
  running_job = {true, number};
  remote_job_started(number);
}

void JobEnded(bool failed) {
  if (!running_job.running) return;
  EndJobProgress();
  // Cleared before the calls that follow, so a JobEnded from within them returns at once. The
  // number stays in the record for the remote side.
  running_job.running = false;
  if (running_job.has_output) OutputJobEnd();
  remote_job_finished(running_job.number, failed);
  ClearInterruptRequest();
  // Empties the outcome too, even for those who still hold the reference from GetJobOutcome.
  running_job = {};
}

void JobPageRipped(int32_t page, bool has_output) {
  running_job.has_ripped = true;
  running_job.has_output |= has_output;
  remote_job_ripped_page(running_job.number, page);
}

void MarkJobProducedOutput() {
  running_job.has_output = true;
}

void FlagJobError() {
  running_job.error = true;
}

void FlagLostPage() {
  running_job.error = running_job.lost_page = true;
}

bool JobErrorFlagged() {
  return running_job.error;
}

const JobOutcome& GetJobOutcome() {
  return running_job.outcome;
}

void NoteShownPage(bool bare, bool left_out) {
  // The mark is used up by the next page shown, which is not counted; the one after it is.
  if (std::exchange(running_job.lost_page, false)) return;
  // A sheet that the error has left half empty is none to go on behind.
  if (running_job.failed_document == job_in_file()) return;
  JobOutcome& outcome = running_job.outcome;
  ++(left_out ? outcome.left_out : outcome.pages);
  // Counts only pages that are in `pages` too, so equal numbers mean that all of them were bare.
  outcome.bare += bare && !left_out;
}

void NoteJobError(const std::string& error) {
  JobOutcome& outcome = running_job.outcome;
  if (outcome.error.empty()) outcome.error = error;
  // The first error is compared with its own document and adds nothing. Errors in documents 1, 1
  // and 3 make this 1: a change of document counts, not each error.
  outcome.other_documents += running_job.failed_document.value_or(job_in_file()) != job_in_file();
  running_job.failed_document = job_in_file();
}

bool IsJobRunning() {
  return running_job.running;
}

int32_t CurrentJobNumber() {
  return running_job.running ? running_job.number : 0;
}

bool HasJobRippedPages() {
  return running_job.has_ripped;
}

}  // namespace rip
