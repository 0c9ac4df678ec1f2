// One looks at places along the outline that show, and from there across.
#include "plugins/trapper/trapping/seen_width.h"

#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/rip_queries.h"
#include "plugins/trapper/trapping/obstructors.h"

namespace rip::plugin::trapper {
namespace {

class WidthSeer {
 public:
  WidthSeer(VePrim& prim, double enough, VeVp& viewport)
      : prim_(prim), enough_(enough), grid_(veGrid(viewport)) {}

  VeSeenWidth see() {
    constexpr size_t kFewLooks = 8, kLooks = 40;
    size_t as_stroked = 0, looks = 0;
    veLookAlong(grid_.area_of(prim_), kFewLooks, [&](GPS_point p, GPS_point in) {
      if (!is_edge(p, in)) return;
      looks++;
      as_stroked += is_as_stroked(p, in);
    });
    if (looks > 0 && 4 * as_stroked >= 3 * looks) return {own_};  // as nearly all lines are

    looks = 0;
    size_t round_others = 0, merged = 0;
    veLookAlong(grid_.area_of(prim_), kLooks, [&](GPS_point p, GPS_point in) {
      looks++;
      if (!is_edge(p, in)) {
        merged += shows(p + in * rip_pixel()) && shows(p - in * rip_pixel());
        return;
      }
      const double width = widths_.emplace_back(width_from(p, in));
      round_others += width < enough_ && surrounds(p + in * (width + rip_pixel()));
    });
    // A halo in the colour of its ground is no more than that.
    if (widths_.empty()) return 4 * merged > looks ? VeSeenWidth{} : VeSeenWidth{own_};
    std::ranges::sort(widths_);
    const auto share = [&](double part) { return widths_[size_t(double(widths_.size()) * part)]; };
    // Others may cut up a line, too: it has the whole trap, so that no paper shows. The fill may
    // hide the inner side of a contour, and a road that of its casing.
    const bool is_casing = 3 * share(0.8) < own_;
    const bool is_contour = 10 * widths_.size() > 4 * looks &&
                            (is_casing || 5 * round_others > 2 * widths_.size()) &&
                            share(0.8) < 1.5 * share(0.2) + 2 * rip_pixel();
    // Under black, traps from both sides may meet.
    if (is_contour && share(0.8) < own_)
      return {RipColour::of(prim_).is_black() ? own_ : share(0.5), nullptr, is_casing};
    if (!text_ && fill_ && runs_round(*fill_)) return {share(0.5)};
    // A grid that lies along coloured rows has lines all the same, and so has a chart whose axis
    // goes on beside its bars. But there are tips, too.
    const size_t lines = size_t(std::ranges::count(widths_, own_));
    const bool is_part = 8 * lines <= widths_.size() && share(0.2) > 1.5 * own_ + 2 * rip_pixel();
    return is_part ? VeSeenWidth{share(0.2), text_} : VeSeenWidth{own_};
  }

 private:
  static constexpr double kRounding = 2;  // pixels

  // Lines that lie close together are lines all the same.
  bool shows(GPS_point p) {
    VePrim* seen = grid_.shown_at(p);
    if (seen == &prim_) return true;
    if (!seen || seen->has_object_width() || !veLookAlike(*seen, prim_)) return false;
    (vePrimText(*seen) ? text_ : fill_) = seen;
    return true;
  }

  // As the outline of a shape that is filled and stroked in one colour does.
  bool runs_round(VePrim& fill) {
    constexpr size_t kLooks = 40;
    const VeArea& area = grid_.area_of(fill);
    size_t looks = 0, on_edge = 0;
    veLookAlong(grid_.area_of(prim_), kLooks, [&](GPS_point p, GPS_point in) {
      const GPS_point middle = p + in * (own_ / 2), aside = in * (kRounding * rip_pixel());
      looks++;
      on_edge += area.contains(middle - aside) != area.contains(middle + aside);
    });
    return 4 * on_edge > 3 * looks;
  }

  // Where its colour shows on this side alone; the lines of one stroke may cross or join.
  bool is_edge(GPS_point p, GPS_point in) {
    return shows(p + in * rip_pixel()) && !shows(p - in * rip_pixel()) &&
           grid_.shown_at(p + in * (own_ + kRounding * rip_pixel())) != &prim_;
  }
  bool is_as_stroked(GPS_point p, GPS_point in) {
    const double rounding = kRounding * rip_pixel();
    return shows(p + in * std::max(own_ - rounding, own_ / 2)) && shows(p + in * (own_ / 2)) &&
           !shows(p + in * (own_ + rounding));
  }

  double width_from(GPS_point p, GPS_point in) {
    if (is_as_stroked(p, in)) return own_;
    const auto [shown, ended] = veFindEnd(enough_, [&](double at) { return shows(p + in * at); });
    return (shown + ended) / 2;
  }

  // Whether its colour shows along its outline on all sides of that place.
  bool surrounds(GPS_point p) {
    bool left = false, right = false, below = false, above = false;
    const auto look = [&](bool& side, GPS_point way) {
      const GPS_point beside = way * (kRounding * rip_pixel() / length(way));
      side = side || shows(p + way - beside) || shows(p + way + beside);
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

  VePrim& prim_;
  const double own_ = prim_.stroke_width;
  const double enough_;
  VePageGrid& grid_;
  Vec<double> widths_;
  VePrim* text_ = nullptr;  // of its colour, as the other
  VePrim* fill_ = nullptr;
};

}  // namespace

const VeSeenWidth& veSeeWidth(VePrim& prim, double enough, VeVp& viewport) {
  const auto [known, is_new] = viewport.seen_widths.try_emplace(&prim);
  if (is_new) known->second = WidthSeer(prim, enough, viewport).see();
  return known->second;
}

}  // namespace rip::plugin::trapper
