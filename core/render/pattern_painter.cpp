// The ways in which a pattern gets into a shape, and the choice between them.
#include "core/render/pattern_painter.h"

#include <cstring>
#include <utility>

#include "core/geometry/bit_rows.h"
#include "core/render/band_painter.h"
#include "core/render/paint_needs.h"

namespace rip {

namespace {

// All bricks go when they have more than the first. For run lines none is larger than the second.
constexpr size_t kBrickBytes = 8 << 20, kLargestRunBrick = 4 << 20;
constexpr size_t kBrickRecord = sizeof(StencilBrick) + 128;  // with its place in the map
// make_room lets the bricks reach kBrickBytes before one more is made, so there must be room for
// that much, the largest brick for run lines and its record.
constexpr size_t kStencilRoom = kBrickBytes + kLargestRunBrick + kBrickRecord;

// Lets a lambda take the blocks that drawing a shape produces.
template <typename Function>
class FunctionSink final : public BlockSink {
 public:
  explicit FunctionSink(Function function) : function_(function) {}
  void block(int32_t y0, int32_t y1, int32_t x0, int32_t x1) override { function_(y0, y1, x0, x1); }

 private:
  Function function_;
};

// Paints with a painter's layers. The cell of an uncoloured pattern has no say in the paint.
class PainterSink final : public PaintSink {
 public:
  // A given paint is selected here once, and the cell's own selections are then ignored.
  PainterSink(BandPainter& painter, const Paint* only_paint)
      : painter_(painter), selects_(!only_paint) {
    if (only_paint) paint_with(*only_paint);
  }
  void select(const Paint& paint) override {
    if (selects_) paint_with(paint);
  }
  void block(int32_t y0, int32_t y1, int32_t x0, int32_t x1) override {
    painter_.block(y0, y1, x0, x1);
  }

 private:
  // A brick knows what becomes of each channel, not of a pixel.
  void paint_with(Paint paint) {
    if (paint.fill.keeps()) paint.fill.combine = FillValue::keep;
    painter_.select(paint);
  }

  BandPainter& painter_;
  bool selects_;
};

pixel_box moved(const pixel_box& box, int32_t dx, int32_t dy) {
  return {box.x1 + dx, box.y1 + dy, box.x2 + dx, box.y2 + dy};
}

pixel_box box_of(const lattice_brick& shape) {
  return {0, 0, shape.width - 1, shape.height - 1};
}

// Packs the four bytes, combined and combine side by side into one number. Whatever makes two
// fills paint differently has to be in it, or they would share a brick.
uint64_t key_of(const FillValue& fill) {
  uint32_t bytes;
  std::memcpy(&bytes, fill.bytes, sizeof bytes);
  return uint64_t{bytes} << 16 | uint32_t{fill.combined} << 8 | fill.combine;
}

}  // namespace

// The pixels of the patterned shape.
class PatternPainter::ShapeMask final : public BlockSink {
 public:
  // Bits count from the area's left edge: columns 10 to 41 are 32 pixels and take 31 / 32 + 1 = 1
  // word.
  ShapeMask(std::vector<uint32_t>& words, const pixel_box& area)
      : area_(area), row_words_(size_t(area.x2 - area.x1) / 32 + 1) {
    // The vector is lent by the painter and reused, so only one mask at a time can be in use. The
    // pointer is taken afterwards, because assign may move the words.
    words.assign(row_words_ * size_t(area.y2 - area.y1 + 1), 0);
    words_ = words.data();
  }

  void block(int32_t y0, int32_t y1, int32_t x0, int32_t x1) override {
    // Lets the caller lay tiles only where the shape really has pixels, which may be less than its
    // area.
    touched = unite(touched, {x0, y0, x1, y1});
    for (int32_t y = y0; y <= y1; ++y) change_bits<SetBits>(row(y), x0 - area_.x1, x1 - area_.x1);
  }

  // Sends on the parts of a block that lie in the shape. The block must lie within the area, as
  // nothing is clipped here.
  void pass(const pixel_box& block, BlockSink& sink) const {
    for (int32_t y = block.y1; y <= block.y2; ++y) {
      for_bit_runs(row(y), block.x1 - area_.x1, block.x2 - area_.x1,
                   [&](int32_t x0, int32_t x1) { sink.block(y, y, x0 + area_.x1, x1 + area_.x1); });
    }
  }

