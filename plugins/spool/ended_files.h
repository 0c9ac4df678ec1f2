// Files whose jobs have ended, but that could not be taken out of their folders, as after a share
// has dropped out. A record of them outlasts the program, or its next run would print them again.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "plugins/spool/folder_files.h"

namespace rip::plugin::spool {

struct EndedFile {
  std::string name;
  FileStamp stamp;
  FolderIdentity home;  // the folder where it has run
  bool failed = false;

  bool operator==(const EndedFile&) const = default;
};

class EndedFiles {
 public:
  explicit EndedFiles(std::string record);  // its path

  std::vector<EndedFile> in(const std::string& folder) const;
  void set(const std::string& folder, std::vector<EndedFile> files);

 private:
  bool write() const;

  std::string record_;
  bool is_written_ = true;
  std::map<std::string, std::vector<EndedFile>> folders_;
};

}  // namespace rip::plugin::spool
