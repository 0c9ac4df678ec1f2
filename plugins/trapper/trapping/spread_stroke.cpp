// The width of a trap, and its stroke.
#include "plugins/trapper/trapping/spread_stroke.h"

#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/graphics/scan.h"
#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/prim_path.h"
#include "plugins/trapper/trapping/bands.h"
#include "plugins/trapper/trapping/obstructors.h"
#include "plugins/trapper/trapping/open_edge.h"
#include "plugins/trapper/trapping/outlined_text.h"
#include "plugins/trapper/trapping/seen_width.h"

namespace rip::plugin::trapper {
namespace {

bool is_small_text(const VePrim& prim) {
  const VePathTextZone* text = vePrimText(prim);
  return text && text->size > 0 && text->size < ve().params.small_text_threshold;
}

// Where a contour crosses itself, as a twisted ribbon's does, its parts run round in opposite ways
// and take each other away from the sum. Then its pixels tell, but for those on the outline.
double area_within(const PathRef& chain) {
  GPS_shape pixels;
  GPS_span_target target(pixels, GPS_bounds::of(chain->box().grown(1)));
  GPS_fill_path_shape(target, chain, FillRule::nonzero, gstate().flatness);
  return std::max(veAreaAround(chain), double(pixels.area) - veLength(chain));
}

// A blend may be the colour of lines or lettering, and doesn't tell. What ran under all of them
// would change it. Parts of its outline may run either way round: one within another is a hole.
double mean_width(const PathRef& path) {
  constexpr size_t kMostParts = 500;
  struct Part {
    GPS_box box;
    GPS_point start;
    VeArea inside;
    double own_area, area, length;
  };
  Vec<Part> parts;
  veForEachChain(GPS_flatten_path(path, gstate().flatness), [&](const PathRef& chain) {
    if (parts.size() > kMostParts) return;
    const double area = area_within(chain);
    Part part = {chain->box(), chain->segments().front().at, {}, area, area, veLength(chain)};
    part.inside.assign(std::array{VeOutline{chain}});
    parts.push_back(std::move(part));
  });
  if (parts.size() > kMostParts) return HUGE_VAL;
  std::ranges::sort(parts, std::greater(), &Part::own_area);
  for (size_t i = 0; i < parts.size(); i++) {
    Part* around = nullptr;  // the smallest
    int depth = 0;
    for (Part& other : std::span(parts).first(i)) {
      const bool lies_within =
          other.box.contains(parts[i].box) && other.inside.contains(parts[i].start);
      if (lies_within) around = &other, depth++;
    }
    if (depth % 2 == 0) continue;
    around->area -= parts[i].own_area;
    around->length += parts[i].length;
    parts[i].area = 0;
  }
  double sum = 0, area = 0;
  for (const Part& part : parts) {
    if (part.area <= 0) continue;
    sum += part.area * veWidthOfBox(part.area, part.length);
    area += part.area;
  }
  // Its outline goes round whole pixels.
  const double width = area > 0 ? sum / area - rip_pixel() : 0;
  return std::max(width, rip_pixel());
}

double share_of(double width) {
  return width * ve().params.trap_width_ratio_limit;
}

// Not where it is one of the slices of an area or blend, nor a column among others.
bool lies_on_ground(VePrim& shape) {
  constexpr size_t kLooks = 24;
  VePageGrid& grid = veGrid(*ve().current_vp);
  size_t looks = 0, on_ground = 0, beside_like = 0;
  veLookAlong(grid.area_of(shape), kLooks, [&](GPS_point p, GPS_point in) {
    const VePrim* ground = grid.ground_of(shape, p + in * rip_pixel());
    const VePrim* beside = grid.shown_at(p - in * (2 * rip_pixel()));
    looks++;
    beside_like += beside && beside != &shape && veLookAlike(*beside, shape);
    on_ground += ground == beside || (ground && beside && veLookAlike(*ground, *beside));
  });
  return 2 * on_ground > looks && 6 * beside_like < looks;
}

// How wide the parts of a shape are, also of lettering. Most shapes are wide, which is no matter
// how wide.
double shape_width(VePrim& prim) {
  if (prim.mean_width) return *prim.mean_width;
  double& width = prim.mean_width.emplace(HUGE_VAL);
  if (vePrimIsIndeterminate(prim)) {
    const bool may_be_strip = vePrimIsRaster(prim) && !(prim.widths && prim.widths->is_whole);
    if (may_be_strip) return width;
    return width = mean_width(veGetClippedPrimPath({&prim}, *ve().current_vp).path);
  }
  if (!prim.object || prim.has_object_width()) return width;
  const PathRef path = GPS_flatten_path(VeGetPrimPath({&prim}).path, gstate().flatness);
  const double simple = veWidthOfBox(veAreaAround(path), veLength(path)) - rip_pixel();
  if (share_of(simple) >= VeGetCurDefaultSpreadWidth(kNormalWidth)) return width;
  // Parts of letters don't lie over each other.
  if (vePrimText(prim)) return width = simple;
  return lies_on_ground(prim) ? width = mean_width(path) : width;
}

// Programs that trace pictures leave the mixed colour of soft edges between two others, as a larger
// shape below one of them.
double fringe_width(VePrim& prim) {
  constexpr double kLarge = 24;      // traps; smaller shapes are many, and slow to ask
  constexpr size_t kPlainShape = 5;  // corners of a slice, box or cell
  if (prim.fringe_width) return *prim.fringe_width;
  double& width = prim.fringe_width.emplace(HUGE_VAL);
  const double trap = VeGetCurDefaultSpreadWidth(kNormalWidth);
  const GPS_box box = veClipCPrim(prim);
  if (!prim.object || vePrimIsIndeterminate(prim) || vePrimText(prim) || prim.has_object_width() ||
      std::min(box.width(), box.height()) < kLarge * trap ||
      VeGetPrimPath({&prim}).path->segments().size() <= kPlainShape) {
    return width;
  }
  const VeBand& contour = veBandOf(prim, *ve().current_vp);
  if (!contour.has_room && contour.width < trap) width = contour.width;
  return width;
}

// Of a line, of which a trap takes no more than a share. `may_hide` tells whether it matters what
// others leave of it.
VeSeenWidth seen_width(VePrim& prim, bool may_hide) {
  constexpr double kNested = 10;  // of a wider stroke, contours and roads above it leave enough
  const double enough = VeGetCurDefaultSpreadWidth(kNormalWidth) /
                        std::max<double>(ve().params.trap_width_ratio_limit, 1e-3);
  const double own = prim.stroke_width;
  if (!prim.has_object_width() || !prim.object || vePrimIsIndeterminate(prim) ||
      own >= kNested * enough) {
    return {};
  }
  VeSeenWidth seen = veSeeWidth(prim, enough, *ve().current_vp);
  if (!may_hide && !seen.is_casing) seen.width = std::max(seen.width, own);
  return seen;
}

void set_up_stroke(const PathRef& edge, double line_width) {
  GPS_gstate& state = gstate();
  state.line_cap = LineCap::butt;
  state.line_join = LineJoin::round;
  state.miter_limit = 10;
  GPSsetlinewidth(line_width);
  veSetPagePath(edge);
}

}  // namespace

double GetSpreadAmount(const VeSpreadInfo& info) {
  const double normal = VeGetCurDefaultSpreadWidth(kNormalWidth);
  double most = HUGE_VAL;
  bool has_small_text = false;
  for (VePrim* prim : {&info.receiver, &info.spreader}) {
    // A blend shows in whole pixels: the share of a fine contour would be none.
    const bool may_hide = prim == &info.receiver && !vePrimIsIndeterminate(info.spreader);
    const VeSeenWidth seen = seen_width(*prim, may_hide);
    most = std::min(most, seen.width * ve().params.trap_width_ratio_limit);
    has_small_text = has_small_text || is_small_text(seen.text ? *seen.text : *prim) ||
                     (!info.receiver_colour.is_black() && veIsSmallOutlinedText(*prim));
  }
  // Black hides what runs under it, however thin it is. Slices of a shape need a pixel.
  if (!info.receiver_colour.is_black()) {
    const double spreader = vePrimIsGradient(info.spreader) ? HUGE_VAL : shape_width(info.spreader);
    const double thinner =
        std::min({shape_width(info.receiver), spreader, fringe_width(info.spreader)});
    most = std::min(most, std::max(share_of(thinner), rip_pixel()));
  }
  if (vePrimIsIndeterminate(info.spreader) && !info.receiver_colour.is_black()) {
    const VeBand& contour = veBandOf(info.receiver, *ve().current_vp);
    // As much as of a line that shows with one of its halves.
    if (!contour.has_room) most = std::min(most, 2 * contour.trap);
  }
  if (has_small_text) return std::min(most, VeGetCurDefaultSpreadWidth(kSmallTextWidth));
  if (most < normal) return most;
  if (info.receiver_colour.is_black()) return VeGetCurDefaultSpreadWidth(kBlackWidth);
  if (vePrimIsIndeterminate(info.receiver)) return VeGetCurDefaultSpreadWidth(kImageWidth);
  return normal;
}

void veStrokeClippedSpreadPath(const PathRef& edge, const SpreadColor& colour, double line_width) {
  set_up_stroke(edge, line_width);
  tell_rip(callbacks().trapcb_set_trap_color, &colour);
  ve_check(GPSstroke());
}

void veAddRoundEnd(GPS_path& edge, GPS_point end) {
  edge.add_polygon(GPS_box::around(end, end).grown(rip_pixel() / 8).corners());
}

PathRef ve_stroke_outline(const PathRef& edge, double line_width) {
  const VePageSpace page_space;
  set_up_stroke(edge, line_width);
  ve_check(GPSstrokepath());
  return gstate().path;
}

}  // namespace rip::plugin::trapper
