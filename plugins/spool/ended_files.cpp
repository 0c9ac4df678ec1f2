// A line for each file: whether its job failed, its stamp, its folder's identity, and its path.
#include "plugins/spool/ended_files.h"

#include <iomanip>
#include <limits>
#include <sstream>
#include <utility>

#include "platform/contents.h"

namespace rip::plugin::spool {

EndedFiles::EndedFiles(std::string record) : record_(std::move(record)) {
  std::string text;
  static_cast<void>(platform::read_contents(record_, text));
  std::istringstream lines(text);
  while (lines >> std::ws) {
    const auto start = lines.tellg();
    std::string folder;
    EndedFile file;
    if (lines >> file.failed >> file.stamp.written >> file.stamp.created >> file.stamp.size >>
        file.home.device >> file.home.number >> std::quoted(folder) >> std::quoted(file.name)) {
      folders_[folder].push_back(file);
    } else {  // a damaged line costs no other
      lines.clear();
      lines.seekg(start);
      lines.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
    }
  }
}

std::vector<EndedFile> EndedFiles::in(const std::string& folder) const {
  const auto found = folders_.find(folder);
  return found == folders_.end() ? std::vector<EndedFile>() : found->second;
}

void EndedFiles::set(const std::string& folder, std::vector<EndedFile> files) {
  if (files == in(folder) && is_written_) return;
  folders_[folder] = std::move(files);
  is_written_ = write();  // else, as on a full disk, the next scan tries it again
}

bool EndedFiles::write() const {
  std::ostringstream lines;
  for (const auto& [folder, files] : folders_) {
    for (const EndedFile& file : files) {
      lines << file.failed << ' ' << file.stamp.written << ' ' << file.stamp.created << ' '
            << file.stamp.size << ' ' << file.home.device << ' ' << file.home.number << ' '
            << std::quoted(folder) << ' ' << std::quoted(file.name) << '\n';
    }
  }
  return platform::replace_contents(record_, lines.str()) == platform::Error::none;
}

}  // namespace rip::plugin::spool
