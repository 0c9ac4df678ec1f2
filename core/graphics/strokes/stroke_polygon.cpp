// The stroker for solid lines: it walks along both sides of a subpath at once and paints what lies
// between as one polygon.
//
// Whichever way the line runs, the outline goes round it in the same direction, so that the nonzero
// rule fills a stroke that crosses itself.
#include <algorithm>

#include "core/dl/device_operations.h"
#include "core/graphics/paths/arc.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/graphics/strokes/stroke_pen.h"
#include "core/graphics/strokes/vectors.h"
#include "core/interp/errors.h"
#include "memory/growing_array.h"

namespace rip {

namespace {

// One side of the line as part of a path. The side that the outline comes back on grows at its
// front.
class PathSide {
 public:
  explicit PathSide(bool backwards) : backwards_(backwards) {}
  ~PathSide() {
    while (first_) {
      path_segment* next = first_->next;
      path_segment_free(first_);
      first_ = next;
    }
  }
  PathSide(const PathSide&) = delete;
  PathSide& operator=(const PathSide&) = delete;

  bool line(ps_point p) { return add(p, seg_lineto); }

  // From the point added last.
  bool curve(ps_point control1, ps_point control2, ps_point end) {
    curves_ = true;
    if (!backwards_) {
      return add(control1, seg_curveto) && add(control2, seg_curveto) && add(end, seg_curveto);
    }
    first_->type = seg_curveto;  // where the curve ends that starts at `end`
    return add(control1, seg_curveto) && add(control2, seg_curveto) && add(end, seg_lineto);
  }

  // Moves the points behind those of the path's last subpath, or to a new one.
  bool append_to(path_record& path, bool new_subpath) {
    if (!first_) return true;
    path_segment* first = first_;
    if (new_subpath) {
      subpath_record* subpath = subpath_alloc();
      if (!subpath) return raise_error(PsError::VMerror);
      *subpath = {first, nullptr};
      first->type = seg_moveto;
      (path.current_subpath ? path.current_subpath->next : path.first_subpath) = subpath;
      path.current_subpath = subpath;
    } else {
      path.last_segment->next = first;
    }
    path.last_segment = last_;
    path.has_curves |= curves_;
    first_ = last_ = nullptr;
    return true;
  }

 private:
  bool add(ps_point p, SegmentType type) {
    path_segment* segment = path_segment_alloc();
    if (!segment) return raise_error(PsError::VMerror);
    *segment = {p.x, p.y, nullptr, type, 0};
    if (!first_) {
      first_ = last_ = segment;
    } else if (backwards_) {
      segment->next = first_;
      first_ = segment;
    } else {
      last_->next = segment;
      last_ = segment;
    }
    return true;
  }

  path_segment* first_ = nullptr;
  path_segment* last_ = nullptr;
  bool backwards_;
  bool curves_ = false;
};

// One side of the line as pixels, to be painted at once. The side that the outline comes back on is
// read from its end.
class PixelSide {
 public:
  explicit PixelSide(bool backwards) : backwards_(backwards) {}

  void clear() { points_.clear(); }
  bool line(ps_point p) {
    last_ = p;
    pixel at{device_pixel(p.x), device_pixel(p.y)};
    if (!points_.empty() && at.x == at_.x && at.y == at_.y && within_reach(p)) return true;
    at_ = at;
    return points_.push(p);
  }
  bool curve(ps_point control1, ps_point control2, ps_point end) {
    return flatten_cubic({last_, control1, control2, end}, [this](ps_point p) { return line(p); });
  }

  // Goes on with the edges, or starts a contour of its own.
  bool add_to(EdgeBuilder& edges, bool new_contour) const {
    for (size_t i = 0; i < points_.size(); ++i) {
      const ps_point& p = points_[backwards_ ? points_.size() - 1 - i : i];
      if (new_contour && i == 0) {
        edges.move_to(p);
      } else if (!edges.line_to(p)) {
        return false;
      }
    }
    return true;
  }
  bool close(EdgeBuilder& edges) const {
    const ps_point& p = points_[backwards_ ? points_.size() - 1 : 0];
    return edges.line_to(p);
  }

