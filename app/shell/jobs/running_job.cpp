// The job that is running.
#include "app/shell/jobs/running_job.h"

#include "app/shell/jobs/job_sources.h"
#include "app/shell/output/output_control.h"
#include "app/shell/progress_slots.h"
#include "remote/hooks/hooks.h"

namespace rip {
namespace {

struct RunningJob {
  bool running = false;
  int32_t number = 0;
  bool has_ripped = false;
  bool has_output = false;
  bool error = false;
  JobOutcome outcome = {};
} job;

}  // namespace

void JobStarted(int32_t number) {
  JobEnded(false);
  job = {true, number};
  remote_job_started(number);
}

void JobEnded(bool failed) {
  if (!job.running) return;
  EndJobProgress();
  job.running = false;
  if (job.has_output) OutputJobEnd();
  remote_job_finished(job.number, failed);
  ClearInterruptRequest();
  job = {};
}

void JobPageRipped(int32_t page, bool has_output) {
  job.has_ripped = true;
  job.has_output |= has_output;
  remote_job_ripped_page(job.number, page);
}

void MarkJobProducedOutput() {
  job.has_output = true;
}

void FlagJobError() {
  job.error = true;
}

bool JobErrorFlagged() {
  return job.error;
}

const JobOutcome& GetJobOutcome() {
  return job.outcome;
}

void NoteShownPage(bool bare, bool left_out) {
  JobOutcome& outcome = job.outcome;
  ++(left_out ? outcome.left_out : outcome.pages);
  outcome.bare += bare && !left_out;
}

void NoteJobError(const std::string& error) {
  if (job.outcome.error.empty()) job.outcome.error = error;
}

bool IsJobRunning() {
  return job.running;
}

int32_t CurrentJobNumber() {
  return job.running ? job.number : 0;
}

bool HasJobRippedPages() {
  return job.has_ripped;
}

}  // namespace rip
