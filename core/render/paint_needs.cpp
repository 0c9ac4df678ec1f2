// A walk over all objects of a page, with those of its groups and cells.
#include "core/render/paint_needs.h"

#include <algorithm>
#include <unordered_set>

#include "core/dl/dl_pattern.h"
#include "core/images/image_record.h"

namespace rip {
namespace {

// Gathers the largest sizes, and for image blocks the sum, over the objects in the bands' lists.
// Each object is sorted by kind; groups, pattern cells, clip shapes and image masks lead to
// further calls of add, so the walk goes as deep as the nesting. All calls write into one needs,
// and seen_ keeps shared records from being walked or summed again.
class NeedsWalk {
 public:
  void add(const dl_object& object) {
    // Remembering only the last state is enough: one that comes back later repeats maxima and
    // records already in seen_.
    if (object.state && object.state != last_state_) add(*(last_state_ = object.state));
    if (object.kind == DlKind::fill) {
      add(*static_cast<const dl_fill&>(object).edges);
    } else if (object.kind == DlKind::image || object.kind == DlKind::stencil) {
      add(*static_cast<const dl_image&>(object).record);
    } else if (object.kind == DlKind::group) {
      add(static_cast<const dl_group&>(object).members);
    }
  }

  PaintNeeds needs;

 private:
  // What is shared, or lies in many bands, is looked at once.
  bool is_new(const void* record) { return seen_.insert(record).second; }

  void add(const dl_state& state) {
    const dl_clip_element* clip = state.clip ? state.clip->shapes() : nullptr;
    // A known element ends the loop, since its parents were walked when it was first met.
    for (; clip && is_new(clip); clip = clip->parent) add(*clip->shape);
    if (!state.pattern) return;
    needs.pattern_depth = std::max(needs.pattern_depth, state.pattern->depth);
    add(state.pattern->cell);
  }

  void add(const edge_list& edges) {
    needs.edge_chains = std::max<size_t>(needs.edge_chains, edges.chain_count);
  }

  void add(const dl_member_list& members) {
    if (!is_new(&members)) return;
    members.for_members([this](const dl_object& member) { return add(member), true; });
  }

  void add(const image_dl_record& image) {
    if (!is_new(&image)) return;
    needs.image_channels = std::max(needs.image_channels, size_t(image.expander.count));
    for (const image_store_plane* plane : image.store.all()) {
      if (!plane) continue;
      const PlaneFormat& format = plane->format();
      // The index of the last pixel's block, plus one, counts the blocks. This is a sum, so the
      // check above must keep a repeated image out.
      needs.image_blocks += plane->block_index(format.width - 1, format.height - 1) + 1;
      needs.pixel_bytes = std::max(needs.pixel_bytes, format.bytes(1));
    }
    if (image.mask) add(*image.mask);
  }

  const dl_state* last_state_ = nullptr;
  std::unordered_set<const void*> seen_;
};

}  // namespace

PaintNeeds paint_needs(std::span<const dl_band> bands) {
  NeedsWalk walk;
  for (const dl_band& band : bands) {
    for (const dl_node* node = band.head; node; node = node->next) walk.add(*node->object);
  }
  return walk.needs;
}

}  // namespace rip
