// The date and time as the device mounted as %Calendar% has it.
#pragma once

#include <cstdint>

namespace rip {

struct CalendarTime {
  int32_t year = 1980;
  int32_t month = 1, day = 1;  // from 1
  int32_t hour = 0, minute = 0, second = 0;
  bool running = false;
};

// False with the error pending, configurationerror when there is no such device.
[[nodiscard]] bool calendar_get_time(CalendarTime& time);

}  // namespace rip
