// From pixels to the polygons around them.
//
// The left and right sides of the runs of each row are linked with those of the row above.
// Following the links gives the pixels along a border, and of those only as many are kept as it
// takes for the lines between them to paint all the others.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "core/render/bit_runs.h"
#include "core/render/paint_one_bit.h"
#include "core/separation/trapping/pixel_polygons.h"

namespace rip {

namespace {

// ---------------------------------------------------------------- borders

// An upright piece of a border, between two columns. Right sides are walked down, left ones up.
struct PixelSide {
  static constexpr uint32_t kWalked = UINT32_MAX;

  int32_t x;  // the column to its right
  int32_t top;
  int32_t bottom;
  uint32_t next;  // the side that the border goes on with
};

// Left sides have even numbers.
bool is_right(uint32_t side) {
  return side % 2;
}

class Borders {
 public:
  // The columns where runs begin and end in turn, ends excluded. Rows follow each other, and the
  // last one is empty.
  bool add_row(int32_t y, std::span<const int32_t> columns) {
    const std::span<PixelSide> above(sides_.begin() + above_, sides_.end());
    if (std::ranges::equal(above, columns, {}, &PixelSide::x)) {
      for (PixelSide& side : above) side.bottom = y;
      return true;
    }
    const auto below = static_cast<uint32_t>(sides_.size());
    for (int32_t x : columns) {
      if (!sides_.push({x, y, y, 0})) return false;
    }
    link(std::exchange(above_, below), below);
    return true;
  }

  // Calls `each` with the pixels along every border, each a neighbour of the one before.
  template <typename Function>
  bool for_borders(Function&& each) {
    for (uint32_t first = 0; first < sides_.size(); ++first) {
      if (sides_[first].next == PixelSide::kWalked) continue;
      if (!walk(first) || !each(std::span(pixels_)) || !trapping_goes_on()) return false;
    }
    return true;
  }

 private:
  // Taken from left to right, the ends of the two rows' sides pair up.
  void link(uint32_t above, const uint32_t first_below) {
    const auto end = static_cast<uint32_t>(sides_.size());
    uint32_t below = first_below;
    auto take = [&] {
      const bool from_above =
          below == end || (above < first_below && sides_[above].x <= sides_[below].x);
      return from_above ? above++ : below++;
    };
    while (above < first_below || below < end) {
      uint32_t arriving = take(), leaving = take();
      if (is_right(arriving) != (arriving < first_below)) std::swap(arriving, leaving);
      sides_[arriving].next = leaving;
    }
  }

  bool add(int32_t x, int32_t y) {
    const bool repeats = !pixels_.empty() && pixels_.back().x == x && pixels_.back().y == y;
    return repeats || pixels_.push({x, y, false});
  }

  // Along a side, and on to where the next begins.
  bool follow(uint32_t number) {
    const PixelSide& side = sides_[number];
    const bool down = is_right(number);
    for (int32_t i = 0; i <= side.bottom - side.top; ++i) {
      if (!(down ? add(side.x - 1, side.top + i) : add(side.x, side.bottom - i))) return false;
    }
    const int32_t row_below = down ? side.bottom + 1 : side.top, to = sides_[side.next].x;
    for (int32_t x = side.x; x < to; ++x) {
      if (!add(x, row_below)) return false;
    }
    for (int32_t x = side.x; x > to; --x) {
      if (!add(x - 1, row_below - 1)) return false;
    }
    return true;
  }

  // It ends with its first pixel.
  bool walk(uint32_t side) {
    pixels_.clear();
    for (; sides_[side].next != PixelSide::kWalked;
         side = std::exchange(sides_[side].next, PixelSide::kWalked)) {
      if (!follow(side)) return false;
    }
    return add(pixels_[0].x, pixels_[0].y);
  }

