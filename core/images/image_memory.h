// The memory of all image stores of the page, and how they give it back: blocks are compressed
// first, where the parameters allow it, and then written to the page's paging file.
#pragma once

#include <mutex>

#include "core/devices/paging_file.h"
#include "core/images/image_store.h"

namespace rip {

class ImageMemory {
 public:
  // In bytes, as the system parameters report them.
  struct Usage {
    double memory = 0;
    double disk = 0;
  };

  // At start-up: whatever an earlier run has left is forgotten.
  void init();
  // The display list is dropped, and every plane with it. `partial`: the page goes on.
  void page_reset(bool partial);
  // When the program ends.
  void remove_paging_file() { file_.remove(); }

  // Frees some memory; false when there is nothing left that could be done.
  bool purge();

  // Of the pools' memory, all that is for images of the page.
  size_t held() const;

  Usage usage;
  Usage released;  // by the partial paints of this page
  // Bit n - 1: samples of n bits may be compressed.
  uint32_t compressed_depths = 1;
  // Over the number of readers of each plane, and whatever moves a block.
  std::mutex guard;

  // ---- for planes

  [[nodiscard]] bool open();  // false after VMerror
  mm_pool* pool() const { return pool_; }
  // Null after VMerror.
  [[nodiscard]] uint8_t* allocate_block(image_store_plane& plane, size_t size);
  void blocks_finished(image_store_plane& plane, size_t first);
  [[nodiscard]] bool read_paged(int64_t position, std::span<uint8_t> bytes) const {
    return file_.read(position, bytes);
  }
  void forget(image_store_plane& plane);

 private:
  enum Stage { kCompress, kPageOut, kStages };

  bool compresses(const image_store_plane& plane) const;
  void recode(image_store_plane& plane, size_t index, BlockCoding coding, size_t least_gain);
  void free_data(image_store_plane::Block& block);
  bool page_out(image_store_plane& plane);
  bool relieve(image_store_plane& plane);
  void keep_limits(image_store_plane& plane);
  void account(image_store_plane& plane, ptrdiff_t bytes);
  void queue(image_store_plane& plane);
  static void unqueue(image_store_plane& plane);

  mm_pool* pool_ = nullptr;
  // Small blocks between the raw ones would leave gaps that no raw one fits into.
  mm_pool* coded_pool_ = nullptr;
  PagingFile file_;
  image_store_plane* waiting_[kStages] = {};  // planes by what would be done to them next
};

extern ImageMemory image_memory;

}  // namespace rip
