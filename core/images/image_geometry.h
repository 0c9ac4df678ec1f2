// Which sample of an image each device pixel shows.
//
// It is the one under the pixel's centre, so the edges of an image are rounded and their end is
// excluded. Everything here is a formula of the pixel alone: no raster depends on where a band or a
// clip begins, and an image of any size has a geometry of the same few bytes.
#pragma once

#include <algorithm>

#include "core/geometry/matrix.h"
#include "core/geometry/pixel_box.h"

namespace rip {

// The samples of an upright image along one device axis. Places count them as the axis runs.
struct ImageAxis {
  double origin = 0;  // where sample 0 begins
  double step = 0;
  int32_t count = 0;

  bool operator==(const ImageAxis&) const = default;

  bool reversed() const { return step < 0; }
  // Its own inverse.
  int32_t sample_of(int32_t place) const { return reversed() ? count - 1 - place : place; }
  // The first pixel of a place, from 0 to `count`. An image covers one pixel at least, and without
  // a step that shows its middle: the corners of a dot are bare.
  int32_t edge(int32_t place) const {
    if (step == 0) return device_pixel(origin) + (place > count / 2);
    return device_pixel(origin + (reversed() ? count - place : place) * step);
  }
  // The place that covers a pixel, or the nearest one.
  int32_t place_at(int32_t pixel) const;
  bool pixel_per_sample() const;
  // The same pixels with one sample for each, where there are fewer of them than samples.
  ImageAxis shown() const;
  // The sample that the given one of shown() is.
  int32_t shown_sample(const ImageAxis& shown, int32_t sample) const;
};

struct image_geometry {
  ps_matrix matrix;  // from samples to device space
  int32_t width = 0;
  int32_t height = 0;
  bool rotated = false;     // or skewed: `to_samples` counts, and not the axes
  bool transposed = false;  // rows run along device y
  ImageAxis x, y;
  ps_matrix to_samples;  // from a pixel to its place among the samples

  const ImageAxis& columns() const { return transposed ? y : x; }
  const ImageAxis& rows() const { return transposed ? x : y; }
};

// A part of an image, in samples.
struct SampleWindow {
  int32_t first_column = 0;  // a multiple of 8, so that it begins a byte at every depth
  int32_t first_row = 0;
  int32_t columns = 0;
  int32_t rows = 0;

  bool operator==(const SampleWindow&) const = default;
  bool empty() const { return columns <= 0 || rows <= 0; }
};

// With `pixel_centres` the image grows to cover the pixels that a fill of its outline would.
image_geometry image_grid_build(const ps_matrix& to_device, int32_t width, int32_t height,
                                bool pixel_centres);

// The grid of the samples that pixels show, if these are at most half of an upright image's. With
// any more, leaving the others out costs more than it saves: then it is the same grid.
image_geometry image_shown_grid(const image_geometry& geometry);

// The samples that pixels of the box can show.
SampleWindow image_window(const image_geometry& geometry, const pixel_box& box);
// Around the pixels that show samples of the window.
pixel_box image_window_bounds(const image_geometry& geometry, const SampleWindow& window);

// The pixels of row y that show samples of the window of a rotated image, within first..last; false
// when there are none.
bool rotated_row_span(const image_geometry& geometry, const SampleWindow& window, int32_t y,
                      int32_t& first, int32_t& last);

}  // namespace rip
