// The pixels of a shaded triangle and their levels, for any number of channels.
//
// A triangle paints the pixels that it touches, by its exact corners. Each channel is a plane in
// fixed point that is taken at the middle of the pixel, so a level depends on nothing but where its
// pixel lies.
#pragma once

#include <cmath>

#include "core/dl/shading/shade_piece.h"

namespace rip {

// One channel of a linear triangle.
struct gouraud_channel {
  static constexpr int kShift = 24;

  int64_t base;  // at the triangle's own pixel, with a half for rounding
  int64_t x_step;
  int64_t y_step;
  // The least and the most of its corners: at its edges the plane would go beyond them.
  int32_t low, high;

  int32_t level(int64_t value) const {
    return static_cast<int32_t>(std::clamp<int64_t>(value >> kShift, low, high));
  }
  // How many further pixels of the row are sure to have the level of this value.
  int64_t same_for(int64_t value) const;
};

class ShadedTriangle {
 public:
  ShadedTriangle(const ps_point (&corners)[3], const uint16_t* const (&levels)[3]);

  // By its place among the piece's channels.
  gouraud_channel channel(int place) const;
  int64_t value_at(const gouraud_channel& channel, int32_t x, int32_t y) const {
    return channel.base + channel.x_step * (x - x_) + channel.y_step * (y - y_);
  }

  // Calls span(y, x0, x1) for each row within the window.
  template <typename Function>
  void for_spans(const pixel_box& window, Function&& span) const {
    const int32_t top = pixel(p_[0].y), middle = pixel(p_[1].y), bottom = pixel(p_[2].y);
    const int32_t first = std::max(top, window.y1), last = std::min(bottom, window.y2);
    Across upper = first == top ? Across{p_[0].x, p_[0].x} : across(first);
    for (int32_t y = first; y <= last; ++y) {
      const Across lower = y == bottom ? Across{p_[2].x, p_[2].x} : across(y + 1);
      double left = std::min(upper.left, lower.left), right = std::max(upper.right, lower.right);
      if (y == middle) left = std::min(left, p_[1].x), right = std::max(right, p_[1].x);
      const int32_t x0 = std::max(pixel(left), window.x1), x1 = std::min(pixel(right), window.x2);
      if (x0 <= x1) span(y, x0, x1);
      upper = lower;
    }
  }

  // Calls run(x0, x1, levels) for each stretch of a span in which no channel changes.
  template <typename Function>
  void gouraud_span(std::span<const gouraud_channel> channels, uint16_t* levels, int32_t y,
                    int32_t x0, int32_t x1, Function&& run) const {
    while (x0 <= x1) {
      int64_t further = x1 - x0;
      for (size_t i = 0; i < channels.size(); ++i) {
        const int64_t value = value_at(channels[i], x0, y);
        levels[i] = static_cast<uint16_t>(channels[i].level(value));
        further = std::min(further, channels[i].same_for(value));
      }
      run(x0, x0 + static_cast<int32_t>(further), levels);
      x0 += static_cast<int32_t>(further) + 1;
    }
  }

 private:
  struct Across {
    double left, right;
  };

  // The corners have the slack in them, and lie far within the range.
  static int32_t pixel(double v) {
    const auto whole = static_cast<int32_t>(v);
    return whole - (v < whole);
  }
  // Where a line between two rows passes through it.
  Across across(int32_t y) const {
    const double along = p_[0].x + (y - p_[0].y) * slopes_[0];
    const double other =
        y < p_[1].y ? p_[0].x + (y - p_[0].y) * slopes_[1] : p_[1].x + (y - p_[1].y) * slopes_[2];
    return {std::min(along, other), std::max(along, other)};
  }

  ps_point p_[3];  // from the top down
  const uint16_t* levels_[3];
  double slopes_[3];  // of the sides 02, 01 and 12
  int32_t x_, y_;     // the pixel of the first corner
};

// Is given the linear triangles of a piece; answers false to stop.
class ShadedTriangleSink {
 public:
  virtual bool triangle(const ShadedTriangle& triangle) = 0;

 protected:
  ~ShadedTriangleSink() = default;
};

// Those that reach into the window, in the order of painting.
bool shade_piece_walk(const shade_piece_record& piece, const pixel_box& window,
                      ShadedTriangleSink& sink);

}  // namespace rip
