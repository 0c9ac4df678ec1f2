// Parameters that change how colours are converted say so here.
#pragma once

namespace rip {

// The colour chains are built anew before their next use, which clears it.
inline bool color_setup_changed = false;

}  // namespace rip
