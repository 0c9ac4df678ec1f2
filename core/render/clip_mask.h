// Shaped clips: one bit for each pixel of a band, set inside the clip.
//
// Beside the bits stands the stretch of every row that can be inside. Most clips are one run of
// pixels in most rows, and there the stretch says it all. Bits beside it mean nothing.
#pragma once

#include "core/dl/dl_object.h"
#include "core/geometry/bitmap_form.h"
#include "core/render/bit_runs.h"
#include "core/render/edge_scanner.h"
#include "memory/pool_or_heap.h"

namespace rip {

class ClipMask {
 public:
  // A pool raises VMerror when it runs out.
  explicit ClipMask(mm_pool* pool = mm_pool_temp) : pool_(pool), scanner_(pool) {}
  // For bands of this size; false without memory.
  [[nodiscard]] bool allocate(int32_t width, int32_t lines);
  bool allocated() const { return rows_; }
  void provide(size_t edge_chains) { scanner_.provide(edge_chains); }
  ~ClipMask() { release(); }

  // Makes the mask that of a clip's shapes, within `band`, which begins with a whole word. What it
  // held before is used where the two have shapes in common. False without memory.
  [[nodiscard]] bool prepare(const dl_clip_element* shapes, const pixel_box& band);
  // The next band begins.
  void forget() { shapes_ = nullptr; }

  // Calls run(first, last) for every piece of x0..x1 that lies inside.
  template <typename Function>
  void for_runs(int32_t y, int32_t x0, int32_t x1, Function&& run) const {
    const Row& row = rows_[y - bits_.first_row];
    x0 = std::max(x0, row.first);
    x1 = std::min(x1, row.last);
    if (x0 > x1) return;
    if (row.solid) return run(x0, x1);
    for_bit_runs(words(y), x0 - left_, x1 - left_,
                 [&](int32_t first, int32_t last) { run(first + left_, last + left_); });
  }

 private:
  struct Row {
    int32_t first;
    int32_t last;  // below `first` when nothing of the row is inside
    bool solid;    // everything between them is
  };

  const uint32_t* words(int32_t y) const { return reinterpret_cast<const uint32_t*>(bits_.row(y)); }
  size_t word_of(int32_t x) const { return size_t(x - left_) >> 5; }
  void release();
  bool add_shape(const dl_clip_element& element, const pixel_box& window, bool fresh);
  void narrow(pixel_box& window) const;
  void fill_scratch(const Row& row, uint32_t bits);
  void commit_row(int32_t y, const Row& drawn, bool fresh);

  mm_pool* pool_;
  EdgeScanner scanner_;
  bitmap_form bits_ = {};
  int32_t left_ = 0;  // the column of the first bit
  Row* rows_ = nullptr;
  uint32_t* scratch_ = nullptr;  // the row under way
  const dl_clip_element* shapes_ = nullptr;
};

}  // namespace rip
