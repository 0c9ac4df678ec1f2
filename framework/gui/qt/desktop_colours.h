// The colours of a desktop that is built on GTK.
#pragma once

namespace rip {

// Before version 6.5 Qt takes such a desktop's font and file chooser but keeps its own light
// colours.
void take_desktop_colours();

}  // namespace rip
