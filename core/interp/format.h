// The core's own printf: the same in every locale, and with its own way to fill and to show reals.
//
// Reals always have the general form with six significant digits. Zeros fill before a sign or
// prefix
// ("%05d" of -42 gives "00-42"), and also on the right. Letters that are no conversion stay.
#pragma once

#include <cstdarg>
#include <string>

namespace rip {

__attribute__((format(printf, 1, 2))) std::string format_text(const char* format, ...);
std::string format_vtext(const char* format, va_list arguments);

}  // namespace rip
