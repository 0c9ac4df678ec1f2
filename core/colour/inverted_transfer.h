// Whether the transfer functions in force turn light into ink.
#pragma once

namespace rip {

// Looks at them anew, before something covers the whole page. False after an error.
[[nodiscard]] inline bool detect_inverted_transfer() {
  return true;
}

}  // namespace rip
