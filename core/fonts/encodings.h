// The encodings that every program finds in systemdict.
#pragma once

#include "core/interp/names.h"

namespace rip {

// Enters StandardEncoding and ISOLatin1Encoding in systemdict. False without memory.
[[nodiscard]] bool encodings_init();

// The glyph that StandardEncoding has for a code.
name_record* standard_encoding(uint8_t code);

}  // namespace rip
