// Takes the file of a job that has ended out of the spool folder.
#pragma once

#include <string>
#include <vector>

#include "plugins/spool/folder_files.h"
#include "plugins/support/messages.h"

namespace rip::plugin::spool {

struct JobFile {
  std::string folder;  // ends in a separator, as the destination does
  std::string name;
  FileStamp stamp;       // a newer one that has taken its name stays
  bool with_companions;  // the other files of a TIFF/IT set go with it
};

// What is in the way is made writable for another try. Each failure goes to the monitor.
bool spool_delete_file(PfiMessageBuffer& messages, const JobFile& file);
bool spool_move_file(PfiMessageBuffer& messages, const JobFile& file,
                     const std::string& destination);
// Files that a program was just taking away when it was killed have their names again. True when
// there were some among these.
bool spool_give_back(const std::string& folder, const std::vector<FileFacts>& files);

}  // namespace rip::plugin::spool
