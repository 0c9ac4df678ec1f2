// Whether the transfer functions in force turn light into ink, as jobs for negative film do.
#pragma once

namespace rip {

inline bool transfer_is_inverted = false;

// Looks at them anew, before something covers the whole page. False after an error.
[[nodiscard]] bool detect_inverted_transfer();

}  // namespace rip
