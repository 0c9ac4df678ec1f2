// What the operator reads of each file.
#include "app/shell/jobs/job_report.h"

#include "app/shell/channels/input_channels.h"
#include "app/shell/monitor.h"

namespace rip {
namespace {

std::string result_text(const JobOutcome& outcome, bool failed) {
  const int32_t pages = outcome.pages;
  const int many = pages != 1;
  if (failed && outcome.error.empty()) {
    return message_text("failed after %d %(page%|pages%)", many, pages);
  }
  if (failed) {
    return message_text("failed after %d %(page%|pages%): %s", many, pages, outcome.error);
  }
  if (pages == 0) {
    return message_text("gave no page: %(it ended with nothing on it%|all plates were bare%)",
                        int{outcome.left_out > 0});
  }
  if (outcome.bare == pages) return message_text("gave %d bare %(page%|pages%)", many, pages);
  return message_text("gave %d %(page%|pages%)%{, without those that were bare%}", many,
                      int{outcome.left_out > 0}, pages);
}

// Others that ask for jobs keep their files.
bool is_print_job(const JobSetup& job) {
  return job.procedure == SetupProcedureName(JobRequestKind::page) ||
         job.procedure == SetupProcedureName(JobRequestKind::page_without_media_saving);
}

}  // namespace

void ReportJob(const JobSetup& job, const JobOutcome& outcome, bool failed) {
  const std::string result = result_text(outcome, failed);
  if (job.kind == JobKind::request && is_print_job(job)) {
    return gui_monitor_printf("File \"%s\" %t\n", job.name, result);
  }
  const InputChannel* channel = job.kind == JobKind::channel ? FindInputChannel(job.name) : nullptr;
  if (!channel || channel->job_file.empty()) return;
  if (channel->job_file_place.empty()) {
    gui_monitor_printf("File \"%s\" %t; it is deleted\n", channel->job_file, result);
  } else {
    gui_monitor_printf("File \"%s\" %t; it is now %s\n", channel->job_file, result,
                       channel->job_file_place);
  }
}

}  // namespace rip