  GrowingArray<PixelSide, 128> sides_;
  uint32_t above_ = 0;  // the first side of the last row
  PixelPolygons pixels_;
};

// ---------------------------------------------------------------- straight lines

// The farthest pixel whose line from the first one takes all between them, among the lines that
// advance by one pixel in `along` with every step. Once it is moved outwards, to a corner of both,
// no pixel may stick out by half a side: what lies against the shape would not meet it there.
size_t longest_line(std::span<const polygon_point> pixels, int32_t polygon_point::*along,
                    int32_t polygon_point::*across) {
  const int32_t step = pixels[1].*along - pixels[0].*along;
  const int32_t outwards = along == &polygon_point::y ? step : -step;
  double lowest = -2, highest = 2;  // the slopes that pass all so far
  size_t last = 1;
  for (size_t i = 1; step != 0 && i < pixels.size() && lowest < highest; ++i) {
    if (pixels[i].*along - pixels[i - 1].*along != step) break;
    const double aside = outwards * (pixels[i].*across - pixels[0].*across), steps = double(i);
    if (aside / steps >= lowest && aside / steps < highest) last = i;
    lowest = std::max(lowest, aside / (steps + (aside > 0 ? 0.5 : -0.5)));
    highest = std::min(highest, (aside + 0.5) / steps);
  }
  return last;
}

bool add_polygon(std::span<const polygon_point> pixels, PixelPolygons& polygons) {
  if (pixels.size() == 1) return polygons.push({pixels[0].x, pixels[0].y, true});
  for (bool starts = true; pixels.size() > 1; starts = false) {
    if (!polygons.push({pixels[0].x, pixels[0].y, starts})) return false;
    pixels = pixels.subspan(std::max(longest_line(pixels, &polygon_point::x, &polygon_point::y),
                                     longest_line(pixels, &polygon_point::y, &polygon_point::x)));
  }
  return true;
}

// ---------------------------------------------------------------- strips

class Strips {
 public:
  Strips(const pixel_box& box, bool inverted) : box_(box), inverted_(inverted) {}
  ~Strips() { form_free(mm_pool_temp, strip_); }
  Strips(const Strips&) = delete;
  Strips& operator=(const Strips&) = delete;

  // Calls `each` with every row and the columns where its runs begin and end in turn.
  template <typename Row>
  bool for_rows(const PaintStrip& paint, Row&& each) {
    constexpr int32_t kLines = 256;
    strip_ = form_alloc(mm_pool_temp, box_.x2 - left_ + 1, std::min(box_.y2 - box_.y1 + 1, kLines));
    if (!strip_) return false;
    for (int32_t top = box_.y1; top <= box_.y2; top += kLines) {
      const int32_t bottom = std::min(top + kLines - 1, box_.y2);
      if (!paint_strip(top, bottom, paint) || !trapping_goes_on()) return false;
      for (int32_t y = top; y <= bottom; ++y) {
        if (!read_row(y) || !each(y, std::span<const int32_t>(columns_))) return false;
      }
    }
    return true;
  }

 private:
  bool paint_strip(int32_t top, int32_t bottom, const PaintStrip& paint) {
    strip_->first_row = top;
    std::memset(strip_->data, inverted_ ? 0xff : 0, strip_->size);
    RenderContext context = {};
    context.target = strip_;
    context.clip = {box_.x1, top, box_.x2, bottom};
    context.x_origin = -left_;
    layer_install(context, kPaintLayer, one_bit_paint(!inverted_, false));
    return paint(context);
  }

  bool read_row(int32_t y) {
    const uint8_t* row = strip_->row(y);
    // As a sample of a large picture has many alike.
    if (y > strip_->first_row && std::equal(row, row + strip_->bytes_per_row, strip_->row(y - 1))) {
      return true;
    }
    bool done = true;
    columns_.clear();
    for_bit_runs(reinterpret_cast<const uint32_t*>(row), box_.x1 - left_, box_.x2 - left_,
                 [&](int32_t first, int32_t last) {
                   done = done && columns_.push(left_ + first) && columns_.push(left_ + last + 1);
                 });
    return done;
  }

  pixel_box box_;
  bool inverted_;
  int32_t left_ = box_.x1 & ~31;  // the column of a row's first bit
  bitmap_form* strip_ = nullptr;
  GrowingArray<int32_t, 64> columns_;
};

}  // namespace

bool trace_pixels(const pixel_box& box, bool inverted, const PaintStrip& paint,
                  PixelPolygons& polygons) {
  Borders borders;
  auto add_row = [&](int32_t y, std::span<const int32_t> columns) {
    return borders.add_row(y, columns);
  };
  return Strips(box, inverted).for_rows(paint, add_row) && borders.add_row(box.y2 + 1, {}) &&
         borders.for_borders(
             [&](std::span<polygon_point> pixels) { return add_polygon(pixels, polygons); });
}

bool for_pixel_runs(const pixel_box& box, const PaintStrip& paint, const PixelRunCall& each) {
  return Strips(box, false).for_rows(paint, [&](int32_t y, std::span<const int32_t> columns) {
    for (size_t i = 0; i < columns.size(); i += 2) each(y, columns[i], columns[i + 1] - 1);
    return true;
  });
}

}  // namespace rip
