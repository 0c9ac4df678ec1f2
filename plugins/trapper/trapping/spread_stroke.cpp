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

// HUGE_VAL where that is no limit.
double most_on_line(const VePrim& prim) {
  const double most = double(prim.stroke_width) * ve().params.trap_width_ratio_limit;
  return prim.has_object_width() && most < VeGetCurDefaultSpreadWidth(kNormalWidth) ? most
                                                                                    : HUGE_VAL;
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
  bool has_small_text = false;
  for (VePrim* prim : {&info.receiver, &info.spreader}) {
    const double most = most_on_line(*prim);
    VePrim* thickened = most < HUGE_VAL ? veThickened(*prim, *ve().current_vp) : nullptr;
    if (most < HUGE_VAL && !thickened) return most;
    has_small_text = has_small_text || is_small_text(thickened ? *thickened : *prim);
  }
  if (has_small_text) return VeGetCurDefaultSpreadWidth(kSmallTextWidth);
  if (info.receiver_colour.is_black()) return VeGetCurDefaultSpreadWidth(kBlackWidth);
  if (vePrimIsIndeterminate(info.receiver)) return VeGetCurDefaultSpreadWidth(kImageWidth);
  return VeGetCurDefaultSpreadWidth(kNormalWidth);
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
