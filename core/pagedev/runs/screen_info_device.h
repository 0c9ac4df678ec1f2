// The device "screeninfo", which is told the screens of a run-length page before it is painted.
// The page output controller takes them from there.
#pragma once

#include "core/pagedev/buffers/rle_screen_store.h"

namespace rip {

extern device_type screen_info_device_type;  // 14

// Mounts it when it isn't there. Null after an error.
[[nodiscard]] device_entry* screen_info_device();

const RleScreenList& declared_rle_screens();

// The two orders of the screen whose description is written meanwhile, and the counts of a
// threshold screen. They don't go with it, since a job can write to the device too.
class LentScreenOrders {
 public:
  LentScreenOrders(std::span<const uint16_t> orders, std::span<const uint32_t> paper_pixels);
  ~LentScreenOrders();
  LentScreenOrders(const LentScreenOrders&) = delete;
  LentScreenOrders& operator=(const LentScreenOrders&) = delete;
};

}  // namespace rip
