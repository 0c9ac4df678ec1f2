// Dividing outlines, and counting windings.
#include "plugins/trapper/primitives/area.h"

#include "plugins/trapper/graphics/gstate.h"

namespace rip::plugin::trapper {
namespace {

// Of the lines that a ray meets. It runs against `along`.
template <double GPS_point::*along, double GPS_point::*across>
int winding_by(std::span<const VeLine> lines, GPS_point p) {
  int winding = 0;
  for (const auto& [from, to] : lines) {
    // Only a strictly greater end counts as beyond p, so a corner shared by two lines is met once
    // and a line parallel to the ray is skipped.
    const bool rises = to.*across > p.*across;
    if ((from.*across > p.*across) == rises) continue;
    // The sign tells on which side of the line p lies. With x along and y across, a line from (0,
    // 0) to (0, 10) and p at (5, 5) give -50, so the rising line adds 1; with p at (-5, 5) it is
    // 50 and the ray misses it.
    const double side = (to.*along - from.*along) * (p.*across - from.*across) -
                        (p.*along - from.*along) * (to.*across - from.*across);
    if ((side < 0) == rises) winding += rises ? 1 : -1;
  }
  return winding;
}

// What lies beyond all is with the outermost.
size_t strip_at(const auto& strips, double place) {
  // Strips of size zero put everything in strip 0. Clamping comes before the cast, as a negative
  // double has no size_t.
  const double at = strips.size > 0 ? (place - strips.from) / strips.size : 0;
  return size_t(std::clamp(at, 0.0, double(strips.groups.size() - 1)));
}

}  // namespace

// Runs and groups hold indices, and divide() goes on from the last end, so all three have to be
// emptied together.
void VeLineRuns::clear() {
  lines.clear();
  runs.clear();
  groups.clear();
}

void VeLineRuns::divide() {
  constexpr uint32_t kMost = 8;
  const auto gather = [](const auto& members, Vec<Run>& wholes, auto box_of) {
    // Starts where the last whole ended, so one call for each outline keeps runs and groups from
    // spanning two. Twenty lines give runs 0-8, 8-16 and 16-20 and the group 0-3; later lines
    // begin a run at 20.
    for (uint32_t first = wholes.empty() ? 0 : wholes.back().end; first < members.size();) {
      Run whole = {{}, first, std::min(first + kMost, uint32_t(members.size()))};
      for (; first < whole.end; first++) whole.box.add(box_of(members[first]));
      wholes.push_back(whole);
    }
  };
  gather(lines, runs, [](const VeLine& line) { return line.box(); });
  gather(runs, groups, [](const Run& run) { return run.box; });
}

void VeArea::assign(std::span<const VeOutline> outlines) {
  outline_.clear();
  box_ = {};
  parts_.clear();
  // Old strips would name groups of the former outlines.
  strips_.clear();
  for (const VeOutline& outline : outlines) {
    GPS_point start, pen;
    const auto line_to = [&](GPS_point to) {
      if (to != pen) outline_.lines.push_back({pen, to});
      pen = to;
    };
    const PathRef flat = GPS_flatten_path(outline.path, gstate().flatness);
    if (parts_.empty()) outline_.lines.reserve(flat->segments().size() + 1);
    for (const GPS_segment& segment : flat->segments()) {
      // A moveto first closes the subpath before it, since windings only add up on closed
      // outlines. The last subpath is closed after the loop.
      line_to(segment.kind == SegmentKind::moveto ? start : segment.at);
      if (segment.kind == SegmentKind::moveto) start = pen = segment.at;
    }
    line_to(start);
    const size_t first = outline_.runs.size(), first_group = outline_.groups.size();
    outline_.divide();
    double width = 0, height = 0;
    for (const VeLineRuns::Run& run : std::span(outline_.runs).subspan(first)) {
      width += run.box.width();
      height += run.box.height();
    }
    const GPS_box whole = flat->box();
    box_.add(whole);
    // Widths summed over the whole width say how many runs a ray down meets on average, and
    // heights do so for a ray to the left. Multiplying crosswise avoids dividing by a flat
    // outline's zero.
    const bool is_level = width * whole.height() < height * whole.width();
    parts_.push_back(
        {outline.rule, uint32_t(first_group), uint32_t(outline_.groups.size()), is_level});
  }
}

const VeArea::Strips* VeArea::strips_of(const Part& part) const {
  constexpr uint32_t kMany = 128, kMost = 4096;
  const uint32_t count = part.end - part.first;
  if (count < kMany) return nullptr;
  strips_.resize(parts_.size());
  // The index comes from the address, so `part` has to be an element of parts_ and not a copy.
  Strips& strips = strips_[size_t(&part - parts_.data())];
  if (!strips.groups.empty()) return &strips;
  GPS_box all;
  for (const VeLineRuns::Run& group : groups_of({&part, 1})) all.add(group.box);
  strips.groups.resize(std::min(count, kMost));
  strips.from = part.is_level ? all.x0 : all.y0;
  strips.size = (part.is_level ? all.width() : all.height()) / double(strips.groups.size());
  for (uint32_t i = part.first; i < part.end; i++) {
    const GPS_box& box = outline_.groups[i].box;
    // A group is listed in each strip that it reaches into, so a point need look in one strip
    // only.
    const size_t last = strip_at(strips, part.is_level ? box.x1 : box.y1);
    for (size_t at = strip_at(strips, part.is_level ? box.x0 : box.y0); at <= last; at++)
      strips.groups[at].push_back(i);
  }
  return &strips;
}

bool VeArea::contains(GPS_point p, std::span<const Part> parts) const {
  if (parts.empty()) return false;
  for (const Part& part : parts) {
    const auto is_on_ray = [&](const GPS_box& box) {
      // The ray goes down or left from p, so in both cases a box has to begin at or before p in x
      // and y; the last test asks whether it spans the ray.
      return box.x0 <= p.x && box.y0 <= p.y && (part.is_level ? box.x1 >= p.x : box.y1 >= p.y);
    };
    int64_t winding = 0;
    const auto count = [&](const VeLineRuns::Run& group) {
      if (!is_on_ray(group.box)) return;
      for (const VeLineRuns::Run& run : outline_.runs_of(group)) {
        if (!is_on_ray(run.box)) continue;
        const std::span<const VeLine> lines = outline_.lines_of(run);
        winding += part.is_level ? winding_by<&GPS_point::y, &GPS_point::x>(lines, p)
                                 : winding_by<&GPS_point::x, &GPS_point::y>(lines, p);
      }
    };
    if (const Strips* strips = strips_of(part)) {
      // Found by the same strip_at() as when filling, so both round alike.
      for (uint32_t group : strips->groups[strip_at(*strips, part.is_level ? p.x : p.y)])
        count(outline_.groups[group]);
    } else {
      std::ranges::for_each(groups_of({&part, 1}), count);
    }
    if (!is_inside(winding, part.rule)) return false;
  }
  return true;
}

bool VeArea::covers(const GPS_box& box) const {
  for (const VeLineRuns::Run& group : outline_.groups) {
    const auto meets = [&](const VeLineRuns::Run& run) { return run.box.meets(box); };
    // Without an edge in the box all its points are alike, and the centre can answer for them.
    // Boxes of runs stand in for the lines, so the answer may be false for a box that is in fact
    // covered.
    if (meets(group) && std::ranges::any_of(outline_.runs_of(group), meets)) return false;
  }
  return contains(box.centre());
}

}  // namespace rip::plugin::trapper
