// Configuration records.
#include "framework/config/config_records.h"

#include <algorithm>
#include <cstring>

#include "framework/config/config_fault.h"

namespace rip {

// Written by FwCfgReadKeys when a key fails, with its leading slash. A reading that succeeds
// doesn't clear it, so it means something only after a failure. It is shared by all threads
// without a lock.
std::string config_fault;

namespace {

using Type = FwCfgNode::Type;

// The kind of node that a key's value is, or of the elements that it has.
Type type_of(ConfigKind kind) {
  switch (kind) {
    case ConfigKind::integer:
    case ConfigKind::integers:
      return Type::integer;
    case ConfigKind::real:
    case ConfigKind::reals:
      return Type::real;
    case ConfigKind::boolean:
    case ConfigKind::booleans:
      return Type::boolean;
    // Text, the one kind that has no array form.
    default:
      return Type::string;
  }
}

bool is_array(ConfigKind kind) {
  return kind == ConfigKind::integers || kind == ConfigKind::booleans || kind == ConfigKind::reals;
}

// Plug-ins have rows that only their dialogs use.
bool is_stored(const ConfigKey& key) {
  // A key has its slash and at least one more character, so that the name at key + 1, which the
  // lookups use, is not empty.
  return key.key[0] != 0 && key.key[1] != 0;
}

// Integers, reals and flags all fill four bytes. The field is written only after the type has been
// checked, so a wrong type leaves it as it was.
FwCfgResult read_word(const FwCfgNode& node, ConfigKind kind, char* field) {
  // An integer does not stand for a real here: it would hide a mistake in a hand-written file.
  if (node.type != type_of(kind)) return FwCfgResult::wrong_type;
  int32_t word = node.type == Type::boolean ? node.boolean : node.integer;
  // The bits of the real are carried over, not its value, so that one copy serves all kinds.
  if (node.type == Type::real) std::memcpy(&word, &node.real, sizeof word);
  std::memcpy(field, &word, sizeof word);
  return FwCfgResult::ok;
}

FwCfgNode write_word(ConfigKind kind, const char* field) {
  int32_t word;
  float real;
  std::memcpy(&word, field, sizeof word);
  std::memcpy(&real, field, sizeof real);
  Type type = type_of(kind);
  // A flag that holds anything but 0 is written as true.
  return type == Type::real      ? FwCfgNode(real)
         : type == Type::boolean ? FwCfgNode(word != 0)
                                 : FwCfgNode(word);
}

FwCfgResult read_array(const FwCfgNode& node, const ConfigKey& key, char* field) {
  if (node.type != Type::array) return FwCfgResult::wrong_type;
  uint32_t count = 0;
  for (const FwCfgNode& member : node.members) {
    if (member.type == Type::comment) continue;
    // Tested before the element is stored, so a list that is too long never writes behind the
    // field. For float size[2] the elements go to offsets 0 and 4, a third is too long, and a
    // single one is too short. Comments don't count.
    if (count == key.size) return FwCfgResult::too_long;
    FwCfgResult result = read_word(member, key.kind, field + 4 * count++);
    if (result != FwCfgResult::ok) return result;
  }
  return count < key.size ? FwCfgResult::array_short : FwCfgResult::ok;
}

// Stores one value in the record at the key's offset. The record has to be the type that the table
// of keys was made for, since nothing here can check that.
FwCfgResult read_value(const FwCfgNode& node, const ConfigKey& key, void* record) {
  char* field = static_cast<char*>(record) + key.offset;
  if (is_array(key.kind)) return read_array(node, key, field);
  if (key.kind != ConfigKind::text) return read_word(node, key.kind, field);
  if (node.type != Type::string) return FwCfgResult::wrong_type;
  // One byte is needed for the final zero: a field of 32 bytes takes a text of 31.
  if (node.text.size() >= key.size) return FwCfgResult::too_long;
  // Records are compared as a whole, so nothing stays of a longer text.
  std::fill(std::copy(node.text.begin(), node.text.end(), field), field + key.size, '\0');
  return FwCfgResult::ok;
}

FwCfgNode write_value(const ConfigKey& key, const void* record) {
  const char* field = static_cast<const char*>(record) + key.offset;
  if (key.kind == ConfigKind::text) {
    // Bounded by the field, so a text that fills it without a final zero is still read no further
    // than its end.
    return FwCfgNode(Type::string, std::string_view(field, strnlen(field, key.size)));
  }
  if (!is_array(key.kind)) return write_word(key.kind, field);
  FwCfgNode array(Type::array);
  for (uint32_t i = 0; i < key.size; ++i) {
    array.members.push_back(write_word(key.kind, field + 4 * i));
  }
  return array;
}

// Replaces a value; in an array the comments stay where they are.
void update_value(FwCfgNode& node, FwCfgNode value) {
  if (node.type != Type::array || value.type != Type::array) {
    node = std::move(value);
    return;
  }
  // Counts the new values used so far. Old elements take them in order, surplus ones are erased,
  // and what remains is appended: 1 2 3 put into [7 %c 8] gives [1 %c 2 3] with the comment in its
  // place.
  size_t next = 0;
  std::erase_if(node.members, [&](FwCfgNode& member) {
    if (member.type == Type::comment) return false;
    if (next == value.members.size()) return true;
    member = value.members[next++];
    return false;
  });
  node.members.insert(node.members.end(), value.members.begin() + static_cast<ptrdiff_t>(next),
                      value.members.end());
}

// Finds the values of a table's keys, by name or one after another.
template <typename Node>
class Values {
 public:
  explicit Values(Node& container) : container_(container) {}

