// Memory of a band's size that a worker paints or compresses in, and where its finished bands wait:
// one that is as it was painted, or as many compressed ones as there is space for.
#pragma once

#include <cstdint>
#include <deque>
#include <span>
#include <utility>

namespace rip {

class BandRoom {
 public:
  BandRoom() = default;
  explicit BandRoom(std::span<uint8_t> memory) : memory_(memory.data()), size_(memory.size()) {}

  uint8_t* data() const { return memory_; }
  bool empty() const { return bands_.empty(); }
  // Of two that are empty.
  void swap(BandRoom& other) { std::swap(memory_, other.memory_); }

  // The largest stretch that the next band can have. They go round and round.
  std::span<uint8_t> free_space() const {
    if (empty()) return {data(), size_};
    const size_t first = bands_.front().begin, behind = bands_.back().end;
    if (behind <= first) return {data() + behind, first - behind};
    return size_ - behind > first ? std::span(data() + behind, size_ - behind)
                                  : std::span(data(), first);
  }
  void keep(std::span<const uint8_t> band) {
    const auto begin = static_cast<size_t>(band.data() - data());
    bands_.push_back({begin, begin + band.size()});
  }
  void drop_oldest() { bands_.pop_front(); }
  void drop_newest() { bands_.pop_back(); }

 private:
  struct Stretch {
    size_t begin, end;
  };

  uint8_t* memory_ = nullptr;
  size_t size_ = 0;
  std::deque<Stretch> bands_;
};

}  // namespace rip
