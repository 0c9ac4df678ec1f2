// From an image's matrix to its grid on the device.
#include "core/images/image_geometry.h"

#include <algorithm>
#include <cmath>

namespace rip {

// Inverts edge() by division and trusts the result only if the edges confirm it; otherwise it
// bisects for the last place that begins at or before the pixel. A pixel before the image gets
// place 0, one behind it the last place.
int32_t ImageAxis::place_at(int32_t pixel) const {
  int32_t low = 0, high = count - 1;
  if (step != 0) {
    // Rounding seldom moves it, but with absurd matrices it may be anywhere.
    double guess = (pixel + 1 - kPixelSlack - origin) / step;
    // The clamp comes before the cast, since a huge quotient would not fit an int32_t. The
    // quotient counts steps from the origin, so sample_of turns it into a place on a reversed
    // axis.
    int32_t place = sample_of(guess > 0 ? static_cast<int32_t>(std::min<double>(guess, high)) : 0);
    if (edge(place) <= pixel && pixel < edge(place + 1)) return place;
  }
  while (low < high) {
    // Rounds up, because `low = middle` must make progress: with low 3 and high 4 a middle of 3
    // would loop forever.
    int32_t middle = high - (high - low) / 2;
    if (edge(middle) <= pixel) {
      low = middle;
    } else {
      high = middle - 1;
    }
  }
  return low;
}

// Edges drift one way only, so when the last one is in its place all are.
bool ImageAxis::pixel_per_sample() const {
  constexpr int32_t kFar = 1 << 30;  // where edges are cut off
  return edge(0) > -kFar && edge(count) < kFar && int64_t{edge(count)} - edge(0) == count;
}

ImageAxis ImageAxis::shown() const {
  const int32_t first = edge(0), end = edge(count);
  if (int64_t{end} - first >= count) return *this;
  // A reversed axis starts from its far end so that the pixels stay the same: 100 samples over
  // pixels 10 to 29 become {30, -1, 20}, whose edge(0) is 30 - 20 = 10.
  return {double(reversed() ? end : first), reversed() ? -1.0 : 1.0, end - first};
}

int32_t ImageAxis::shown_sample(const ImageAxis& shown, int32_t sample) const {
  // An unchanged grid must skip the way through pixels: where several samples begin at the same
  // pixel, place_at would give the last of them for each.
  return shown == *this ? sample : sample_of(place_at(shown.edge(shown.sample_of(sample))));
}

namespace {

// A side that is shorter than half a pixel becomes the line through its middle.
void collapse(double& step, int32_t count, double& origin) {
  if (std::abs(step * count) >= 0.5) return;
  origin += step * count / 2;
  step = 0;
}

ImageAxis make_axis(double origin, double step, int32_t count, bool pixel_centres) {
  if (!pixel_centres) {
    const double end = origin + step * count;
    const int32_t pixel = device_pixel(std::min(origin, end) + 0.5);
    // Ends that are cut off on opposite sides lie 2^31 apart, which only the wider type holds.
    const bool single = int64_t{device_pixel(std::max(origin, end) + 0.5)} - pixel <= 1;
    if (single) return {pixel + 0.5, 0, count};
    return {origin + 0.5, step, count};
  }
  // Both directions grow by one pixel at the upper end. Origin 10, step -0.5 and count 8 cover 10
  // down to 6; they become origin 11 and step -0.625, which still end at 6.
  if (step < 0) return {origin + 1, step - 1.0 / count, count};
  return {origin, step + (step > 0 ? 1.0 / count : 0), count};
}

// One coordinate of a pixel among the samples: by_x * x + by_y * y + offset, from 0 to `count`.
void fit_to_pixels(double& by_x, double& by_y, double& offset, int32_t count, bool pixel_centres) {
  // An image that is thinner than a pixel would slip between their centres.
  double margin = pixel_centres ? std::abs(by_x) + std::abs(by_y)
                                : std::max({std::abs(by_x), std::abs(by_y), double(count)}) - count;
  // Squeezes the samples plus their margin back into 0 to `count`. Without pixel_centres, count 1
  // and by_x 4 give margin 3 and scale 1/4, so that one pixel step spans the whole image and can't
  // jump over it.
  double scale = count / (count + margin);
  offset = (offset + (by_x + by_y) * (0.5 - kPixelSlack) + margin / 2) * scale;
  by_x *= scale;
  by_y *= scale;
}

// What has no area gets a matrix that leads outside the samples.
ps_matrix pixels_to_samples(const image_geometry& geometry, bool pixel_centres) {
  const ps_matrix& m = geometry.matrix;
  double det = m.a * m.d - m.b * m.c;
  ps_matrix r = make_matrix(m.d / det, -m.b / det, -m.c / det, m.a / det,
                            (m.c * m.ty - m.d * m.tx) / det, (m.b * m.tx - m.a * m.ty) / det);
  fit_to_pixels(r.a, r.c, r.tx, geometry.width, pixel_centres);
  fit_to_pixels(r.b, r.d, r.ty, geometry.height, pixel_centres);
  // A determinant of zero leaves infinities or NaNs, which the sum passes on. The replacement puts
  // every pixel at -9, so windows and row spans come out empty.
  return std::isfinite(r.a + r.b + r.c + r.d + r.tx + r.ty) ? r : make_matrix(0, 0, 0, 0, -9, -9);
}

// Half-open, whereas the pixel ranges here include their last one.
struct SampleRange {
  int32_t first;
  int32_t end;
};

SampleRange axis_samples(const ImageAxis& axis, int32_t first, int32_t last) {
  // place_at returns the nearest place for pixels outside, so a box beside the image has to be
  // caught first.
  if (axis.edge(0) > last || axis.edge(axis.count) <= first) return {0, 0};
  int32_t one = axis.sample_of(axis.place_at(first)), other = axis.sample_of(axis.place_at(last));
  return {std::min(one, other), std::max(one, other) + 1};
}

SampleRange samples_between(double low, double high, int32_t count) {
  auto within = [count](double v) { return v > 0 ? int32_t(std::min<double>(v, count)) : 0; };
  // Truncation and a spare sample on either side: 3.4 to 7.2 gives 2 to 9, end excluded. NaN
  // becomes 0.
  return {within(low - 1), within(high + 2)};
}

void axis_pixels(const ImageAxis& axis, SampleRange samples, int32_t& first, int32_t& last) {
  // Edges are counted in places, so a reversed axis mirrors the range: of 10 samples, 2 to 5 are
  // the places 5 to 8. If no pixel begins within the range, last is first - 1.
  first = axis.edge(axis.reversed() ? axis.count - samples.end : samples.first);
  last = axis.edge(axis.reversed() ? axis.count - samples.first : samples.end) - 1;
}

// Narrows first..last to the x with low <= by_x * x + offset < high.
void narrow(double by_x, double offset, double low, double high, double& first, double& last) {
  if (by_x > 0) {
    // The lower bound is included and the upper one is not: by_x 0.5, offset 0 and bounds 2 and 4
    // give x from 4 to 7.
    first = std::max(first, std::ceil((low - offset) / by_x));
    last = std::min(last, std::ceil((high - offset) / by_x) - 1);
  } else if (by_x < 0) {
    // Dividing by a negative number swaps the bounds: by_x -1, offset 10 and bounds 2 and 5 give x
    // from 6 to 8.
    first = std::max(first, std::floor((high - offset) / by_x) + 1);
    last = std::min(last, std::floor((low - offset) / by_x));
  } else if (!(offset >= low && offset < high)) {
    // Without a slope the whole row is in or out; this ends it before any first pixel. The negated
    // test puts NaN outside too.
    last = -HUGE_VAL;
  }
}

}  // namespace

image_geometry image_grid_build(const ps_matrix& to_device, int32_t width, int32_t height,
                                bool pixel_centres) {
  // The collapsed copy decides the kind and the axes, so a skew of less than half a pixel still
  // counts as upright. The geometry keeps the exact matrix, which the rotated case inverts.
  ps_matrix m = to_device;
  collapse(m.a, width, m.tx);
  collapse(m.c, height, m.tx);
  collapse(m.b, width, m.ty);
  collapse(m.d, height, m.ty);
  matrix_set_kind(m);

  image_geometry geometry;
  geometry.matrix = to_device;
  geometry.width = width;
  geometry.height = height;
  geometry.rotated = m.kind == kGeneral;
  geometry.transposed = m.kind == kAntiDiagonal;
  if (geometry.rotated) {
    geometry.to_samples = pixels_to_samples(geometry, pixel_centres);
  } else if (geometry.transposed) {
    // Here device x runs along the rows of samples, hence the step m.c with the height as its
    // count.
    geometry.x = make_axis(m.tx, m.c, height, pixel_centres);
    geometry.y = make_axis(m.ty, m.b, width, pixel_centres);
  } else {
    geometry.x = make_axis(m.tx, m.a, width, pixel_centres);
    geometry.y = make_axis(m.ty, m.d, height, pixel_centres);
  }
  return geometry;
}

image_geometry image_shown_grid(const image_geometry& geometry) {
  image_geometry shown = geometry;
  if (geometry.rotated) return shown;
  shown.x = geometry.x.shown();
  shown.y = geometry.y.shown();
  shown.width = shown.columns().count;
  shown.height = shown.rows().count;
  const double across = double(geometry.width) / shown.width;
  const double down = double(geometry.height) / shown.height;
  // Both ratios count together: 600 x 400 samples on 450 x 400 pixels give 1.33 and keep their
  // grid, on 300 x 400 they give 2 and are reduced.
  if (!(across * down >= 2)) return geometry;
  // Goes from shown samples to original ones first, and from there to the device.
  matrix_mult(make_matrix(across, 0, 0, down, 0, 0), geometry.matrix, shown.matrix);
  return shown;
}

SampleWindow image_window(const image_geometry& geometry, const pixel_box& box) {
  SampleRange columns, rows;
  if (geometry.rotated) {
    ps_box seen = bbox_transform({double(box.x1), double(box.y1), double(box.x2), double(box.y2)},
                                 geometry.to_samples);
    columns = samples_between(seen.x1, seen.x2, geometry.width);
    rows = samples_between(seen.y1, seen.y2, geometry.height);
  } else {
    columns = axis_samples(geometry.x, box.x1, box.x2);
    rows = axis_samples(geometry.y, box.y1, box.y2);
    if (geometry.transposed) std::swap(columns, rows);
  }
  if (columns.first >= columns.end || rows.first >= rows.end) return {};
  // Only after the test for emptiness, since rounding down would make 13 to 13 look like 8 to 13.
  // The width is taken afterwards and includes the added columns.
  columns.first &= ~7;
  return {columns.first, rows.first, columns.end - columns.first, rows.end - rows.first};
}

pixel_box image_window_bounds(const image_geometry& geometry, const SampleWindow& window) {
  SampleRange columns = {window.first_column, window.first_column + window.columns};
  SampleRange rows = {window.first_row, window.first_row + window.rows};
  pixel_box bounds;
  if (geometry.rotated) {
    constexpr double kGrowth = 2;  // pixels, for images that are thin or cover their outline
    ps_box box = bbox_transform(
        {double(columns.first), double(rows.first), double(columns.end), double(rows.end)},
        geometry.matrix);
    return {device_pixel(box.x1 - kGrowth), device_pixel(box.y1 - kGrowth),
            device_pixel(box.x2 + kGrowth), device_pixel(box.y2 + kGrowth)};
  }
  axis_pixels(geometry.x, geometry.transposed ? rows : columns, bounds.x1, bounds.x2);
  axis_pixels(geometry.y, geometry.transposed ? columns : rows, bounds.y1, bounds.y2);
  return bounds;
}

bool rotated_row_span(const image_geometry& geometry, const SampleWindow& window, int32_t y,
                      int32_t& first, int32_t& last) {
  const ps_matrix& m = geometry.to_samples;
  double from = first, to = last;
  // Columns and rows each narrow the same span, which leaves the pixels that satisfy both.
  narrow(m.a, m.c * y + m.tx, window.first_column, window.first_column + window.columns, from, to);
  narrow(m.b, m.d * y + m.ty, window.first_row, window.first_row + window.rows, from, to);
  if (!(from <= to)) return false;
  // The casts can't overflow: a span that isn't empty lies within the first..last passed in. On
  // false these stay untouched.
  first = static_cast<int32_t>(from);
  last = static_cast<int32_t>(to);
  return true;
}

}  // namespace rip
