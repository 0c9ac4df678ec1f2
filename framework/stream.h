// A file read by lines or written through a buffer.
#pragma once

#include <string>
#include <string_view>

#include "framework/files.h"

namespace rip {

// After a failure it refuses to read and to write.
class FcBufferedStream {
 public:
  enum class Mode { read, write };

  explicit FcBufferedStream(size_t buffer_size = 8192) : capacity_(buffer_size ? buffer_size : 1) {}
  ~FcBufferedStream();
  FcBufferedStream(const FcBufferedStream&) = delete;
  FcBufferedStream& operator=(const FcBufferedStream&) = delete;

  // A file for writing is made anew.
  bool open(fwError& error, const std::string& name, Mode mode = Mode::read);
  // Writes out what waits. Only this tells whether all has arrived.
  bool close(fwError& error);

  // The next line without what ends it: LF, CR or both. False after the last and after an error.
  bool read_line(fwError& error, std::string& line);

  bool write(fwError& error, std::string_view bytes);
  // In line mode every CR and every LF is written as CR LF, and goes out at once.
  void set_line_mode(bool on) { line_mode_ = on; }
  // Writes out what waits, or forgets what has been read ahead.
  bool flush(fwError& error);

  // `position` is the offset, then the new position.
  bool seek(fwError& error, int64_t& position, FwSeek from);
  bool extent(fwError& error, int64_t& size);

  bool at_end() const { return at_end_; }
  bool has_error() const { return failed_; }

 private:
  bool usable(fwError& error, Mode mode);
  bool noted(const fwError& error) { return !(failed_ = failed_ || error); }
  bool fill(fwError& error);
  bool put(fwError& error, std::string_view bytes);
  bool move_to(fwError& error, int64_t position);

  size_t capacity_;
  int32_t file_ = kNoFile;
  Mode mode_ = Mode::read;
  std::string buffer_;
  int64_t start_ = 0;  // of the buffer in the file
  size_t at_ = 0;      // the next byte of the buffer
  bool line_mode_ = false;
  bool at_end_ = false;
  bool failed_ = false;
  bool busy_ = false;  // a write polls, and the poll may come back here
};

}  // namespace rip
