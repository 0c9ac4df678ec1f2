// The values of a plug-in's own keys within the program's records.
#include "app/managers/plugin_values.h"

#include <string>

namespace rip {

void WritePluginValues(FwCfgNode& members, std::string_view name, std::span<const ConfigKey> keys,
                       std::span<const uint32_t> values) {
  FwCfgNode& record = FwCfgNodeAdd(members, name, FwCfgNode());
  if (!values.empty()) FwCfgWriteKeys(record, keys, values.data());
}

FwCfgResult ReadPluginValues(const FwCfgNode& members, std::string_view name,
                             std::span<const ConfigKey> keys, std::span<uint32_t> values) {
  const FwCfgNode* record = FwCfgNodeFind(members, name);
  if (keys.empty()) return FwCfgResult::ok;
  if (!record || record->count() == 0) return FwCfgResult::key_missing;
  FwCfgResult worst = FwCfgResult::ok;
  for (const ConfigKey& key : keys) {
    FwCfgResult result = FwCfgReadKeys(*record, {&key, 1}, values.data());
    bool milder = result == FwCfgResult::key_missing && worst != FwCfgResult::ok;
    if (result != FwCfgResult::ok && !milder) worst = result;
  }
  return worst;
}

void WritePluginPostScript(FwCfgNode& members, std::span<const ConfigKey> keys,
                           std::span<const uint32_t> values) {
  FwCfgNode& record = FwCfgNodeAdd(members, "OutputDevicePostscript", FwCfgNode());
  for (size_t row = 0; row < keys.size() && !values.empty(); ++row) {
    ConfigKey key = keys[row];
    if (key.kind != ConfigKind::text || !(key.flags & kConfigPostScript)) continue;
    const std::string name = "/Row" + std::to_string(row);
    if (std::string_view(key.key).size() < 2) key.key = name.c_str();
    FwCfgWriteKeys(record, {&key, 1}, values.data());
    FwCfgNode& value = record.members.back();
    if (value.text.empty()) value = FwCfgNode(FwCfgNode::Type::name, "NULL");
  }
}

void WriteMediaSelectionKeys(FwCfgNode& members, std::span<const ConfigKey> keys,
                             std::span<const uint32_t> values) {
  FwCfgNode& record = FwCfgNodeAdd(members, "ExtraMediaSelectionKeys", FwCfgNode());
  auto write = [&](const char* name, uint32_t flag) {
    std::vector<ConfigKey> chosen(keys.begin(), keys.end());
    std::erase_if(chosen, [&](const ConfigKey& key) { return !(key.flags & flag); });
    if (!chosen.empty()) WritePluginValues(record, name, chosen, values);
  };
  write("InputAttributes", kConfigInputAttribute);
  write("OutputAttributes", kConfigOutputAttribute);
}

}  // namespace rip
