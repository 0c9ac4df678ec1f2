// An imagesetter with a roll of film. It tells the monitor what it is given, and has the troubles
// that a page's keys ask for.
#include <sys/prctl.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>

#include "plugins/support/trellis.h"

namespace rip::plugin {
namespace {

struct Config {
  int32_t status;  // that it reports in the middle of a page
  int32_t times;   // so many pages in a row; below 0, all but the first so many
  int32_t stops;
  int32_t crash;   // or, with 2, a call that never returns
  int32_t stalls;  // so many pages get no further than their first band
};
constexpr ConfigKey kKeys[] = {
    {ConfigKind::integer, "/SetterStatus", offsetof(Config, status), 0, 0, 0xFFFF},
    {ConfigKind::integer, "/SetterTimes", offsetof(Config, times), 0, -99, 99},
    {ConfigKind::integer, "/SetterStops", offsetof(Config, stops), 0, 0, 99},
    {ConfigKind::integer, "/SetterCrash", offsetof(Config, crash), 0, 0, 2},
    {ConfigKind::integer, "/SetterStalls", offsetof(Config, stalls), 0, 0, 99},
};

// As on a mount that hangs: no signal reaches a thread whose child runs in its place.
void hang() {
  if (vfork() == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    for (;;) pause();
  }
}

class Setter final : public OutputDevice {
 public:
  explicit Setter(Trellis& plugin) : plugin_(plugin) {
    std::strcpy(description.name, "Setter");
    description.device_class = 6;
    description.x_count = description.y_count = 1;
    description.x_resolutions[0] = description.y_resolutions[0] = 100000;
    description.make_device = 1;
    capabilities.x_resolution = capabilities.y_resolution = 100000;
    capabilities.x_values[0] = 2000000;
    capabilities.cassette = 1;
  }

  std::vector<ConfigKey> config_keys() const override {
    return {std::begin(kKeys), std::end(kKeys)};
  }
  uint32_t config_size() const override { return sizeof(Config); }
  void config_defaults(const DeviceCall&, void* record) const override {
    *static_cast<Config*>(record) = {};
  }

  // One plate, or four in passes.
  bool raster_format(int64_t index, RasterFormat& format) const override {
    format.kind = index == 0 ? 1 : 8;
    format.bits[0] = 1;
    return index < 2;
  }
  void raster_format_of(const void*, RasterFormat& format) const override {
    raster_format(0, format);
  }

  void page_open(DeviceCall& call) override {
    std::memcpy(&config_, call.page->device_config, sizeof config_);
    is_feed_ = call.page->job_name == std::string_view("feed");
    ink_ = bands_ = 0;
    troubled_ = false;
    pages_ += !is_feed_;
    stalled_ = !is_feed_ && config_.stalls > 0 && stalls_++ < config_.stalls;
    if (config_.crash == 1) std::raise(SIGILL);
    if (config_.crash) std::ofstream(std::getenv("RIP_DV") + std::string("/hangs"));
    if (config_.crash) hang();
  }

  // It is slow: one band for each call.
  void page_lines(DeviceCall& call) override {
    if (!call.page) return void(call.busy = 0);
    const PageHeader& page = *call.page;
    if (is_feed_) call.lines_taken = call.lines_done = page.image_height;
    if (is_feed_ || call.lines_done == call.lines_available || (stalled_ && bands_ > 0)) return;
    const int64_t lines =
        std::min(call.band_height, page.image_height - call.lines_done % page.image_height);
    const uint32_t* words = call.buffers[bands_++ % call.buffer_count];
    for (int64_t i = 0; i < lines * page.data_width / 32; ++i) ink_ += __builtin_popcount(words[i]);
    call.lines_taken = call.lines_done += lines;
    const bool due = config_.times < 0 ? pages_ > -config_.times : troubles_ < config_.times;
    if (troubled_ || !due) return;
    troubled_ = true;
    ++troubles_;
    call.error = config_.status;
    call.stop_starts = config_.stops;
  }

  bool page_finish(DeviceCall& call, bool abort) override {
    const PageHeader& page = *call.page;
    if (is_feed_) {
      plugin_.report("setter: %s %d lines\n", page.cut_after_page ? "cut after" : "fed",
                     page.image_height);
    } else if (abort) {
      plugin_.report("setter: dropped %s\n", page.job_name);
    } else {
      plugin_.report(
          "setter: exposed %s\nheader: %d by %d, %d lines, ink %d, exposure %d, cassette %d, "
          "margins %d %d %d %d, media %d by %d\n",
          page.job_name, page.image_width, page.image_height, int(call.lines_done), int(ink_),
          page.exposure, page.media_select, page.left_margin, page.top_margin, page.right_margin,
          page.bottom_margin, page.media_width, page.media_height);
    }
    return false;
  }

  bool job_end_begin(DeviceCall& call) override {
    call.busy = 1;
    return true;
  }
  void job_end_finish(DeviceCall&) override { plugin_.report("setter: end of job\n"); }

 private:
  Trellis& plugin_;
  Config config_ = {};
  bool is_feed_ = false, troubled_ = false, stalled_ = false;
  int64_t ink_ = 0, bands_ = 0, pages_ = 0, troubles_ = 0, stalls_ = 0;
};

constexpr uint32_t kServices[] = {0x2001};
Trellis frame({"! Setter", 1, 0, 0, "A stand-in", kServices}, [](Trellis& trellis) {
  std::vector<std::unique_ptr<OutputDevice>> devices;
  devices.push_back(std::make_unique<Setter>(trellis));
  return devices;
});

}  // namespace
}  // namespace rip::plugin

RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void* context, void* parameters) {
  return rip::plugin::frame.call(rip::Selector(selector), context, parameters);
}