 private:
  struct pixel {
    int32_t x;
    int32_t y;
  };
  GrowingArray<ps_point, 64> points_;  // one for each pixel
  pixel at_ = {};
  ps_point last_{};
  bool backwards_;
};

// The outline of one subpath: a cap, the right side, another cap, and back on the left side. Closed
// lines have two contours and no caps.
template <typename Side>
class Outline {
 public:
  explicit Outline(const StrokePen& pen) : pen_(pen) {}

  bool join(ps_point at, const StrokeSegment& incoming, const StrokeSegment& outgoing,
            bool smooth) {
    StrokeCorner corner(pen_, incoming.offset, outgoing.offset);
    Side& outer = corner.incoming_first ? right_ : left_;
    Side& inner = corner.incoming_first ? left_ : right_;
    ps_point from = corner.incoming_first ? corner.wa : corner.wb;
    ps_point to = corner.incoming_first ? corner.wb : corner.wa;
    return inner_corner(inner, at, corner, from, to, incoming.length, outgoing.length) &&
           outer_corner(outer, at, corner, from, to, smooth);
  }

  // Leads round the end of the line, from the right side to the left one. `n` is the offset of a
  // line that arrives there.
  bool end_cap(ps_point at, ps_point n, uint8_t style) { return cap(right_, at, n, style); }
  bool start_cap(ps_point at, ps_point n, uint8_t style) { return cap(start_, at, n, style); }

  Side& start() { return start_; }
  Side& right() { return right_; }
  Side& left() { return left_; }

 private:
  bool outer_corner(Side& side, ps_point at, const StrokeCorner& corner, ps_point from, ps_point to,
                    bool smooth) {
    if (smooth || pen_.join == kRoundJoin)
      return side.line(plus(at, from)) && arc(side, at, corner);
    if (pen_.join == kMiterJoin && pen_.miter_limit * corner.sine >= 1 && !corner.doubles_back()) {
      return side.line(plus(at, corner.miter));
    }
    return side.line(plus(at, from)) && side.line(plus(at, to));
  }

  // The arcs run from wb to wa, which may be against the line.
  bool arc(Side& side, ps_point at, const StrokeCorner& corner) {
    ps_point p[7];
    p[0] = corner.wb;
    ps_point arcs[6];
    int count = 3 * corner.arcs(pen_, arcs);
    std::copy(arcs, arcs + count, p + 1);
    if (corner.incoming_first) std::reverse(p, p + count + 1);
    for (int i = 1; i < count; i += 3) {
      if (!side.curve(plus(at, p[i]), plus(at, p[i + 1]), plus(at, p[i + 2]))) return false;
    }
    return true;
  }

  // Both edges meet in one point unless a segment ends before it. `from` and `to` are the outer
  // offsets.
  bool inner_corner(Side& side, ps_point at, const StrokeCorner& corner, ps_point from, ps_point to,
                    double incoming_length, double outgoing_length) {
    if (!corner.doubles_back()) {
      double r = pen_.half_width, far = r / corner.sine;
      double reach = 4 * (far * far - r * r);
      double shorter = std::min(incoming_length, outgoing_length);
      if (reach < shorter * shorter) return side.line(minus(at, corner.miter));
    }
    return side.line(minus(at, from)) && side.line(at) && side.line(minus(at, to));
  }

  bool cap(Side& side, ps_point at, ps_point n, uint8_t style) {
    ps_point t = style == kButtCap ? ps_point{} : pen_.tangent(n);
    if (style != kButtCap && style != kRoundCap) at = plus(at, t);
    if (!side.line(minus(at, n))) return false;
    if (style != kRoundCap) return side.line(plus(at, n));
    return quarter(side, at, {-n.x, -n.y}, t) && quarter(side, at, t, n);
  }

  static bool quarter(Side& side, ps_point at, ps_point from, ps_point to) {
    constexpr double k = kQuarterHandle;
    return side.curve({at.x + from.x + k * to.x, at.y + from.y + k * to.y},
                      {at.x + to.x + k * from.x, at.y + to.y + k * from.y}, plus(at, to));
  }

