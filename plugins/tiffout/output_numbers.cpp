// The numbers that the files of a job have behind their names.
#include "plugins/tiffout/output_numbers.h"

#include <algorithm>
#include <iomanip>
#include <sstream>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/contents.h"
#include "platform/files.h"

namespace rip::plugin::tiffout {
namespace {

constexpr size_t kMostJobs = 1000;  // that print while some pages wait for room

struct JobNumbers {
  int32_t job;
  std::vector<uint32_t> numbers;
  std::string set;
};

std::string record_path(const std::string& data_folder) {
  return data_folder + "Config/OutputNumbers";
}

// What lies in the data folder counts from there, and so goes with it when that is moved.
std::string within(const std::string& data_folder, const std::string& set) {
  return set.starts_with(data_folder) ? set.substr(data_folder.size()) : set;
}

std::istream& operator>>(std::istream& words, JobNumbers& job) {
  job.numbers.clear();
  words >> job.job;
  for (uint32_t number; (words >> std::ws).peek() != '"' && words >> number;) {
    job.numbers.push_back(number);
  }
  return words >> std::quoted(job.set);
}

std::vector<JobNumbers> read_record(const std::string& data_folder) {
  std::string text;
  static_cast<void>(platform::read_contents(record_path(data_folder), text));
  std::istringstream words(text);
  std::vector<JobNumbers> jobs;
  for (JobNumbers one; words >> one;) {
    one.set = within(data_folder, one.set);  // older versions wrote whole paths
    jobs.push_back(one);
  }
  return jobs;
}

// With room behind it for more jobs, which a full disk would not give.
std::string text_of(const std::vector<JobNumbers>& jobs) {
  constexpr size_t kStep = 4096;
  std::ostringstream text;
  for (const JobNumbers& one : jobs) {
    text << one.job;
    for (const uint32_t number : one.numbers) text << ' ' << number;
    text << ' ' << std::quoted(one.set) << '\n';
  }
  std::string padded = text.str();
  padded.resize((padded.size() / kStep + 1) * kStep, ' ');
  return padded;
}

// In the room that the file has. For that the oldest make way.
platform::Error overwrite_record(const std::string& path, std::vector<JobNumbers>& jobs) {
  platform::File file;
  int64_t size = 0;
  platform::Error error = open_file(path, platform::kWrite, file);
  if (error == platform::Error::none) error = file_size(file, size);
  if (error != platform::Error::none) return error;
  std::string text = text_of(jobs);
  for (; text.size() > size_t(size); text = text_of(jobs)) {
    if (jobs.size() == 1) return platform::Error::no_space;
    jobs.erase(jobs.begin());
  }
  text.resize(size_t(size), ' ');
  error = write_at(file, 0, text.data(), text.size());
  return error == platform::Error::none ? sync_file(file) : error;
}

// Each page asks, so it is read only once.
std::vector<JobNumbers>& record_of(const std::string& data_folder) {
  static std::string folder;
  static std::vector<JobNumbers> jobs;
  if (std::exchange(folder, data_folder) != data_folder) jobs = read_record(data_folder);
  return jobs;
}

}  // namespace

std::vector<uint32_t> numbers_of_job(const std::string& data_folder, int32_t job,
                                     const std::string& path) {
  if (path.empty()) return {};
  const std::string set = within(data_folder, path);
  std::vector<JobNumbers>& jobs = record_of(data_folder);
  const auto found = std::ranges::find_if(
      jobs, [&](const JobNumbers& one) { return one.job == job && one.set == set; });
  if (found == jobs.end()) return {};
  // Pages that wait are tried again and again, so their job is never the first to be forgotten.
  std::rotate(found, found + 1, jobs.end());
  return jobs.back().numbers;
}

std::vector<uint32_t> numbers_of_pages(const std::string& data_folder, int32_t job,
                                       const std::string& folder, const std::string& title) {
  const std::string start = within(data_folder, folder);
  std::vector<uint32_t> numbers;
  for (const JobNumbers& one : record_of(data_folder)) {
    std::string_view page = one.set;
    if (one.job != job || !page.starts_with(start)) continue;
    page.remove_prefix(start.size());
    if (!page.ends_with(title)) continue;
    page.remove_suffix(title.size());
    if (page.find_first_not_of("0123456789") != page.npos) continue;
    numbers.insert(numbers.end(), one.numbers.begin(), one.numbers.end());
  }
  return numbers;
}

platform::Error note_number_of_job(const std::string& data_folder, int32_t job,
                                   const std::string& path, uint32_t number) {
  const std::string set = within(data_folder, path);
  std::vector<JobNumbers>& jobs = record_of(data_folder);
  JobNumbers own = {job, numbers_of_job(data_folder, job, set), set};
  own.numbers.push_back(number);
  std::erase_if(jobs, [&](const JobNumbers& one) { return one.job == job && one.set == set; });
  jobs.push_back(std::move(own));
  if (jobs.size() > kMostJobs) jobs.erase(jobs.begin());
  const std::string record = record_path(data_folder);
  const platform::Error error = platform::replace_contents(record, text_of(jobs));
  const bool is_noted =
      error == platform::Error::none || overwrite_record(record, jobs) == platform::Error::none;
  if (!is_noted) jobs = read_record(data_folder);
  return is_noted ? platform::Error::none : error;
}

}  // namespace rip::plugin::tiffout
