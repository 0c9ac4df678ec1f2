// The numbers of jobs, which go on from one run to the next.
#pragma once

#include <cstdint>

namespace rip {

// The first of a run is 0: the boot job's.
int32_t next_job_number();
int32_t PeekNextJobNumber();
// No number below this one is given out again.
void ReserveJobNumbers(int32_t first_free);
void SaveJobNumbers();

}  // namespace rip
