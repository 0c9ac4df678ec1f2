// Joining the members of a blend. A colorant that one of them paints is painted by all, or the
// blend would tear where that colorant runs out.
#include "core/dl/vignettes/vignette_object.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "core/dl/clip_states.h"
#include "core/dl/member_collector.h"
#include "core/dl/objects.h"
#include "core/interp/vm.h"
#include "core/system/system_stats.h"

namespace rip {

namespace {

// To the page, whichever device has become current since.
bool add_to_page(dl_object* object, const pixel_box& bounds) {
  const AddResult result = dl_page_add_object(object, bounds);
  if (result != AddResult::kept) {
    dl_object_free(object);
  } else if (vm->user.RecordStats) {
    ++system_stats.DLObjects;
  }
  return result != AddResult::no_memory;
}

struct CommonOverprint {
  std::vector<int32_t> colorants;  // that every member overprints
  bool combined = false;
  uint8_t knockout = 0;
};

CommonOverprint vignette_common_colorants(std::span<const vignette_candidate> members) {
  CommonOverprint common;
  const dl_color_entry& first = *members[0].vignette_color.entry;
  common.colorants.assign(first.overprint_list(), first.overprint_list() + first.overprinted);
  for (const vignette_candidate& member : members) {
    const dl_color_entry& color = *member.vignette_color.entry;
    std::erase_if(common.colorants, [&](int32_t colorant) {
      return !std::count(color.overprint_list(), color.overprint_list() + color.overprinted,
                         colorant);
    });
    common.combined = common.combined || color.overprint == Overprint::kept;
    common.knockout |= member.vignette_color.color_flags & kColorKnockout;
  }
  common.combined = common.combined && !common.colorants.empty();
  return common;
}

bool vignette_member_take_color(vignette_candidate& member, const CommonOverprint& common) {
  dl_color_cursor& color = member.vignette_color;
  const uint8_t flags = color.color_flags | common.knockout;
  if (color.entry->overprinted > 0 &&
      !(dl_color_set_overprint(common.combined ? OverprintList::keep : OverprintList::drop,
                               OverprintMerge::replace, int(common.colorants.size()),
                               common.colorants.data(), color) &&
        (common.combined || dl_color_drop_overprinted(color)))) {
    return false;
  }
  color.color_flags = flags;
  dl_object_set_color(*member.object, color);
  return true;
}

// Members that add their ink to what lies below must not add it to each other.
bool vignette_clip_states(std::span<vignette_candidate> members) {
  for (size_t i = 1; i < members.size(); ++i) {
    dl_object& covered = *members[i - 1].object;
    const dl_state* state = dl_state_outside(*covered.state, *members[i].object);
    if (!state) return false;
    covered.state = state;
  }
  return true;
}

bool unify_colors(std::span<vignette_candidate> members, VignetteStep step) {
  const CommonOverprint common = vignette_common_colorants(members);
  auto take = [&](vignette_candidate& member) {
    return vignette_member_take_color(member, common);
  };
  return std::ranges::all_of(members, take) &&
         (!common.combined || step == VignetteStep::move || vignette_clip_states(members));
}

dl_group* make_group(std::span<vignette_candidate> members) {
  const dl_object& first = *members[0].object;
  MemberCollector collector;
  for (vignette_candidate& member : members) {
    if (!collector.add(member.object, member.bounds)) return nullptr;
    member.object = nullptr;
  }
  dl_group* group = dl_new_group();
  if (!group) return nullptr;
  group->members = collector.take();
  group->state = first.state;
  group->flags = first.flags;
  group->trap_role = first.trap_role;
  // Its colour only has to be one that paints.
  dl_color_cursor color = dl_color_open(first.color);
  if (dl_color_is_none(first.color)) dl_color_get_black(color);
  dl_color_cursor_set(group->color, color);
  return group;
}

}  // namespace

bool vignette_add_one_by_one(std::span<vignette_candidate> candidates) {
  const bool done = std::ranges::all_of(candidates, [](vignette_candidate& candidate) {
    return add_to_page(std::exchange(candidate.object, nullptr), candidate.bounds);
  });
  vignette_free_candidates(candidates);
  return done;
}

bool vignette_add_as_one(std::span<vignette_candidate> candidates, const vignette_traits& traits,
                         vignette_area outline) {
  dl_group* group = unify_colors(candidates, traits.step_kind) ? make_group(candidates) : nullptr;
  vignette_free_candidates(candidates);
  if (!group) return dl_fill_shape_free(outline.edges), false;
  group->vignette = traits;
  group->outline_trap = outline;
  if (vm->user.RecordStats) ++system_stats.Vignettes;
  return add_to_page(group, group->members.bounds);
}

void vignette_free_candidates(std::span<vignette_candidate> candidates) {
  for (vignette_candidate& candidate : candidates) {
    if (candidate.object) dl_object_free(std::exchange(candidate.object, nullptr));
    if (candidate.vignette_color.entry) dl_color_release(candidate.vignette_color);
    candidate.vignette_color = {};
  }
}

}  // namespace rip
