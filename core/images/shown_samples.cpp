// The mask in the image's size, and what the filters make of it.
#include "core/images/shown_samples.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "core/interp/errors.h"

namespace rip {

namespace {

// Takes three corners of the image through its inverse matrix into the mask's samples. Three fix
// the whole mapping, and each may miss by less than half a mask sample.
bool covers_same_place(const image_args& image, const image_args& mask) {
  ps_matrix to_mask;
  if (!matrix_inverse(image.matrix, to_mask)) return false;
  matrix_mult(to_mask, mask.matrix, to_mask);
  const double width = image.width, height = image.height;
  const double mask_width = mask.width, mask_height = mask.height;
  auto meet = [&](ps_point corner, ps_point wanted) {
    const ps_point at = transform_point(corner, to_mask);
    return std::abs(at.x - wanted.x) < 0.5 && std::abs(at.y - wanted.y) < 0.5;
  };
  return meet({0, 0}, {0, 0}) && meet({width, 0}, {mask_width, 0}) &&
         meet({0, height}, {0, mask_height});
}

// Steps through `count` places while `parts` parts of the same length are laid along them: calls
// add() for each place that this part meets, and finish() where one ends.
template <typename Add, typename Finish>
bool lay_part(int64_t part, int32_t parts, int32_t count, int32_t& place, Add&& add,
              Finish&& finish) {
  // A place is `parts` long and a part `count`, which avoids fractions. With 2 parts on 3 places,
  // part 0 ends at 3: it finishes place 0 and stops within place 1, which part 1 then meets again.
  const int64_t end = (part + 1) * count;
  do {
    add();
    if ((place + int64_t{1}) * parts > end) return true;
    if (!finish()) return false;
    ++place;
  } while (int64_t{place} * parts < end);
  return true;
}

}  // namespace

ShownSamples::ShownSamples(const image_args& image)
    : image_(image),
      mask_(*image.mask),
      polarity_(image.mask->polarity),
      known_(covers_same_place(image, *image.mask)) {}

bool ShownSamples::open(RowSink& mask_sink) {
  sink_ = &mask_sink;
  const PlaneFormat format = {image_.width, image_.height, 1};
  row_bytes_ = format.bytes(image_.width);
  row_ = pool_array<uint8_t>(mm_pool_temp, row_bytes_);
  return row_ && (plane_ = image_store_plane::create(format));
}

void ShownSamples::close() {
  image_store_plane::destroy(std::exchange(plane_, nullptr));
}

void ShownSamples::add(const uint8_t* row) {
  // After the flip a set bit means shown, whichever polarity the mask has.
  const uint8_t flip = polarity_ ? 0 : 0xff;
  if (mask_.width == image_.width) {
    // Bits are only added, so an image sample is shown as soon as one of the mask samples on it
    // is.
    for (size_t i = 0; i < row_bytes_; ++i) row_[i] |= row[i] ^ flip;
    return;
  }
  int32_t column = 0;
  for (int32_t x = 0; x < mask_.width; ++x) {
    const int painted = (row[x / 8] ^ flip) >> (7 - x % 8) & 1;
    (void)lay_part(
        x, mask_.width, image_.width, column,
        [&] { row_[size_t(column / 8)] |= uint8_t(painted << (7 - column % 8)); },
        [] { return true; });
  }
}

bool ShownSamples::keep() {
  const bool kept = plane_->write_row(row_.get());
  // add() only sets bits, so the next row has to start from 0.
  std::fill_n(row_.get(), row_bytes_, 0);
  return kept;
}

// A mask row is added to each image row that it meets. With 4 mask rows for 2 image rows, the
// second and the fourth call keep one. The sink gets the mask's row unchanged.
bool ShownSamples::take(const uint8_t* row) {
  return lay_part(
             taken_++, mask_.height, image_.height, kept_, [&] { add(row); },
             [this] { return keep(); }) &&
         sink_->take(row);
}

// Each call goes one row further, so it is due once for each image row, after the mask rows that
// lie on it: a row not yet kept is written as it stands, hidden where nothing was added.
const uint8_t* ShownSamples::next_row() {
  // The mask's data may have ended early.
  for (; kept_ <= given_; ++kept_) {
    if (!keep()) return nullptr;
  }
  image_store store = {&plane_, 1};
  StoreInUse in_use(&store);
  const uint8_t* row = samples_.stretch(*plane_, 0, given_++, image_.width);
  return samples_.failed() ? (raise_error(PsError::ioerror), nullptr) : row;
}

// ---------------------------------------------------------------- colours from beside

namespace {

// Holds a window of five rows and gives the middle one, so output runs two rows behind input.
class Spreading : public image_filter {
 public:
  Spreading(ShownSamples& shown, SampleSize size, int32_t components)
      : source_(shown), size_(size), width_(size_t(size.width)), components_(size_t(components)) {}
  bool allocate() {
    return std::ranges::all_of(rows_, [this](Row& row) {
      row.samples = pool_array<uint16_t>(mm_pool_temp, width_ * components_);
      // any_shown() loads eight bytes from x on, and for the last pixel these go beyond the row.
      row.shown = pool_array<uint8_t>(mm_pool_temp, kReach + width_ + kAtOnce);
      return row.samples && row.shown;
    });
  }

  bool push(const uint16_t* row) override {
    const uint8_t* shown = source_.next_row();
    // After the last row, two empty ones bring the last two held rows to the middle of the window.
    return shown && advance(row, shown) &&
           (taken_ < size_.height || (advance(nullptr, nullptr) && advance(nullptr, nullptr)));
  }

