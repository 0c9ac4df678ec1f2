// Paints the objects of a display-list band into a raster band, one plane of colorants at a time.
#pragma once

#include "core/dl/dl_object.h"
#include "core/render/band_raster.h"
#include "core/render/clip_mask.h"
#include "core/render/hidden_fills.h"
#include "core/render/image_painter.h"
#include "core/render/render_context.h"

namespace rip {

class BandPainter {
 public:
  // Asked between objects whether to go on.
  using GoOn = bool (*)();

  BandPainter(const BandRaster& raster, GoOn go_on) : raster_(raster), go_on_(go_on) {}
  ~BandPainter();
  BandPainter(const BandPainter&) = delete;
  BandPainter& operator=(const BandPainter&) = delete;
  [[nodiscard]] bool allocate();  // false after VMerror

  // Another page: what was kept of the last one means nothing any more.
  void start_page() {
    mask_.forget();
    images_.start_page();
  }
  // For rasters of one bit a pixel. They stay until others, or none, are given.
  void use_screens(const PageScreens* screens) {
    context_.tint.hold.release();
    context_.screens = screens;
  }
  // Paints the plane of band number `band` into `data`. When the erase object has no colour, `data`
  // holds what was painted before. False when the job is to stop.
  [[nodiscard]] bool paint(const dl_node* objects, int32_t band, const ColorantPlane& plane,
                           uint8_t* data);
  // Whether the plane painted last holds anything but zeros.
  bool marked() const { return marked_; }
  // Why it has stopped, when it was not told to: the samples of an image could not be read back.
  bool disk_failed() const { return images_.failed(); }

 private:
  // What an object's colour comes to in the plane.
  struct Paint {
    FillValue fill;
    // In rasters of one bit a pixel:
    const page_screen* screen;
    uint16_t level;
    bool merge;  // ink is only added

    bool paper() const { return !screen || level >= screen->top_level; }
    bool full_ink() const { return screen && level == 0; }
  };

  void erase(const dl_object& object);
  void erase_one_bit();
  const page_screen& screen_of(const dl_object& object) const;
  bool paint_object(const dl_node& node);
  bool resolve(const dl_object& object, Paint& paint) const;
  bool resolve_one_bit(dl_color_cursor& color, const dl_object& object, Paint& paint) const;
  bool resolve_levels(dl_color_cursor& color, const dl_object& object, Paint& paint) const;
  bool shows(const Paint& paint) const;
  bool holds(const dl_node& node, const Paint& paint);
  void install(const Paint& paint, bool masked, bool held);

  bool paint_rect(const dl_rect& rect);
  bool paint_fill(const dl_fill& fill);
  bool paint_forms(const dl_forms& forms);

  // In band_images.cpp.
  bool has_samples(const dl_object& object) const;
  bool paint_image(const dl_image& image, const Paint& paint, bool masked);
  void paint_image_levels(const dl_image& image, const Paint& paint, bool masked);
  void paint_image_one_bit(const dl_image& image, const Paint& paint, bool masked);

  const BandRaster& raster_;
  GoOn go_on_;
  RenderContext context_ = {};
  ClipMask mask_;
  HiddenFills hidden_;
  ImagePainter images_;
  bitmap_form target_ = {};
  pixel_box band_ = {};
  ColorantPlane plane_;
  dl_color_entry* background_ = nullptr;
  Paint erased_ = {};
  bool blank_ = false;  // nothing has changed since the band was erased
  bool marked_ = false;
  bool overlapped_ = false;  // the object before the present one is largely covered by it
};

}  // namespace rip
