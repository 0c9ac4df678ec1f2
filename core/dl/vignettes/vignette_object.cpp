// Joining the members of a blend. A colorant that one of them paints is painted by all, or the
// blend would tear where that colorant runs out.
#include "core/dl/vignettes/vignette_object.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "core/dl/clip_states.h"
#include "core/dl/hooks/hook_vignettes.h"
#include "core/dl/member_collector.h"
#include "core/dl/objects.h"
#include "core/graphics/painting_stats.h"
#include "core/interp/vm.h"
#include "core/separation/recombination/undecided_page.h"

namespace rip {

namespace {

// Takes the object over whatever the outcome: it is freed here unless it was kept. An object that
// the page did not keep for another reason than memory still counts as success, so callers go on
// with the next one.
bool hand_on(dl_object* object, const pixel_box& bounds, const dl_shape_description& description,
             vignette_destination to) {
  AddResult result;
  if (to.cell) {
    result = to.cell->add(object, bounds) ? AddResult::kept : AddResult::no_memory;
  } else {
    result = to.plate ? recombine_add_object(object, bounds, description)
                      : dl_page_add_object(object, bounds, to.skipped);
  }
  if (result != AddResult::kept) {
    dl_object_free(object);
  } else if (to.cell) {
    stats_count_object();
  } else if (vm->user.RecordStats) {
    ++system_stats.DLObjects;
  }
  return result != AddResult::no_memory;
}

struct CommonOverprint {
  std::vector<int32_t> colorants;  // that every member overprints
  // Some member has its overprints kept, and there is at least one colorant that all of them
  // overprint.
  bool combined = false;
  uint8_t knockout = 0;
};

// Needs at least one member, and a colour entry in each. The list starts as that of the first
// member and loses what any other lacks: 0 1 3, then 1 3, then 3 4 leave only 3.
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
  // With nothing in common there is no list to keep, and the members drop theirs.
  common.combined = common.combined && !common.colorants.empty();
  return common;
}

bool vignette_member_take_color(vignette_candidate& member, const CommonOverprint& common) {
  dl_color_cursor& color = member.vignette_color;
  // Worked out before the colour calls, which are given the cursor, and put back after them, so
  // that the member ends with its own flags and the common knockout.
  const uint8_t flags = color.color_flags | common.knockout;
  // A member that overprints nothing has no list to replace and only takes the flags. Its empty
  // list has also emptied the common one, so the others take the branch that drops theirs.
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
  // Each member is clipped to the outside of the one painted next, which covers it. Only the
  // direct neighbour is cut out: of three members, the first loses the shape of the second, and
  // the second that of the third.
  for (size_t i = 1; i < members.size(); ++i) {
    dl_object& covered = *members[i - 1].object;
    const dl_state* state = dl_state_outside(*covered.state, *members[i].object);
    if (!state) return false;
    covered.state = state;
  }
  return true;
}

bool unify_colors(std::span<vignette_candidate> members, VignetteStep step) {
  // The first member stands for all: without a colour entry there, the objects keep the colours
  // they have.
  if (!members[0].vignette_color.entry) return true;
  const CommonOverprint common = vignette_common_colorants(members);
  auto take = [&](vignette_candidate& member) {
    return vignette_member_take_color(member, common);
  };
  // Clipping is needed only where overprints are kept, and is left out for blends that step by
  // moving. The colours come first, and a failure in either stops the joining.
  return std::ranges::all_of(members, take) &&
         (!common.combined || step == VignetteStep::move || vignette_clip_states(members));
}

dl_group* make_group(std::span<vignette_candidate> members, const vignette_record& record) {
  MemberCollector collector;
  for (vignette_candidate& member : members) {
    // The pointer is cleared only once the collector has the object, so that the caller can free
    // all candidates afterwards without freeing a member twice.
    if (!collector.add(member.object, member.bounds)) return nullptr;
    member.object = nullptr;
  }
  dl_member_list list = collector.take();
  dl_group* group = vignette_make_group(list, record);
  // The list is empty if the group was made, as the group has taken the members; otherwise this
  // frees them.
  dl_members_free(list);
  return group;
}

// For the case that there is no plate: the ink of the plate stays with the colours of a blend.
bool unify_colors_on_page(std::span<vignette_candidate> members) {
  const CommonOverprint common = vignette_common_colorants(members);
  return std::ranges::all_of(members, [&](vignette_candidate& member) {
    dl_color_entry* ink;
    // The old colour has to be held before the member takes the common one, which overwrites it on
    // the object. What leave_ink_of_plate leaves of it is then merged back in. The reference is
    // dropped on failure too.
    dl_color_assign(ink, member.object->color);
    const bool done = leave_ink_of_plate(ink) && vignette_member_take_color(member, common) &&
                      dl_color_merge_disjoint(member.object->color, ink);
    dl_color_unref(ink);
    return done;
  });
}

// Its members stay apart until the page is complete. It counts once, however many plates have it.
bool add_to_plate(std::span<vignette_candidate> members, const vignette_record& record) {
  if (record.on_page && !unify_colors_on_page(members))
    return vignette_free_candidates(members), false;
  const AddResult result = recombine_add_vignette(members, record);
  vignette_free_candidates(members);
  if (result == AddResult::kept && vm->user.RecordStats) {
    ++system_stats.Vignettes;
    ++system_stats.DLObjects;
  }
  return result != AddResult::no_memory;
}

}  // namespace

