// What the operator can do to pages in the queues. Pages are named by the numbers of their buffers;
// the one that is being output is left alone.
#pragma once

#include <span>
#include <string_view>

#include "app/shell/output/throughput.h"

namespace rip {

// To hold pages, print them again, or change their order. The index counts without them.
void MovePages(std::span<const uint32_t> pages, QueuePlace to);
// They leave the queues at once; their files go a few at a time.
void RemovePages(std::span<const uint32_t> pages);
std::span<const uint32_t> RemovedPages();  // whose files are still there
void DeletePageInTurn(uint32_t page);      // one that is in no queue
// At the end. A slow disk would take long for thousands: the next start goes on with those that are
// left.
void DeleteRemovedPages();
void ForgetRemovedPages();
// For "Always" he is asked about the pages that are held now.
void ChangeDeleteMode(DeleteMode mode);

// ---- A page's settings ----

struct ThroughputInfoPreferences {
  std::string resolution_units = "dpi", page_size_units = "inches";
  bool change_all_pages = true;
};
ThroughputInfoPreferences LoadThroughputInfoPreferences();
void SaveThroughputInfoPreferences(const ThroughputInfoPreferences& preferences);

bool IsPageEditable(uint32_t page);
// A page whose device is gone gets another, if he agrees. False, after an alert, without one.
bool FixUpPageDevice(PageDescription& page);
// With that device's cassette, exposure and configuration.
void ChangePageDevice(PageDescription& page, std::string_view device);
bool PageExposureIsEditable(const PageDescription& page);
// With `whole_job` the job's other pages follow, also those that it has yet to make. False, after
// an alert, when the page needs a cassette.
bool SavePageChanges(uint32_t number, const PageDescription& page, bool whole_job);
void ApplyPendingJobChanges(ThroughputEntry& entry);

bool is_exposure_sweep_job(std::string_view job_name);

}  // namespace rip
