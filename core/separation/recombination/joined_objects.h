// The objects of all plates of a page, in one order.
//
// A plate's objects must keep their order, and nothing else matters to it, since no other object
// touches its ink. So each new object is merged with the first one that matches it behind the last
// match, or else put in right there. Indexes by shapes find that one without a walk, also when the
// plates have nothing in common. Plates that leave out what has none of their ink may have told the
// order wrongly: an earlier match will do when nothing of the plate lies between.
//
// Where inks go into each other, what only one plate has covers the others or is covered. So it
// goes up as far as its order allows, but not above what is smaller; and black lies above all.
//
// A gradient may be one fill on other plates, or white. The fill goes right below it, and lends it
// its ink when the page is complete; see inks_below.h.
//
// What is the same mark but not the same pixels, because the job has trapped it, goes right behind
// the other as its partner. The members of blends are objects like any others here; those of a
// blend that has other steps on this plate are sorted in between the held ones.
#pragma once

#include <array>
#include <span>

#include "core/dl/device_operations.h"
#include "core/separation/recombination/joined_blends.h"
#include "core/separation/recombination/joined_inks.h"
#include "core/separation/recombination/object_matching.h"
#include "core/separation/recombination/place_index.h"

namespace rip {

struct joined_object {
  dl_object* object;
  pixel_box bounds;
  uint32_t place;  // of one that is put in: before which of the earlier plates' objects
  uint32_t shape;  // the number of its description, or 0
  // The number of the one that it is a member of, or 0. When a plate has ended, all members of a
  // blend lie together.
  uint32_t blend;
  bool partner;  // of the one before it
  // While the page is undecided, room for the nodes that it will need: that comes when there is no
  // other memory left.
  void* room = nullptr;

  // When the page is complete: the inks of other plates that lie where it does, or null.
  bool is_source = false;  // it is painted in parts; see joined_pictures.h
  bool lent = false;       // their own objects are cut otherwise, so it has to stand in for them
  dl_color_entry* color2 = nullptr;
  PlateSet below = 0;     // the plates of which it is only lent what lies below it
  PlateSet screened = 0;  // the plates that have its pattern, which is the bitmap of a screen
};

// The objects lie in the page's pool, and go with it.
class JoinedObjects {
 public:
  // `screened`: the colorant that takes its screen from this plate, or kNoColorant. `undecided`: it
  // may be no plate; see undecided_page.h. False after VMerror.
  [[nodiscard]] bool begin_plate(int plate, bool black, bool undecided, int32_t screened,
                                 const match_tolerance& tolerance);
  // What the plate in progress paints is joined with nothing. A varnish is no part of the colours
  // that it lies on.
  void keep_plate_apart(int plate);
  PlateSet plates_apart() const { return apart_; }
  // For so many objects: what has painted them may have ended before they are added, and can't be
  // repeated then.
  [[nodiscard]] bool make_room(size_t count);
  AddResult add(dl_object* object, const pixel_box& bounds, const dl_shape_description& shape);
  // Takes the outline, and the objects that it keeps. `merged` when it is no new blend.
  AddResult add_vignette(std::span<vignette_candidate> members, const vignette_record& record);
  // What the plate in progress has painted so far does not count.
  void forget_plate(int plate);

  bool undecided() const { return undecided_; }
  // It is none. `ink_is_paper`: what first covers the page with full ink is no mark. False after
  // VMerror; the page is incomplete then.
  [[nodiscard]] bool put_on_page(bool ink_is_paper = false);

  // Behind the object before this place, as its partner, from the next finish() on.
  [[nodiscard]] bool add_part(dl_object* object, const pixel_box& bounds, uint32_t place) {
    return added_.push({object, bounds, place, 0, 0, true});
  }
  int32_t reach() const { return tolerance_.reach(); }
  const match_tolerance& tolerance() const { return tolerance_; }
  // The object shows the ink of another plate, too, which has this screen.
  [[nodiscard]] bool take_screen(dl_object& object, int32_t screen, int plate) const;

  [[nodiscard]] bool finish();
  std::span<joined_object> all() { return {held_.data(), held_.size()}; }
  const dl_shape_description& description_of(const joined_object& joined) const;
  joined_blend& blend(uint32_t number) { return blends_[number - 1]; }

 private:
  struct Match {
    uint32_t place = kNoPlace;
    bool exact = false;
  };
  // A gradient that matches one above a fill of its own area, or a picture of another resolution.
  // It may as well be an older one that lies below, covered by the other; the next object of the
  // plate will tell.
  struct Doubtful {
    dl_object* object = nullptr;
    pixel_box bounds = {};
    uint32_t area = kNoPlace;
    Match match;
  };

  plate_mark mark_at(uint32_t place) const;
  bool may_be_joined(const joined_object& held) const;
  uint32_t end_of_partners(uint32_t place) const;
  uint32_t end_of_blend(uint32_t place) const;
  uint32_t find_exact(const plate_mark& mark) const;
  bool index_corners();
  bool index_outlines();
  bool find_match(const plate_mark& mark, Match& match);
  bool covered_since(const plate_mark& mark, uint32_t place);
  bool find_earlier(const plate_mark& mark, Match& match);
  bool find_blend(const plate_mark& first, const vignette_record& record, uint32_t& place);
  bool index_gradients();
  bool find_area(const plate_mark& mark, bool gradient, uint32_t& place);

  void free_parted_blends();
  uint32_t end_of_unit(uint32_t place) const;
  uint32_t place_above_larger(const joined_object& added, const pixel_box& bounds, uint32_t from,
                              uint32_t end);
  void put_waiting_below(uint32_t end);
  bool dl_object_merge_screens(uint32_t first, uint32_t end, dl_object& object);
  AddResult insert(const plate_mark& mark, uint32_t blend, bool partner);
  bool stands_for_next(uint32_t place, const plate_mark& mark) const;
  AddResult add_at(Match match, const plate_mark& mark, uint32_t blend);
  AddResult add_earlier(Match match, const plate_mark& mark);
  AddResult add_to_area(uint32_t place, const plate_mark& mark);
  bool place_doubtful(const plate_mark* next);
  AddResult sort_in(uint32_t first, uint32_t end, const plate_mark& mark);
  bool add_members(std::span<vignette_candidate> members, uint32_t blend, bool& any_new);
  bool sort_members_in(std::span<vignette_candidate> members, uint32_t place);

  GrowingArray<joined_object, 1> held_, added_;
  GrowingArray<joined_object, 1> earlier_;  // added as partners of what the plate had gone past
  Doubtful doubtful_;
  GrowingArray<dl_shape_description, 1> descriptions_;
  GrowingArray<joined_blend, 1> blends_;
  // Of the captured ones among the held. All but the first are made when they are first needed.
  PlaceIndex by_key_, by_corner_, by_outline_, gradients_;
  bool holds_blends_ = false;
  uint32_t cursor_ = 0;
  uint32_t covered_to_ = 0;  // the end of a blend that the plate has painted as a whole
  bool undecided_ = false;
  PlateSet apart_ = 0;
  PlateSet black_plate_ = 0;
  bool black_ = false;          // the plate in progress is
  size_t waiting_ = 0;          // of the latest that are put in: they may still go farther up
  int64_t patience_ = 1 << 24;  // for looking at what they would cover
  int32_t screened_ = kNoColorant;
  std::array<int32_t, kMostPlates> screened_by_ = {};  // the same for each plate
  match_tolerance tolerance_ = {};
};

}  // namespace rip
