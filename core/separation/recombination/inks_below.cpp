// Looking down from each object, plate by plate.
#include "core/separation/recombination/inks_below.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "core/colour/color_settings.h"
#include "core/dl/clip_states.h"
#include "core/dl/shading/sample_tree.h"
#include "core/dl/shading/shfill_record.h"
#include "core/graphics/gstate.h"
#include "core/interp/run.h"
#include "core/separation/recombination/plate_objects.h"
#include "core/separation/recombination/recombination.h"

namespace rip {

namespace {

// Finds what the plates that an object lacks, but depends on, show beneath it, and lends it that
// ink in color2. The objects are taken in their order, lower ones first: lend_to() searches the
// records in painted_, and only then does note() add the object, so that it can't find itself.
// note() reads the object's own colour and not color2, so lent ink is never recorded as painted.
// The look task makes the same search but changes no object, and ends after the first one that has
// a plate without a single answer.
class InksBelow {
 public:
  InksBelow(JoinedObjects& objects, const JoinedInks& inks, bool managed)
      : joined_(objects),
        objects_(objects.all()),
        inks_(inks),
        managed_(managed),
        keeps_black_(managed && !current_gstate->colour.settings->intercepts.black),
        squares_(bounds_of_all(objects_)),
        painted_(size_t(inks.plate_count())) {}

  // Lends them, or only looks.
  enum class Task { lend, look };
  // False when poll() ends it or lending fails. A plate with several things below is no failure.
  bool run(Task task) {
    task_ = task;
    // When no object lacks a plate, nobody would search the records, so none are made.
    if (std::ranges::none_of(objects_, [this](auto& joined) { return lacking(joined) != 0; }))
      return true;
    for (uint32_t at = 0; at < objects_.size() && !any_parted_; ++at) {
      const joined_object& joined = objects_[at];
      if (poll_due() && !poll()) return false;
      if (joined.is_source || dl_color_is_none(joined.object->color)) continue;
      if (!lend_to(objects_[at])) return false;
      note(at);
    }
    return true;
  }
  bool any_parted() const { return any_parted_; }

 private:
  static pixel_box bounds_of_all(std::span<const joined_object> objects) {
    pixel_box page = kNoPixels;
    for (const joined_object& joined : objects) page = unite(page, joined.bounds);
    return page;
  }

  plate_mark mark_of(const joined_object& joined) const {
    return {*joined.object, joined.bounds, joined_.description_of(joined)};
  }

  // White on bare paper is as good as nothing.
  void note(uint32_t at) {
    const joined_object& joined = objects_[at];
    const dl_object& object = *joined.object;
    const pixel_box squares = squares_.under(joined.bounds);
    // Its inks can't be told from its colour, so it goes on every plate. covers() later turns it
    // down as not flat, and nothing is lent from it or from what it may hide.
    if (!dl_object_is_captured(object)) {
      for (PlateObjects& objects : painted_) objects.add(squares, at);
      return;
    }
    const dl_color_entry& color = *object.color;
    for (int i = 0; i < color.listed; ++i) {
      const int plate = color.colorants()[i] - kFirstPlateColorant;
      // Level 0 in an image's colour doesn't make its pixels blank. White over another object is
      // recorded, because it hides the ink there.
      const bool blank = color.levels()[i] == 0 && object.kind != DlKind::image;
      if (inks_.is_seen(plate) && !(blank && find_below(joined, plate) == &bare_))
        painted_[size_t(plate)].add(squares, at);
    }
  }

  // What the plate shows below all of this one: an object, or bare paper. Null when there are
  // several.
  const joined_object* find_below(const joined_object& joined, int plate) {
    // A box from 10 to 20 is searched from 11 to 19. One from 10 to 11 stays as it is, since it
    // would turn inside out.
    pixel_box inside = joined.bounds, common;
    // Neighbours share their pixels at the edge.
    if (inside.x2 - inside.x1 > 1) ++inside.x1, --inside.x2;
    if (inside.y2 - inside.y1 > 1) ++inside.y1, --inside.y2;
    // The result is the position plus one, with 0 for none. Objects can share a square without
    // touching, so their bounds are compared too. Patience is counted over the whole run: once it
    // is used up, this call and all later ones give null.
    const uint32_t last =
        painted_[size_t(plate)].find_last(squares_.under(inside), [&](uint32_t at) {
          return --patience_ < 0 || intersect(objects_[at].bounds, inside, common);
        });
    if (patience_ < 0) return nullptr;
    if (last == 0) return &bare_;
    // Only the topmost hit is tried. If it doesn't cover the object, the answer is null, and
    // nothing deeper is looked for.
    const joined_object& lower = objects_[last - 1];
    return covers(lower, joined) ? &lower : nullptr;
  }

  // In one tint. Where pixels can tell what lies below a line's rim, they have to.
  bool covers(const joined_object& lower, const joined_object& upper) const {
    const DlKind kind = lower.object->kind;
    // Looking is stricter than lending: a lower box from 0 to 100 is refused beneath one from 50
    // to 101, before the shapes are compared.
    if (task_ == Task::look && unite(lower.bounds, upper.bounds) != lower.bounds) return false;
    return (kind == DlKind::rect || kind == DlKind::fill) && is_flat(lower) &&
           recombine_area_covers(mark_of(lower), mark_of(upper), joined_.tolerance());
  }

