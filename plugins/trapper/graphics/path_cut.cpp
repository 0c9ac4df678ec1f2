// Cutting a path to a box.
//
// A segment whose own box misses the box lies wholly beyond one of its sides. Pressed onto that
// side it changes no winding number inside, and many in a row melt into one. A cut computes no
// crossing: rounded to a pixel, that would move the slanted edges which neighbours share. Trimming
// does, and moves them by far less than a graph's tolerance.
#include "plugins/trapper/graphics/path_cut.h"

#include <ranges>

#include "plugins/trapper/base/host.h"

namespace rip::plugin::trapper {
namespace {

// Longer lines are halved, until what is kept has coordinates that arithmetic can be trusted with.
constexpr double kLongestLine = 4 * kReach;

double extent(const GPS_box& box) {
  return std::max(box.width(), box.height());
}

// Never a mere line, which nothing could go round.
GPS_box with_room(const GPS_box& box) {
  return box.grown(1.0 / 64);
}

// Where a line from a point beyond the box has passed the last of the sides that it was beyond. The
// line's own box must meet the box.
GPS_point entrance(const GPS_box& box, GPS_point from, GPS_point to) {
  const GPS_point side = box.nearest(from), way = to - from;
  const double by_x = side.x == from.x ? 0 : (side.x - from.x) / way.x;
  const double by_y = side.y == from.y ? 0 : (side.y - from.y) / way.y;
  const GPS_point crossing = by_x > by_y ? GPS_point{side.x, from.y + way.y * by_x}
                                         : GPS_point{from.x + way.x * by_y, side.y};
  // Rounding must not leave a line through a corner short of the other side.
  return GPS_box::around(side, to).nearest(crossing);
}

enum class Lines { whole, trimmed };

class Cutter {
 public:
  Cutter(const GPS_box& box, Lines lines, const GPS_box& box_of_curves)
      : box_(with_room(box)),
        near_(box.grown(1)),
        lines_(lines),
        largest_curve_(2 * extent(with_room(box_of_curves)) + 16) {
    cut_.path = GPS_new_path();
  }

  GPS_cut run(const GPS_path& path) {
    const std::span<const GPS_segment> segments = path.segments();
    start_ = pen_ = segments[0].at;
    size_t next = 0;
    for (const PathChunk& chunk : path.chunks()) {
      poll_host();
      if (chunk.box.meets(box_)) {
        follow(segments.subspan(next, chunk.end - next));
      } else {
        if (chunk.last_moveto >= next) move(segments[chunk.last_moveto].at);
        pass(segments[chunk.end - 1].at);
      }
      next = chunk.end;
    }
    move(start_);
    add_whole_turns();
    return std::move(cut_);
  }

 private:
  void follow(std::span<const GPS_segment> segments) {
    for (size_t i = 0; i < segments.size(); i++) {
      if (segments[i].kind == SegmentKind::moveto) {
        move(segments[i].at);
      } else if (segments[i].kind == SegmentKind::curveto) {
        curve({pen_, segments[i].at, segments[i + 1].at, segments[i + 2].at});
        i += 2;
      } else {
        line(segments[i].at);
      }
    }
  }

  void line(GPS_point to) {
    ends_.push_back(to);
    while (!ends_.empty()) {
      const GPS_point end = ends_.back();
      const GPS_box box = GPS_box::around(pen_, end);
      if (box.meets(box_) && extent(box) > kLongestLine) {
        ends_.push_back(between(pen_, end, 0.5));
        continue;
      }
      ends_.pop_back();
      if (!box.meets(box_)) {
        pass(end);
      } else if (end != pen_ && lines_ == Lines::trimmed) {
        trim(end);
      } else if (GPS_passes_by(std::array{pen_, end}, near_)) {
        pass(entrance(box_, pen_, end));
        pass(end);
      } else if (end != pen_) {
        keep(end).lineto(end);
      }
    }
  }

  void trim(GPS_point end) {
    const GPS_point from = pen_;
    if (box_.nearest(from) != from) pass(entrance(box_, from, end));
    if (box_.nearest(end) == end) return keep(end).lineto(end);
    const bool misses = box_.nearest(pen_) != pen_;
    if (!misses) {
      const GPS_point exit = entrance(box_, end, from);
      keep(exit).lineto(exit);
    }
    pass(end);
  }

