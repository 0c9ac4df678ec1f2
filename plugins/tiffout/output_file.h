// The bytes of one file, collected into large requests for a back end.
#pragma once

#include <memory>

#include "plugins/support/file_back_end.h"

namespace rip::plugin::tiffout {

struct OutputResult {
  int status = kStatusSuccess;
  platform::Error detail = platform::Error::none;
  OutputStatusText words = {0, "", ""};

  bool failed() const { return status != kStatusSuccess; }
};

// When it goes, what is not written yet is dropped.
class OutputFile {
 public:
  explicit OutputFile(std::unique_ptr<OutputBackEnd> back_end = std::make_unique<FileBackEnd>())
      : back_end_(std::move(back_end)), queue_(*back_end_) {}

  // Makes the file; one that is there already, or a link of that name, is refused with detail
  // `exists`. After one that is closed another can be made: its thread and buffers are there then.
  OutputResult create(const std::string& path);

  // Data is taken whatever waits already; who has much of it asks `has_room` in between.
  void append(const uint8_t* data, size_t size);
  bool can_overwrite() const { return back_end_->can_seek(); }
  void overwrite(int64_t position, const std::vector<uint8_t>& data);
  int64_t size() const { return size_; }
  bool has_room();
  // Until something that waits is written, for who has nothing else to do.
  void rest() { queue_.rest(); }

  // Begins to close the file; `closed` turns true when all is on the disk, or when that failed.
  void close();
  bool closed();

  // The first thing that went wrong. Nothing is written after it.
  OutputResult result();

 private:
  OutputRequest& request(OutputRequest::Action action);
  void note(int status, int64_t detail);
  void collect();
  void hand_over();
  void seek(OutputRequest::Whence whence, int64_t offset);

  std::unique_ptr<OutputBackEnd> back_end_;
  OutputQueue queue_;
  OutputRequest* filling_ = nullptr;   // what `append` collects
  std::vector<OutputRequest*> spare_;  // with buffers that were written, for use again
  int64_t size_ = 0;
  OutputResult result_;
};

}  // namespace rip::plugin::tiffout
