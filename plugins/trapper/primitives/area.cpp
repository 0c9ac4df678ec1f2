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
    const bool rises = to.*across > p.*across;
    if ((from.*across > p.*across) == rises) continue;
    const double side = (to.*along - from.*along) * (p.*across - from.*across) -
                        (p.*along - from.*along) * (to.*across - from.*across);
    if ((side < 0) == rises) winding += rises ? 1 : -1;
  }
  return winding;
}

}  // namespace

void VeLineRuns::divide() {
  constexpr size_t kLongestRun = 16;
  for (size_t first = runs.empty() ? 0 : runs.back().end; first < lines.size();) {
    const size_t end = std::min(first + kLongestRun, lines.size());
    Run run = {{}, uint32_t(first), uint32_t(end)};
    for (const VeLine& line : lines_of(run)) run.box.add(line.box());
    runs.push_back(run);
    first = end;
  }
}

void VeArea::assign(std::span<const VeOutline> outlines) {
  outline_.lines.clear();
  outline_.runs.clear();
  parts_.clear();
  for (const VeOutline& outline : outlines) {
    GPS_point start, pen;
    const auto line_to = [&](GPS_point to) {
      if (to != pen) outline_.lines.push_back({pen, to});
      pen = to;
    };
    const PathRef flat = GPS_flatten_path(outline.path, gstate().flatness);
    outline_.lines.reserve(outline_.lines.size() + flat->segments().size() + 1);
    for (const GPS_segment& segment : flat->segments()) {
      line_to(segment.kind == SegmentKind::moveto ? start : segment.at);
      if (segment.kind == SegmentKind::moveto) start = pen = segment.at;
    }
    line_to(start);
    const size_t first = outline_.runs.size();
    outline_.divide();
    double width = 0, height = 0;
    for (const VeLineRuns::Run& run : std::span(outline_.runs).subspan(first)) {
      width += run.box.width();
      height += run.box.height();
    }
    const GPS_box whole = flat->box();
    const bool is_level = width * whole.height() < height * whole.width();
    parts_.push_back({outline.rule, uint32_t(outline_.runs.size()), is_level});
  }
}

bool VeArea::contains(GPS_point p) const {
  if (parts_.empty()) return false;
  uint32_t first = 0;
  for (const auto& [rule, end, is_level] : parts_) {
    int64_t winding = 0;
    for (const VeLineRuns::Run& run : std::span(outline_.runs).subspan(first, end - first)) {
      const GPS_box& box = run.box;
      if (box.x0 > p.x || box.y0 > p.y || (is_level ? box.x1 < p.x : box.y1 < p.y)) continue;
      const std::span<const VeLine> lines = outline_.lines_of(run);
      winding += is_level ? winding_by<&GPS_point::y, &GPS_point::x>(lines, p)
                          : winding_by<&GPS_point::x, &GPS_point::y>(lines, p);
    }
    if (!is_inside(winding, rule)) return false;
    first = end;
  }
  return true;
}

bool VeArea::covers(const GPS_box& box) const {
  const auto meets = [&](const VeLineRuns::Run& run) { return run.box.meets(box); };
  return std::ranges::none_of(outline_.runs, meets) && contains(box.centre());
}

}  // namespace rip::plugin::trapper
