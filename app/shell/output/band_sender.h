// Takes the bands of a page buffer to a device through the printer buffer, which is a ring of them.
#pragma once

#include "app/shell/output/device_page.h"
#include "core/pagedev/buffers/bands_ahead.h"
#include "core/pagedev/output/progress_dial.h"

namespace rip {

// Whether the numbers of a page that has come from a file agree with each other.
bool IsSoundRaster(const PageHeader& page);
// The page as its device gets it: without the bands that are trimmed off.
PageDescription TrimmedPage(const PageDescription& page);
// How many of its bands the printer buffer holds; two are needed.
size_t PrinterBufferBands(const PageHeader& page);

class BandSender {
 public:
  // Opens the page on the device.
  BandSender(PageBuffer& file, DevicePage& page);

  enum class Progress { sent, waiting, complete, damaged };
  // Sends one band, if the device has room for it.
  Progress step();

 private:
  BandsAhead file_;
  DevicePage& page_;
  const PageHeader& header_;  // as it leaves
  int64_t bands_;             // of one pass
  size_t buffers_, words_;
  int64_t sent_ = 0;
  size_t turn_ = 0;  // in the ring
  ProgressDial dial_;
};

}  // namespace rip
