// Media saving is connected to jobs, queues, devices and timers.
#include "app/shell/media_saving/media_saving_start.h"

#include <memory>

#include "app/managers/output_devices.h"
#include "app/shell/alerts.h"
#include "app/shell/gui_timers.h"
#include "app/shell/jobs/job_numbers.h"
#include "app/shell/jobs/job_requests.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/jobs/running_job.h"
#include "app/shell/monitor.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/disk_watch.h"
#include "app/shell/output/page_files.h"
#include "app/shell/output/throughput.h"
#include "core/devices/builtin_devices.h"
#include "core/host_services.h"

namespace rip {
namespace {

// Owns the one MediaSaving object and lends it the shell's functions as callbacks. Finished pages
// reach it through OnMediaSavingFileDone, and a periodic timer runs look_at_flats over its flats.
// queue_flat and look_at_flats use the pointer without a check, so they may run only between
// MediaSavingInit and CloseMediaSaving.
constexpr int32_t kTimeOutPeriod = 30000;

std::unique_ptr<MediaSaving> media_saving;
GuiTimer* timer;

std::optional<FlatMedia> media_of(std::string_view device) {
  const DeviceConfig* config = GetDeviceConfig(device);
  if (!config) return {};
  // A roll is known by what its device does not say: it takes no sheets, and makes no files.
  const auto flags = config->flags;
  // True when no flag outside `bits` is set, so a device with flags 0 counts as a roll. The
  // kEndless test differs: its two bits together make a roll, whatever else is set.
  auto lies_within = [&](int32_t bits) { return (flags & ~bits) == 0; };
  constexpr int32_t kEndless = kDeviceWidth0 | kDeviceLength1;
  return FlatMedia{.roll_fed = lies_within(kDeviceWarnsOfMedia | kDeviceWidth1 | kDeviceLength1) ||
                               lies_within(kDeviceIsXFed | kDeviceWidth0 | kDeviceLength0) ||
                               (flags & kEndless) == kEndless,
                   .x_fed = (flags & kDeviceIsXFed) != 0};
}

void queue_flat(const std::string& description) {
  // delete_descriptions may run only while no flat's job waits or runs, so it has to come before
  // QueueJob adds this one.
  if (!TakeJobRequest()) media_saving->delete_descriptions();
  QueueJob("%mediasaving%" + description, "", "", JobRequestKind::flat);
  StartJobQueue(kRequestSource);
}

bool hold_page(const std::string& path) {
  const uint32_t number = NextPageBufferNumber();
  // The chain stops at the first failure, so a page is queued only once it is copied and locked.
  return CopyIntoPageBufferFolder(path, number) && LockPageBuffer(number, true) &&
         QueuePageBuffer(number, {kHeldQueue, SIZE_MAX});
}

MediaSavingServices services() {
  // For job 41, saw_job passes on 42. INT32_MAX is first lowered by one, so that the addition
  // can't overflow.
  return {.media_of = media_of,
          .queue_flat = queue_flat,
          .warn = alert_text,
          .clock = GuiClock,
          .hold_page = hold_page,
          .view_is_open =
              [] { return operator_side.holds_up_output && operator_side.holds_up_output(); },
          .saw_job = [](int32_t job) { ReserveJobNumbers(std::min(job, INT32_MAX - 1) + 1); },
          .changed = [] { ShellChanged(ShellChange::flats); },
          .tell = gui_monitor_puts,
          .has_room = WillHaveRoomFor};
}

bool look_at_flats() {
  media_saving->ProcessPendingFlats();
  media_saving->output_overdue_flats();
  if (!IsJobRunning()) media_saving->output_closed_flats_without_room();
  return false;
}

}  // namespace

void MediaSavingInit() {
  const std::string folder = os_device_folder(device_find("mediasaving"));
  if (folder.empty()) return;
  media_saving = std::make_unique<MediaSaving>(folder, services());
  // The pointer is set by now, which matters because a flat that these pages fill may come back
  // through queue_flat.
  if (!may_ask_operator()) media_saving->add_unprocessed_pages();
  StartGuiTimer(timer, periodic_timers_held, kTimeOutPeriod, look_at_flats);
}

// Its state is on the disk after each change.
void CloseMediaSaving() {
  // The timer goes first, since its callback would dereference the empty pointer.
  StopGuiTimer(timer);
  media_saving.reset();
}

void OnMediaSavingFileDone(std::string_view device, const std::string& name) {
  if (!media_saving || device != "mediaredirect") return;
  // Keeps look_at_flats from running while the page is being placed.
  const Held no_time_out(periodic_timers_held);
  media_saving->AddPGBToMediaSaving(name);
}

MediaSaving* GetMediaSaving() {
  return media_saving.get();
}

void OfferUnprocessedPages() {
  if (media_saving && media_saving->has_unprocessed_pages() &&
      confirm_default_no("There are unprocessed PGBs in the folder.\nProcess them now ?")) {
    media_saving->add_unprocessed_pages();
  }
}

}  // namespace rip
