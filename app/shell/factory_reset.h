// Going back to the settings that the program was delivered with.
#pragma once

namespace rip {

// Before the stores are loaded. An operator is asked about each; without one, page setups, styles,
// cassettes and calibrations stay.
void RevertToFactoryDefaults();

}  // namespace rip
