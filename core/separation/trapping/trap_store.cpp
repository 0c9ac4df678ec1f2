// Keeping and freeing the parts of traps.
#include "core/separation/trapping/trap_store.h"

#include "core/interp/errors.h"

namespace rip {

TrapPool::~TrapPool() {
  if (pool_) mm_pool_destroy(pool_);
}

bool TrapPool::create() {
  constexpr size_t kExtend = 256 << 10, kUsualBlock = 64;
  if (mm_pool_create(pool_, PoolType::trap, kExtend, kUsualBlock, 8)) return true;
  // Keeps the destructor from destroying a pool that was not made.
  pool_ = nullptr;
  return raise_error(PsError::VMerror);
}

// The lists and colours are not in this pool, so dropping it would not free them; each is given
// back here.
TrapStore::~TrapStore() {
  for (edge_list* edges : edges_) dl_fill_shape_free(edges);
  for (dl_color_entry*& color : colors_) dl_color_unref(color);
}

// The list is freed even when it cannot be recorded, so the caller must not free it after a
// failure.
bool TrapStore::keep(edge_list* edges) {
  if (!edges || edges_.push(edges)) return true;
  dl_fill_shape_free(edges);
  return false;
}

bool TrapStore::keep(dl_color_entry* color) {
  // Only the last colour is compared. A repeat gives up its extra reference and still succeeds.
  const bool known = !colors_.empty() && colors_.back() == color;
  if (!known && colors_.push(color)) return true;
  dl_color_unref(color);
  return known;
}

// Each element has the mark's own box, so that its mask is drawn no farther than that.
bool trap_clip::add(TrapStore& store, const edge_list& shape, FillFlags rule, bool outside) {
  // Chains the new element before the earlier ones. `shape` is not copied and must outlive the
  // clip.
  return (shapes = store.copy(dl_clip_element{box, shapes, &shape, rule, outside, nullptr}));
}

const dl_state* trap_clip::state_like(TrapStore& store, const dl_state* state) const {
  dl_state own = state ? *state : dl_state{};
  own.pattern = nullptr;
  own.clip = store.copy(dl_clip_element{box, shapes, nullptr, 0, false, nullptr});
  return own.clip ? store.copy(own) : nullptr;
}

}  // namespace rip
