// The slices are drawn on a finer raster, for edges that go from pixel to pixel leave dots open
// between two that are slanted.
#include "core/dl/clip_slices.h"

#include <algorithm>
#include <vector>

#include "core/dl/display_list.h"
#include "core/geometry/edge_scan.h"
#include "core/graphics/page_frame.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/graphics/paths/path_shape.h"

namespace rip {
namespace {

using Row = std::vector<uint8_t>;  // 1 for a pixel that is covered

// Rows that grow or shrink by so many pixels on all sides, as they come.
class RowWindow {
 public:
  RowWindow(size_t width, size_t radius, bool grows)
      : rows_(2 * radius + 1, Row(width)), grows_(grows), radius_(radius) {}

  // Answers the row that came `radius` rows before this one.
  const Row& take(const Row& row) {
    Row& last = rows_[next_ = (next_ + 1) % rows_.size()];
    last = row;
    for (size_t by = 1; by <= radius_; ++by) {
      for (size_t x = by; x < row.size(); ++x) combine(last[x], row[x - by]);
      for (size_t x = by; x < row.size(); ++x) combine(last[x - by], row[x]);
    }
    result_ = last;
    for (const Row& other : rows_) {
      for (size_t x = 0; x < row.size(); ++x) combine(result_[x], other[x]);
    }
    return result_;
  }

 private:
  void combine(uint8_t& pixel, uint8_t other) const {
    pixel = grows_ ? pixel | other : pixel & other;
  }

  std::vector<Row> rows_;
  const bool grows_;
  const size_t radius_;
  size_t next_ = 0;
  Row result_;
};

// Takes the rows of a box from its top, and builds them without gaps of up to 2 * `radius` pixels.
class GapCloser {
 public:
  GapCloser(const pixel_box& box, size_t radius, int64_t most_runs)
      : box_(box),
        margin_(2 * radius),
        row_(size_t(box.x2 - box.x1) + 1 + 2 * margin_),
        grown_(row_.size(), radius, true),
        shrunk_(row_.size(), radius, false),
        builder_(box),
        left_(most_runs),
        y_(box.y1 - int32_t(margin_)) {}

  void cover(int32_t x1, int32_t x2) {
    const auto first = row_.begin() + ptrdiff_t(margin_) - box_.x1;
    std::fill(first + x1, first + x2 + 1, uint8_t{1});
  }
  // False after VMerror, and when there are too many runs.
  bool end_row() {
    const bool added = add_runs(margin_ ? shrunk_.take(grown_.take(row_)) : row_);
    std::ranges::fill(row_, uint8_t{0});
    ++y_;
    return added;
  }
  // The row under way.
  int32_t y() const { return y_ + int32_t(margin_); }
  bool has_too_many_runs() const { return left_ < 0; }

  bool finish(edge_list*& pixels) {
    while (y_ <= box_.y2) {
      if (!end_row()) return false;
    }
    return builder_.edge_list_close(pixels);
  }

 private:
  bool add_runs(const Row& covered) {
    for (auto first = std::ranges::find(covered, 1); first != covered.end() && left_-- > 0;) {
      const auto end = std::find(first, covered.end(), 0);
      const auto x_of = [&](auto place) {
        return int32_t(place - covered.begin() - ptrdiff_t(margin_)) + box_.x1;
      };
      builder_.edge_moveto(x_of(first), y_);
      if (!builder_.fill_edge_lineto(x_of(end) - 1, y_) ||
          !builder_.fill_edge_lineto(x_of(first), y_)) {
        return false;
      }
      first = std::find(end, covered.end(), 1);
    }
    return left_ >= 0;
  }

  const pixel_box box_;
  const size_t margin_;
  Row row_;
  RowWindow grown_, shrunk_;
  EdgeBuilder builder_;
  int64_t left_;
  int32_t y_;  // of the row that is built next
};

}  // namespace

bool close_slices(dl_clip_element& element, const path_record& path) {
  constexpr int64_t kManyOnARow = 16, kFewer = 16, kManySlices = 1000;
  constexpr int32_t kFine = 8;
  constexpr double kClosed = 1200;  // gaps of two pixels there, which no press keeps open
  constexpr double kWidest = 4;     // a job may ask for any resolution
  const pixel_box& box = element.box;
  const std::span chains(element.shape->chains(), element.shape->chain_count);
  const int64_t rows = box.y2 - box.y1 + 1, slices = std::ssize(chains);
  const auto radius = size_t(
      std::min({page_frame.resolution_x / kClosed, page_frame.resolution_y / kClosed, kWidest}));
  int64_t edges = 0;
  for (const edge_chain& chain : chains) {
    edges += std::max(std::min(chain.bottom, box.y2) - std::max(chain.y, box.y1), 0);
  }
  const bool is_upright = radius > 0 && slices >= kManySlices && 8 * slices >= rows;
  if (edges < kManyOnARow * rows && !is_upright) return true;

  OwnedPath fine_path;
  edge_list* shape;
  constexpr double kSameSlack = (kFine - 1) * kPixelSlack;
  const pixel_box fine_box = {box.x1 * kFine, box.y1 * kFine, (box.x2 + 1) * kFine - 1,
                              (box.y2 + 1) * kFine - 1};
  if (!path_copy(fine_path, path)) return false;
  path_transform(fine_path, {kFine, 0, 0, kFine, kSameSlack, kSameSlack});
  if (!path_to_edge_list(fine_path.first_subpath, fine_box, shape)) return false;
  if (!shape) return true;

  GapCloser closer(box, radius, std::max(edges / kFewer, is_upright ? 2 * rows : 0));
  const auto touch = [&](int32_t y, int32_t x1, int32_t x2) {
    while (closer.y() < y / kFine) {
      if (!closer.end_row()) return false;
    }
    closer.cover(x1 / kFine, x2 / kFine);
    return true;
  };
  edge_list* pixels = nullptr;
  const bool done = EdgeScan(*shape, element.rule, fine_box).run(touch) && closer.finish(pixels);
  dl_fill_shape_free(shape);
  element.pixels = pixels;
  return done || closer.has_too_many_runs();  // then it has as many gaps
}

}  // namespace rip
