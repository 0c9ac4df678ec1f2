// Joins calibration to the shell and the managers.
#pragma once

namespace rip {

// After the devices and their styles, and before page setups are checked.
void StartCalibration();

}  // namespace rip
