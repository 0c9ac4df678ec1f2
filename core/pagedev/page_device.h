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

// last_error of "pagebuffer", beyond the common ones.
enum PageOutputError : int32_t {
  kOutputRestartSeparation = 8,
  kOutputRetryCall = 9,
  kOutputPageFinished = 10,
  kOutputBandStore = 11,
};

// What is true of the current device as a whole, beside core/graphics/page_frame.h. The graphics
// state holds the rest.
struct page_device_state {
  bool trim_page = false;
  int32_t job_number = -1;     // -1: that of the running job
  bool insert_sheet = false;   // pages without a raster
  bool keep_page = false;      // the request in progress does not end the page
  bool page_stays = false;     // copypage: what is output now will be painted on
  int32_t page_count = 0;      // shown on this device; given to BeginPage and EndPage
  int32_t pages_rendered = 0;  // of the job; the page output controller's PageNumber
};
extern page_device_state page_device;

// At start-up, after the graphics state: no device, no page.
void page_device_init();
void page_device_shutdown();

// Reads the page device dictionary of the current graphics state and sets up what it says; with
// `new_colorants` the colorants as well.
[[nodiscard]] bool page_device_apply(bool new_colorants);

// Page numbers start from 1 with every job. A page that is left out takes one, too, so that each
// has the same whichever others go out.
int32_t next_page_number();
int32_t page_job_number();

bool in_setpagedevice();   // a request is in progress
bool in_page_procedure();  // a finished page is on its way out

}  // namespace rip
