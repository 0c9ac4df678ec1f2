// Shapes that a page paints twice in one place, as where a new price lies over the old one.
#include "core/separation/recombination/repeated_shapes.h"

#include <bit>
#include <optional>
#include <unordered_map>

#include "core/colour/plate_mixture.h"
#include "core/interp/run.h"
#include "core/separation/recombination/recombination.h"

namespace rip {

namespace {

// Nothing where the colour has none of that plate.
std::optional<uint16_t> level_of(const dl_color_entry& color, int plate) {
  for (int i = 0; i < color.listed; ++i) {
    if (color.colorants()[i] == kFirstPlateColorant + plate) return color.levels()[i];
  }
  return {};
}

template <typename Test>
bool any_plate(PlateSet plates, Test&& test) {
  for (; plates; plates &= plates - 1) {
    if (test(std::countr_zero(plates))) return true;
  }
  return false;
}

bool has_ink(const dl_color_entry& color, PlateSet plates) {
  return any_plate(plates, [&](int plate) { return level_of(color, plate).value_or(0) > 0; });
}

class RepeatedShapes {
 public:
  RepeatedShapes(JoinedObjects& joined, const JoinedInks& inks)
      : joined_(joined), inks_(inks), objects_(joined.all()) {}

  bool run();

 private:
  bool may_be_joined(uint32_t at) const;
  plate_mark mark_at(uint32_t at) const {
    return {*objects_[at].object, objects_[at].bounds, joined_.description_of(objects_[at])};
  }
  bool is_covered(uint32_t lower, uint32_t upper, int plate);
  bool belong_together(uint32_t lower, uint32_t upper);
  bool raise(uint32_t lower, uint32_t upper);

  const JoinedObjects& joined_;
  const JoinedInks& inks_;
  const std::span<joined_object> objects_;
  int64_t patience_ = 1 << 24;  // for what lies between two shapes
};

// Pictures and shadings are matched by what lies around them.
bool RepeatedShapes::may_be_joined(uint32_t at) const {
  const joined_object& joined = objects_[at];
  const dl_object& object = *joined.object;
  return dl_object_is_captured(object) && object.kind != DlKind::image &&
         object.kind != DlKind::group && !object.state->pattern && !joined.blend &&
         !joined.partner && (at + 1 == objects_.size() || !objects_[at + 1].partner) &&
         !(plates_of_color(*object.color) & joined_.plates_apart());
}

// Whether the plate has painted on the lower one before the upper. Without patience left it has.
bool RepeatedShapes::is_covered(uint32_t lower, uint32_t upper, int plate) {
  patience_ -= upper - lower;
  if (patience_ < 0) return true;
  pixel_box common;
  for (uint32_t at = lower + 1; at < upper; ++at) {
    const dl_object& object = *objects_[at].object;
    if (dl_color_is_none(object.color)) continue;  // it has gone up itself
    const bool painted =
        !dl_object_is_captured(object) || (plates_of_color(*object.color) >> plate & 1);
    if (painted && intersect(objects_[at].bounds, objects_[lower].bounds, common)) return true;
  }
  return false;
}

// Not what overprints a colour of its own shape: that has only made room for the later ink, or lies
// under black. Nor what is the same on their common plates, if it can't go up as a whole.
bool RepeatedShapes::belong_together(uint32_t lower, uint32_t upper) {
  const dl_color_entry &below = *objects_[lower].object->color,
                       &above = *objects_[upper].object->color;
  const PlateSet own = plates_of_color(above), common = plates_of_color(below) & own,
                 others = plates_of_color(below) & ~own;
  if (has_ink(below, others) && has_ink(above, own) &&
      (!has_ink(below, common) || inks_.is_solid_black(above))) {
    return false;
  }
  return any_plate(common,
                   [&](int plate) { return level_of(below, plate) != level_of(above, plate); }) ||
         !any_plate(others, [&](int plate) { return is_covered(lower, upper, plate); });
}

bool RepeatedShapes::raise(uint32_t lower, uint32_t upper) {
  if (!belong_together(lower, upper)) return true;
  dl_object &below = *objects_[lower].object, &above = *objects_[upper].object;
  for (PlateSet left = plates_of_color(*below.color); left; left &= left - 1) {
    const int plate = std::countr_zero(left);
    const int32_t colorant = kFirstPlateColorant + plate;
    if (!level_of(*above.color, plate)) {
      if (is_covered(lower, upper, plate)) continue;
      const uint16_t level = *level_of(*below.color, plate);
      dl_color_cursor ink;
      if (!dl_color_make(1, &colorant, &level, ink, 0)) return false;
      const bool merged = dl_color_merge_override(above.color, ink.entry) &&
                          joined_.take_screen(above, below.state->screen, plate);
      dl_color_release(ink);
      if (!merged) return false;
    }
    if (!dl_color_slot_remove_colorant(below.color, colorant)) return false;
  }
  return true;
}

// From the last one down, so that what lies between two has gone up before.
bool RepeatedShapes::run() {
  std::unordered_map<uint32_t, uint32_t> above;  // the lowest so far, by what is equal in equals
  for (auto at = uint32_t(objects_.size()); at-- > 0;) {
    if (poll_due() && !poll()) return false;
    if (!may_be_joined(at)) continue;
    const uint32_t key = dl_object_match_key(*objects_[at].object, objects_[at].bounds);
    const auto [known, is_new] = above.try_emplace(key, at);
    if (is_new) continue;
    if (recombine_objects_equal(mark_at(known->second), mark_at(at)) && !raise(at, known->second))
      return false;
    if (plates_of_color(*objects_[at].object->color)) known->second = at;
  }
  return true;
}

}  // namespace

bool recombine_join_repeated_shapes(JoinedObjects& objects, const JoinedInks& inks) {
  return RepeatedShapes(objects, inks).run();
}

}  // namespace rip
