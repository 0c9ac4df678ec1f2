// The buffer is a window on the file: what has been read ahead, or what waits to be written.
#include "framework/stream.h"

#include <algorithm>
#include <utility>

namespace rip {

FcBufferedStream::~FcBufferedStream() {
  fwError ignored;
  close(ignored);
}

bool FcBufferedStream::open(fwError& error, const std::string& name, Mode mode) {
  if (!close(error)) return false;
  const unsigned flags =
      mode == Mode::read ? kOpenRead | kOpenSequential : kOpenWrite | kOpenCreate | kOpenTruncate;
  file_ = FwFileOpen(error, name, flags);
  mode_ = mode;
  buffer_.clear();
  start_ = at_ = 0;
  at_end_ = failed_ = false;
  return file_ != kNoFile;
}

bool FcBufferedStream::close(fwError& error) {
  if (file_ == kNoFile) return true;
  const bool written = mode_ == Mode::read || flush(error);
  fwError later;
  return FwFileClose(written ? error : later, std::exchange(file_, kNoFile)) && written;
}

bool FcBufferedStream::usable(fwError& error, Mode mode) {
  if (busy_) {
    failed_ = true;
    return FwErrorSet(error, fwErrorInUse, "Stream");
  }
  if (mode != mode_) return FwErrorSet(error, fwErrorIllegalValue, "Stream");
  return !failed_ || FwErrorSet(error, fwErrorOperationFailed);
}

// ---------------------------------------------------------------- reading

bool FcBufferedStream::fill(fwError& error) {
  start_ += static_cast<int64_t>(buffer_.size());
  at_ = 0;
  buffer_.resize(capacity_);
  buffer_.resize(FwFileRead(error, file_, buffer_.data(), capacity_));
  at_end_ = noted(error) && buffer_.empty();
  return !buffer_.empty();
}

bool FcBufferedStream::read_line(fwError& error, std::string& line) {
  line.clear();
  if (!usable(error, Mode::read) || (at_ == buffer_.size() && !fill(error))) return false;
  for (;;) {
    size_t end = std::min(buffer_.find_first_of("\r\n", at_), buffer_.size());
    line.append(buffer_, at_, end - at_);
    at_ = end;
    if (end < buffer_.size()) break;
    if (!fill(error)) return !error;
  }
  bool is_return = buffer_[at_++] == '\r';
  if (is_return && (at_ < buffer_.size() || fill(error)) && buffer_[at_] == '\n') ++at_;
  return !error;
}

// ---------------------------------------------------------------- writing

bool FcBufferedStream::put(fwError& error, std::string_view bytes) {
  while (!bytes.empty()) {
    const size_t count = std::min(bytes.size(), capacity_ - at_);
    buffer_ += bytes.substr(0, count);
    at_ += count;
    bytes.remove_prefix(count);
    if (at_ == capacity_ && !flush(error)) return false;
  }
  return true;
}

bool FcBufferedStream::write(fwError& error, std::string_view bytes) {
  if (!usable(error, Mode::write)) return false;
  // No character of several bytes has a CR or LF among them.
  for (size_t end; line_mode_ && (end = bytes.find_first_of("\r\n")) != bytes.npos;) {
    if (!put(error, bytes.substr(0, end)) || !put(error, "\r\n") || !flush(error)) return false;
    bytes.remove_prefix(end + 1);
  }
  return put(error, bytes);
}

bool FcBufferedStream::flush(fwError& error) {
  if (!usable(error, mode_)) return false;
  if (mode_ == Mode::read) return move_to(error, start_ + static_cast<int64_t>(at_));
  busy_ = true;
  start_ += static_cast<int64_t>(FwFileWrite(error, file_, buffer_.data(), buffer_.size()));
  busy_ = false;
  buffer_.clear();
  at_ = 0;
  return noted(error) || (!error && FwErrorSet(error, fwErrorInUse, "Stream"));
}

// ---------------------------------------------------------------- places

bool FcBufferedStream::move_to(fwError& error, int64_t position) {
  if (!FwFileSeek(error, file_, position, FwSeek::start)) return noted(error);
  start_ = position;
  buffer_.clear();
  at_ = 0;
  return true;
}

bool FcBufferedStream::extent(fwError& error, int64_t& size) {
  if (mode_ == Mode::write && !flush(error)) return false;
  return FwFileExtent(error, file_, size) || noted(error);
}

bool FcBufferedStream::seek(fwError& error, int64_t& position, FwSeek from) {
  if (mode_ == Mode::write && !flush(error)) return false;
  int64_t base = from == FwSeek::current ? start_ + static_cast<int64_t>(at_) : 0;
  if (from == FwSeek::end && !extent(error, base)) return false;
  if (__builtin_add_overflow(base, position, &position) || position < 0) {
    return FwErrorSet(error, fwErrorOutOfRange);
  }
  at_end_ = false;
  const bool at_hand = position >= start_ && position - start_ <= std::ssize(buffer_);
  if (at_hand) at_ = static_cast<size_t>(position - start_);
  return at_hand || move_to(error, position);
}

}  // namespace rip
