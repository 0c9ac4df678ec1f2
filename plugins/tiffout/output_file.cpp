// The bytes of one file, collected into large requests.
#include "plugins/tiffout/output_file.h"

#include <algorithm>
#include <utility>

namespace rip::plugin::tiffout {
namespace {

using Action = OutputRequest::Action;

constexpr size_t kPieceSize = 256 * 1024;
constexpr size_t kMostWaiting = 8;  // so a page is written within a few megabytes

}  // namespace

// Whoever takes a request must submit it or put it back in spare_. A used one keeps its old
// channel, whence and offset, so the caller sets those that its action needs.
OutputRequest& OutputFile::request(Action action) {
  if (spare_.empty()) spare_.push_back(queue_.make_request());
  OutputRequest& request = *spare_.back();
  spare_.pop_back();
  request.action = action;
  request.data.clear();
  return request;
}

// Only the first failure is kept, so later ones that follow from it cannot hide the cause.
void OutputFile::note(int status, int64_t detail) {
  if (status == kStatusSuccess || result_.failed()) return;
  const OutputStatusText* text = queue_.status_text(status);
  result_ = {status, platform::Error(detail), text ? *text : result_.words};
}

void OutputFile::collect() {
  while (OutputRequest* done = queue_.next_completed()) {
    note(done->status, done->detail);
    spare_.push_back(done);
  }
}

OutputResult OutputFile::create(const std::string& path) {
  size_ = 0;
  result_ = {};
  const std::vector<OutputQueue::Channel> channels = queue_.channels();
  if (channels.empty() || !queue_.parameters().set("/FileName", path)) {
    note(kCannotCreate, int64_t(platform::Error::invalid));
    return result_;
  }
  OutputRequest& open = request(Action::open);
  open.channel = channels.front().number;
  queue_.submit_and_wait(open);
  note(open.status, open.detail);
  spare_.push_back(&open);
  return result_;
}

void OutputFile::hand_over() {
  // The pointer is cleared as the piece goes, so that the next append starts another and never
  // touches one that the queue holds.
  if (filling_) queue_.submit(*std::exchange(filling_, nullptr));
  collect();
}

// size_ counts what was given, even after a failure. With nothing collected yet, 600 KiB make two
// full pieces of 256 KiB, and 88 KiB stay in filling_ until more data, overwrite or close sends
// them.
void OutputFile::append(const uint8_t* data, size_t size) {
  size_ += int64_t(size);
  while (size > 0 && !result_.failed()) {
    if (!filling_) {
      filling_ = &request(Action::write);
      filling_->data.reserve(kPieceSize);
    }
    std::vector<uint8_t>& piece = filling_->data;
    const size_t part = std::min(size, kPieceSize - piece.size());
    piece.insert(piece.end(), data, data + part);
    data += part;
    size -= part;
    if (piece.size() == kPieceSize) hand_over();
  }
}

void OutputFile::seek(OutputRequest::Whence whence, int64_t offset) {
  OutputRequest& seek = request(Action::seek);
  seek.whence = whence;
  seek.offset = offset;
  queue_.submit(seek);
}

// What append has collected must go first, or it would land at the position sought here. The last
// seek lets later pieces continue at the end. size_ stays as it is, so the data must lie within
// what was appended before.
void OutputFile::overwrite(int64_t position, const std::vector<uint8_t>& data) {
  hand_over();
  seek(OutputRequest::Whence::start, position);
  OutputRequest& write = request(Action::write);
  write.data = data;
  queue_.submit(write);
  seek(OutputRequest::Whence::end, 0);
}

bool OutputFile::has_room() {
  if (queue_.outstanding() >= kMostWaiting) collect();
  return queue_.outstanding() < kMostWaiting;
}

void OutputFile::close() {
  hand_over();
  // The last piece is already submitted here, so the close comes behind it in the queue.
  if (queue_.started()) queue_.submit(request(Action::close));
}

bool OutputFile::closed() {
  collect();
  return queue_.outstanding() == 0;
}

OutputResult OutputFile::result() {
  collect();
  return result_;
}

}  // namespace rip::plugin::tiffout
