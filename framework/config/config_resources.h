// Configuration records in the files of the data folder. A name is the path of a resource, or with
// "%os%" before it that of a file.
#pragma once

#include <string>
#include <string_view>

#include "framework/config/config_fields.h"
#include "framework/config/config_records.h"

namespace rip {

// The path of the system; empty where there is no such file.
std::string FindConfigFile(std::string_view name);

// Settings may be edited or put back while the program runs: this tells whether a file is still the
// one that was read.
struct ConfigFileStamp {
  uint64_t identity = 0;
  int64_t changed = 0;

  bool operator==(const ConfigFileStamp&) const = default;
};
ConfigFileStamp StampOfConfigFile(std::string_view name);

// `file_failed` also for a file that is not there.
FwCfgResult ParseConfigFile(std::string_view name, FwCfgNode& root);
// The old content stays when the new can't be written. Folders are made as needed.
FwCfgResult WriteConfigFile(std::string_view name, const FwCfgNode& root);

// The members of a record whose descriptor has no name stand at the top of the file.
FwCfgResult ReadConfigTree(FwCfgNode root, const FwCfgRecordDescriptor& descriptor, void* record);
FwCfgNode ConfigTreeOf(const FwCfgRecordDescriptor& descriptor, const void* record);

FwCfgResult ReadConfigRecord(std::string_view name, const FwCfgRecordDescriptor& descriptor,
                             void* record);
inline FwCfgResult WriteConfigRecord(std::string_view name, const FwCfgRecordDescriptor& descriptor,
                                     const void* record) {
  return WriteConfigFile(name, ConfigTreeOf(descriptor, record));
}

// For a file that can't be read: if it is ever written, what it holds now stays beside it as
// NAME.bad.
void KeepBadConfigFile(std::string_view name);

// A list of texts among a record's members.
template <typename Texts>
void WriteConfigTexts(FwCfgNode& members, std::string_view key, const Texts& texts) {
  FwCfgNode& list = FwCfgNodeAdd(members, key, FwCfgNode(FwCfgNode::Type::array));
  for (const auto& text : texts) list.members.emplace_back(FwCfgNode::Type::string, text);
}

// For the tables of sub-records.
#define RIP_RECORD(owner, field, descriptor)                \
  FwCfgSubRecord {                                          \
    .offset = offsetof(owner, field), .record = &descriptor \
  }
#define RIP_LIST(owner, field, descriptor)                   \
  FwCfgSubRecord {                                           \
    .offset = offsetof(owner, field), .record = &descriptor, \
    .list = &kCfgVector<decltype(owner::field)::value_type>  \
  }

// Describes a file that holds one list, which is read into a std::vector<Element>.
template <typename Element, const FwCfgRecordDescriptor& element>
inline constexpr FwCfgSubRecord kConfigListMember[] = {
    {.record = &element, .list = &kCfgVector<Element>}};
template <typename Element, const FwCfgRecordDescriptor& element>
inline constexpr FwCfgRecordDescriptor kConfigList = {
    nullptr, {}, kConfigListMember<Element, element>};

}  // namespace rip
