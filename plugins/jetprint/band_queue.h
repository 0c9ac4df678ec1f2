// The program's bands on their way to the writer. Their data stay the program's, which leaves them
// in place until their rows are counted as done.
#pragma once

#include <array>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>

namespace rip::plugin::jetprint {

struct Band {
  const uint8_t* data;  // the planes, one behind the other
  int64_t rows;
};

class BandQueue {
 public:
  static constexpr size_t kCapacity = 1023;

  // False when it is full.
  bool add(Band band) {
    const std::lock_guard lock(mutex_);
    if (added_ - taken_ == kCapacity) return false;
    bands_[added_++ % kCapacity] = band;
    underrun_ = false;
    changed_.notify_one();
    return true;
  }

  // Waits for one; nothing once the queue is closed.
  std::optional<Band> take() {
    std::unique_lock lock(mutex_);
    underrun_ = taken_ == added_ && added_ > 0;
    changed_.wait(lock, [this] { return closed_ || taken_ < added_; });
    if (closed_) return {};
    return bands_[taken_++ % kCapacity];
  }

  void close() {
    const std::lock_guard lock(mutex_);
    closed_ = true;
    changed_.notify_one();
  }

  // Whether the writer has run out of bands in the middle of the page; true once for each time.
  bool take_underrun() {
    const std::lock_guard lock(mutex_);
    const bool happened = underrun_;
    underrun_ = false;
    return happened;
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::array<Band, kCapacity> bands_;
  size_t added_ = 0, taken_ = 0;
  bool underrun_ = false, closed_ = false;
};

}  // namespace rip::plugin::jetprint
