// A device that screens for itself: it takes run lines, and tells the monitor what was in them.
#include <cstring>
#include <optional>

#include "plugins/support/trellis.h"
#include "tests/tools/run_line_decoder.h"

namespace rip::plugin {
namespace {

class Lines final : public OutputDevice {
 public:
  explicit Lines(Trellis& plugin) : plugin_(plugin) {
    std::strcpy(description.name, "Lines");
    description.device_class = 6;
    description.x_count = description.y_count = 1;
    description.x_resolutions[0] = description.y_resolutions[0] = 100000;
    description.make_device = 1;
    capabilities.x_resolution = capabilities.y_resolution = 100000;
    capabilities.x_values[0] = 2000000;
    capabilities.cassette = 1;
  }

  std::vector<ConfigKey> config_keys() const override { return {}; }
  uint32_t config_size() const override { return 0; }
  void config_defaults(const DeviceCall&, void*) const override {}

  // The format is filled in whatever the index, and only the answer tells that index 0 is the one
  // on offer. That is why raster_format_of can call this with 0 and pass over the result.
  bool raster_format(int64_t index, RasterFormat& format) const override {
    format.kind = 2;
    format.bits[0] = 8;
    format.run_length = 1;
    return index == 0;
  }
  void raster_format_of(const void*, RasterFormat& format) const override {
    raster_format(0, format);
  }

  void page_open(DeviceCall& call) override {
    // A new decoder for each page takes its width and depth from that page. The three sums start
    // again with it, but calls_ does not, so the alternation of page_lines runs on from page to
    // page.
    decoder_.emplace(call.page->image_width, 1, call.page->raster_depth, false);
    ink_ = 0;
    first_inked_ = -1;
    screen_pixels_ = 0;
  }

  // It is slow: a line for every second call.
  void page_lines(DeviceCall& call) override {
    // The counter stands last in the condition, so calls without a page, without run lines or with
    // no line waiting do not count. Of those that do, the first makes calls_ 1 and returns, and
    // the second makes it 2 and takes a line.
    if (!call.page || !call.page->run_length || call.lines_done == call.lines_available ||
        ++calls_ % 2)
      return;
    std::vector<uint32_t> words;
    const void* first = call.buffers[call.lines_done % call.buffer_count];
    for (auto* block = static_cast<const RunBlock*>(first); block; block = block->next) {
      words.insert(words.end(), block->words, block->words + block->count());
    }
    decoder_->decode(words);
    for (const RunLineDecoder::Pixel& pixel : decoder_->pixels[0]) {
      ink_ += pixel.ink;
      if (pixel.ink && first_inked_ < 0) first_inked_ = int(call.lines_done);
      for (const rle_screen_record* screen = call.screens; screen; screen = screen->next) {
        if (screen->index == pixel.screen) screen_pixels_ = screen->description.pixels;
      }
    }
    // One line is taken per pass, and both counts go up together.
    call.lines_taken = ++call.lines_done;
  }

  bool page_finish(DeviceCall& call, bool abort) override {
    if (!abort) {
      plugin_.report("lines: %s %d lines, ink %d from %d, cell %d\n", call.page->job_name,
                     int(call.lines_done), ink_, first_inked_, screen_pixels_);
    }
    return false;
  }

 private:
  Trellis& plugin_;
  std::optional<RunLineDecoder> decoder_;
  int ink_ = 0, first_inked_ = -1, screen_pixels_ = 0, calls_ = 0;
};

constexpr uint32_t kServices[] = {0x2001};
Trellis frame({"! Lines", 1, 0, 0, "A stand-in", kServices}, [](Trellis& trellis) {
  std::vector<std::unique_ptr<OutputDevice>> devices;
  devices.push_back(std::make_unique<Lines>(trellis));
  return devices;
});

}  // namespace
}  // namespace rip::plugin

RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void* context, void* parameters) {
  return rip::plugin::frame.call(rip::Selector(selector), context, parameters);
}
