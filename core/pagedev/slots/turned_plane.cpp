// Turning a plane through tiles.
#include "core/pagedev/slots/turned_plane.h"

#include <algorithm>

#include "core/interp/run.h"
#include "core/pagedev/buffers/band_compression.h"

namespace rip {
namespace {

// For values that are not negative: 1000 in steps of 32 gives 1024.
int64_t rounded_up(int64_t value, int64_t step) {
  return (value + step - 1) / step * step;
}

}  // namespace

// Tries to hold the whole turned plane in memory. Either early return leaves turned_ null and the
// shared allowance as it was.
TurnedPlane::TurnedPlane(PixelFormat format, const PixelWindow& window, size_t& spare_memory)
    : format_(format),
      window_(window),
      side_(format.bits() < 8 ? 1024 : 256),  // tiles of about 100 KB
      columns_(rounded_up(window.width, kTransposeStep)),
      rows_(rounded_up(window.height, kTransposeStep)),
      stride_(format.words(rows_)),
      spare_memory_(spare_memory) {
  // A column of the page becomes a row here, so the stride comes from the page's rows.
  const size_t words = stride_ * size_t(columns_);
  // Dividing the allowance avoids an overflow that multiplying the words could bring.
  if (words > spare_memory / sizeof(uint32_t)) return;
  // Has to live across the allocation below, whose failure is no error: the plane can still go
  // through tiles.
  LowMemoryMode without_pressure(kNoVMerror | kPurgeActions | kNoWholeArena | kNoCommitLevels |
                                 kNoLastReserve | kNoReserves);
  if (!(turned_ = raster_words(words))) return;
  held_ = words * sizeof(uint32_t);
  spare_memory_ -= held_;
}

// Counts down a column of tiles before moving right, so strip_fetch_tiles reads consecutive
// numbers. With a side of 256 and 1024 rows, column 300 and row 600 give 1 * 4 + 2 = 6.
int32_t TurnedPlane::tile_number(int64_t column, int64_t row) const {
  return static_cast<int32_t>(column / side_ * (rounded_up(rows_, side_) / side_) + row / side_);
}

// Describes each tile as one band of a page with a single 8-bit channel, whatever the real format.
// Single bits with a side of 1024 give lines of 128 bytes and bands of 131072.
PageDescription TurnedPlane::tile_page_description() const {
  PageDescription page;
  PageHeader& header = page.header;
  header.page_header_version = PageHeader::kVersion;
  header.num_channels = header.interleaving_style = 1;
  header.raster_depth = 8;
  header.bytes_in_line = static_cast<int32_t>(format_.words(side_) * 4);
  header.image_width = header.raster_width = header.bytes_in_line;
  header.data_width = header.bytes_in_line * 8;
  header.band_height = static_cast<int32_t>(side_);
  header.bytes_in_band = header.bytes_in_line * header.band_height;
  header.max_band = tile_number(columns_ - 1, rows_ - 1) + 1;
  header.image_height = header.raster_height = header.max_band * header.band_height;
  header.compressed = kCompressBytes;
  header.plugin_decompression = -1;
  return page;
}

bool TurnedPlane::open_tile_file(device_entry* device, const std::string& name) {
  // This product is the image height that the description stores in 32 bits, so it is tested
  // before the description is made.
  const bool countable =
      rounded_up(columns_, side_) / side_ * rounded_up(rows_, side_) <= INT32_MAX;
  return countable && file_.open(device, name, kOpenBoth | kOpenCreate | kOpenTruncate) &&
         file_.describe(tile_page_description(), 1.0);
}

bool TurnedPlane::read_chunk(StoredRaster& source, int32_t plane, int64_t top,
                             RowBlock<uint32_t> chunk) const {
  // Stops at the window's end; rows and columns that exist only through rounding up are not set
  // here.
  for (int64_t y = 0; y < std::min(side_, window_.height - top); ++y) {
    const uint32_t* row = source.row(plane, window_.y + top + y);
    if (!row) return false;
    // Moves the window's first column to column 0, so that the chunk begins at a word, as
    // block_transpose needs.
    row_combine(chunk.row(y), row, {0, window_.x, window_.width}, RowOperation::overwrite, format_);
  }
  return true;
}

bool TurnedPlane::store_chunk(RowBlock<const uint32_t> chunk, int64_t top) {
  // Taken from the rounded height, so it stays a multiple of the transpose step.
  const int64_t rows = std::min(side_, rows_ - top);
  if (!needs_file()) {
    // Page rows from top on become columns from top on, hence the offset within each turned row.
    block_transpose({turned_.get() + format_.words(top), stride_}, chunk, columns_, rows, format_);
    return true;
  }
  const std::span<uint8_t> tile = bytes_of(tile_.get(), tile_words());
  for (int64_t left = 0; left < columns_; left += side_) {
    block_transpose({tile_.get(), format_.words(side_)},
                    {chunk.first + format_.words(left), chunk.stride},
                    std::min(side_, columns_ - left), rows, format_);
    // Tiles at the edges are written at full size too, since every band of the file has the same
    // length.
    if (!file_.write(tile_number(left, top), tile)) return raise_device_error(file_.error());
  }
  return true;
}

bool TurnedPlane::slot_rotate(StoredRaster& source, int32_t plane) {
  const size_t chunk_stride = format_.words(columns_);
  // One chunk is a strip of rows across the whole window, reused from top to bottom.
  const PoolArray<uint32_t> chunk = raster_words(chunk_stride * size_t(std::min(side_, rows_)));
  if (!chunk || (needs_file() && !(tile_ = raster_words(tile_words())))) return false;
  for (int64_t top = 0; top < window_.height; top += side_) {
    // The poll after each chunk can also end the work.
    if (!read_chunk(source, plane, top, {chunk.get(), chunk_stride}) ||
        !store_chunk({chunk.get(), chunk_stride}, top) || !poll()) {
      return false;
    }
  }
  // The source's strip is no longer needed for this plane; another plane of the same frame would
  // read its band again.
  source.release(plane);
  return true;
}

bool TurnedPlane::strip_fetch_tiles(int64_t first_column) {
  const int64_t count = std::min(side_, columns_ - first_column);
  // One strip of tiles, allocated at the first fetch and then reused.
  if (!turned_ && !(turned_ = raster_words(stride_ * size_t(std::min(side_, columns_))))) {
    return false;
  }
  // Marks the strip as holding nothing until all its tiles are in, so a failed read is not taken
  // for a good strip.
  first_held_ = -1;
  const RowBlock<const uint32_t> tile = {tile_.get(), format_.words(side_)};
  for (int64_t top = 0; top < rows_; top += side_) {
    if (!file_.read(tile_number(first_column, top), bytes_of(tile_.get(), tile_words()))) {
      return raise_device_error(file_.error());
    }
    const RowBlock<uint32_t> strip = {turned_.get() + format_.words(top), stride_};
    // The last tile may reach beyond the turned row, so just the part that fits is copied.
    const size_t words = format_.words(std::min(side_, rows_ - top));
    for (int64_t y = 0; y < count; ++y) std::copy_n(tile.row(y), words, strip.row(y));
  }
  first_held_ = first_column;
  return true;
}

const uint32_t* TurnedPlane::row(int64_t column) {
  // In memory everything is held from column 0. With tiles of 256, column 300 needs the strip from
  // 256 and is its row 44.
  const int64_t first = needs_file() ? column / side_ * side_ : 0;
  if (needs_file() && first != first_held_ && !strip_fetch_tiles(first)) return nullptr;
  // With a file, the pointer holds until a column of another strip is asked for.
  return turned_.get() + size_t(column - first) * stride_;
}

}  // namespace rip
