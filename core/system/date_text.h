// Dates as programs read them.
#pragma once

#include <string>

#include "platform/clock.h"

namespace rip {

// "Sat Dec 26 09:05:00 2026", always 24 characters.
std::string date_text(const platform::LocalTime& time);
// "Saturday, December 26, 2026 09:05:00"
std::string long_date_text(const platform::LocalTime& time);

}  // namespace rip
