// How a plug-in hands its table of configuration keys to the program: as one block that refers to
// itself only.
#pragma once

#include <cstddef>
#include <span>

#include "framework/plugin_records.h"

namespace rip::plugin {

size_t pfi_key_table_size(std::span<const ConfigKey> table);
// Fills as many bytes at `destination`, which need not be aligned.
void pfi_key_table_copy(void* destination, std::span<const ConfigKey> table);

}  // namespace rip::plugin
