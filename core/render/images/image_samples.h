// A painter's way to the samples of images, wherever their blocks are.
//
// Blocks that are compressed or on disk are brought back into memory of the painter's own, and stay
// there for the rows and bands that follow. The stores don't change by it, so painters share them.
#pragma once

#include <bitset>
#include <vector>

#include "core/images/image_expander.h"

namespace rip {

// Places along a slanted line through a plane, as numbers with `shift` bits of fraction.
struct SampleLine {
  static constexpr int kMostShift = 44;  // leaves room for a place within any block

  int64_t column, row;
  int64_t column_step, row_step;
  int shift;
};

// Callers hold a StoreInUse. Pixels come one behind the other, a whole byte each where the store
// has less, and are good until the next call.
class ImageSamples {
 public:
  // So many painters work side by side, and each keeps its share of blocks: more only as far as a
  // band would otherwise bring the same ones back again and again.
  explicit ImageSamples(size_t painters = 1);

  // Packed as they are stored, from a byte that begins at `column`. So many bytes before and
  // behind them may be read.
  static constexpr size_t kSpareBytes = 32;
  const uint8_t* bytes(const image_store_plane& plane, int32_t column, int32_t row, int32_t count);
  const uint8_t* stretch(const image_store_plane& plane, int32_t column, int32_t row,
                         int32_t count);
  const uint8_t* from_row(const image_store_plane& plane, const int32_t* columns, int32_t row,
                          int32_t count);
  const uint8_t* from_column(const image_store_plane& plane, int32_t column, const int32_t* rows,
                             int32_t count);
  const uint8_t* scattered(const image_store_plane& plane, const int32_t* columns,
                           const int32_t* rows, int32_t count);
  const uint8_t* along(const image_store_plane& plane, const SampleLine& line, int32_t count);

  // The levels of one channel for a stretch of a row, `stride` words apart.
  void expand(const image_store& store, const ExpanderChannel& channel, int32_t column, int32_t row,
              int32_t count, uint16_t* levels, size_t stride = 1);

  // A block could not be read back. Zeros have stood in for it.
  bool failed() const { return failed_; }
  // For rows of so many bytes, and a page with so many blocks.
  void provide(size_t row_bytes, size_t blocks);
  // Between pages.
  void forget();
  void end_band() { given_up_.reset(); }

 private:
  struct BlockKey {
    uint64_t plane;
    size_t index;
    bool operator==(const BlockKey&) const = default;
    size_t hash() const { return plane * 0x9e3779b97f4a7c15 + index; }
  };
  struct Loaded {
    BlockKey key;
    uint16_t next;  // in its hash chain
    alignas(8) uint8_t samples[kLargestBlock];
  };

  void reserve_blocks(size_t count);
  uint16_t& link_to(const BlockKey& key);
  Loaded& place_for(const BlockKey& key);
  const uint8_t* image_store_load_block(const image_store_plane& plane, size_t index);
  const uint8_t* block_at(const image_store_plane& plane, int32_t column, int32_t row);
  template <int kBits>
  void gather_line(const image_store_plane& plane, SampleLine line, int32_t count);
  template <typename Places>
  const uint8_t* gather(const image_store_plane& plane, Places places, int32_t count);
  template <int kBits, typename Places>
  void gather_pixels(const image_store_plane& plane, Places places, int32_t count);

  size_t share_;  // of blocks
  size_t oldest_ = 0;
  std::bitset<8192> given_up_;  // during this band, by a hash of their keys
  std::vector<Loaded> loaded_;
  std::vector<uint16_t> chains_;  // the first of each, counted from 1 like `next`
  uint32_t chance_ = 1;
  std::vector<uint8_t> bytes_, pixels_;
  bool failed_ = false;
};

// The levels of a channel for pixels that ImageSamples has given.
void pixels_to_levels(const PlaneFormat& format, const ExpanderChannel& channel,
                      const uint8_t* pixels, int32_t count, uint16_t* levels, size_t stride = 1);

// Scratch memory only grows.
template <typename T>
T* room_for(std::vector<T>& scratch, size_t count) {
  if (scratch.size() < count) scratch.resize(count);
  return scratch.data();
}

}  // namespace rip
