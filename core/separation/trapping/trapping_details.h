// What the page device dictionary says about trapping.
#pragma once

namespace rip {

struct colorant_set;
struct ps_object;

struct trapping_details {
  bool wanted = false;
  bool suppresses_small_text = false;
  float small_text = 12;  // points
};

[[nodiscard]] bool read_trapping_details(const ps_object& page_device, trapping_details& details);
// The inks of a new set.
[[nodiscard]] bool read_colorant_details(const ps_object& page_device, colorant_set& set);

}  // namespace rip
