// One looks at places along the outline that show, and from there across.
#include "plugins/trapper/trapping/seen_width.h"

#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/rip_queries.h"
#include "plugins/trapper/trapping/obstructors.h"

namespace rip::plugin::trapper {
namespace {

class WidthSeer {
 public:
  WidthSeer(VePrim& prim, double enough, VeVp& viewport)
      : prim_(prim), enough_(enough), grid_(veGrid(viewport)) {}

  // A filled shape is a contour if its colour shows only as a band of even width round others that
  // lie within it. Any other is no line.
  VeSeenWidth see_filled() {
    if (RipColour::of(prim_).is_black() || !may_be_contour()) return {};
    const Vec<Place> places = places_along(prim_, kLooks);
    Vec<VePrim*> within;
    size_t round_others = 0;
    for (const Place& place : places) {
      const std::optional<Band> band = band_at(place);
      if (!band) continue;
      if (band->width > enough_) return {};
      widths_.push_back(band->width);
      VePrim* const sides[] = {grid_.shown_at(band->from), grid_.shown_at(band->to)};
      if (sides[0] == sides[1]) continue;  // a ring on its ground is a shape like others
      const auto is_other = [&](VePrim* shape, GPS_point p) {
        return shape && is_within(*shape) && !veLookAlike(*shape, prim_) && surrounds(p);
      };
      const bool is_from = is_other(sides[0], band->from), is_to = is_other(sides[1], band->to);
      if (is_from) within.push_back(sides[0]);
      if (is_to) within.push_back(sides[1]);
      round_others += is_from || is_to;
    }
    if (10 * widths_.size() <= 4 * places.size() || 10 * round_others < 6 * widths_.size())
      return {};
    std::ranges::sort(widths_);
    const double width = share(0.5), widest = 2.5 * width + 2 * rip_pixel();
    if (!is_even() || widths_.back() > widest) return {};
    // It may go on between the others, or in gaps of theirs.
    std::ranges::sort(within);
    within.erase(std::ranges::unique(within).begin(), within.end());
    for (VePrim* shape : within) {
      for (const Place& place : places_along(*shape, kLooks)) {
        const std::optional<Band> band = band_at(place);
        if (band && band->width > widest) return {};
      }
    }
    return {width};
  }

  VeSeenWidth see_stroked() {
    constexpr size_t kFewLooks = 8;
    size_t as_stroked = 0, looks = 0;
    for (const auto& [p, in] : places_along(prim_, kFewLooks)) {
      if (!is_edge(p, in)) continue;
      looks++;
      as_stroked += is_as_stroked(p, in);
    }
    if (looks > 0 && 4 * as_stroked >= 3 * looks) return {own_};  // as nearly all lines are

    looks = 0;
    size_t round_others = 0;
    for (const auto& [p, in] : places_along(prim_, kLooks)) {
      looks++;
      if (!is_edge(p, in)) continue;
      const double width = widths_.emplace_back(width_from(p, in));
      round_others +=
          width < enough_ && ((has_another_on_it(p, in) && shows(p + in * (own_ - width / 2))) ||
                              surrounds(p + in * (width + rip_pixel())));
    }
    if (widths_.empty()) return {own_};
    std::ranges::sort(widths_);
    // Others may cut up a line, too: it has the whole trap, so that no paper shows. The fill may
    // hide the inner side of a contour.
    const bool is_contour =
        10 * widths_.size() > 4 * looks && 5 * round_others > 2 * widths_.size() && is_even();
    // Under black, traps from both sides may meet.
    if (is_contour && share(0.8) < own_)
      return {RipColour::of(prim_).is_black() ? own_ : share(0.5)};
    // A grid that lies along coloured rows has lines all the same, and so has a chart whose axis
    // goes on beside its bars.
    const size_t lines = size_t(std::ranges::count(widths_, own_));
    const bool is_part = 20 * lines <= widths_.size() && share(0.2) > 1.5 * own_ + 2 * rip_pixel();
    return is_part ? VeSeenWidth{share(0.2), text_} : VeSeenWidth{own_};
  }

 private:
  static constexpr double kRounding = 2;  // pixels
  static constexpr size_t kLooks = 40;

  struct Place {
    GPS_point at, in;  // with the way across the shape
  };

  // Once they are sorted.
  double share(double part) const { return widths_[size_t(double(widths_.size()) * part)]; }
  bool is_even() const { return share(0.8) < 1.5 * share(0.2) + 2 * rip_pixel(); }

  // Lines that lie close together are lines all the same.
  bool shows(GPS_point p) {
    VePrim* seen = grid_.shown_at(p);
    if (seen == &prim_) return true;
    if (!seen || (own_ > 0 && seen->has_object_width()) || !veLookAlike(*seen, prim_)) return false;
    if (vePrimText(*seen)) text_ = seen;
    return true;
  }

