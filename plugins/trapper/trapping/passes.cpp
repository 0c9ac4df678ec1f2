// The two passes over a primitive's neighbours.
#include "plugins/trapper/trapping/passes.h"

#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/crop.h"
#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/bands.h"
#include "plugins/trapper/trapping/borders.h"
#include "plugins/trapper/trapping/image_rules.h"
#include "plugins/trapper/trapping/obstructors.h"
#include "plugins/trapper/trapping/open_edge.h"
#include "plugins/trapper/trapping/real_choke.h"
#include "plugins/trapper/trapping/spread_path.h"
#include "plugins/trapper/trapping/spread_stroke.h"
#include "plugins/trapper/trapping/twins.h"
#include "plugins/trapper/trapping/veils.h"

namespace rip::plugin::trapper {
namespace {

// A piece whose colour is decided when it is painted.
struct CarriedTrap {
  VePrim *spreader, *receiver;
  VeTwinTrap piece;
};

// The traps that primitives below have left to this one.
struct VeRefZone : VeZone {
  static constexpr VeZoneId kId = kRefZone;
  VeRefZone() : VeZone(kId) {}

  Map<int32_t, VePrim*> receivers;  // of its centre-line traps, by z-order
  Vec<CarriedTrap> carried;         // as a twin
};

void veAddPrimRef(VePrim& spreader, VePrim& receiver) {
  veFindOrAddZone<VeRefZone>(spreader).receivers[receiver.z_order] = &receiver;
}

GPS_box clip_box(const PathRef& edge, double line_width) {
  return edge->box().grown(line_width / 2 + 2);
}

// The newest clip is drawn first, and those below it only where it has left something. That should
// be the line of a hatching, not the coast around it.
bool clip_to_receiver(VePrim& receiver, const GPS_box& box) {
  return veSetCropClipping(receiver, box) && veClipToPath(VeGetPrimPath({&receiver}), box);
}

// A later object that an image spreads into shows the image under its edge, and no traps of what
// lies between, such as those of its shadow. Finding that decides other pairs, and there is one
// colour for all.
bool clip_beside_later_chokes(VePrim& receiver, const GPS_box& box, VeVp& viewport) {
  if (!ve().has_indeterminate_prims || receiver.real_choked == false) return true;
  SpreadColor& colour = *ve().spread_colour;
  const std::span tints(colour.values(), size_t(separation_count()));
  const Vec<float> kept(tints.begin(), tints.end());
  const int32_t overprint = colour.overprint;
  const VeOutline rest = vePrimIsRealChoked(receiver, viewport)
                             ? veGetPrimPathMinusLaterChokes(receiver, viewport)
                             : VeOutline();
  std::ranges::copy(kept, tints.begin());
  colour.overprint = overprint;
  return !rest.path || veClipToPath(rest, box);
}

// Each leaves some parts of an edge thinner.
constexpr decltype(&veDivideByBands) kDivisions[] = {veDivideByThinParts, veDivideByBands,
                                                     veDivideByIslands,   veDivideByGaps,
                                                     veDivideByShadows,   veDivideByStrips};

void stroke_in_parts(const VeSpreadInfo& info, const PathRef& edge, double line_width,
                     double overlap, VeVp& viewport) {
  Vec<std::pair<double, PathRef>> parts = {{line_width, edge}};
  for (const auto divide : kDivisions) {
    for (const auto& [width, part] : std::exchange(parts, {})) {
      for (const auto& finer : divide(info, part, width, viewport)) parts.push_back(finer);
    }
  }
  for (const auto& [width, part] : parts)
    veStrokeBesideVeils(info, part, width + overlap, viewport);
}

void stroke_own_trap(const VeSpreadInfo& info, const PathRef& edge, double line_width,
                     VeVp& viewport) {
  const GPS_saved_state saved;
  const bool stays_inside = !info.centre_line || info.from_image_side;
  const GPS_box box = clip_box(edge, line_width);
  if (stays_inside && (!clip_to_receiver(info.receiver, box) ||
                       !clip_beside_later_chokes(info.receiver, box, viewport))) {
    return;
  }
  // A little more than a choke has cut, so that no thread opens between the two; over the object
  // itself its own inks do not show.
  const double overlap = info.from_image_side ? rip_pixel() : 0;
  stroke_in_parts(info, edge, line_width, overlap, viewport);
}

// Where the image ends under the object, and no other one goes on there.
PathRef end_of_images(const VeSpreadInfo& info, const GPS_box& box, VeVp& viewport) {
  const PathRef hidden = veGetHiddenEdge(info, box);
  if (hidden->empty()) return hidden;
  VeEdge end(hidden);
  for (const VeOutline& image :
       veImagesBesideHidden(info, hidden->box().grown(3 * rip_pixel()), viewport)) {
    VeArea area;
    area.assign({&image, 1});
    end.hide_unless(VeEdge::Covers::nothing, area, VeEdge::Sides::right, rip_pixel());
    if (end.is_hidden()) return GPS_new_path();
  }
  return end.rest();
}

// Those that run along the edge, though others may lie across both. Where a line crosses the end of
// an image, it would get a blob; there a wider stroke has more of that end.
PathRef ends_along(const PathRef& edge, const PathRef& ends, const VeOutline& near_edge,
                   double line_width) {
  constexpr double kLong = 3, kWider = 1.5, kSame = 1.25;
  const VeOutline around = {ve_stroke_outline(edge, kWider * line_width)};
  const auto length_in = [](const VeOutline& stroke, const PathRef& end) {
    VeArea area;
    area.assign({&stroke, 1});
    VeEdge parts(end);
    parts.hide_under(area, VeEdge::Sides::both);
    return parts.hidden_length();
  };
  PathRef along = GPS_new_path();
  veForEachChain(ends, [&](const PathRef& end) {
    const double size = length_in(near_edge, end);
    if (size >= kLong * line_width && length_in(around, end) <= kSame * size) {
      along.make_private().append(*end);
    }
  });
  return along;
}

// As pen lines are, which would be twice as bold beside a blend, and thin beside a flat colour.
bool is_thin(VePrim& prim, double line_width, VeVp& viewport) {
  constexpr double kThin = 3;  // strokes of that width
  const PathRef path = veGetClippedPrimPath({&prim}, viewport).path;
  return veWidthOfBox(std::abs(veSignedArea(path)), veLength(path)) < kThin * line_width;
}

// An image that ends under the object has too little there to show in a choke, and one beside it
// has nothing. The object spreads over it by what is missing.
void make_up_for_choke(const VeSpreadInfo& info, const PathRef& edge, double line_width,
                       VeVp& viewport) {
  if (veGoesOnAround(info.spreader, viewport) || is_thin(info.receiver, line_width, viewport))
    return;
  const GPS_box box = clip_box(edge, line_width);
  const PathRef ends = end_of_images(info, box, viewport);
  if (ends->empty()) return;
  const VeOutline near_edge = {ve_stroke_outline(edge, line_width)};
  const PathRef end = ends_along(edge, ends, near_edge, line_width);
  if (end->empty()) return;
  const GPS_saved_state saved;
  if (veClipToPath(near_edge, box) && clip_to_receiver(info.spreader, box)) {
    veStrokeClippedSpreadPath(end, *info.colour, line_width);
  }
}

void stroke_on_twin(const VeTwinTrap& piece, const VeSpreadInfo& info, VeVp& viewport) {
  const GPS_saved_state saved;
  const GPS_box box = clip_box(piece.edge, piece.line_width);
  if (piece.shows.path ? veClipToPath(piece.shows, box) : clip_to_receiver(*piece.prim, box)) {
    stroke_in_parts(info, piece.edge, piece.line_width, 0, viewport);
  }
}

// Those of one colour and width in one stroke: a line may cross hundreds of others.
void stroke_carried(std::span<const CarriedTrap> traps, const VeView& view) {
  for (auto first = traps.begin(); first != traps.end();) {
    const VeSpreadInfo info =
        VePrimsShouldSpreadAgainst(*first->spreader, *first->receiver, view.viewport);
    VeTwinTrap trap = first->piece;
    const auto is_like_first = [&](const CarriedTrap& other) {
      return other.piece.prim == trap.prim && !other.piece.shows.path &&
             other.piece.line_width == trap.line_width &&
             RipColour::of(*other.spreader).has_same_tints(info.spreader_colour) &&
             RipColour::of(*other.receiver).has_same_tints(info.receiver_colour);
    };
    while (++first != traps.end() && is_like_first(*first))
      trap.edge.make_private().append(*first->piece.edge);
    if (info && !info.from_image_side) stroke_on_twin(trap, info, view.viewport);
  }
}

VeTrapCourse course_of(const VeSpreadInfo& info, double line_width, VeVp& viewport) {
  const VeFineFlatness fine;
  if (info.from_image_side) return {veGetChokeEdge(info, viewport)};
  const PathRef edge = FullGetStrokeSpreadPath(info, line_width, viewport);
  return edge->empty() ? VeTrapCourse{edge} : veFollowIntoTwins(info, edge, viewport);
}

void veDoFullSimulSpread(const VeSpreadInfo& info, const VeView& view) {
  const double line_width = veSpreadLineWidth(info);
  if (!(line_width > 0)) return;
  const Setting on_page(gstate().ctm, view.matrix * gstate().ctm);
  const VeTrapCourse course = course_of(info, line_width, view.viewport);
  if (course.edge->empty()) return;
  if (info) stroke_own_trap(info, course.edge, line_width, view.viewport);
  if (info.from_image_side) make_up_for_choke(info, course.edge, line_width, view.viewport);
  Vec<CarriedTrap> others;
  const VePrim& at_hand =
      info.centre_line && info.spreader_is_above ? info.spreader : info.receiver;
  for (const VeTwinTrap& piece : course.below) {
    if (piece.is_twin) {
      // What has been painted since, such as a scan, hides it.
      tell_rip(callbacks().trapcb_select_object, piece.prim->object);
      stroke_on_twin(piece, info, view.viewport);
      tell_rip(callbacks().trapcb_select_object, at_hand.object);
    } else {
      others.push_back({&info.spreader, piece.prim, piece});
    }
  }
  for (const VeTwinTrap& piece : course.above) {
    Vec<CarriedTrap>& carried = veFindOrAddZone<VeRefZone>(*piece.prim).carried;
    carried.push_back({&info.spreader, piece.is_twin ? &info.receiver : piece.prim, piece});
    if (info.centre_line && !piece.is_twin) carried.push_back({&info.receiver, piece.prim, piece});
  }
  stroke_carried(others, view);  // last, for its decisions replace `info.colour`
}

void render_carried_traps(VePrim& twin, const VeView& view) {
  VeRefZone* references = veFindZone<VeRefZone>(twin);
  if (!references) return;
  const Setting on_page(gstate().ctm, view.matrix * gstate().ctm);
  stroke_carried(std::exchange(references->carried, {}), view);
}

// `near` are the neighbours of the receiver.
void TrySpreading(VePrim& spreader, VePrim& receiver, std::span<VePrim* const> near,
                  const VeView& view) {
  const VeSpreadInfo info = VePrimsShouldSpreadAgainst(spreader, receiver, view.viewport);
  if (info.reason == SpreadReason::colours_need_no_trap && !veHasOtherColours(info, near)) return;
  if (!info && info.reason != SpreadReason::colours_need_no_trap) return;
  if (info.centre_line && info.spreader_is_above) return veAddPrimRef(spreader, receiver);
  veDoFullSimulSpread(info, view);
}

void RenderSecondPass(VePrim& spreader, const VeView& view) {
  VeRefZone* references = veFindZone<VeRefZone>(spreader);
  if (!references) return;
  for (const auto& [z_order, receiver] : std::exchange(references->receivers, {})) {
    poll_host();
    const VeSpreadInfo info = VePrimsShouldSpreadAgainst(spreader, *receiver, view.viewport);
    if (info && info.centre_line) veDoFullSimulSpread(info, view);
  }
}

void render_border(const VeBorder& border, const VeView& view) {
  const VeSpreadInfo info =
      VePrimsShouldSpreadAgainst(*border.spreader, *border.receiver, view.viewport);
  const Setting on_page(gstate().ctm, view.matrix * gstate().ctm);
  const double line_width = veSpreadLineWidth(info);
  if (border.place == VeBorder::beside) {
    return stroke_own_trap(info, border.edge, line_width, view.viewport);
  }
  const bool is_twin = border.place == VeBorder::on_twin;
  stroke_on_twin(
      {&info.receiver, is_twin, border.edge, is_twin ? line_width : veLineWidthBehind(info)}, info,
      view.viewport);
}

// An image's trap goes on in twins of its receiver, and is cut out of them, too. What is cut must
// be painted again, so all images nearby are asked, and not only those that border on the
// primitive.
void render_spreads_of_images(VePrim& prim, const VeView& view) {
  for (VePrim* image : veGrid(view.viewport).images_near(prim)) {
    const VeSpreadInfo info = VePrimsShouldSpreadAgainst(*image, prim, view.viewport);
    if (info.from_image_side) veDoFullSimulSpread(info, view);
  }
}

}  // namespace

void veRenderSpreadsAgainst(VePrim& prim, const VeView& view) {
  if (&view.viewport != ve().current_vp) return;
  if (const VeBorders* borders = veBorders(view.viewport)) {
    render_spreads_of_images(prim, view);
    return borders->for_each_painted_with(
        prim, [&](const VeBorder& border) { render_border(border, view); });
  }
  render_carried_traps(prim, view);
  if (!prim.takes_no_spread) {
    const Vec<VePrim*> near = veGrid(view.viewport).near(prim);
    for (VePrim* neighbour : near) {
      if (neighbour->renderable) TrySpreading(*neighbour, prim, near, view);
    }
  }
  RenderSecondPass(prim, view);
}

}  // namespace rip::plugin::trapper
