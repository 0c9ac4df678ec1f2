// Finding the white below each object, plate by plate, and what is left of it.
#include "core/separation/recombination/knockouts.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <map>
#include <tuple>
#include <vector>

#include "core/colour/color_settings.h"
#include "core/dl/shading/shfill_record.h"
#include "core/graphics/gstate.h"
#include "core/images/image_record.h"
#include "core/interp/run.h"
#include "core/separation/recombination/inks_below.h"
#include "core/separation/recombination/plate_objects.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/trapping/object_outlines.h"

namespace rip {

namespace {

constexpr int32_t kRim = 2;  // pixels

// Row by row and from left to right, with gaps between them.
struct RowRun {
  int32_t y, x1, x2;
};
using AreaRuns = std::vector<RowRun>;

// Beyond that it is no simple shape, and nothing is said of it.
constexpr size_t kMostRuns = 1 << 20;

// The pixels of the object; of a recorded shading those that it may have.
bool find_runs(const joined_object& joined, const pixel_box& box, AreaRuns& runs) {
  auto add = [&runs](int32_t y, int32_t x1, int32_t x2) {
    if (runs.size() < kMostRuns) runs.push_back({y, x1, x2});
  };
  const dl_object& object = *joined.object;
  if (object.kind != DlKind::group) return for_runs_of_object(object, box, add);
  dl_rect area = {};
  area.kind = DlKind::rect;
  area.state = object.state;
  area.box = joined.bounds;
  return for_runs_of_object(area, box, add);
}

bool find_runs(const joined_object& joined, AreaRuns& runs) {
  return find_runs(joined, joined.bounds, runs);
}

bool contain(const AreaRuns& outer, const AreaRuns& inner) {
  auto at = outer.begin();
  return std::max(outer.size(), inner.size()) < kMostRuns &&
         std::ranges::all_of(inner, [&](const RowRun& run) {
           while (at != outer.end() && std::tie(at->y, at->x2) < std::tie(run.y, run.x1)) ++at;
           return at != outer.end() && at->y == run.y && at->x1 <= run.x1 && at->x2 >= run.x2;
         });
}

// By so many pixels on all sides.
AreaRuns grown(const AreaRuns& runs, int32_t rim) {
  AreaRuns rows;
  for (const RowRun& run : runs) {
    for (int32_t y = run.y - rim; y <= run.y + rim; ++y)
      rows.push_back({y, run.x1 - rim, run.x2 + rim});
  }
  std::ranges::sort(rows, {}, [](const RowRun& run) { return std::tie(run.y, run.x1); });
  AreaRuns joined;
  for (const RowRun& run : rows) {
    if (!joined.empty() && joined.back().y == run.y && joined.back().x2 + 1 >= run.x1) {
      joined.back().x2 = std::max(joined.back().x2, run.x2);
    } else {
      joined.push_back(run);
    }
  }
  return joined;
}

pixel_box with_rim(const pixel_box& box) {
  return {box.x1 - kRim, box.y1 - kRim, box.x2 + kRim, box.y2 + kRim};
}

bool are_alike(const pixel_box& a, const pixel_box& b) {
  return unite(with_rim(a), b) == with_rim(a) && unite(with_rim(b), a) == with_rim(b);
}

// Whether none of the pixels lies before or behind the ends of an axial shading that stops there.
bool reaches_across(const shading_axis& axis, const ps_matrix& ctm, const AreaRuns& area) {
  const ps_point way = axis.ends[1] - axis.ends[0];
  const double rim = kRim / length(transform_vector(way, ctm));
  ps_matrix to_user;
  if (!matrix_inverse(ctm, to_user)) return false;
  return std::ranges::all_of(area, [&](const RowRun& run) {
    return std::ranges::all_of(std::array{run.x1, run.x2}, [&](int32_t x) {
      const ps_point end = transform_point({double(x), double(run.y)}, to_user);
      const double along = dot(end - axis.ends[0], way) / dot(way, way);
      return (axis.extend[0] || along >= -rim) && (axis.extend[1] || along <= 1 + rim);
    });
  });
}

// Of most shadings nobody knows yet which pixels of their clip, the `area`, they have.
bool fills_its_clip(const joined_object& joined, const AreaRuns& area) {
  if (joined.object->kind != DlKind::group) return true;
  const auto& group = static_cast<const dl_group&>(*joined.object);
  return group.members.for_members([&](const dl_object& member) {
    if (member.kind != DlKind::shfill) return false;
    const auto& record = static_cast<const shfill_record&>(member);
    const shading_axis& axis = record.axis;
    if (record.type == 2) return reaches_across(axis, group.info->ctm, area);
    const ps_point way = axis.ends[1] - axis.ends[0];
    return record.type == 3 && axis.extend[0] && axis.extend[1] &&
           std::hypot(way.x, way.y) <= std::abs(axis.radii[1] - axis.radii[0]);
  });
}

bool is_plain_fill(const dl_object& object) {
  return (object.kind == DlKind::rect || object.kind == DlKind::fill) && !object.state->pattern &&
         dl_object_is_captured(object);
}

// The plates on which it is a white fill, or a picture that is white all over.
PlateSet white_plates(const dl_object& object) {
  const bool fill = is_plain_fill(object);
  PlateSet white = 0;
  if (!fill && (object.kind != DlKind::image || !dl_object_is_captured(object))) return white;
  for (int i = 0; i < object.color->listed; ++i) {
    const int32_t colorant = object.color->colorants()[i];
    const bool blank = fill ? object.color->levels()[i] == 0
                            : image_colorant_flat(*static_cast<const dl_image&>(object).record,
                                                  colorant, 0) == Flatness::flat;
    white |= PlateSet{blank} << (colorant - kFirstPlateColorant);
  }
  return white;
}

class Knockouts {
 public:
  Knockouts(JoinedObjects& objects, const JoinedInks& inks, bool managed)
      : joined_(objects),
        objects_(objects.all()),
        inks_(inks),
        apart_(objects.plates_apart()),
        keeps_black_(managed && !current_gstate->colour.settings->intercepts.black),
        squares_(bounds_of(objects_)),
        painted_(size_t(inks.plate_count())) {}

