// The values of a plug-in's own keys within the program's records.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "framework/config/config_records.h"
#include "host/plugins/config_keys.h"

namespace rip {

// The record's name for those of an output device.
constexpr const char* kPluginRecord = "OutputDeviceParameters";

// Adds them to `members` as a record of that name.
void WritePluginValues(FwCfgNode& members, std::string_view name, std::span<const ConfigKey> keys,
                       std::span<const uint32_t> values);
// `values` comes with the defaults, which stay for keys that are missing or wrong. The answer is
// what was wrong with the last such key; a wrong one counts before a missing one.
FwCfgResult ReadPluginValues(const FwCfgNode& members, std::string_view name,
                             std::span<const ConfigKey> keys, std::span<uint32_t> values);

// Those that are PostScript, and those that select media, for the procedures that set up a job.
void WritePluginPostScript(FwCfgNode& members, std::span<const ConfigKey> keys,
                           std::span<const uint32_t> values);
void WriteMediaSelectionKeys(FwCfgNode& members, std::span<const ConfigKey> keys,
                             std::span<const uint32_t> values);

}  // namespace rip
