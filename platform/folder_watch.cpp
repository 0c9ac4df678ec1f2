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
  if (stat_path(folder, info) != Error::none) return;
  if (changes_.is_of(info)) return catch_up();
  files_.clear();
  changes_.start(folder, info,
                 IN_OPEN | IN_MODIFY | IN_CLOSE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO);
}

void FilesBeingWritten::catch_up() {
  const bool knows_all = changes_.catch_up([&](uint32_t event, const std::string& file) {
    if (event & (IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO)) {
      files_.erase(file);
      return;
    }
    const auto [known, is_new] = files_.try_emplace(file, Use::open);
    Use& use = known->second;
    if (event & IN_MODIFY) {
      // A closed one has only been given another date or length, or the writer is that of an older
      // file of its name.
      if (use != Use::closed) use = Use::written;
    } else if (use != Use::written || (event & IN_CLOSE_WRITE)) {
      use = event & IN_OPEN ? Use::open : Use::closed;
    }
  });
  if (!knows_all) files_.clear();
}

bool FilesBeingWritten::contains(const std::string& name) {
  catch_up();
  const auto file = files_.find(name);
  return file != files_.end() && file->second == Use::written;
}

}  // namespace rip::platform
