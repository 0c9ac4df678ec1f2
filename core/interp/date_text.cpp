// Dates as programs read them.
#include "core/interp/date_text.h"

#include <cstdio>

namespace rip {

std::string date_text(const platform::LocalTime& time) {
  static constexpr const char* kDays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
  static constexpr const char* kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                            "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  char text[64];
  // Weekdays count from 0 for Sunday but months from 1, so month 12 takes kMonths[11]. A day below
  // 10 is padded with a blank, the parts of the time with zeros.
  std::snprintf(text, sizeof text, "%s %s %2d %02d:%02d:%02d %04d", kDays[time.weekday],
                kMonths[time.month - 1], time.day, time.hour, time.minute, time.second, time.year);
  return text;
}

}  // namespace rip
