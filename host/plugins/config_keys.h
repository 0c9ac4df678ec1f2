// The table of configuration keys that a plug-in describes its record with, as the program keeps
// it.
#pragma once

#include <span>
#include <vector>

#include "framework/plugin_records.h"

namespace rip {

// Reads the block that a plug-in filled. The keys' texts stay in the block. False when an entry
// reaches outside the block or its value outside a record of `record_size` bytes.
bool read_config_keys(std::span<const char> block, size_t record_size,
                      std::vector<ConfigKey>& keys);

}  // namespace rip
