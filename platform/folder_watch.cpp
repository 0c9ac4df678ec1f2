// What anybody changes in one folder, as the system tells it.
#include "platform/folder_watch.h"

#include <linux/magic.h>
#include <sys/inotify.h>
#include <sys/statfs.h>
#include <unistd.h>

#include <chrono>
#include <utility>

namespace rip::platform {

bool FolderWatch::hears_all(const std::string& folder) {
  struct statfs status;
  if (statfs(folder.c_str(), &status) != 0) return false;
  const auto kind = static_cast<uint32_t>(status.f_type);
  return kind == EXT4_SUPER_MAGIC || kind == XFS_SUPER_MAGIC || kind == BTRFS_SUPER_MAGIC ||
         kind == TMPFS_MAGIC || kind == OVERLAYFS_SUPER_MAGIC || kind == F2FS_SUPER_MAGIC;
}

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
  folder_ = folder;
  if (stat_path(folder, info) != Error::none) return;
  if (changes_.is_of(info)) return catch_up();
  files_.clear();
  hears_all_ = FolderWatch::hears_all(folder);
  changes_.start(
      folder, info,
      IN_CREATE | IN_OPEN | IN_MODIFY | IN_CLOSE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO);
}

void FilesBeingWritten::catch_up() {
  const bool knows_all = changes_.catch_up([&](uint32_t event, const std::string& file) {
    if (event & (IN_DELETE | IN_MOVED_FROM)) {
      files_.erase(file);
    } else if (event & (IN_CREATE | IN_MOVED_TO)) {
      files_[file] = Use::fresh;
    } else if (event & IN_CLOSE_WRITE) {
      files_[file] = Use::closed;
    } else if (event & IN_MODIFY) {
      // A closed one has only been given another date or length, or the writer is that of an older
      // file of its name.
      Use& use = files_.try_emplace(file, Use::fresh).first->second;
      if (use != Use::closed) use = Use::written;
    } else if (const auto known = files_.find(file); known != files_.end()) {
      const bool is_opened = event & IN_OPEN;  // or closed by a reader
      if (known->second == (is_opened ? Use::closed : Use::opened_again))
        known->second = is_opened ? Use::opened_again : Use::closed;
    }
  });
  if (!knows_all) files_.clear();
}

bool FilesBeingWritten::contains(const std::string& name) {
  catch_up();
  const std::string path = folder_ + name;
  const Writer writer = writer_of(path);
  if (writer != Writer::unknown) return writer == Writer::there;
  FileInfo info;
  if (stat_path(path, info) != Error::none) return false;
  const std::chrono::nanoseconds now = std::chrono::system_clock::now().time_since_epoch(),
                                 rest = now - std::chrono::nanoseconds(info.modified);
  // A new date looks like the work of a writer, who then never closes the file.
  constexpr std::chrono::minutes kLongestPause(30);
  if (const auto known = files_.find(name); known != files_.end())
    return known->second == Use::written && rest < kLongestPause;
  // Its writer may have begun before the watch, or be lost in more events than the system keeps.
  constexpr std::chrono::seconds kLongPause(20);
  return hears_all_ && rest < kLongPause;
}

}  // namespace rip::platform
