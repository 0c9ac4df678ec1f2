// Paints the objects of a display-list band into a raster band, one plane of colorants at a time.
#pragma once

#include <functional>
#include <memory>
#include <utility>

#include "core/dl/dl_object.h"
#include "core/render/band_raster.h"
#include "core/render/clip_mask.h"
#include "core/render/hidden_fills.h"
#include "core/render/images/image_painter.h"
#include "core/render/pattern_painter.h"
#include "core/render/render_context.h"
#include "core/render/run_lines.h"

namespace rip {

struct PaintNeeds;
struct shade_piece_record;
class SpotGround;

class BandPainter {
 public:
  // Asked between objects whether to go on.
  using GoOn = std::function<bool()>;

  // A painter on another thread than the interpreter's has kHeap for its pool. So many `painters`
  // together keep as much of images as a single one would.
  BandPainter(const BandRaster& raster, GoOn go_on, mm_pool* pool = mm_pool_temp,
              size_t painters = 1);
  ~BandPainter();
  BandPainter(const BandPainter&) = delete;
  BandPainter& operator=(const BandPainter&) = delete;
  [[nodiscard]] bool allocate();  // false without memory

  // Another page: what was kept of the last one means nothing any more.
  void start_page();
  // For run lines and rasters of one bit a pixel. They stay until others, or none, are given.
  void use_screens(const PageScreens* screens) {
    context_.tint.hold.release();
    context_.screens = screens;
    if (patterns_) patterns_->forget();
  }
  // After both, for run lines: it then allocates nothing while it paints. False without memory.
  [[nodiscard]] bool provide(const PaintNeeds& needs);
  // Between bands: it holds nothing of its screens any more, so they may go before it does.
  void let_go();
  // Paints the plane of band number `band` into `data`. When the erase object has no colour, `data`
  // holds what was painted before. False when it is told to stop, or lacks memory or samples.
  [[nodiscard]] bool paint(const dl_node* objects, int32_t band, const ColorantPlane& plane,
                           uint8_t* data);
  // The same for some lines of a band, which have been begun. Also false when they have stopped.
  [[nodiscard]] bool paint_runs(const dl_node* objects, int32_t first, int32_t count,
                                const ColorantPlane& plane);
  RunLines& run_lines() { return runs_; }
  bool was_stopped() const { return was_stopped_; }  // there, by something else than its lines
  // Whether the plane painted last holds anything but zeros.
  bool marked() const { return marked_; }
  // Why it has stopped, when it was not told to: the samples of an image could not be read back.
  bool disk_failed() const;

  // While a band is painted, for those who bring paint and pixels themselves.
  void select(const Paint& paint) { install(paint, false, false); }
  void block(int32_t y0, int32_t y1, int32_t x0, int32_t x1) {
    context_.place(y0);
    y0 == y1 ? span_dispatch(context_, y0, x0, x1) : block_dispatch(context_, y0, y1, x0, x1);
  }

 private:
  friend class PatternPainter;
  friend class SpotGround;
  class PiecePainter;

  bool allocate_cell_mask();
  void begin(const dl_node* objects, int32_t band, const ColorantPlane& plane, uint8_t* data);
  void flush() { hidden_.flush(context_); }
  void erase(const dl_object& object);
  void erase_one_bit();
  const page_screen& screen_of(const dl_object& object) const;
  static uint16_t level_or_paper(dl_color_entry* entry, int32_t colorant, uint16_t top);
  bool paint_objects(const dl_node* first, const dl_node* end = nullptr);
  bool paint_object(const dl_node& node);
  bool resolve(const dl_object& object, Paint& paint) const;
  bool resolve_one_bit(dl_color_cursor& color, const dl_object& object, Paint& paint) const;
  bool resolve_levels(dl_color_cursor& color, const dl_object& object, Paint& paint) const;
  bool is_negative() const;
  FillValue::Combine added_ink() const;
  // All else only covers spot colours, where these are painted alone.
  bool only_covers(const dl_object& object) const {
    return only_spots_ && !(object.flags & kDlOfSpot);
  }
  bool only_adds(const Paint& paint) const;
  bool shows(const Paint& paint) const;
  bool holds(const dl_node& node, const Paint& paint);
  void install(const Paint& paint, bool masked, bool held);

  // False when it paints nothing within the clip box.
  bool shape_bounds(const dl_object& object, pixel_box& bounds) const;
  bool touches_spots(const dl_object& object);
  void note_on_spots(const dl_object& object);
  // What has overprinted there gets its spot colours back before the object changes these.
  bool settle_below(const dl_object& object);
  // In whatever paint the context has. For all kinds that have but one colour.
  bool draw_shape(RenderContext& context, const dl_object& object);
  bool paint_members(const dl_member_list& members);
  bool paint_with_pattern(const dl_object& object, const Paint& paint, bool masked);
  // Paints a window of a pattern's cell for another painter, as that would paint it in its plane.
  bool paint_cell(const BandPainter& other, const dl_pattern& pattern, const pixel_box& window,
                  PaintSink& output);
  bool writes_bytes() const { return !output_ && !raster_.one_bit && !has_runs(); }
  bool has_runs() const { return raster_.run_top_level > 0; }

  // In band_runs.cpp.
  void erase_runs(const dl_object& object);
  bool resolve_runs(dl_color_cursor& color, const dl_object& object, Paint& paint) const;

  // In band_shadings.cpp.
  bool paint_piece(const shade_piece_record& piece, const Paint& paint, bool masked);

  // In band_images.cpp.
  const ExpanderChannel* samples_of(const dl_image& image, int32_t colorant) const;
  bool has_samples(const dl_object& object) const;
  bool paint_image(const dl_image& image, const Paint& paint, bool masked);
  void paint_image_levels(const dl_image& image, const Paint& paint, bool masked);
  void paint_image_runs(const dl_image& image, const Paint& paint, bool masked);
  void paint_image_one_bit(const dl_image& image, const Paint& paint, bool masked);

  const BandRaster& raster_;
  GoOn go_on_;
  mm_pool* pool_;
  size_t painters_;
  RenderContext context_ = {};
  EdgeScanner scanner_;
  ClipMask mask_;
  HiddenFills hidden_;
  RunLines runs_;
  ImagePainter images_;
  std::unique_ptr<PatternPainter> patterns_;  // from the first pattern on
  std::unique_ptr<SpotGround> spots_;         // from the first object on that goes by them
  const dl_node* objects_ = nullptr;          // of the band
  const dl_node* node_ = nullptr;             // being painted
  bool only_spots_ = false;                   // for such a one
  pixel_box spot_box_ = kNoPixels;            // then: around what it has painted
  PaintSink* output_ = nullptr;               // of a painter of cells, in place of a raster
  bool colorless_ = false;                    // the cell is a stencil
  bitmap_form target_ = {};
  pixel_box band_ = {};
  pixel_box window_ = {};  // what is painted of it
  ColorantPlane plane_;
  dl_color_entry* background_ = nullptr;
  Paint erased_ = {};
  bool blank_ = false;  // nothing has changed since the band was erased
  bool marked_ = false;
  bool was_stopped_ = false;
  bool overlapped_ = false;  // the object before the present one is largely covered by it
};

}  // namespace rip
