// The grid of converted colours, and the two ways from it to a pixel.
#include "core/images/color_cache.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "core/colour/color_space.h"
#include "core/images/image_store.h"
#include "core/interp/vm.h"

namespace rip {

// ---------------------------------------------------------------- kept colours

namespace {

// Marks a slot as taken, so that a key of zero differs from a free slot; keys must leave this top
// bit clear.
constexpr uint64_t kUsed = uint64_t{1} << 63;
constexpr size_t kMostBytes = size_t{4} << 20;  // a table that is larger doesn't grow

size_t scattered(uint64_t low, uint64_t high) {
  constexpr uint64_t kMix = 0x9e3779b97f4a7c15;
  return (low ^ high * kMix) * kMix >> 40;
}

}  // namespace

size_t KeptColors::place_of(Slot slot) const {
  // The capacity is a power of two, so the mask works as a remainder. The search ends because keep
  // leaves at least a quarter of the slots free.
  size_t place = scattered(slot.low, slot.high) & (capacity_ - 1);
  while (slots_[place].high && (slots_[place].low != slot.low || slots_[place].high != slot.high)) {
    place = (place + 1) & (capacity_ - 1);
  }
  return place;
}

size_t KeptColors::room() const {
  // How many entries fit into kMostBytes when three quarters of the slots are taken, the point at
  // which keep grows the table.
  return kMostBytes / 4 * 3 / (sizeof(Slot) + levels_ * sizeof(uint16_t));
}

const uint16_t* KeptColors::find(Key key) const {
  // An empty table may have no slots at all, and place_of would read from nowhere.
  if (count_ == 0) return nullptr;
  size_t place = place_of({uint64_t(key), uint64_t(key >> 64) | kUsed});
  // Points into the table, so it holds only until the next keep or clear.
  return slots_[place].high ? &values_[place * levels_] : nullptr;
}

void KeptColors::put(Slot slot, const uint16_t* levels) {
  size_t place = place_of(slot);
  // Counts before the slot is filled, since a key that is already there mustn't count twice.
  count_ += !slots_[place].high;
  slots_[place] = slot;
  std::copy_n(levels, levels_, &values_[place * levels_]);
}

void KeptColors::clear() {
  slots_.reset();
  values_.reset();
  capacity_ = count_ = 0;
}

bool KeptColors::grow() {
  // Past the limit the table starts again from 16 slots; what is lost can be converted again.
  if (bytes() > kMostBytes) clear();
  LowMemoryMode quiet(kSpareMemoryOnly);
  KeptColors larger(levels_);
  larger.capacity_ = std::max<size_t>(2 * capacity_, 16);
  larger.slots_ = pool_array<Slot>(mm_pool_temp, larger.capacity_);
  larger.values_ = pool_array<uint16_t>(mm_pool_temp, larger.capacity_ * levels_);
  if (!larger.slots_ || !larger.values_) return false;
  for (size_t i = 0; i < capacity_; ++i) {
    if (slots_[i].high) larger.put(slots_[i], &values_[i * levels_]);
  }
  *this = std::move(larger);
  return true;
}

void KeptColors::keep(Key key, const uint16_t* levels) {
  // Grows at three quarters: 12 of 16 slots lead to 32. The first call, with 0 of 0, allocates.
  // Without memory the colour just isn't kept.
  if (4 * count_ >= 3 * capacity_ && !grow()) return;
  put({uint64_t(key), uint64_t(key >> 64) | kUsed}, levels);
}

// ---------------------------------------------------------------- the grid

namespace {

constexpr int kLastPoint = 31;
constexpr int kIndexBits = 5;
constexpr int kInputBits = 13;

image_color_cache* innermost;

bool drop(KeptColors& kept, size_t above) {
  if (kept.bytes() <= above) return false;
  kept.clear();
  return true;
}

}  // namespace

image_color_cache::image_color_cache(ExactColors& exact, std::span<const Interval> ranges,
                                     std::span<const uint16_t> tops)
    : exact_(exact),
      ranges_(ranges),
      tops_(tops),
      inputs_(ranges.size()),
      outputs_(tops.size()),
      corners_(size_t{1} << std::min(inputs_, kMostInterpolated)),
      tolerance_(double{vm->user.FasterColorSmoothness} * vm->user.FasterColorSmoothness),
      points_(outputs_),
      cells_(corners_ * outputs_ + 1),
      colors_(outputs_),
      outer_(innermost) {
  // The caches form a chain from the newest outwards, which purge walks; they must be destroyed in
  // the reverse order of their making.
  innermost = this;
}

image_color_cache::~image_color_cache() {
  innermost = outer_;
}

bool image_color_cache::purge(int level) {
  // Level 3 spares tables of colours up to 512 KB, level 2 up to 256 KB, others none. Each call
  // frees one table at most.
  size_t kilobytes = level == 3 ? 512 : level == 2 ? 256 : 0;
  for (image_color_cache* cache = innermost; cache; cache = cache->outer_) {
    if (drop(cache->colors_, kilobytes * 1024)) return true;
    // Points may take four times as much before they go, and at level 3 they stay, as do the
    // cells.
    if (level < 3 && drop(cache->points_, 4 * kilobytes * 1024)) return true;
  }
  return level < 3 && purge_cells();
}

// They only repeat what the points say.
bool image_color_cache::purge_cells() {
  for (image_color_cache* cache = innermost; cache; cache = cache->outer_) {
    if (drop(cache->cells_, 0)) return true;
  }
  return false;
}

KeptColors::Key image_color_cache::key_of(const uint16_t* values, int bits) const {
  Key key = 0;
  for (size_t i = 0; i < inputs_; ++i) key = key << bits | values[i];
  return key;
}

bool image_color_cache::convert_at(const uint16_t* inputs, uint16_t* levels) {
  float values[kMostDithered];
  for (size_t i = 0; i < inputs_; ++i) {
    const Interval& range = ranges_[i];
    values[i] = float(range.low + inputs[i] * (range.high - range.low) / kImageLookupLevels);
  }
  return exact_.convert(values, levels, 1);
}

bool image_color_cache::convert_once(KeptColors& kept, Key key, const uint16_t* inputs,
                                     uint16_t* levels) {
  if (const uint16_t* known = kept.find(key)) {
    std::copy_n(known, outputs_, levels);
    return true;
  }
  if (!convert_at(inputs, levels)) return false;
  kept.keep(key, levels);
  return true;
}

bool image_color_cache::grid_point(const uint16_t* indexes, uint16_t* levels) {
  uint16_t inputs[kMostDithered];
  for (size_t i = 0; i < inputs_; ++i) inputs[i] = static_cast<uint16_t>(indexes[i] * 256);
  return convert_once(points_, key_of(indexes, kIndexBits), inputs, levels);
}

bool image_color_cache::remember(const uint16_t* samples, int bits, const float* values,
                                 uint16_t* levels, int count) {
  for (; count > 0; --count, samples += inputs_, values += inputs_, levels += outputs_) {
    // Keys don't tell what they were made from, so colours kept here for one width of samples
    // can't be mixed with another's, nor with those of interpolate.
    Key key = key_of(samples, bits);
    if (const uint16_t* known = colors_.find(key)) {
      std::copy_n(known, outputs_, levels);
    } else {
      if (!exact_.convert(values, levels, 1)) return false;
      colors_.keep(key, levels);
    }
  }
  return true;
}

// ---------------------------------------------------------------- dither

namespace {

struct DitherTables {
  std::array<uint16_t, 1024> phase, noise;
  std::array<int16_t, 256> bias;  // by the place between two points

