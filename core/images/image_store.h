// The samples of an image until its page is rendered: planes, each a grid of blocks.
//
// A block can be compressed, written to disk and brought back on its own, and blocks are about
// square, so that a band needs few of them at whatever angle it cuts the image. Rows lie as they
// came, first sample in the highest bits; samples of 16 bits are in the machine's order.
#pragma once

#include <span>

#include "core/images/block_coding.h"
#include "memory/growing_array.h"

namespace rip {

constexpr size_t kLargestBlock = 32768;
// The mode of allocations that images can do without.
constexpr uint32_t kSpareMemoryOnly =
    kNoVMerror | kPurgeActions | kNoWholeArena | kNoCommitLevels | kNoLastReserve | kNoReserves;

struct PlaneFormat {
  int32_t width;
  int32_t height;
  int32_t bits;            // of a sample: 1, 2, 4, 8 or 16
  int32_t samples = 1;     // of a pixel; several only of 8 or 16 bits
  bool line_work = false;  // long runs, and far too many samples to keep them one by one
  int32_t planes = 1;      // of its image

  size_t bytes(int64_t pixels) const { return size_t((pixels * bits * samples + 7) / 8); }
};

class image_store_plane {
 public:
  // With the memory for its first rows; null after VMerror.
  [[nodiscard]] static image_store_plane* create(const PlaneFormat& format);
  static void destroy(image_store_plane* plane);

  // Rows come in their order. False after VMerror.
  [[nodiscard]] bool write_row(const uint8_t* row);
  // No more will come.
  void complete();

  // ---- for painters, while a StoreInUse lives

  const PlaneFormat& format() const { return format_; }
  uint64_t serial() const { return serial_; }         // no other plane ever had it
  int column_shift() const { return column_shift_; }  // a block has 2^shift of them
  int row_shift() const { return row_shift_; }
  size_t block_index(int32_t column, int32_t row) const {
    return size_t(row >> row_shift_) * block_columns_ + size_t(column >> column_shift_);
  }
  // Of the block that holds the column.
  size_t block_row_bytes(int32_t column) const {
    return size_t(column >> column_shift_) + 1 < block_columns_ ? row_bytes_ : last_row_bytes_;
  }
  // Null when the block has to be loaded.
  const uint8_t* resident_block(size_t index) const {
    return blocks_[index].coding == BlockCoding::raw ? blocks_[index].data : nullptr;
  }
  // Into kLargestBlock bytes. Uses nothing of the interpreter's; false when the disk fails.
  [[nodiscard]] bool load_block(size_t index, uint8_t* samples) const;

 private:
  friend class ImageMemory;
  friend class StoreInUse;

  struct Block {
    uint8_t* data;     // null when it is on disk
    int64_t position;  // there
    uint32_t size;     // as it is kept
    BlockCoding coding;
    bool moved = false;  // to the pool of coded blocks
  };

  explicit image_store_plane(const PlaneFormat& format);
  void choose_block_shape();
  size_t raw_size(size_t index) const;
  bool begin_block_row();
  void end_block_row();

  PlaneFormat format_;
  uint64_t serial_;
  int column_shift_ = 0;
  int row_shift_ = 0;
  size_t block_columns_ = 0;
  size_t row_bytes_ = 0;
  size_t last_row_bytes_ = 0;
  int32_t rows_ = 0;  // written
  GrowingArray<Block, 1> blocks_;
  size_t finished_ = 0;  // blocks before it don't change any more

  // What ImageMemory keeps.
  size_t bytes_in_memory_ = 0;
  size_t compressed_ = 0;  // blocks before it have been tried
  size_t paged_ = 0;       // blocks before it are on disk
  mutable int readers_ = 0;
  image_store_plane* next_ = nullptr;  // in the list of its stage
  image_store_plane** link_ = nullptr;
};

// Lies in the page's pool; the planes go when the page does.
struct image_store {
  image_store_plane** planes = nullptr;  // null where there is none
  int32_t plane_count = 0;

  std::span<image_store_plane*> all() const { return {planes, size_t(plane_count)}; }
};

// False after VMerror.
[[nodiscard]] bool image_store_add_plane(image_store& store, int32_t index,
                                         const PlaneFormat& format);
void image_store_complete(image_store& store);
void image_store_free(image_store& store);
// Moves the planes of `from` to the same places of `to`. False after VMerror.
[[nodiscard]] bool image_store_merge(image_store& from, image_store& to);

// While it lives, on whatever thread, no block of the store is compressed or written out.
class StoreInUse {
 public:
  explicit StoreInUse(const image_store* store) : store_(store) { count(1); }
  ~StoreInUse() { count(-1); }
  StoreInUse(const StoreInUse&) = delete;
  StoreInUse& operator=(const StoreInUse&) = delete;

 private:
  void count(int readers) const;

  const image_store* store_;  // or null
};

}  // namespace rip
