// From outlines to spans.
//
// A path is cut into chains that only rise or only fall. Each chain notes, for each of its rows,
// the columns that it touches. A sweep over the rows then joins the chains from left to right,
// counting their directions.
#include "plugins/trapper/graphics/scan.h"

#include "framework/integers.h"
#include "plugins/trapper/base/host.h"
#include "plugins/trapper/graphics/gstate.h"
#include "plugins/trapper/graphics/path_bound.h"

namespace rip::plugin::trapper {
namespace {

constexpr int kSubBits = 5;  // lines are followed in 32nds of a pixel

constexpr GPS_box kScanBox = {-2 * kReach, -2 * kReach, 2 * kReach, 2 * kReach};

// Rounded to 12 bits first, so that a figure moved by whole pixels covers the same ones.
int64_t fine(double v) {
  return integer_from_double<int64_t>(std::floor(v * 4096 + 0.5)) >> 7;
}
int32_t pixel(double v) {
  return int32_t(fine(v) >> kSubBits);
}

int64_t floor_divide(int64_t a, int64_t positive) {
  return a / positive - (a % positive < 0);
}

void widen(RowCover& cover, int64_t first, int64_t last) {
  cover = {std::min(cover.first, int32_t(first)), std::max(cover.last, int32_t(last))};
}

struct Chain {
  int32_t first_row, last_row;
  size_t covers;  // where that of the first row is
  int direction;
};

class ChainSet {
 public:
  ChainSet(const GPS_bounds& visible, decltype(dda_edge) cover_edge)
      : visible_(visible), cover_edge_(cover_edge) {}

  // Of a closed polygon, whose last point repeats the first.
  void add_polygon(std::span<const GPS_point> points) {
    size_t start = 0;
    int direction = 0;
    for (size_t i = 1; i < points.size(); i++) {
      const int step = (points[i].y > points[i - 1].y) - (points[i].y < points[i - 1].y);
      if (step * direction < 0) {
        add_chain(points.subspan(start, i - start));
        start = i - 1;
      }
      if (step != 0) direction = step;
    }
    add_chain(points.subspan(start));
  }

  void sweep(GPS_span_target& target, FillRule rule) {
    if (chains_.empty()) return;
    std::ranges::sort(chains_, {}, &Chain::first_row);
    Vec<Chain> active;
    Vec<Crossing> crossings;
    auto waiting = chains_.begin();
    for (int32_t y = waiting->first_row; waiting != chains_.end() || !active.empty(); y++) {
      poll_host();
      if (active.empty()) y = waiting->first_row;
      for (; waiting != chains_.end() && waiting->first_row == y; ++waiting) {
        active.push_back(*waiting);
      }
      crossings.clear();
      for (const Chain& chain : active) {
        const RowCover& cover = covers_[chain.covers + size_t(y - chain.first_row)];
        // In its first row a chain has not crossed anything yet: all count at the row's near side.
        crossings.push_back({cover.first, cover.last, y > chain.first_row ? chain.direction : 0});
      }
      std::ranges::sort(crossings, {}, &Crossing::first);
      emit_row(target, y, crossings, rule);
      std::erase_if(active, [&](const Chain& chain) { return chain.last_row == y; });
    }
  }

 private:
  struct Crossing {
    int32_t first, last;
    int direction;
  };

  void add_chain(std::span<const GPS_point> points) {
    const int32_t from = pixel(points.front().y), to = pixel(points.back().y);
    // From the row before the visible ones, since a chain does not count in its first.
    const Chain chain = {std::max(std::min(from, to), visible_.ymin - 1),
                         std::min(std::max(from, to), visible_.ymax), covers_.size(),
                         to > from ? 1 : -1};
    if (chain.first_row > chain.last_row) return;
    covers_.resize(covers_.size() + size_t(chain.last_row - chain.first_row) + 1);
    for (size_t i = 1; i < points.size(); i++) {
      poll_host();
      cover_edge_(points[i - 1], points[i], std::span(covers_).subspan(chain.covers),
                  chain.first_row);
    }
    chains_.push_back(chain);
  }

  static void emit_row(GPS_span_target& target, int32_t y, std::span<const Crossing> crossings,
                       FillRule rule) {
    int64_t winding = 0;
    for (size_t i = 0; i < crossings.size();) {
      GPS_span span = {y, crossings[i].first, crossings[i].last};
      do {
        winding += crossings[i].direction;
        span.last = std::max(span.last, crossings[i].last);
        i++;
      } while (i < crossings.size() &&
               (crossings[i].first <= span.last || is_inside(winding, rule)));
      target.add(span);
    }
  }

