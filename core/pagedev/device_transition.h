// What it means for the page in progress that a graphics state of another device becomes current.
#pragma once

namespace rip {

struct gstate_record;

struct device_transition {
  bool to_page_device = false;    // the incoming state paints on a page
  bool serials_differ = false;    // the two belong to different installations of a device
  bool no_auto_showpage = false;  // the incoming device does not want the old page shown by itself
  bool keep_device = false;       // the page in progress goes on under the incoming state
  bool must_deactivate = false;   // the page in progress ends
  bool shows_plate = false;       // only its plate in progress does, of those that are being joined

  bool ends_something() const { return serials_differ || shows_plate; }
};

device_transition deactivate_page_device(const gstate_record& incoming);
[[nodiscard]] bool end_page_on_deactivation(const device_transition& transition);
[[nodiscard]] bool begin_page_after_device_change(const device_transition& transition);
// Installs the page device of a restored state again: its raster, an empty page, its parameters.
[[nodiscard]] bool page_device_reinstall(gstate_record& gstate);

}  // namespace rip
