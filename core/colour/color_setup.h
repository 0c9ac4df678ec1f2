// Parameters that change how colours are converted say so here.
#pragma once

namespace rip {

// The colour chains are built anew before their next use, which clears it.
inline bool color_setup_changed = false;

// What a colour of /All paints on the page device.
enum class AllPaints { every_colorant, black, cmyk };
inline AllPaints convert_all_separation = AllPaints::every_colorant;

}  // namespace rip
