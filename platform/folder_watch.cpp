// What anybody changes in one folder, as the system tells it.
#include "platform/folder_watch.h"

#include <sys/inotify.h>
#include <unistd.h>

#include <utility>

namespace rip::platform {

bool FolderWatch::start(const std::string& folder, const FileInfo& info, uint32_t events) {
  stop();
  device_ = info.device;
  identity_ = info.identity;
  changes_ = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
  if (changes_ >= 0 && inotify_add_watch(changes_, folder.c_str(), events | IN_ONLYDIR) >= 0)
    return true;
  stop();
  return false;
}

void FolderWatch::stop() {
  if (changes_ >= 0) close(std::exchange(changes_, -1));
}

bool FolderWatch::is_of(const FileInfo& folder) const {
  return changes_ >= 0 && folder.device == device_ && folder.identity == identity_;
}

bool FolderWatch::catch_up(const std::function<void(uint32_t, const std::string&)>& each) {
  alignas(inotify_event) char events[16 << 10];
  for (ssize_t size; (size = read(changes_, events, sizeof events)) > 0;) {
    for (ssize_t at = 0; at < size;) {
      const auto& event = *reinterpret_cast<const inotify_event*>(events + at);
      at += ssize_t(sizeof event) + event.len;
      if (event.mask & (IN_Q_OVERFLOW | IN_IGNORED | IN_UNMOUNT)) return stop(), false;
      each(event.mask, event.len > 0 ? event.name : "");
    }
  }
  return changes_ >= 0;
}

void FilesBeingWritten::watch(const std::string& folder) {
  FileInfo info;
  if (stat_path(folder, info) != Error::none || changes_.is_of(info)) return;
  names_.clear();
  changes_.start(folder, info,
                 IN_MODIFY | IN_CLOSE_WRITE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO);
}

bool FilesBeingWritten::contains(const std::string& name) {
  const bool knows_all = changes_.catch_up([&](uint32_t event, const std::string& file) {
    if (event & IN_MODIFY) {
      names_.insert(file);
    } else {
      names_.erase(file);
    }
  });
  if (!knows_all) names_.clear();
  return names_.contains(name);
}

}  // namespace rip::platform
