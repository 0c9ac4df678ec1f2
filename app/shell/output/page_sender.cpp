// The choice between the ways, and the way of run lines.
#include "app/shell/output/page_sender.h"

#include <algorithm>

namespace rip {
namespace {

// Chooses how a page buffer goes to its device, and supplies the sender for pages stored as run
// lines. prepare() must succeed first, since it opens the stored lines or presents the file as a
// raster and sets up late screening; description() and open() then follow what it chose.
// LineSender reads one line for each send(), keeps it in held_ and lends it to the device from
// there.
class LineSender final : public PageSender {
 public:
  LineSender(StoredRunLines& lines, DevicePage& page, HeldRunLines& held)
      : PageSender(page, kLineSlots, lines.screens()), lines_(lines), held_(held) {}

 private:
  static constexpr size_t kLineSlots = 512;

  bool all_sent() const override { return sent_ == int64_t{header_.image_height} * page_.passes(); }

  Progress send() override {
    const int64_t pass = sent_ / header_.image_height, y = sent_ % header_.image_height;
    RunChain line;
    if (!lines_.read_line(first_band(pass) + y / header_.band_height, line)) {
      return Progress::damaged;
    }
    ++sent_;
    // The device may still be reading the pending lines, so those stay when older ones make room.
    held_.keep_newest(size_t(page_.pending()));
    page_.band(reinterpret_cast<const uint32_t*>(held_.add(line)), 1);
    return Progress::sent;
  }

  StoredRunLines& lines_;
  HeldRunLines& held_;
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
  // Run lines go out as stored only if the device has a format for them or late screening takes
  // them.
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
  if (page.header().run_length) return std::make_unique<LineSender>(lines_, page, held_);
  return std::make_unique<BandSender>(file_, lent_.emplace(file_), page);
}

}  // namespace rip
