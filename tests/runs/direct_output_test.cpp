// Pages that go to a device while they are painted: how many bands or lines it may hold, and what
// happens while it does.
#include <deque>

#include "core/devices/activation.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"
#include "core/pagedev/output/page_output.h"
#include "tests/runs/fixture.h"

namespace rip {
namespace {

// It looks at a band or a line only when it is given time, the oldest first.
class LaggingDevice final : public DirectOutput {
 public:
  // The decoder is made anew for each page because it needs the page's width. `held` is left
  // alone, since close() empties it.
  int open(const PageDescription& description, const Opening& how) override {
    page = description.header;
    buffers = how.buffers;
    most_held = 0;
    samples.clear();
    decoder_.emplace(page.image_width, 1, 8, false);
    return 0;
  }
  int output_page(PageBuffer&) override { return kOutputFailed; }
  int band(const uint8_t* data, int lines) override {
    // Only the pointer is kept, so the renderer must leave that memory alone until poll() has read
    // it. Reusing it too early would show as wrong samples.
    held.emplace_back(data, lines);
    most_held = std::max(most_held, held.size());
    if (on_band) on_band();
    return pending();
  }
  int poll() override {
    // The hook runs first, so a change it makes to `stuck` already counts in this call.
    if (on_poll) on_poll();
    if (!held.empty() && !stuck) read_oldest();
    return pending();
  }
  int close(bool failed) override {
    dropped += failed;
    held.clear();
    read_ = 0;
    return 0;
  }
  std::string message(int&) override { return ""; }

  PageHeader page;
  size_t buffers = 0, most_held = 0;
  int dropped = 0;
  bool stuck = false;
  bool reports_late = false;  // it releases lines, and is done with them only at the end
  std::function<void()> on_band, on_poll;
  std::deque<std::pair<const uint8_t*, int>> held;
  Samples samples;

 private:
  int pending() const {
    // With reports_late, 3 held and 10 read of 960 give 13. Once all 960 are read, the second part
    // falls to 0.
    return int(held.size()) + (reports_late && read_ < page.image_height ? read_ : 0);
  }

  void read_oldest() {
    // The pair is copied, so it outlives the pop on the next line.
    const auto [data, lines] = held.front();
    held.pop_front();
    ++read_;
    if (!page.run_length) {
      samples.insert(samples.end(), data, data + lines * page.bytes_in_line);
      return;
    }
    // A line can span several linked blocks, and their words are joined before they are decoded.
    std::vector<uint32_t> words;
    for (auto* block = reinterpret_cast<const RunBlock*>(data); block; block = block->next) {
      words.insert(words.end(), block->words, block->words + block->count());
      if (reports_late) block->release();
    }
    decoder_->decode(words);
    // One byte for each pixel, as in raw bands, so both forms compare with the same wanted
    // samples.
    for (const auto& pixel : decoder_->pixels[0]) samples.push_back(uint8_t(pixel.ink));
  }

  int read_ = 0;
  std::optional<RunLineDecoder> decoder_;
};

class DirectPages : public RunSession {
 protected:
  // The hooks look at `buffering` and `device` at each call, so a test can change them between
  // pages. The output device found by the base class is replaced by one that takes runs.
  DirectPages() {
    static const OutputDevice kDevice = {
        .type = "Setter", .plugin = "", .address = "", .takes_runs = true};
    host_services.find_output_device = [](std::string_view) { return &kDevice; };
    host_services.page_buffering = [this] { return buffering; };
    host_services.direct_output = [this] { return &device; };
    boot_settings.band_memory = 100 << 10;
  }

  // Prints the same page through page buffer files and reads them back, as the reference for what
  // the device receives. The mode is put back afterwards.
  Samples queued(const std::string& request, const std::string& program) {
    const PageBuffering before = std::exchange(buffering, PageBuffering::multiple);
    const Samples all = samples(print(request, program));
    buffering = before;
    return all;
  }

