// The encodings that come with the program.
#pragma once

#include <span>

#include "core/interp/names.h"

namespace rip {

// Enters StandardEncoding and ISOLatin1Encoding in systemdict, and the others in internaldict, for
// the boot files to make resources of. False without memory.
[[nodiscard]] bool encodings_init();

// The glyph that an encoding has for a code.
name_record* standard_encoding(uint8_t code);
std::string_view mac_roman_encoding(uint8_t code);
std::string_view win_ansi_encoding(uint8_t code);

// The 258 that a TrueType font names by number.
std::span<const std::string_view> macintosh_glyph_names();

}  // namespace rip