  GPS_bounds visible_;
  decltype(&dda_edge) cover_edge_;
  Vec<Chain> chains_;
  Vec<RowCover> covers_;
};

void render_convex(GPS_span_target& target, std::span<const GPS_point> corners,
                   bool with_touched_row) {
  GPS_box box;
  for (const GPS_point corner : corners) box.add(corner);
  const GPS_box near = target.bounds().box().grown(2);
  if (!box.meets(near) || GPS_passes_by(corners, near)) return;
  if (!kScanBox.contains(box)) {
    const PathRef path = GPS_new_path();
    path->add_polygon(corners);
    return GPS_fill_path_shape(target, path, FillRule::nonzero, 1);
  }
  const int32_t end = pixel(box.y1);
  const bool only_touches_end = end > pixel(box.y0) && box.y1 <= end;
  const int32_t top = std::max(pixel(box.y0), target.bounds().ymin);
  const int32_t bottom =
      std::min(end - (only_touches_end && !with_touched_row), target.bounds().ymax);
  Vec<RowCover> rows(size_t(std::max(bottom - top + 1, 0)));
  for (size_t i = 0; i < corners.size(); i++) {
    dda_edge(corners[i], corners[(i + 1) % corners.size()], rows, top);
  }
  for (int32_t y = top; y <= bottom; y++) target.add({y, rows[y - top].first, rows[y - top].last});
}

}  // namespace

GPS_span_target::GPS_span_target(GPS_shape& shape) : shape_(shape) {
  const GPS_gstate& state = gstate();
  bounds_ = GPS_bounds::of((state.clip ? state.clip->bounds : state.device->bounds).box());
  if (state.clip && !GPS_shape_is_rect(*state.clip)) clip_ = state.clip.get();
}

void GPS_span_target::add(GPS_span span) {
  if (span.y < bounds_.ymin || span.y > bounds_.ymax) return;
  const auto add_within = [&](int32_t first, int32_t last) {
    const GPS_span part = {span.y, std::max(span.first, first), std::min(span.last, last)};
    if (part.first <= part.last) GPS_shape_add_span(shape_, part);
  };
  if (!clip_) return add_within(bounds_.xmin, bounds_.xmax);
  for (const GPS_span& open : GPS_shape_rows(*clip_, span.y, span.y)) {
    add_within(open.first, open.last);
  }
}

void dda_edge(GPS_point from, GPS_point to, std::span<RowCover> rows, int32_t first_row) {
  if (to.x < from.x) std::swap(from, to);
  const int64_t x0 = fine(from.x), y0 = fine(from.y);
  const int64_t dx = fine(to.x) - x0, dy = fine(to.y) - y0;
  const bool rising = dy > 0;
  // Through a pixel's very corner, a steep line changes the row first, a flat one the column.
  const bool steep = rising ? dy >= dx : -dy > dx;
  const int64_t low = std::min(y0, y0 + dy) >> kSubBits, high = std::max(y0, y0 + dy) >> kSubBits;
  // The column that both rows get, where the line passes between this row and the one below.
  const auto column_at = [&](int64_t row) {
    if (row <= low || row > high) return (x0 + ((row > high) == rising ? dx : 0)) >> kSubBits;
    const int64_t height = std::abs(dy), risen = std::abs(row * (1 << kSubBits) - y0);
    return std::max(x0 >> kSubBits,
                    floor_divide(x0 * height + risen * dx - steep, height << kSubBits));
  };
  const int64_t begin = std::max<int64_t>(low, first_row);
  const int64_t end = std::min(high + 1, first_row + int64_t(rows.size()));
  int64_t below = column_at(begin);
  for (int64_t row = begin; row < end; row++) {
    const int64_t above = column_at(row + 1);
    widen(rows[size_t(row - first_row)], std::min(below, above), std::max(below, above));
    below = above;
  }
}

void nearest_edge(GPS_point from, GPS_point to, std::span<RowCover> rows, int32_t first_row) {
  if (to.y < from.y) std::swap(from, to);
  const int64_t x = pixel(from.x), y = pixel(from.y), dx = pixel(to.x) - x;
  const int64_t width = std::abs(dx), height = pixel(to.y) - y;
  const int64_t begin = std::max<int64_t>(y, first_row);
  const int64_t end = std::min(y + height + 1, first_row + int64_t(rows.size()));
  for (int64_t row = begin; row < end; row++) {
    // Of the pixels across, the first and the last one on this row.
    int64_t first = 0, last = width;
    if (height >= width && width > 0) {
      const int64_t along = 2 * width * (row - y);
      first = -floor_divide(height - along, 2 * height);
      last = floor_divide(height + along, 2 * height);
    } else if (height > 0) {
      const int64_t along = width * (2 * (row - y) + 1);
      if (row > y) first = -floor_divide(2 * width - along, 2 * height);
      if (row < y + height) last = floor_divide(along, 2 * height);
    }
    if (dx < 0) first = -std::exchange(last, -first);
    widen(rows[size_t(row - first_row)], x + first, x + last);
  }
}

void GPS_fill_path_shape(GPS_span_target& target, const PathRef& path, FillRule rule,
                         double flatness, decltype(dda_edge) cover_edge) {
  const GPS_box visible = target.bounds().box();
  if (visible.empty() || !path->box().meets(visible.grown(1))) return;
  // Not to what is visible: a line with other ends might pass through other pixels.
  const PathRef bounded = GPS_bound_path_to(GPS_flatten_path(path, flatness), kScanBox);
  ChainSet chains(target.bounds(), cover_edge);
  Vec<GPS_point> points;
  const auto finish_subpath = [&] {
    if (points.size() > 1) {
      points.push_back(points.front());
      chains.add_polygon(points);
    }
    points.clear();
  };
  for (const GPS_segment& segment : bounded->segments()) {
    if (segment.kind == SegmentKind::moveto) finish_subpath();
    points.push_back(segment.at);
  }
  finish_subpath();
  chains.sweep(target, rule);
}

void GPS_quad_render(GPS_span_target& target, const std::array<GPS_point, 4>& corners) {
  render_convex(target, corners, false);
}

void render_triangle(GPS_span_target& target, const std::array<GPS_point, 3>& corners) {
  render_convex(target, corners, true);
}

void GPS_parallelogram_shape(GPS_span_target& target, const GPS_matrix& matrix,
                             const GPS_box& box) {
  std::array<GPS_point, 4> corners = box.corners();
  for (GPS_point& corner : corners) corner = GPS_transform(matrix, corner);
  GPS_quad_render(target, corners);
}

}  // namespace rip::plugin::trapper
