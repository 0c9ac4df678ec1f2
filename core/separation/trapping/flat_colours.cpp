#include "core/separation/trapping/flat_colours.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "core/render/render_context.h"
#include "core/separation/trapping/apart_shapes.h"
#include "core/separation/trapping/object_outlines.h"

namespace rip {

namespace {

constexpr uint32_t kNoFlat = UINT32_MAX;

struct ColourRun {
  int32_t x1, x2;
  uint32_t colour;  // of the picture's
  uint32_t flat;    // which of the flat ones it goes to

  int64_t pixels() const { return int64_t{x2} - x1 + 1; }
  bool operator==(const ColourRun&) const = default;
};

// Of a coarse picture many rows are alike.
struct AlikeRows {
  int32_t y1, y2;
  std::vector<ColourRun> runs;

  int64_t height() const { return int64_t{y2} - y1 + 1; }
};

float difference(const std::vector<float>& a, const std::vector<float>& b) {
  float most = 0;
  for (size_t i = 0; i < a.size(); ++i) most = std::max(most, std::abs(a[i] - b[i]));
  return most;
}

class FlatPicture {
 public:
  FlatPicture(const dl_member& picture, std::span<const trap_ink> inks)
      : picture_(picture), colours_(inks) {}

  // Photographs are known by a few rows.
  bool read(bool& is_flat) {
    constexpr int32_t kLooks = 8, kStrip = 64;
    const pixel_box& box = picture_.bounds;
    for (int32_t i = 0; i < kLooks; ++i) {
      const auto y = int32_t(box.y1 + (2 * i + 1) * (int64_t{box.y2} - box.y1 + 1) / (2 * kLooks));
      if (!read_rows({box.x1, y, box.x2, y})) return false;
    }
    is_flat = find_flat_colours();
    rows_.clear();
    for (int32_t y = box.y1; is_flat && y <= box.y2; y += kStrip) {
      if (!read_rows({box.x1, y, box.x2, std::min(y + kStrip - 1, box.y2)}) || !trapping_goes_on())
        return false;
      is_flat = colours_.count() < PictureColours::kMost && runs_ < kMostRuns;
    }
    is_flat = is_flat && find_flat_colours() && share_out_others();
    return true;
  }

  // One colour has nothing within it that its traps could meet, and round the white margin of a
  // chart there are none.
  bool needs_areas() const {
    constexpr int64_t kSome = 32;  // times less than all of it
    std::vector<int64_t> lengths(flat_.size() + 1);
    for (size_t i = 0; i < rows_.size(); ++i) {
      for (const ColourRun& run : rows_[i].runs) {
        int64_t closed = 0;
        for_neighbours(i, run, [&](const ColourRun&, int64_t length) { closed += length; });
        lengths[run.flat] += 2 * (run.pixels() + rows_[i].height()) - closed;
      }
    }
    const int64_t all = std::accumulate(lengths.begin(), lengths.end(), int64_t{0});
    const auto has_ink = [](float tint) { return tint > kSame; };
    for (size_t i = 0; i < flat_.size(); ++i) {
      if (lengths[i] * kSome > all && std::ranges::any_of(colours_.tints(flat_[i]), has_ink))
        return flat_.size() > 1;
    }
    return false;
  }

  // None where there are too many.
  bool add_areas(std::vector<FlatArea>& areas) const {
    std::vector<std::vector<ApartShape>> shapes;
    constexpr size_t kMost = 4 * kMostPolygons;  // most shadows are cut up by their letters
    size_t count = 0;
    for (uint32_t flat = 0; flat <= flat_.size(); ++flat) {
      PixelPolygons polygons;
      const auto paint = [&](RenderContext& context) { return paint_flat(context, flat), true; };
      if (!trace_pixels(picture_.bounds, false, paint, polygons)) return false;
      shapes.push_back(islands_of(polygons));
      count += shapes.back().size();
      if ((shapes.back().empty() && !polygons.empty()) || count > kMost) return true;
    }
    for (uint32_t flat = 0; flat <= flat_.size(); ++flat) {
      for (const ApartShape& shape : shapes[flat]) {
        areas.push_back({nullptr, {}});
        if (flat < flat_.size()) areas.back().tints = colours_.tints(flat_[flat]);
        if (!edges_around(shape.polygons, picture_.bounds, areas.back().edges)) return false;
      }
    }
    return true;
  }

