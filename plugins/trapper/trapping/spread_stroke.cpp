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

constexpr size_t kMostParts = 500;

struct Part {
  VeArea inside;
  Vec<GPS_point> places;  // along its lines, that lie on the edge of the whole
  bool is_hole;
  double own_area, area, length;
};

// From the largest, and one more than the most where there are too many. They may run either way
// round, and those of a contour cross where its letter is thinner than itself: so what is filled
// beside them tells which are holes.
Vec<Part> parts_of(const VeOutline& outline) {
  constexpr size_t kLooks = 16;
  VeArea whole;
  whole.assign({&outline, 1});
  Vec<Part> parts;
  veForEachChain(GPS_flatten_path(outline.path, gstate().flatness), [&](const PathRef& chain) {
    if (parts.size() > kMostParts) return;
    const double area = area_within(chain);
    Part part = {{}, {}, false, area, area, veLength(chain)};
    part.inside.assign(std::array{VeOutline{chain}});
    size_t holes = 0;
    veLookAlong(part.inside, kLooks, [&](GPS_point p, GPS_point in) {
      const bool is_filled = whole.contains(p + in * rip_pixel());
      if (is_filled == whole.contains(p - in * rip_pixel())) return;
      part.places.push_back(p);
      holes += !is_filled;
    });
    part.is_hole = 2 * holes > part.places.size();
    if (!part.places.empty()) parts.push_back(std::move(part));
  });
  std::ranges::sort(parts, std::greater(), &Part::own_area);
  return parts;
}

// A blend may be the colour of lines or lettering, and doesn't tell. What ran under all of them
// would change it.
double mean_width(Vec<Part> parts) {
  if (parts.size() > kMostParts) return HUGE_VAL;
  const auto lies_in = [](const Part& part, const Part& other) {
    const auto within =
        std::ranges::count_if(part.places, [&](GPS_point p) { return other.inside.contains(p); });
    return 2 * size_t(within) > part.places.size();
  };
  for (size_t i = 0; i < parts.size(); i++) {
    if (!parts[i].is_hole) continue;
    Part* around = nullptr;  // the smallest
    for (Part& other : std::span(parts).first(i))
      if (!other.is_hole && lies_in(parts[i], other)) around = &other;
    parts[i].area = 0;
    if (!around) continue;
    around->area -= parts[i].own_area;
    around->length += parts[i].length;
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

// Not where it is one of the slices of an area or blend, nor a column among others. What others
// hide of it doesn't tell, as half of a contour, nor where that meets the next letter's. One
// from which lettering is cut out is a contour, and no line on a ground.
bool lies_on_ground(VePrim& shape, double width, std::span<const Part> parts) {
  constexpr size_t kLooks = 64;  // of a letter between others little shows
  // The last slice has another one along half of its outline, and parts of icons cross.
  constexpr double kSlice = .42, kMost = .6;
  struct Beside {
    size_t like = 0, others = 0, ground = 0;
  };
  VePageGrid& grid = veGrid(*ve().current_vp);
  const auto shows = [&](GPS_point p) {
    VePrim* seen = grid.shown_at(p);
    return seen && (seen == &shape || veLookAlike(*seen, shape));
  };
  const double across = .75 * width;
  Beside in_holes, round_it;
  veLookAlong(grid.area_of(shape), kLooks, [&](GPS_point p, GPS_point in) {
    const GPS_point out = p - in * (2 * rip_pixel());
    if (!shows(p + in * rip_pixel())) return;
    const bool is_in_hole = std::ranges::any_of(
        parts, [&](const Part& part) { return part.is_hole && part.inside.contains(out); });
    Beside& beside = is_in_hole ? in_holes : round_it;
    if (shows(out)) {
      beside.like += shows(p - in * across);
      return;
    }
    VePrim* const other = grid.shown_at(out);
    const auto lies_on_it = [&](GPS_point at) {
      const VePrim* ground = grid.ground_of(shape, at);
      return ground == other || (ground && other && veLookAlike(*ground, *other));
    };
    beside.others++;
    beside.ground += lies_on_it(p + in * rip_pixel()) && lies_on_it(p + in * across);
  });
  return 2 * in_holes.ground >= in_holes.like + in_holes.others &&
         double(round_it.like) < kSlice * double(round_it.like + round_it.others) &&
         double(round_it.ground) > kMost * double(round_it.others);
}

// How wide the parts of a shape are, also of lettering. Most shapes are wide, which is no matter
// how wide.
double shape_width(VePrim& prim) {
  if (prim.mean_width) return *prim.mean_width;
  double& width = prim.mean_width.emplace(HUGE_VAL);
  if (vePrimIsIndeterminate(prim)) {
    const bool may_be_strip = vePrimIsRaster(prim) && !(prim.widths && prim.widths->is_whole);
    if (may_be_strip) return width;
    return width = mean_width(parts_of(veGetClippedPrimPath({&prim}, *ve().current_vp)));
  }
  if (!prim.object || prim.has_object_width()) return width;
  const PathRef path = GPS_flatten_path(VeGetPrimPath({&prim}).path, gstate().flatness);
  const double simple = veWidthOfBox(veAreaAround(path), veLength(path)) - rip_pixel();
  if (share_of(simple) >= VeGetCurDefaultSpreadWidth(kNormalWidth)) return width;
  // Parts of letters don't lie over each other.
  if (vePrimText(prim)) return width = simple;
  Vec<Part> parts = parts_of({path, prim.rule});
  return lies_on_ground(prim, simple, parts) ? width = mean_width(std::move(parts)) : width;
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
