// Parts share the samples, and differ by their clip.
#include "core/separation/trapping/picture_parts.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "core/dl/objects.h"
#include "core/images/image_record.h"
#include "core/separation/trapping/flat_colours.h"
#include "core/separation/trapping/object_outlines.h"

namespace rip {

namespace {

// Goes up the whole chain of clips, as a single one is enough: either it has `outside` set, or its
// shape has two or more pieces. Without any shapes the answer is false.
bool leaves_parts(const dl_clip_element* clip) {
  const auto starts = [](const edge_chain& chain) { return chain.starts_piece; };
  for (; clip; clip = clip->parent) {
    const std::span chains(clip->shape->chains(), clip->shape->chain_count);
    if (clip->outside || std::ranges::count_if(chains, starts) > 1) return true;
  }
  return false;
}

bool may_have_parts(const dl_object& object) {
  if (!object.state || object.state->pattern || object.trap_role == TrapRole::inert) return false;
  const dl_clip_element* clip = object.state->clip->shapes();
  // Where clip_of_outline gives null, no clip is left to apply to the group's outline, so the
  // pieces of its clip don't count.
  if (object.kind == DlKind::group) return clip_of_outline(object) && leaves_parts(clip);
  if (object.kind != DlKind::image) return false;
  const image_dl_record& record = *static_cast<const dl_image&>(object).record;
  // A mask or transparent samples can leave gaps whatever the clip is, so the clip is asked only
  // without them.
  return record.mask || record.expander.transparent || leaves_parts(clip);
}

// A few samples are a blend or a pattern, and a few rows the strip of a photograph.
bool may_be_drawing(const dl_object& object) {
  // The shorter side decides: 32 by 500 samples are too few, 33 by 33 are enough.
  constexpr int32_t kFewSamples = 32;
  if (object.kind != DlKind::image) return false;
  const SampleWindow& window = static_cast<const dl_image&>(object).record->window;
  return std::min(window.columns, window.rows) > kFewSamples;
}

bool cut(TrapStore& store, dl_object& object, const trap_clip& clip, dl_object*& part);

// All of them have the clip of their group.
bool cut_members(TrapStore& store, const trap_clip& clip, dl_member_list& members) {
  // Members outside the clip are left out and the others cut in turn, which reaches groups within
  // groups. The old blocks are only read; the part gets one new block with the kept members in
  // their old order, and it may be empty.
  std::vector<dl_member> cut_ones;
  for (dl_member_block* block = members.first; block; block = block->next) {
    for (const dl_member& member : block->members()) {
      pixel_box box;
      if (!intersect(member.bounds, clip.box, box)) continue;
      dl_object* part;
      if (!cut(store, *member.object, clip, part)) return false;
      cut_ones.push_back({part, box});
    }
  }
  const size_t size = sizeof(dl_member_block) + cut_ones.size() * sizeof(dl_member);
  void* memory = mm_alloc(store.pool(), size);
  if (!memory) return false;
  const auto count = static_cast<uint32_t>(cut_ones.size());
  auto* block = new (memory) dl_member_block{nullptr, clip.box, count, count};
  std::ranges::copy(cut_ones, block->members().begin());
  members = {block, block, clip.box};
  return true;
}

// Changes an alias, so that the picture itself keeps its state and members. A null state is a
// failure.
bool cut(TrapStore& store, dl_object& object, const trap_clip& clip, dl_object*& part) {
  part = dl_object_alias(store.pool(), object);
  return part && (part->state = clip.state_like(store, part->state)) &&
         (part->kind != DlKind::group ||
          cut_members(store, clip, static_cast<dl_group*>(part)->members));
}

}  // namespace

bool add_picture_parts(TrapStore& store, const dl_member& picture, std::span<const trap_ink> inks,
                       GrowingArray<dl_member, 1>& all, FlatParts& flat) {
  if (!may_have_parts(*picture.object)) return true;
  std::vector<edge_list*> shapes;
  std::vector<FlatArea> areas;
  // Areas of flat colour come first, and only without any is the picture split by its mask or
  // clip. With areas, entry i of `shapes` belongs to entry i of `areas`, which the tints below
  // rely on.
  if (may_be_drawing(*picture.object) && !find_flat_areas(picture, inks, areas)) return false;
  for (const FlatArea& area : areas) shapes.push_back(area.edges);
  if (areas.empty() && !shapes_of_picture(picture, shapes)) return false;
  for (size_t i = 0; i < shapes.size(); ++i) {
    edge_list* edges = shapes[i];
    // Starts anew from the picture's own clip for each shape, so that no part is clipped by the
    // edges of another.
    trap_clip clip = {picture.bounds, picture.object->state->clip->shapes()};
    if (!store.keep(edges)) return false;
    // A shape with nothing within the picture's bounds gives no part, which is no error.
    if (!edges || !edge_list_bounds(*edges, picture.bounds, clip.box)) continue;
    dl_object* part;
    if (!clip.add(store, *edges, kFillNonzero, false) || !cut(store, *picture.object, clip, part) ||
        !all.push({part, clip.box})) {
      return false;
    }
    if (!areas.empty() && !areas[i].tints.empty()) flat.emplace(part, std::move(areas[i].tints));
  }
  return true;
}

}  // namespace rip
