// The table of configuration keys that a plug-in describes its record with, as the program keeps
// it.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "host/plugins/plugin.h"

namespace rip {

// Reads the block that a plug-in filled. The keys' texts stay in the block. False when an entry
// reaches outside the block or its value outside a record of `record_size` bytes.
bool read_config_keys(std::span<const char> block, size_t record_size,
                      std::vector<ConfigKey>& keys);

// A configuration record as its plug-in describes it. It can be moved, not copied: the keys refer
// to the table.
struct PluginConfig {
  PluginConfig() = default;
  PluginConfig(PluginConfig&&) = default;
  PluginConfig& operator=(PluginConfig&&) = default;

  std::vector<char> key_table;  // as the plug-in gave it
  std::vector<ConfigKey> keys;
  std::vector<uint32_t> values;  // the record itself, at first with the defaults
};

// Nothing when the plug-in has no such record, or its description makes no sense.
using PluginCall = std::function<int16_t(Selector selector, void* parameters)>;
std::optional<PluginConfig> fetch_plugin_config(const PluginCall& call, int64_t config_class,
                                                int64_t type);

// One key's value in two records of the same table.
bool same_config_value(const ConfigKey& key, std::span<const uint32_t> a,
                       std::span<const uint32_t> b);
void copy_config_value(const ConfigKey& key, std::span<const uint32_t> from,
                       std::span<uint32_t> to);

}  // namespace rip
