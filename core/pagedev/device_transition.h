// What it means for the page in progress that a graphics state of another device becomes current.
#pragma once

namespace rip {

struct gstate_record;

struct device_transition {
  bool to_page_device = false;      // the incoming state paints on a page
  bool page_device_active = false;  // one of the two does
  bool serials_differ = false;      // they belong to different installations of a device
  bool deactivate_is_minus_2 = false;
  bool keep_device = false;      // the page in progress goes on under the incoming state
  bool must_deactivate = false;  // the page in progress ends
};

inline device_transition deactivate_page_device(const gstate_record& /*current*/,
                                                const gstate_record& /*incoming*/) {
  return {};
}
[[nodiscard]] inline bool end_page_on_deactivation(const device_transition& /*transition*/) {
  return true;
}
[[nodiscard]] inline bool begin_page_after_device_change(const device_transition& /*transition*/) {
  return true;
}
// Installs the page device of a restored state again.
[[nodiscard]] inline bool page_device_reinstall(gstate_record& /*gstate*/) {
  return true;
}

}  // namespace rip
