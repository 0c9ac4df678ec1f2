// The watch over the disk.
#include "app/shell/output/disk_watch.h"

#include <algorithm>
#include <utility>

#include "app/shell/gui_timers.h"
#include "app/shell/heartbeat.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/jobs/running_job.h"
#include "app/shell/leftovers.h"
#include "app/shell/monitor.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/output_control.h"
#include "app/shell/output/page_files.h"
#include "app/shell/output/throughput.h"
#include "app/shell/rip_configuration.h"
#include "app/shell/shutdown.h"
#include "core/devices/builtin_devices.h"
#include "framework/dv_paths.h"
#include "platform/contents.h"
#include "platform/files.h"
#include "platform/output_folder.h"

namespace rip {
namespace {

constexpr int32_t kPeriod = 2000, kRoundsBetweenWarnings = 30;
constexpr int32_t kLookPeriod = 20;
// A larger limit is an early warning, below which there is still room to work in.
constexpr int32_t kMegabytesForJobs = 64;
// A job, its pages and their output need some at a time.
constexpr uint64_t kFewestFiles = 64;
constexpr char kWaiting[] = "Waiting for disk space...\n";
constexpr char kContinuing[] = "Disk space now available, continuing...\n";

GuiTimer* disk_timer = nullptr;
bool is_short = false;
bool refuses_files = false;
bool jobs_wait = false;
int rounds_to_warning = 0;

bool space_is_short(int32_t megabytes = rip_configuration.options.disk_free) {
  platform::DiskSpace space;
  const auto limit = static_cast<uint64_t>(std::max(megabytes, 0)) << 20;
  return refuses_files || (disk_space(PageBufferFolder(), space) == platform::Error::none &&
                           (space.free <= limit || space.free_files < kFewestFiles));
}

// An account may have a quota, of which only a try tells.
bool takes_files() {
  constexpr size_t kSize = 4 << 20;
  const std::string path = PageBufferFolder() + "ROOM";
  const platform::Error error = platform::write_contents(path, std::string(kSize, ' '));
  static_cast<void>(platform::delete_file(path));
  return error != platform::Error::no_space;
}

int32_t megabytes_for_jobs() {
  return std::clamp(rip_configuration.options.disk_free, 0, kMegabytesForJobs);
}

bool has_no_room_for_jobs() {
  return space_is_short(megabytes_for_jobs());
}

// Then it is only the job's end that can make room.
bool job_fills_disk() {
  uint64_t bytes = 0;
  const std::string pages = PageBufferFolder(), work = os_device_folder(device_find("tmp")) + "/";
  for (const std::string& folder : {pages, work}) {
    static_cast<void>(platform::list_folder(folder, [&](std::string_view name) {
      platform::FileInfo info;
      if ((folder == work || IsUnfinishedPage(name)) &&
          stat_path(folder + std::string(name), info) == platform::Error::none) {
        bytes += static_cast<uint64_t>(info.size);
      }
    }));
  }
  platform::DiskSpace space;
  return disk_space(PageBufferFolder(), space) == platform::Error::none && bytes > space.total / 2;
}

// Pages that are held up by their own job, by the operator, or by the accelerator that the job has,
// free nothing.
bool output_will_free_space() {
  return PagesAreQueued() && GetDeleteMode() != DeleteMode::never && IsOutputDue() &&
         !OutputWaitsForAccelerator() && !IsInterruptRequested() && !IsShuttingDown();
}

// Also those that got out while another mode kept them.
bool kept_pages_make_way() {
  return GetDeleteMode() != DeleteMode::never;
}

bool watch_disk() {
  const bool was_short = is_short;
  do {
    refuses_files = refuses_files && !takes_files();
    is_short = space_is_short();
  } while (is_short && kept_pages_make_way() && DeleteOldestHeldPage());
  RetryFailedPages(was_short && !is_short);
  if (!has_no_room_for_jobs()) SaveMissedThroughputState();
  if (!is_short) rounds_to_warning = 0;
  if (is_short && rounds_to_warning-- == 0) {
    gui_monitor_puts("System Warning: Free disk space gone below requested safety limit...\n");
    rounds_to_warning = kRoundsBetweenWarnings;
  }
  return false;
}

}  // namespace

void StartDiskWatch() {
  StartGuiTimer(disk_timer, periodic_timers_held, kPeriod, watch_disk);
}

void LookAtDiskSpace(uint64_t page_size) {
  is_short |= space_is_short();
  // Its file may be larger than what the limit leaves, and lie on the same disk. Nothing makes way
  // for one that no disk of that size can hold.
  const uint64_t wanted = 2 * page_size;
  const auto lacks_room = [&] {
    platform::DiskSpace space;
    return disk_space(PageBufferFolder(), space) == platform::Error::none && space.free < wanted &&
           wanted < space.total;
  };
  while (kept_pages_make_way() && lacks_room() && DeleteOldestHeldPage()) is_short = true;
}

bool IsPageFolderThere() {
  static bool was_there = true;
  if (PageBufferFolder().empty()) return true;
  const bool there = PreparePageFolder(PageBufferFolder());
  if (there == was_there || IsOutputActive()) return there && was_there;
  was_there = there;
  gui_monitor_printf(there
                         ? "Pages can be written to %s again.\n"
                         : "Waiting for the folder of page buffers: pages can't be written to %s\n",
                     PageBufferFolder());
  const std::string lost = platform::lost_volume(DvFolder(), PageBufferFolder());
  if (!lost.empty()) gui_monitor_printf("\t%s\n", lost);
  if (there) LoadThroughputState();
  return there;
}

bool HasRoomForJob() {
  if (!jobs_wait && has_no_room_for_jobs()) {
    RemoveJobFiles();
    watch_disk();  // held pages may make way at once
  }
  const bool full = has_no_room_for_jobs();
  if (std::exchange(jobs_wait, full) != full) gui_monitor_puts(full ? kWaiting : kContinuing);
  return !full;
}

bool WillHaveRoomFor(uint64_t bytes) {
  platform::DiskSpace space;
  if (disk_space(PageBufferFolder(), space) != platform::Error::none) return true;
  uint64_t room = space.free;
  if (output_will_free_space()) {
    room += GetQueue(kActiveQueue).total_size + GetQueue(kOutputQueue).total_size;
  }
  if (kept_pages_make_way()) {
    for (const ThroughputEntry& entry : GetQueue(kHeldQueue).entries) {
      if (MayDeletePage(entry)) room += entry.size;
    }
  }
  return room > bytes + (static_cast<uint64_t>(megabytes_for_jobs()) << 20);
}

bool WaitForDiskSpace() {
  auto must_wait = [] { return is_short && output_will_free_space(); };
  if (!must_wait() || GuiTimerDepth() > 0 || output_nesting > 0 || !IsInterpreterRunning())
    return true;
  gui_monitor_puts(kWaiting);
  while (must_wait()) {
    if (!WaitOnce()) return false;
  }
  FireGuiTimerNow(disk_timer);
  if (!is_short) gui_monitor_puts(kContinuing);
  return true;
}

bool WaitOnFullDisk() {
  if (GuiTimerDepth() > 0 || output_nesting > 0 || !IsJobRunning() || !IsInterpreterRunning()) {
    return false;
  }
  if (!has_no_room_for_jobs()) {
    if (takes_files()) return false;  // it was another disk
    if (GetDeleteMode() == DeleteMode::when_necessary && DeleteOldestHeldPage()) return true;
    refuses_files = true;  // the job may be what fills the quota, so only the next ones wait
    return false;
  }
  if (job_fills_disk()) return false;
  gui_monitor_puts(kWaiting);
  bool going_on = true;
  while (going_on && has_no_room_for_jobs()) going_on = WaitOnce(kLookPeriod);
  if (going_on) gui_monitor_puts(kContinuing);
  return going_on;
}

}  // namespace rip
