// A line for each file: whether its job failed, its stamp, its folder's identity, and its path.
#include "plugins/spool/ended_files.h"

#include <iomanip>
#include <sstream>
#include <utility>

#include "platform/files.h"

namespace rip::plugin::spool {
namespace {

std::string text_of(const std::string& path) {
  platform::File file;
  std::string text;
  int64_t size = 0;
  size_t got = 0;
  if (platform::open_file(path, platform::kRead, file) != platform::Error::none ||
      platform::file_size(file, size) != platform::Error::none) {
    return text;
  }
  text.resize(size_t(size));
  const platform::Error error = platform::read_at(file, 0, text.data(), text.size(), got);
  text.resize(error == platform::Error::none ? got : 0);
  return text;
}

}  // namespace

EndedFiles::EndedFiles(std::string record) : record_(std::move(record)) {
  std::istringstream lines(text_of(record_));
  std::string folder;
  for (EndedFile file; lines >> file.failed >> file.stamp.written >> file.stamp.created >>
                       file.stamp.size >> file.home.device >> file.home.number >>
                       std::quoted(folder) >> std::quoted(file.name);) {
    folders_[folder].push_back(file);
  }
}

std::vector<EndedFile> EndedFiles::in(const std::string& folder) const {
  const auto found = folders_.find(folder);
  return found == folders_.end() ? std::vector<EndedFile>() : found->second;
}

void EndedFiles::set(const std::string& folder, std::vector<EndedFile> files) {
  if (files == in(folder)) return;
  folders_[folder] = std::move(files);
  write();
}

// Without room for it the record stays as it was.
void EndedFiles::write() const {
  using namespace platform;
  std::ostringstream lines;
  for (const auto& [folder, files] : folders_) {
    for (const EndedFile& file : files) {
      lines << file.failed << ' ' << file.stamp.written << ' ' << file.stamp.created << ' '
            << file.stamp.size << ' ' << file.home.device << ' ' << file.home.number << ' '
            << std::quoted(folder) << ' ' << std::quoted(file.name) << '\n';
    }
  }
  const std::string text = lines.str(), fresh = record_ + ".new";
  File file;
  const bool written = open_file(fresh, kWrite | kCreate | kTruncate, file) == Error::none &&
                       write_at(file, 0, text.data(), text.size()) == Error::none &&
                       sync_file(file) == Error::none && file.close() == Error::none;
  static_cast<void>(written ? replace_file(fresh, record_) : delete_file(fresh));
}

}  // namespace rip::plugin::spool
