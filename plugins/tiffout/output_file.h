// A file that a thread of its own writes, so that whoever makes the data never waits for the disk.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "platform/files.h"

namespace rip::plugin::tiffout {

enum class OutputStatus : int {
  success = 0,
  cancelled = 1,
  create_failed = 200,
  write_failed = 202,
};
const char* short_text(OutputStatus status);
const char* long_text(OutputStatus status);

struct OutputResult {
  OutputStatus status = OutputStatus::success;
  platform::Error detail = platform::Error::none;

  bool failed() const { return status != OutputStatus::success; }
};

class OutputFile {
 public:
  OutputFile() = default;
  // Drops what is not written yet.
  ~OutputFile();
  OutputFile(const OutputFile&) = delete;
  OutputFile& operator=(const OutputFile&) = delete;

  // Makes the file; one that is there already, or a link of that name, is refused with detail
  // `exists`.
  OutputResult create(const std::string& path);

  // Data is taken whatever waits already; who has much of it asks `has_room` in between.
  void append(const uint8_t* data, size_t size);
  void overwrite(int64_t position, const std::vector<uint8_t>& data);
  int64_t size() const { return size_; }
  bool has_room() const;

  // Begins to close the file; `closed` turns true when all is on the disk, or when that failed.
  void close();
  bool closed() const;

  // The first thing that went wrong. Nothing is written after it.
  OutputResult result() const;

 private:
  struct Piece {
    int64_t position;
    std::vector<uint8_t> data;
  };

  void hand_over(Piece piece);
  void write_pieces();

  platform::File file_;
  std::thread writer_;
  Piece filling_ = {};  // what `append` collects
  int64_t size_ = 0;

  mutable std::mutex mutex_;  // over all that follows
  std::condition_variable changed_;
  std::deque<Piece> waiting_;
  std::vector<std::vector<uint8_t>> spare_;  // buffers that were written, for use again
  enum class Stage { open, closing, cancelled, closed } stage_ = Stage::open;
  OutputResult result_;
};

}  // namespace rip::plugin::tiffout
