// Paints images and image masks into a raster, within the context's clip box.
//
// A row of cells is made ready once and written to all the lines that show it. Rasters of bytes and
// of bits are written directly. Everything else, and any mask, goes through the layers as blocks.
#pragma once

#include <functional>

#include "core/render/images/image_cells.h"
#include "core/render/render_context.h"

namespace rip {

struct PaintNeeds;

// What an image does to one channel of the raster.
struct ImageChannel {
  const ExpanderChannel* samples = nullptr;
  uint16_t level = kUnpaintedLevel;  // without samples: what it clears the channel to

  bool painted() const { return samples || level != kUnpaintedLevel; }
};

// One for each painter of bands: it has the scratch memory and the blocks that were brought back.
class ImagePainter {
 public:
  explicit ImagePainter(size_t painters = 1) : samples_(painters) {}
  // For rows of run lines that are no wider; it lasts for the page.
  void provide(size_t width, const PaintNeeds& needs);

  // A mask, in the paint that the layers have.
  void paint_stencil(RenderContext& context, const image_dl_record& record);

  // A level becomes a byte by an exclusive or with `invert`. With `masked` through the clip mask.
  void paint_bytes(RenderContext& context, const image_dl_record& record,
                   std::span<const ImageChannel> channels, uint8_t invert, bool masked);
  void paint_screened(RenderContext& context, const image_dl_record& record,
                      const ExpanderChannel& samples, const page_screen& screen, bool masked);

  // Before each run of equal samples, `select` is given a level for each channel. It installs the
  // paint layer for them, or answers that there is nothing to paint.
  using SelectPaint = std::function<bool(const uint16_t* levels)>;
  void paint_runs(RenderContext& context, const image_dl_record& record,
                  std::span<const ImageChannel> channels, const SelectPaint& select);

  // Into the context's run lines, which have been told the channels that are painted.
  void paint_rows(RenderContext& context, const image_dl_record& record,
                  std::span<const ImageChannel> channels, bool masked);

  // Samples that were on disk could not be read.
  bool failed() const { return samples_.failed(); }
  void start_page() { samples_.forget(); }
  void end_band() { samples_.end_band(); }

 private:
  struct Stretch {
    int32_t first, last;
  };
  using Stretches = std::span<const Stretch>;

  template <typename Prepare, typename Write>
  void for_rows(const RenderContext& context, const image_dl_record& record, Prepare&& prepare,
                Write&& write);
  void paint_bits(RenderContext& context, const image_dl_record& record, int32_t plane,
                  bool ink_is_1, bool masked);
  void write_bits(RenderContext& context, bool masked, int32_t y, Stretches stretches,
                  const uint32_t* words) const;
  Stretches painted_stretches(ImageCells& cells, bool polarity, int32_t first, int32_t last);
  const uint16_t* cell_levels(const image_dl_record& record,
                              std::span<const ImageChannel> channels);
  void hide_unpainted(const image_dl_record& record, size_t channels);
  const uint8_t* widen(const uint8_t* bytes, size_t channels);

  ImageSamples samples_;
  ImageCells cells_{samples_}, mask_cells_{samples_};
  std::vector<Stretch> stretches_;
  std::vector<uint16_t> levels_, all_levels_;
  std::vector<uint8_t> cell_bytes_, line_;
  std::vector<uint32_t> words_;
};

}  // namespace rip