  bool lend(joined_object& joined, int plate, const joined_object& lower) {
    const int32_t colorant = kFirstPlateColorant + plate;
    // Stays 0 for bare paper, which has no screen to take either.
    uint16_t level = 0;
    if (&lower != &bare_) {
      dl_color_cursor below = dl_color_open(lower.object->color);
      dl_color_colorant_value(below, colorant, level);
      if (!joined_.take_screen(*joined.object, lower.object->state->screen, plate)) return false;
    }
    dl_color_cursor ink;
    if (!dl_color_make(1, &colorant, &level, ink, 0)) return false;
    // The first plate lent starts color2 as a copy, and further plates are merged into it. The
    // object's own colour stays as it was, for note() reads it next.
    if (!joined.color2) dl_color_assign(joined.color2, joined.object->color);
    // A group also needs the ink in its shading, not just in color2.
    const bool done = dl_color_merge_override(joined.color2, ink.entry) &&
                      (joined.object->kind != DlKind::group ||
                       recombine_add_to_shading(static_cast<dl_group&>(*joined.object), colorant,
                                                level, ink.entry));
    dl_color_release(ink);
    joined.lent = true;
    joined.below |= PlateSet{1} << plate;
    return done;
  }

  // The plates that it has to know, too.
  PlateSet lacking(const joined_object& joined) const {
    if (joined.is_source || !dl_object_is_captured(*joined.object) ||
        (keeps_black_ && inks_.is_solid_black(*joined.object->color))) {
      return 0;
    }
    const ObjectInks own(joined);
    // With plates 0 to 3 on the page and 0 and 3 its own, 1111 without 1001 leaves 0110, which is
    // plates 1 and 2.
    const PlateSet others = inks_.all_plates() & ~own.all;
    return others && inks_.depends_on_others(own.own, managed_) ? others : 0;
  }

  bool lend_to(joined_object& joined) {
    // Each turn drops the lowest bit: 0110 gives plate 1, then 0100 gives plate 2.
    for (PlateSet plates = lacking(joined); plates; plates &= plates - 1) {
      const int plate = std::countr_zero(plates);
      const joined_object* lower = find_below(joined, plate);
      if (task_ == Task::look) {
        // When lending, a plate without a single answer is passed over and doesn't get into
        // joined.below.
        any_parted_ = any_parted_ || !lower;
      } else if (lower && !lend(joined, plate, *lower)) {
        return false;
      }
    }
    return true;
  }

  static bool is_flat(const joined_object& joined) {
    const DlKind kind = joined.object->kind;
    return dl_object_is_captured(*joined.object) && kind != DlKind::image &&
           kind != DlKind::group && !joined.object->state->pattern;
  }
  JoinedObjects& joined_;
  // Members are initialised in the order they are declared: this needs joined_ before it, and
  // squares_ needs this.
  const std::span<joined_object> objects_;
  const JoinedInks& inks_;
  const bool managed_, keeps_black_;
  Task task_ = Task::lend;
  bool any_parted_ = false;
  // Stands for bare paper by its address alone, so compare that before reading anything through
  // it.
  const joined_object bare_ = {};
  const PageSquares squares_;
  std::vector<PlateObjects> painted_;  // by each plate
  int64_t patience_ = 1 << 26;         // for going through them
};

}  // namespace

// Adds an ink that is even all over the shading: as a table of its own where the shading has
// tables, otherwise in the corner colours of its shfill members.
bool recombine_add_to_shading(dl_group& group, int32_t colorant, uint16_t level,
                              dl_color_entry* ink) {
  if (!group.info->tables.empty()) {
    const double tint = double(level) / kFullPlateInk;
    // The same tint at both ends makes it constant: a level of half kFullPlateInk gives 0.5 from 0
    // to 1.
    const tree_sample ends[2] = {{0, {tint}}, {1, {tint}}};
    const shading_table table = {colorant, sample_tree_make(ends, 0)};
    return table.tree && shading_info_add_tables(*group.info, {&table, 1});
  }
  return group.members.for_members([ink](dl_object& member) {
    if (member.kind != DlKind::shfill) return true;
    for (shfill_corner& corner : static_cast<shfill_record&>(member).corners) {
      // Corners without a colour are passed over; a failed merge ends the walk.
      if (corner.color && !dl_color_merge_override(corner.color, ink)) return false;
    }
    return true;
  });
}

bool recombine_lend_inks_below(JoinedObjects& objects, const JoinedInks& inks, bool managed) {
  return InksBelow(objects, inks, managed).run(InksBelow::Task::lend);
}

bool recombine_find_parted_inks(JoinedObjects& objects, const JoinedInks& inks, bool managed,
                                bool& found) {
  InksBelow below(objects, inks, managed);
  const bool done = below.run(InksBelow::Task::look);
  // Set even if the run was broken off, so a false here counts only when the function returns
  // true.
  found = below.any_parted();
  return done;
}

}  // namespace rip
