// Cutting rows into blocks, and stores into planes.
#include "core/images/image_store.h"

#include <algorithm>

#include "core/images/image_memory.h"

namespace rip {

// ---------------------------------------------------------------- planes

image_store_plane::image_store_plane(const PlaneFormat& format)
    : format_(format), blocks_(image_memory.pool()) {
  // Serials are never given out twice, so a plane can be told from an earlier one that lay at the
  // same address.
  static uint64_t last_serial;
  serial_ = ++last_serial;
  // Has to come first, as the sizes below follow from the shifts. With 1000 pixels of 8 bits a
  // block is 256 wide, which makes 4 block columns, of 256 bytes a row and 232 in the last.
  choose_block_shape();
  block_columns_ = size_t((format.width - 1) >> column_shift_) + 1;
  row_bytes_ = format.bytes(int64_t{1} << column_shift_);
  last_row_bytes_ = format.bytes(format.width) - (block_columns_ - 1) * row_bytes_;
}

// 128 rows of up to 256 bytes, unless the image is too narrow or too flat to fill that, or so wide
// that the row of blocks being written, which has to stay in memory, would be large.
void image_store_plane::choose_block_shape() {
  constexpr size_t kOpenBytes = size_t{4} << 20;
  // The size in bytes of a block with these shifts, cut to the image. A column shift of 31 stands
  // for the full width.
  auto size = [this](int columns, int rows) {
    return format_.bytes(std::min<int64_t>(int64_t{1} << columns, format_.width)) *
           size_t(std::min<int64_t>(int64_t{1} << rows, format_.height));
  };
  int &columns = column_shift_, &rows = row_shift_;
  // Starting at 8 pixels keeps each block's rows on whole bytes, even with samples of one bit.
  for (columns = 3; format_.bytes(2 << columns) <= 256;) ++columns;
  // For example, 100000 pixels of 8 bits would keep 12.8 million bytes open with 128 rows, so the
  // rows go down to 32. The columns then grow from 256 to 1024, where the block is full again.
  for (rows = 7;
       rows > 0 && (size(columns, rows) > kLargestBlock || size(31, rows) > kOpenBytes);) {
    --rows;
  }
  while (format_.width > 1 << columns && size(columns + 1, rows) <= kLargestBlock) ++columns;
  while (format_.height > 1 << rows && size(31, rows + 1) <= kLargestBlock) ++rows;
}

image_store_plane* image_store_plane::create(const PlaneFormat& format) {
  if (!image_memory.open()) return nullptr;
  void* block = mm_alloc(image_memory.pool(), sizeof(image_store_plane));
  if (!block) return nullptr;
  auto* plane = new (block) image_store_plane(format);
  // The first row of blocks is allocated here, so that a lack of memory shows before any row is
  // sent. The first write_row() then finds them in place.
  if (plane->begin_block_row()) return plane;
  destroy(plane);
  return nullptr;
}

void image_store_plane::destroy(image_store_plane* plane) {
  if (!plane) return;
  // Before the destructor, while the blocks and the links that ImageMemory keeps in the plane
  // still exist.
  image_memory.forget(*plane);
  plane->~image_store_plane();
  mm_free(image_memory.pool(), plane, sizeof(image_store_plane));
}

// The size before coding; blocks at the right and bottom edges are smaller. With 1000 by 300
// pixels of 8 bits in blocks of 256 by 128, block 11 has 300 - 256 = 44 rows of 232 bytes, or
// 10208.
size_t image_store_plane::raw_size(size_t index) const {
  int64_t first_row = int64_t(index / block_columns_) << row_shift_;
  auto rows = size_t(std::min(int64_t{1} << row_shift_, format_.height - first_row));
  return rows * ((index + 1) % block_columns_ ? row_bytes_ : last_row_bytes_);
}

bool image_store_plane::begin_block_row() {
  // Only the blocks that are still lacking are made, so a call after a failure goes on where the
  // last one stopped.
  while (blocks_.size() < finished_ + block_columns_) {
    size_t size = raw_size(blocks_.size());
    if (!blocks_.push({})) return false;
    uint8_t* data = image_memory.allocate_block(*this, size);
    if (!data) {
      blocks_.pop();
      return false;
    }
    blocks_.back() = {data, 0, static_cast<uint32_t>(size), BlockCoding::raw};
  }
  return true;
}

void image_store_plane::end_block_row() {
  size_t first = finished_;
  // From here on the blocks are ImageMemory's to compress or write out, and their data must not be
  // written to any more.
  finished_ = blocks_.size();
  image_memory.blocks_finished(*this, first);
}

// Spreads the row over the open blocks, which start at finished_. After a failure nothing has been
// counted, so the same row may be sent again.
bool image_store_plane::write_row(const uint8_t* row) {
  auto line = size_t(rows_ & ((1 << row_shift_) - 1));
  if (line == 0 && !begin_block_row()) return false;
  Block* block = &blocks_[finished_];
  for (size_t i = 1; i < block_columns_; ++i, ++block, row += row_bytes_) {
    std::memcpy(block->data + line * row_bytes_, row, row_bytes_);
  }
  std::memcpy(block->data + line * last_row_bytes_, row, last_row_bytes_);
  // The shift gives 1 only when `line` was the last of the block; the image's last row closes a
  // block row that isn't full.
  if (++rows_ == format_.height || (line + 1) >> row_shift_) end_block_row();
  return true;
}

void image_store_plane::complete() {
  if (finished_ == blocks_.size()) return;
  auto lines = size_t(rows_ & ((1 << row_shift_) - 1));
  // Rows that never came are filled with zeros, as the blocks are handed on in their full size.
  for (size_t i = finished_; i < blocks_.size(); ++i) {
    size_t filled = lines * (i + 1 < blocks_.size() ? row_bytes_ : last_row_bytes_);
    std::memset(blocks_[i].data + filled, 0, blocks_[i].size - filled);
  }
  end_block_row();
}

bool image_store_plane::load_block(size_t index, uint8_t* samples) const {
  const Block& block = blocks_[index];
  // Callers try resident_block() first, so a raw block that gets here is on disk. For a coded one,
  // block.size is the coded size and raw_size() what comes out.
  if (block.coding == BlockCoding::raw) {
    return image_memory.read_paged(block.position, {samples, block.size});
  }
  uint8_t paged[kLargestBlock];
  if (!block.data && !image_memory.read_paged(block.position, {paged, block.size})) return false;
  return block_decode(block.coding, format_.bytes(1), {block.data ? block.data : paged, block.size},
                      {samples, raw_size(index)});
}

// ---------------------------------------------------------------- stores

namespace {

image_store_plane** new_table(size_t count) {
  return pool_array<image_store_plane*>(mm_pool_dl, count).release();
}

void replace_table(image_store& store, image_store_plane** planes, int32_t count) {
  // The old table's size comes from the store itself, so it has to be freed before the store is
  // overwritten. The planes aren't touched.
  if (store.planes) mm_free(mm_pool_dl, store.planes, store.all().size_bytes());
  store = {planes, count};
}

bool make_room(image_store& store, int32_t count) {
  if (count <= store.plane_count) return true;
  image_store_plane** planes = new_table(size_t(count));
  if (!planes) return false;
  // The places behind the copied ones have to be null, which is how the loops over a store know
  // that there is no plane.
  std::ranges::copy(store.all(), planes);
  replace_table(store, planes, count);
  return true;
}

}  // namespace

bool image_store_add_plane(image_store& store, int32_t index, const PlaneFormat& format) {
  // The index may lie beyond the end and leave a gap. Its place should be empty, since a plane
  // there would not be destroyed.
  return make_room(store, index + 1) && (store.planes[index] = image_store_plane::create(format));
}

void image_store_complete(image_store& store) {
  for (image_store_plane* plane : store.all()) {
    if (plane) plane->complete();
  }
}

void image_store_free(image_store& store) {
  for (image_store_plane* plane : store.all()) image_store_plane::destroy(plane);
  replace_table(store, nullptr, 0);
}

bool image_store_merge(image_store& from, image_store& to) {
  if (!make_room(to, from.plane_count)) return false;
  for (int32_t i = 0; i < from.plane_count; ++i) {
    // Swapping leaves a replaced plane in `from`, to be freed with it. If `to` has A, B and `from`
    // has none, C, D, the result is A, C, D, and B is destroyed.
    if (from.planes[i]) std::swap(to.planes[i], from.planes[i]);
  }
  image_store_free(from);
  return true;
}

// Called with 1 and later with -1, so the store must keep the same planes in between, or the
// counts won't come back to zero.
void StoreInUse::count(int readers) const {
  if (!store_) return;
  std::lock_guard lock(image_memory.guard);
  for (const image_store_plane* plane : store_->all()) {
    if (plane) plane->readers_ += readers;
  }
}

}  // namespace rip
