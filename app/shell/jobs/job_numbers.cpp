// The numbers of jobs. They are reserved in blocks, so that the file is rarely written.
#include "app/shell/jobs/job_numbers.h"

#include <utility>

#include "app/shell/settings_files.h"

namespace rip {
namespace {

struct JobIdDetails {
  int32_t first = 0;  // that the next run may use
};
constexpr ConfigKey kKeys[] = {RIP_KEY(JobIdDetails, first, "/JobID")};
constexpr FwCfgRecordDescriptor kRecord = {"JobIDDetails", kKeys};
constexpr const char* kFile = "%os%Config/JobID";
constexpr int32_t kBlock = 10, kHighest = INT32_MAX - 2 * kBlock;

int32_t next = 0;  // 0: not loaded yet
int32_t limit = 0;
bool boot_job_numbered = false;

void store(int32_t first) {
  const JobIdDetails details = {first};
  if (first != 0) static_cast<void>(WriteConfigRecord(kFile, kRecord, &details));
}

void reserve_block() {
  limit = next + kBlock;
  store(limit);
}

void load() {
  if (next != 0) return;
  JobIdDetails details;
  if (ReadConfigRecord(kFile, kRecord, &details) == FwCfgResult::ok && details.first > 0 &&
      details.first < kHighest) {
    next = details.first;
    reserve_block();  // a run that is killed leaves no other trace of its numbers
  } else {
    reserve_block();
    next = 1;
  }
}

}  // namespace

int32_t next_job_number() {
  load();
  if (!std::exchange(boot_job_numbered, true)) return 0;
  if (next >= kHighest) next = limit = 1;
  if (next == limit) reserve_block();
  return next++;
}

int32_t PeekNextJobNumber() {
  load();
  return next;
}

void ReserveJobNumbers(int32_t first_free) {
  load();
  if (first_free <= next || first_free >= kHighest) return;
  next = first_free;
  reserve_block();
}

void SaveJobNumbers() {
  store(next);
}

}  // namespace rip
