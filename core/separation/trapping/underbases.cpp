// An underbase is a plain fill that no artwork with its ink comes near, or whatever is painted in
// such inks alone.
#include "core/separation/trapping/underbases.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <ranges>
#include <utility>
#include <vector>

#include "core/dl/display_list.h"
#include "core/dl/objects.h"
#include "core/separation/trapping/object_outlines.h"
#include "core/separation/trapping/trap_objects.h"
#include "core/separation/trapping/trap_zones.h"

namespace rip {

namespace {

pixel_box with_neighbours(const pixel_box& box) {
  constexpr int32_t kNear = 4;  // pixels
  return {box.x1 - kNear, box.y1 - kNear, box.x2 + kNear, box.y2 + kNear};
}

bool meet(const pixel_box& a, const pixel_box& b) {
  pixel_box both;
  return intersect(a, b, both);
}

// The pixels of a fill.
class Label {
 public:
  explicit Label(int64_t& patience) : patience_(patience) {}

  // False after VMerror.
  [[nodiscard]] bool make(const dl_object& object, const pixel_box& box) {
    constexpr size_t kMostRuns = 1 << 22;
    box_ = box;
    is_box_ = object.kind == DlKind::rect && !object.state->clip->shapes();
    const auto add = [&](int32_t y, int32_t x1, int32_t x2) {
      if (runs_.size() < kMostRuns) runs_.push_back({y, x1, x2});
    };
    if (!is_box_ && !for_runs_of_object(object, box, add)) return false;
    if (runs_.size() == kMostRuns) runs_.clear();
    is_simple_ = has_no_holes_or_bays();
    return true;
  }

  bool contains(const pixel_box& box) {
    if (unite(box_, box) != box_) return false;
    const auto has = [&](int32_t y) {
      const Run* run = last_run(y, box.x1);
      return run && run->x2 >= box.x2;
    };
    return is_box_ || (is_simple_ ? has(box.y1) && has(box.y2) : !find_row(box, std::not_fn(has)));
  }

  bool meets(const pixel_box& box) {
    pixel_box both;
    return intersect(box, box_, both) && (runs_.empty() || find_row(both, [&](int32_t y) {
                                            const Run* run = last_run(y, both.x2);
                                            return run && run->x2 >= both.x1;
                                          }));
  }

 private:
  struct Run {
    int32_t y, x1, x2;
  };

  // As most labels are. A box whose corners lie in one does so as a whole.
  bool has_no_holes_or_bays() const {
    bool left_returns = false, right_returns = false;
    for (size_t i = 1; i < runs_.size(); ++i) {
      const Run &last = runs_[i - 1], &run = runs_[i];
      left_returns |= run.x1 > last.x1;
      right_returns |= run.x2 < last.x2;
      if (run.y != last.y + 1 || (left_returns && run.x1 < last.x1) ||
          (right_returns && run.x2 > last.x2)) {
        return false;
      }
    }
    return true;
  }

  // Of those in a row that begin here or before; null for none.
  const Run* last_run(int32_t y, int32_t x) const {
    const auto next = std::ranges::upper_bound(
        runs_, std::pair(y, x), {}, [](const Run& run) { return std::pair(run.y, run.x1); });
    return next != runs_.begin() && next[-1].y == y ? &next[-1] : nullptr;
  }

  // True also when there is no time to look.
  template <typename Test>
  bool find_row(const pixel_box& box, Test&& test) {
    patience_ -= box.y2 - box.y1 + 1;
    if (patience_ < 0) return true;
    for (int32_t y = box.y1; y <= box.y2; ++y) {
      if (test(y)) return true;
    }
    return false;
  }

  int64_t& patience_;
  pixel_box box_ = kNoPixels;
  std::vector<Run> runs_;  // none for a box
  bool is_box_ = false, is_simple_ = false;
};

class Underbases {
  struct Users {
    std::vector<size_t> bases, others;
  };

 public:
  Underbases(std::span<trap_object> objects, std::span<const trap_ink> inks)
      : objects_(objects.subspan(1)), inks_(inks), tints_(inks.size()) {}

  bool find() {
    const trap_object* before = nullptr;
    for (const trap_object& object : objects_) {
      const dl_object& first = object.first();
      const bool alike =
          before && first.kind != DlKind::group && before->first().kind != DlKind::group &&
          before->first().color == first.color && before->first().flags == first.flags &&
          before->first().state == first.state;
      touched_.push_back(alike ? touched_.back() : inks_touched(first, inks_));
      before = &object;
    }
    uses_.resize(inks_.size());
    bases_on_.resize(objects_.size());
    // The plates of transparent inks have been kept apart from the others.
    const InkSet below = inks_that(inks_.size(), [&](size_t i) {
      return inks_[i].is_transparent() || (!inks_[i].process && is_light(i) && is_solid_layer(i));
    });
    leave_out(below);
    const auto may_lie_below = [&](size_t i) { return !inks_[i].process && !has_ink(below, i); };
    for (size_t i = 0; i < inks_.size(); ++i) {
      if (may_lie_below(i)) forget_covered(i);
    }
    for (size_t i = 0; i < inks_.size(); ++i) {
      if (may_lie_below(i)) find(i);
    }
    for (size_t i = 0; i < inks_.size(); ++i) {
      for (size_t base : uses_[i].bases) {
        if ((patience_ -= std::ssize(objects_)) < 0) return !failed_;
        if (!mark(base, i, uses_[i].others)) return false;
      }
    }
    return !failed_;
  }

