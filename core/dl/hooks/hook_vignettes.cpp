// Keeping shapes until their run ends, and offering them as they were painted.
#include "core/dl/hooks/hook_vignettes.h"

#include <algorithm>
#include <utility>

#include "core/colour/color_chain.h"
#include "core/dl/hooks/hook_object.h"
#include "core/dl/vignettes/vignette_colors.h"
#include "core/graphics/paths/path_shape.h"
#include "core/graphics/protected_call.h"
#include "core/graphics/strokes/stroke.h"

namespace rip {

// Holds back fills and strokes together with a copy of the graphics state they were painted in,
// and offers them to the hooks later. Each shape becomes a member, which is then offered alone or,
// with the others of its run, as one vignette. Either way the member's state is made current for
// the callback, with the outermost target in place of whichever is open by then. Whoever made a
// member frees it after the last offer.
struct dl_hook_member {
  gstate_record state;  // its path is the shape
  std::optional<stroke_params> stroke;
  uint32_t rule;
  int color_type;
};

namespace {

// The run may end while something inside the page is being described.
template <typename Offer>
HookAnswer offer_in_state_of(dl_hook_member& member, Offer&& offer) {
  if (!begin_dl_hook_page()) return HookAnswer::error;
  // Members are gathered only directly on the page, so they are offered to the outermost target
  // even if a character or pattern has begun since. The inner target is put back afterwards.
  hook_target* const inner = current_target;
  while (current_target->outer) current_target = current_target->outer;
  ProtectedState state(0, 0);
  const HookAnswer answer =
      state.ready() && gstate_restore(member.state, RestoreHow::copy) ? offer() : HookAnswer::error;
  current_target = inner;
  return state.leave(answer != HookAnswer::error) ? answer : HookAnswer::error;
}

int components_of(const dl_hook_member* member) {
  return member->state.colour.heads[member->color_type]->ncomps;
}

// What the members paint, and their colours in one space: grays go with RGB and CMYK.
class MemberFacts {
 public:
  ~MemberFacts() {
    for (const path_record& area : areas) path_free(area.first_subpath);
  }

  bool add(const dl_hook_member& member, SpaceKind space) {
    vignette_color color;
    color.read(member.state, member.color_type);
    // Only grays can be converted, so each member must be either gray or already in `space`.
    if (color.kind != space) color.convert_gray(space);
    OwnedPath area;
    // A copy, because `out_path` is set for this one call and the member may still be offered
    // alone later. The stroke's outline goes into `area`.
    std::optional<stroke_params> stroke = member.stroke;
    if (stroke) stroke->out_path = &area;
    if (!(stroke ? stroke_core(*stroke, 0, kStrokeNoVignette)
                 : path_copy(area, member.state.path)) ||
        !areas.push(area)) {
      return false;
    }
    // Only now does `areas` own the path, which the destructor frees. Had the push failed, `area`
    // would still have freed it.
    area.release();
    // Values are appended member by member without separators: three members with four components
    // each give twelve floats.
    return std::all_of(color.values.begin(), color.values.begin() + color.count,
                       [this](float value) { return colors.push(value); });
  }

  GrowingArray<path_record, 8> areas;
  GrowingArray<float, 32> colors;
};

}  // namespace

bool dl_hooks_want_vignettes() {
  // Inside any other target this is false, even if the page takes that target's objects.
  return current_target->first == Target::page && !current_target->outer &&
         hooks_watch(ObjectClass::vignette);
}

dl_hook_member* dl_hook_object_new_member(const path_record& path, uint32_t rule,
                                          const stroke_params* stroke, int color_type) {
  auto member = pool_new<dl_hook_member>(mm_pool_temp);
  OwnedPath shape;
  if (!member || !path_copy(shape, path) || !gstate_copy(member->state, *current_gstate))
    return nullptr;
  // The copied state brought the current path along; it is freed and the shape takes its place.
  path_free(std::exchange(member->state.path, shape.release()).first_subpath);
  // The caller's parameters point at the caller's path, so the copy is turned to the member's own.
  // The pointer leads into the member itself, which therefore must not be moved.
  if (stroke) member->stroke.emplace(*stroke).path = &member->state.path;
  member->rule = stroke ? kStrokeRule : rule;
  member->color_type = color_type;
  return member.release();
}

void dl_hook_member_free(dl_hook_member* member) {
  gstate_free(member->state);
  mm_free(mm_pool_temp, member, sizeof *member);
}

HookAnswer run_dl_hook_callback_single(dl_hook_member& member, std::optional<ObjectClass> as) {
  const ObjectClass own = member.stroke ? ObjectClass::stroke : ObjectClass::fill;
  // Asks the hooks of the member's own state, which must have some; the current ones may have
  // changed since it was painted. Without a callback for the class the shape is simply painted.
  if (!member.state.hooks->has_callback(as.value_or(own))) return HookAnswer::add;
  return offer_in_state_of(member, [&] {
    dl_hook_object_record object(own);
    object.path = &member.state.path;
    object.rule = member.rule;
    object.stroke = member.stroke ? &*member.stroke : nullptr;
    object.color_type = member.color_type;
    // A fill with `as` set to rectangle goes through offer_as, and is painted if that gives no
    // answer. Without `as`, or with the member's own class, the ordinary callback is run.
    if (as.value_or(own) == own) return run_dl_hook_callback(object);
    return offer_as(object, *as).value_or(HookAnswer::add);
  });
}

HookAnswer run_dl_hooks_for_vignette(const vignette_traits& traits,
                                     std::span<dl_hook_member* const> members,
                                     std::optional<ObjectClass>& converted_to) {
  // The member with the most components sets the common space: among grays and CMYK fills it is a
  // CMYK one, and the grays are converted. There must be at least one member, since the result is
  // dereferenced at once.
  dl_hook_member& widest = **std::ranges::max_element(members, {}, components_of);
  MemberFacts facts;
  for (const dl_hook_member* member : members) {
    if (!facts.add(*member, widest.state.colour.heads[widest.color_type]->kind))
      return HookAnswer::error;
  }
  return offer_in_state_of(widest, [&] {
    const hooked_vignette vignette = {
        traits, {facts.areas.data(), facts.areas.size()}, widest.stroke.has_value()};
    dl_hook_object_record object(ObjectClass::vignette);
    object.vignette = &vignette;
    object.color_type = widest.color_type;
    object.member_colors = {facts.colors.data(), facts.colors.size()};
    const HookAnswer answer = run_dl_hook_callback(object);
    // Left untouched unless the callback has converted the vignette; a value tells the caller to
    // offer the members one by one as that class.
    if (object.converted_to != ObjectClass::none) converted_to = object.converted_to;
    return answer;
  });
}

}  // namespace rip
