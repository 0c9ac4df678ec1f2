// A trap is divided where a veil ends.
#include "plugins/trapper/trapping/veils.h"

#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/open_edge.h"
#include "plugins/trapper/trapping/spread_stroke.h"

namespace rip::plugin::trapper {
namespace {

// So much of an ink lies between the pair, and the trap has more. The upper keeps its own inks.
bool has_too_much(RipColour upper, int32_t separation, std::optional<float> between) {
  const float tint = ve().spread_colour->values()[separation];
  return between && tint > *between && tint > upper.value(separation).value_or(0);
}

bool take_inks(RipColour upper, RipColour veil) {
  bool has_less = false;
  for (int32_t i = 0; i < separation_count(); i++) {
    const std::optional<float> tint = veil.value(i);
    if (!has_too_much(upper, i, tint)) continue;
    veSetSpreadValue(*ve().spread_colour, i, std::max(*tint, upper.value(i).value_or(0)));
    has_less = true;
  }
  return has_less;
}

void stroke_under(std::span<VePrim* const> veils, PathRef edge, RipColour upper, double line_width,
                  VeVp& viewport) {
  const std::span tints(ve().spread_colour->values(), size_t(separation_count()));
  for (; !veils.empty(); veils = veils.subspan(1)) {
    const Vec<float> whole(tints.begin(), tints.end());
    if (!take_inks(upper, RipColour::of(*veils.front()))) continue;
    VeEdge open(edge);
    open.hide_under(veGrid(viewport).area_of(*veils.front()), VeEdge::Sides::both);
    const PathRef hidden = open.hidden();
    if (!hidden->empty()) stroke_under(veils.subspan(1), hidden, upper, line_width, viewport);
    std::ranges::copy(whole, tints.begin());
    edge = open.rest();
    if (edge->empty()) return;
  }
  veStrokeClippedSpreadPath(edge, *ve().spread_colour, line_width);
}

}  // namespace

void veStrokeBesideVeils(const VeSpreadInfo& pair, const PathRef& edge, double line_width,
                         VeVp& viewport) {
  const RipColour upper = RipColour::of(pair.upper());
  VePageGrid& grid = veGrid(viewport);
  bool may_have_veils = false;
  for (int32_t i = 0; i < separation_count(); i++) {
    may_have_veils = may_have_veils || has_too_much(upper, i, grid.least_overprinted(i));
  }
  Vec<VePrim*> veils;
  // Looking for them costs as much as the stroke.
  if (may_have_veils) {
    veils = grid.near(edge, 0);
    std::erase_if(veils, [&](VePrim* prim) {
      return !veIsAbove(*prim, pair.lower(), viewport) ||
             !veIsAbove(pair.upper(), *prim, viewport) || !RipColour::of(*prim).overprints();
    });
  }
  stroke_under(veils, edge, upper, line_width, viewport);
}

}  // namespace rip::plugin::trapper
