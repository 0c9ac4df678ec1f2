// The devices without which the server can run no job. What is done to a device is no part of a
// save, so one job that took such a device away would make all that follow it fail.
#pragma once

namespace rip {

// From now on they can be neither dismounted, switched off nor led elsewhere.
void ProtectServerDevices();
// Their flags are as they were before.
void ReleaseServerDevices();

}  // namespace rip
