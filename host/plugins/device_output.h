// Sends one page to an output device, band by band.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "host/plugins/device_plugin.h"

namespace rip {

class DeviceOutput {
 public:
  // Answered in place of a count; DevicePlugin::error_text says what is wrong.
  static constexpr int kDeviceError = -3;

  explicit DeviceOutput(DevicePlugin& plugin) : plugin_(plugin) {}

  // The page's description and configuration stay in place until the page is closed. At most
  // `buffer_count` bands are pending at a time. 0, or kDeviceError.
  int open(const PageHeader& page, int band_height, size_t buffer_count);

  // Hands over the next band, which stays in place while it is pending. Every band but the last has
  // the full height. Answers how many bands are pending, or kDeviceError.
  int band(const uint32_t* data, int lines);
  // Lets the device fetch all lines itself, in place of bands; false when it wants those. The page
  // is then pending until it has done so.
  bool offer(PageSourceBlock source, int64_t lines);
  // Gives the device time; the same answer.
  int poll();

  // Ends the page, once nothing is pending; with `failed` at any time, and the page is dropped.
  // 0, or kDeviceError.
  int close(bool failed);
  // The same for those who don't wait: the second is asked until it answers false.
  void begin_close(bool failed);
  bool closing();

  int bands_pending() const;  // whatever the device's status is

  // What the device reports, if anything, which is acknowledged by this.
  struct Status {
    int32_t word = 0;
    std::string text = {};
    bool in_vain = false;  // the page would come to the same again
  };
  Status take_status();
  // The program ends when the call fails.
  void require(Selector selector, const char* name, void* parameters = nullptr);

 private:
  int pending() const;

  DevicePlugin& plugin_;
  std::vector<const uint32_t*> buffers_;
  std::vector<int64_t> ends_;  // the line behind each buffer
  int64_t bands_ = 0;
  bool failed_ = false;
};

}  // namespace rip
