// Interpolation and resampling.
#include "core/images/scaling_filters.h"

#include <algorithm>
#include <cmath>

namespace rip {

namespace {

// Both filters take rows of 16-bit samples through push and hand finished rows to next. A row is
// first brought to the target's width, so the buffers have the length of a row that goes out.
// Interpolation holds the last two rows and may give none or several for one that comes;
// Resampling adds up weighted rows and gives at most one. taken_ and given_ carry the position
// from call to call, so rows must come in order from the top.
class Scaling : public image_filter {
 protected:
  Scaling(SampleSize from, SampleSize to, int32_t components)
      : from_(from),
        to_(to),
        components_(size_t(components)),
        size_(size_t(to.width) * components_) {}

  template <typename Sample>
  bool allocate_row(PoolArray<Sample>& row) const {
    return (row = pool_array<Sample>(mm_pool_temp, size_)) != nullptr;
  }

  SampleSize from_, to_;
  size_t components_;
  size_t size_;        // of a row that goes out
  int32_t taken_ = 0;  // rows
  int32_t given_ = 0;
  PoolArray<uint16_t> out_;
};

// The first sample that goes out lies on the first edge of the source, the last on its last.
class Interpolation : public Scaling {
 public:
  Interpolation(SampleSize from, SampleSize to, int32_t components)
      : Scaling(from, to, components) {}
  bool allocate() { return allocate_row(out_) && allocate_row(upper_) && allocate_row(lower_); }

  bool push(const uint16_t* row) override {
    // lower_ has the newest row and upper_ the one before it. The oldest buffer is written over.
    std::swap(upper_, lower_);
    widen(row, lower_.get());
    int32_t newest = taken_++;
    if (to_.height == from_.height) return next->push(lower_.get());
    // Gives the rows that lie no further down than the newest. From 2 rows to 4 the places are 0,
    // about 1/6, about 5/6 and 1: the first goes out with row 0, the others with row 1.
    for (; given_ < to_.height; ++given_) {
      // In rows from the centre of the first, with 32 bits of fraction.
      int64_t step = (int64_t{from_.height} << 32) / (to_.height - 1);
      // Half a row is taken off because places count from a centre, not from the edge. Clamping
      // repeats the outermost rows, and it keeps upper_ from being used before a second row has
      // come.
      int64_t place = std::clamp(given_ * step - (int64_t{1} << 31), int64_t{0},
                                 int64_t{from_.height - 1} << 32);
      if (place > int64_t{newest} << 32) break;
      bool on_newest = place == int64_t{newest} << 32;
      // The cast drops the whole rows, and the shift leaves 14 bits of the fraction: the weight of
      // lower_ out of 16384.
      if (!next->push(on_newest ? lower_.get() : between(uint32_t(place) >> 18))) return false;
    }
    return true;
  }

 private:
  void widen(const uint16_t* row, uint16_t* wide) const {
    if (to_.width == from_.width) return void(std::copy_n(row, size_, wide));
    double step = double(from_.width) / (to_.width - 1);
    for (int32_t x = 0; x < to_.width; ++x) {
      double place = std::clamp(x * step - 0.5, 0.0, from_.width - 1.0);
      auto column = static_cast<int32_t>(place);
      double weight = place - column;
      const uint16_t* left = row + size_t(column) * components_;
      // On the last column the weight is 0, and right stays on left so that nothing past the row
      // is read.
      const uint16_t* right = weight > 0 ? left + components_ : left;
      for (size_t c = 0; c < components_; ++c) {
        *wide++ = static_cast<uint16_t>(left[c] * (1 - weight) + right[c] * weight + 0.5);
      }
    }
  }

  const uint16_t* between(uint32_t weight) {
    constexpr uint32_t kWhole = 16384;
    for (size_t i = 0; i < size_; ++i) {
      // The sum is at most 16384 * 65535, which fits in 32 bits even with the half that is added
      // for rounding.
      uint32_t sum = weight * lower_[i] + (kWhole - weight) * upper_[i];
      out_[i] = static_cast<uint16_t>((sum + kWhole / 2) / kWhole);
    }
    return out_.get();
  }

  PoolArray<uint16_t> upper_, lower_;
};

// Lengths are counted so that a sample of the source has the target's size and the other way round.
// Then every weight is a whole number, and nothing is rounded but the mean.
class Resampling : public Scaling {
 public:
  Resampling(SampleSize from, SampleSize to, int32_t components) : Scaling(from, to, components) {}
  bool allocate() { return allocate_row(out_) && allocate_row(narrow_) && allocate_row(sums_); }

  bool push(const uint16_t* row) override {
    narrow(row);
    // From 3 rows to 2, a source row is 2 long and an output row 3. Row 0 adds 2. Row 1 adds 1,
    // which completes the first output, and leaves 1 for the second. Row 2 adds the last 2.
    int64_t top = int64_t{taken_++} * to_.height, bottom = top + to_.height;
    int64_t end = (given_ + int64_t{1}) * from_.height;
    add(std::min(bottom, end) - top);
    if (bottom < end) return true;
    // The weights in one output sample add up to from_.width across and from_.height down.
    double area = double(from_.width) * from_.height;
    for (size_t i = 0; i < size_; ++i) {
      out_[i] = static_cast<uint16_t>(sums_[i] / area + 0.5);
      sums_[i] = 0;
    }
    ++given_;
    // What is left of this row belongs to the next output, so the sums have to be cleared before
    // it is added.
    add(bottom - end);
    return next->push(out_.get());
  }

 private:
  // Leaves weighted sums, not means: the samples a, b, c brought to a width of 2 give 2a + b and b
  // + 2c.
  void narrow(const uint16_t* row) {
    std::fill_n(narrow_.get(), size_, 0);
    int64_t* sum = narrow_.get();
    int64_t room = from_.width;  // in the sample that `sum` stands on
    for (int32_t x = 0; x < from_.width; ++x, row += components_) {
      int64_t part = std::min<int64_t>(room, to_.width), rest = to_.width - part;
      for (size_t c = 0; c < components_; ++c) sum[c] += part * row[c];
      if ((room -= part) > 0) continue;
      sum += components_;
      room = from_.width - rest;
      // The test of rest also keeps the last source sample from writing past the end.
      for (size_t c = 0; rest > 0 && c < components_; ++c) sum[c] = rest * row[c];
    }
  }

  // The sums are whole numbers, which a double holds exactly up to 2 to the power of 53.
  void add(int64_t weight) {
    for (size_t i = 0; weight > 0 && i < size_; ++i)
      sums_[i] += double(weight) * double(narrow_[i]);
  }

  PoolArray<int64_t> narrow_;
  PoolArray<double> sums_;
};

template <typename Filter>
image_filter_ptr create(SampleSize from, SampleSize to, int32_t components) {
  std::unique_ptr<Filter> filter(new Filter(from, to, components));
  // If a buffer cannot be had, the filter is freed and the caller gets null.
  return filter && filter->allocate() ? std::move(filter) : nullptr;
}

}  // namespace

image_filter_ptr interpolation_filter_create(SampleSize from, SampleSize to, int32_t components) {
  return create<Interpolation>(from, to, components);
}

// The target must be no larger than the source in either direction, since a source row completes
// at most one output row, and a source sample at most one output sample.
image_filter_ptr resampling_filter_create(SampleSize from, SampleSize to, int32_t components) {
  return create<Resampling>(from, to, components);
}

}  // namespace rip
