// Which lines of a page a device that trims has to output: those from the first band with ink to
// the last one.
#pragma once

#include "core/pagedev/output/plates.h"

namespace rip {

// Tells the page output controller; before each render, also of a part of the page.
[[nodiscard]] bool announce_trim(const PagePlates& plates);

}  // namespace rip
