// The metrics of a glyph: what its program says, and what the font's Metrics, Metrics2 and CDevProc
// make of it.
#pragma once

#include "core/graphics/gstate_text.h"

namespace rip {

struct glyph_metrics {
  ps_point width = {};     // in writing mode 0
  ps_box box = {};         // of the glyph's own outline
  ps_point width1 = {};    // in writing mode 1, when has_vertical
  ps_point vertical = {};  // from origin 0 to origin 1
  ps_point shift = {};     // of the outline in glyph space
  bool has_width = false;  // the font gives it
  bool has_vertical = false;

  ps_point advance(int wmode) const { return wmode == 1 && has_vertical ? width1 : width; }
  // From the current point to the glyph's own origin.
  ps_point offset(int wmode) const {
    if (wmode != 1 || !has_vertical) return shift;
    return {shift.x - vertical.x, shift.y - vertical.y};
  }
};

// What Metrics and Metrics2 give for the glyph. The shift holds their side bearing until
// complete_metrics. False after invalidfont.
struct metrics_override {
  glyph_metrics metrics;
  bool x_bearing = false;
  bool y_bearing = false;
};
[[nodiscard]] bool read_metrics_override(const gstate_text& text, const ps_object& key,
                                         metrics_override& given);
// Brings together what was given and what the glyph's program says, and asks the font's CDevProc.
[[nodiscard]] bool complete_metrics(const gstate_text& text, const ps_object& key,
                                    const metrics_override& given, ps_point width,
                                    const ps_box& box, glyph_metrics& metrics);

}  // namespace rip