dl_group* vignette_make_group(dl_member_list& members, const vignette_record& record) {
  // Needs at least one member. The first one lends the group its state, flags, trap role and
  // colour, so the members must have their final colours and clips by now.
  const dl_object& first = *members.first->members()[0].object;
  dl_group* group = dl_new_group();
  if (!group) return nullptr;
  // Empties the caller's list. If no group could be allocated the list is left as it was, and the
  // members still belong to the caller.
  group->members = std::exchange(members, {});
  group->state = first.state;
  group->flags = first.flags;
  group->vignette = record.traits;
  group->outline_trap = record.outline_trap;
  group->trap_role = first.trap_role;
  // Its colour only has to be one that paints.
  dl_color_cursor color = dl_color_open(first.color);
  if (dl_color_is_none(first.color)) dl_color_get_black(color);
  dl_color_cursor_set(group->color, color);
  return group;
}

bool vignette_add_one_by_one(std::span<vignette_candidate> candidates, vignette_destination to) {
  const bool done = std::ranges::all_of(candidates, [to](vignette_candidate& candidate) {
    // Taken out of the candidate first, because hand_on frees what is not kept. After a failure
    // all_of stops, and the objects not yet reached are freed with the candidates below. A
    // candidate without an object is passed over.
    dl_object* object = std::exchange(candidate.object, nullptr);
    return !object || hand_on(object, candidate.bounds, candidate.description, to);
  });
  vignette_free_candidates(candidates);
  return done;
}

bool vignette_add_as_one(std::span<vignette_candidate> candidates, const vignette_record& record,
                         vignette_destination to) {
  // The first member decides for the whole run whether it goes to a plate, where no group is made
  // yet.
  if (dl_object_is_captured(*candidates[0].object)) return add_to_plate(candidates, record);
  dl_group* group =
      unify_colors(candidates, record.traits.step_kind) ? make_group(candidates, record) : nullptr;
  vignette_free_candidates(candidates);
  // The edges of the outline trap would have gone to the group. Without one they have no other
  // owner here, so they are freed.
  if (!group) return dl_fill_shape_free(record.outline_trap.edges), false;
  if (vm->user.RecordStats) ++system_stats.Vignettes;
  return hand_on(group, group->members.bounds, {}, to);
}

// Works on candidates in any state, also when some objects have been handed on already. Each field
// is cleared as it is released, so a second call finds nothing to free.
void vignette_free_candidates(std::span<vignette_candidate> candidates) {
  for (vignette_candidate& candidate : candidates) {
    if (candidate.object) dl_object_free(std::exchange(candidate.object, nullptr));
    if (candidate.vignette_color.entry) dl_color_release(candidate.vignette_color);
    candidate.vignette_color = {};
    if (candidate.hook_record) dl_hook_member_free(std::exchange(candidate.hook_record, nullptr));
  }
}

}  // namespace rip
