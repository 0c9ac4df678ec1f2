// What the plug-in asks about files and folders.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "framework/plugin_records.h"

namespace rip::plugin::spool {

// What changes when a file is written or another takes its name.
struct FileStamp {
  int64_t written = 0;  // in 100 ns
  int64_t created = 0;
  int64_t size = 0;

  bool operator==(const FileStamp&) const = default;
};

struct FileFacts {
  std::string name;
  FileStamp stamp;
  bool is_file = false;
  bool writable = false;
};

struct FolderIdentity {
  uint64_t device = 0;
  uint64_t number = 0;

  bool operator==(const FolderIdentity&) const = default;
};

FileStamp stamp_of(const FpFileInfo& info);
std::optional<FileFacts> facts_of(const std::string& path);
// When it was copied or written; of one that has come while the folder was watched, also when it
// was moved there.
int64_t time_of_arrival(const std::string& path, bool was_watched);
inline bool is_file(const std::string& path) {
  const std::optional<FileFacts> facts = facts_of(path);
  return facts && facts->is_file;
}
// Both take a folder that ends in a separator, and answer nothing when it is away or may not be
// entered.
std::optional<FolderIdentity> identity_of(const std::string& folder);
// Folders are listed as empty files that never change.
std::optional<std::vector<FileFacts>> files_in(const std::string& folder);

bool may_be_read(const std::string& path);
// Whether its first bytes are those of a kind of job.
bool spool_known_format(const std::string& path);
bool have_same_contents(const std::string& a, const std::string& b);
bool is_on_same_disk(const std::string& a, const std::string& b);
// Whether the file can go there: on its way to another volume it is copied.
bool has_room_for(const std::string& path, const std::string& folder);
// Also by two different ways, and before the folder is there.
bool is_same_folder(const std::string& a, const std::string& b);

}  // namespace rip::plugin::spool
