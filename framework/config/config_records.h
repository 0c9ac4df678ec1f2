// Configuration records: plain structs whose fields a table of keys ties to their names in files.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <vector>

#include "framework/config/config_files.h"
#include "framework/plugin_records.h"

namespace rip {

// How a record keeps others of one kind: goes from one to the next, adds one at the end, and begins
// anew. Null stands for the place before the first, and comes after the last.
struct FwCfgList {
  const void* (*next)(const void* list, const void* element);
  void* (*add)(void* list, void* last);
  void (*clear)(void* list);
};
template <typename Element>
inline constexpr FwCfgList kCfgVector = {
    [](const void* list, const void* element) -> const void* {
      const auto& vector = *static_cast<const std::vector<Element>*>(list);
      const Element* next = element ? static_cast<const Element*>(element) + 1 : vector.data();
      return next == vector.data() + vector.size() ? nullptr : next;
    },
    [](void* list, void*) -> void* {
      return &static_cast<std::vector<Element>*>(list)->emplace_back();
    },
    [](void* list) { static_cast<std::vector<Element>*>(list)->clear(); }};
// For elements that begin with a pointer to the next, which plug-ins read. Their owner frees them,
// also before it reads into a record that has some.
template <typename Element>
inline constexpr FwCfgList kCfgChain = {
    [](const void* list, const void* element) -> const void* {
      return element ? static_cast<const Element*>(element)->next
                     : *static_cast<Element* const*>(list);
    },
    [](void* list, void* last) -> void* {
      Element*& place = last ? static_cast<Element*>(last)->next : *static_cast<Element**>(list);
      return place = new Element();
    },
    [](void* list) { *static_cast<Element**>(list) = nullptr; }};

struct FwCfgRecordDescriptor;

// Something that a record has beside its keys: another record, a list of them, or what the two
// functions make of the members.
struct FwCfgSubRecord {
  size_t offset = 0;
  const FwCfgRecordDescriptor* record = nullptr;
  const FwCfgList* list = nullptr;
  FwCfgResult (*read)(const FwCfgNode& members, void* data) = nullptr;
  void (*write)(FwCfgNode& members, const void* data) = nullptr;
};

struct FwCfgRecordDescriptor {
  const char* name;  // the key under which it stands, without '/'
  std::span<const ConfigKey> keys;
  std::span<const FwCfgSubRecord> records = {};
};

// The record below `parent`, which is the root of a file or the record around it. The first key or
// record that fails ends the reading; the fields before it have their new values by then.
FwCfgResult FwCfgReadRecord(const FwCfgNode& parent, const FwCfgRecordDescriptor& descriptor,
                            void* record);
// Of a file with errors, which the operator has been told of, what can be read of the record's
// keys. Here an integer does for a real. Lists stay as they are.
void FwCfgReadSoundKeys(const FwCfgNode& parent, const FwCfgRecordDescriptor& descriptor,
                        void* record);
void FwCfgWriteRecord(FwCfgNode& parent, const FwCfgRecordDescriptor& descriptor,
                      const void* record);
// Puts the values into what is there, and leaves comments, unknown keys and lists alone.
FwCfgResult FwCfgUpdateRecord(FwCfgNode& parent, const FwCfgRecordDescriptor& descriptor,
                              const void* record);

// The same for the keys alone. In an array the values stand without names, in the table's order.
FwCfgResult FwCfgReadKeys(const FwCfgNode& container, std::span<const ConfigKey> keys,
                          void* record);
void FwCfgWriteKeys(FwCfgNode& container, std::span<const ConfigKey> keys, const void* record);
FwCfgResult FwCfgUpdateKeys(FwCfgNode& container, std::span<const ConfigKey> keys,
                            const void* record);

// A file that has the one record.
bool FwCfgRead(fwError& error, const FwCfgRecordDescriptor& descriptor, const std::string& name,
               void* record);
bool FwCfgWrite(fwError& error, const FwCfgRecordDescriptor& descriptor, const std::string& name,
                const void* record);

}  // namespace rip
