// What the operator reads of each file.
#include "app/shell/jobs/job_report.h"

#include <algorithm>
#include <cctype>
#include <string>
#include <string_view>
#include <vector>

#include "app/shell/channels/input_channels.h"
#include "app/shell/monitor.h"
#include "app/shell/output/throughput.h"
#include "core/pagedev/buffers/page_description.h"
#include "core/system/date_text.h"

namespace rip {
namespace {

// One text for all cases, so that a translation can put each into its own words.
constexpr const char* kLine =
    "%(File \"%s\"%|A job%) "
    "%(gave no page: it ended with nothing on it%|"
    "gave no page: nothing was in the inks that are printed%|"
    "gave %d %(page%|pages%)%|gave %d bare %(page%|pages%)%|"
    "gave %d %(page%|pages%), without those that had nothing in the inks that are printed%|"
    "failed after %d %(page%|pages%)%|failed after %d %(page%|pages%): %s%)"
    "%(; it is deleted%|; it is now %s%|; it stays at %s%|%) (%(job %d%|%s, job %d%), %s)\n";
enum Result { kNothing, kAllLeftOut, kPages, kBarePages, kSomeLeftOut, kFailed, kFailedWithError };
enum Place { kDeleted, kMoved, kStays, kUntouched };

Result result_of(const JobOutcome& outcome, bool failed) {
  if (failed) return outcome.error.empty() ? kFailed : kFailedWithError;
  if (outcome.pages == 0) return outcome.left_out > 0 ? kAllLeftOut : kNothing;
  if (outcome.left_out > 0) return kSomeLeftOut;
  return outcome.bare == outcome.pages ? kBarePages : kPages;
}

std::string time_of_log() {
  return date_text(platform::local_time(platform::seconds_since_1970()));
}

// Names may have line ends, for which those of pages have a line, too.
std::string in_one_line(std::string_view name) {
  std::string line(name);
  std::ranges::replace_if(
      line, [](unsigned char c) { return std::iscntrl(c); }, '_');
  return line;
}

// Files of one name are told apart by the channel, the job's number, which their pages have, and
// the time.
void report(const JobSetup& job, std::string_view file, const JobOutcome& outcome, bool failed,
            Place place, std::string_view path = {}) {
  const std::string file_shown = in_one_line(file), path_shown = in_one_line(path);
  const Result result = result_of(outcome, failed);
  std::vector<FwTextArg> choices = {FwTextArg(int32_t(file.empty())), FwTextArg(int32_t(result))};
  std::vector<FwTextArg> values;
  if (!file.empty()) values.emplace_back(std::string_view(file_shown));
  if (result >= kPages) {
    choices.emplace_back(int32_t(outcome.pages != 1));
    values.emplace_back(outcome.pages);
  }
  std::string error = outcome.error;
  if (outcome.other_documents > 0)
    error += ", and " + std::to_string(outcome.other_documents) + " more in this file";
  if (result == kFailedWithError) values.emplace_back(std::string_view(error));
  choices.emplace_back(int32_t(place));
  if (place == kMoved || place == kStays) values.emplace_back(std::string_view(path_shown));
  const bool has_channel = job.kind == JobKind::channel;
  choices.emplace_back(int32_t(has_channel));
  if (has_channel) values.emplace_back(std::string_view(job.name));
  values.emplace_back(job.number);
  const std::string now = time_of_log();
  values.emplace_back(std::string_view(now));
  choices.insert(choices.end(), values.begin(), values.end());
  std::string text;
  if (format_template(text, FormatMode::translate, kLine, choices)) gui_monitor_puts(text);
  if (failed) SyncLog();
  ReportStandstill();
}

// Other requests are no files of the operator's.
bool is_print_job(const JobSetup& job) {
  return job.procedure == SetupProcedureName(JobRequestKind::page) ||
         job.procedure == SetupProcedureName(JobRequestKind::page_without_media_saving);
}

}  // namespace

void ReportJob(const JobSetup& job, const JobOutcome& outcome, bool failed) {
  // Of flats that the program makes by itself only a failure is news.
  const bool lost_flat = failed && job.page_setup.empty();
  if (job.kind == JobKind::request && (is_print_job(job) || lost_flat)) {
    return report(job, job.name, outcome, failed, kUntouched);
  }
  if (job.kind != JobKind::channel) return;
  // A sender on the network has no file, and may have gone without hearing what became of its job.
  const InputChannel* channel = FindInputChannel(job.name);
  if (channel && !channel->job_was_there) return;
  if (!channel || channel->job_file.empty()) return report(job, {}, outcome, failed, kUntouched);
  const std::string& path = channel->job_file_place;
  const Place place = path.empty() ? kDeleted : channel->job_file_stays ? kStays : kMoved;
  report(job, channel->job_file, outcome, failed, place, path);
}

void ReportPageOut(const PageHeader& page) {
  gui_monitor_printf("Page \"%s\" of job %d is out: %s\n", page.job_name, page.job_number,
                     time_of_log());
}

}  // namespace rip
