// Compressing blocks and writing them out. None of it needs memory, since it runs when an
// allocation has failed, and none of it is an error: a block that can't be moved stays where it is.
#include "core/images/image_memory.h"

#include <utility>

#include "core/dl/display_list.h"
#include "core/interp/errors.h"
#include "core/interp/low_memory.h"
#include "core/interp/parameters/system_params.h"

namespace rip {

ImageMemory image_memory;

namespace {

// Blocks begin at multiples of it, and so do the pieces that they give back.
constexpr size_t kGrain = 16;

size_t grains(size_t size) {
  return (size + kGrain - 1) & ~(kGrain - 1);
}

// Small ones would leave holes that hardly anything fits into, and whose records take as much.
bool is_worth_moving(const PlaneFormat& format) {
  constexpr size_t kLeast = 4096;
  return format.bytes(format.width) * size_t(format.height) >= kLeast;
}

bool exceeds(double bytes, int32_t limit) {
  return limit != INT32_MAX && bytes > limit;
}

}  // namespace

void ImageMemory::init() {
  pool_ = coded_pool_ = nullptr;
  page_reset(false);
  compressed_depths = 1;
  set_purge_action(PurgeAction::image_store, [](int) { return image_memory.purge(); });
}

void ImageMemory::page_reset(bool partial) {
  released = partial ? Usage{released.memory + usage.memory, released.disk + usage.disk} : Usage{};
  usage = {};
  mm_pool_destroy(std::exchange(pool_, nullptr));
  mm_pool_destroy(std::exchange(coded_pool_, nullptr));
  waiting_[kCompress] = waiting_[kPageOut] = nullptr;
  file_.remove();
}

bool ImageMemory::open() {
  auto create = [](mm_pool*& pool, PoolType type) {
    return pool || mm_pool_create(pool, type, 8 * kLargestBlock, 4096, kGrain);
  };
  return (create(pool_, PoolType::imbfix) && create(coded_pool_, PoolType::imbvar)) ||
         raise_error(PsError::VMerror);
}

size_t ImageMemory::held() const {
  auto used = [](const mm_pool* pool) {
    return pool ? mm_pool_size(pool) - mm_pool_free_size(pool) : 0;
  };
  return used(pool_) + used(coded_pool_);
}

void ImageMemory::account(image_store_plane& plane, ptrdiff_t bytes) {
  plane.bytes_in_memory_ += size_t(bytes);
  usage.memory += double(bytes);
}

uint8_t* ImageMemory::allocate_block(image_store_plane& plane, size_t size) {
  auto* data = static_cast<uint8_t*>(mm_alloc(pool_, grains(size)));
  if (data) account(plane, ptrdiff_t(size));
  return data;
}

void ImageMemory::free_data(image_store_plane::Block& block) {
  if (block.data) mm_free(block.moved ? coded_pool_ : pool_, block.data, grains(block.size));
  block.data = nullptr;
}

void ImageMemory::forget(image_store_plane& plane) {
  unqueue(plane);
  for (image_store_plane::Block& block : plane.blocks_) free_data(block);
  account(plane, -ptrdiff_t(plane.bytes_in_memory_));
}

// ---------------------------------------------------------------- one block

bool ImageMemory::compresses(const image_store_plane& plane) const {
  return system_params.CompressImageSource && !plane.format_.line_work &&
         (compressed_depths >> (plane.format_.bits - 1) & 1);
}

// Where there is no memory to be had, the coded block takes the place of the raw one.
void ImageMemory::recode(image_store_plane& plane, size_t index, BlockCoding coding,
                         size_t least_gain) {
  image_store_plane::Block& block = plane.blocks_[index];
  if (block.size <= least_gain) return;
  uint8_t coded[kLargestBlock];
  size_t size = block_encode(coding, plane.format_.bytes(1), {block.data, block.size},
                             {coded, block.size - least_gain});
  if (size == 0) return;
  LowMemoryMode quiet(kSpareMemoryOnly);
  if (void* place = mm_alloc(coded_pool_, grains(size))) {
    free_data(block);
    block.data = static_cast<uint8_t*>(place);
    block.moved = true;
  } else {
    mm_free_tail(pool_, block.data, grains(block.size), grains(size));
  }
  std::memcpy(block.data, coded, size);
  account(plane, ptrdiff_t(size) - ptrdiff_t(block.size));
  block.size = static_cast<uint32_t>(size);
  block.coding = coding;
}

bool ImageMemory::page_out(image_store_plane& plane) {
  image_store_plane::Block& block = plane.blocks_[plane.paged_];
  if (!file_.append({block.data, block.size}, dl_page.generation, block.position)) return false;
  free_data(block);
  account(plane, -ptrdiff_t(block.size));
  usage.disk += block.size;
  plane.compressed_ = std::max(plane.compressed_, ++plane.paged_);
  return true;
}

// ---------------------------------------------------------------- which block

void ImageMemory::unqueue(image_store_plane& plane) {
  if (!plane.link_) return;
  *plane.link_ = plane.next_;
  if (plane.next_) plane.next_->link_ = plane.link_;
  plane.link_ = nullptr;
}

void ImageMemory::queue(image_store_plane& plane) {
  unqueue(plane);
  if (plane.paged_ == plane.finished_ || !is_worth_moving(plane.format_)) return;
  bool compress = plane.compressed_ < plane.finished_ && compresses(plane);
  plane.link_ = &waiting_[compress ? kCompress : kPageOut];
  plane.next_ = *plane.link_;
  if (plane.next_) plane.next_->link_ = &plane.next_;
  *plane.link_ = &plane;
}

// Takes the plane one block further; false when that can't be done.
bool ImageMemory::relieve(image_store_plane& plane) {
  constexpr size_t kWorthCompressing = 512;
  std::lock_guard lock(guard);
  if (plane.readers_ > 0 || plane.paged_ == plane.finished_) return false;
  if (plane.compressed_ < plane.finished_ && compresses(plane)) {
    recode(plane, plane.compressed_++, BlockCoding::deflated, kWorthCompressing);
  } else if (!page_out(plane)) {
    return false;
  }
  queue(plane);
  return true;
}

bool ImageMemory::purge() {
  double before = usage.memory;
  for (image_store_plane*& first : waiting_) {
    while (first && relieve(*first)) {
      if (usage.memory < before) return true;
    }
  }
  return false;
}

void ImageMemory::keep_limits(image_store_plane& plane) {
  // The planes of an image share its allowance. One block is always allowed.
  auto too_large = [&] {
    return plane.bytes_in_memory_ > kLargestBlock &&
           exceeds(double(plane.bytes_in_memory_) * plane.format_.planes,
                   system_params.MaxMemoryImage);
  };
  while (too_large() && relieve(plane)) continue;
  while (exceeds(usage.memory, system_params.TotalMemoryImages) && purge()) continue;
  while (mm_memory_low() && purge()) continue;
}

void ImageMemory::blocks_finished(image_store_plane& plane, size_t first) {
  for (size_t i = first; plane.format_.line_work && i < plane.finished_; ++i) {
    recode(plane, i, BlockCoding::runs, kGrain);
  }
  queue(plane);
  keep_limits(plane);
}

}  // namespace rip
