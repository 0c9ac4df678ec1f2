// The pen of a stroke: how wide it is where, and where its lines run on the grid of pixels.
#pragma once

#include "core/graphics/strokes/stroke.h"

namespace rip {

struct StrokePen {
  ps_matrix matrix;  // of the stroke as asked for ...
  ps_matrix inverse;
  ps_matrix draw;  // ... and as drawn, with a width that fits the pixels
  ps_matrix draw_inverse;
  float half_width;  // in the space that `draw` comes from; 0 is a thin line
  float miter_limit;
  uint8_t cap;
  uint8_t join;
  bool adjust;
  ps_point snap;   // added before a point is moved onto the grid ...
  ps_point shift;  // ... and after

  ps_point place(ps_point p) const;

  // The vector in device space from a line along `d` to the edge of its stroke, at a right angle in
  // the space that `draw` comes from. `length` becomes that of `d` there.
  ps_point offset(ps_point d, double& length) const;
  // The vector as long as an offset and, in user space, at a right angle to it: along the line.
  ps_point tangent(ps_point offset) const;
};

enum LineCap : uint8_t { kButtCap, kRoundCap };      // any other is square
enum LineJoin : uint8_t { kMiterJoin, kRoundJoin };  // any other is bevelled

StrokePen make_pen(const stroke_params& params);

// Where two segments meet: offset `wa` and `wb` lead to the outer corners of their strokes, in the
// direction in which the pieces of a join are drawn.
struct StrokeCorner {
  StrokeCorner(const StrokePen& pen, ps_point incoming, ps_point outgoing);

  ps_point wa;
  ps_point wb;
  ps_point miter;       // to the tip of a miter; 0 where the line doubles back
  double sine;          // of half the angle between the segments
  bool incoming_first;  // the outer side runs from wa to wb

  bool doubles_back() const { return sine < 1e-5; }
  // A round join as one or two curves from wb to wa: control points and ends relative to the
  // corner.
  int arcs(const StrokePen& pen, ps_point (&points)[6]) const;
};

// One segment that is long enough to draw.
struct StrokeSegment {
  ps_point from;  // as in the path
  ps_point to;
  ps_point start;  // on the grid
  ps_point end;
  ps_point offset;
  double length;  // in user space
  uint8_t mark;   // of the curve that it is a piece of
  bool closing;   // the line of a closepath
};

// Walks the segments of a subpath. Those under half a pixel are merged into the next.
class SegmentWalk {
 public:
  SegmentWalk(const StrokePen& pen, const subpath_record& subpath);
  bool next(StrokeSegment& segment);

  bool drawn() const { return drawn_; }
  bool closed() const { return closed_; }  // by a closepath; known at the end
  ps_point start() const { return start_; }
  ps_point at() const { return at_placed_; }
  // A moveto that leads nowhere paints nothing, whatever the caps.
  bool lone_moveto() const { return lone_; }

 private:
  const StrokePen& pen_;
  const path_segment* next_;
  ps_point at_;
  ps_point at_placed_;
  ps_point start_;
  bool drawn_ = false;
  bool closed_ = false;
  bool lone_;
};

// Pieces of one curve meet round whatever the join.
bool smooth_join(uint8_t mark, uint8_t previous_mark, bool dashed);

}  // namespace rip