 private:
  static constexpr int kReach = 2;
  static constexpr size_t kAtOnce = sizeof(uint64_t);
  struct Row {
    PoolArray<uint16_t> samples;
    PoolArray<uint8_t> shown;  // from kReach pixels before the first on
  };

  // Beyond the image all is hidden.
  bool advance(const uint16_t* row, const uint8_t* shown) {
    std::rotate(rows_, rows_ + 1, std::end(rows_));
    Row& newest = rows_[2 * kReach];
    if (row) {
      std::copy_n(row, width_ * components_, newest.samples.get());
      std::copy_n(shown, width_, &newest.shown[kReach]);
    } else {
      std::fill_n(&newest.shown[kReach], width_, 0);
    }
    return ++taken_ <= kReach || give();
  }

  // Whether there is one within reach of the pixel or the next few.
  bool any_shown(size_t x) const {
    uint64_t any = 0;
    for (const Row& row : rows_) {
      uint64_t some;
      std::memcpy(&some, &row.shown[x], sizeof some);
      any |= some;
    }
    return any != 0;
  }

  // Rows come before columns: a pixel two to the side in the same row wins over the one directly
  // above. Null when what any_shown() saw lies further on.
  const uint16_t* nearest(size_t x) const {
    constexpr size_t kNearestFirst[] = {2, 1, 3, 0, 4};
    for (size_t y : kNearestFirst) {
      for (size_t column : kNearestFirst) {
        if (rows_[y].shown[x + column])
          return &rows_[y].samples[(x + column - kReach) * components_];
      }
    }
    return nullptr;
  }

  // What hidden pixels get in their place is never asked for again.
  bool give() {
    Row& row = rows_[kReach];
    for (size_t x = 0; x < width_; ++x) {
      if (row.shown[x + kReach]) continue;
      if (!any_shown(x)) {
        // The words cover pixels x - 2 to x + 5, so none of x to x + 3 has a shown one in reach.
        // From x = 10 this makes 13, and the loop goes on with 14.
        x += kAtOnce - 2 * kReach - 1;
      } else if (const uint16_t* pixel = nearest(x)) {
        std::copy_n(pixel, components_, &row.samples[x * components_]);
      }
    }
    return next->push(row.samples.get());
  }

  ShownSamples& source_;
  const SampleSize size_;
  const size_t width_, components_;
  Row rows_[2 * kReach + 1];
  int32_t taken_ = 0;
};

// ---------------------------------------------------------------- weights

// Samples use all 16 bits, so that small weights are exact.
class Weights : public image_filter {
 public:
  Weights(SampleSize size, int32_t components, int32_t bits)
      : width_(size_t(size.width)),
        components_(size_t(components)),
        top_((1u << bits) - 1),
        factor_(UINT16_MAX / top_) {}
  bool allocate() {
    return (out_ = pool_array<uint16_t>(mm_pool_temp, width_ * (components_ + 1))) != nullptr;
  }

 protected:
  const size_t width_, components_;
  const uint32_t top_, factor_;
  PoolArray<uint16_t> out_;
};

class Weighing : public Weights {
 public:
  Weighing(ShownSamples& shown, SampleSize size, int32_t components, int32_t bits)
      : Weights(size, components, bits), shown_(shown) {}

  bool push(const uint16_t* row) override {
    const uint8_t* shown = shown_.next_row();
    if (!shown) return false;
    uint16_t* to = out_.get();
    for (size_t x = 0; x < width_; ++x) {
      // With 8 bits the factor is 65535 / 255 = 257: a shown 200 becomes 51400 with weight 65535,
      // a hidden one 0 with weight 0.
      const uint32_t factor = shown[x] ? factor_ : 0;
      for (size_t c = 0; c < components_; ++c) *to++ = static_cast<uint16_t>(*row++ * factor);
      *to++ = static_cast<uint16_t>(top_ * factor);
    }
    return next->push(out_.get());
  }

 private:
  ShownSamples& shown_;
};

class Unweighing : public Weights {
 public:
  using Weights::Weights;

  bool push(const uint16_t* row) override {
    uint16_t* to = out_.get();
    for (size_t x = 0; x < width_; ++x, row += components_ + 1) {
      // Where all were hidden, weight and components are 0, and dividing by 1 gives 0.
      const uint32_t weight = std::max<uint32_t>(row[components_], 1);
      // One shown 200 averaged with a hidden pixel arrives as 25700 with weight 32768: (25700 *
      // 255 + 16384) / 32768 gives 200 again.
      for (size_t c = 0; c < components_; ++c) {
        *to++ = static_cast<uint16_t>((row[c] * top_ + weight / 2) / weight);
      }
    }
    return next->push(out_.get());
  }
};

template <typename Filter, typename... Arguments>
image_filter_ptr create(Arguments&&... arguments) {
  // The class's operator new answers null instead of throwing, so the filter is tested before
  // allocate().
  std::unique_ptr<Filter> filter(new Filter(arguments...));
  return filter && filter->allocate() ? std::move(filter) : nullptr;
}

}  // namespace

image_filter_ptr spreading_filter_create(ShownSamples& shown, SampleSize size, int32_t components) {
  return create<Spreading>(shown, size, components);
}

image_filter_ptr weighing_filter_create(ShownSamples& shown, SampleSize size, int32_t components,
                                        int32_t bits) {
  return create<Weighing>(shown, size, components, bits);
}

// `components` leaves out the weight, here and in weighing_filter_create(), but a filter between
// them has to count it.
image_filter_ptr unweighing_filter_create(SampleSize size, int32_t components, int32_t bits) {
  return create<Unweighing>(size, components, bits);
}

}  // namespace rip