  bool run();

 private:
  // A plate's fill.
  using Fill = std::pair<uint32_t, int>;

  static pixel_box bounds_of(std::span<const joined_object> objects) {
    pixel_box bounds = kNoPixels;
    for (const joined_object& joined : objects) bounds = unite(bounds, joined.bounds);
    return bounds;
  }

  PlateSet plates_of(const dl_object& object) const {
    return dl_object_is_captured(object) ? plates_of_color(*object.color) : inks_.all_plates();
  }
  uint32_t end_of_partners(uint32_t at) const;
  void part_white_pictures();
  void note(uint32_t at, PlateSet plates);
  bool takes_white(uint32_t at) const;
  bool find_runs_in(const pixel_box& box, uint32_t at, AreaRuns& runs);
  bool is_hidden(uint32_t lower, uint32_t upper, bool& hidden);
  int64_t lines_of(uint32_t at) const;
  bool have_common_pixels(uint32_t lower, uint32_t upper, bool& common);
  bool find_white(uint32_t at, PlateSet shown, PlateSet& white);
  bool take(dl_object& object, PlateSet white) const;
  bool take_tints_below(uint32_t at);
  bool find_rim(const joined_object& below, const std::vector<uint32_t>& takers, bool& rim) const;
  bool drop_rims();

