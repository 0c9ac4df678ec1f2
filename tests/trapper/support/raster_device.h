// A device of the graphics library that paints spans and image rows into a raster.
#pragma once

#include <set>
#include <vector>

#include "plugins/trapper/graphics/device.h"

namespace rip::plugin::trapper {

// It must outlive the last use of the library.
struct RasterDevice : GPS_device {
  using Pixel = std::array<uint8_t, 4>;

  // The bounds are inclusive: a device of size 100 runs from 0 to 99.
  explicit RasterDevice(int size = 100) : size(size) {
    bounds = {0, 0, size - 1, size - 1};
    clear();
  }

  // Forgets the pixels but keeps shapes, colour, level and closes, which run on through a test.
  void clear() {
    painted.assign(size_t(size * size), false);
    samples.assign(size_t(size * size), {});
  }
  // Both throw for a pixel off the device.
  size_t index(int x, int y) const { return x < 0 || x >= size ? SIZE_MAX : size_t(y * size + x); }
  // Just x needs a check in `index`, since x = size would land on the next row; a y off the device
  // leaves the vector by itself.
  bool at(int x, int y) const { return painted.at(index(x, y)); }
  size_t count() const { return size_t(std::ranges::count(painted, true)); }
  GPS_box box() const {
    // Built from pixel indices, so x1 and y1 name the last painted pixel and not its far side.
    GPS_box box;
    for (int i = 0; i < size * size; i++) {
      if (painted[size_t(i)]) box.add(GPS_point{double(i % size), double(i / size)});
    }
    return box;
  }

  void close() override { closes++; }
  void fill_spans(int32_t dx, int32_t dy, const GPS_shape& shape) override {
    shapes.push_back(&shape);
    for (const GPS_span& span : shape.spans) {
      // Both ends of a span are painted: 3 to 5 gives three pixels.
      for (int x = span.first; x <= span.last; x++) painted.at(index(x + dx, span.y + dy)) = true;
    }
  }
  void image_row(int32_t x, int32_t y, std::span<const std::span<const uint8_t>> planes) override {
    for (size_t plane = 0; plane < planes.size(); plane++) {
      for (size_t i = 0; i < planes[plane].size(); i++) {
        // This checked access comes first, so a pixel off the device throws before the unchecked
        // one below is reached.
        painted.at(index(x + int(i), y)) = true;
        samples[index(x + int(i), y)][plane] = planes[plane][i];
      }
    }
  }
  bool set_color(const GPS_device_color& color) override {
    colour = color;
    return true;
  }
  bool set_level(double value) override {
    level = value;
    return true;
  }

  int size;
  std::vector<bool> painted;
  std::vector<Pixel> samples;
  std::vector<const GPS_shape*> shapes;
  GPS_device_color colour;
  double level = -1;
  int closes = 0;
};

}  // namespace rip::plugin::trapper
