// What anybody changes in one folder, as the system tells it.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>

#include "platform/files.h"

namespace rip::platform {

class FolderWatch {
 public:
  FolderWatch() = default;
  ~FolderWatch() { stop(); }
  FolderWatch(const FolderWatch&) = delete;
  FolderWatch& operator=(const FolderWatch&) = delete;

  // Whether the system tells of what anybody does on that disk, and not only of one's own machine.
  static bool hears_all(const std::string& folder);
  // `events` are those of inotify.
  bool start(const std::string& folder, const FileInfo& info, uint32_t events);
  void stop();
  bool is_of(const FileInfo& folder) const;
  // Hands over what has happened since the last call. False when some of that is lost, which ends
  // the watch.
  bool catch_up(const std::function<void(uint32_t event, const std::string& name)>& each);

 private:
  uint64_t device_ = 0, identity_ = 0;
  int changes_ = -1;
};

// The files of one folder that programs have open for writing, whoever they belong to.
class FilesBeingWritten {
 public:
  // As often as one looks at the folder: the system keeps only so many events. `folder` ends in a
  // separator.
  void watch(const std::string& folder);
  bool contains(const std::string& name);

 private:
  enum class Use { fresh, written, closed, opened_again };
  void catch_up();

  std::string folder_;
  FolderWatch changes_;
  bool hears_all_ = false;
  std::map<std::string, Use> files_;  // that have been written or moved since the watch began
};

}  // namespace rip::platform
