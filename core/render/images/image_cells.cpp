// Finding the cells of a row.
#include "core/render/images/image_cells.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <numeric>

namespace rip {

void ImageCells::provide(size_t width) {
  for (std::vector<int32_t>* cells : {&edges_, &across_, &rows_}) cells->reserve(width + 1);
}

void ImageCells::start(const image_dl_record& record, const pixel_box& box) {
  record_ = &record;
  box_ = box;
  size_t most = size_t(box.x2 - box.x1) + 2;
  room_for(edges_, most);
  room_for(across_, most);
  if (!record.geometry.rotated) return find_columns();
  found_ = {};
  const ps_matrix& m = record.geometry.to_samples;
  joined_ = std::abs(m.a) + std::abs(m.b) < 0.4;
  if (joined_) {
    room_for(rows_, most);
  } else {
    std::iota(edges_.data(), edges_.data() + most, box.x1);
  }
}

int32_t ImageCells::cell_at(int32_t x) const {
  if (x <= first()) return 0;
  return static_cast<int32_t>(std::upper_bound(edges(), edges() + count_, x) - edges()) - 1;
}

int32_t ImageCells::seek(int32_t y) {
  const image_geometry& geometry = record_->geometry;
  if (geometry.rotated) {
    seek_rotated(y);
    return y;
  }
  const SampleWindow& window = record_->window;
  int32_t place = geometry.y.place_at(y);
  down_ =
      geometry.y.sample_of(place) - (geometry.transposed ? window.first_column : window.first_row);
  return std::clamp(geometry.y.edge(place + 1) - 1, y, box_.y2);
}

// ---------------------------------------------------------------- upright

// The next band mostly asks for the same.
void ImageCells::find_columns() {
  const ImageAxis& axis = record_->geometry.x;
  const SampleWindow& window = record_->window;
  Columns wanted = {axis, record_->geometry.transposed ? window.first_row : window.first_column,
                    box_.x1, box_.x2};
  first_edge_ = edges_.data();
  if (wanted == found_) return;
  found_ = wanted;
  count_ = 0;
  bool one_each = axis.pixel_per_sample(), skips = std::abs(axis.step) < 1;
  int32_t place = axis.place_at(box_.x1);
  for (int32_t x = box_.x1; x <= box_.x2; ++place) {
    if (skips && !one_each) place = axis.place_at(x);
    int32_t end = one_each ? x + 1 : axis.edge(place + 1);
    if (end <= x) continue;
    edges_[size_t(count_)] = x;
    across_[size_t(count_++)] = axis.sample_of(place) - wanted.first_sample;
    x = end;
  }
  edges_[size_t(count_)] = box_.x2 + 1;
  consecutive_ = across_[size_t(count_ - 1)] - across_[0] == count_ - 1;
}

const uint8_t* ImageCells::pixels(int32_t index) {
  const image_store_plane& plane = *record_->store.planes[index];
  if (record_->geometry.rotated) {
    return joined_ ? samples_.scattered(plane, across_.data(), rows_.data(), count_)
                   : samples_.along(plane, line_, count_);
  }
  if (record_->geometry.transposed) {
    return samples_.from_column(plane, down_, across_.data(), count_);
  }
  return consecutive_ ? samples_.stretch(plane, across_[0], down_, count_)
                      : samples_.from_row(plane, across_.data(), down_, count_);
}

namespace {

using FourWords = uint32_t __attribute__((vector_size(16)));

// With the first byte of each word highest.
FourWords load_words(const uint8_t* bytes) {
  static_assert(std::endian::native == std::endian::little);
  using Halves = uint16_t __attribute__((vector_size(16)));
  Halves halves;
  std::memcpy(&halves, bytes, sizeof halves);
  halves = halves << 8 | halves >> 8;
  return FourWords(__builtin_shufflevector(halves, halves, 1, 0, 3, 2, 5, 4, 7, 6));
}

}  // namespace

void ImageCells::bits(int32_t plane, bool inverted, uint32_t* words) {
  int32_t before = across_[0] & 7;
  const uint8_t* bytes =
      samples_.bytes(*record_->store.planes[plane], across_[0] - before, down_, count_ + before);
  const uint32_t flip = inverted ? ~0u : 0;
  const uint32_t* end = words + ((last() >> 5) - (first() >> 5)) + 1;
  // The first word begins left of the first cell, in the spare bytes.
  const int32_t start = before - (first() & 31), shift = start & 7;
  for (bytes += start >> 3; words < end; words += 4, bytes += sizeof(FourWords)) {
    FourWords following;  // its highest byte is the one behind the word
    std::memcpy(&following, bytes + 1, sizeof following);
    FourWords four = (load_words(bytes) << shift | following >> 24 >> (8 - shift)) ^ flip;
    std::memcpy(words, &four, sizeof four);
  }
}

// ---------------------------------------------------------------- rotated

namespace {

// One coordinate of the line over `steps` pixels, with `shift` bits of fraction. Both ends are held
// within the `count` samples that there are, and with them everything between.
void fit_line(double start, double step, int32_t steps, int32_t count, int shift, int64_t& place,
              int64_t& place_step) {
  auto fixed = [&](double value) {
    double within = value > 0 ? std::min<double>(value, count) : 0;
    return std::min(static_cast<int64_t>(std::ldexp(within, shift)), (int64_t{count} << shift) - 1);
  };
  place = fixed(start);
  place_step = steps > 0 ? (fixed(start + step * steps) - place) / steps : 0;
}

// The samples that one coordinate of a line goes through, when a step is less than a sample. Each
// lasts for the same number of pixels or for one more, so only the first takes a division.
struct SampleWalk {
  SampleWalk(int64_t place, int64_t step, int shift, int32_t first_pixel)
      : sample(int32_t(place >> shift)), direction(step < 0 ? -1 : 1), stride(std::abs(step)) {
    if (step == 0) return;
    int64_t whole = int64_t{1} << shift, within = place & (whole - 1);
    int64_t ahead = step > 0 ? whole - 1 - within : within;
    end = first_pixel + ahead / stride + 1;
    spare = ahead % stride;
    pixels = whole / stride;
    remainder = whole % stride;
  }

