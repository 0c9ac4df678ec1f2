// The PostScript that defines a CFF font: a font of FontType 2, or a CIDFont for CIDInit.
#pragma once

#include "core/fonts/cff/cff_font.h"
#include "core/fonts/font_text.h"

namespace rip {

PsError write_type2_font(const cff_font& font, std::string_view name, FontText& text);
PsError write_cid_font(const cff_font& font, std::string_view name, FontText& text);

}  // namespace rip
