// Finding the place of each new object.
#include "core/separation/recombination/joined_objects.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "core/colour/plate_mixture.h"
#include "core/dl/clip_states.h"
#include "core/dl/objects.h"
#include "core/geometry/tile_lattice.h"
#include "core/halftone/halftone_table.h"
#include "core/images/image_record.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/recombination/undecided_page.h"

namespace rip {

namespace {

// A better match is preferred to the first one while it lies no further behind that than this. Far
// away it is more likely the same shape painted again.
constexpr uint32_t kLookAhead = 8;

// A place before `first` passes as well, so this only limits how far behind it a match may lie:
// with `first` 20, place 28 passes and 29 does not. When `first` is kNoPlace a real place is to
// win, which counts on kNoPlace being larger than those.
bool is_close_behind(uint32_t place, uint32_t first) {
  return place != kNoPlace && (place <= first || place - first <= kLookAhead);
}

// That of a picture may lie beyond its clip.
ps_point corner_of(const dl_object& object, const pixel_box& bounds) {
  if (object.kind != DlKind::stencil && object.kind != DlKind::image)
    return {double(bounds.x1), double(bounds.y1)};
  // The origin of the matrix stays the same where plates clip one picture differently. Index and
  // lookup both take the corner from here, or they would not meet.
  const ps_matrix& matrix = static_cast<const dl_image&>(object).record->geometry.matrix;
  return {matrix.tx, matrix.ty};
}

// Some programs fill boxes with a picture that has one tint all over, whichever way up.
bool is_fill(const dl_object& object) {
  if (object.kind != DlKind::image)
    return object.kind == DlKind::rect || object.kind == DlKind::fill;
  image_dl_record& record = *static_cast<const dl_image&>(object).record;
  if (record.mask) return false;
  // The answer is kept in the record, so that the channels are looked through once. They may
  // differ from one another, as long as none has more than one level.
  if (record.one_tint == Flatness::unknown) {
    const bool flat = std::ranges::all_of(record.expander.all(), [&](const auto& channel) {
      return image_expander_only_level(record, channel).has_value();
    });
    record.one_tint = flat ? Flatness::flat : Flatness::not_flat;
  }
  return record.one_tint == Flatness::flat;
}

// That has all of its clip or box. Another plate may have a plain fill there.
bool is_picture(const dl_object& object) {
  return object.kind == DlKind::group ||
         (object.kind == DlKind::image && !static_cast<const dl_image&>(object).record->mask);
}

bool is_gradient(const dl_object& object) {
  // A group is never a fill and so counts as a gradient. An image with a mask is neither.
  return !is_fill(object) && is_picture(object);
}

plate_mark mark_of(const vignette_candidate& member) {
  return {*member.object, member.bounds, member.description};
}

// False after VMerror.
bool settle(vignette_candidate& member, AddResult result) {
  // A kept object belongs to the lists from now on, so the candidate lets go of it. After a merge
  // the pointer stays, and the object is still the caller's.
  if (result == AddResult::kept) member.object = nullptr;
  return result != AddResult::no_memory;
}

// False after VMerror.
bool set_screen(dl_object& object, int32_t screen) {
  const dl_state& old = *object.state;
  // The old state is not altered, as other objects may use it. The object gets one that differs in
  // the screen alone, and stays as it was if there is no memory for that.
  const dl_state* state =
      old.screen == screen ? &old : dl_state_for(old.clip, screen, old.pattern, old.tags);
  return state && (object.state = state);
}

// The box of a turned picture is wider than itself by that on each side.
double pixels_of(const joined_object& held, const pixel_box& bounds) {
  constexpr int32_t kGrowth = 2;
  const bool turned = held.object->kind == DlKind::image &&
                      static_cast<const dl_image&>(*held.object).record->geometry.rotated;
  // A turned picture whose box goes from 10 to 109 is measured from 12 to 107. Otherwise it would
  // seem larger than a fill of the same area, and place_above_larger compares just these sizes.
  const int32_t rim = turned ? kGrowth : 0;
  return pixels_in({bounds.x1 + rim, bounds.y1 + rim, bounds.x2 - rim, bounds.y2 - rim});
}

// As what makes room on a plate for the marks of others.
bool is_white(const dl_object& object) {
  if (object.kind == DlKind::image) {
    const image_dl_record& record = *static_cast<const dl_image&>(object).record;
    return is_fill(object) && std::ranges::all_of(record.expander.all(), [&](const auto& channel) {
             return image_expander_only_level(record, channel) == 0;
           });
  }
  // With no levels listed both sides are 0, and a fill of such a colour counts as white too.
  const dl_color_entry& color = *object.color;
  return is_fill(object) &&
         std::count(color.levels(), color.levels() + color.listed, 0) == color.listed;
}

void free_room(joined_object& added) {
  // The size is worked out from the bounds again, so these must not change between insert() and
  // here. A second call does nothing.
  if (!added.room) return;
  mm_free(mm_pool_dl, std::exchange(added.room, nullptr), dl_nodes_size(added.bounds));
}

// Behind the colorants of the page comes the ink of the plate, which no transfer function turns.
bool is_full_ink(const dl_object& object) {
  const dl_color_entry& color = *object.color;
  // With 5 levels listed, the first 4 must be 0 and the last is not looked at. A colour that lists
  // a single level never counts.
  const int own = color.listed - 1;
  return is_fill(object) && own > 0 && std::count(color.levels(), color.levels() + own, 0) == own;
}

}  // namespace

// The objects go to the page in the order in which the plate painted them; their places among the
// held ones play no part. An object that the page does not keep is freed here.
bool JoinedObjects::put_on_page(bool ink_is_paper) {
  undecided_ = false;
  waiting_ = 0;
  if (ink_is_paper && !added_.empty() && is_full_ink(*added_[0].object))
    added_[0].object->flags |= kDlErasePaint;
  auto add = [](const joined_object& added) {
    const AddResult result = add_as_on_page(added.object, added.bounds);
    if (result != AddResult::kept) dl_object_free(added.object);
    return result != AddResult::no_memory;
  };
  for (size_t first = 0, end; first < added_.size(); first = end) {
    const uint32_t number = added_[first].blend;
    // Number 0 means no blend and must not be looked up, since blends are counted from 1.
    const bool is_blend = number && blend(number).record.on_page;
    // Neighbours of one blend go to the page together: the numbers 0, 3, 3, 3, 0 give runs of 1, 3
    // and 1. A blend whose record is not for the page is added object by object.
    for (end = first + 1; is_blend && end < added_.size() && added_[end].blend == number;) ++end;
    std::ranges::for_each(std::span(&added_[first], end - first), free_room);
    if (!(is_blend ? add_blend_on_page({&added_[first], end - first}, blend(number).record)
                   : add(added_[first]))) {
      return false;
    }
  }
  added_.clear();
  return true;
}

// From the back, so that nothing is overwritten before it has moved.
bool JoinedObjects::finish() {
  // A plate that is still undecided here is joined after all, so the room kept for putting its
  // objects on the page is given back. The flag is cleared first, and what is inserted further
  // down reserves none.
  if (std::exchange(undecided_, false) && !std::ranges::all_of(added_, [](joined_object& added) {
        free_room(added);
        return leave_to_plate(*added.object);
      })) {
    return false;
  }
  // The doubtful object may become a waiting one, so it is placed before the waiting ones get
  // their places.
  if (!place_doubtful(nullptr)) return false;
  put_waiting_below(static_cast<uint32_t>(held_.size()));
  for (const joined_object& partner : earlier_) {
    if (!added_.push(partner)) return false;
  }
  if (!earlier_.empty()) {
    // Partners from earlier_ belong right behind the object they go with, so at the same place
    // they come before the rest. The merge below needs places that never fall from front to back.
    std::ranges::stable_sort(added_, {}, [](const joined_object& added) {
      return std::pair(added.place, !added.partner);
    });
  }
  earlier_.clear();
  // A place is the index of the held object that the new one goes in front of. With A, B, C held
  // and X for place 1, C moves to 3, B to 2, and X lands at 1. Of several for one place, the order
  // in added_ is kept.
  size_t from = held_.size(), to = from + added_.size();
  if (!held_.resize(to)) return false;
  for (; !added_.empty(); added_.pop()) {
    while (from > added_.back().place) held_[--to] = held_[--from];
    held_[--to] = added_.back();
  }
  free_parted_blends();
  return true;
}

// The cells of a table look like a blend on a plate that has nothing between them, or where some
// are alike. Another plate's blend must not be sorted in among the few that are left.
void JoinedObjects::free_parted_blends() {
  // One more than there are blends, as number 0 counts the objects that are in none.
  std::vector<uint32_t> counts(blends_.size() + 1);
  for (const joined_object& held : all()) ++counts[held.blend];
  for (uint32_t first = 0, end; first < held_.size(); first = end) {
    end = end_of_unit(first);
    const uint32_t number = held_[first].blend;
    if (number == 0) continue;
    const std::span<joined_object> members = all().subspan(first, end - first);
    pixel_box bounds = kNoPixels;
    for (const joined_object& member : members) bounds = unite(bounds, member.bounds);
    // A blend stays one if a single run has all of its members and these cover its whole box. With
    // 10 members in runs of 7 and 3 neither run passes, and both go on as plain objects.
    // end_of_blend() and the search for outlines rely on unbroken runs.
    if (members.size() == counts[number] && unite(bounds, blend(number).bounds) == bounds) continue;
    for (joined_object& member : members) member.blend = 0;
  }
}

bool JoinedObjects::begin_plate(int plate, bool black, bool undecided, int32_t screened,
                                const match_tolerance& tolerance) {
  // The last plate's objects must be in held_ before anything is indexed, since the indexes store
  // places, and finish() still needs the old plate's flags and black_.
  if (!finish()) return false;
  by_key_.begin();
  by_corner_.begin(tolerance.reach());
  by_outline_.begin(tolerance.reach());
  gradients_.begin(tolerance.reach());
  for (size_t place = 0; place < held_.size(); ++place) {
    const joined_object& held = held_[place];
    // The keys are indexed at once, as find_match() asks for them first. The other three indexes
    // are only emptied here and get filled when a search first needs them.
    if (may_be_joined(held) &&
        !by_key_.add(dl_object_match_key(*held.object, held.bounds), place)) {
      return false;
    }
  }
  by_key_.finish();
  holds_blends_ = !blends_.empty();
  cursor_ = covered_to_ = 0;
  undecided_ = undecided;
  screened_ = screened_by_[size_t(plate)] = screened;
  black_ = black;
  if (black) black_plate_ = PlateSet{1} << plate;
  tolerance_ = tolerance;
  return true;
}

void JoinedObjects::keep_plate_apart(int plate) {
  // Later plates find nothing to join in what has this plate's ink, and with the cursor at the end
  // the plate's own objects find no held ones ahead. They go behind everything held.
  apart_ |= PlateSet{1} << plate;
  cursor_ = static_cast<uint32_t>(held_.size());
}

bool JoinedObjects::may_be_joined(const joined_object& held) const {
  return dl_object_is_captured(*held.object) && !(plates_of_color(*held.object->color) & apart_);
}

const dl_shape_description& JoinedObjects::description_of(const joined_object& joined) const {
  // Shapes are counted from 1, and 0 stands for none. The empty description is static because a
  // reference to it is returned.
  static const dl_shape_description kNone;
  return joined.shape ? descriptions_[joined.shape - 1] : kNone;
}

// ---------------------------------------------------------------- looking

plate_mark JoinedObjects::mark_at(uint32_t place) const {
  return {*held_[place].object, held_[place].bounds, description_of(held_[place])};
}

// Partners follow the object that they go with, so the group ends at the first one behind `place`
// that is no partner. `place` may be in the middle of it.
uint32_t JoinedObjects::end_of_partners(uint32_t place) const {
  while (++place < held_.size() && held_[place].partner) continue;
  return place;
}

// For an object in no blend this would run on over all neighbours that are in none either, so
// end_of_unit() asks for the number first.
uint32_t JoinedObjects::end_of_blend(uint32_t place) const {
  const uint32_t blend = held_[place].blend;
  while (++place < held_.size() && held_[place].blend == blend) continue;
  return place;
}

uint32_t JoinedObjects::find_exact(const plate_mark& mark) const {
  // Different objects may have the same key, so each candidate is compared in full. What lies
  // before the cursor is not found: the plate has passed it.
  return by_key_.find(dl_object_match_key(mark.object, mark.bounds), cursor_, [&](uint32_t place) {
    return recombine_objects_equal(mark_at(place), mark);
  });
}

bool JoinedObjects::index_corners() {
  // Places in held_ do not move before finish(), so an index filled halfway through a plate stays
  // right until the next begin_plate().
  for (size_t place = 0; place < held_.size(); ++place) {
    const joined_object& held = held_[place];
    if (may_be_joined(held) && !by_corner_.add(corner_of(*held.object, held.bounds), place))
      return false;
  }
  return by_corner_.finish(), true;
}

// A plain rectangle may be all that a plate has of a blend of strips.
bool JoinedObjects::index_outlines() {
  for (size_t place = 0; place < held_.size(); ++place) {
    const joined_object& held = held_[place];
    // A blend is entered once, at its first member, and partners are left out because their group
    // is found by its head.
    if (held.partner || !may_be_joined(held) ||
        (held.blend && place > 0 && held_[place - 1].blend == held.blend)) {
      continue;
    }
    const vignette_outlines outlines = held.blend
                                           ? blend(held.blend).record.outlines
                                           : vignette_outlines{description_of(held), {}, {}, {}};
    // A blend may be entered under two centres, that of its first outline and that of its
    // extension, so that a plate which has it with or without the extension can find it.
    for (const dl_shape_description& outline : {outlines.outline_first, outlines.extension}) {
      const bool wanted = held.blend ? outline.known() : outline.kind == ShapeKind::rectangle;
      if (wanted && !by_outline_.add(ps_point(outline.centre), place)) return false;
    }
  }
  return by_outline_.finish(), true;
}

bool JoinedObjects::find_match(const plate_mark& mark, Match& match) {
  match = {find_exact(mark), true};
  // An exact match near the cursor needs no further search. With nothing left ahead `exact` is
  // true though the place is kNoPlace, so it must be read together with the place.
  if (is_close_behind(match.place, cursor_) || cursor_ == held_.size()) return true;
  if (!by_corner_.complete() && !index_corners()) return false;
  const uint32_t near = by_corner_.find(
      corner_of(mark.object, mark.bounds), cursor_,
      [&](uint32_t place) { return recombine_objects_match(mark_at(place), mark, tolerance_); });
  // With the cursor at 10, an exact match at 40 gives way to a tolerable one at 12 but not to one
  // at 35. If there is no tolerable one, the exact match stays however far it is.
  if (!is_close_behind(match.place, near)) match = {near, false};
  return true;
}

// Whether the plate has painted on the mark behind the held object. Without patience left it has.
bool JoinedObjects::covered_since(const plate_mark& mark, uint32_t place) {
  const PlateSet plate = plates_of_color(*mark.object.color);
  pixel_box common;
  // Each call is charged for the objects it may have to look at: from place 480 to cursor 500 with
  // 30 added costs 50. This bounds the time on pages where many objects look alike.
  patience_ -= cursor_ - place + int64_t(added_.size());
  if (patience_ < 0) return true;
  for (uint32_t at = place + 1; at < cursor_; ++at) {
    const joined_object& held = held_[at];
    // An object that is not captured has colours of its own and counts as painted on every plate.
    const bool painted =
        !dl_object_is_captured(*held.object) || (plates_of_color(*held.object->color) & plate);
    if (painted && intersect(held.bounds, mark.bounds, common)) return true;
  }
  // Objects of this plate that are not in held_ yet may cover the mark as well.
  return std::ranges::any_of(added_, [&](const joined_object& added) {
    return added.place > place && intersect(added.bounds, mark.bounds, common);
  });
}

// Exactly, or else within the tolerance.
bool JoinedObjects::find_earlier(const plate_mark& mark, Match& match) {
  if (cursor_ == 0) return true;
  const PlateSet plate = plates_of_color(*mark.object.color);
  if (plate & apart_) return true;
  if (!by_corner_.complete() && !index_corners()) return false;
  // The search starts from 0, so places from the cursor on must be refused here. An object that
  // already has this plate's ink is refused too, or one plate would paint it twice, and members of
  // blends are left to the search for blends.
  auto is_free = [&](uint32_t place) {
    const joined_object& held = held_[place];
    return place < cursor_ && !held.blend && !(plates_of_color(*held.object->color) & plate);
  };
  match = {by_key_.find(dl_object_match_key(mark.object, mark.bounds), 0,
                        [&](uint32_t place) {
                          return is_free(place) && recombine_objects_equal(mark_at(place), mark);
                        }),
           true};
  if (match.place == kNoPlace) {
    match = {by_corner_.find(corner_of(mark.object, mark.bounds), 0,
                             [&](uint32_t place) {
                               return is_free(place) &&
                                      recombine_objects_match(mark_at(place), mark, tolerance_);
                             }),
             false};
  }
  // Joined to an object that far down, the mark would end up below what the plate has painted over
  // since.
  if (match.place != kNoPlace && covered_since(mark, match.place)) match.place = kNoPlace;
  return true;
}

// Where the held blend or rectangle begins that covers the same area, or kNoPlace.
bool JoinedObjects::find_blend(const plate_mark& first, const vignette_record& record,
                               uint32_t& place) {
  place = kNoPlace;
  if (cursor_ == held_.size() || !record.outlines.outline_first.known()) return true;
  if (!by_outline_.complete() && !index_outlines()) return false;
  // A plain rectangle is considered only if the new record has steps; otherwise the loop below
  // starts at 1 and looks for blends alone.
  const bool stepped = record.traits.step_kind != VignetteStep::none;
  uint32_t found[2] = {kNoPlace, kNoPlace};  // a plain one, a blend
  for (const dl_shape_description& own :
       {record.outlines.outline_first, record.outlines.extension}) {
    for (int is_blend = !stepped; is_blend < 2 && own.known(); ++is_blend) {
      auto fits = [&](uint32_t at) {
        const joined_object& held = held_[at];
        return (held.blend != 0) == is_blend && dl_object_is_captured(*held.object) &&
               dl_vignette_match_outlines(
                   is_blend ? blend(held.blend).record : record_of_fill(description_of(held)),
                   record, tolerance_.width) &&
               dl_state_match_tolerant(*held.object->state, *first.object.state, tolerance_,
                                       ClipBoxes::agree);
      };
      found[is_blend] =
          std::min(found[is_blend], by_outline_.find(ps_point(own.centre), cursor_, fits));
    }
  }
  // The blend wins unless it lies too far behind the rectangle: with the rectangle at 10, a blend
  // at 18 is taken, but for one at 19 the rectangle is. If neither is found, the result is
  // kNoPlace.
  place = found[is_close_behind(found[1], found[0])];
  return true;
}

bool JoinedObjects::index_gradients() {
  for (size_t place = 0; place < held_.size(); ++place) {
    const joined_object& held = held_[place];
    // A blend is entered by the box of the whole, at the place of its first member, since a fill
    // on another plate covers all of it and not one strip.
    const bool first = held.blend && (place == 0 || held_[place - 1].blend != held.blend);
    const pixel_box& bounds = first ? blend(held.blend).bounds : held.bounds;
    if ((first || is_picture(*held.object)) && may_be_joined(held) &&
        !gradients_.add({double(bounds.x1), double(bounds.y1)}, place)) {
      return false;
    }
  }
  return gradients_.finish(), true;
}

// Where the held gradient begins that paints the same area as a fill, or the other way round.
bool JoinedObjects::find_area(const plate_mark& mark, bool gradient, uint32_t& place) {
  place = kNoPlace;
  // `gradient` tells what the mark is, so the search goes for the opposite: fills for a gradient,
  // blends and pictures for a fill.
  PlaceIndex& index = gradient ? by_corner_ : gradients_;
  if (cursor_ == held_.size()) return true;
  if (!index.complete() && !(gradient ? index_corners() : index_gradients())) return false;
  place = index.find({double(mark.bounds.x1), double(mark.bounds.y1)}, cursor_, [&](uint32_t at) {
    const joined_object& held = held_[at];
    if (gradient && (held.blend || !is_fill(*held.object))) return false;
    const plate_mark other = {*held.object, held.blend ? blend(held.blend).bounds : held.bounds,
                              description_of(held)};
    return recombine_areas_agree(other, mark, tolerance_);
  });
  return true;
}

// ---------------------------------------------------------------- adding

uint32_t JoinedObjects::end_of_unit(uint32_t place) const {
  // A unit is a blend or an object with its partners. New objects go before or behind one, and
  // only its own members or partners go inside.
  return held_[place].blend ? end_of_blend(place) : end_of_partners(place);
}

// Of two that are as large, a picture or gradient is the one to be seen. Without patience left the
// object stays below.
uint32_t JoinedObjects::place_above_larger(const joined_object& added, const pixel_box& bounds,
                                           uint32_t from, uint32_t end) {
  // The new object goes right above the last held one that overlaps it and is larger, so that
  // small marks are not hidden under large ones. Held objects that do not touch it have no say.
  const double size = pixels_of(added, bounds);
  uint32_t place = from;
  std::optional<uint32_t> black;
  for (uint32_t at = from, next; at < end && --patience_ > 0; at = next) {
    next = end_of_unit(at);
    const joined_object& held = held_[at];
    const pixel_box& other = held.blend ? blend(held.blend).bounds : held.bounds;
    pixel_box common;
    // A unit that reaches beyond `end` is not passed, or the object would land in the middle of
    // it.
    if (next > end) break;
    if (!intersect(other, bounds, common)) continue;
    const bool captured = dl_object_is_captured(*held.object);
    // Behind black there may be white that makes room for a picture, strip by strip.
    if (black) {
      // The distance counts from the first black object. White lets the search go on only if it
      // covers the whole box of the new object; without such white the object stays below the
      // black.
      if (at - *black > kLookAhead) break;
      if (!captured || !is_white(*held.object) || unite(other, bounds) != other) continue;
      black.reset();
    }
    // Ink of the black plate alone belongs above the other plates' marks, so the place is not
    // moved past it for now.
    if (captured && plates_of_color(*held.object->color) == black_plate_ &&
        !is_white(*held.object)) {
      black = at;
      continue;
    }
    const bool plain = is_fill(*held.object) ||
                       (held.object->kind != DlKind::image && held.object->kind != DlKind::group);
    // The one pixel for a plain object decides a tie: over a fill of 1000 pixels a picture of 1000
    // goes above, as 1001 > 1000. Over a held picture of that size it stays below.
    if (pixels_of(held, other) + plain > size) place = next;
  }
  return place;
}

// Members of a blend stay together, and nothing comes between those of another one.
void JoinedObjects::put_waiting_below(uint32_t end) {
  uint32_t place = cursor_;
  while (waiting_ > 0) {
    // The waiting ones are the last of added_, oldest first. Members of one blend are taken
    // together, with the box of them all, and get one place.
    joined_object* const first = &added_[added_.size() - waiting_];
    pixel_box bounds = first->bounds;
    size_t count = 1;
    while (first->blend && count < waiting_ && first[count].blend == first->blend)
      bounds = unite(bounds, first[count++].bounds);
    // No object goes below the one before it, so the plate's own order is kept and the places in
    // added_ do not fall.
    place = std::max(place, first->place);
    if (!dl_object_is_captured(*first->object) || (!first->blend && is_white(*first->object))) {
      // What has colours of its own would cover those of all plates, and white makes room for them.
    } else if (!black_) {
      // Marks of other plates are sorted by size, but those of the black plate go above all whole
      // units before `end`.
      place = place_above_larger(*first, bounds, place, end);
    } else {
      while (place < end && end_of_unit(place) <= end) place = end_of_unit(place);
    }
    for (size_t i = 0; i < count; ++i) first[i].place = place;
    waiting_ -= count;
  }
}

// Objects that know each other's inks know their screens too.
bool JoinedObjects::dl_object_merge_screens(uint32_t first, uint32_t end, dl_object& object) {
  // The held objects take up the new object's screen first, and then it gets that of the first
  // held one. A merged screen of 0 means that the held one stays as it is. The range must not be
  // empty.
  const int32_t own = object.state->screen;
  for (uint32_t place = first; place < end; ++place) {
    dl_object& held = *held_[place].object;
    const int32_t screen = screen_merge(held.state->screen, own, screened_);
    if (screen && !set_screen(held, screen)) return false;
  }
  return set_screen(object, held_[first].object->state->screen);
}

bool JoinedObjects::take_screen(dl_object& object, int32_t screen, int plate) const {
  // This may be asked about a plate other than the current one, so it uses what begin_plate()
  // noted for that plate.
  const int32_t merged = screen_merge(object.state->screen, screen, screened_by_[size_t(plate)]);
  return !merged || set_screen(object, merged);
}

AddResult JoinedObjects::insert(const plate_mark& mark, uint32_t blend, bool partner) {
  if (mark.shape.known() && !descriptions_.push(mark.shape)) return AddResult::no_memory;
  const auto shape = static_cast<uint32_t>(mark.shape.known() ? descriptions_.size() : 0);
  // The object goes in front of the held one at the cursor, so callers set the cursor first. Only
  // after `kept` does the list own it.
  if (!added_.push({&mark.object, mark.bounds, cursor_, shape, blend, partner}))
    return AddResult::no_memory;
  const size_t room = undecided_ ? dl_nodes_size(mark.bounds) : 0;
  // While it is undecided whether the plate is joined, each object has memory set aside for its
  // way to the page. If there is none, the entry is taken back and the object stays with the
  // caller.
  if (room == 0 || (added_.back().room = mm_alloc(mm_pool_dl, room))) return AddResult::kept;
  added_.pop();
  return AddResult::no_memory;
}

// Whether the plates that have the fill at `place` have it instead of the gradient above.
bool JoinedObjects::stands_for_next(uint32_t place, const plate_mark& mark) const {
  // The cursor must be right behind the fill's group. If some plates have the fill and others a
  // picture over the same area, with no plate in both, a new fill answers for the two, and
  // add_at() steps over the picture as well.
  if (cursor_ == held_.size()) return false;
  const dl_object &fill = *held_[place].object, &next = *held_[cursor_].object;
  return dl_object_is_captured(next) &&
         !(plates_of_color(*fill.color) & plates_of_color(*next.color)) &&
         recombine_areas_agree(mark_at(cursor_), mark, tolerance_) && is_picture(next);
}

// What is in no blend yet becomes a member of `blend`.
AddResult JoinedObjects::add_at(Match match, const plate_mark& mark, uint32_t blend) {
  if (match.place == kNoPlace) {
    // With no match the object only waits: put_waiting_below() finds its place once a later match
    // shows how far it may go. It must not get into the blend that was sorted in last, hence
    // covered_to_.
    cursor_ = std::max(cursor_, covered_to_);
    const AddResult result = insert(mark, blend, false);
    waiting_ += result == AddResult::kept;
    return result;
  }
  uint32_t first = match.place;
  while (held_[first].partner) --first;
  // This has to come before the cursor moves, as the waiting ones are placed between the old
  // cursor and the match.
  put_waiting_below(first);
  cursor_ = end_of_partners(match.place);
  if (stands_for_next(first, mark) && is_fill(mark.object)) cursor_ = end_of_unit(cursor_);
  for (uint32_t place = first; place < cursor_; ++place) {
    if (!held_[place].blend) held_[place].blend = blend;
  }
  if (!dl_object_merge_screens(first, cursor_, mark.object)) return AddResult::no_memory;
  // An object that matches only within the tolerance keeps its own shape and becomes a partner. An
  // equal one is merged into the held object, and the caller still has the new one to free.
  if (!match.exact) return insert(mark, held_[first].blend, true);
  return recombine_merge_objects(*held_[match.place].object, mark.object) ? AddResult::merged
                                                                          : AddResult::no_memory;
}

// The plate goes on where it was.
AddResult JoinedObjects::add_earlier(Match match, const plate_mark& mark) {
  uint32_t first = match.place;
  while (held_[first].partner) --first;
  const uint32_t end = end_of_partners(match.place);
  // The cursor does not go back to the match, but it must not stay inside the group either.
  cursor_ = std::max(cursor_, end);
  if (!dl_object_merge_screens(first, end, mark.object)) return AddResult::no_memory;
  if (match.exact) {
    return recombine_merge_objects(*held_[match.place].object, mark.object) ? AddResult::merged
                                                                            : AddResult::no_memory;
  }
  // The place is below those that added_ already has, so the object is kept apart until finish()
  // sorts it in.
  return earlier_.push({&mark.object, mark.bounds, end, 0, 0, true}) ? AddResult::kept
                                                                     : AddResult::no_memory;
}

// The fill below the gradient.
AddResult JoinedObjects::add_to_area(uint32_t place, const plate_mark& mark) {
  while (held_[place].partner) --place;
  put_waiting_below(place);
  const bool on_fill = !held_[place].blend && is_fill(*held_[place].object);
  // A fill goes below a gradient, and a gradient above a fill. Where both are fills, a flat
  // picture goes above, unless it is white and makes room.
  const bool below =
      is_fill(mark.object) && (!on_fill || !is_picture(mark.object) || is_white(mark.object));
  const uint32_t end = end_of_unit(place);
  // insert() takes its place from the cursor, so that is set for this one call. Afterwards the
  // plate goes on behind the whole unit in either case.
  cursor_ = below ? place : end;
  const AddResult result = insert(mark, 0, false);
  cursor_ = end;
  return result;
}

// Where the next one belongs between the two places, or is the very one of the second, the plate
// has not come to that yet.
bool JoinedObjects::place_doubtful(const plate_mark* next) {
  const Doubtful last = std::exchange(doubtful_, {});
  if (!last.object) return true;
  Match following;
  const bool on_area = last.area != kNoPlace;
  // The next mark is looked up as if the doubtful object had been put at the area, and then the
  // cursor is restored for the real placing.
  const uint32_t before = std::exchange(cursor_, on_area ? end_of_unit(last.area) : cursor_);
  const bool looked = !next || !dl_object_is_captured(next->object) || find_match(*next, following);
  cursor_ = before;
  const plate_mark mark = {*last.object, last.bounds, {}};
  AddResult result = AddResult::no_memory;
  // With the area at 5 and the match at 30, a next mark found at 12 shows that the plate is not at
  // 30 yet, so the object goes to the area. If the next is found at 35, the match at 30 is taken.
  if (looked && on_area && following.place <= last.match.place) {
    result = add_to_area(last.area, mark);
  } else if (looked && following.exact && following.place == last.match.place) {
    // The held object belongs to the next mark, so the doubtful one is added as new and waits.
    result = add_at({}, mark, 0);
  } else if (looked) {
    result = add_at(last.match, mark, 0);
  }
  // After a merge the held object has what is needed, and after a failure nobody else owns this
  // one.
  if (result != AddResult::kept) dl_object_free(last.object);
  return result != AddResult::no_memory;
}

// Among the members from `first` to `end`: behind all that begin before it or where it does.
AddResult JoinedObjects::sort_in(uint32_t first, uint32_t end, const plate_mark& mark) {
  const uint32_t number = held_[first].blend;
  const joined_blend::Extent own = blend(number).extent_of(mark.shape);
  // White that makes room for a whole blend lies below the member that it begins with. A few
  // members may be the stripes of a flag.
  constexpr uint32_t kStripes = 5;
  // White from 0 to 100 over twenty strips goes below a strip from 0 to 5, though both begin at 0.
  // Without this it would come behind that strip and paint it out.
  const bool makes_room = end - first > kStripes && is_white(mark.object);
  const auto lies_above = [&](uint32_t place) {
    constexpr double kSame = joined_blend::kSamePlace;
    const joined_blend::Extent held = blend(number).extent_of(description_of(held_[place]));
    return held.from > own.from + kSame ||
           (makes_room && held.from >= own.from - kSame && held.to < own.to - kSame);
  };
  Match match;
  // The cursor stays where the last member left it, so the members of the plate have to come in
  // the order of the blend.
  while (cursor_ < end && !lies_above(cursor_)) {
    const uint32_t next = end_of_partners(cursor_);
    for (uint32_t place = cursor_; place < next && !match.exact; ++place) {
      if (recombine_objects_equal(mark_at(place), mark)) match = {place, true};
    }
    if (match.exact) return add_at(match, mark, number);
    cursor_ = next;
  }
  // The first member is enough here, since sort_members_in() has given the merged screen to the
  // whole blend.
  return dl_object_merge_screens(first, first + 1, mark.object) ? insert(mark, number, false)
                                                                : AddResult::no_memory;
}

bool JoinedObjects::sort_members_in(std::span<vignette_candidate> members, uint32_t place) {
  const uint32_t end = end_of_blend(place);
  // A copy takes the screen in the trial for the whole blend, so the candidate itself is not
  // changed before it is sorted in.
  dl_object screened = *members[0].object;
  if (!dl_object_merge_screens(place, end, screened)) return false;
  put_waiting_below(place);
  cursor_ = place;
  // What finds no match later goes behind this blend, even if the plate has fewer members and the
  // cursor stops halfway.
  covered_to_ = end;
  return std::ranges::all_of(members, [&](vignette_candidate& member) {
    return settle(member, sort_in(place, end, mark_of(member)));
  });
}

bool JoinedObjects::add_members(std::span<vignette_candidate> members, uint32_t number,
                                bool& any_new) {
  return std::ranges::all_of(members, [&](vignette_candidate& member) {
    Match match;
    // Each member is looked up after the one before it has been added, because that moves the
    // cursor. A member without a match waits under the blend's number.
    if (!find_match(mark_of(member), match)) return false;
    any_new = any_new || match.place == kNoPlace;
    return settle(member, add_at(match, mark_of(member), number));
  });
}

bool JoinedObjects::make_room(size_t count) {
  auto grow = [](auto& array, size_t more) {
    // The sizes end as they were; what counts is that the memory is there for later pushes. One
    // vignette needs at most one new blend.
    const size_t size = array.size();
    const bool done = array.resize(size + more);
    array.truncate(size);
    return done;
  };
  return grow(added_, count) && grow(descriptions_, count) && grow(blends_, 1);
}

AddResult JoinedObjects::add(dl_object* object, const pixel_box& bounds,
                             const dl_shape_description& shape) {
  const plate_mark mark = {*object, bounds, shape};
  Match match;
  uint32_t whole = kNoPlace;
  // The object before this one is settled first, as its place decides where the cursor is for all
  // the searches below.
  if (!place_doubtful(&mark)) return AddResult::no_memory;
  if (dl_object_is_captured(*object) &&
      (!find_match(mark, match) ||
       (holds_blends_ && shape.known() && !find_blend(mark, record_of_fill(shape), whole)))) {
    return AddResult::no_memory;
  }
  // Whether a large picture is a gradient takes long to find out, so that is asked last.
  const bool is_next = match.exact && match.place == cursor_;
  const bool gradient = cursor_ < held_.size() && !is_next && is_gradient(*object);
  if (whole == kNoPlace && dl_object_is_captured(*object) && cursor_ < held_.size() &&
      (gradient ? match.place != cursor_
                : !is_close_behind(match.place, cursor_) && is_fill(*object))) {
    uint32_t area;
    // A flat picture is looked up twice: as a fill among the gradients, and if that fails, as a
    // picture among the fills.
    if (!find_area(mark, gradient, area) ||
        (area == kNoPlace && !gradient && is_picture(*object) && !find_area(mark, true, area))) {
      return AddResult::no_memory;
    }
    // A gradient with an exact match ahead is not put at the area yet. The next object tells which
    // of the two places is right.
    const bool may_be_other = gradient && match.exact;  // however far that is
    if (area != kNoPlace && !may_be_other && !is_close_behind(match.place, area))
      return add_to_area(area, mark);
    if (gradient && area < match.place) {
      doubtful_ = {object, bounds, area, match};
      return AddResult::kept;
    }
  }
  if (whole == kNoPlace && gradient && match.place != kNoPlace && !match.exact) {
    doubtful_ = {object, bounds, kNoPlace, match};
    return AddResult::kept;
  }
  // Looking back comes last, when nothing ahead fits, since joining an object there is possible
  // only if nothing has covered it since.
  if (whole == kNoPlace && match.place == kNoPlace && dl_object_is_captured(*object)) {
    Match earlier;
    if (!find_earlier(mark, earlier)) return AddResult::no_memory;
    if (earlier.place != kNoPlace) return add_earlier(earlier, mark);
  }
  if (whole == kNoPlace || (match.place != whole && is_close_behind(match.place, whole)))
    return add_at(match, mark, 0);
  vignette_candidate only = {object, bounds, {}, shape};
  if (!sort_members_in({&only, 1}, whole)) return AddResult::no_memory;
  // settle() clears the pointer if the member was kept, so what is left in it tells the two
  // results apart.
  return only.object ? AddResult::merged : AddResult::kept;
}

AddResult JoinedObjects::add_vignette(std::span<vignette_candidate> members,
                                      const vignette_record& record) {
  uint32_t place;
  const plate_mark first = mark_of(members[0]);
  if (!place_doubtful(&first) || !find_blend(first, record, place)) return AddResult::no_memory;
  // The plate that has the same members earlier has not taken them for this blend.
  if (place != kNoPlace && !is_close_behind(place, find_exact(mark_of(members[0]))))
    place = kNoPlace;
  if (place != kNoPlace && held_[place].blend) {
    // The held blend keeps its own record, so the edges of the new one are freed here, whether or
    // not the members find memory. Only the marks are carried over.
    dl_fill_shape_free(record.outline_trap.edges);
    blend(held_[place].blend).record.members_marked |= record.members_marked;
    return sort_members_in(members, place) ? AddResult::merged : AddResult::no_memory;
  }
  joined_blend own = {record, kNoPixels};
  for (const vignette_candidate& member : members) own.bounds = unite(own.bounds, member.bounds);
  if (!blends_.push(own)) return AddResult::no_memory;
  uint32_t area = kNoPlace;
  if (place == kNoPlace &&
      !find_area({*members[0].object, own.bounds, members[0].description}, true, area)) {
    return AddResult::no_memory;
  }
  // The fill lies below the blend, so the search for members starts behind it.
  if (area != kNoPlace) {
    put_waiting_below(area);
    cursor_ = end_of_unit(area);
  }
  const auto number = static_cast<uint32_t>(blends_.size());
  bool any_new = place != kNoPlace;
  if (any_new) {
    // A held rectangle becomes the first member of the new blend along with its partners.
    // sort_members_in() finds the end by the number, so that must be set before.
    for (uint32_t at = place, end = end_of_partners(place); at < end; ++at)
      held_[at].blend = number;
  }
  if (!(any_new ? sort_members_in(members, place) : add_members(members, number, any_new)))
    return AddResult::no_memory;
  // Members that found no match already have their place right above the fill, and must not be
  // moved on by size.
  if (area != kNoPlace) waiting_ = 0;
  return any_new ? AddResult::kept : AddResult::merged;
}

// Samples that have been merged stay where they are: only the inks that an object's colour names
// are converted. Without memory for another colour the ink stays too.
void JoinedObjects::forget_plate(int plate) {
  for (joined_object& added : added_) {
    free_room(added);
    dl_object_free(added.object);
  }
  for (const joined_object& added : earlier_) dl_object_free(added.object);
  if (doubtful_.object) dl_object_free(std::exchange(doubtful_, {}).object);
  added_.clear();
  earlier_.clear();
  waiting_ = 0;
  // What the plate has merged into lies before the cursor. Held objects that are not captured do
  // not name the plates' inks and are passed over.
  for (size_t place = 0; place < cursor_; ++place) {
    dl_object& held = *held_[place].object;
    if (dl_object_is_captured(held))
      (void)dl_color_slot_remove_colorant(held.color, kFirstPlateColorant + plate);
  }
  cursor_ = covered_to_ = 0;
}

}  // namespace rip
