// What becomes of a painted page buffer that is complete: it gets its lasting name.
#pragma once

#include <string>

#include "core/devices/device.h"
#include "core/pagedev/buffers/page_description.h"

namespace rip {

// Both answer false when the file can't get its name; nothing else has happened then.

// Gives it the next free number of the output queue.
[[nodiscard]] bool queue_page(device_entry* device, const std::string& painted,
                              const PageDescription& page, bool reverse_order);

// Leaves it to whoever has asked for files: named after the job, or after its numbers.
[[nodiscard]] bool redirect_page(device_entry* device, const std::string& painted,
                                 const PageDescription& page, bool job_name, int32_t separation);

}  // namespace rip