  const StrokePen& pen_;
  Side start_{false};
  Side right_{false};  // where the offsets point away from ...
  Side left_{true};    // ... and to
};

// A level or upright line without caps is a rectangle of pixels.
bool axis_rectangle(const StrokeSegment& line, pixel_box& box) {
  ps_point corners[4] = {plus(line.start, line.offset), plus(line.end, line.offset),
                         minus(line.end, line.offset), minus(line.start, line.offset)};
  int32_t x[4], y[4];
  for (int i = 0; i < 4; ++i) {
    x[i] = device_pixel(corners[i].x);
    y[i] = device_pixel(corners[i].y);
  }
  bool upright = x[0] == x[1] && x[2] == x[3] && y[0] == y[3] && y[1] == y[2];
  bool level = y[0] == y[1] && y[2] == y[3] && x[0] == x[3] && x[1] == x[2];
  if (!upright && !level) return false;
  box = {std::min(x[0], x[2]), std::min(y[0], y[2]), std::max(x[0], x[2]), std::max(y[0], y[2])};
  return int64_t{box.x2} - box.x1 < 65535 && int64_t{box.y2} - box.y1 < 65535;
}

// The direction of a curve at its first point; 0 when all of them are one.
ps_point direction(std::initializer_list<ps_point> curve) {
  constexpr double kApart = 1e-3;
  for (ps_point p : curve) {
    const ps_point d = minus(p, *curve.begin());
    if (std::fabs(d.x) + std::fabs(d.y) > kApart) return d;
  }
  return {0, 0};
}

// A line ends at a right angle to its curve. The last piece of the flattened curve is off by some
// degrees: where a wide ring comes back to its start, that would leave a wedge of paper.
class CurveEnds {
 public:
  explicit CurveEnds(const subpath_record& subpath) {
    const path_segment *s = subpath.first, *next = s->next;
    if (next && next->type == seg_curveto) leaving_ = out_of(*s);
    for (; next && next->type != seg_implicit_close; next = s->next) {
      const bool is_curve = next->type == seg_curveto;
      arriving_ = is_curve ? into(*s) : ps_point{0, 0};
      s = is_curve ? next->next->next : next;
    }
  }

  void turn_first(const StrokePen& pen, StrokeSegment& segment) const {
    turn(pen, leaving_, segment);
  }
  void turn_last(const StrokePen& pen, StrokeSegment& segment) const {
    turn(pen, arriving_, segment);
  }

 private:
  // Of the curve that follows the segment.
  static ps_point out_of(const path_segment& s) {
    const path_segment &a = *s.next, &b = *a.next, &end = *b.next;
    return direction({s.point(), a.point(), b.point(), end.point()});
  }
  static ps_point into(const path_segment& s) {
    const path_segment &a = *s.next, &b = *a.next, &end = *b.next;
    return minus({0, 0}, direction({end.point(), b.point(), a.point(), s.point()}));
  }

  static void turn(const StrokePen& pen, ps_point along, StrokeSegment& segment) {
    constexpr double kMostTurn = 0.7;  // a cosine: beyond it, the end is a hook too small to show
    const ps_point d = minus(segment.to, segment.from);
    const bool agrees = along.x * d.x + along.y * d.y >
                        kMostTurn * std::hypot(along.x, along.y) * std::hypot(d.x, d.y);
    double length;
    if (segment.mark != 0 && agrees) segment.offset = pen.offset(along, length);
  }

