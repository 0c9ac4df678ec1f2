// Sends one page to an output device.
#include "host/plugins/device_output.h"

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
  bands_ = 0;
  if (call.error) require(Selector::clear_error, "DEVCLEARERROR");
  call.lines_available = call.lines_taken = call.lines_done = 0;
  call.buffers = buffers_.data();
  call.buffer_count = int64_t(buffer_count);
  call.band_height = band_height;
  call.page = &page;
  require(Selector::page_open, "DEVOPEN");
  return call.error ? kDeviceError : 0;
}

int DeviceOutput::pending() const {
  const DeviceCall& call = plugin_.call_block;
  if (call.error) return kDeviceError;
  // Devices that work beside the program stay busy until the last line is out.
  if (call.lines_done >= call.lines_available) return call.busy ? 1 : 0;
  return int(bands_ - call.lines_done / call.band_height);
}

int DeviceOutput::band(const uint32_t* data, int lines) {
  DeviceCall& call = plugin_.call_block;
  buffers_[size_t(bands_++) % buffers_.size()] = data;
  call.lines_available += lines;
  BandBlock block = {data, lines, 1};
  require(Selector::page_band, "OUTPUT_BAND", &block);
  return pending();
}

int DeviceOutput::poll() {
  IdleBlock block = {plugin_.call_block.lines_done >= plugin_.call_block.lines_available};
  require(Selector::page_idle, "D_IDLE", &block);
  return pending();
}

int DeviceOutput::close(bool failed) {
  DeviceCall& call = plugin_.call_block;
  CloseBlock block = {failed || call.error};
  require(Selector::page_close, "DEVCLOSE", &block);
  for (bool again = plugin_.supports(Selector::page_finish); again;) {
    FinishBlock finish = {.abort = block.failed};
    require(Selector::page_finish, "DEVWAITONCLOSE", &finish);
    again = finish.again;
    // The rest of the program goes on while the device is at work.
    if (again) FcControlPoll(false, false);
    if (again) platform::sleep_milliseconds(1);
  }
  call.page = nullptr;
  return call.error ? kDeviceError : 0;
}

}  // namespace rip
