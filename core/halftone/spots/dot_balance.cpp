// Rounds of pixels, one for each dot of a supercell, and the order within a round.
#include "core/halftone/spots/dot_balance.h"

#include <algorithm>
#include <queue>
#include <vector>

#include "core/devices/progress_dial.h"
#include "core/interp/run.h"
#include "memory/mm.h"

namespace rip {
namespace {

class CachingProgress {
 public:
  explicit CachingProgress(size_t total) { dial_.open("HalftoneCaching", int64_t(total)); }
  // False when the job is to stop.
  bool reach(size_t done) {
    if (!poll_due()) return true;
    dial_.show(int64_t(done));
    return poll();
  }

 private:
  ProgressDial dial_;
};

// An order as one of its ends sees it: places count from that end, and so does the grouping.
struct End {
  std::span<screen_sample> order;
  bool back;

  size_t index(size_t place) const { return back ? order.size() - 1 - place : place; }
  screen_sample& operator[](size_t place) const { return order[index(place)]; }
  uint32_t group(size_t place) const { return back ? (*this)[place].dot : (*this)[place].gap; }
};

// ---------------------------------------------------------------- rounds

// Hands out the pixels of one end: always the nearest one whose group has not had its turn in this
// round. Searching for it would take as long as a round is, so each group keeps its pixels in a
// chain, and the groups that wait lie in a heap by their nearest pixel.
class Dealer {
 public:
  Dealer(End end, size_t groups, std::vector<bool>& taken)
      : end_(end), taken_(taken), heads_(groups, kNone), counts_(groups) {}

  bool allocate() {
    next_ = pool_array<uint32_t>(mm_pool_temp, end_.order.size());
    if (!next_) return false;
    for (auto place = static_cast<uint32_t>(end_.order.size()); place-- > 0;) {
      next_[place] = std::exchange(heads_[end_.group(place)], place);
    }
    start_round();
    return true;
  }

  // The pixel that is nearest to this end.
  size_t nearest() {
    while (is_taken(nearest_)) ++nearest_;
    return nearest_;
  }

  // `farthest` is left to the other end, unless it is the last of all.
  const screen_sample& deal(size_t farthest) {
    size_t place = next_in_turn();
    bool in_turn = place != kNone && (place != farthest || place == nearest());
    if (!in_turn) {
      // The groups that wait have run out of pixels: one of them passes.
      place = nearest();
      ++*std::ranges::min_element(counts_);
    }
    ++counts_[end_.group(place)];
    taken_[end_.index(place)] = true;
    if (!in_turn || --waiting_count_ == 0) start_round();
    return end_[place];
  }

 private:
  static constexpr uint32_t kNone = ~0u;

  bool is_taken(size_t place) const { return taken_[end_.index(place)]; }

  void enqueue(uint32_t group) {
    uint32_t& head = heads_[group];
    while (head != kNone && is_taken(head)) head = next_[head];
    if (head != kNone) waiting_.push(head);
  }

  void start_round() {
    waiting_ = {};
    waiting_count_ = 0;
    uint32_t fewest = std::ranges::min(counts_);
    for (uint32_t group = 0; group < counts_.size(); ++group) {
      if (counts_[group] != fewest) continue;
      ++waiting_count_;
      enqueue(group);
    }
  }

  uint32_t next_in_turn() {
    while (!waiting_.empty()) {
      uint32_t place = waiting_.top();
      waiting_.pop();
      if (!is_taken(place)) return place;
      enqueue(end_.group(place));  // the other end has taken it
    }
    return kNone;
  }

  End end_;
  std::vector<bool>& taken_;      // by index in the order, for both ends
  PoolArray<uint32_t> next_;      // the place of the group's next pixel
  std::vector<uint32_t> heads_;   // by group
  std::vector<uint32_t> counts_;  // by group: the turns that it has had
  std::priority_queue<uint32_t, std::vector<uint32_t>, std::greater<>> waiting_;
  size_t waiting_count_ = 0;  // with those that have no pixel left
  size_t nearest_ = 0;
};

// ---------------------------------------------------------------- within a round

// How strongly two pixels at a distance keep each other from following closely.
class Repulsion {
 public:
  Repulsion(const screen_cell& cell, int32_t multiplier)
      : width_(size_t(cell.width())), strongest_(~0u / uint32_t(multiplier * multiplier)) {
    auto [a, b, c, d] = cell.upright();
    images_ = {{0, 0}, {a, b}, {-d, c}, {a - d, b + c}, {a + d, b - c}};
    bool square = (a == b && c == d) || (b == 0 && d == 0 && a == c);
    if (!square)
      images_.insert(images_.end(), {{-a, -b}, {d, -c}, {d - a, -b - c}, {-a - d, c - b}});
    near_ = squared((a - d) / multiplier, (b + c) / multiplier);
    // Worth it where there are more pairs of dots than distances.
    auto dots = size_t(multiplier) * size_t(multiplier), size = (width_ + 2) * size_t(b + c + 2);
    if (dots * dots < size) return;
    LowMemoryMode quiet(kNoVMerror);
    table_ = pool_array<uint32_t>(mm_pool_temp, size);
    for (size_t i = 0; table_ && i < size; ++i) {
      table_[i] = compute(int64_t(i % (width_ + 2)), int64_t(i / (width_ + 2)));
    }
  }

