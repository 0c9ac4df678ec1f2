// One plane of a page whose columns are wanted as rows.
//
// Each such row needs a pixel of every row of the page, so the page is read once, a chunk of rows
// at a time, and transposed in square tiles. A small plane stays in memory. The tiles of a large
// one go into a page buffer of their own, each as a band, and come back a row of tiles at a time.
#pragma once

#include <string>

#include "core/pagedev/slots/stored_raster.h"

namespace rip {

struct PixelWindow {
  int64_t x, y, width, height;
};

class TurnedPlane {
 public:
  // `spare_memory` is what all planes of a flat may still hold, in bytes.
  TurnedPlane(PixelFormat format, const PixelWindow& window, size_t& spare_memory);
  ~TurnedPlane() { spare_memory_ += held_; }
  TurnedPlane(const TurnedPlane&) = delete;
  TurnedPlane& operator=(const TurnedPlane&) = delete;

  bool needs_file() const { return held_ == 0; }
  // `device` is one for page buffers. No error is raised.
  [[nodiscard]] bool open_tile_file(device_entry* device, const std::string& name);

  // These two fail with the error pending.
  [[nodiscard]] bool slot_rotate(StoredRaster& source, int32_t plane);
  // A column of the window, from top to bottom. It stays until the next is asked for.
  const uint32_t* row(int64_t column);

 private:
  size_t tile_words() const { return format_.words(side_) * size_t(side_); }
  int32_t tile_number(int64_t column, int64_t row) const;
  PageDescription tile_page_description() const;
  bool read_chunk(StoredRaster& source, int32_t plane, int64_t top, RowBlock<uint32_t> chunk) const;
  bool store_chunk(RowBlock<const uint32_t> chunk, int64_t top);
  bool strip_fetch_tiles(int64_t first_column);

  PixelFormat format_;
  PixelWindow window_;
  int64_t side_;     // of a tile
  int64_t columns_;  // of the window, rounded up to whole steps
  int64_t rows_;
  size_t stride_;  // of the turned rows
  size_t& spare_memory_;
  size_t held_ = 0;
  PoolArray<uint32_t> turned_;  // all rows, or those of one row of tiles
  int64_t first_held_ = -1;
  PoolArray<uint32_t> tile_;
  PageFile file_;  // never closed, so it goes with the plane
};

}  // namespace rip
