// The page device: what the dictionary of setpagedevice says about the raster and its pages, and
// how a page ends and the next one begins.
//
// Finished bands leave through the device mounted as "pagebuffer". For every page it is told the
// raster with set_param (BandWidth in bits, BandHeight, ImageWidth, ImageHeight, NumChannels,
// NumColorants, Colorant, ...), then for each separation open_file (flags 0x32), seek_file to a
// band number, write_file with the whole band, and close_file. Bands that nothing has marked may be
// left out; they are paper. A call that fails says in last_error what to do about it.
#pragma once

#include <cstdint>

#include "core/interp/object.h"

namespace rip {

struct gstate_record;

// last_error of "pagebuffer", beyond the common ones.
enum PageOutputError : int32_t {
  kOutputRestartSeparation = 8,
  kOutputRetryCall = 9,
  kOutputPageFinished = 10,
  kOutputBandStore = 11,
};

enum class RasterDepth : int32_t { one_bit = 2, eight_bits = 256, ten_bits = 1024 };

// What is true of the current device as a whole. The graphics state holds the rest.
struct page_device_state {
  double resolution_x = 72;  // pixels an inch
  double resolution_y = 72;
  bool trim_page = false;
  bool imposition = false;
  int32_t job_number = -1;  // -1: that of the running job
  bool mirror_print = false;
  bool insert_sheet = false;  // pages without a raster
  bool run_length = false;    // pages leave as lines of runs instead of bands of pixels
  bool run_line_output = true;
  int32_t resampling_factor = 1;  // band heights are multiples of it
  bool keep_page = false;         // the request in progress does not end the page
  int32_t page_count = 0;         // shown on this device; given to BeginPage and EndPage
};
extern page_device_state page_device;

// Reads the page device dictionary of the graphics state. `reset` when a restored state brings
// back its device, `new_device` when the colorants are to be set up anew.
[[nodiscard]] bool page_device_apply(bool reset, bool new_device, gstate_record& gstate);

bool in_erasepage();       // the erase fill is being painted
bool in_page_procedure();  // a finished page is on its way out

}  // namespace rip
