// How often the progress device reports, in milliseconds.
#pragma once

#include <cstdint>

namespace rip {

int32_t progress_interval_get();
void progress_interval_set(int32_t interval);  // kept between 500 and 2000

}  // namespace rip
