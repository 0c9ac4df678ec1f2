// Sends one page to an output device.
#include "host/plugins/device_output.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "core/host_services.h"
#include "framework/control.h"
#include "platform/clock.h"

namespace rip {

// Devices report their troubles in the error word. A call that fails itself means that program and
// plug-in no longer understand each other.
void DeviceOutput::require(Selector selector, const char* name, void* parameters) {
  const int result = plugin_.call(selector, parameters);
  if (result == 0 || !host_services.fatal_exit) return;
  host_services.fatal_exit(1, std::string(name) + "() -> " + std::to_string(result) + "\n");
}

int DeviceOutput::open(const PageHeader& page, int band_height, size_t buffer_count) {
  DeviceCall& call = plugin_.call_block;
  buffers_.assign(buffer_count, nullptr);
  ends_.assign(buffer_count, 0);
  bands_ = 0;
  if (call.error) require(Selector::clear_error, "DEVCLEARERROR");
  call.lines_available = call.lines_taken = call.lines_done = call.stop_starts = call.busy = 0;
  call.buffers = buffers_.data();
  call.buffer_count = int64_t(buffer_count);
  call.band_height = band_height;
  call.page = &page;
  require(Selector::page_open, "DEVOPEN");
  return call.error ? kDeviceError : 0;
}

int DeviceOutput::bands_pending() const {
  const DeviceCall& call = plugin_.call_block;
  // Devices that work beside the program stay busy until the last line is out.
  if (call.lines_done >= call.lines_available) return call.busy ? 1 : 0;
  // From the newest back. Run lines are pending in their thousands.
  const auto ages = std::views::iota(size_t{0}, std::min(size_t(bands_), ends_.size()));
  auto is_pending = [&](size_t age) {
    return ends_[(size_t(bands_) - 1 - age) % ends_.size()] > call.lines_done;
  };
  return int(std::ranges::partition_point(ages, is_pending) - ages.begin());
}

int DeviceOutput::pending() const {
  return plugin_.call_block.error ? kDeviceError : bands_pending();
}

DeviceOutput::Status DeviceOutput::take_status() {
  if (!plugin_.call_block.error) return {};
  Status status = {int32_t(plugin_.call_block.error & 0xFFFF), plugin_.error_text(),
                   std::exchange(plugin_.call_block.in_vain, 0) != 0};
  require(Selector::clear_error, "DEVCLEARERROR");
  return status;
}

int DeviceOutput::band(const uint32_t* data, int lines) {
  DeviceCall& call = plugin_.call_block;
  const size_t place = size_t(bands_++) % buffers_.size();
  buffers_[place] = data;
  ends_[place] = call.lines_available += lines;
  BandBlock block = {data, lines, 1};
  require(Selector::page_band, "OUTPUT_BAND", &block);
  return pending();
}

bool DeviceOutput::offer(PageSourceBlock source, int64_t lines) {
  if (plugin_.call_block.error || !plugin_.supports(Selector::page_source) ||
      plugin_.call(Selector::page_source, &source) != 0) {
    return false;
  }
  bands_ = 1;
  ends_[0] = plugin_.call_block.lines_available = lines;
  return true;
}

int DeviceOutput::poll() {
  IdleBlock block = {plugin_.call_block.lines_done >= plugin_.call_block.lines_available};
  require(Selector::page_idle, "D_IDLE", &block);
  return pending();
}

void DeviceOutput::begin_close(bool failed) {
  failed_ = failed || plugin_.call_block.error;
  CloseBlock block = {failed_};
  require(Selector::page_close, "DEVCLOSE", &block);
}

bool DeviceOutput::closing() {
  FinishBlock finish = {.abort = failed_};
  if (plugin_.supports(Selector::page_finish)) {
    require(Selector::page_finish, "DEVWAITONCLOSE", &finish);
  }
  if (!finish.again) plugin_.call_block.page = nullptr;
  return finish.again;
}

int DeviceOutput::close(bool failed) {
  begin_close(failed);
  while (closing()) {
    // The rest of the program goes on while the device is at work.
    FcControlPoll(false, false);
    platform::sleep_milliseconds(1);
  }
  return plugin_.call_block.error ? kDeviceError : 0;
}

}  // namespace rip