  ps_point leaving_ = {0, 0}, arriving_ = {0, 0};
};

enum class Result { failed, nothing, open, closed, rectangle };

// Walks along a subpath; `curved` is null or what it was before its curves were flattened. With
// `box` a level or upright line may come back as a rectangle.
template <typename Side>
Result outline_subpath(const StrokePen& pen, const subpath_record& subpath,
                       const subpath_record* curved, Outline<Side>& outline, pixel_box* box) {
  SegmentWalk walk(pen, subpath);
  StrokeSegment first, last, segment;
  int drawn = 0;
  uint8_t cap = pen.cap;
  while (walk.next(segment)) {
    if (drawn == 1 && segment.closing) {
      // There and back: the line turns round at both ends.
      cap = pen.join == kRoundJoin ? kRoundCap : kButtCap;
      break;
    }
    if (drawn == 0) {
      first = segment;
    } else if (!outline.join(segment.start, last, segment,
                             smooth_join(segment.mark, last.mark, false))) {
      return Result::failed;
    }
    last = segment;
    ++drawn;
  }
  if (drawn == 0) {
    if (cap != kRoundCap || walk.lone_moveto()) return Result::nothing;
    first.offset = last.offset = transform_vector({pen.half_width, 0}, pen.draw);
    last.end = walk.start();
  } else if (walk.closed() && drawn > 1) {
    return outline.join(walk.start(), last, first, false) ? Result::closed : Result::failed;
  } else if (box && drawn == 1 && cap == kButtCap && axis_rectangle(first, *box)) {
    return Result::rectangle;
  } else if (curved) {
    const CurveEnds ends(*curved);
    ends.turn_first(pen, first);
    ends.turn_last(pen, last);
  }
  bool ok = outline.start_cap(walk.start(), {-first.offset.x, -first.offset.y}, cap) &&
            outline.end_cap(last.end, last.offset, cap);
  return ok ? Result::open : Result::failed;
}

const subpath_record* next_of(const subpath_record* subpath) {
  return subpath ? subpath->next : nullptr;
}

bool append_outlines(const StrokePen& pen, const subpath_record* path, const subpath_record* curved,
                     path_record& out) {
  for (; path; path = path->next, curved = next_of(curved)) {
    if (!check_interrupt()) return false;
    Outline<PathSide> outline(pen);
    switch (outline_subpath(pen, *path, curved, outline, nullptr)) {
      case Result::failed:
        return false;
      case Result::closed:
        if (!outline.right().append_to(out, true) || !path_close_subpath(seg_closepath, out) ||
            !outline.left().append_to(out, true) || !path_close_subpath(seg_closepath, out)) {
          return false;
        }
        break;
      case Result::open:
        if (!outline.start().append_to(out, true) || !outline.right().append_to(out, false) ||
            !outline.left().append_to(out, false) || !path_close_subpath(seg_closepath, out)) {
          return false;
        }
        break;
      default:
        break;
    }
  }
  return true;
}

bool paint_outline(Outline<PixelSide>& outline, bool closed) {
  EdgeBuilder edges(current_gstate->clip.box);
  bool ok = closed ? outline.right().add_to(edges, true) && outline.right().close(edges) &&
                         outline.left().add_to(edges, true) && outline.left().close(edges)
                   : outline.start().add_to(edges, true) && outline.right().add_to(edges, false) &&
                         outline.left().add_to(edges, false) && outline.start().close(edges);
  edge_list* list = nullptr;
  return ok && edges.edge_list_close(list) && device_ops.fill_edges(kFillNonzero, list);
}

bool paint_outlines(const StrokePen& pen, const subpath_record* path,
                    const subpath_record* curved) {
  Outline<PixelSide> outline(pen);  // its memory serves for all of them
  for (; path; path = path->next, curved = next_of(curved)) {
    if (!check_interrupt()) return false;
    outline.start().clear();
    outline.right().clear();
    outline.left().clear();
    pixel_box box;
    Result result = outline_subpath(pen, *path, curved, outline, &box);
    if (result == Result::failed) return false;
    if (result == Result::nothing) continue;
    if (result == Result::rectangle ? !device_ops.fill_rectangle(box)
                                    : !paint_outline(outline, result == Result::closed)) {
      return false;
    }
  }
  return true;
}

}  // namespace

bool stroke_polygon(const StrokePen& pen, const subpath_record* path, path_record* out,
                    const subpath_record* curved) {
  return out ? append_outlines(pen, path, curved, *out) : paint_outlines(pen, path, curved);
}

}  // namespace rip
