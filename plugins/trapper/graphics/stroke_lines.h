// A flat path as the two strokers see it: runs of lines in the pen's space, where it is round.
#pragma once

#include <span>

#include "plugins/trapper/graphics/gstate.h"

namespace rip::plugin::trapper {

struct StrokeLine {
  GPS_point from, to;
  GPS_point direction;  // of length 1
  double length;

  GPS_point left() const { return turned_left(direction); }
};

// From user space to the pen's, in which the line reaches 1 to each side, and on to the device.
inline GPS_matrix pen_to_device(const GPS_gstate& state) {
  return GPSscalematrix(state.line_width / 2, state.line_width / 2) * state.ctm.linear();
}

// In radians, to the left.
inline double turn_between(const StrokeLine& in, const StrokeLine& out) {
  return std::atan2(cross(in.direction, out.direction), dot(in.direction, out.direction));
}

inline bool within_miter_limit(double turn, double limit) {
  return std::abs(turn) <= 2 * std::acos(1 / limit) && std::abs(turn) < kPi - 1e-8;
}

// Where the left sides of two lines cross, seen from their joint.
inline GPS_point miter_tip(const StrokeLine& in, double turn) {
  return in.left() - in.direction * std::tan(turn / 2);
}

// Calls `subpath(lines, closed, start)` for each that draws anything; a dot has no lines.
template <typename Subpath>
void for_each_stroked_subpath(const GPS_path& flat_path, const GPS_matrix& pen, Subpath subpath) {
  const std::optional<GPS_matrix> to_pen = GPS_matrix_invert(pen);
  if (!to_pen) return;
  Vec<StrokeLine> lines;
  GPS_point start;
  bool draws = false;
  const auto finish = [&](bool closed) {
    if (std::exchange(draws, false)) subpath(std::span(lines), closed && !lines.empty(), start);
    lines.clear();
  };
  for (GPS_path_walk walk(flat_path); const GPS_pathelement* element = walk.next();) {
    const GPS_point to = GPS_transform(*to_pen, element->to);
    if (element->kind == SegmentKind::moveto) {
      finish(false);
      start = to;
      continue;
    }
    draws = true;
    const GPS_point from = lines.empty() ? start : lines.back().to;
    const double distance = length(to - from);
    if (distance > 1e-8 && std::isfinite(distance)) {
      lines.push_back({from, to, (to - from) * (1 / distance), distance});
    }
    if (element->kind == SegmentKind::closepath) finish(true);
  }
  finish(false);
}

}  // namespace rip::plugin::trapper
