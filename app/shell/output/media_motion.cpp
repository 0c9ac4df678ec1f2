// Feeds and cuts.
#include "app/shell/output/media_motion.h"

#include <cmath>

#include "app/managers/media_config.h"
#include "app/shell/gui_timers.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/output/current_device.h"
#include "app/shell/output/device_page.h"
#include "app/shell/output/output_control.h"
#include "app/shell/output/output_status.h"
#include "app/shell/output/throughput.h"
#include "framework/integers.h"
#include "platform/ending.h"

namespace rip {
namespace {

// Feeds or cuts media by opening a page on the device that has a height but gets no data. The page
// takes over the settings of the last page there, is polled until the device has done its lines,
// and is then closed. The caller is blocked until the end, but GUI timers run meanwhile, so
// output_nesting is held to keep output steps away from the device.
int32_t first_resolution(const DeviceConfig& config, std::span<const int32_t> listed) {
  for (int32_t value : listed) {
    // Entries of zero are skipped and a sign is dropped. An empty list, or one of zeros, gives
    // 300.
    if (value != 0) return integer_from_double<int32_t>(std::abs(DeviceResolution(config, value)));
  }
  return 300;
}

PageDescription feed_page(const OutputDeviceRecord& device, double length, bool cut) {
  PageDescription page;
  PageHeader& header = page.header;
  const DeviceConfig& config = device.config();
  header.x_resolution = first_resolution(config, {config.x_resolutions, size_t(config.x_count)});
  header.y_resolution = first_resolution(config, {config.y_resolutions, size_t(config.y_count)});
  // The last page's values replace those from the configuration, and must do so before the height
  // is worked out from the resolution.
  if (const PageHeader* last = LastPageOn(device.name)) {
    header.x_resolution = last->x_resolution;
    header.y_resolution = last->y_resolution;
    header.x_res_frac = last->x_res_frac;
    header.y_res_frac = last->y_res_frac;
    header.exposure = last->exposure;
  }
  header.page_header_version = PageHeader::kVersion;
  // Inches become lines: 1.5 inches at 2400 lines per inch are 3600. The device's progress is
  // measured against this number.
  header.image_height = integer_from_double<int32_t>(std::round(header.y_resolution * length));
  header.cut_after_page = cut;
  header.num_channels = header.interleaving_style = header.raster_depth = header.no_copies = 1;
  set_page_text(page.device_name, device.name);
  set_page_text(header.job_name, "feed");
  set_page_text(header.colorant_family, "DeviceGray");
  set_page_text(page.add_colorant().name, "Gray");
  return page;
}

// Ends both waiting loops. An interrupt or a stop doesn't mark the page as failed by itself; that
// is done after the first loop if the media was still moving.
bool is_given_up(const DevicePage& page) {
  return page.verdict().failed || IsInterruptRequested() || platform::stop_requested();
}

}  // namespace

bool FeedOrCutMedia(std::string_view name, double length, bool cut) {
  if (!select_output_device(name)) return false;
  // Held until the return, since the timers that run in the loops below could otherwise start an
  // output step.
  Held nested(output_nesting);
  OutputDeviceRecord& device = *find_device_record(name);
  DevicePage page(device, feed_page(device, length, cut));
  SetOutputStatus(StatusKind::activity, cut ? "Cutting..." : "Feeding...");
  page.open(1);
  auto moving = [&] { return page.lines_done() < page.header().image_height || page.pending(); };
  while (moving() && !is_given_up(page)) {
    page.idle();
    // Asked again after idle(), which may have seen the last lines done; then there is no need to
    // sleep.
    if (moving()) RunGuiTimersOrSleep(1);
  }
  // The page must be marked before the close begins, so that a feed broken off isn't closed as a
  // complete one.
  if (moving()) page.fail();
  page.begin_close();
  while (page.closing() && !is_given_up(page)) RunGuiTimersOrSleep(1);
  // Read only after the close, during which the device can still fail.
  const bool done = !page.verdict().failed;
  SetOutputStatus(StatusKind::activity, cut && done ? "Cut" : "");
  // What is exposed must be taken out before more comes.
  if (cut && done && !media_config.on_line_developer) DisableOutput();
  return done;
}

bool FeedOrCutCurrentDevice(bool cut, double length) {
  constexpr int32_t kTakesFeeds = 6;
  const DeviceConfig* config = GetDeviceConfig(GetCurrentDeviceName());
  return config && config->device_class == kTakesFeeds &&
         FeedOrCutMedia(std::string(GetCurrentDeviceName()), length, cut);
}

}  // namespace rip
