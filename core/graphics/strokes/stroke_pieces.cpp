// The stroker for dashed lines: it paints every dash, join and cap as a shape of its own.
#include "core/graphics/paths/path_flatten.h"
#include "core/graphics/strokes/dash.h"
#include "core/graphics/strokes/stroke_shapes.h"
#include "core/graphics/strokes/vectors.h"
#include "core/interp/parameters/system_params.h"

namespace rip {

namespace {

// One stroker serves all subpaths of a stroke. For each segment subpath() lets body() draw the
// stripes first, because dashes() finds out on the way whether the vertex before them needs a join
// or a cap, and leaves the answer in the two pending flags. Pieces may overlap, since their union
// is the stroke.
class PieceStroker {
 public:
  PieceStroker(const StrokePen& pen, DashCursor* dash, path_record* out)
      : pen_(pen), dash_(dash), sink_(out) {}

  bool subpath(const subpath_record& subpath) {
    SegmentWalk walk(pen_, subpath);
    if (dash_) dash_->start();
    bool started_on = on();
    // Without dashes on() is true, so the null `dash_` is not followed here. A gap of no length at
    // the start counts as on, for a closed line can still be joined there.
    bool may_join_start = started_on || dash_->remaining() == 0;
    StrokeSegment segment;
    ps_point first{}, last{};
    uint8_t last_mark = 0;
    bool drawn = false;
    while (walk.next(segment)) {
      // Solid lines keep these values and so get a join at each vertex; only dashes() changes
      // them.
      join_pending_ = true;
      cap_pending_ = false;
      if (!body(segment, !drawn)) return false;
      if (!drawn) {
        first = segment.offset;
      } else if (join_pending_) {
        bool smooth = smooth_join(segment.mark, last_mark, dash_);
        if (!join(segment.start, last, segment.offset, smooth)) return false;
      } else if (cap_pending_ && !cap(segment.start, last)) {
        return false;
      }
      drawn = true;
      last = segment.offset;
      last_mark = segment.mark;
    }
    // No segment was long enough to draw: round caps leave a dot if the dashes start on, other
    // caps nothing.
    if (!drawn) {
      return pen_.cap != kRoundCap || !on() || walk.lone_moveto() || disc(walk.start());
    }
    // A closed line gets a join only if it is on at both ends. Otherwise each end that is on gets
    // its own cap.
    if (walk.closed() && may_join_start && on()) return join(walk.start(), last, first, false);
    return (!on() || cap(walk.at(), last)) &&
           (!started_on || cap(walk.start(), {-first.x, -first.y}));
  }

 private:
  bool on() const { return !dash_ || dash_->on(); }

  // For a line from (0, 0) to (10, 0) and n = (0, 2) the corners are (0, 2), (10, 2), (10, -2) and
  // (0, -2).
  bool stripe(ps_point from, ps_point to, ps_point n) {
    return sink_.polygon({plus(from, n), plus(to, n), minus(to, n), minus(from, n)}, false);
  }

  bool body(const StrokeSegment& segment, bool first) {
    if (!dash_) return stripe(segment.start, segment.end, segment.offset);
    return dashes(segment, first);
  }

  // The dashes of a segment. Decides what the vertex at its start gets: a join when a dash runs
  // through it, a cap when one ended there.
  bool dashes(const StrokeSegment& segment, bool first) {
    // Both flags describe the dash as the previous segment left it, so they are taken before
    // settle() moves the cursor on.
    join_pending_ = !dash_->used_up() && dash_->on();
    cap_pending_ = dash_->used_up() && dash_->on();
    dash_->settle();
    // A gap of no length at the vertex does not part the dashes on either side of it.
    if (dash_->remaining() == 0 && !dash_->on()) join_pending_ = true;
    // The start of the subpath is left to subpath(), which knows only at the end whether to join
    // or cap it.
    bool no_cap = first || join_pending_;

    ps_box visible;
    bool clipped = sink_.visible_box(segment.offset, visible);
    DashedLine line(*dash_, pen_.inverse, segment.from, segment.to, clipped ? &visible : nullptr);
    while (line.next()) {
      // Dashes are measured between the points of the path, and their ends are put on the grid one
      // by one.
      ps_point start = pen_.place(line.from()), end = pen_.place(line.to());
      if (dash_->on()) {
        if (!no_cap && !cap(start, {-segment.offset.x, -segment.offset.y})) return false;
        if (!stripe(start, end, segment.offset)) return false;
        if (line.element_ends() && !cap(end, segment.offset)) return false;
      }
      // The exemption outlives only a gap of no length after a joined vertex; any later dash in
      // the segment gets its starting cap.
      no_cap = no_cap && !first && !dash_->on() && dash_->remaining() == 0;
    }
    // next() also ends the loop when it fails, and ok() tells the two apart.
    return line.ok();
  }

