// The number that the files of a job have behind their names.
#include "plugins/tiffout/output_numbers.h"

#include <algorithm>
#include <iomanip>
#include <sstream>
#include <vector>

#include "platform/contents.h"

namespace rip::plugin::tiffout {
namespace {

constexpr size_t kMostJobs = 100;  // of which pages may still wait

struct JobNumber {
  int32_t job;
  uint32_t number;
  std::string set;
};

std::string record_path(const std::string& data_folder) {
  return data_folder + "Config/OutputNumbers";
}

std::vector<JobNumber> read_record(const std::string& data_folder) {
  std::string text;
  static_cast<void>(platform::read_contents(record_path(data_folder), text));
  std::istringstream words(text);
  std::vector<JobNumber> jobs;
  for (JobNumber one; words >> one.job >> one.number >> std::quoted(one.set);) jobs.push_back(one);
  return jobs;
}

}  // namespace

std::optional<uint32_t> number_of_job(const std::string& data_folder, int32_t job,
                                      const std::string& set) {
  if (set.empty()) return {};
  for (const JobNumber& one : read_record(data_folder)) {
    if (one.job == job && one.set == set) return one.number;
  }
  return {};
}

void note_number_of_job(const std::string& data_folder, int32_t job, const std::string& set,
                        uint32_t number) {
  std::vector<JobNumber> jobs = read_record(data_folder);
  std::erase_if(jobs, [&](const JobNumber& one) { return one.job == job && one.set == set; });
  jobs.push_back({job, number, set});
  if (jobs.size() > kMostJobs) jobs.erase(jobs.begin());
  std::ostringstream text;
  for (const JobNumber& one : jobs) {
    text << one.job << ' ' << one.number << ' ' << std::quoted(one.set) << '\n';
  }
  static_cast<void>(platform::replace_contents(record_path(data_folder), text.str()));
}

}  // namespace rip::plugin::tiffout
