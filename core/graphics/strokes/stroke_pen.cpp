// Fitting strokes to the grid, and the geometry that all strokers share.
//
// A shape paints every pixel that it touches, so a line as wide as asked for would come out up to a
// pixel wider, and lines of one width would differ by a pixel from place to place. An adjusted pen
// is made a fraction wider than a whole number of pixels, and its lines are put where both edges
// keep clear of pixel boundaries.
#include "core/graphics/strokes/stroke_pen.h"

#include <algorithm>
#include <cmath>

#include "core/graphics/page_frame.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/interp/parameters/system_params.h"

namespace rip {

namespace {

ps_point scaled(ps_point v, double factor) {
  return {v.x * factor, v.y * factor};
}

// The widths in pixels that a line may have along one axis.
struct AxisFit {
  double slack;  // by which it exceeds a whole number
  double margin;
  int minimum;
  bool thin;  // a line of no width gets the minimum

  // The width to draw instead of `width`.
  double operator()(double width, bool own_adjust) const {
    double whole = std::trunc(own_adjust ? width - 0.5 : width + 0.5);
    double least = std::trunc(minimum - 0.5);
    return (whole < least || thin ? least : whole) + slack - margin;
  }
};

double snap_for(double width) {
  bool odd = std::fmod(std::trunc(width), 2) != 0;
  return odd ? 0.5 + kPixelSlack : kPixelSlack;
}

// The device vector across a line whose direction in user space is `along`.
ps_point across(ps_point along, double width, const ps_matrix& matrix) {
  double length = std::hypot(along.x, along.y);
  if (length == 0) length = 1;
  ps_point v = transform_vector({-along.y * width / length, along.x * width / length}, matrix);
  return {std::fabs(v.x), std::fabs(v.y)};
}

// Stretches the drawing matrix so that upright and level lines get their widths in pixels. Answers
// the width in user space, which is 0 when no line is as wide as a pixel.
double adjust_pen(StrokePen& pen, double width, bool own_adjust, bool thin) {
  const int(&least)[2] = system_params.MinLineWidth;
  AxisFit fit_x{0.25, 0.025, least[0], thin};
  AxisFit fit_y{0.5, 0.05, least[1], thin};
  const ps_matrix& m = pen.inverse;
  ps_point upright = across({m.c, m.d}, width, pen.matrix);
  ps_point level = across({m.a, m.b}, width, pen.matrix);
  double upright_x = fit_x(upright.x, own_adjust), upright_y = fit_y(upright.y, own_adjust);
  double level_x = fit_x(level.x, own_adjust), level_y = fit_y(level.y, own_adjust);

  double sx = upright.x == 0 ? 1 : upright_x / upright.x;
  pen.draw.a *= sx, pen.draw.c *= sx;
  pen.draw_inverse.a /= sx, pen.draw_inverse.b /= sx;
  double sy = level.y == 0 ? 1 : level_y / level.y;
  pen.draw.b *= sy, pen.draw.d *= sy;
  pen.draw_inverse.c /= sy, pen.draw_inverse.d /= sy;
  pen.snap = {snap_for(upright_x), snap_for(level_y)};
  bool narrow = upright_x < 1 && upright_y < 1 && level_x < 1 && level_y < 1;
  return narrow ? 0 : width;
}

}  // namespace

StrokePen make_pen(const stroke_params& params) {
  StrokePen pen{};
  pen.matrix = params.matrix;
  pen.miter_limit = params.line.miter_limit;
  pen.cap = params.line.cap;
  pen.join = params.line.join;
  float width = params.line.width;
  if (!matrix_inverse(pen.matrix, pen.inverse)) {
    // What is squashed to a line still shows, as wide as the larger scale makes it.
    const ps_matrix& m = params.matrix;
    double scale = std::max({std::fabs(m.a), std::fabs(m.b), std::fabs(m.c), std::fabs(m.d)});
    if (scale == 0) width = 0, scale = 1;
    pen.matrix = make_matrix(scale, 0, 0, scale, 0, 0);
    pen.inverse = make_matrix(1 / scale, 0, 0, 1 / scale, 0, 0);
  }
  pen.draw = pen.matrix;
  pen.draw_inverse = pen.inverse;

  // On a smoothed page no line is less than half a pixel wide, or it would be next to white. Both
  // of its edges are painted.
  const int32_t least = std::max(page_frame.resampling_factor / 2 - 1, 0);
  const ps_matrix& m = pen.matrix;
  if (width * std::max(std::hypot(m.a, m.b), std::hypot(m.c, m.d)) < least) width = 0;

  pen.adjust = params.stroke_adjust;
  bool thin = false;
  if (system_params.MinLineWidth[0] > 1 || system_params.MinLineWidth[1] > 1) {
    pen.adjust = true;
    thin = width == 0;
    if (thin) width = 1;
  }
  pen.snap = {kPixelSlack, kPixelSlack};
  if (pen.adjust) {
    pen.shift = {0.125, 0.25};
    if (width != 0) {
      width = static_cast<float>(adjust_pen(pen, width, params.own_stroke_adjust, thin));
    }
  }
  if (width == 0) {
    width = static_cast<float>(least);
    const ps_matrix pixels = make_matrix(1, 0, 0, 1, 0, 0);
    pen.draw = width > 0 ? pixels : pen.matrix;
    pen.draw_inverse = width > 0 ? pixels : pen.inverse;
  }
  pen.half_width = width * 0.5f;
  return pen;
}

ps_point StrokePen::place(ps_point p) const {
  if (!adjust) return p;
  return {std::floor(p.x + snap.x) + shift.x, std::floor(p.y + snap.y) + shift.y};
}

ps_point StrokePen::offset(ps_point d, double& length) const {
  ps_point u = transform_vector(d, draw_inverse);
  length = std::sqrt(u.x * u.x + u.y * u.y);
  return transform_vector(scaled({-u.y, u.x}, half_width / length), draw);
}

ps_point StrokePen::tangent(ps_point offset) const {
  ps_point u = transform_vector(offset, draw_inverse);
  return transform_vector({u.y, -u.x}, draw);
}

// ---------------------------------------------------------------- corners

StrokeCorner::StrokeCorner(const StrokePen& pen, ps_point incoming, ps_point outgoing) {
  ps_point u1 = transform_vector(incoming, pen.draw_inverse);
  ps_point u2 = transform_vector(outgoing, pen.draw_inverse);
  incoming_first = u2.x * u1.y - u2.y * u1.x < 0;  // the turn leaves the offsets on the inside
  ps_point sum{u1.x + u2.x, u1.y + u2.y};
  if (incoming_first) {
    wa = {-incoming.x, -incoming.y};
    wb = {-outgoing.x, -outgoing.y};
    sum = {-sum.x, -sum.y};
  } else {
    wa = outgoing;
    wb = incoming;
  }
  // Both vectors are half a line width long, so their sum tells the angle between them.
  double r = pen.half_width;
  double length2 = sum.x * sum.x + sum.y * sum.y;
  sine = std::min(1.0, std::sqrt(length2) / (2 * r));
  miter = doubles_back() ? ps_point{0, 0}
                         : transform_vector(scaled(sum, 2 * r * r / length2), pen.draw);
}

int StrokeCorner::arcs(const StrokePen& pen, ps_point (&points)[6]) const {
  // The turn is twice the angle whose cosine `sine` is.
  bool one = 2 * sine * sine - 1 >= -1e-5;
  if (one) {
    double k = 4 * sine / (3 * (sine + 1));
    points[0] = {wb.x + k * (miter.x - wb.x), wb.y + k * (miter.y - wb.y)};
    points[1] = {wa.x + k * (miter.x - wa.x), wa.y + k * (miter.y - wa.y)};
    points[2] = wa;
    return 1;
  }
  double cosine = std::sqrt((1 + sine) / 2);
  double k = std::sqrt((1 - sine) / (1 + sine)) * 4 * cosine / (3 * (cosine + 1));
  ps_point ua = transform_vector(wa, pen.draw_inverse);
  ps_point ub = transform_vector(wb, pen.draw_inverse);
  ps_point across{ub.y - ua.y, ua.x - ub.x};
  across = scaled(across, pen.half_width / std::hypot(across.x, across.y));
  ps_point top = transform_vector(across, pen.draw);
  // Along the circle, which always runs clockwise from wb to wa.
  ps_point leave = transform_vector({ub.y, -ub.x}, pen.draw);
  ps_point pass = transform_vector({across.y, -across.x}, pen.draw);
  ps_point arrive = transform_vector({ua.y, -ua.x}, pen.draw);
  points[0] = {wb.x + k * leave.x, wb.y + k * leave.y};
  points[1] = {top.x - k * pass.x, top.y - k * pass.y};
  points[2] = top;
  points[3] = {top.x + k * pass.x, top.y + k * pass.y};
  points[4] = {wa.x - k * arrive.x, wa.y - k * arrive.y};
  points[5] = wa;
  return 2;
}

// ---------------------------------------------------------------- segments

SegmentWalk::SegmentWalk(const StrokePen& pen, const subpath_record& subpath)
    : pen_(pen), next_(subpath.first->next), at_(subpath.first->point()) {
  start_ = at_placed_ = pen.place(at_);
  lone_ = !next_ || next_->type == seg_implicit_close;
}

bool SegmentWalk::next(StrokeSegment& segment) {
  for (; next_ && next_->type != seg_implicit_close; next_ = next_->next) {
    const path_segment& s = *next_;
    closed_ = s.type == seg_closepath;
    ps_point d{s.x - at_.x, s.y - at_.y};
    if (std::fabs(d.x) < 0.5 && std::fabs(d.y) < 0.5) {
      // Too short, unless it is the whole subpath.
      bool whole = !drawn_ && s.type == seg_lineto && s.next &&
                   (s.next->type == seg_implicit_close || s.next->type == seg_closepath);
      if (!whole || (std::fabs(d.x) < 0.0875 && std::fabs(d.y) < 0.0875)) continue;
    }
    segment.from = at_;
    segment.to = s.point();
    segment.start = at_placed_;
    segment.end = pen_.place(segment.to);
    segment.offset = pen_.offset(d, segment.length);
    segment.mark = s.flags;
    segment.closing = closed_;
    at_ = segment.to;
    at_placed_ = segment.end;
    drawn_ = true;
    next_ = s.next;
    return true;
  }
  return false;
}

bool smooth_join(uint8_t mark, uint8_t previous_mark, bool dashed) {
  return mark != 0 && mark == previous_mark &&
         (dashed || (flatness < 2 && system_params.AdobeSetLineJoin));
}

}  // namespace rip
