// What traps are made of. It goes when the page has been output, so a page that stays is as it was.
#pragma once

#include "core/dl/dl_object.h"
#include "memory/growing_array.h"

namespace rip {

// A pool that is dropped whole.
class TrapPool {
 public:
  TrapPool() = default;
  ~TrapPool();
  TrapPool(const TrapPool&) = delete;
  TrapPool& operator=(const TrapPool&) = delete;

  [[nodiscard]] bool create();
  mm_pool* get() const { return pool_; }

 private:
  mm_pool* pool_ = nullptr;
};

class TrapStore {
 public:
  TrapStore() = default;
  ~TrapStore();

  [[nodiscard]] bool create() { return pool_.create(); }
  mm_pool* pool() const { return pool_.get(); }

  // All are null or false after VMerror.
  template <typename Record>
  [[nodiscard]] Record* copy(const Record& record) {
    return pool_new<Record>(pool(), record).release();
  }
  // These lie in the page's pool. The list is taken over, and may be null; so is the reference.
  [[nodiscard]] bool keep(edge_list* edges);
  [[nodiscard]] bool keep(dl_color_entry* color);

 private:
  TrapPool pool_;
  GrowingArray<edge_list*, 1> edges_;
  GrowingArray<dl_color_entry*, 16> colors_;
};

// The clip of one mark, while it is put together.
struct trap_clip {
  pixel_box box;
  const dl_clip_element* shapes = nullptr;

  bool empty() const { return box.x1 > box.x2 || box.y1 > box.y2; }
  void cut_to(const pixel_box& other) { intersect(box, other, box); }
  [[nodiscard]] bool add(TrapStore& store, const edge_list& shape, FillFlags rule, bool outside);
  // With this clip in the place of its own; null after VMerror.
  [[nodiscard]] const dl_state* state_like(TrapStore& store, const dl_state* state) const;
};

}  // namespace rip