  // Where its colour shows on this side alone; the lines of one stroke may cross or join.
  bool is_edge(GPS_point p, GPS_point in) {
    return shows(p + in * rip_pixel()) && !shows(p - in * rip_pixel()) &&
           grid_.shown_at(p + in * (own_ + kRounding * rip_pixel())) != &prim_;
  }
  bool is_as_stroked(GPS_point p, GPS_point in) {
    const double rounding = kRounding * rip_pixel();
    return shows(p + in * std::max(own_ - rounding, own_ / 2)) &&
           !shows(p + in * (own_ + rounding)) && !has_another_on_it(p, in);
  }
  // In the middle, such as the narrower line of a road on a map. A fine one leaves two lines.
  bool has_another_on_it(GPS_point p, GPS_point in) {
    const VePrim* seen = grid_.shown_at(p + in * (own_ / 3));
    return seen && seen != &prim_ && !veLookAlike(*seen, prim_);
  }

  double width_from(GPS_point p, GPS_point in) {
    if (own_ > 0 && is_as_stroked(p, in)) return own_;
    constexpr int kSteps = 8, kHalves = 4;
    double shown = 0, ended = 0;
    for (int i = 1; i <= kSteps && ended == 0; i++) {
      const double at = enough_ * i / kSteps;
      (shows(p + in * at) ? shown : ended) = at;
    }
    if (ended == 0) return HUGE_VAL;
    for (int i = 0; i < kHalves; i++) {
      const double middle = (shown + ended) / 2;
      (shows(p + in * middle) ? shown : ended) = middle;
    }
    return (shown + ended) / 2;
  }

  bool is_within(VePrim& other) {
    return &other != &prim_ && veClipCPrim(prim_).grown(rip_pixel()).contains(veClipCPrim(other));
  }

  // Nearly all shapes have no other within them so near their left side, which is soon found.
  bool may_be_contour() {
    GPS_box side = veClipCPrim(prim_);
    side.x1 = std::min(side.x1, side.x0 + 2 * enough_);
    return std::ranges::any_of(grid_.near(side), [&](VePrim* other) { return is_within(*other); });
  }

  struct Band {
    double width;
    GPS_point from, to;  // just beside it
  };

  // Where its colour shows on one side of that place.
  std::optional<Band> band_at(const Place& place) {
    const auto& [p, in] = place;
    const bool is_inside = shows(p + in * rip_pixel());
    if (is_inside == shows(p - in * rip_pixel())) return {};
    const GPS_point ahead = is_inside ? in : -in, aside = turned_left(ahead);
    const GPS_point left = (ahead + aside) * std::sqrt(0.5),
                    right = (ahead - aside) * std::sqrt(0.5);
    const double straight = width_from(p, ahead);
    // Near a corner that goes along the band.
    const double width = std::min({straight, width_from(p, left), width_from(p, right)});
    return Band{width, p - ahead * rip_pixel(),
                p + ahead * (std::min(straight, enough_) + rip_pixel())};
  }

  // Whether its outline lies on all sides of that place; that of a stroke must show there.
  bool surrounds(GPS_point p) {
    bool left = false, right = false, below = false, above = false;
    const auto look = [&](bool& side, GPS_point way) {
      const GPS_point beside = way * (kRounding * rip_pixel() / length(way));
      side = side || own_ == 0 || shows(p + way - beside) || shows(p + way + beside);
    };
    for (const VeLine& line : grid_.area_of(prim_).outline().lines) {
      const GPS_point from = line.from - p, to = line.to - p;
      if ((from.y < 0) != (to.y < 0)) {
        const double x = from.x - from.y * (to.x - from.x) / (to.y - from.y);
        if (x != 0) look(x < 0 ? left : right, {x, 0});
      }
      if ((from.x < 0) != (to.x < 0)) {
        const double y = from.y - from.x * (to.y - from.y) / (to.x - from.x);
        if (y != 0) look(y < 0 ? below : above, {0, y});
      }
    }
    return left && right && below && above;
  }

  // So many along the outline of a shape.
  Vec<Place> places_along(VePrim& shape, size_t number) {
    const VeArea& area = grid_.area_of(shape);
    Vec<Place> places;
    double all = 0, past = 0;
    for (const VeLine& line : area.outline().lines) all += length(line.to - line.from);
    const double stride = all / double(number);
    double next = stride / 2;
    for (const VeLine& line : area.outline().lines) {
      const double size = length(line.to - line.from);
      for (; next < past + size; next += stride) {
        const GPS_point p = between(line.from, line.to, (next - past) / size),
                        side = turned_left(line.to - line.from) * (1 / size);
        const bool on_left = area.contains(p + side * rip_pixel());
        if (on_left != area.contains(p - side * rip_pixel()))
          places.push_back({p, on_left ? side : -side});
      }
      past += size;
    }
    return places;
  }

  VePrim& prim_;
  const double own_ = prim_.stroke_width;
  const double enough_;
  VePageGrid& grid_;
  Vec<double> widths_;
  VePrim* text_ = nullptr;
};

}  // namespace

const VeSeenWidth& veSeeWidth(VePrim& prim, double enough, VeVp& viewport) {
  const auto [known, is_new] = viewport.seen_widths.try_emplace(&prim);
  if (is_new) {
    WidthSeer seer(prim, enough, viewport);
    known->second = prim.has_object_width() ? seer.see_stroked() : seer.see_filled();
  }
  return known->second;
}

}  // namespace rip::plugin::trapper
