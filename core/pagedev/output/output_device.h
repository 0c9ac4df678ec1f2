// Output devices: what pages are rendered for, and how they take pages that don't go to disk first.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "framework/plugin_records.h"

namespace rip {

class PageBuffer;
struct PageDescription;
struct rle_screen_record;

// A device as the operator has set it up.
struct OutputDevice {
  std::string type;
  std::string plugin;
  std::string address;
  std::span<const ConfigKey> keys = {};   // of the plug-in's configuration record
  std::span<const uint32_t> values = {};  // the record itself
  bool is_preview = false;                // a window
  bool is_x_fed = false;                  // a drum: its media moves along the lines
  bool paints_to_disk = false;            // it can't wait for bands that are still rendered
  bool takes_runs = false;                // else it gets a run-length page as a raster
};

// What a device answers in place of a number of bands.
enum OutputResult : int {
  kOutputFailed = -1,
  kOutputInterrupted = -2,
  kOutputDeviceError = -3,  // the device has a message, and the band is still to be taken
  kOutputPaintToDisk = -4,  // the page is to be complete before it comes
  kOutputSendAgain = -5,
  kOutputJobError = -6,
};

// A device at work on one page. All but `close` answer how many bands are pending.
class DirectOutput {
 public:
  virtual ~DirectOutput() = default;

  struct Opening {
    bool again;      // the device has asked for the page once more
    size_t buffers;  // so many bands or lines may be pending
    const rle_screen_record* screens;
  };
  virtual int open(const PageDescription& page, const Opening& how) = 0;
  // In place of all other calls, for a page that must be expanded or screened on its way: 0 once it
  // is out.
  virtual int output_page(PageBuffer& file) = 0;
  // The data stays in place while it is pending. A run line comes as its first RunBlock.
  virtual int band(const uint8_t* data, int lines) = 0;
  virtual int poll() = 0;
  virtual int close(bool failed) = 0;
  // What is wrong, and the device's number for it.
  virtual std::string message(int& status) = 0;
};

}  // namespace rip