  // A curve much larger than the box is halved: most of its flattening would be wasted.
  void curve(const GPS_curve& whole) {
    curves_.push_back(whole);
    while (!curves_.empty()) {
      const GPS_curve piece = curves_.back();
      curves_.pop_back();
      const GPS_box box = piece.box();
      if (!box.meets(box_)) {
        pass(piece.end);
      } else if (extent(box) > largest_curve_) {
        curves_.push_back(piece.part(0.5, 1));
        curves_.push_back(piece.part(0, 0.5));
      } else {
        keep(piece.end).curveto(piece.control1, piece.control2, piece.end);
      }
    }
  }

  // Before a segment from the pen to `end` is added to the result.
  GPS_path& keep(GPS_point end) {
    if (!std::exchange(kept_, true)) {
      std::swap(lead_, rim_);
      cut_.path->moveto(pen_);
    } else if (!rim_.empty()) {
      if (rim_.back() != pen_) rim_.push_back(pen_);
      flush_rim();
    }
    pen_ = end;
    return *cut_.path;
  }

  void flush_rim() {
    for (const GPS_point p : rim_) cut_.path->lineto(p);
    rim_.clear();
  }

  void pass(GPS_point to) {
    if (rim_.empty()) rim_.push_back(box_.nearest(pen_));
    pen_ = to;
    const GPS_point p = box_.nearest(to);
    while (rim_.size() > 1 && in_line(rim_[rim_.size() - 2], rim_.back(), p)) rim_.pop_back();
    if (p != rim_.back()) rim_.push_back(p);
  }

  static bool in_line(GPS_point a, GPS_point b, GPS_point c) {
    return (a.x == b.x && b.x == c.x) || (a.y == b.y && b.y == c.y);
  }

  // Ends a subpath and begins the next.
  void move(GPS_point to) {
    line(start_);
    if (kept_) {
      // Last, so that the way out to the start and the way back melt too.
      for (const GPS_point p : lead_) pass(p);
      lead_.clear();
      flush_rim();
      cut_.path->closepath();
      cut_.has_edges = true;
    } else {
      cut_.winding += turns_of_rim();
      rim_.clear();
    }
    kept_ = false;
    start_ = pen_ = to;
  }

  // How often a subpath that never came near goes round the box: up its right side, that is.
  int turns_of_rim() const {
    const double middle = box_.centre().y;
    int turns = 0;
    for (size_t i = 1; i < rim_.size(); i++) {
      if (rim_[i].x == box_.x1) turns += (rim_[i].y > middle) - (rim_[i - 1].y > middle);
    }
    return turns;
  }

  void add_whole_turns() {
    std::array<GPS_point, 4> corners = box_.corners();
    if (cut_.winding < 0) std::swap(corners[1], corners[3]);
    for (int64_t i = 0; i < std::abs(cut_.winding); i++) cut_.path->add_polygon(corners);
  }