  static constexpr const char* kTall =
      "/PageSize [96 64] /HWResolution [768 1080] ";  // 1024 by 960
  const std::string kLines = kTall + std::string("/RunLength true ");
  PageBuffering buffering = PageBuffering::if_required;
  LaggingDevice device;
};

// Bands have 21 lines of 1 KB here, and four of them fit beside the masks.
TEST_F(DirectPages, TheRingHasTheBandMemoryAndWhatDynamicBandLimitAllows) {
  host_services.printer_buffer_size = [] { return size_t{50} << 10; };
  const Samples wanted = queued(kTall, scene());
  for (size_t workers : {0, 2}) {
    boot_settings.workers = workers;
    // A positive limit adds to the four bands that fit: 4 + 1 = 5 and 4 + 5 = 9. With 0 or 9999
    // the whole page fits: 960 lines in bands of 21 make 46, the last with 15 lines.
    for (const auto& [limit, slots] :
         {std::pair(1, 5u), {5, 9}, {-100, 8}, {-1, 5}, {0, 46}, {9999, 46}}) {
      system_params.DynamicBandLimit = limit;
      print(kTall, scene());
      ASSERT_EQ(device.page.band_height, 21);
      EXPECT_EQ(device.buffers, slots) << limit;
      EXPECT_EQ(device.most_held, slots) << limit;
      EXPECT_TRUE(device.samples == wanted) << limit << " " << workers;
    }
  }
}

TEST_F(DirectPages, UnreadLinesStayAndFillNoMoreThanTheBandMemory) {
  const Samples wanted = queued(kTall, scene());
  for (bool late : {false, true}) {
    device.reports_late = late;
    print(kLines, scene());
    EXPECT_EQ(device.buffers, 8192u);
    // The bound comes from the memory, counted in blocks, and not from the 8192 buffers announced
    // to the device.
    EXPECT_EQ(device.most_held, boot_settings.band_memory / sizeof(RunBlock) + 1);
    EXPECT_TRUE(device.samples == wanted);
  }
}

TEST_F(DirectPages, ADeviceWithLinesGetsTimeWhileTheNextArePainted) {
  // The device reads nothing until the last line has arrived, so all 960 must fit at once.
  // Otherwise painting would wait for it without end.
  boot_settings.band_memory = 8 << 20;
  host_services.printer_buffer_size = [] { return size_t{200} << 10; };
  device_type* types[] = {&page_output_device_type};
  activation_start(types);
  int lines = 0, early_polls = 0;
  device.on_poll = [&] { early_polls += lines < device.page.image_height; };
  int32_t copied = -1;
  device.stuck = true;
  device.on_band = [&] {
    // Both countdowns are used up at each line, so the device's turn does not depend on how fast
    // the page is painted.
    page_output_device_type.tick_countdown = poll_countdown = 0;
    if (++lines < device.page.image_height) return;
    EXPECT_TRUE(page_output_get("BandsCopied", copied));
    device.stuck = false;
  };
  print(kLines, scene());
  EXPECT_GE(early_polls, device.page.max_band - 1);
  EXPECT_EQ(copied, 0);  // it had read none of them
}

// While the renderer waits for a device that takes nothing, and between bands that go to the disk.
TEST_F(DirectPages, AnInterruptLeavesNothingAndTheNextPagePrints) {
  const Samples wanted = queued(kTall, scene());
  const std::string job = "<< " + kLines + ">> setpagedevice " + scene() + "showpage";
  int ticks = 0;
  host_services.tick = [&](bool) {
    device_list->type->tick_countdown = 0;
    const bool begun = std::filesystem::exists(path("00000001.RIP"));
    if (!begun && device.held.empty()) clear_interrupt();  // as the end of the job would
    // Ticks count only once the file exists. The ninth interrupts and later ones do not, so the
    // next page can finish without a reset.
    return begun && ++ticks == 9 ? kTickleInterrupt : kTickleDone;
  };
  // This interrupts the pages that go directly, where no file appears and the tick above stays
  // quiet.
  device.on_poll = [&] { device.stuck ? request_interrupt() : void(); };
  for (size_t workers : {0, 2}) {
    boot_settings.workers = workers;
    for (PageBuffering mode : {PageBuffering::multiple, PageBuffering::if_required}) {
      buffering = mode;
      device_list->type->tick_countdown = ticks = 0;
      device.stuck = interrupts_enabled = true;
      EXPECT_EQ(error_of(job), "interrupt");
      EXPECT_FALSE(std::filesystem::exists(path("00000001.RIP")));
      device.stuck = false;
      const auto names = print(kLines, scene());
      EXPECT_TRUE((names.empty() ? device.samples : samples(names)) == wanted);
    }
  }
  // One failed close for each number of workers, from the direct mode alone. open() does not reset
  // this count.
  EXPECT_EQ(device.dropped, 2);
  // The hook refers to `ticks`, a local of this test, and must not outlive it.
  host_services.tick = nullptr;
}

TEST_F(DirectPages, ThoseThatComeBackFromTheDiskAreReducedOnce) {
  const std::string reduced = "/PageSize [96 64] /HWResolution [288 290] /ResamplingFactor 3 ";
  const Samples wanted = queued(reduced, scene());
  const std::vector<std::string> before = files("");
  for (PageBuffering mode : {PageBuffering::if_required, PageBuffering::single}) {
    buffering = mode;
    for (const char* between : {"", "paintpart"}) {
      print(reduced, scene(between));
      // Taking the samples out leaves none behind, so a page that never reached the device cannot
      // pass with those of the page before.
      EXPECT_TRUE(std::exchange(device.samples, {}) == wanted) << int(mode) << between;
      EXPECT_EQ(files(""), before);
    }
  }
}

}  // namespace
}  // namespace rip
