// Dates as programs read them.
#include "core/system/date_text.h"

#include <cstdio>

namespace rip {
namespace {

// The short names are their first three letters.
constexpr const char* kDays[] = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                 "Thursday", "Friday", "Saturday"};
// Indexed by month - 1, as `month` counts from 1: December is 12 and stands at 11.
constexpr const char* kMonths[] = {"January",   "February", "March",    "April",
                                   "May",       "June",     "July",     "August",
                                   "September", "October",  "November", "December"};

}  // namespace

// `weekday` must be 0 to 6 with Sunday as 0, and `month` 1 to 12: both index the tables unchecked.
std::string date_text(const platform::LocalTime& time) {
  char text[64];
  // `%2d` pads the day with a blank, so the 5th gives "Dec  5" and the length stays the same.
  std::snprintf(text, sizeof text, "%.3s %.3s %2d %02d:%02d:%02d %04d", kDays[time.weekday],
                kMonths[time.month - 1], time.day, time.hour, time.minute, time.second, time.year);
  return text;
}

std::string long_date_text(const platform::LocalTime& time) {
  char text[96];
  std::snprintf(text, sizeof text, "%s, %s %d, %d %02d:%02d:%02d", kDays[time.weekday],
                kMonths[time.month - 1], time.day, time.year, time.hour, time.minute, time.second);
  return text;
}

}  // namespace rip
