// How one screen is told to whoever screens runs: to an accelerator or the screening manager as
// bitmaps of its levels, to "screeninfo" as the order of its pixels.
#pragma once

#include "core/devices/device.h"
#include "core/halftone/halftone_table.h"

namespace rip {

// A form at its phase, for one channel of a plate.
struct RunScreen {
  form_ptr form;
  screen_description description = {};
  cell_point origin = {};  // where the cell's place (0, 0) lies on the page
  int32_t id = 0;
  int32_t channel = 0;
  uint64_t fingerprint = 0;  // equal for all that paint the same, in whichever job
  int32_t index = -1;        // in its runs
};

// Both are null after VMerror. The second paints ink from the middle tone on, and is for runs that
// have no screen.
RunScreen run_screen_of(int32_t screen, const screen_entry& entry, int32_t channel);
RunScreen plain_run_screen(int32_t channel);

// Only the last leaves an error pending.
enum class ScreenSent { done, no_room, failed };
[[nodiscard]] ScreenSent rle_screen_send(device_entry* receiver, const RunScreen& screen, int bits,
                                         bool is_default);

// Both are false after the device's error.
[[nodiscard]] bool rle_screens_clear_device(device_entry* receiver, int bits);
// `by_name` leaves its order out.
[[nodiscard]] bool rle_screen_declare(device_entry* info, const RunScreen& screen, bool is_default,
                                      bool by_name);

}  // namespace rip
