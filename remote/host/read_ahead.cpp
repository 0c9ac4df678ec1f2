// Reads a host server's file ahead.
#include "remote/host/read_ahead.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <system_error>
#include <utility>

#include "remote/system/threads.h"
#include "remote/system/wire.h"

namespace rip {
namespace {

constexpr size_t kMostChunks = 8;

using Chunk = std::unique_ptr<TsnTypes::OctetString>;

// Null for any answer but some of the bytes that were asked for.
Chunk fetch(HostInterface::File_ptr file, int64_t position, int64_t size) try {
  const auto asked = CORBA::ULong(std::min<int64_t>(ReadAhead::kChunkSize, size - position));
  CORBA::ULong count = 0;
  Chunk chunk(with_retries([&] { return file->read_bytes_1(to_words(position), count = asked); }));
  if (count == 0 || count > asked || count != chunk->length()) chunk.reset();
  return chunk;
} catch (...) {
  return nullptr;
}

}  // namespace

struct ReadAhead::Shared {
  void fetch_all(HostInterface::File_ptr file, int64_t position, int64_t size) {
    std::unique_lock lock(mutex);
    while (position < size && !abandoned) {
      lock.unlock();
      Chunk chunk = fetch(file, position, size);
      lock.lock();
      if (!chunk) break;
      position += chunk->length();
      chunks.push_back(std::move(chunk));
      changed.notify_all();
      changed.wait(lock, [&] { return abandoned || chunks.size() < kMostChunks; });
    }
    ended = true;
    changed.notify_all();
  }

  std::mutex mutex;
  std::condition_variable changed;
  std::deque<Chunk> chunks;
  size_t taken = 0;  // of the first
  bool ended = false, abandoned = false;
};

ReadAhead::ReadAhead(HostInterface::File_var file, int64_t position, int64_t size)
    : shared_(std::make_shared<Shared>()) {
  try {
    worker_run([=, shared = shared_] { shared->fetch_all(file, position, size); });
  } catch (const std::system_error&) {
    shared_->ended = true;
  }
}

ReadAhead::~ReadAhead() {
  std::scoped_lock lock(shared_->mutex);
  shared_->abandoned = true;
  shared_->changed.notify_all();
}

bool ReadAhead::wait(std::chrono::milliseconds limit) {
  Shared& shared = *shared_;
  std::unique_lock lock(shared.mutex);
  return shared.changed.wait_for(lock, limit,
                                 [&] { return shared.ended || !shared.chunks.empty(); });
}

size_t ReadAhead::take(std::span<uint8_t> buffer) {
  Shared& shared = *shared_;
  std::scoped_lock lock(shared.mutex);
  if (shared.chunks.empty()) return 0;
  const TsnTypes::OctetString& first = *shared.chunks.front();
  const size_t count = std::min(buffer.size(), first.length() - shared.taken);
  std::copy_n(first.get_buffer() + shared.taken, count, buffer.begin());
  shared.taken += count;
  if (shared.taken == first.length()) {
    shared.chunks.pop_front();
    shared.taken = 0;
    shared.changed.notify_all();
  }
  return count;
}

}  // namespace rip
