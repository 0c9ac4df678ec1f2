// The cells of an image's row as the bytes of a raster's pixels.
#pragma once

#include "core/render/images/image_painter.h"

namespace rip {

// Made for one image in one band: its tables are those of the expander, inverted and narrowed.
class CellBytes {
 public:
  CellBytes(const image_dl_record& record, std::span<const ImageChannel> channels, uint8_t invert);

  // A byte for each channel of each cell: in `room`, or where the samples are such already.
  // Channels that are not painted hold anything.
  const uint8_t* convert(ImageCells& cells, uint8_t* room) const;

 private:
  void convert_channel(size_t channel, const uint8_t* pixels, size_t count, uint8_t* to) const;

  const image_dl_record& record_;
  std::span<const ImageChannel> channels_;
  uint8_t invert_;
  uint8_t tables_[4][256];
  // The stored pixels are the raster's but for an exclusive or with `flip_`.
  bool direct_ = true;
  uint8_t flip_ = 0;
};

// Each cell over all its pixels. Up to kWidenSpare bytes behind the last are overwritten.
constexpr size_t kWidenSpare = 32;
void widen_cells(const uint8_t* bytes, size_t channels, const int32_t* edges, int32_t count,
                 uint8_t* line);

}  // namespace rip