 private:
  static constexpr size_t kMostRuns = 1 << 20;
  static constexpr float kSharp = 0.01f, kSame = 0.04f, kNear = 0.12f;

  bool read_rows(const pixel_box& rows) {
    AlikeRows next = {rows.y1, rows.y1, {}};
    const auto end_row = [&] {
      if (next.runs.empty()) return;
      if (!rows_.empty() && rows_.back().y2 + 1 == next.y1 && rows_.back().runs == next.runs) {
        rows_.back().y2 = next.y1;
      } else {
        runs_ += next.runs.size();
        rows_.push_back(std::move(next));
      }
      next.runs.clear();
    };
    const bool done = colours_.find(*picture_.object, rows,
                                    [&](int32_t y, int32_t x1, int32_t x2, uint32_t colour) {
                                      if (y != next.y1) end_row();
                                      next.y1 = next.y2 = y;
                                      next.runs.push_back({x1, x2, colour, kNoFlat});
                                    });
    end_row();
    return done;
  }

  // Calls `each` with those that touch a run, and how much of its edge they have.
  template <typename Each>
  void for_neighbours(size_t i, const ColourRun& run, Each&& each) const {
    const AlikeRows& rows = rows_[i];
    const auto at = size_t(&run - rows.runs.data());
    if (at > 0 && rows.runs[at - 1].x2 + 1 == run.x1) each(rows.runs[at - 1], rows.height());
    if (at + 1 < rows.runs.size() && run.x2 + 1 == rows.runs[at + 1].x1)
      each(rows.runs[at + 1], rows.height());
    const auto look_in = [&](const AlikeRows& others) {
      auto other = std::ranges::lower_bound(others.runs, run.x1, {}, &ColourRun::x2);
      for (; other != others.runs.end() && other->x1 <= run.x2; ++other)
        each(*other, int64_t{std::min(run.x2, other->x2)} - std::max(run.x1, other->x1) + 1);
    };
    if (i > 0 && rows_[i - 1].y2 + 1 == rows.y1) look_in(rows_[i - 1]);
    if (i + 1 < rows_.size() && rows.y2 + 1 == rows_[i + 1].y1) look_in(rows_[i + 1]);
  }

  // Each has a good part of the picture, and is nearly one colour or, but for what JPEG makes of
  // it, has few others near: a blend has all between. Together they have most of the picture.
  bool find_flat_colours() {
    constexpr int64_t kGoodPart = 128;  // times less than all of it
    constexpr size_t kMost = 16;
    std::vector<int64_t> pixels(colours_.count());
    for (const AlikeRows& rows : rows_) {
      for (const ColourRun& run : rows.runs) pixels[run.colour] += run.pixels() * rows.height();
    }
    std::vector<uint32_t> left(pixels.size());
    std::iota(left.begin(), left.end(), 0);
    std::ranges::stable_sort(left, std::greater(), [&](uint32_t colour) { return pixels[colour]; });
    const int64_t all = std::accumulate(pixels.begin(), pixels.end(), int64_t{0});
    int64_t found = 0;
    flat_.clear();
    flat_of_.assign(pixels.size(), kNoFlat);
    for (size_t i = 0; i < kMost && !left.empty(); ++i) {
      const uint32_t colour = left.front();
      const auto away = [&](uint32_t other) {
        return difference(colours_.tints(colour), colours_.tints(other));
      };
      int64_t sharp = 0, same = 0, near = 0;
      for (const uint32_t other : left) {
        const float far = away(other);
        if (far < kSharp) sharp += pixels[other];
        if (far < kSame) same += pixels[other];
        if (far < kNear) near += pixels[other];
      }
      // Then another like it is one by itself.
      const bool is_sharp = 5 * sharp >= 4 * same;
      const bool is_flat = same * kGoodPart >= all && (is_sharp || 5 * same >= 3 * near);
      std::erase_if(left, [&](uint32_t other) {
        const float far = away(other);
        if (is_flat && far < kSame) flat_of_[other] = uint32_t(flat_.size());
        return far < (is_sharp ? kSame : kNear);
      });
      if (!is_flat) continue;
      flat_.push_back(colour);
      found += same;
    }
    return 2 * found >= all;  // the rows that were looked at may be empty
  }

