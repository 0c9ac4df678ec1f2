// Going back to the settings that the program was delivered with.
#pragma once

namespace rip {

// Before the stores are loaded. An operator is asked about each; without one all are reset.
void RevertToFactoryDefaults();

}  // namespace rip
