// The back end for one file, which a thread of its own writes: whoever makes the data never waits
// for the disk. The file is /FileName in /FileFolder.
#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>

#include "platform/files.h"
#include "plugins/support/output_queue.h"

namespace rip::plugin {

// With a platform::Error for detail.
enum FileStatus : int {
  kCannotCreate = 200,  // also for a file that is there already, or a link of that name
  kMissingParameters = 201,
  kCannotWrite = 202,
  kUnknownAction = 203,
  kSynchronisationError = 204,
  kCannotSeek = 205,
};

// Why, for the operator.
const char* reason_of(platform::Error error);

// After a write that failed it writes nothing more. When a close succeeds, all is on the disk.
class FileBackEnd final : public OutputBackEnd {
 public:
  Mode start(Parameters& parameters) override;
  void stop() override;
  void begin(OutputRequest& request) override;
  void rest(OutputRequest& request) override;
  bool can_seek() const override { return true; }
  std::span<const OutputStatusText> status_texts() const override;

 private:
  struct Work {
    OutputRequest* request;
    std::string path;  // of an open, as the settings were when it began
  };

  void work();
  void perform(OutputRequest& request, const std::string& path);
  platform::Error seek(const OutputRequest& request);
  platform::Error close();

  const Parameters* parameters_ = nullptr;
  std::thread writer_;

  // The writer's own.
  platform::File file_;
  int64_t position_ = 0;
  bool failed_ = false;

  std::mutex mutex_;  // over all that follows
  std::condition_variable changed_;
  std::deque<Work> waiting_;
  bool stopping_ = false;
};

}  // namespace rip::plugin