  JoinedObjects& joined_;
  const std::span<joined_object> objects_;
  const JoinedInks& inks_;
  const PlateSet apart_;
  const bool keeps_black_;
  const PageSquares squares_;
  std::vector<PlateObjects> painted_;  // by each plate
  std::vector<PlateSet> own_, white_;  // of each object so far, without what it has taken
  std::vector<PlateSet> taken_;
  std::map<Fill, std::vector<uint32_t>> takers_;
  int64_t patience_ = 1 << 26;  // for going through them
  int64_t patience_for_shapes_ = 1 << 24;
  std::map<uint32_t, AreaRuns> known_runs_;  // of the last objects
  size_t known_size_ = 0;
};

uint32_t Knockouts::end_of_partners(uint32_t at) const {
  while (++at < objects_.size() && objects_[at].partner) continue;
  return at;
}

// Pictures are converted with their partners, so none of those can go. What is white needs none.
void Knockouts::part_white_pictures() {
  for (uint32_t first = 0, end; first < objects_.size(); first = end) {
    end = end_of_partners(first);
    if (end - first == 1 || objects_[first].object->kind != DlKind::image) continue;
    const std::span<joined_object> partners = objects_.subspan(first, end - first);
    const auto others = std::ranges::stable_partition(partners, [this](const joined_object& each) {
      return white_plates(*each.object) == plates_of(*each.object);
    });
    for (joined_object& white : partners.first(partners.size() - others.size()))
      white.partner = false;
    if (!others.empty()) others[0].partner = false;
  }
}

void Knockouts::note(uint32_t at, PlateSet plates) {
  const pixel_box squares = squares_.under(objects_[at].bounds);
  for (; plates; plates &= plates - 1) painted_[size_t(std::countr_zero(plates))].add(squares, at);
}

// Characters and stencils are the same on all plates.
bool Knockouts::takes_white(uint32_t at) const {
  const dl_object& object = *objects_[at].object;
  if (!dl_object_is_captured(object) || object.state->pattern || white_[at] == plates_of(object) ||
      (plates_of(object) & apart_)) {
    return false;
  }
  return is_plain_fill(object) ? !(keeps_black_ && inks_.is_solid_black(*object.color))
                               : object.kind == DlKind::image || object.kind == DlKind::group;
}

// An area may have hundreds of lines on it, and a line lies on several plates' areas.
bool Knockouts::find_runs_in(const pixel_box& box, uint32_t at, AreaRuns& runs) {
  const auto [known, is_new] = known_runs_.try_emplace(at);
  const AreaRuns& all = known->second;
  if (is_new) {
    if (!find_runs(objects_[at], known->second)) return false;
    known_size_ += all.size();
  }
  if (all.size() >= kMostRuns) return find_runs(objects_[at], box, runs);
  for (auto run = std::ranges::lower_bound(all, box.y1, {}, &RowRun::y);
       run != all.end() && run->y <= box.y2; ++run) {
    const int32_t x1 = std::max(run->x1, box.x1), x2 = std::min(run->x2, box.x2);
    if (x1 <= x2) runs.push_back({run->y, x1, x2});
  }
  if (known_size_ > 4 * kMostRuns) {
    known_runs_.clear();
    known_size_ = 0;
  }
  return true;
}

// Slanted edges of a part may be rounded otherwise, and the box of a turned picture is larger than
// itself.
bool Knockouts::is_hidden(uint32_t lower, uint32_t upper, bool& hidden) {
  const joined_object &below = objects_[lower], &above = objects_[upper];
  hidden = unite(below.bounds, above.bounds) == below.bounds;
  if (hidden && below.object->kind == DlKind::rect && !below.object->state->clip->shapes())
    return true;
  const pixel_box around = with_rim(below.bounds);
  if (unite(around, above.bounds) != around) return true;
  // No more of the lower one than counts: it may be a long road, and many signs lie over its box.
  pixel_box part;
  if (!intersect(below.bounds, with_rim(above.bounds), part)) return true;
  AreaRuns outer, inner;
  if (!find_runs_in(part, lower, outer) || !find_runs_in(above.bounds, upper, inner)) return false;
  // Half of a frame lies beside the white of what it is around.
  const int32_t size =
      std::min(above.bounds.x2 - above.bounds.x1, above.bounds.y2 - above.bounds.y1);
  const bool is_line = above.object->trap_role == TrapRole::stroke || size < 2 * kRim;
  hidden = contain(is_line ? outer : grown(outer, 1), inner);
  return true;
}

int64_t Knockouts::lines_of(uint32_t at) const {
  const dl_object& object = *objects_[at].object;
  return object.kind == DlKind::fill ? static_cast<const dl_fill&>(object).edges->run_count : 0;
}

// More than those that both touch.
bool Knockouts::have_common_pixels(uint32_t lower, uint32_t upper, bool& common) {
  const pixel_box &below = objects_[lower].bounds, &above = objects_[upper].bounds;
  pixel_box part;
  if (!intersect(below, above, part) || part.x2 - part.x1 < kRim || part.y2 - part.y1 < kRim) {
    common = false;
    return true;
  }
  patience_for_shapes_ -= part.y2 - part.y1 + lines_of(lower) + lines_of(upper);
  if (patience_for_shapes_ < 0) return true;
  AreaRuns runs, others;
  if (!find_runs_in(part, lower, runs) || !find_runs_in(part, upper, others)) return false;
  auto at = others.begin();
  common = std::ranges::any_of(runs, [&](const RowRun& run) {
    while (at != others.end() && std::tie(at->y, at->x2) < std::tie(run.y, run.x1)) ++at;
    return at != others.end() && at->y == run.y && at->x1 <= run.x2;
  });
  return true;
}

// The plates that have nothing there but white, of one fill. Not that of a ground whose own ink is
// to be seen below the object, as a shadow leaves it: its white would hide traps. Nor that of one
// which lies below the ink of others that is to be seen. But white of a
// picture's very size is its own, though an underbase may have been taken for the same fill.
bool Knockouts::find_white(uint32_t at, PlateSet shown, PlateSet& white) {
  const pixel_box &bounds = objects_[at].bounds, squares = squares_.under(bounds);
  std::vector<Fill> fills;
  std::vector<uint32_t> ink_below;  // the highest objects whose ink may show through
  bool failed = false;
  for (PlateSet lacking = inks_.all_plates() & ~shown & ~apart_; lacking && !failed;
       lacking &= lacking - 1) {
    const int plate = std::countr_zero(lacking);
    auto is_white = [&](uint32_t other) { return white_[other] >> plate & 1; };
    const uint32_t last = painted_[size_t(plate)].find_last(squares, [&](uint32_t other) {
      pixel_box common;
      if (--patience_ < 0 || failed) return true;
      if (!intersect(objects_[other].bounds, bounds, common)) return false;
      bool hidden = true;
      if (is_white(other)) {
        failed = !is_hidden(other, at, hidden);
      } else if (objects_[other].object->kind == DlKind::fill) {  // a frame's box is larger than it
        failed = !have_common_pixels(other, at, hidden);
      }
      return hidden;
    });
    if (last == 0 || patience_ < 0) continue;
    if (!is_white(last - 1)) {
      if (!(inks_.light_plates() >> plate & 1)) ink_below.push_back(last - 1);
      continue;
    }
    white |= PlateSet{1} << plate;
    fills.push_back({last - 1, plate});
  }
  const PlateSet hidden = shown | white;
  for (const Fill& fill : fills) {
    const PlateSet plates = own_[fill.first];
    const PlateSet below = plates & ~white_[fill.first] & ~hidden;
    const bool is_underbase = !(below & ~inks_.light_plates()) &&
                              !is_plain_fill(*objects_[at].object) &&
                              are_alike(objects_[fill.first].bounds, bounds);
    // What shows through may have white of the plate for itself.
    bool lies_below_ink = false;
    for (uint32_t other : ink_below) {
      const PlateSet without_ink = taken_[other] | white_[other];
      if (!failed && !lies_below_ink && other > fill.first && (without_ink >> fill.second & 1))
        failed = !have_common_pixels(other, at, lies_below_ink);
    }
    if ((below && !is_underbase) || lies_below_ink) {
      white &= ~(PlateSet{1} << fill.second);
    } else if (!(plates & shown)) {  // white on the picture's own plates is there to be seen
      takers_[fill].push_back(at);
    }
  }
  return !failed;
}

bool Knockouts::take(dl_object& object, PlateSet white) const {
  for (; white; white &= white - 1) {
    const int32_t colorant = kFirstPlateColorant + std::countr_zero(white);
    const uint16_t level = 0;
    dl_color_cursor ink;
    if (!dl_color_make(1, &colorant, &level, ink, 0)) return false;
    bool done = dl_color_merge_override(object.color, ink.entry);
    if (object.kind == DlKind::image) {
      image_dl_record& record = *static_cast<dl_image&>(object).record;
      done = done && image_expander_add_blank(record.store, colorant, record.expander);
    } else if (object.kind == DlKind::group) {
      done = done &&
             recombine_add_to_shading(static_cast<dl_group&>(object), colorant, level, ink.entry);
    }
    dl_color_release(ink);
    if (!done) return false;
  }
  return true;
}

// Whether the objects leave no more than a rim of the one below them.
bool Knockouts::find_rim(const joined_object& below, const std::vector<uint32_t>& takers,
                         bool& rim) const {
  pixel_box bounds = kNoPixels;
  for (uint32_t at : takers) bounds = unite(bounds, objects_[at].bounds);
  rim = !takers.empty() && unite(with_rim(bounds), below.bounds) == with_rim(bounds);
  if (!rim) return true;
  AreaRuns white, taken;
  for (uint32_t at : takers) {
    AreaRuns area;
    if (!find_runs(objects_[at], area)) return false;
    if (fills_its_clip(objects_[at], area)) taken.insert(taken.end(), area.begin(), area.end());
  }
  if (!find_runs(below, white)) return false;
  rim = contain(grown(taken, kRim), white);
  return true;
}

// On a plate where a gradient has but one tint it may be a fill, which lies right below it. That
// has no edge of its own.
bool Knockouts::take_tints_below(uint32_t at) {
  joined_object &above = objects_[at], &below = objects_[at - 1];
  const PlateSet tinted = own_[at - 1] & ~white_[at - 1];
  if (above.object->kind != DlKind::group || !dl_object_is_captured(*above.object) ||
      !is_plain_fill(*below.object) || !are_alike(above.bounds, below.bounds) ||
      (tinted & (own_[at] | apart_ | ~inks_.process_plates()))) {
    return true;
  }
  bool hidden = false, rim = false;
  if (!is_hidden(at - 1, at, hidden) || !find_rim(below, {at}, rim)) return false;
  if (!hidden || !rim) return true;
  for (PlateSet left = tinted; left; left &= left - 1) {
    const int plate = std::countr_zero(left);
    const int32_t colorant = kFirstPlateColorant + plate;
    dl_color_cursor tint = dl_color_open(below.object->color), ink;
    uint16_t level = 0;
    dl_color_colorant_value(tint, colorant, level);
    if (!joined_.take_screen(*above.object, below.object->state->screen, plate) ||
        !dl_color_make(1, &colorant, &level, ink, 0)) {
      return false;
    }
    const bool done = dl_color_merge_override(above.object->color, ink.entry) &&
                      recombine_add_to_shading(static_cast<dl_group&>(*above.object), colorant,
                                               level, ink.entry) &&
                      dl_color_slot_remove_colorant(below.object->color, colorant);
    dl_color_release(ink);
    if (!done) return false;
  }
  own_[at - 1] &= ~tinted;
  own_[at] |= tinted;
  return true;
}

bool Knockouts::drop_rims() {
  const std::vector<uint32_t>* same = nullptr;  // as for the plate before
  uint32_t fill = 0;
  bool rim = false;
  for (const auto& [place, takers] : takers_) {
    joined_object& below = objects_[place.first];
    if (!(same && fill == place.first && *same == takers) && !find_rim(below, takers, rim))
      return false;
    same = &takers;
    fill = place.first;
    if (rim &&
        !dl_color_slot_remove_colorant(below.object->color, kFirstPlateColorant + place.second)) {
      return false;
    }
  }
  return true;
}

// Partners are of different plates, so those that are white may as well lie below the others.
bool Knockouts::run() {
  part_white_pictures();
  for (uint32_t first = 0, end; first < objects_.size(); first = end) {
    end = end_of_partners(first);
    PlateSet shown = 0;
    for (uint32_t at = first; at < end; ++at) {
      const dl_object& object = *objects_[at].object;
      own_.push_back(plates_of(object));
      taken_.push_back(0);
      const bool may_go = object.kind != DlKind::image || end - first == 1;
      white_.push_back(may_go ? white_plates(object) : 0);
      if (at > 0 && end - first == 1 && !take_tints_below(at)) return false;
      shown |= own_[at] & ~white_[at];
      note(at, white_[at]);
    }
    for (uint32_t at = first; at < end; ++at) {
      dl_object& object = *objects_[at].object;
      const PlateSet own = own_[at];
      PlateSet white = 0;
      if (poll_due() && !poll()) return false;
      if (takes_white(at) && !find_white(at, shown | own, white)) return false;
      note(at, own & ~white_[at]);
      taken_[at] = white;
      if (!take(object, white)) return false;
    }
  }
  return drop_rims();
}

}  // namespace

bool recombine_take_knockouts(JoinedObjects& objects, const JoinedInks& inks, bool managed) {
  return Knockouts(objects, inks, managed).run();
}

}  // namespace rip