  void advance() {
    sample += direction;
    spare += remainder;
    bool longer = spare >= stride;
    spare -= longer ? stride : 0;
    end += pixels + longer;
  }

  int32_t sample, direction;
  int64_t stride;
  int64_t end = INT32_MAX;            // the first pixel of the next sample
  int64_t spare = 0;                  // what the last pixel leaves of this one
  int64_t pixels = 0, remainder = 0;  // a sample, divided by the stride
};

}  // namespace

// The line is laid through the whole of the image's bounds, so that it is the same for every box.
void ImageCells::seek_rotated(int32_t y) {
  const SampleWindow& window = record_->window;
  const ps_matrix& m = record_->geometry.to_samples;
  int32_t from = record_->bounds.x1, to = record_->bounds.x2;
  count_ = 0;
  if (!rotated_row_span(record_->geometry, window, y, from, to)) return;
  int32_t first = std::max(from, box_.x1), last = std::min(to, box_.x2);
  if (first > last) return;
  int whole_bits = int(std::bit_width(uint32_t(std::max(window.columns, window.rows))));
  line_.shift = std::min(61 - whole_bits, SampleLine::kMostShift);
  fit_line(m.a * from + m.c * y + m.tx - window.first_column, m.a, to - from, window.columns,
           line_.shift, line_.column, line_.column_step);
  fit_line(m.b * from + m.d * y + m.ty - window.first_row, m.b, to - from, window.rows, line_.shift,
           line_.row, line_.row_step);
  line_.column += line_.column_step * (first - from);
  line_.row += line_.row_step * (first - from);
  if (joined_) return join_pixels(first, last);
  first_edge_ = &edges_[size_t(first - box_.x1)];
  count_ = last - first + 1;
}

void ImageCells::join_pixels(int32_t first, int32_t last) {
  SampleWalk column(line_.column, line_.column_step, line_.shift, first);
  SampleWalk row(line_.row, line_.row_step, line_.shift, first);
  int32_t *edge = edges_.data(), *columns = across_.data(), *rows = rows_.data();
  for (int64_t x = first; x <= last;) {
    *edge++ = int32_t(x);
    *columns++ = column.sample;
    *rows++ = row.sample;
    x = std::min(column.end, row.end);
    if (x == column.end) column.advance();
    if (x == row.end) row.advance();
  }
  *edge = last + 1;
  first_edge_ = edges_.data();
  count_ = static_cast<int32_t>(edge - first_edge_);
}

}  // namespace rip
