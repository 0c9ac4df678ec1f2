// The choice between the ways, and the way of run lines.
#include "app/shell/output/page_sender.h"

#include <algorithm>

#include "core/pagedev/buffers/run_pool.h"

namespace rip {
namespace {

class LineSender final : public PageSender {
 public:
  LineSender(StoredRunLines& lines, DevicePage& page, std::vector<std::vector<RunBlock>>& slots)
      : PageSender(page, kLineSlots, lines.screens()), lines_(lines), slots_(slots) {
    slots.resize(kLineSlots);
  }

 private:
  static constexpr size_t kLineSlots = 512;

  bool all_sent() const override { return sent_ == int64_t{header_.image_height} * page_.passes(); }

  Progress send() override {
    const int64_t pass = sent_ / header_.image_height, y = sent_ % header_.image_height;
    RunChain line;
    if (!lines_.read_line(first_band(pass) + y / header_.band_height, line)) {
      return Progress::damaged;
    }
    std::vector<RunBlock>& blocks = slots_[size_t(sent_++) % kLineSlots];
    copy_run_line(line, blocks);
    page_.band(reinterpret_cast<const uint32_t*>(blocks.data()), 1);
    return Progress::sent;
  }

  StoredRunLines& lines_;
  std::vector<std::vector<RunBlock>>& slots_;
  int64_t sent_ = 0;
};

}  // namespace

bool TakesRunLines(const OutputDeviceRecord& device) {
  return std::ranges::any_of(device.type->formats, [](const DeviceRasterFormat& format) {
    return format.run_length != 0;
  });
}

bool OutgoingPage::prepare(const OutputDeviceRecord* device) {
  const PageHeader& page = file_.page().header;
  const bool late = *page.rle_screen_control && page.image_height > 0;
  if (page.run_length && page.image_height > 0 && (late || (device && TakesRunLines(*device)))) {
    if (!lines_.open(files_, file_.name())) return false;
  } else if (!file_.present_as_raster() || !IsSoundRaster(page) ||
             (late && page.raster_depth != 8)) {
    return false;
  }
  if (late && page.interleaving_style == 2 && page.num_channels > 1) return false;
  if (late) screening_.emplace(file_, lines_);
  return true;
}

PageDescription OutgoingPage::description() const {
  PageDescription page = TrimmedPage(file_.page());
  if (screening_) screening_->describe(page.header);
  return page;
}

std::unique_ptr<PageSender> OutgoingPage::open(DevicePage& page) {
  if (screening_) return screening_->sender(page);
  if (page.header().run_length) return std::make_unique<LineSender>(lines_, page, slots_);
  return std::make_unique<BandSender>(file_, page);
}

}  // namespace rip