  const GPS_box box_;
  const GPS_box near_;  // a line that passes this by covers no pixel in the box
  const Lines lines_;
  const double largest_curve_;
  GPS_cut cut_;
  GPS_point start_, pen_;  // of the subpath as it was given
  bool kept_ = false;      // the result has something of this subpath
  Vec<GPS_point> rim_;     // points on the box's sides since the last segment that was kept
  Vec<GPS_point> lead_;    // the same before the first
  Vec<GPS_point> ends_;    // what is left of the line at hand, last first
  Vec<GPS_curve> curves_;
};

// Whether it isn't worth while to leave anything out.
bool is_near(const GPS_path& path, const GPS_strip& strip) {
  constexpr size_t kFewSegments = 16;
  return path.segments().size() < kFewSegments || !path.is_flat() ||
         std::ranges::none_of(path.box().corners(), [&](GPS_point p) { return strip.side_of(p); });
}

bool passes_by(const GPS_path& path, const GPS_box& box) {
  constexpr size_t kFewPoints = 12;
  const std::span<const GPS_segment> segments = path.segments();
  return segments.size() <= kFewPoints &&
         GPS_passes_by(std::views::transform(segments, &GPS_segment::at), box.grown(1));
}

GPS_cut cut_path(const PathRef& path, const GPS_box& window, Lines lines, const GPS_box& box) {
  const GPS_box near = GPS_bbox_intersection(window, kReachBox);
  if (!path->box().meets(near) || passes_by(*path, near)) return {GPS_new_path()};
  if (near.contains(path->box())) return {path, true};
  return Cutter(near, lines, GPS_bbox_intersection(box, kReachBox)).run(*path);
}

}  // namespace

GPS_cut GPS_cut_path(const PathRef& path, const GPS_box& box) {
  return cut_path(path, box, Lines::whole, box);
}

GPS_cut GPS_trim_path(const PathRef& path, const GPS_box& window, const GPS_box& box) {
  return cut_path(path, window, Lines::trimmed, box);
}

GPS_strip GPS_strip_around(const GPS_path& path, double room) {
  GPS_point along;
  for (GPS_path_walk walk(path); const GPS_pathelement* line = walk.next();) {
    if (line->kind == SegmentKind::moveto) continue;
    if (squared(line->to - line->from) > squared(along)) along = line->to - line->from;
  }
  const double size = length(along);
  GPS_strip strip = {size > 0 ? turned_left(along) * (1 / size) : GPS_point{1, 0}, HUGE_VAL,
                     -HUGE_VAL};
  for (const GPS_segment& segment : path.segments()) {
    const double at = dot(strip.across, segment.at);
    strip.from = std::min(strip.from, at - room);
    strip.to = std::max(strip.to, at + room);
  }
  return strip;
}

// Of points in a row beyond the same side, the line from the first to the last stays there, too.
PathRef GPS_trim_to_strip(const PathRef& path, const GPS_strip& strip) {
  if (is_near(*path, strip)) return path;
  PathRef trimmed = GPS_new_path();
  Vec<GPS_point> points;  // of the subpath
  int side = 0;
  size_t beyond = 0;  // how many of the last are on that side
  const auto add = [&](GPS_point p) {
    if (strip.side_of(p) != side) {
      side = strip.side_of(p);
      beyond = 0;
    }
    if (side != 0 && ++beyond > 2) points.pop_back();
    points.push_back(p);
  };
  const auto finish = [&] {
    if (points.size() > 2) trimmed->add_polygon(points);
    points.clear();
    beyond = 0;
  };
  for (GPS_path_walk walk(*path); const GPS_pathelement* element = walk.next();) {
    if (element->kind == SegmentKind::moveto) finish();
    if (element->kind != SegmentKind::closepath) add(element->to);
  }
  finish();
  return trimmed;
}

PathRef GPS_lines_near(const PathRef& edge, const GPS_strip& strip) {
  if (is_near(*edge, strip)) return edge;
  PathRef near = GPS_new_path();
  bool goes_on = false;
  for (GPS_path_walk walk(*edge); const GPS_pathelement* line = walk.next();) {
    const int side = strip.side_of(line->to);
    const bool is_kept =
        line->kind != SegmentKind::moveto && (side == 0 || strip.side_of(line->from) != side);
    if (is_kept && !goes_on) near->moveto(line->from);
    if (is_kept) near->lineto(line->to);
    goes_on = is_kept;
  }
  return near;
}

PathRef GPS_lines_near(const PathRef& edge, const GPS_box& box) {
  constexpr size_t kLong = 256;
  const std::span segments = edge->segments();
  if (segments.size() < kLong) return edge;
  PathRef near = GPS_new_path();
  bool goes_on = false, has_start = false;  // of the subpath
  size_t next = 0;
  for (const PathChunk& chunk : edge->chunks()) {
    const bool is_near = chunk.box.meets(box);
    if (is_near && !goes_on && next > 0) near->moveto(segments[next - 1].at);
    for (size_t i = next; is_near && i < chunk.end; i++) {
      const GPS_segment& segment = segments[i];
      if (segment.kind == SegmentKind::moveto) {
        // A closepath has left one of its own.
        if (!near->is_closed() || near->current_point() != segment.at) near->moveto(segment.at);
        has_start = true;
      } else if (segment.kind == SegmentKind::curveto) {
        near->curveto(segment.at, segments[i + 1].at, segments[i + 2].at);
        i += 2;
      } else if (segment.kind == SegmentKind::closepath && has_start) {
        near->closepath();
      } else {
        near->lineto(segment.at);
      }
    }
    goes_on = is_near;
    has_start = has_start && is_near;
    next = chunk.end;
  }
  return near;
}

}  // namespace rip::plugin::trapper
