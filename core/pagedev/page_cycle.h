// How a page ends and the next one begins.
#pragma once

#include "core/interp/object.h"
#include "core/pagedev/device_transition.h"

namespace rip {

// How much the device insists on its page: the key Deactivate, or -1.
int32_t deactivate_value(const ps_object& device);
inline bool device_keeps_page(int32_t in_force, int32_t incoming) {
  return incoming >= 0 && incoming >= in_force;
}

// What a request of setpagedevice means for the page in progress.
enum class PageForRequest {
  ends,
  goes_on,     // with what has been painted
  next_plate,  // of a page that is being joined: it goes on, but for the plate in progress
};
PageForRequest page_for_request(const ps_object& request);
// Ends the page in progress before such a request changes its device.
[[nodiscard]] bool end_page_for_request(const ps_object& request);

// For a request that is passed over: the page is as BeginPage has left it. What that has painted
// stays, unless the job has gone on.
[[nodiscard]] bool return_to_begun_page();

// On a printer for both sides of the paper the next page shares no sheet with those before.
void begin_sheet();

// Erases the page: its display list starts anew, or, where marks must survive underneath, a fill in
// the erase colour covers it.
[[nodiscard]] bool erasepage_core(bool imposition, bool ended);

// Runs the device's EraseColor procedure and makes its colour the current display-list colour.
// `screen` becomes the one that its levels are of.
[[nodiscard]] bool erase_color_setup(int32_t& screen);

// At start-up: defines what the server calls when a job ends.
[[nodiscard]] bool page_cycle_init();

// Before a job, on the device of its page setup: any other BeginPage and EndPage are the job's own,
// and what they paint are its marks. Those of the page setup keep to the operators that they know.
[[nodiscard]] bool note_setup_procedures();
// Behind a job, which may have ended on the null device.
[[nodiscard]] bool return_to_page();
// The job's page device goes: EndPage is asked for the last time, and may want a sheet that is only
// half full.
[[nodiscard]] bool end_last_page();
// Until another device is installed nothing paints on a page, whatever state is restored, and what
// has been left unshown is dropped.
void leave_page_device();
// The page being recombined is complete, and the mark that is being prepared begins the next one.
[[nodiscard]] bool output_joined_page_before_mark();
// After initgraphics: the matrix and the clip that BeginPage has left for the page.
[[nodiscard]] bool go_to_begun_place();

}  // namespace rip
