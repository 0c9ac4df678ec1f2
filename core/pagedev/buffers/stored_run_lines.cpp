// Whole lines out of the reads of the device.
#include "core/pagedev/buffers/stored_run_lines.h"

#include <algorithm>

#include "core/devices/device_stubs.h"
#include "core/pagedev/buffers/page_buffer_device.h"

namespace rip {
namespace {

// Fetches lines through a mounted device and checks them before handing them on. open points the
// device at the files, checks the page and creates the checker, so it must succeed before
// read_line. Each read_line seeks to the band, lets read_blocks gather the blocks in the pool, and
// runs the checker over them with this sink, which drops the runs because only the verdict counts.
struct NoSink final : RunSink {
  void screen(int32_t) override {}
  void tint(int32_t, int32_t, uint16_t) override {}
  void color(int32_t, int32_t, const RunColor&, const uint16_t*) override {}
};

}  // namespace

StoredRunLines::~StoredRunLines() {
  if (handle_ >= 0) device_->type->close_file(device_, handle_);
}

bool StoredRunLines::control(int32_t code, void* argument) {
  return device_->type->ioctl(device_, handle_, code, argument) >= 0;
}

// Pages may be due before the device has been set up, and a job may have pointed it elsewhere.
bool StoredRunLines::open(std::string_view files, const std::string& name) {
  device_ = device_mount_own("tpRLERDWRDevice", run_buffer_device_type);
  const device_param below = string_param("IODevice", files);
  if (!device_ || device_->type->set_param(device_, &below) != ParamResult::accepted) return false;
  handle_ = device_->type->open_file(device_, name.c_str(), kOpenRead);
  const PageDescription* described = nullptr;
  if (handle_ < 0 || !control(pgb_ioctl_get_description, &described)) return false;
  const PageHeader& page = described->header;
  if (!page.run_length || !is_sound_run_page(page)) return false;
  checker_.emplace(page.image_width, page.raster_depth, run_color_channels(page));
  // The device gets this address once, and read_blocks changes the descriptor in place, so the
  // object must not move.
  return control(pgb_ioctl_set_scratch, &descriptor_) && control(pgb_ioctl_get_screens, &screens_);
}

bool StoredRunLines::read_blocks() {
  constexpr size_t kAtOnce = 16 * kRunBlockWords;
  // Starts at word 1, since link 0 ends a line. The limit keeps byte offsets within 32 bits.
  for (size_t place = 1; place + kAtOnce <= UINT32_MAX / 4; place += kAtOnce) {
    pool_.resize(std::max(pool_.size(), place + kAtOnce));
    // Growing may have moved the pool, so it is lent anew for each read; the links are offsets and
    // still hold.
    descriptor_ = {pool_, kAtOnce};
    auto* buffer = reinterpret_cast<uint8_t*>(&pool_[place]);
    if (device_->type->read_file(device_, handle_, buffer, kAtOnce * 4) < 0) return false;
    if (descriptor_.outcome == band_descriptor::kLineComplete) return true;
  }
  return false;
}

bool StoredRunLines::read_line(int64_t band, RunChain& line) {
  if (!device_->type->seek_file(device_, handle_, &band, Whence::start) || !read_blocks()) {
    return false;
  }
  // Byte offset 4 is word 1, where the first block was put.
  line = {pool_, 4};
  NoSink none;
  checker_->begin_line(none);
  const bool sound = line.for_blocks([&](uint32_t, std::span<const uint32_t> record) {
    return checker_->read_records(record.subspan(1));
  });
  report_lack_of_memory(*checker_);
  return sound;
}

}  // namespace rip