  bool disc(ps_point centre) {
    OwnedPath shape;
    return make_disc(pen_, centre, shape) && sink_.shape(shape);
  }

  // `n` is the offset of a line that arrives at `at`; for the start of a line callers negate it,
  // which turns the cap round. With n = (0, 2) and an unscaled pen the tangent is (2, 0), so a
  // square cap at (10, 0) reaches x = 12.
  bool cap(ps_point at, ps_point n) {
    if (pen_.cap == kButtCap) return true;
    if (pen_.cap == kRoundCap && system_params.PoorStrokepath) return disc(at);
    ps_point t = pen_.tangent(n);
    if (pen_.cap == kRoundCap) {
      OwnedPath shape;
      return make_half_disc(at, n, t, shape) && sink_.shape(shape);
    }
    ps_point far = plus(at, t);
    return sink_.polygon({plus(at, n), plus(far, n), minus(far, n), minus(at, n)}, true);
  }

  bool join(ps_point at, ps_point incoming, ps_point outgoing, bool smooth) {
    bool round = smooth || pen_.join == kRoundJoin;
    // A full disc covers the join whatever its angle. Smooth joins do not take this way and end up
    // in fan().
    if (round && !smooth && system_params.PoorStrokepath) return disc(at);
    StrokeCorner corner(pen_, incoming, outgoing);
    if (round) return round_join(at, corner);
    // The miter's length over the line width is 1 / sine. At a right angle that is about 1.41, so
    // a limit of 1.5 gives a miter and 1.4 a bevel. Where the line doubles back there is no tip,
    // however high the limit.
    if (pen_.join == kMiterJoin && pen_.miter_limit * corner.sine >= 1 && !corner.doubles_back()) {
      return sink_.polygon({at, plus(at, corner.wb), plus(at, corner.miter), plus(at, corner.wa)},
                           true);
    }
    return sink_.polygon({at, plus(at, corner.wb), plus(at, corner.wa)}, true);
  }

  bool round_join(ps_point at, const StrokeCorner& corner) {
    ps_point arcs[6];
    int count = corner.arcs(pen_, arcs);
    OwnedPath wedge;
    if (!path_start(at, seg_moveto, wedge) || !path_lineto_device(plus(at, corner.wb), wedge)) {
      return false;
    }
    for (int i = 0; i < count; ++i) {
      // Each curve takes three points, two controls and an end; arcs() gives one curve or two.
      const ps_point* arc = arcs + 3 * i;
      if (!path_append_curve({plus(at, arc[0]), plus(at, arc[1]), plus(at, arc[2])}, wedge)) {
        return false;
      }
    }
    if (!path_close_subpath(seg_closepath, wedge)) return false;
    return system_params.PoorStrokepath ? fan(wedge) : sink_.shape(wedge);
  }

  // A wedge without curves: a triangle for each piece of its arc.
  bool fan(const path_record& wedge) {
    OwnedPath flat;
    if (!flatten_path(wedge, flat)) return false;
    const path_segment* centre = flat.first_subpath->first;
    // Relies on round_join's layout: the centre, then the arc from wb to wa, then a closepath,
    // which ends the loop. An arc in 4 pieces has 5 points and gives 4 triangles.
    for (const path_segment* s = centre->next; s->next->type == seg_lineto; s = s->next) {
      if (!sink_.polygon({centre->point(), s->point(), s->next->point()}, true)) return false;
    }
    return true;
  }

  const StrokePen& pen_;
  DashCursor* dash_;
  PieceSink sink_;
  // Valid only between body() and the decision about the vertex in subpath().
  bool join_pending_ = true;
  bool cap_pending_ = false;
};

}  // namespace

bool stroke_pieces(const StrokePen& pen, const subpath_record* path, DashCursor* dash,
                   path_record* out) {
  PieceStroker stroker(pen, dash, out);
  for (; path; path = path->next) {
    // Stops at the first failure; shapes already painted or appended are not taken back here.
    if (!stroker.subpath(*path)) return false;
  }
  return true;
}

}  // namespace rip
