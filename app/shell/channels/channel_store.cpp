// The list of channels in its file.
#include "app/shell/channels/channel_store.h"

#include "app/managers/page_setup_manager.h"
#include "app/managers/plugin_values.h"
#include "app/shell/product.h"

namespace rip {
namespace {

constexpr const char* kFile = "ConfigDIR/Inputs";
constexpr const char* kParameters = "InputChannelParameters";

struct Entry {
  ConfigText<52> device;
  ConfigName channel_class, page_setup;
  ConfigFlag enable;
  std::vector<uint32_t> parameters = {};
};

// A class that is unknown is reported when its channel is made.
FwCfgResult read_parameters(const FwCfgNode& members, void* data) {
  Entry& entry = *static_cast<Entry*>(data);
  const InputChannelClass* channel_class = FindChannelClass(entry.channel_class);
  if (!channel_class) return FwCfgResult::ok;
  entry.parameters = channel_class->channel_config.values;
  const FwCfgResult result =
      ReadPluginValues(members, kParameters, channel_class->channel_config.keys, entry.parameters);
  return result == FwCfgResult::key_missing ? FwCfgResult::ok : result;
}

void write_parameters(FwCfgNode& members, const void* data) {
  const Entry& entry = *static_cast<const Entry*>(data);
  WritePluginValues(members, kParameters,
                    FindChannelClass(entry.channel_class)->channel_config.keys, entry.parameters);
}

constexpr ConfigKey kKeys[] = {
    RIP_KEY(Entry, device, "/Device"),
    RIP_KEY(Entry, channel_class, "/ChannelClass"),
    RIP_KEY(Entry, page_setup, "/PageSetup"),
    RIP_KEY(Entry, enable, "/Enable"),
};
constexpr FwCfgSubRecord kParts[] = {{.read = read_parameters, .write = write_parameters}};
constexpr FwCfgRecordDescriptor kEntryRecord = {"InputChannels", kKeys, kParts};
constexpr const FwCfgRecordDescriptor& kListRecord = kConfigList<Entry, kEntryRecord>;

std::vector<InputChannelSettings> channels_of(const std::vector<Entry>& entries) {
  std::vector<InputChannelSettings> list;
  for (const Entry& entry : entries) {
    const std::string name = ChannelDisplayName(entry.device);
    if (HasNoInputPluginPrefix(entry.device) || name.empty()) continue;
    list.push_back({name, entry.channel_class, entry.page_setup, entry.enable, entry.parameters});
  }
  return list;
}

std::vector<InputChannelSettings> built_in_list() {
  std::vector<InputChannelSettings> list;
  auto add = [&](const char* channel_class, const std::string& name) {
    if (FindChannelClass(channel_class))
      list.push_back({name, channel_class, GetDefaultPageSetup()});
  };
  add("SpoolFolder", translated("SpoolFolder"));
  add("AppleTalk", GetProductName());
  return list;
}

}  // namespace

std::vector<InputChannelSettings> ReadChannelList(bool& is_current) {
  std::vector<Entry> entries;
  const SettingsLevel level =
      LoadWithFallBack(SettingsLevel::current, kFile, kListRecord, entries,
                       "while loading %(built in%|factory settings%|current%) input channel list");
  is_current = level == SettingsLevel::current;
  return level == SettingsLevel::built_in ? built_in_list() : channels_of(entries);
}

void WriteChannelList(const std::vector<InputChannelSettings>& list) {
  std::vector<Entry> entries;
  for (const InputChannelSettings& one : list) {
    entries.push_back({ChannelDeviceName(one.name), one.channel_class, one.page_setup, one.enable,
                       one.parameters});
  }
  SaveSettings(kFile, kListRecord, &entries, "while saving current input channel list");
}

FwCfgResult ReadChannelTree(const FwCfgNode& root, std::vector<InputChannelSettings>& list) {
  std::vector<Entry> entries;
  const FwCfgResult result = ReadConfigTree(root, kListRecord, &entries);
  list = channels_of(entries);
  return result;
}

}  // namespace rip
