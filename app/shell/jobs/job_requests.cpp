// The queue of jobs that have been asked for.
#include "app/shell/jobs/job_requests.h"

#include <algorithm>

#include "app/shell/jobs/job_numbers.h"

namespace rip {
namespace {

// Keeps the requests in the order of their asking, the running one in front. TakeJobRequest only
// shows the front one; it leaves by its number through RemoveJobRequest, or by a flush of all.
// Until then its file name counts as taken. What is handed out points into this queue, so it must
// not be used after the request is removed.
std::deque<JobRequest> requests;

}  // namespace

const char* SetupProcedureName(JobRequestKind kind) {
  // Indexed by the kind, so the order must follow JobRequestKind.
  constexpr const char* kNames[] = {
      "DoPageSetup",
      "DoInstallFontSetup",
      "DoProofFontSetup",
      "DoListFontSetup",
      "DoDeleteFontSetup",
      "DoPrintUnCalTargetSetup",
      "DoPrintCalTargetSetup",
      "DoPrintUnCalPressTargetSetup",
      "DoPrintCalPressTargetSetup",
      "DoPrintExpSweepSetup",
      "DoNoMediaSavingPageSetup",
      "DoListFontSetup",  // sets up nothing
  };
  return kNames[static_cast<size_t>(kind)];
}

int32_t queue_job_request(JobRequest request) {
  // One that comes before the boot job must not take its number.
  do {
    // Only the first number of a run is 0, so this goes round twice at most.
    request.number = next_job_number();
  } while (request.number == 0);
  return requests.emplace_back(std::move(request)).number;
}

const JobRequest* TakeJobRequest() {
  return requests.empty() ? nullptr : &requests.front();
}

const std::deque<JobRequest>& GetJobRequests() {
  return requests;
}

bool IsFileRequested(const std::string& file) {
  return std::ranges::count(requests, file, &JobRequest::file) > 0;
}

bool RemoveJobRequest(int32_t number) {
  return std::erase_if(requests, [&](const JobRequest& one) { return one.number == number; }) > 0;
}

void FlushJobRequests(bool all) {
  // With a page 5, a flat 6 and a page 7 waiting, a flush without `all` removes only 7.
  const int32_t first = all || requests.empty() ? 0 : requests.front().number;
  std::erase_if(requests, [&](const JobRequest& one) {
    return all || (one.number != first && one.kind != JobRequestKind::flat);
  });
}

}  // namespace rip