  constexpr DitherTables() : phase{}, noise{}, bias{} {
    uint32_t x = 1;
    auto draw = [&x] { return (x = x * 1103515245 + 12345) / 65536 % 32768 / 32767.0; };
    for (uint16_t& value : phase) value = static_cast<uint16_t>(draw() * 1024);
    for (uint16_t& value : noise) value = static_cast<uint16_t>(draw() * 1024 / 3);
    for (int i = 0; i < 256; ++i) {
      // Falls from -42 at 0 to -64 at 64, rises to -21 at 192 and returns to -42 at 255.
      int value = i < 64 ? -(256 + 2 * i) / 6 : i < 192 ? (i - 256) / 3 : (256 - 2 * i) / 6;
      bias[size_t(i)] = static_cast<int16_t>(value);
    }
  }
};
constexpr DitherTables kDither;

// The ends of the range stay where they are: paper gets no dots, and solids no holes.
uint16_t dithered_index(int value, int noise) {
  // At value 0 the largest noise, 341, adds 255, which still gives point 0.
  bool at_end = value < 64 || value >= kImageLookupLevels - 64;
  // Halfway between points, at 128, the bias is -42, and noise from 0 to 341 lifts the sum to the
  // next point from 170 on, so about half the time.
  int moved = at_end ? value + 3 * noise / 4 : value + kDither.bias[size_t(value % 256)] + noise;
  return static_cast<uint16_t>(std::clamp(moved / 256, 0, kLastPoint));
}

}  // namespace

bool image_color_cache::dither(const uint16_t* inputs, uint16_t* levels, int count) {
  for (auto left = uint32_t(count); left > 0; --left, inputs += inputs_, levels += outputs_) {
    uint16_t indexes[kMostDithered];
    for (size_t i = 0; i < inputs_; ++i) {
      uint32_t step = kDither.phase[(blocks_ + inputs_ - 1 - i) % 1024] + blocks_ + 4 * left;
      // The sum carries on from pixel to pixel and from call to call, so the noise depends on what
      // was dithered before.
      running_ = (running_ + step) % 1024;
      indexes[i] = dithered_index(inputs[i], kDither.noise[(step + running_) % 1024]);
    }
    if (!grid_point(indexes, levels)) return false;
  }
  ++blocks_;
  return true;
}

// ---------------------------------------------------------------- interpolation

// Where each ink has a grain of its own, as in scans of stones or plates, nearly every pixel has a
// cell for itself, whose corners cost far more than the pixel. So as many cells as fit into memory
// must have served enough pixels before there may be others; if not, the rest of the picture is
// converted exactly. Only the samples decide, for memory comes and goes. Three components have so
// few points that these always pay.
void image_color_cache::count_cell(Key key) {
  // Two cells may share a place, and then count as one, so the count can only be too low.
  const size_t place = scattered(uint64_t(key), 0) % entered_->size();
  if (entered_->test(place)) return;
  entered_->set(place);
  if (++cells_entered_ < cells_.room()) return;
  // With four components a cell has 16 corners, so the cells must have served at least 4 pixels
  // each on average. Once false, this stays false, as interpolate no longer calls count_cell.
  cells_pay_ = inputs_ <= 3 || pixels_ >= cells_entered_ * corners_ / 4;
  entered_->reset();
  cells_entered_ = pixels_ = 0;
}

// Bit i of a corner's number tells whether it is the upper one in component i.
void image_color_cache::blend(const int* fractions, uint16_t* levels) {
  for (size_t output = 0; output < outputs_; ++output) {
    const uint16_t* corner = &cell_[output];
    int64_t* sums = sums_.get();
    size_t pairs = corners_ / 2;
    for (size_t k = 0; k < pairs; ++k, corner += 2 * outputs_) {
      // Component 0 joins neighbouring corners. The sums are 256 times too large until the end:
      // 100 and 200 at a fraction of 64 give 32000, and so level 125.
      sums[k] = 256 * corner[0] + (corner[outputs_] - corner[0]) * fractions[0];
    }
    // Each further component halves the number of sums in place: sum k is overwritten only after
    // it has been read. With one component the loop ends at once.
    for (const int* fraction = fractions + 1; pairs /= 2; ++fraction) {
      for (size_t k = 0; k < pairs; ++k) {
        sums[k] = (256 * sums[2 * k] + (sums[2 * k + 1] - sums[2 * k]) * *fraction + 128) >> 8;
      }
    }
    levels[output] = static_cast<uint16_t>((sums[0] + 128) >> 8);
  }
}

bool image_color_cache::test_cell(const uint16_t* indexes) {
  uint16_t centre[kMostInterpolated], exact[kMostComponents], estimate[kMostComponents];
  int halves[kMostInterpolated];
  for (size_t i = 0; i < inputs_; ++i) {
    centre[i] = static_cast<uint16_t>(std::min(indexes[i] * 256 + 128, kImageLookupLevels));
    halves[i] = 128;
  }
  if (!convert_at(centre, exact)) return false;
  blend(halves, estimate);
  double error = 0;
  const bool is_gray =
      std::count(indexes, indexes + inputs_, indexes[0]) == std::ptrdiff_t(inputs_);
  for (size_t i = 0; i < outputs_; ++i) {
    // Gray that is printed in black ink has colours all around it, but no specks of them.
    if (is_gray && exact[i] == tops_[i] && estimate[i] < exact[i]) error = HUGE_VAL;
    // A difference of one level is forgiven; 3 levels of 255 count as 2/255.
    double miss = std::max(std::abs(estimate[i] - exact[i]) - 1, 0) / double(tops_[i]);
    error += miss * miss;
  }
  // The verdict sits behind the corners, so it is kept and copied together with them.
  cell_[corners_ * outputs_] = error <= tolerance_;
  return true;
}

bool image_color_cache::enter_cell(const uint16_t* indexes, Key key) {
  if (const uint16_t* known = cells_.find(key)) {
    std::copy_n(known, corners_ * outputs_ + 1, cell_.get());
    return true;
  }
  for (size_t corner = 0; corner < corners_; ++corner) {
    uint16_t point[kMostInterpolated];
    for (size_t i = 0; i < inputs_; ++i) {
      // Corner 5, binary 101, is the upper one in components 0 and 2. At the last point upper and
      // lower coincide.
      point[i] = static_cast<uint16_t>(std::min(indexes[i] + int(corner >> i & 1), kLastPoint));
    }
    if (!grid_point(point, &cell_[corner * outputs_])) return false;
  }
  if (!test_cell(indexes)) return false;
  cells_.keep(key, cell_.get());
  return true;
}

bool image_color_cache::interpolate(const uint16_t* inputs, uint16_t* levels, int count) {
  if (!cell_) cell_ = pool_array<uint16_t>(mm_pool_temp, corners_ * outputs_ + 1);
  if (!sums_) sums_ = pool_array<int64_t>(mm_pool_temp, corners_ / 2);
  if (!entered_) entered_ = pool_new<CellSet>(mm_pool_temp);
  if (!cell_ || !sums_ || !entered_) return false;
  for (; count > 0; --count, inputs += inputs_, levels += outputs_) {
    uint16_t indexes[kMostInterpolated];
    int fractions[kMostInterpolated] = {};
    for (size_t i = 0; i < inputs_; ++i) {
      // An input of 1000 lies at index 3, with a fraction of 232.
      indexes[i] = inputs[i] / 256;
      fractions[i] = inputs[i] % 256;
    }
    Key key = key_of(indexes, kIndexBits);
    ++pixels_;
    // Successive pixels in the same cell use cell_ as it is, without counting or looking it up.
    if (cells_pay_ && key != cell_key_) {
      count_cell(key);
      if (!enter_cell(indexes, key)) return false;
      cell_key_ = key;
    }
    // Asked again, as count_cell may just have given up on cells. Where the cell has failed its
    // test, the exact colour is taken and kept.
    if (cells_pay_ && cell_[corners_ * outputs_]) {
      blend(fractions, levels);
    } else if (!convert_once(colors_, key_of(inputs, kInputBits), inputs, levels)) {
      return false;
    }
  }
  return true;
}

}  // namespace rip
