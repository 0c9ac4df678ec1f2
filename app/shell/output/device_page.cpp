// A page on its device.
#include "app/shell/output/device_page.h"

#include <algorithm>
#include <utility>

#include "app/managers/media_rules.h"
#include "app/shell/gui_timers.h"
#include "app/shell/monitor.h"
#include "app/shell/output/current_device.h"
#include "app/shell/output/output_status.h"
#include "app/shell/preferences.h"
#include "app/shell/progress_slots.h"
#include "app/shell/rip_configuration.h"
#include "app/shell/shutdown.h"

namespace rip {
namespace {

// Carries a page through its device's plug-in and gathers what goes wrong into a verdict. A page
// goes from prepare_media through open, then offer or band, with idle in between, to begin_close
// and to closing, which is repeated until it answers false. Along the way take_status merges the
// newest status into the verdict, and account_media charges the media as lines get done.
// DeviceJobEnd does what the device needs after a job's pages. These periods are in the unit of
// GuiClock.
constexpr int64_t kTroublePeriod = 500, kTroubleOver = 2000, kAccountPeriod = 1000;

// The last page whose media was prepared without failure. It outlives its DevicePage, because the
// end of the job still needs its resolution and device name.
PageDescription last_page;

void show(const DeviceOutput::Status& status) {
  if (status.word) ShowPrinterStatus(status.word, status.text);
}

}  // namespace

PageVerdict VerdictOn(DeviceOutput::Status status) {
  const int32_t kind = status.word & kStatusClassBits;
  if (kind == 0) return {};
  if (status.in_vain) {
    return {
        .failed = true, .over = true, .hold = true, .in_vain = true, .status = std::move(status)};
  }
  // A resend lets the page go on, unless it is a data underrun. kStatusAbort sets hold alone,
  // kStatusAbortAndDisable sets hold and disable, and a remaining class sets disable alone.
  const bool passing = kind == kStatusResend && status.word != kDataUnderrun;
  return {.failed = true,
          .over = !passing,
          .hold = kind == kStatusAbort || kind == kStatusAbortAndDisable,
          .disable = !passing && kind != kStatusAbort,
          .status = std::move(status)};
}

DevicePage::DevicePage(OutputDeviceRecord& device, const PageDescription& page)
    : device_(*AcquireDevice(device.name)),
      plugin_(*PointPluginAt(device)),
      page_(page),
      output_(plugin_) {
  PageHeader& header = page_.header;
  // The plug-in may have changed since the page was made.
  if (!header.device_parameters || header.device_parameters->size != device.values.size() * 4) {
    page_.set_device_parameters(device.values);
  }
  header.color_type = 0;
  header.print_quality = !general_preferences.print_quality;
  SetCurrentDevice(device.name);
  // The destructor ends this. Until then the menu can't change the device.
  BeginOutputBusy();
  ClearOutputStatus(StatusKind::media);
  ClearOutputStatus(StatusKind::printer);
}

DevicePage::~DevicePage() {
  EndOutputBusy();
  ReleaseDevice(&device_);
}

bool DevicePage::prepare_media() {
  is_feed_ = false;
  // Replaces the whole verdict, so what an earlier attempt left is forgotten.
  verdict_ = VerdictOn({PreparePageMedia(page_)});
  show(verdict_.status);
  if (!verdict_.failed) last_page = page_;
  return !verdict_.failed;
}

bool DevicePage::has_roll() const {
  return !(device_.config().flags & (kDeviceTakesSheets | kDeviceHasNoCassettes));
}

void DevicePage::take_status() {
  const DeviceOutput::Status status = output_.take_status();
  show(status);
  PageVerdict latest = VerdictOn(status);
  if (latest.failed) {
    last_trouble_ = GuiClock();
    // The flags gather over the page's life: a later, milder status doesn't take back that the
    // page is over. The status itself is the newest.
    latest.over |= verdict_.over;
    latest.hold |= verdict_.hold;
    latest.disable |= verdict_.disable;
    latest.in_vain |= verdict_.in_vain;
    verdict_ = std::move(latest);
  } else if (verdict_.failed && GuiClock() - last_trouble_ >= kTroubleOver) {
    // Passing trouble ends the page once 2000 have gone by without more of it. Trouble at 0 and
    // again at 1500 sets this at the first status taken from 3500 on.
    verdict_.over = true;
  }
  if (plugin_.call_block.stop_starts > 0 && !rip_configuration.options.stop_start && !is_feed_) {
    verdict_.failed = verdict_.over = verdict_.disable = true;
  }
}

void DevicePage::account_media(bool at_end) {
  const int32_t flags = device_.config().flags;
  if ((flags & kDeviceHasNoCassettes) || (!at_end && GuiClock() - last_account_ < kAccountPeriod))
    return;
  last_account_ = GuiClock();
  const PageHeader& page = header();
  // Lines are counted over the passes, but the media is used once: 4800 lines done in 2 passes at
  // a resolution of 1200 make 2.0. The max keeps a resolution of 0 from dividing.
  double used = double(lines_done()) / passes() / std::max(page.y_resolution, 1);
  if ((flags & kDeviceIsXFed) && !is_feed_ && lines_done() > 0) {
    // Here the media is used across the width, margins included, and in full as soon as one line
    // is done.
    used = (double(page.image_width) + page.left_margin + page.right_margin) /
           std::max(page.x_resolution, 1);
  }
  // Charges just the growth since the last time: 2.0 after 1.5 consumes 0.5.
  if (used > accounted_) ConsumeCurrentMedia(used - std::exchange(accounted_, used), false);
}

void DevicePage::open(size_t buffers, const rle_screen_record* screens) {
  SetDialPageShape(double(header().image_width) / std::max(header().x_resolution, 1),
                   double(header().image_height) / std::max(header().y_resolution, 1));
  PointPluginAt(device_);
  // A status from before the page is shown but kept out of its verdict.
  show(output_.take_status());
  plugin_.call_block.screens = screens;
  // A run-length page goes line by line, so its buffers hold one line each.
  output_.open(page_.header, header().run_length ? 1 : std::max(header().band_height, 1), buffers);
  take_status();
  last_account_ = GuiClock();
  if (!verdict_.failed && has_roll() && !is_feed_) AccountBuiltInFeed();
}

bool DevicePage::offer(const PageSourceBlock& source) {
  const bool taken = !verdict_.failed && output_.offer(source, header().image_height);
  take_status();
  return taken;
}

void DevicePage::band(const uint32_t* data, int lines) {
  output_.band(data, lines);
  take_status();
  account_media(false);
}

void DevicePage::idle() {
  // After a failure the device is polled at most once in 500, however often the caller comes by.
  if (verdict_.failed && GuiClock() - last_idle_ < kTroublePeriod) return;
  last_idle_ = GuiClock();
  output_.poll();
  take_status();
  account_media(false);
}

void DevicePage::begin_close() {
  output_.begin_close(verdict_.failed);
  take_status();
}

void DevicePage::check_stop_starts() {
  const auto count = static_cast<int32_t>(plugin_.call_block.stop_starts);
  if (count == 0 || is_feed_) return;
  if (PagesAreQueued()) return ShowPrinterStatus(kStopped);
  gui_monitor_printf("Page stop/started %d time(s) - image quality may have been impaired.\n",
                     count);
}

bool DevicePage::closing() {
  const bool goes_on = output_.closing();
  take_status();
  if (goes_on) return true;
  // The final charge ignores the period, or the last lines would go unaccounted.
  account_media(true);
  check_stop_starts();
  return false;
}

void DevicePage::finish_media() {
  if (has_roll()) EndOfPageMedia(verdict_.failed);
}

DeviceJobEnd::DeviceJobEnd(std::string_view device, const PageHeader* last_page) {
  if (!DeviceRecordExists(device)) gui_monitor_puts("No plug-in device available for output.\n");
  if (SetCurrentDevice(device)) plugin_ = select_output_device(device);
  // Comes before the early return, because the destructor ends it in either case.
  BeginOutputBusy();
  if (!plugin_) return;
  DeviceCall& call = plugin_->call_block;
  // Cleared so that lines_done, which going_on reads at the end, counts just what this job end
  // feeds.
  call.lines_available = call.lines_taken = call.lines_done = 0;
  call.page = last_page;
  const int result = plugin_->call(Selector::job_end_begin);
  call.page = nullptr;
  // An answer of -1 means that there is nothing to wait for, and going_on then goes straight to
  // the media. Other answers but 0 are fatal.
  if (result == -1) plugin_ = nullptr;
  if (result != 0 && result != -1) fatal_exit("DEVOPENENDJOB() -> %d\n", result);
}

DeviceJobEnd::~DeviceJobEnd() {
  EndOutputBusy();
}

bool DeviceJobEnd::going_on() {
  if (plugin_) {
    DeviceOutput output(*plugin_);
    IdleBlock idle = {0};
    if (plugin_->call_block.busy) output.require(Selector::page_idle, "D_IDLE", &idle);
    show(output.take_status());
    // Looked at again, since the call above may have ended the work.
    if (plugin_->call_block.busy) return true;
    CloseBlock close = {0};
    output.require(Selector::job_end_finish, "DEVCLOSEENDJOB", &close);
    // plugin_ becomes null, so the finish is not called twice. EndOfJobMedia has no such guard:
    // callers must stop once this method has answered false.
    const int64_t fed = std::exchange(plugin_, nullptr)->call_block.lines_done;
    if (fed > 0)
      ConsumeCurrentMedia(double(fed) / std::max(last_page.header.y_resolution, 1), false);
  }
  ClearOutputStatus(StatusKind::media);
  EndOfJobMedia();
  return false;
}

const PageHeader* LastPageOn(std::string_view device) {
  // The pointer is into last_page, whose contents change with the next successful prepare_media.
  return device == last_page.device_name ? &last_page.header : nullptr;
}

}  // namespace rip
