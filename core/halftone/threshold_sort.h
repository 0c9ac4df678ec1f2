// Putting a cell's pixels in order.
//
// Which of two equal pixels comes first shapes the dot, so these sorts are part of what a screen
// is: no library's would do in their place. They keep their own stacks, since a job chooses the
// values.
#pragma once

#include <cstdint>
#include <span>

namespace rip {

struct screen_sample {
  float value;
  uint16_t x, y;  // in the box around the cell
  // Of a supercell: the numbers of the gap and of the dot that the pixel belongs to.
  uint32_t gap, dot;
};

// Both ascending, and false when the job is to stop.
[[nodiscard]] bool sort_values_with_index(std::span<screen_sample> samples);
// Keys lie between 0 and `highest`; `xs` and `ys` move with them.
[[nodiscard]] bool sort_u16_by_range(std::span<uint16_t> keys, uint16_t* xs, uint16_t* ys,
                                     uint16_t highest);

// Mixes samples, the same way every time. It uses up their values.
class SampleShuffle {
 public:
  // By keys below `range`. False when the job is to stop.
  [[nodiscard]] bool mix(std::span<screen_sample> samples, size_t range);

 private:
  uint32_t state_ = 0;
};

}  // namespace rip
