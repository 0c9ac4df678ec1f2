// The second colours of partners and of the members of blends.
#include "core/separation/recombination/second_colors.h"

#include <algorithm>

#include "core/colour/plate_mixture.h"
#include "core/dl/clip_states.h"
#include "core/separation/recombination/joined_axes.h"

namespace rip {

namespace {

// An empty slot takes the colour over whole. Only a filled one needs the merge, which can fail.
bool add_inks(dl_color_entry*& slot, dl_color_entry* more) {
  if (slot) return dl_color_merge_override(slot, more);
  return dl_color_assign(slot, more), true;
}

// What one plate shows as the bitmap of its screen can't lie below a tint of another.
bool share_pattern(std::span<joined_object> partners) {
  const dl_pattern* pattern = nullptr;
  PlateSet screened = 0;
  for (const joined_object& each : partners) {
    if (!each.object->state->pattern) continue;
    pattern = each.object->state->pattern;
    screened |= plates_of_color(*each.object->color);
  }
  // With no pattern among the partners nothing changes. Otherwise all of them, even those without
  // one, get the last pattern found and the same set of screened plates, while each keeps its own
  // clip, screen and tags.
  return !pattern || std::ranges::all_of(partners, [&](joined_object& each) {
    const dl_state& own = *each.object->state;
    each.screened = screened;
    return (each.object->state = dl_state_for(own.clip, own.screen, pattern, own.tags)) != nullptr;
  });
}

// The first one gathers all, and hands it on.
bool dl_objects_merge_colours(std::span<joined_object> partners, bool mixed) {
  if (partners[0].is_source) return true;
  if (mixed && !share_pattern(partners)) return false;
  joined_object& first = partners[0];
  const bool shading = first.object->kind == DlKind::group;
  auto group = [](joined_object& joined) -> dl_group& {
    return static_cast<dl_group&>(*joined.object);
  };
  // The first is part of this round too, so that its second colour starts with its own inks.
  // Partners in plates 0, 1 and 2 make it 0, then 0 and 1, then all three. Its shading table is
  // left out, being the target of the merge.
  for (joined_object& each : partners) {
    if (!add_inks(first.color2, each.object->color) ||
        (shading && &each != &first && !shading_group_merge_tables(group(first), group(each))))
      return false;
  }
  // Must come after the round above: only now does the first hold the inks and tables of all.
  return std::ranges::all_of(partners.subspan(1), [&](joined_object& each) {
    return add_inks(each.color2, first.color2) &&
           (!shading || shading_group_merge_tables(group(each), group(first)));
  });
}

// The ink that each plate has painted last in a blend, and how far that reaches.
class LatestInks {
 public:
  // A later member replaces what an earlier one left for the same plate, even if that reached
  // further. The colour may list only plate colorants, as they index the array.
  void note(const dl_color_entry& color, double to) {
    for (int i = 0; i < color.listed; ++i) {
      const int plate = color.colorants()[i] - kFirstPlateColorant;
      inks_[plate] = {color.levels()[i], to};
      count_ = std::max(count_, plate + 1);
    }
  }

  // With plate 0 painted from 0 to 10, a member of plate 1 that starts at 5 gets both inks. Had
  // plate 0 ended at 5, it would get nothing.
  bool lend(joined_object& member, double from) const {
    int32_t colorants[kMostPlates];
    uint16_t levels[kMostPlates];
    int count = 0;
    for (int plate = 0; plate < count_; ++plate) {
      if (inks_[plate].to <= from + joined_blend::kSamePlace) continue;
      colorants[count] = kFirstPlateColorant + plate;
      levels[count++] = inks_[plate].level;
    }
    const dl_color_entry* own = member.color2 ? member.color2 : member.object->color;
    // The member's own inks have been noted just before and normally count here, so only a higher
    // count means that another plate reaches into it.
    if (count <= own->listed) return true;
    dl_color_cursor color;
    const bool done =
        dl_color_make(count, colorants, levels, color, 0) && add_inks(member.color2, color.entry);
    if (color.entry) dl_color_release(color);
    member.lent = true;
    return done;
  }

 private:
  struct Ink {
    uint16_t level = 0;
    // Lies before any start, so a plate that has painted nothing is never lent.
    double to = -HUGE_VAL;
  } inks_[kMostPlates];
  int count_ = 0;
};

bool lend_inks(JoinedObjects& objects, std::span<joined_object> members) {
  const joined_blend& blend = objects.blend(members[0].blend);
  LatestInks latest;
  for (joined_object& member : members) {
    const joined_blend::Extent extent = blend.extent_of(objects.description_of(member));
    if (extent.to <= extent.from) continue;
    // Noting comes before lending, so that the member's own level stands for its plate and not
    // that of an earlier member.
    latest.note(member.color2 ? *member.color2 : *member.object->color, extent.to);
    if (!latest.lend(member, extent.from)) return false;
  }
  return true;
}

// Calls `each` with every longest stretch of two or more in which each `goes_on` with the first.
template <typename GoesOn, typename Each>
bool for_stretches(std::span<joined_object> all, GoesOn&& goes_on, Each&& each) {
  // Flags of 0, 1, 1, 0 for partners give one stretch of three; the last object stands alone and
  // is skipped.
  for (size_t first = 0, end; first < all.size(); first = end) {
    for (end = first + 1; end < all.size() && goes_on(all[first], all[end]);) ++end;
    if (end - first > 1 && !each(all.subspan(first, end - first))) return false;
  }
  return true;
}

}  // namespace

// The order matters: blends read the second colours that partners have been given, and the axial
// groups are joined last. The first failure ends it, with the steps before it already done.
bool recombine_settle_second_colors(JoinedObjects& objects, bool mixed) {
  using Joined = const joined_object&;
  return for_stretches(
             objects.all(), [](Joined, Joined next) { return next.partner; },
             [mixed](std::span<joined_object> partners) {
               return dl_objects_merge_colours(partners, mixed);
             }) &&
         for_stretches(
             objects.all(),
             [](Joined first, Joined next) { return first.blend && next.blend == first.blend; },
             [&](std::span<joined_object> members) { return lend_inks(objects, members); }) &&
         shading_join_axial_groups(objects.all());
}

}  // namespace rip