  bool is_nearer(const ColourRun& run, uint32_t flat, uint32_t other) const {
    const auto away = [&](uint32_t from) {
      return difference(colours_.tints(run.colour), colours_.tints(flat_[from]));
    };
    return other == kNoFlat || away(flat) < away(other);
  }

  // Each to the neighbour that it is most like. Where there are many far from all flat ones it is
  // no drawing; a few specks in other colours stay as they are.
  bool share_out_others() {
    constexpr int kRounds = 4;
    constexpr int64_t kFew = 100;  // times less than all of it
    for (AlikeRows& rows : rows_) {
      for (ColourRun& run : rows.runs) run.flat = flat_of_[run.colour];
    }
    std::vector<std::pair<ColourRun*, uint32_t>> shared;
    for (int round = 0; round < kRounds; ++round) {
      shared.clear();
      for (size_t i = 0; i < rows_.size(); ++i) {
        for (ColourRun& run : rows_[i].runs) {
          if (run.flat != kNoFlat) continue;
          uint32_t nearest = kNoFlat;
          for_neighbours(i, run, [&](const ColourRun& other, int64_t) {
            if (other.flat != kNoFlat && is_nearer(run, other.flat, nearest)) nearest = other.flat;
          });
          if (nearest != kNoFlat) shared.emplace_back(&run, nearest);
        }
      }
      for (const auto& [run, flat] : shared) run->flat = flat;
    }
    int64_t all = 0, left = 0;
    for (AlikeRows& rows : rows_) {
      for (ColourRun& run : rows.runs) {
        all += run.pixels() * rows.height();
        if (run.flat != kNoFlat) continue;
        run.flat = uint32_t(flat_.size());
        for (uint32_t flat = 0; flat < flat_.size(); ++flat) {
          if (difference(colours_.tints(run.colour), colours_.tints(flat_[flat])) < kNear)
            run.flat = flat;
        }
        if (run.flat == flat_.size()) left += run.pixels() * rows.height();
      }
    }
    return left * kFew < all;
  }

  void paint_flat(RenderContext& context, uint32_t flat) const {
    const pixel_box strip = context.clip;
    auto rows = std::ranges::lower_bound(rows_, strip.y1, {}, &AlikeRows::y2);
    for (; rows != rows_.end() && rows->y1 <= strip.y2; ++rows) {
      const int32_t y1 = std::max(rows->y1, strip.y1), y2 = std::min(rows->y2, strip.y2);
      for (const ColourRun& run : rows->runs) {
        if (run.flat != flat) continue;
        context.place(y1);
        block_dispatch(context, y1, y2, run.x1, run.x2);
      }
    }
  }

  const dl_member& picture_;
  PictureColours colours_;
  std::vector<AlikeRows> rows_;
  size_t runs_ = 0;
  std::vector<uint32_t> flat_;     // of the picture's colours
  std::vector<uint32_t> flat_of_;  // for each of these
};

}  // namespace

bool find_flat_areas(const dl_member& picture, std::span<const trap_ink> inks,
                     std::vector<FlatArea>& areas) {
  FlatPicture drawing(picture, inks);
  bool is_flat;
  return drawing.read(is_flat) && (!is_flat || !drawing.needs_areas() || drawing.add_areas(areas));
}

}  // namespace rip
