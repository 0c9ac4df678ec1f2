// The width of a trap, and its stroke.
#include "plugins/trapper/trapping/spread_stroke.h"

#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/prim_path.h"
#include "plugins/trapper/trapping/bands.h"
#include "plugins/trapper/trapping/obstructors.h"
#include "plugins/trapper/trapping/open_edge.h"
#include "plugins/trapper/trapping/seen_width.h"

namespace rip::plugin::trapper {
namespace {

bool is_small_text(const VePrim& prim) {
  const VePathTextZone* text = vePrimText(prim);
  return text && text->size > 0 && text->size < ve().params.small_text_threshold;
}

// Of an outline whose parts may run either way round. What lies within another is a hole in it.
std::optional<double> area_within(const PathRef& outline) {
  constexpr size_t kMostParts = 500;
  struct Part {
    GPS_box box;
    double twice_area;
  };
  Vec<Part> parts;
  veForEachChain(outline, [&](const PathRef& chain) {
    double twice_area = 0;
    for (GPS_path_walk walk(*chain); const GPS_pathelement* line = walk.next();) {
      if (line->kind != SegmentKind::moveto) twice_area += cross(line->from, line->to);
    }
    parts.push_back({chain->box(), std::abs(twice_area)});
  });
  if (parts.size() > kMostParts) return {};
  double sum = 0;
  for (const Part& part : parts) {
    const auto around = std::ranges::count_if(parts, [&](const Part& other) {
      return other.twice_area > part.twice_area && other.box.contains(part.box);
    });
    sum += around % 2 ? -part.twice_area : part.twice_area;
  }
  return sum / 2;
}

// A blend may be the colour of lines or lettering, and doesn't tell. What ran under all of them
// would change it.
double mean_width(VePrim& gradient) {
  if (gradient.mean_width) return *gradient.mean_width;
  const PathRef outline =
      GPS_flatten_path(veGetClippedPrimPath({&gradient}, *ve().current_vp).path, gstate().flatness);
  const std::optional<double> area = area_within(outline);
  if (!area) return gradient.mean_width.emplace(HUGE_VAL);
  // That of a box with the same outline and area.
  const double half = veLength(outline) / 2;
  const double width = (half - std::sqrt(std::max(half * half - 4 * *area, 0.0))) / 2;
  // Its outline goes round whole pixels.
  return gradient.mean_width.emplace(std::max(width - rip_pixel(), rip_pixel()));
}

// Of a line, of which a trap takes no more than a share. `may_hide` tells whether it matters what
// others leave of it.
VeSeenWidth seen_width(VePrim& prim, bool may_hide) {
  constexpr double kNested = 4;  // of a wider stroke, contours above it leave enough
  const double enough = VeGetCurDefaultSpreadWidth(kNormalWidth) /
                        std::max<double>(ve().params.trap_width_ratio_limit, 1e-3);
  const double own = prim.stroke_width;
  if (!prim.has_object_width() || !prim.object || vePrimIsIndeterminate(prim) ||
      own >= kNested * enough) {
    return {};
  }
  VeSeenWidth seen = veSeeWidth(prim, enough, *ve().current_vp);
  if (!may_hide) seen.width = std::max(seen.width, own);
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
    has_small_text = has_small_text || is_small_text(seen.text ? *seen.text : *prim);
  }
  if (vePrimIsGradient(info.receiver)) {
    most = std::min(most, mean_width(info.receiver) * ve().params.trap_width_ratio_limit);
  }
  if (vePrimIsIndeterminate(info.spreader)) {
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
