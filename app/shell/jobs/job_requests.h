// Jobs that the operator, a manager or a remote client has asked for, in the order of their asking.
// Whoever queues one starts the job source afterwards.
#pragma once

#include <cstdint>
#include <deque>
#include <string>

namespace rip {

// Chooses the procedure that sets the job up.
enum class JobRequestKind {
  page = 0,
  install_fonts,
  proof_fonts,
  list_fonts,
  delete_fonts,
  uncalibrated_target,
  calibrated_target,
  uncalibrated_press_target,
  calibrated_press_target,
  exposure_sweep,
  page_without_media_saving,
  flat,  // no page setup: all comes from its pages
};
const char* SetupProcedureName(JobRequestKind kind);

struct JobRequest {
  std::string file;              // as PostScript names it
  std::string page_setup = {};   // empty: the default
  std::string override_ps = {};  // runs after the page setup
  std::string text = {};         // the caller's own
  JobRequestKind kind = JobRequestKind::page;
  int32_t number = 0;
};

// Answers the job's number.
int32_t queue_job_request(JobRequest request);
inline int32_t QueueJob(std::string file, std::string page_setup, std::string text = {},
                        JobRequestKind kind = JobRequestKind::page) {
  return queue_job_request({std::move(file), std::move(page_setup), {}, std::move(text), kind});
}

// The first, which stays in the queue while it runs; or null.
const JobRequest* TakeJobRequest();
const std::deque<JobRequest>& GetJobRequests();
bool IsFileRequested(const std::string& file);
bool RemoveJobRequest(int32_t number);
// Without `all` the first stays, and so do flats: their pages are finished, and on nothing else.
void FlushJobRequests(bool all);

}  // namespace rip
