// Cutting the traps of images out of the objects above them.
#include "plugins/trapper/trapping/real_choke.h"

#include "plugins/trapper/graphics/path_cut.h"
#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/crop.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/bands.h"
#include "plugins/trapper/trapping/obstructors.h"
#include "plugins/trapper/trapping/open_edge.h"
#include "plugins/trapper/trapping/spread_path.h"
#include "plugins/trapper/trapping/spread_stroke.h"
#include "plugins/trapper/trapping/twins.h"

namespace rip::plugin::trapper {
namespace {

bool PrimCouldCauseRealChoke(const VePrim& prim) {
  return prim.trapping_candidate && !prim.may_not_spread && vePrimIsIndeterminate(prim);
}

// What the lower of two hairlines would give up where they cross is a dot that nobody sees, and a
// guilloche has thousands.
bool is_crossed_by(VePrim& prim, VePrim& later) {
  constexpr double kFine = 1.25;  // 0.3 pt
  const auto is_fine = [](const VePrim& line) {
    return line.stroke_width > 0 && line.stroke_width < kFine;
  };
  return is_fine(prim) && is_fine(later) && veClipCPrim(prim) != veClipCPrim(later);
}

// Shapes that lie close together, such as the dots of a chart, ask it of each other all the time.
VeSpreadInfo spread_into(VePrim& image, VePrim& later, VeVp& viewport) {
  constexpr size_t kFew = 16;
  Vec<const VePrim*>& known = later.images_beside;
  if (std::ranges::count(known, &image) > 0) return {image, later};
  const VeSpreadInfo info = VePrimsShouldSpreadAgainst(image, later, viewport);
  if (!info.from_image_side && known.size() < kFew) known.push_back(&image);
  return info;
}

// Calls `each(info)` for the spreads of images and gradients below the primitive: those into
// itself, and those into later objects. Where they give way the image must show, not this
// primitive.
template <typename Each>
void for_each_choking_spread(VePrim& prim, VeVp& viewport, Each each) {
  std::optional<Vec<VePrim*>> above;
  for (VePrim* image : veGrid(viewport).images_near(prim)) {
    if (!PrimCouldCauseRealChoke(*image) || VeGetPrimZorder(*image, viewport) < 0) continue;
    if (!veIsAbove(prim, *image, viewport)) continue;
    const VeSpreadInfo own = spread_into(*image, prim, viewport);
    if (own.from_image_side) each(own);
    if (!above) {
      above = veGrid(viewport).near(prim);
      std::erase_if(*above, [&](VePrim* later) {
        return !veIsAbove(*later, prim, viewport) || is_crossed_by(prim, *later);
      });
    }
    // A long line has most of its neighbours far from the image.
    const GPS_box reached = veReachOfImage(*image);
    for (VePrim* later : *above) {
      if (!veClipCPrim(*later).meets(reached)) continue;
      const VeSpreadInfo info = spread_into(*image, *later, viewport);
      if (!info.from_image_side) continue;
      // Lines that cross would each be compared with all others.
      if (!own.from_image_side || !veHasChokeEdgeOf(own, info, viewport)) each(info);
    }
  }
}

// Whether no place in the primitive is farther from the edge, as in small print and hatching. One
// looks at places in it and along its outline that lie a step apart.
bool is_within_reach(VePrim& prim, const PathRef& edge, double reach, VeVp& viewport) {
  const double step = reach / 6, near = reach - 1.25 * step;
  Vec<VeLine> lines;
  const PathRef flat = GPS_flatten_path(edge, gstate().flatness);
  for (GPS_path_walk walk(*flat); const GPS_pathelement* line = walk.next();) {
    if (line->kind != SegmentKind::moveto && line->from != line->to)
      lines.push_back({line->from, line->to});
  }
  int64_t looks = 1000 * int64_t(lines.size());  // with more the stroke itself is found sooner
  size_t last = 0;                               // the next place is mostly near the same line
  const auto is_near = [&](GPS_point p) {
    for (size_t i = 0; i < lines.size() && looks > 0; i++, looks--) {
      const GPS_point way = lines[last].to - lines[last].from, off = p - lines[last].from;
      const double along = std::clamp(dot(off, way) / squared(way), 0.0, 1.0);
      if (squared(off - way * along) < near * near) return true;
      last = (last + 1) % lines.size();
    }
    return false;
  };
  const VeArea& area = veGrid(viewport).area_of(prim);
  const std::span outline = area.outline().lines;
  for (const VeLine& line : outline) {
    const int count = int(std::ceil(length(line.to - line.from) / step));
    for (int i = 0; i < count; i++) {
      if (!is_near(between(line.from, line.to, double(i) / count))) return false;
    }
  }
  for (double y = area.box().y0; y < area.box().y1 && looks > 0; y += step) {
    GPS_box row;
    for (const auto& [from, to] : outline) {
      if ((from.y > y) != (to.y > y)) row.add(between(from, to, (y - from.y) / (to.y - from.y)));
    }
    looks -= int64_t(outline.size());
    for (double x = row.x0; x < row.x1; x += step) {
      if (!is_near({x, y}) && area.contains({x, y})) return false;
    }
  }
  return looks > 0;
}

// The part of the trap's stroke that has images below it. To cut more would open a gap. What lies
// outside the receiver doesn't matter.
VeOutline area_to_cut(const VeSpreadInfo& info, const PathRef& edge, VeVp& viewport) {
  const double line_width = veSpreadLineWidth(info);
  if (!(line_width > 0) || edge->empty()) return {GPS_new_path()};
  const Map<double, PathRef> parts = veDivideByIslands(info, edge, line_width, viewport);
  VeOutline stroke = {GPS_new_path()};
  if (parts.contains(line_width) && parts.size() == 1 &&
      is_within_reach(info.receiver, edge, line_width / 2, viewport)) {
    stroke.path = GPS_box_path(veClipCPrim(info.receiver).grown(1));
  } else {
    for (const auto& [width, part] : parts) stroke.path->append(*ve_stroke_outline(part, width));
  }
  const VeOutline image = veGetClippedPrimPath({&info.spreader}, viewport);
  const GPS_cut below = GPS_cut_path(image.path, stroke.path->box().grown(1));
  if (below.covers_all(image.rule)) return stroke;
  Vec<VeOutline> images = veImagesBesideHidden(info, stroke.path->box().grown(1), viewport);
  images.push_back({below.path, image.rule});
  if (images.size() == 1) return veGPSintersectupaths(stroke, images.front());
  return veSubtractOutline(stroke, veSubtractOutlines(stroke, images));
}

// Mostly one of a few points of its outline tells, as of the leaves of a wreath.
bool lies_on(VePrim& upper, VePrim& lower, VeVp& viewport) {
  constexpr size_t kLooks = 64;
  if (!vePrimText(upper) && !vePrimText(lower)) {
    const VeArea& area = veGrid(viewport).area_of(lower);
    const std::span lines = veGrid(viewport).area_of(upper).outline().lines;
    for (size_t i = 0; i < lines.size(); i += lines.size() / kLooks + 1)
      if (area.contains(lines[i].from)) return true;
  }
  return VePrimsZoneIntersect(lower, upper);
}

// Of a cut along a line that crosses hundreds of others, only little concerns each.
PathRef rings_near(const PathRef& cut, VePrim& prim, VeVp& viewport) {
  const GPS_box box = veClipCPrim(prim).grown(1);
  Vec<GPS_box> parts;  // as of dashes
  veForEachChain(veGetClippedPrimPath({&prim}, viewport).path,
                 [&](const PathRef& part) { parts.push_back(part->box()); });
  PathRef near = GPS_new_path();
  veForEachChain(cut, [&](const PathRef& ring) {
    if (!ring->box().meets(box)) return;
    VeEdge edge(ring);
    edge.hide_beyond(veGrid(viewport).area_of(prim), VeEdge::Where::outside, rip_pixel());
    const auto is_inside = [around = ring->box().grown(1)](const GPS_box& part) {
      return around.contains(part);
    };
    if (!edge.is_hidden() || std::ranges::any_of(parts, is_inside)) near->append(*ring);
  });
  return near;
}

// What of that area the primitive must give up: under a later object, only what that one hides.
VeOutline area_to_cut_from(VePrim& prim, const VeSpreadInfo& info, VeVp& viewport) {
  const bool is_own = &info.receiver == &prim;
  if (!is_own && RipColour::of(prim).overprints()) return {GPS_new_path()};
  if (!is_own && !lies_on(info.receiver, prim, viewport)) {
    return {GPS_new_path()};
  }
  const VePathKey key = {.kind = CachedPathKind::real_choke, .other = &info.spreader};
  VeOutline cut = veCachedPath(info.receiver, key, [&] {
    return area_to_cut(info, veGetChokeEdge(info, viewport), viewport);
  });
  if (is_own) return cut;
  // Traced line art is one receiver, with thousands of screen dots below it.
  cut.path = GPS_cut_path(cut.path, veClipCPrim(prim).grown(1)).path;
  // One beside that image still has to show.
  if (vePrimIsIndeterminate(prim) && !cut.path->empty()) {
    cut = veGPSintersectupaths(cut, veGetClippedPrimPath({&info.spreader}, viewport));
  }
  if (!cut.path->empty()) cut.path = rings_near(cut.path, prim, viewport);
  if (cut.path->empty()) return cut;
  // Not the cut within the later object: where the two share a curve that would leave slivers.
  const GPS_box box = cut.path->box().grown(1);
  return veSubtractOutline(
      cut, veSubtractOutline(veGetClippedPrimPathWithin(prim, box, viewport),
                             veGetClippedPrimPathWithin(info.receiver, box, viewport)));
}

// Nothing when those that count take nothing away.
template <typename Counts>
VeOutline path_minus_chokes(VePrim& prim, VeVp& viewport, Counts counts) {
  const VeFineFlatness fine;
  // What a frame hides would touch the pixels along it.
  const VeOutline whole =
      veGPSintersectupaths(VeGetPrimPath({&prim}), {GPS_box_path(veClipCPrim(prim))});
  Vec<VeOutline> cuts;
  for_each_choking_spread(prim, viewport, [&](const VeSpreadInfo& info) {
    if (!counts(info)) return;
    const VeOutline cut = area_to_cut_from(prim, info, viewport);
    if (cut.path->empty()) return;
    if (!cuts.empty() || !veGPSintersectupaths(cut, whole).path->empty()) cuts.push_back(cut);
  });
  return cuts.empty() ? VeOutline() : veSubtractOutlines(whole, cuts);
}

}  // namespace

bool vePrimIsRealChoked(VePrim& prim, VeVp& viewport) {
  if (!ve().has_indeterminate_prims || prim.is_group() || &viewport != ve().current_vp)
    return false;
  if (!prim.real_choked) {
    bool choked = false;
    const auto look_at = [&](const VeSpreadInfo& info) {
      choked = choked || VePrimsZoneIntersect(info.spreader, prim);
    };
    for_each_choking_spread(prim, viewport, look_at);
    prim.real_choked = choked;
  }
  return *prim.real_choked;
}

VeOutline veGetPrimPathMinusRealChokeSpreads(VePrim& prim, const VeView& view) {
  return veCachedPath(prim, {CachedPathKind::real_choke}, [&] {
    const Setting on_page(gstate().ctm, view.matrix * gstate().ctm);
    return path_minus_chokes(prim, view.viewport, [](const VeSpreadInfo&) { return true; });
  });
}

VeOutline veGetPrimPathMinusLaterChokes(VePrim& prim, VeVp& viewport) {
  return veCachedPath(prim, {CachedPathKind::later_chokes}, [&] {
    return path_minus_chokes(prim, viewport,
                             [&](const VeSpreadInfo& info) { return &info.receiver != &prim; });
  });
}

}  // namespace rip::plugin::trapper
