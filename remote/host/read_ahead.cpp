// Reads a host server's file ahead.
#include "remote/host/read_ahead.h"

#include <algorithm>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <system_error>
#include <vector>

#include "remote/system/calls.h"
#include "remote/system/threads.h"
#include "remote/system/wire.h"

namespace rip {
namespace {

constexpr int64_t kRingSize = 3 * ReadAhead::kChunkSize;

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

// The bytes wait in a ring. Chunks that were kept and freed in bursts would have the heap shrink
// and grow all the time, which takes longer than fetching them.
struct ReadAhead::Shared {
  explicit Shared(int64_t length) : ring(static_cast<size_t>(std::min(length, kRingSize))) {}

  void put(std::span<const uint8_t> bytes) {
    const size_t end = (first + filled) % ring.size();
    const size_t before_wrap = std::min(bytes.size(), ring.size() - end);
    std::memcpy(ring.data() + end, bytes.data(), before_wrap);
    std::memcpy(ring.data(), bytes.data() + before_wrap, bytes.size() - before_wrap);
    filled += bytes.size();
  }

  void fetch_all(HostInterface::File_ptr file, int64_t position, int64_t size) {
    const CallsOfThread scope(calls);
    while (position < size) {
      const Chunk chunk = fetch(file, position, size);
      if (!chunk) break;
      position += chunk->length();
      std::unique_lock lock(mutex);
      changed.wait(lock, [&] { return abandoned || filled + chunk->length() <= ring.size(); });
      if (abandoned) return;
      put({chunk->get_buffer(), chunk->length()});
      changed.notify_all();
    }
    std::scoped_lock lock(mutex);
    ended = true;
    changed.notify_all();
  }

  std::mutex mutex;
  std::condition_variable changed;
  std::vector<uint8_t> ring;
  size_t first = 0, filled = 0;
  bool ended = false, abandoned = false;
  const std::shared_ptr<Calls> calls = std::make_shared<Calls>();
};

ReadAhead::ReadAhead(HostInterface::File_var file, int64_t position, int64_t size)
    : shared_(std::make_shared<Shared>(size - position)) {
  try {
    worker_run([=, shared = shared_] { shared->fetch_all(file, position, size); });
  } catch (const std::system_error&) {
    shared_->ended = true;
  }
}

ReadAhead::~ReadAhead() {
  shared_->calls->give_up();
  std::scoped_lock lock(shared_->mutex);
  shared_->abandoned = true;
  shared_->changed.notify_all();
}

bool ReadAhead::wait(std::chrono::milliseconds limit) {
  Shared& shared = *shared_;
  std::unique_lock lock(shared.mutex);
  return shared.changed.wait_for(lock, limit, [&] { return shared.ended || shared.filled > 0; });
}

size_t ReadAhead::take(std::span<uint8_t> buffer) {
  Shared& shared = *shared_;
  std::scoped_lock lock(shared.mutex);
  const size_t count = std::min({buffer.size(), shared.filled, shared.ring.size() - shared.first});
  if (count == 0) return 0;
  std::copy_n(shared.ring.data() + shared.first, count, buffer.begin());
  shared.first = (shared.first + count) % shared.ring.size();
  shared.filled -= count;
  if (shared.filled <= shared.ring.size() / 2) shared.changed.notify_all();
  return count;
}

}  // namespace rip
