// The dialogs of one separation style. Each is true when it was confirmed, and has changed its
// record only then.
#pragma once

#include "app/managers/separations_manager.h"

namespace rip {

// Asks for the name, colour space and output format; a copy keeps the last two.
bool RunNewStyleDialog(StyleSummary& wanted, const SeparationsDevice& device, bool is_copy);
bool RunEditStyleDialog(SeparationStyle& style, std::string_view device);

}  // namespace rip
