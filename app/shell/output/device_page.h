// A page on its device, from opening to closing: hands over its bands, makes sense of the device's
// statuses, and accounts for the media. Queued pages, direct ones and feeds all go through this.
#pragma once

#include <optional>

#include "app/managers/output_devices.h"
#include "core/pagedev/buffers/page_description.h"
#include "host/plugins/device_output.h"

namespace rip {

// What the statuses so far mean for the page.
struct PageVerdict {
  bool failed = false;
  bool over = false;                 // else a page that has failed waits for the end of the trouble
  bool hold = false;                 // trying it again is no use
  bool disable = false;              // somebody must look at the device
  bool in_vain = false;              // nor is it later, whatever becomes of the device
  DeviceOutput::Status status = {};  // the last that had a class
};
PageVerdict VerdictOn(DeviceOutput::Status status);

class DevicePage {
 public:
  // The device has a plug-in.
  DevicePage(OutputDeviceRecord& device, const PageDescription& page);
  ~DevicePage();
  DevicePage(const DevicePage&) = delete;
  DevicePage& operator=(const DevicePage&) = delete;

  // Has the media fed or cut as is due. False, with a verdict, when the page can't go on it.
  bool prepare_media();
  // With run lines a buffer is a line. The screens stay until the page is closed.
  void open(size_t buffers, const rle_screen_record* screens = nullptr);
  // Whether the device fetches the whole page itself. The source stays until the page is closed.
  bool offer(const PageSourceBlock& source);
  // It stays in place while it is pending.
  void band(const uint32_t* data, int lines);
  void idle();
  void begin_close();
  bool closing();  // asked until it answers false
  // After the page's end: the cuts and feeds that follow it.
  void finish_media();
  void fail() { verdict_.failed = verdict_.over = true; }

  const PageDescription& page() const { return page_; }
  const PageHeader& header() const { return page_.header; }
  const PageVerdict& verdict() const { return verdict_; }
  int pending() const { return output_.bands_pending(); }
  int64_t lines_done() const { return plugin_.call_block.lines_done; }
  int64_t lines_pending() const { return plugin_.call_block.lines_available - lines_done(); }
  // A folder or a printer may come back, while on film each try would cost.
  bool may_be_repeated() const {
    const DeviceConfig& config = device_.config();
    return DeviceMakesFiles(config) || (config.flags & kDeviceHasNoCassettes);
  }
  int passes() const { return header().interleaving_style == 4 ? header().num_channels : 1; }

 private:
  bool has_roll() const;
  void take_status();
  void account_media(bool at_end);
  void check_stop_starts();

  OutputDeviceRecord& device_;
  DevicePlugin& plugin_;
  PageDescription page_;
  DeviceOutput output_;
  PageVerdict verdict_;
  bool is_feed_ = true;       // until the media has been prepared for it
  int64_t last_trouble_ = 0;  // by the timers' clock, as the next two
  int64_t last_idle_ = 0;
  int64_t last_account_ = 0;
  double accounted_ = 0;  // inches
};

// The calls after a job's last page.
class DeviceJobEnd {
 public:
  // The page tells a device which job is meant, where several are open.
  explicit DeviceJobEnd(std::string_view device, const PageHeader* last_page = nullptr);
  ~DeviceJobEnd();
  DeviceJobEnd(const DeviceJobEnd&) = delete;
  DeviceJobEnd& operator=(const DeviceJobEnd&) = delete;

  bool going_on();  // asked until it answers false

 private:
  DevicePlugin* plugin_ = nullptr;  // null when there is nothing left to do
};

// The resolution and exposure of the last page, if that went to this device.
const PageHeader* LastPageOn(std::string_view device);

}  // namespace rip