  pixel_box touched = kNoPixels;

 private:
  uint32_t* row(int32_t y) const { return words_ + size_t(y - area_.y1) * row_words_; }

  pixel_box area_;
  size_t row_words_;
  uint32_t* words_;
};

// Objects of a cell are walked by a second painter, which shares the owner's raster and pool,
// while the pixels go to a sink. The stencil store works inside stencil_room_, which therefore has
// to be built before it.
PatternPainter::PatternPainter(BandPainter& owner)
    : owner_(owner),
      cell_painter_(
          std::make_unique<BandPainter>(owner.raster_, owner.go_on_, owner.pool_, owner.painters_)),
      stencil_room_(std::make_unique_for_overwrite<std::byte[]>(kStencilRoom)),
      stencil_store_(stencil_room_.get(), kStencilRoom) {}

PatternPainter::~PatternPainter() = default;

bool PatternPainter::provide(const PaintNeeds& needs) {
  // Enough for a mask over the whole raster, so that masks within it don't allocate while
  // painting.
  shape_words_.reserve(size_t(owner_.raster_.width / 32 + 1) * size_t(owner_.raster_.lines));
  PaintNeeds of_cells = needs;
  // Patterns inside a cell are nested one level less deeply than those on the page.
  --of_cells.pattern_depth;
  return cell_painter_->provide(of_cells);
}

// The words of stencil bricks lie in the store, so the bricks go before it is released. A pointer
// to a brick doesn't survive this.
void PatternPainter::drop_bricks() {
  limit_bricks_.clear();
  stencil_bricks_.clear();
  stencil_store_.release();
  brick_bytes_ = 0;
}

void PatternPainter::forget() {
  // Bricks are found by their pattern's address, which says nothing once the page and its patterns
  // are gone.
  drop_bricks();
  cell_painter_->start_page();
}

void PatternPainter::let_go() {
  cell_painter_->let_go();
}

bool PatternPainter::disk_failed() const {
  return cell_painter_->disk_failed();
}

// Turns the job's object into blocks for a sink. It uses a context of its own, because the sinks
// meanwhile paint with the owner's.
bool PatternPainter::draw_shape(const Job& job, BlockSink& sink) {
  shape_context_.mask = &owner_.mask_;
  shape_context_.clip = job.area;
  sink_install(shape_context_, sink, job.masked);
  return owner_.draw_shape(shape_context_, job.object);
}

// ---------------------------------------------------------------- tile by tile

bool PatternPainter::paint_tiles(const dl_pattern& pattern, const pixel_box& area,
                                 const ShapeMask* shape, PaintSink& sink) {
  // Stands between the cell and the real sink: moves blocks from the cell's coordinates to the
  // tile's place and, if there is a shape, cuts them to it.
  struct Tile final : PaintSink {
    Tile(const ShapeMask* shape, PaintSink& sink) : shape(shape), sink(sink) {}
    void select(const Paint& paint) override { sink.select(paint); }
    void block(int32_t y0, int32_t y1, int32_t x0, int32_t x1) override {
      const pixel_box at = moved({x0, y0, x1, y1}, dx, dy);
      shape ? shape->pass(at, sink) : sink.block(at.y1, at.y2, at.x1, at.x2);
    }
    const ShapeMask* shape;
    PaintSink& sink;
    int32_t dx = 0, dy = 0;
  } tile(shape, sink);

  auto paint_tile = [&] {
    // The part of the cell that falls into the area, in the cell's coordinates: columns 100 to 199
    // with dx 90 become 10 to 109, then are cut to the cell's bounds. A tile outside the area
    // counts as painted.
    pixel_box window;
    return !intersect(moved(area, -tile.dx, -tile.dy), pattern.cell.bounds, window) ||
           cell_painter_->paint_cell(owner_, pattern, window, tile);
  };
  // A single tile stays where the cell is, with dx and dy at 0.
  if (!pattern.repeats) return paint_tile();
  for (TileWalk walk(pattern.lattice, pattern.cell.bounds, area); walk.next_row();) {
    // Asked once for each row of tiles; stopping returns false, just as a failure does.
    if (!owner_.go_on_()) return false;
    while (walk.next_tile(tile.dx, tile.dy)) {
      if (!paint_tile()) return false;
    }
  }
  return true;
}

bool PatternPainter::paint_tile_by_tile(const Job& job) {
  PainterSink sink(owner_, job.uncolored() ? &job.paint : nullptr);
  // An unmasked rectangle fills its area completely, so it needs no mask of its pixels.
  if (job.object.kind == DlKind::rect && !job.masked) {
    return paint_tiles(job.pattern, job.area, nullptr, sink);
  }
  ShapeMask shape(shape_words_, job.area);
  // The shape is drawn first, into the mask alone; if it touched nothing, there are no tiles to
  // paint and that is a success.
  return draw_shape(job, shape) &&
         (shape.touched == kNoPixels || paint_tiles(job.pattern, shape.touched, &shape, sink));
}

// ---------------------------------------------------------------- by bricks

void PatternPainter::make_room() {
  // Called only before a brick is made, never while one is being laid. The total can thus exceed
  // the limit by the last brick.
  if (brick_bytes_ > kBrickBytes) drop_bricks();
}

std::optional<PatternPainter::Wall> PatternPainter::wall_of_rows(const Job& job) const {
  // For a lattice without a brick of its own: a brick as wide as the raster and one cell high,
  // which holds a whole row of tiles.
  constexpr double kMostBytes = 2 << 20;
  const tile_lattice& lattice = job.pattern.lattice;
  const pixel_box& cell = job.pattern.cell.bounds;
  const int32_t width = owner_.raster_.width;
  const double height = cell.y2 + 1.0 - cell.y1, pixels = width * height;
  // With one bit a pixel, a width of 5000 and a cell height of 100 make 500000 pixels or 62500
  // bytes, and the area must then have at least 125000 pixels.
  const double bytes = owner_.writes_bytes() ? pixels * owner_.raster_.channels : pixels / 8;
  // Within a cell, which may be wider than the page, the area can lie anywhere.
  if (lattice.x_step.y != 0 || lattice.y_step.x != 0 || job.area.x2 >= width || height < 1 ||
      bytes > kMostBytes || pixels > 4 * pixels_in(job.area)) {
    return {};
  }
  Wall wall = {{width, int32_t(height), 0}, job.pattern, true};
  wall.source.lattice.origin.y = -cell.y1;
  wall.source.lattice.y_step.y = height;  // so that no other row reaches into the brick
  return wall;
}

// Null where making a brick would take longer than painting the tiles.
std::optional<PatternPainter::Wall> PatternPainter::wall_for(const Job& job) const {
  constexpr double kSmallBrick = 1 << 15;
  // A single tile would be painted once for the brick and never laid again.
  if (!job.pattern.repeats) return {};
  const std::optional<lattice_brick> shape = job.pattern.lattice.brick();
  if (!shape) return wall_of_rows(job);
  // A shape of 10000 pixels allows 40000 to a tile of the lattice; one of 1000 pixels still allows
  // 32768.
  if (job.pattern.lattice.area() > std::max(kSmallBrick, 4 * pixels_in(job.area))) return {};
  return Wall{*shape, job.pattern, false};
}

// Calls lay(part of the job, line from which the brick is laid). Rows of tiles may overlap, so they
// keep their order.
template <typename Lay>
bool PatternPainter::for_courses(const Job& job, const Wall& wall, Lay&& lay) {
  if (!wall.row_by_row) return lay(job, 0);
  const pixel_box& cell = job.pattern.cell.bounds;
  for (TileWalk walk(job.pattern.lattice, cell, job.area); walk.next_row();) {
    int32_t dx, dy;
    // The first tile is enough: x_step has no y here, so the whole row has the same dy.
    if (!walk.next_tile(dx, dy)) continue;
    Job part = job;
    // The part keeps the whole object, but its smaller area clips the drawing to this row of
    // tiles.
    part.area.y1 = std::max(job.area.y1, cell.y1 + dy);
    part.area.y2 = std::min(job.area.y2, cell.y2 + dy);
    if (!owner_.go_on_() || !lay(part, cell.y1 + dy)) return false;
  }
  return true;
}

bool PatternPainter::paint_by_limits(const Job& job, const Wall& wall) {
  RenderContext& context = owner_.context_;
  // An uncoloured pattern takes the job's fill into its brick and so needs one for each fill; a
  // coloured one brings its own, and 0 stands in the key.
  const BrickKey key = {&job.pattern, owner_.plane_.colorants[0],
                        job.uncolored() ? key_of(job.paint.fill) : 0};
  auto found = limit_bricks_.find(key);
  if (found == limit_bricks_.end()) {
    make_room();
    LimitBrick brick(wall.shape, owner_.raster_.channels);
    for (int which : {0, 1}) {
      const bitmap_form raster = brick.raster(which);
      // The owner paints into the brick for a while. The band is put back before the result is
      // looked at, so that a failure doesn't leave the context pointing at a raster that is gone.
      const bitmap_form* band = std::exchange(context.target, &raster);
      PainterSink sink(owner_, job.uncolored() ? &job.paint : nullptr);
      // Paints the wall's source and not the job's pattern, as its lattice may have been moved to
      // fit the brick.
      const bool painted = paint_tiles(wall.source, box_of(wall.shape), nullptr, sink);
      context.target = band;
      if (!painted) return false;
    }
    brick.finish();
    brick_bytes_ += brick.bytes();
    // Stored only once both limits are painted and finished, so a brick broken off halfway is
    // never found.
    found = limit_bricks_.emplace(key, std::move(brick)).first;
  }
  // The shape's blocks go straight to the brick, which needs no mask of the shape.
  return for_courses(job, wall, [&](const Job& part, int32_t top) {
    FunctionSink lay([&](int32_t y0, int32_t y1, int32_t x0, int32_t x1) {
      for (int32_t y = y0; y <= y1; ++y) found->second.lay(context, top, y, x0, x1);
    });
    return draw_shape(part, lay);
  });
}

bool PatternPainter::stencil_brick(const Job& job, const Wall& wall, const StencilBrick*& brick) {
  // A stencil says where paint goes and not which, so an uncoloured pattern shares one brick among
  // all its colours and planes.
  const BrickKey key = {&job.pattern, job.uncolored() ? 0 : owner_.plane_.colorants[0], 0};
  auto found = stencil_bricks_.find(key);
  if (found == stencil_bricks_.end()) {
    make_room();
    StencilBrick made(wall.shape, stencil_store_);
    // The brick is itself the sink here, and the raster isn't touched.
    if (!paint_tiles(wall.source, box_of(wall.shape), nullptr, made)) return false;
    made.finish();
    brick_bytes_ += made.bytes() + kBrickRecord;
    // Bricks that turned out unusable are kept as well, so that the cell isn't tried again for
    // each shape. Copying is cheap, as the copy points to the same words.
    found = stencil_bricks_.emplace(key, made).first;
  }
  brick = &found->second;
  return true;
}

// Draws the whole shape once for each layer, in the order that finish gave them.
bool PatternPainter::paint_by_stencils(const Job& job, const StencilBrick& brick, int32_t top) {
  for (const StencilBrick::Layer& layer : brick.layers()) {
    // Comes before laying, since the brick is laid in whatever paint the context has.
    owner_.select(job.uncolored() ? job.paint : layer.paint);
    FunctionSink lay([&](int32_t y0, int32_t y1, int32_t x0, int32_t x1) {
      brick.lay(owner_.context_, layer, top, {x0, y0, x1, y1});
    });
    if (!draw_shape(job, lay)) return false;
  }
  return true;
}

// Every way gives the same pixels.
bool PatternPainter::paint(const dl_object& object, const Paint& paint, bool masked) {
  constexpr double kLargeShape = 1 << 15;
  Job job = {object, *object.state->pattern, paint, masked, {}};
  // Without any pixels to paint, the job is done and counts as a success.
  if (!owner_.shape_bounds(object, job.area)) return true;
  const std::optional<Wall> wall = wall_for(job);
  // For run lines the most that a brick could take is checked beforehand, as kStencilRoom counts
  // on it.
  if (!wall || (owner_.has_runs() && StencilBrick::most_bytes(wall->shape) > kLargestRunBrick)) {
    return paint_tile_by_tile(job);
  }
  // Each small shape of an uncoloured pattern may have a colour of its own.
  if (owner_.writes_bytes() && (!job.uncolored() || pixels_in(job.area) >= kLargeShape)) {
    return paint_by_limits(job, *wall);
  }
  const StencilBrick* brick;
  // False means stopped or failed; too many paints is no failure and falls back to single tiles.
  if (!stencil_brick(job, *wall, brick)) return false;
  if (!brick->usable()) return paint_tile_by_tile(job);
  return for_courses(job, *wall, [&](const Job& part, int32_t top) {
    return paint_by_stencils(part, *brick, top);
  });
}

}  // namespace rip
