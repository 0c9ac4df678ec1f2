// Filters that a device type implements. PostScript gives them a name; from then on `filter` finds
// them before the built-in ones.
#pragma once

#include "core/devices/device.h"
#include "core/devices/filters/filter.h"

namespace rip {

// Stands in for a mounted device when the type's methods are called for one filter, which this flag
// among those of the device tells.
constexpr uint32_t kDeviceIsFilter = 0x100;
struct filter_channel : device_entry {
  file_record* record;
};

// Fills `entry` for a registered name and gives the channel of the new filter. Null when there is
// none; `error` is set when it could not be had. Those registered for device type 128 are for the
// program itself and not for `filter`.
[[nodiscard]] filter_channel* external_filter_find(std::string_view name, bool for_job,
                                                   filter_table_entry& entry, PsError& error);
void external_filter_release(filter_channel* channel);

// What device types use to reach the file below the filter. They answer null and -1 on failure.
const uint8_t* channel_read_buffer(filter_channel* channel, int32_t* count);
int32_t channel_unread(filter_channel* channel, int32_t count);
int32_t channel_write(filter_channel* channel, const uint8_t* bytes, int32_t count);
int32_t channel_seek(filter_channel* channel, int64_t position);

}  // namespace rip