  Node* find(const ConfigKey& key) {
    if (container_.type == Type::dictionary) return FwCfgNodeFind(container_, key.key + 1);
    while (next_ < container_.members.size()) {
      Node& member = container_.members[next_++];
      if (member.type != Type::comment) return &member;
    }
    return nullptr;
  }

  FwCfgResult missing() const {
    bool keyed = container_.type == Type::dictionary;
    return keyed ? FwCfgResult::key_missing : FwCfgResult::no_member;
  }

 private:
  Node& container_;
  size_t next_ = 0;
};

// A template, so that the same lookup serves a tree that is read and one that is changed. The
// result is set in every case, and the node is null unless it is ok.
template <typename Node>
Node* find_container(Node& parent, const char* name, Type type, FwCfgResult& result) {
  Node* node = FwCfgNodeFind(parent, name);
  result = !node                ? FwCfgResult::key_missing
           : node->type != type ? FwCfgResult::wrong_type
                                : FwCfgResult::ok;
  return result == FwCfgResult::ok ? node : nullptr;
}

const void* at(const void* record, size_t offset) {
  return static_cast<const char*>(record) + offset;
}
void* at(void* record, size_t offset) {
  return static_cast<char*>(record) + offset;
}

// read_members and this one call each other, so that the elements of a list can have lists of
// their own.
FwCfgResult read_list(const FwCfgNode& parent, const FwCfgSubRecord& sub, void* list);

// The keys of a record and what else it has.
FwCfgResult read_members(const FwCfgNode& node, const FwCfgRecordDescriptor& descriptor,
                         void* record) {
  FwCfgResult result = FwCfgResult::ok;
  // FwCfgReadKeys answers no_member for an empty container even if it has no keys to read, so a
  // record that only groups others doesn't call it.
  if (!descriptor.keys.empty()) result = FwCfgReadKeys(node, descriptor.keys, record);
  for (const FwCfgSubRecord& sub : descriptor.records) {
    if (result != FwCfgResult::ok) break;
    void* data = at(record, sub.offset);
    // A reader of its own goes before a list, and a list before a plain record. The first failure
    // ends the loop, and what was stored until then stays in the record.
    result = sub.read   ? sub.read(node, data)
             : sub.list ? read_list(node, sub, data)
                        : FwCfgReadRecord(node, *sub.record, data);
  }
  return result;
}

FwCfgResult read_list(const FwCfgNode& parent, const FwCfgSubRecord& sub, void* list) {
  FwCfgResult result;
  const FwCfgNode* array = find_container(parent, sub.record->name, Type::array, result);
  if (!array) return result;
  // The list is emptied only once the array has been found; without one it keeps its elements.
  sub.list->clear(list);
  void* element = nullptr;
  for (const FwCfgNode& member : array->members) {
    if (member.type == Type::comment) continue;
    if (!member.is_container()) return FwCfgResult::wrong_type;
    // The list gets the element before, null for the first, and answers with the place for the new
    // one. An element that fails to read has already been added.
    element = sub.list->add(list, element);
    result = read_members(member, *sub.record, element);
    if (result != FwCfgResult::ok) return result;
  }
  return FwCfgResult::ok;
}

// The counterpart of read_members: first the keys, then the sub-records in the order of the
// descriptor. It only adds to the node, which is why callers give it a fresh one.
void write_members(FwCfgNode& node, const FwCfgRecordDescriptor& descriptor, const void* record) {
  FwCfgWriteKeys(node, descriptor.keys, record);
  for (const FwCfgSubRecord& sub : descriptor.records) {
    const void* data = at(record, sub.offset);
    if (sub.write) {
      sub.write(node, data);
    } else if (!sub.list) {
      FwCfgWriteRecord(node, *sub.record, data);
    } else {
      // The reference lasts through the loop because only the array's own members grow in it, not
      // those of the node.
      FwCfgNode& array = FwCfgNodeAdd(node, sub.record->name, FwCfgNode(Type::array));
      for (const void* element = sub.list->next(data, nullptr); element;
           element = sub.list->next(data, element)) {
        write_members(array.members.emplace_back(Type::dictionary), *sub.record, element);
      }
    }
  }
}

}  // namespace

// Stops at the first key that fails and notes it in config_fault; the fields before it have been
// stored by then. An optional key that is absent leaves its field alone, so a default has to be in
// the record beforehand. One that is present but wrong fails like any other.
FwCfgResult FwCfgReadKeys(const FwCfgNode& container, std::span<const ConfigKey> keys,
                          void* record) {
  if (container.count() == 0) return FwCfgResult::no_member;
  Values values(container);
  for (const ConfigKey& key : keys) {
    if (!is_stored(key)) continue;
    const FwCfgNode* node = values.find(key);
    if (!node && key.optional) continue;
    FwCfgResult result = node ? read_value(*node, key, record) : values.missing();
    if (result == FwCfgResult::ok) continue;
    config_fault = key.key;
    return result;
  }
  return FwCfgResult::ok;
}

// Optional keys are written too. Without a dictionary the values follow one another in the order
// of the table, which is how Values finds them again.
void FwCfgWriteKeys(FwCfgNode& container, std::span<const ConfigKey> keys, const void* record) {
  for (const ConfigKey& key : keys) {
    if (!is_stored(key)) continue;
    FwCfgNode value = write_value(key, record);
    if (container.type == Type::dictionary) {
      FwCfgNodeAdd(container, key.key + 1, std::move(value));
    } else {
      container.members.push_back(std::move(value));
    }
  }
}

// Changes the values in a tree that has been read and leaves its comments and unknown keys as they
// are. An optional key that the tree lacks is not added. At a missing key that is required it
// stops, with the earlier ones already changed.
FwCfgResult FwCfgUpdateKeys(FwCfgNode& container, std::span<const ConfigKey> keys,
                            const void* record) {
  Values values(container);
  for (const ConfigKey& key : keys) {
    if (!is_stored(key)) continue;
    FwCfgNode* node = values.find(key);
    if (node) {
      update_value(*node, write_value(key, record));
    } else if (!key.optional) {
      return values.missing();
    }
  }
  return FwCfgResult::ok;
}

FwCfgResult FwCfgReadRecord(const FwCfgNode& parent, const FwCfgRecordDescriptor& descriptor,
                            void* record) {
  FwCfgResult result;
  const FwCfgNode* node = find_container(parent, descriptor.name, Type::dictionary, result);
  return node ? read_members(*node, descriptor, record) : result;
}

// Takes from a damaged or outdated record what can still be used. Each key is looked up and read
// for itself, so one that fails doesn't stop the rest, and nothing is reported or put into
// config_fault. Lists are passed over.
void FwCfgReadSoundKeys(const FwCfgNode& parent, const FwCfgRecordDescriptor& descriptor,
                        void* record) {
  FwCfgResult result;
  const FwCfgNode* node = find_container(parent, descriptor.name, Type::dictionary, result);
  if (!node) return;
  for (const ConfigKey& key : descriptor.keys) {
    const FwCfgNode* value = is_stored(key) ? FwCfgNodeFind(*node, key.key + 1) : nullptr;
    if (!value) continue;
    // More lenient than read_word: an integer such as 2 is accepted for a single real and stored
    // as 2.0. Arrays of reals get no such help.
    const bool lacks_point = key.kind == ConfigKind::real && value->type == Type::integer;
    static_cast<void>(
        read_value(lacks_point ? FwCfgNode(float(value->integer)) : *value, key, record));
  }
  for (const FwCfgSubRecord& sub : descriptor.records) {
    if (sub.record && !sub.list) FwCfgReadSoundKeys(*node, *sub.record, at(record, sub.offset));
  }
}

void FwCfgWriteRecord(FwCfgNode& parent, const FwCfgRecordDescriptor& descriptor,
                      const void* record) {
  write_members(FwCfgNodeAdd(parent, descriptor.name, FwCfgNode()), descriptor, record);
}

FwCfgResult FwCfgUpdateRecord(FwCfgNode& parent, const FwCfgRecordDescriptor& descriptor,
                              const void* record) {
  FwCfgResult result;
  FwCfgNode* node = find_container(parent, descriptor.name, Type::dictionary, result);
  // If the record was not found, the result is already a failure, and the loop below ends before
  // it uses the null node.
  if (node) result = FwCfgUpdateKeys(*node, descriptor.keys, record);
  for (const FwCfgSubRecord& sub : descriptor.records) {
    if (result != FwCfgResult::ok) break;
    // Lists, and sub-records that have only functions of their own, are not updated; the tree
    // keeps what it had for them.
    if (sub.record && !sub.list) {
      result = FwCfgUpdateRecord(*node, *sub.record, at(record, sub.offset));
    }
  }
  return result;
}

bool FwCfgRead(fwError& error, const FwCfgRecordDescriptor& descriptor, const std::string& name,
               void* record) {
  FwCfgNode root;
  FwCfgError cause;
  FwCfgResult result = FwCfgParseFile(error, name, root, cause);
  if (result == FwCfgResult::ok) result = FwCfgReadRecord(root, descriptor, record);
  // A failure to read or parse the file has been reported already and is not replaced. This call
  // is for a file that parsed but whose record did not fit.
  FwCfgReportResult(result, error, name);
  return result == FwCfgResult::ok;
}

bool FwCfgWrite(fwError& error, const FwCfgRecordDescriptor& descriptor, const std::string& name,
                const void* record) {
  // The tree starts empty, so comments and other records of an existing file are lost. To keep
  // them, parse the file, use FwCfgUpdateRecord on its tree and write that.
  FwCfgNode root;
  FwCfgWriteRecord(root, descriptor, record);
  return FwCfgWriteFile(error, name, root) == FwCfgResult::ok;
}

}  // namespace rip
