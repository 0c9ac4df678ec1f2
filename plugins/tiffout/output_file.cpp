// A file that a thread of its own writes.
#include "plugins/tiffout/output_file.h"

#include <algorithm>

namespace rip::plugin::tiffout {
namespace {

constexpr size_t kPieceSize = 256 * 1024;
constexpr size_t kMostWaiting = 8;  // so a page is written within a few megabytes

}  // namespace

const char* short_text(OutputStatus status) {
  switch (status) {
    case OutputStatus::success:
      return "Success";
    case OutputStatus::cancelled:
      return "Cancelled";
    case OutputStatus::create_failed:
      return "CreateFile";
    case OutputStatus::write_failed:
      return "WriteFile";
  }
  return "";
}

const char* long_text(OutputStatus status) {
  switch (status) {
    case OutputStatus::success:
      return "No error detected";
    case OutputStatus::cancelled:
      return "Request was cancelled";
    case OutputStatus::create_failed:
      return "Unable to create file";
    case OutputStatus::write_failed:
      return "Error reported by WriteFile";
  }
  return "";
}

OutputFile::~OutputFile() {
  if (!writer_.joinable()) return;
  {
    const std::lock_guard lock(mutex_);
    if (stage_ != Stage::closed) stage_ = Stage::cancelled;
  }
  changed_.notify_one();
  writer_.join();
}

OutputResult OutputFile::create(const std::string& path) {
  using namespace platform;
  const Error error = open_file(path, kWrite | kCreate | kExclusive, file_);
  if (error != Error::none) return {OutputStatus::create_failed, error};
  spare_.reserve(kMostWaiting);  // the writer itself allocates nothing
  writer_ = std::thread([this] { write_pieces(); });
  return {};
}

void OutputFile::append(const uint8_t* data, size_t size) {
  while (size > 0) {
    if (filling_.data.capacity() == 0) filling_.data.reserve(kPieceSize);
    const size_t part = std::min(size, kPieceSize - filling_.data.size());
    filling_.data.insert(filling_.data.end(), data, data + part);
    data += part;
    size -= part;
    size_ += int64_t(part);
    if (filling_.data.size() == kPieceSize) hand_over(std::move(filling_));
  }
}

void OutputFile::overwrite(int64_t position, const std::vector<uint8_t>& data) {
  hand_over(std::move(filling_));
  hand_over({position, data});
}

// The writer gets a piece, and `filling_` a buffer at the file's end.
void OutputFile::hand_over(Piece piece) {
  {
    const std::lock_guard lock(mutex_);
    if (!piece.data.empty()) waiting_.push_back(std::move(piece));
    filling_ = {size_, {}};
    if (!spare_.empty()) {
      filling_.data = std::move(spare_.back());
      filling_.data.clear();
      spare_.pop_back();
    }
  }
  changed_.notify_one();
}

bool OutputFile::has_room() const {
  const std::lock_guard lock(mutex_);
  return waiting_.size() < kMostWaiting;
}

void OutputFile::close() {
  hand_over(std::move(filling_));
  {
    const std::lock_guard lock(mutex_);
    if (stage_ == Stage::open) stage_ = Stage::closing;
  }
  changed_.notify_one();
}

bool OutputFile::closed() const {
  const std::lock_guard lock(mutex_);
  return stage_ == Stage::closed;
}

OutputResult OutputFile::result() const {
  const std::lock_guard lock(mutex_);
  return result_;
}

void OutputFile::write_pieces() {
  using platform::Error;
  std::unique_lock lock(mutex_);
  for (;;) {
    changed_.wait(lock, [this] { return !waiting_.empty() || stage_ != Stage::open; });
    if (stage_ == Stage::cancelled || waiting_.empty()) break;
    Piece piece = std::move(waiting_.front());
    waiting_.pop_front();
    if (!result_.failed()) {
      lock.unlock();
      const Error error = write_at(file_, piece.position, piece.data.data(), piece.data.size());
      lock.lock();
      if (error != Error::none) result_ = {OutputStatus::write_failed, error};
    }
    if (piece.data.capacity() >= kPieceSize && spare_.size() < kMostWaiting) {
      spare_.push_back(std::move(piece.data));
    }
  }
  if (stage_ == Stage::cancelled && !result_.failed()) result_.status = OutputStatus::cancelled;

  // Some disks say only now that they are full.
  const bool complete = !result_.failed();
  lock.unlock();
  Error error = complete ? sync_file(file_) : Error::none;
  const Error last = file_.close();
  if (error == Error::none) error = last;
  lock.lock();
  if (complete && error != Error::none) result_ = {OutputStatus::write_failed, error};
  stage_ = Stage::closed;
}

}  // namespace rip::plugin::tiffout
