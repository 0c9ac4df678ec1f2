// A trap is divided where a veil ends.
#include "plugins/trapper/trapping/veils.h"

#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/open_edge.h"
#include "plugins/trapper/trapping/spread_stroke.h"

namespace rip::plugin::trapper {
namespace {

using Tints = Vec<float>;

// So much of an ink lies between the pair, and the trap has more. The upper keeps its own inks.
bool has_too_much(RipColour upper, int32_t separation, float tint, std::optional<float> between) {
  return between && tint > *between && tint > upper.value(separation).value_or(0);
}

Tints tints_under(RipColour veil, RipColour upper, Tints tints) {
  for (int32_t i = 0; i < separation_count(); i++) {
    const std::optional<float> between = veil.value(i);
    float& tint = tints[size_t(i)];
    if (has_too_much(upper, i, tint, between)) {
      tint = std::max(*between, upper.value(i).value_or(0));
    }
  }
  return tints;
}

// What overprints between a pair, by the tints that a trap has left beside it. In which order they
// lie makes no difference, and a line across a pattern is divided once and not at every letter.
using Veils = Map<Tints, Vec<VePrim*>>;

// Adds the parts of an edge to those that have the same tints.
void divide_under(Veils::const_iterator veil, Veils::const_iterator end, PathRef edge,
                  const Tints& tints, VeVp& viewport, Map<Tints, PathRef>& parts) {
  while (veil != end) {
    const auto& [tints_left, prims] = *veil++;
    Tints less = tints;
    for (size_t i = 0; i < less.size(); i++) less[i] = std::min(less[i], tints_left[i]);
    if (less == tints) continue;
    VeEdge open(edge);
    for (VePrim* prim : prims) {
      open.hide_under(veGrid(viewport).area_of(*prim), VeEdge::Sides::both);
    }
    const PathRef hidden = open.hidden();
    if (!hidden->empty()) divide_under(veil, end, hidden, less, viewport, parts);
    edge = open.rest();
    if (edge->empty()) return;
  }
  PathRef& part = parts[tints];
  if (!part) part = GPS_new_path();
  part->append(*edge);
}

}  // namespace

void veStrokeBesideVeils(const VeSpreadInfo& pair, const PathRef& edge, double line_width,
                         VeVp& viewport) {
  const RipColour upper = RipColour::of(pair.upper());
  const std::span tints(ve().spread_colour->values(), size_t(separation_count()));
  const Tints whole(tints.begin(), tints.end());
  VePageGrid& grid = veGrid(viewport);
  bool may_have_veils = false;
  for (int32_t i = 0; i < separation_count(); i++) {
    may_have_veils =
        may_have_veils || has_too_much(upper, i, whole[size_t(i)], grid.least_overprinted(i));
  }
  // Looking for them costs as much as the stroke.
  if (!may_have_veils) return veStrokeClippedSpreadPath(edge, *ve().spread_colour, line_width);
  Map<Tints, PathRef> parts;
  // One by one, for the edge may be that of a whole page of type.
  veForEachChain(edge, [&](const PathRef& chain) {
    Veils veils;
    for (VePrim* prim : grid.near(chain, 0)) {
      const RipColour colour = RipColour::of(*prim);
      if (veIsAbove(*prim, pair.lower(), viewport) && veIsAbove(pair.upper(), *prim, viewport) &&
          colour.overprints()) {
        veils[tints_under(colour, upper, whole)].push_back(prim);
      }
    }
    divide_under(veils.begin(), veils.end(), chain, whole, viewport, parts);
  });
  for (const auto& [part_tints, part] : parts) {
    std::ranges::copy(part_tints, tints.begin());
    veStrokeClippedSpreadPath(part, *ve().spread_colour, line_width);
  }
  std::ranges::copy(whole, tints.begin());
}

}  // namespace rip::plugin::trapper
