// Which primitives come near which part of the page. The program's index knows only their boxes,
// and the box of a long line meets nearly all others.
#pragma once

#include <array>

#include "plugins/trapper/graphics/shape.h"
#include "plugins/trapper/primitives/area.h"

namespace rip::plugin::trapper {

class VePageGrid {
 public:
  // The primitives carry their stacking order, and are sorted by it.
  VePageGrid(std::span<VePrim* const> prims, const GPS_box& page);

  // Those that share a cell with the primitive and whose boxes meet, itself included, from the
  // bottom.
  Vec<VePrim*> near(VePrim& prim);
  // The same for what lies within `reach` of the lines of a path.
  Vec<VePrim*> near(const PathRef& path, double reach);

  // The images and gradients among those that share a cell with the primitive and whose boxes meet.
  Vec<VePrim*> images_near(VePrim& prim);

  // The least of an ink that anything overprints with, if anything does.
  std::optional<float> least_overprinted(int32_t separation) const {
    return least_overprinted_[size_t(separation)];
  }

  // So many shapes lie close together that comparing them in pairs would take long.
  bool is_crowded() const { return is_crowded_; }

  // The cells' rows and columns, from 0. Each is a square of so many of the program's pixels.
  const GPS_bounds& bounds() const { return bounds_; }
  int32_t cell_side() const { return cell_side_; }
  // So many cells on, nothing comes within `reach` pixels of what a cell has.
  int32_t cells_within(double reach) const;
  // With room for what may lie beside the cells that it was sorted into.
  GPS_box box_of(int32_t x, int32_t y) const;
  // By their stacking order.
  std::span<const uint32_t> members(int32_t x, int32_t y) { return cell(x, y); }

  // The shape that a primitive lies on at this point, and that nothing shows through.
  VePrim* ground_of(const VePrim& prim, GPS_point p);

  // What one sees at this point, but for what overprints.
  VePrim* shown_at(GPS_point p);

  // What its croppers leave of a primitive. Good until many letters more were asked for.
  const VeArea& area_of(VePrim& prim);

 private:
  GPS_shape cells_of(VePrim& prim) const;
  // The highest of these members of a cell.
  template <typename Accepts>
  VePrim* top_of(std::span<const uint32_t> members, GPS_point p, Accepts accepts);
  // The members of its cell, but for most of those whose boxes don't reach it.
  const Vec<uint32_t>& members_at(GPS_point p);
  Vec<VePrim*> in(const GPS_shape& cells, const GPS_box& box, const Vec<Vec<uint32_t>>& sorted);
  Vec<uint32_t>& cell(int32_t x, int32_t y) { return cells_[index_of(x, y)]; }
  size_t index_of(int32_t x, int32_t y) const {
    return size_t(y) * size_t(bounds_.xmax + 1) + size_t(x);
  }

  const std::span<VePrim* const> prims_;
  const GPS_box page_;
  int32_t cell_side_;
  GPS_matrix to_cells_;
  GPS_bounds bounds_;                           // of the cells
  Vec<Vec<uint32_t>> cells_;                    // by their stacking order, the primitives in each
  Vec<Vec<uint32_t>> images_;                   // of the same cells
  Map<const void*, Vec<Vec<uint32_t>>> parts_;  // of crowded cells, row by row
  bool is_crowded_ = false;
  Vec<std::optional<float>> least_overprinted_;  // of each separation
  Vec<uint32_t> found_in_;                       // the last search that has found each
  uint32_t searches_ = 0;
  Vec<Owned<VeArea>> areas_;  // those that were asked for
  struct Glyph {
    const VePrim* prim = nullptr;
    VeArea area;
  };
  std::array<Glyph, 32> glyphs_;  // the latest
  size_t next_glyph_ = 0;
};

}  // namespace rip::plugin::trapper
