// The list of channels in its file.
#include "app/shell/channels/channel_store.h"

#include <algorithm>

#include "app/managers/page_setup_manager.h"
#include "app/managers/plugin_values.h"
#include "app/shell/alerts.h"
#include "app/shell/product.h"
#include "app/shell/settings_files.h"

namespace rip {
namespace {

// Turns the channel list's configuration tree into settings, and settings back into a tree. Each
// member passes through an Entry: a table reads its fixed keys, and then its class, which has to
// be known by then, tells how to read the plug-in's parameters. Members that can't be used are set
// aside as they stand and added again on saving, so a channel whose plug-in is absent for one run
// isn't lost. Reading has to come before writing, which relies on what was set aside.
constexpr const char* kFile = "ConfigDIR/Inputs";
constexpr const char* kParameters = "InputChannelParameters";

// The device is kept here in its quoted form; 52 leaves room for the 51 characters that
// ChannelDeviceName allows.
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
  // Starting from the class's defaults gives a value to each key that the file leaves out. A
  // member with no parameters at all is therefore no error either.
  entry.parameters = channel_class->channel_config.values;
  const FwCfgResult result =
      ReadPluginValues(members, kParameters, channel_class->channel_config.keys, entry.parameters);
  return result == FwCfgResult::key_missing ? FwCfgResult::ok : result;
}

// The class has to exist here. It does for channels of the list, since make_channel refuses an
// unknown class.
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

// Those that this run can't use. They take no jobs, and stay in the file as they are.
std::vector<FwCfgNode> unusable;

// The fixed keys go first, because read_parameters looks up the class by the name that they
// supply. A failure is reported here, and the caller then sets the member aside.
bool read_entry(const FwCfgNode& member, Entry& entry) {
  FwCfgResult result =
      member.is_container() ? FwCfgReadKeys(member, kKeys, &entry) : FwCfgResult::wrong_type;
  if (result == FwCfgResult::ok) result = read_parameters(member, &entry);
  if (result == FwCfgResult::ok) return true;
  ReportConfigFileError(
      kToBoth, int32_t(result),
      message_text("while loading input channel %s: it takes no jobs", entry.device));
  return false;
}

std::vector<InputChannelSettings> built_in_list() {
  std::vector<InputChannelSettings> list;
  auto add = [&](const char* channel_class, const std::string& name) {
    // A class whose plug-in isn't there gets no channel, so the list may be empty.
    if (FindChannelClass(channel_class))
      list.push_back({name, channel_class, GetDefaultPageSetup()});
  };
  add("SpoolFolder", translated("SpoolFolder"));
  add("AppleTalk", GetProductName());
  return list;
}

}  // namespace

FwCfgResult ReadChannelTree(const FwCfgNode& root, std::vector<InputChannelSettings>& list) {
  const FwCfgNode* members = FwCfgNodeFind(root, kEntryRecord.name);
  if (!members || members->type != FwCfgNode::Type::array) return FwCfgResult::key_missing;
  // Cleared once it is certain that there is a new list to read; a tree without one leaves the
  // earlier members in place.
  unusable.clear();
  for (const FwCfgNode& member : members->members) {
    if (member.type == FwCfgNode::Type::comment) continue;
    Entry entry;
    if (!read_entry(member, entry)) {
      unusable.push_back(member);
      continue;
    }
    const std::string name = ChannelDisplayName(entry.device);
    // Duplicates are found by display name, so two spellings of one device, with and without a
    // needless backslash, count as the same. The name is empty where it was too long.
    if (HasNoInputPluginPrefix(entry.device) || name.empty() ||
        std::ranges::count(list, name, &InputChannelSettings::name)) {
      alert(
          "Input channel \"%s\" takes no jobs: its /Device has to be (%%ip:NAME%%), with a name "
          "of its own of up to 31 bytes",
          entry.device);
      unusable.push_back(member);
      continue;
    }
    // Goes on both lists: make_channel reports the unknown class and makes no channel, and the
    // member set aside is what gets saved.
    if (!FindChannelClass(entry.channel_class)) unusable.push_back(member);
    list.push_back({name, entry.channel_class, entry.page_setup, entry.enable, entry.parameters});
  }
  return FwCfgResult::ok;
}

std::vector<InputChannelSettings> ReadChannelList(bool& is_current) {
  std::vector<InputChannelSettings> list;
  // False makes LoadInputChannels mark the list as dirty, so that the factory's or built-in one is
  // written as the current one.
  is_current = !FindConfigFile(kFile).empty();
  const std::string file = (is_current ? "" : "Factory/") + std::string(kFile);
  FwCfgNode root;
  FwCfgResult result = ParseConfigFile(file, root);
  if (result == FwCfgResult::ok) result = ReadChannelTree(root, list);
  if (result == FwCfgResult::ok) return list;
  if (!is_current) return built_in_list();
  // Those of the factory would print the same folders with other page setups.
  ReportConfigFileError(kToBoth, int32_t(result), "while loading current input channel list");
  KeepBadConfigFile(kFile);
  // is_current stays true, so this empty list isn't itself a reason to overwrite the file.
  return {};
}

void WriteChannelList(const std::vector<InputChannelSettings>& list) {
  std::vector<Entry> entries;
  for (const InputChannelSettings& one : list) {
    entries.push_back({ChannelDeviceName(one.name), one.channel_class, one.page_setup, one.enable,
                       one.parameters});
  }
  FwCfgNode root = ConfigTreeOf(kListRecord, &entries);
  std::vector<FwCfgNode>& members = FwCfgNodeFind(root, kEntryRecord.name)->members;
  // Members set aside come after the channels, wherever they stood when they were read.
  members.insert(members.end(), unusable.begin(), unusable.end());
  const FwCfgResult result = WriteConfigFile(kFile, root);
  if (result == FwCfgResult::ok) return;
  ReportConfigFileError(kToBoth, int32_t(result), "while saving current input channel list");
}

}  // namespace rip
