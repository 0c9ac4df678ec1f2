// Paints the objects that have a pattern, for a painter of bands.
//
// The objects of a cell are painted by a second painter, which has no raster: what it draws is
// moved to the tile's place and handed to the first, as far as it lies in the patterned shape. So a
// cell can hold whatever a page can, its tints are screened where they come to lie, and no memory
// depends on its size. That painter has a PatternPainter of its own for patterns within the
// pattern.
//
// Tiles are painted whole, one after the other. Where the lattice has a brick, that is done once.
// An upright lattice with fractional steps has none, but its rows of tiles are all alike: there the
// brick is one such row, as wide as the page, and is laid wherever a row lies.
#pragma once

#include <map>
#include <memory>
#include <tuple>

#include "core/dl/dl_pattern.h"
#include "core/render/pattern_bricks.h"

namespace rip {

class BandPainter;
struct PaintNeeds;

class PatternPainter {
 public:
  explicit PatternPainter(BandPainter& owner);
  ~PatternPainter();

  // As BandPainter::provide.
  [[nodiscard]] bool provide(const PaintNeeds& needs);
  // Within the owner's clip. `paint` is that of the object's own colour.
  [[nodiscard]] bool paint(const dl_object& object, const Paint& paint, bool masked);
  // Another page, or other screens.
  void forget();
  void let_go();  // between bands
  bool disk_failed() const;

 private:
  // The pattern, the plane's first colorant, and the paint of an uncoloured one.
  using BrickKey = std::tuple<const dl_pattern*, int32_t, uint64_t>;
  class ShapeMask;

  struct Job {
    const dl_object& object;
    const dl_pattern& pattern;
    const Paint& paint;
    bool masked;
    pixel_box area;

    bool uncolored() const { return pattern.paint_type == PaintType::uncolored; }
  };

  struct Wall {
    lattice_brick shape;
    dl_pattern source;  // what is painted into the brick
    bool row_by_row;    // the brick is a row of tiles
  };

  bool draw_shape(const Job& job, BlockSink& sink);
  bool paint_tiles(const dl_pattern& pattern, const pixel_box& area, const ShapeMask* shape,
                   PaintSink& sink);
  bool paint_tile_by_tile(const Job& job);
  std::optional<Wall> wall_of_rows(const Job& job) const;
  std::optional<Wall> wall_for(const Job& job) const;
  template <typename Lay>
  bool for_courses(const Job& job, const Wall& wall, Lay&& lay);
  bool paint_by_limits(const Job& job, const Wall& wall);
  bool stencil_brick(const Job& job, const Wall& wall, const StencilBrick*& brick);
  bool paint_by_stencils(const Job& job, const StencilBrick& brick, int32_t top);
  void drop_bricks();
  void make_room();

  BandPainter& owner_;
  std::unique_ptr<BandPainter> cell_painter_;
  RenderContext shape_context_ = {};
  std::vector<uint32_t> shape_words_;
  std::map<BrickKey, LimitBrick> limit_bricks_;
  std::unique_ptr<std::byte[]> stencil_room_;  // only what bricks have taken of it costs memory
  std::pmr::monotonic_buffer_resource stencil_store_;
  std::pmr::map<BrickKey, StencilBrick> stencil_bricks_{&stencil_store_};
  size_t brick_bytes_ = 0;
};

}  // namespace rip
