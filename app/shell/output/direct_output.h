// The driver of the Single modes, in which a page goes to its device while the job waits.
#pragma once

#include "core/pagedev/output/output_device.h"

namespace rip {

DirectOutput* DirectOutputDriver();
bool direct_output_busy();
// Tells the device of the job's last direct page, if there was one.
void direct_output_end_job();
// For the program's end.
void AbortDirectOutput();

}  // namespace rip
