// How wide the colour of a stroke is on the finished page. A fill hides half of a contour, and a
// stroke in the colour of its fill or its ground is no line at all.
#pragma once

#include "plugins/trapper/primitives/area.h"
#include "plugins/trapper/primitives/rip_queries.h"
#include "plugins/trapper/primitives/viewport.h"

namespace rip::plugin::trapper {

// Exact for a plain line. What is wider than `enough` counts as endless.
const VeSeenWidth& veSeeWidth(VePrim& stroke, double enough, VeVp& viewport);

// Calls `look(place, in)` at so many places along an outline, with the way across the area.
template <typename Look>
void veLookAlong(const VeArea& area, size_t looks, Look look) {
  double all = 0, past = 0;
  for (const VeLine& line : area.outline().lines) all += length(line.to - line.from);
  const double stride = all / double(looks);
  double next = stride / 2;
  for (const VeLine& line : area.outline().lines) {
    const double size = length(line.to - line.from);
    for (; next < past + size; next += stride) {
      const GPS_point p = between(line.from, line.to, (next - past) / size),
                      side = turned_left(line.to - line.from) * (1 / size);
      const bool on_left = area.contains(p + side * rip_pixel());
      if (on_left != area.contains(p - side * rip_pixel())) look(p, on_left ? side : -side);
    }
    past += size;
  }
}

// Between which two distances a colour ends that shows from 0 on. Both are endless if it goes on
// beyond `enough`.
template <typename Shows>
std::pair<double, double> veFindEnd(double enough, Shows shows_at) {
  constexpr int kSteps = 8, kHalves = 4;
  double shown = 0, ended = 0;
  for (int i = 1; i <= kSteps && ended == 0; i++) {
    const double at = enough * i / kSteps;
    (shows_at(at) ? shown : ended) = at;
  }
  if (ended == 0) return {HUGE_VAL, HUGE_VAL};
  for (int i = 0; i < kHalves; i++) {
    const double middle = (shown + ended) / 2;
    (shows_at(middle) ? shown : ended) = middle;
  }
  return {shown, ended};
}

}  // namespace rip::plugin::trapper