  uint32_t between(const screen_sample& one, const screen_sample& other) const {
    int32_t x = std::abs(one.x - other.x), y = std::abs(one.y - other.y);
    return table_ ? table_[size_t(y) * (width_ + 2) + size_t(x)] : compute(x, y);
  }

 private:
  static int64_t squared(int64_t x, int64_t y) { return x * x + y * y; }

  uint32_t compute(int64_t x, int64_t y) const {
    int64_t distance = INT64_MAX;
    for (cell_point image : images_)
      distance = std::min(distance, squared(x - image.x, y - image.y));
    if (distance < near_ || distance == 0)
      return static_cast<uint32_t>(strongest_ / (distance / 4 + 1));
    return distance > 65535 ? 0 : static_cast<uint32_t>(strongest_ / (distance * distance));
  }

  size_t width_;
  uint32_t strongest_;
  int64_t near_;
  std::vector<cell_point> images_;  // of the origin, as the supercell repeats
  PoolArray<uint32_t> table_;
};

// Orders the first round of an end: next is always the pixel that those before it repel least.
bool disperse_round(End end, size_t groups, const Repulsion& repulsion, CachingProgress& progress) {
  std::vector<screen_sample> round(groups);
  for (size_t i = 0; i < groups; ++i) round[i] = end[i];
  std::vector<uint32_t> energies(groups);
  for (size_t i = 0; i + 1 < groups; ++i) {
    const screen_sample placed = round[i];
    size_t least = i + 1;
    uint32_t least_energy = ~0u;
    for (size_t j = i + 1; j < groups; ++j) {
      uint32_t energy = energies[j] += repulsion.between(placed, round[j]);
      if (energy < least_energy) least = j, least_energy = energy;
    }
    std::swap(round[i + 1], round[least]);
    energies[least] = energies[i + 1];
    if (!progress.reach(end.back * groups + i + 1)) return false;
  }
  for (size_t i = 0; i < groups; ++i) end[i] = round[i];
  return true;
}

// Gives the further rounds of an end the order of the first.
bool follow_first_round(End end, size_t groups, size_t rounds) {
  constexpr size_t kNowhere = SIZE_MAX;
  std::vector<size_t> turn(groups, kNowhere);
  for (size_t i = 0; i < groups; ++i) turn[end.group(i)] = i;
  for (size_t start = groups; start < rounds * groups; start += groups) {
    for (size_t k = 0; k + 1 < groups;) {
      uint32_t group = end.group(start + k);
      if (turn[group] == kNowhere || end.group(start + turn[group]) == group) {
        ++k;
      } else {
        std::swap(end[start + k], end[start + turn[group]]);
      }
    }
    if (poll_due() && !poll()) return false;
  }
  return true;
}

}  // namespace

bool balance_order(std::span<screen_sample> order, int32_t multiplier) {
  size_t groups = size_t(multiplier) * size_t(multiplier), count = order.size();
  PoolArray<screen_sample> dealt = pool_array<screen_sample>(mm_pool_temp, count);
  if (!dealt) return false;
  std::vector<bool> taken(count);
  Dealer front({order, false}, groups, taken), back({order, true}, groups, taken);
  if (!front.allocate() || !back.allocate()) return false;
  CachingProgress progress(count);
  for (size_t done = 0; done < count; ++done) {
    if (done % 2 == 0) {
      dealt[done / 2] = front.deal(count - 1 - back.nearest());
    } else {
      dealt[count - 1 - done / 2] = back.deal(count - 1 - front.nearest());
    }
    if (!progress.reach(done)) return false;
  }
  std::copy_n(dealt.get(), count, order.begin());
  return true;
}

bool balance_simple(std::span<screen_sample> order, int32_t multiplier) {
  size_t groups = size_t(multiplier) * size_t(multiplier);
  SampleShuffle shuffle;
  for (; order.size() > 2 * groups; order = order.subspan(groups, order.size() - 2 * groups)) {
    if (!shuffle.mix(order.first(groups), groups) || !shuffle.mix(order.last(groups), groups)) {
      return false;
    }
  }
  return shuffle.mix(order, groups);
}

bool balance_supercell(std::span<screen_sample> order, int32_t multiplier,
                       const screen_cell& cell) {
  size_t groups = size_t(multiplier) * size_t(multiplier), rounds = order.size() / (2 * groups);
  if (rounds == 0) return true;
  Repulsion repulsion(cell, multiplier);
  CachingProgress progress(2 * groups);
  for (End end : {End{order, false}, End{order, true}}) {
    if (!disperse_round(end, groups, repulsion, progress) ||
        !follow_first_round(end, groups, rounds)) {
      return false;
    }
  }
  size_t outer = rounds * groups;
  return balance_simple(order.subspan(outer, order.size() - 2 * outer), multiplier);
}

}  // namespace rip