 private:
  // A plate may clear the ground of each thing, and lay its ink solid over all of them in the end.
  void forget_covered(size_t ink) {
    std::vector<size_t> users, present;
    for (size_t at = 0; at < objects_.size(); ++at) {
      if (!has_ink(touched_[at], ink)) continue;
      users.push_back(at);
      if (has_ink(present_in(at), ink)) present.push_back(at);
    }
    int64_t looks = 1 << 24;
    for (size_t above : std::views::reverse(present)) {
      const trap_object& fill = objects_[above];
      if (!is_solid(fill, ink) || fill.first().state->pattern) continue;
      std::optional<Label> label;
      for (size_t at : users) {
        if (at >= above || --looks < 0) break;
        if (unite(fill.box, objects_[at].box) != fill.box || !has_ink(touched_[at], ink)) continue;
        if (!label && !label.emplace(looks).make(fill.first(), fill.box)) {
          failed_ = true;
          return;
        }
        if (label->contains(objects_[at].box) && looks >= 0) touched_[at] &= ~(InkSet{1} << ink);
      }
    }
  }

  void leave_out(InkSet inks) {
    for (size_t at = 0; inks && at < objects_.size(); ++at) {
      const bool is_layer = touched_[at] && (!(touched_[at] & ~inks) || is_layer_of(at, inks));
      objects_[at].underbase |= is_layer ? kAllInks : inks;
      bases_on_[at] |= inks;
    }
  }

  // Whether it is painted in these alone.
  bool is_layer_of(size_t at, InkSet inks) {
    if (objects_[at].is_varied()) return false;
    const InkSet present = present_in(at);
    return present && !(present & ~inks) && is_own_layer(at);
  }

  bool is_light(size_t ink) const { return inks_[ink].neutral_density <= kLightInk; }

  // As white for clear film does, which is solid wherever there is any. Artwork in white takes away
  // what lies below it, or leaves holes in the white.
  bool is_solid_layer(size_t ink) {
    const InkSet white = InkSet{1} << ink;
    bool has_any = false;
    for (size_t at = 0; at < objects_.size(); ++at) {
      if (!(touched_[at] & white)) continue;
      if (objects_[at].is_varied() || (present_in(at) == white && !is_own_layer(at))) return false;
      tints_of_object(objects_[at].first(), inks_, tints_);
      if (tints_[ink] < 1) return false;
      has_any = true;
    }
    return has_any;
  }

  bool is_solid(const trap_object& object, size_t ink) {
    const dl_object& first = object.first();
    return object.pieces.size() == 1 && first.trap_role == TrapRole::shape &&
           (first.kind == DlKind::rect || first.kind == DlKind::fill) && !first.state->pattern &&
           tints_of_object(first, inks_, tints_) && tints_[ink] > 0;
  }

  // Crop marks and patches of the ink lie beside its labels. Where there are many more, it is ink
  // like any other.
  void find(size_t ink) {
    constexpr size_t kMost = 1000;
    std::vector<size_t> users;
    for (size_t at = 0; at < objects_.size(); ++at) {
      if (!has_ink(touched_[at], ink)) continue;
      if (users.size() == kMost) return;
      users.push_back(at);
    }
    // A ground that only leaves room for the ink is none of it.
    const auto is_layer = [&](size_t user) {
      const InkSet present = present_in(user);
      return (!present || has_ink(present, ink)) && is_own_layer(user);
    };
    const auto layers = std::ranges::stable_partition(users, std::not_fn(is_layer));
    const std::span mixed(users.begin(), layers.begin());
    auto& [bases, others] = uses_[ink];
    for (size_t user : mixed) {
      const bool is_artwork = !is_light(ink) && present_in(user) == InkSet{1} << ink;
      const bool is_base =
          !is_artwork && is_solid(objects_[user], ink) && !has_others_near(user, user, mixed);
      (is_base ? bases : others).push_back(user);
    }
    const std::vector<size_t> artwork = others;
    for (size_t user : layers) {
      (has_others_near(user, user, artwork) ? others : bases).push_back(user);
    }
    for (size_t count = bases.size() + 1; bases.size() < count;) {
      count = bases.size();
      std::erase_if(bases, [&](size_t base) {
        if (!shares_objects(base, others)) return false;
        others.push_back(base);
        return true;
      });
    }
    for (size_t base : bases) bases_on_[base] |= InkSet{1} << ink;
  }

  // Whether something lies on the fill and also on another one that is no underbase. Its edges
  // would take ink from the one as they do from the other.
  bool shares_objects(size_t base, std::span<const size_t> others) {
    patience_ -= std::ssize(objects_);
    const pixel_box around = with_neighbours(objects_[base].box);
    for (size_t at = 0; at < objects_.size() && patience_ >= 0; ++at) {
      if (at != base && meet(objects_[at].box, around) && has_others_near(at, base, others))
        return true;
    }
    return patience_ < 0;
  }

