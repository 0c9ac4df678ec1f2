// Voids and clusters. Every pixel of a set spreads a bell of energy around it. Half of all pixels,
// chosen at random, are moved from where it is highest to where it is lowest until they rest. Then
// that half is thinned out, always where it is densest, and so is the other one: which gives the
// order from the middle towards both ends. As a set gets thin its bells widen, so that neighbours
// go on feeling each other.
#include "core/halftone/blue_noise.h"

#include <algorithm>

namespace rip {
namespace {

class PixelSet {
 public:
  PixelSet(int32_t side, NoiseReach reach, std::vector<uint8_t> members)
      : side_(side), reach_(reach), members_(std::move(members)), densest_(size_t(side)) {
    spread();
  }

  // The member with the most energy around it.
  uint32_t cluster() const {
    return *std::ranges::max_element(densest_, {},
                                     [this](uint32_t pixel) { return weight(pixel); });
  }

  void change(uint32_t pixel, bool member) {
    members_[pixel] = member;
    add_bell(pixel, member ? 1 : -1);
    int32_t y = int32_t(pixel) / side_;
    for (int32_t dy = -radius_; dy <= radius_; ++dy) find_densest((y + dy + side_) % side_);
  }

  // Doubles the area of the bells.
  void widen() {
    widening_ *= 2;
    spread();
  }

 private:
  int32_t weight(uint32_t pixel) const { return members_[pixel] ? energy_[pixel] : -1; }

  void spread() {
    bell_ = {1 << 20};
    while (bell_.back() > 64)
      bell_.push_back(int32_t(int64_t{bell_.back()} * uint32_t(reach_) >> 16));
    radius_ = 1;
    while (2 * radius_ + 3 <= side_ && radius_ * radius_ < int32_t(bell_.size()) * widening_)
      ++radius_;
    window_.clear();
    for (int32_t dy = -radius_; dy <= radius_; ++dy) {
      for (int32_t dx = -radius_; dx <= radius_; ++dx)
        window_.push_back(bell_at(dx * dx + dy * dy));
    }
    energy_.assign(members_.size(), 0);
    for (uint32_t pixel = 0; pixel < members_.size(); ++pixel) {
      if (members_[pixel]) add_bell(pixel, 1);
    }
    for (int32_t y = 0; y < side_; ++y) find_densest(y);
  }

  int32_t bell_at(int32_t squared) const {
    auto step = size_t(squared / widening_);
    if (step + 1 >= bell_.size()) return 0;
    return bell_[step] - (bell_[step] - bell_[step + 1]) * (squared % widening_) / widening_;
  }

  void add_bell(uint32_t pixel, int32_t sign) {
    int32_t left = (int32_t(pixel) % side_ - radius_ + side_) % side_, y = int32_t(pixel) / side_;
    const int32_t* value = window_.data();
    for (int32_t dy = -radius_; dy <= radius_; ++dy) {
      int32_t* row = &energy_[size_t((y + dy + side_) % side_ * side_)];
      for (int32_t i = 0, x = left; i <= 2 * radius_; ++i, x = x + 1 < side_ ? x + 1 : 0) {
        row[x] += sign * *value++;
      }
    }
  }

  void find_densest(int32_t y) {
    auto first = uint32_t(y * side_), best = first;
    int32_t most = -1;
    for (uint32_t pixel = first; pixel < first + uint32_t(side_); ++pixel) {
      if (energy_[pixel] > most && members_[pixel]) most = energy_[pixel], best = pixel;
    }
    densest_[size_t(y)] = best;
  }

  int32_t side_;
  NoiseReach reach_;
  std::vector<uint8_t> members_;
  std::vector<uint32_t> densest_;  // of each row
  std::vector<int32_t> energy_;
  std::vector<int32_t> bell_;    // by squared distance, before widening
  std::vector<int32_t> window_;  // the bell around a pixel, row by row
  int32_t widening_ = 1;
  int32_t radius_ = 0;
};

std::vector<uint8_t> random_half(size_t count, uint32_t seed) {
  std::vector<uint8_t> members(count);
  std::fill_n(members.begin(), count / 2, 1);
  uint64_t state = seed;
  for (size_t i = count; i > 1; --i) {
    state = state * 6364136223846793005u + 1442695040888963407u;
    std::swap(members[i - 1], members[(state >> 33) % i]);
  }
  return members;
}

// The densest cluster of one set is the widest void of the other.
void bring_to_rest(PixelSet& one, PixelSet& other, size_t count) {
  for (size_t moves = 0; moves < count; ++moves) {
    uint32_t from = one.cluster();
    one.change(from, false);
    other.change(from, true);
    uint32_t to = other.cluster();
    one.change(to, true);
    other.change(to, false);
    if (to == from) return;
  }
}

// Writes the members as they go, the last one at `end`.
template <typename Iterator>
void thin_out(PixelSet& set, size_t members, size_t count, Iterator end) {
  for (size_t thin = count / 16; members > 0; --members) {
    if (members == thin && members > 1) {
      set.widen();
      thin /= 2;
    }
    uint32_t pixel = set.cluster();
    set.change(pixel, false);
    end[std::ptrdiff_t(members) - 1] = pixel;
  }
}

}  // namespace

std::vector<uint32_t> blue_noise_order(int32_t side, uint32_t seed, NoiseReach reach) {
  size_t count = size_t(side) * size_t(side);
  std::vector<uint8_t> half = random_half(count, seed);
  PixelSet early(side, reach, half);
  for (uint8_t& member : half) member = !member;
  PixelSet late(side, reach, half);
  bring_to_rest(early, late, count);
  std::vector<uint32_t> order(count);
  thin_out(early, count / 2, count, order.begin());
  thin_out(late, count - count / 2, count, order.rbegin());
  return order;
}

}  // namespace rip
