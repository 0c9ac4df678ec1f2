// The width of a trap, and its stroke.
#include "plugins/trapper/trapping/spread_stroke.h"

#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/prim_path.h"
#include "plugins/trapper/trapping/rims.h"

namespace rip::plugin::trapper {
namespace {

bool is_small_text(const VePrim& prim) {
  const VePathTextZone* text = vePrimText(prim);
  return text && text->size > 0 && text->size < ve().params.small_text_threshold;
}

// As its colour is seen. Of a much wider stroke a trap leaves enough in any case.
VeSeenLine seen_line(VePrim& prim) {
  constexpr double kNestedOutlines = 4;
  const double enough = kNestedOutlines * VeGetCurDefaultSpreadWidth(kNormalWidth);
  const bool is_line = prim.has_object_width() && !vePrimIsIndeterminate(prim) &&
                       prim.stroke_width * ve().params.trap_width_ratio_limit < enough;
  return is_line ? veSeeLine(prim, *ve().current_vp) : VeSeenLine{HUGE_VAL};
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
    const VeSeenLine line = seen_line(*prim);
    most = std::min(most, line.width * ve().params.trap_width_ratio_limit);
    has_small_text = has_small_text || is_small_text(line.thickened ? *line.thickened : *prim);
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
