// Two sorts that part a range from both ends.
#include "core/halftone/threshold_sort.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "core/interp/run.h"

namespace rip {
namespace {

// Brings what is low before all else, and answers where that ends.
template <typename IsLow, typename Swap>
size_t part_range(size_t left, size_t end, IsLow&& is_low, Swap&& swap) {
  while (true) {
    while (left < end && is_low(left)) ++left;
    while (left < end && !is_low(end - 1)) --end;
    // If the scans have not met, left is not low and end - 1 is low, so they are two places and
    // the exchange cannot cross them. For 5 1 4 2 with low meaning below 4, 5 and 2 change places
    // and the answer is 2.
    if (left == end) return left;
    swap(left++, --end);
  }
}

// The larger of the first value and one near the middle that differs; none when all are equal.
std::optional<float> pivot_of(std::span<const screen_sample> range) {
  // Taking the larger of two different values leaves at least one value below the pivot and one
  // not below it, so both parts are non-empty and the sort always advances. For 3 3 7 3 the pivot
  // is 7, and the parts hold three values and one.
  float first = range[0].value;
  size_t middle = (range.size() - 1) / 2;
  for (size_t i = middle + 1; i < range.size(); ++i) {
    if (range[i].value != first) return std::max(range[i].value, first);
  }
  for (size_t i = middle; i > 0; --i) {
    if (range[i].value != first) return std::max(range[i].value, first);
  }
  return std::nullopt;
}

}  // namespace

bool sort_values_with_index(std::span<screen_sample> samples) {
  std::vector<std::span<screen_sample>> waiting;
  for (std::span<screen_sample> range = samples;;) {
    // A range that is empty, single or all equal is finished, and keeps the order it has.
    std::optional<float> pivot = range.size() > 1 ? pivot_of(range) : std::nullopt;
    if (!pivot) {
      if (waiting.empty()) return true;
      range = waiting.back();
      waiting.pop_back();
      continue;
    }
    // A stop leaves the samples partly sorted, so the caller must not use their order.
    if (poll_due() && !poll()) return false;
    size_t split = part_range(
        0, range.size(), [&](size_t i) { return range[i].value < *pivot; },
        [&](size_t a, size_t b) { std::swap(range[a], range[b]); });
    // The longer part waits, so that few ever do.
    std::span<screen_sample> shorter = range.first(split), longer = range.subspan(split);
    // The range worked on at least halves each time, so 65536 samples keep no more than 16 ranges
    // waiting. Of two equal parts the right one waits.
    if (shorter.size() > longer.size()) std::swap(shorter, longer);
    if (longer.size() > 1) waiting.push_back(longer);
    range = shorter;
  }
}

bool sort_u16_by_range(std::span<uint16_t> keys, uint16_t* xs, uint16_t* ys, uint16_t highest) {
  struct Range {
    size_t first, end;
    int low, high;
  };
  std::vector<Range> waiting = {{0, keys.size(), 0, highest}};
  while (!waiting.empty()) {
    Range range = waiting.back();
    waiting.pop_back();
    if (range.end - range.first < 2 || range.low == range.high) continue;
    if (poll_due() && !poll()) return false;
    // Splits the range of key values, not the pixels, so keys from 0 to 255 need at most 8
    // halvings however they are spread. Rounding up keeps middle above low: 0 to 1 splits into 0
    // and 1, and both parts shrink.
    int middle = (range.low + range.high + 1) / 2;
    size_t split = part_range(
        range.first, range.end, [&](size_t i) { return keys[i] < middle; },
        [&](size_t a, size_t b) {
          // A pixel's key and coordinates move together, or the order would lose its places.
          for (uint16_t* values : {keys.data(), xs, ys}) std::swap(values[a], values[b]);
        });
    waiting.push_back({split, range.end, middle, range.high});
    waiting.push_back({range.first, split, range.low, middle - 1});
  }
  return true;
}

bool SampleShuffle::mix(std::span<screen_sample> samples, size_t range) {
  for (screen_sample& sample : samples) {
    // The product wraps at 32 bits before the remainder is taken, so a wider type would change the
    // shuffle. From state 0 the first states are 13849 and 376443518; with a range of 1000 the
    // keys are 849 and 518. The state carries over, so a second mix continues the sequence.
    state_ = (27181 * state_ + 13849) % 2147483647;
    sample.value = static_cast<float>(state_ % range);
  }
  return sort_values_with_index(samples);
}

}  // namespace rip
