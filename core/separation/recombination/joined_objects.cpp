// Finding the place of each new object.
#include "core/separation/recombination/joined_objects.h"

#include <algorithm>

#include "core/colour/plate_mixture.h"
#include "core/dl/clip_states.h"
#include "core/dl/objects.h"
#include "core/halftone/halftone_table.h"
#include "core/separation/recombination/object_matching.h"

namespace rip {

// From the back, so that nothing is overwritten before it has moved.
bool JoinedObjects::finish() {
  size_t from = held_.size(), to = from + added_.size();
  if (!held_.resize(to)) return false;
  for (; !added_.empty(); added_.pop()) {
    while (from > added_.back().place) held_[--to] = held_[--from];
    held_[--to] = added_.back();
  }
  return true;
}

bool JoinedObjects::begin_plate(int32_t screened) {
  if (!finish()) return false;
  index_.clear();
  for (size_t place = 0; place < held_.size(); ++place) {
    const joined_object& held = held_[place];
    if (!dl_object_is_captured(*held.object)) continue;
    if (!index_.push(uint64_t{dl_object_match_key(*held.object, held.bounds)} << 32 | place))
      return false;
  }
  std::sort(index_.begin(), index_.end());
  cursor_ = 0;
  screened_ = screened;
  return true;
}

joined_object* JoinedObjects::find_match(const dl_object& object, const pixel_box& bounds) {
  constexpr int kMostTries = 32;  // of those that only have the same box
  const uint64_t key = dl_object_match_key(object, bounds);
  const uint64_t* entry = std::lower_bound(index_.begin(), index_.end(), key << 32 | cursor_);
  for (int i = 0; i < kMostTries && entry != index_.end() && *entry >> 32 == key; ++i, ++entry) {
    joined_object& held = held_[static_cast<uint32_t>(*entry)];
    if (recombine_objects_match(*held.object, held.bounds, object, bounds)) return &held;
  }
  return nullptr;
}

bool JoinedObjects::dl_object_merge_screens(dl_object& held, const dl_object& object) const {
  const int32_t screen = screen_merge(held.state->screen, object.state->screen, screened_);
  const dl_state* state =
      screen ? dl_state_for(held.state->clip, screen, nullptr, held.state->tags) : held.state;
  if (state) held.state = state;
  return state != nullptr;
}

AddResult JoinedObjects::add(dl_object* object, const pixel_box& bounds) {
  joined_object* match = dl_object_is_captured(*object) ? find_match(*object, bounds) : nullptr;
  if (!match)
    return added_.push({object, bounds, cursor_}) ? AddResult::kept : AddResult::no_memory;
  cursor_ = static_cast<uint32_t>(match - held_.data()) + 1;
  const bool merged = recombine_merge_objects(*match->object, *object) &&
                      dl_object_merge_screens(*match->object, *object);
  return merged ? AddResult::merged : AddResult::no_memory;
}

// Samples that have been merged stay where they are: only the inks that an object's colour names
// are converted. Without memory for another colour the ink stays too.
void JoinedObjects::forget_plate(int plate) {
  for (const joined_object& added : added_) dl_object_free(added.object);
  added_.clear();
  for (size_t place = 0; place < cursor_; ++place) {
    dl_object& held = *held_[place].object;
    if (dl_object_is_captured(held))
      (void)dl_color_slot_remove_colorant(held.color, kFirstPlateColorant + plate);
  }
  cursor_ = 0;
}

}  // namespace rip