  // Whether the object has any of these.
  bool has_any(size_t at, InkSet inks) {
    if (!(touched_[at] & inks)) return false;
    return present_in(at) & inks;
  }

  InkSet present_in(size_t at) {
    if (objects_[at].is_varied()) return objects_[at].inks_present(inks_);
    tints_of_object(objects_[at].first(), inks_, tints_);
    return inks_that(inks_.size(), [&](size_t i) { return tints_[i] > 0; });
  }

  // Whether it is painted in inks like white and varnish alone, and takes none away.
  bool is_own_layer(size_t user) {
    if (objects_[user].is_varied()) return false;
    const InkSet present = present_in(user);
    return !(present & process_) &&
           is_alone(user, touched_[user] & (present ? ~present : process_));
  }

  bool is_black(size_t user) {
    tints_of_object(objects_[user].first(), inks_, tints_);
    return std::ranges::any_of(trap_zones(), [&](const trap_zone& zone) {
      for (size_t i = 0; i < inks_.size(); ++i) {
        if (inks_[i].is_black(tints_[i], zone.settings.record)) return true;
      }
      return false;
    });
  }

  // What is joined may have white of other plates, from what lies below them. It changes nothing.
  bool is_alone(size_t user, InkSet others) {
    if (!others) return true;
    if (has_any(user, others) || (patience_ -= std::ssize(objects_)) < 0) return false;
    const pixel_box& box = objects_[user].box;
    for (size_t at = user + 1; others && at < objects_.size(); ++at) {
      if ((touched_[at] & others) && covers(objects_[at], box)) others &= ~touched_[at];
    }
    for (size_t at = user; others && at-- > 0;) {
      if (!(touched_[at] & others) || !meet(objects_[at].box, box)) continue;
      if (has_any(at, others)) return false;
      if (covers(objects_[at], box)) others &= ~touched_[at];
    }
    return true;
  }

  // Nothing below the object shows in the box.
  bool covers(const trap_object& object, const pixel_box& box) {
    if (object.pieces.size() > 1 || object.first().state->pattern ||
        unite(object.box, box) != object.box || failed_) {
      return false;
    }
    patience_ -= 64 * int64_t(box.y2 - box.y1 + 1);
    Label label(patience_);
    failed_ = patience_ >= 0 && !label.make(object.first(), box);
    return patience_ >= 0 && !failed_ && label.contains(box);
  }

  // Whether users of the ink other than this one lie by an object.
  bool has_others_near(size_t at, size_t user, std::span<const size_t> users) {
    patience_ -= std::ssize(users);
    const pixel_box around = with_neighbours(objects_[at].box);
    return patience_ < 0 || std::ranges::any_of(users, [&](size_t other) {
             return other != user && meet(objects_[other].box, around);
           });
  }

  // What runs over the edge of a fill in this ink alone has no trap there. In other inks the fill
  // may have some with those around it, in which all its inks take part.
  bool mark(size_t user, size_t ink, std::span<const size_t> others) {
    const trap_object& fill = objects_[user];
    const pixel_box around = with_neighbours(fill.box);
    const bool alone = is_alone(user, touched_[user] & ~bases_on_[user]);
    const bool under_black = !alone && is_black(user);
    if (under_black && tints_[ink] < 1) return true;
    Label label(patience_);
    const bool has_area = is_solid(fill, ink);
    if (has_area && !label.make(fill.first(), fill.box)) return false;
    std::vector<size_t> found;
    for (size_t at = 0; at < objects_.size(); ++at) {
      if (at == user || !meet(objects_[at].box, around)) continue;
      if ((has_area && label.contains(objects_[at].box)) ||
          (alone && !has_others_near(at, user, others))) {
        found.push_back(at);
      } else if (!alone && has_any(at, kAllInks) &&
                 label.meets(with_neighbours(objects_[at].box))) {
        return true;
      }
    }
    const auto inks_of = under_black ? &trap_object::solid_below : &trap_object::underbase;
    for (size_t at : found) objects_[at].*inks_of |= InkSet{1} << ink;
    // Under black the ink stays back from the edge like any other.
    if (!under_black) objects_[user].underbase |= alone ? kAllInks : InkSet{1} << ink;
    return true;
  }

  std::span<trap_object> objects_;
  std::span<const trap_ink> inks_;
  const InkSet process_ = inks_that(inks_.size(), [&](size_t i) { return inks_[i].process; });
  std::vector<InkSet> touched_;  // by each object
  std::vector<Users> uses_;      // of each ink
  // For each object. White and varnish of one shape are one fill.
  std::vector<InkSet> bases_on_;
  std::vector<float> tints_;
  int64_t patience_ = 1 << 27;  // for comparing boxes
  bool failed_ = false;         // after VMerror
};

}  // namespace

bool find_underbases(std::span<trap_object> objects, std::span<const trap_ink> inks) {
  return !dl_page.has_joined_plates || inks.size() > 64 || Underbases(objects, inks).find();
}

}  // namespace rip
