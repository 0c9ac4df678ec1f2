// What statusdict's operators keep for the life of the process. Most of it is only reported back.
#pragma once

#include <cstdint>
#include <vector>

namespace rip {

// Both kinds of use of a serial channel have settings of their own.
struct serial_settings {
  int32_t baud;
  int32_t options;
};

struct status_settings_record {
  int32_t blink = 1;
  int32_t job_counter = 1;
  bool do_system_start = true;
  serial_settings batch[2] = {{9600, 0}, {9600, 0}};  // channels A and B
  serial_settings interactive[2] = {{0, 3}, {9600, 0}};
  bool page_stack_order = true;
  int32_t manual_feed_timeout = 60;
  std::vector<uint8_t> idle_fonts;  // empty: the built-in list
  int32_t user_disk_percent = 75;
  int32_t hardware_io_mode = 0;
  int32_t software_io_mode = 0;
  int32_t page_type = 0;
  bool do_start_page = false;
  int32_t margins[2] = {0, 0};
  bool serial_configuration = false;
  int32_t switch_setting = 0;
};

extern status_settings_record status_settings;

}  // namespace rip
