// The instructions that measure, move and mark points.
#include "core/fonts/truetype/tt_machine.h"

namespace rip {
namespace {

// Bits within the opcode of a relative move. move_stack_relative has no such opcode to pass on and
// makes one up, from kSetRp0 or nothing.
enum RelativeMove : uint8_t { kRound = 0x04, kKeepMinimum = 0x08, kSetRp0 = 0x10 };

TtVector times(F26Dot6 length, TtVector unit) {
  return {tt_short_frac_mul(length, unit.x), tt_short_frac_mul(length, unit.y)};
}

// Subtracts in 64 bits, so that two distances far apart with opposite signs don't wrap and pass a
// cut-in test.
int64_t apart(int32_t a, int32_t b) {
  return tt_magnitude(int64_t{a} - b);
}

}  // namespace

// ---------------------------------------------------------------- measuring and moving

// Points of the twilight zone were never in font units.
F26Dot6 TtMachine::unhinted_distance(const TtPoint& from, const TtPoint& to) const {
  // These positions are in pixels already, so they must not go through size_.scale.
  if (is_twilight(0) || is_twilight(1)) return dual_project(to.reference - from.reference);
  // The difference is projected in font units and scaled once. Scaling both ends first would round
  // twice and could change the last bit.
  return size_.scale(dual_project(to.unscaled - from.unscaled));
}

// The step along the freedom vector that shows as `distance` along the projection.
TtVector TtMachine::step_for(F26Dot6 distance) const {
  // The vectors agree, so no division is needed. Otherwise the step is lengthened: with freedom_
  // at (11585, 11585) and dot_ 11585, a distance of 64 gives the step (64, 64).
  if (dot_ == kUnitOne) return times(distance, freedom_);
  return {tt_long_mul_div(distance, freedom_.x, dot_), tt_long_mul_div(distance, freedom_.y, dot_)};
}

// Moves by a ready vector. The marks follow the freedom vector, not the step, so even a step of
// zero touches the point. While astray_ is set, the point keeps both its place and its marks.
void TtMachine::shift(TtPoint& point, TtVector by) const {
  if (astray_) return;
  point.current = point.current + by;
  if (freedom_.x != 0) point.touched |= TtPoint::kTouchedX;
  if (freedom_.y != 0) point.touched |= TtPoint::kTouchedY;
}

// Moves a point until its projection has changed by `distance`. With move_axis_ on x or y the
// distance is added as it is, without a product to round; other directions go through step_for. A
// distance of 0 still touches the point.
void TtMachine::move(TtPoint& point, F26Dot6 distance) const {
  if (astray_) return;
  if (move_axis_ == Axis::x) {
    point.current.x = tt_add(point.current.x, distance);
    point.touched |= TtPoint::kTouchedX;
  } else if (move_axis_ == Axis::y) {
    point.current.y = tt_add(point.current.y, distance);
    point.touched |= TtPoint::kTouchedY;
  } else {
    shift(point, step_for(distance));
  }
}

// Pops loop_ point numbers and hands over each point. Callers look up their reference points
// first, because the state of astray_ on entry is what every round starts from.
template <typename Each>
void TtMachine::for_looped_points(int pointer, Each&& each) {
  // If a reference point was missing already, astray_ stays set for all rounds: the numbers are
  // still popped, but move and shift change nothing.
  const bool reference_missing = astray_;
  // Fonts in wide use count more points than they give, to no harm.
  loop_ = std::min(loop_, static_cast<int32_t>(depth()));
  // Each point costs one step of the budget, which ends long loops. A loop_ of zero or less
  // handles no point.
  for (; loop_ > 0 && --memory_.budget >= 0; --loop_) {
    each(point(pointer, pop()));
    // One wrong point number must not keep the points after it from moving.
    astray_ = reference_missing;
  }
  // The count holds for one instruction only, also when the budget ended the loop early.
  loop_ = 1;
}

// The hinted place is measured along the projection vector, the unhinted one along the dual
// projection.
void TtMachine::get_coordinate(bool unhinted) {
  const TtPoint& p = point(2, pop());
  push(unhinted ? dual_project(p.reference) : project(p.current));
}

// The value lies above the point number. The point moves by what is lacking: from 70 to a value of
// 64 it goes by -6.
void TtMachine::set_coordinate() {
  F26Dot6 value = pop();
  TtPoint& p = point(2, pop());
  move(p, tt_sub(value, project(p.current)));
  // A twilight point has no outline behind it, so its new place also becomes the one that later
  // unhinted distances start from.
  if (is_twilight(2)) p.reference = p.current;
}

// The number on top belongs to the zone of pointer 1, the one below it to pointer 0; the result
// runs from the first to the second.
void TtMachine::measure_distance(bool current) {
  const TtPoint& from = point(1, pop());
  const TtPoint& to = point(0, pop());
  const F26Dot6 distance =
      current ? project(to.current - from.current) : unhinted_distance(from, to);
  // Something is pushed even when a point was missing, so that the program finds its stack as deep
  // as it expects.
  push(astray_ ? 0 : distance);
}

// ---------------------------------------------------------------- moves with reference points

void TtMachine::place_in_twilight(TtPoint& point, TtVector from, F26Dot6 distance) const {
  // Sets the unhinted and the current place together, `distance` along the projection vector and
  // not the freedom vector. The callers go on with their usual move from there.
  if (!astray_) point.current = point.reference = from + times(distance, projection_);
}

// Swaps a distance near the single width for that width; a cut-in of 0 turns this off. With a
// stretched width of 64 and a cut-in of 16, 70 becomes 64, but 80 stays, since a difference equal
// to the cut-in is too large.
F26Dot6 TtMachine::with_single_width(F26Dot6 distance) const {
  if (state_.single_width_cut_in == 0) return distance;
  F26Dot6 width = stretched(state_.single_width);
  if (apart(distance, width) >= state_.single_width_cut_in) return distance;
  return distance < 0 ? tt_sub(0, width) : width;
}

// Without rounding the point moves by 0, which leaves it in place but marks it as touched. It
// becomes reference point 0 and 1 either way.
void TtMachine::move_direct_absolute(bool round) {
  TtPoint& p = point(0, rp_[0] = rp_[1] = pop());
  F26Dot6 at = project(p.current);
  move(p, round ? tt_sub(state_.rounding.round(at), at) : 0);
}

// The number of the control value lies above that of the point. In the twilight zone the point is
// first created at the target, measured from the origin.
void TtMachine::move_indirect_absolute(bool round) {
  F26Dot6 target = control_value(pop());
  TtPoint& p = point(0, rp_[0] = rp_[1] = pop());
  if (is_twilight(0)) place_in_twilight(p, {}, target);
  F26Dot6 at = project(p.current);
  if (round) {
    // The cut-in counts only when rounding. With a cut-in of 68, a point at 100 and a target of
    // 180 are 80 apart, so 100 is rounded instead of the control value.
    target = state_.rounding.round(apart(target, at) > state_.control_value_cut_in ? at : target);
  }
  move(p, tt_sub(target, at));
}

// The common end of the relative moves: settles the distance, moves the point to it from reference
// point 0, then updates the reference points. `unhinted` serves only to tell the direction of the
// minimum.
void TtMachine::finish_relative_move(uint8_t opcode, int32_t number, F26Dot6 distance,
                                     F26Dot6 unhinted) {
  if (opcode & kRound) distance = state_.rounding.round(distance);
  // The minimum comes after rounding, so that a stem rounded to nothing still gets it. With a
  // minimum of 64 and an unhinted distance of -20, a distance rounded to 0 becomes -64.
  if (opcode & kKeepMinimum) {
    distance = unhinted >= 0 ? std::max(distance, state_.minimum_distance)
                             : std::min(distance, tt_sub(0, state_.minimum_distance));
  }
  TtPoint& p = point(1, number);
  move(p, tt_sub(distance, project(p.current - point(0, rp_[0]).current)));
  // The old reference point 0 has to be saved here before kSetRp0 replaces it.
  rp_[1] = rp_[0];
  rp_[2] = number;
  if (opcode & kSetRp0) rp_[0] = number;
}

// The outline's own distance is both what is rounded and what gives the direction, so no control
// value takes part.
void TtMachine::move_direct_relative(uint8_t opcode) {
  int32_t number = pop();
  F26Dot6 distance = with_single_width(unhinted_distance(point(0, rp_[0]), point(1, number)));
  finish_relative_move(opcode, number, distance, distance);
}

// The number of the control value lies above that of the point. The control value's distance is
// then checked against the outline's before it is used.
void TtMachine::move_indirect_relative(uint8_t opcode) {
  F26Dot6 distance = with_single_width(control_value(pop()));
  int32_t number = pop();
  TtPoint& p = point(1, number);
  const TtPoint& from = point(0, rp_[0]);
  // The point is created at this distance from the reference, so the unhinted distance measured
  // next comes out about the same.
  if (is_twilight(1)) place_in_twilight(p, from.reference, distance);
  F26Dot6 unhinted = dual_project(p.reference - from.reference);
  // The exclusive or is negative just when the signs differ; 0 counts as positive. This must
  // precede the cut-in test: for -100 in the outline and a control value of 110, the flipped -110
  // is 10 away, the unflipped one 210.
  if (state_.auto_flip && (unhinted ^ distance) < 0) distance = tt_sub(0, distance);
  if ((opcode & kRound) && apart(distance, unhinted) > state_.control_value_cut_in) {
    distance = unhinted;
  }
  finish_relative_move(opcode, number, distance, unhinted);
}

// The distance lies above the point number. Neither kRound nor kKeepMinimum is passed on, so the
// distance is used exactly.
void TtMachine::move_stack_relative(bool set_rp0) {
  F26Dot6 distance = pop();
  int32_t number = pop();
  if (is_twilight(1)) place_in_twilight(point(1, number), point(0, rp_[0]).reference, distance);
  finish_relative_move(set_rp0 ? kSetRp0 : 0, number, distance, distance);
}

// ---------------------------------------------------------------- alignment

void TtMachine::align_to_reference() {
  const TtPoint& to = point(0, rp_[0]);
  for_looped_points(1, [&](TtPoint& p) { move(p, tt_sub(0, project(p.current - to.current))); });
}

// Both points meet halfway. For a distance of 5 the second moves by 2 and the first by 2 - 5 = -3,
// so that the odd unit isn't lost.
void TtMachine::align_points() {
  TtPoint& first = point(0, pop());
  TtPoint& second = point(1, pop());
  F26Dot6 distance = project(first.current - second.current);
  move(second, distance >> 1);
  move(first, tt_sub(distance >> 1, distance));
}

namespace {

// Of the lines from a0 along a and from b0 along b. Every quotient has the larger number below, so
// that it fits into 2.30.
TtVector crossing(TtVector a0, TtVector a, TtVector b0, TtVector b) {
  TtVector gap = a0 - b0;
  int32_t n, m;  // the lines meet at a0 + a n / m
  // A level or upright b needs no slope. With a0 (0, 0), a (10, 20) and b at a height of 10, n is
  // -10 and m is -20, so the lines meet halfway along a, at (5, 10).
  if (b.y == 0) {
    // Lines along the two axes meet in a point that can be read off, without rounding.
    if (a.x == 0) return {a0.x, b0.y};
    n = gap.y;
    m = tt_sub(0, a.y);
  } else if (b.x == 0) {
    if (a.y == 0) return {b0.x, a0.y};
    n = gap.x;
    m = tt_sub(0, a.x);
  } else if (tt_magnitude(b.x) <= tt_magnitude(b.y)) {
    // The smaller part is divided by the larger, so the slope is at most 1. Taking b's slope out
    // of both gap and a leaves one equation for n / m.
    F2Dot30 slope = tt_frac_div(b.x, b.y);
    n = tt_sub(tt_frac_mul(gap.y, slope), gap.x);
    m = tt_sub(a.x, tt_frac_mul(a.y, slope));
  } else {
    F2Dot30 slope = tt_frac_div(b.y, b.x);
    n = tt_sub(gap.y, tt_frac_mul(gap.x, slope));
    m = tt_sub(tt_frac_mul(a.x, slope), a.y);
  }
  auto half = [](TtVector v) { return TtVector{v.x >> 1, v.y >> 1}; };
  // Parallel lines don't meet; the result is the middle between their midpoints. Lines from (0, 0)
  // to (8, 0) and from (0, 4) to (8, 4) give (4, 2).
  if (m == 0) return half(a0 + half(a) + b0 + half(b));
  // Here n / m is 1 or more and might not fit, so a is divided by m / n instead. For n = 30 and m
  // = 10, a part of 10 divided by 1/3 gives 30.
  if (tt_magnitude(n) >= tt_magnitude(m)) {
    F2Dot30 inverse = tt_frac_div(m, n);
    return a0 + TtVector{tt_frac_div(a.x, inverse), tt_frac_div(a.y, inverse)};
  }
  F2Dot30 part = tt_frac_div(n, m);
  return a0 + TtVector{tt_frac_mul(a.x, part), tt_frac_mul(a.y, part)};
}

}  // namespace

// Line b comes off the stack first, end before start, then line a, then the point to place. They
// belong to zone pointers 0, 1 and 2.
void TtMachine::intersect() {
  TtVector b1 = point(0, pop()).current, b0 = point(0, pop()).current;
  TtVector a1 = point(1, pop()).current, a0 = point(1, pop()).current;
  TtPoint& p = point(2, pop());
  // Checked only after all five numbers are popped, so that a missing point doesn't upset the
  // stack.
  if (astray_) return;
  p.current = crossing(a0, a1 - a0, b0, b1 - b0);
  // The point is set outright, so it is touched on both axes whatever the freedom vector.
  p.touched = TtPoint::kTouchedX | TtPoint::kTouchedY;
}

// Puts a line on the simplest slope near its own: one whose steps on the grid repeat soon.
void TtMachine::adjust_angle() {
  struct Slope {
    TtVector normal;
    F26Dot6 weight;  // the length of the normal
  };
  // Must stay sorted by weight, because the search stops at the first one too heavy. {-1, 2} is
  // the normal of a line that rises 1 in 2, and its weight is 64 times the root of 5, about 143.
  constexpr Slope kSlopes[] = {{{0, 1}, 64},   {{-1, 1}, 91},  {{-1, 2}, 143}, {{-1, 3}, 202},
                               {{-2, 3}, 231}, {{-1, 4}, 264}, {{-3, 4}, 320}, {{-1, 5}, 326},
                               {{-2, 5}, 345}, {{-3, 5}, 373}, {{-1, 6}, 389}, {{-4, 5}, 410},
                               {{-1, 7}, 453}, {{-2, 7}, 466}, {{-3, 7}, 487}, {{-5, 6}, 500},
                               {{-4, 7}, 516}, {{-1, 8}, 516}, {{-3, 8}, 547}, {{-5, 7}, 551}};
  TtPoint& p = point(1, pop());
  const TtVector line = p.current - point(0, rp_[0]).current, kept = projection_;
  // Above all the weights, so the search gets started. If no slope costs less, `off` stays 0 and
  // the point is only touched.
  int64_t best = 640;
  F26Dot6 off = 0;
  for (const Slope& slope : kSlopes) {
    if (slope.weight >= best) break;
    TtVector normal = tt_unit_vector(slope.normal);  // for a line in the first octant
    // The table covers one octant. Swapping the parts serves steep lines, and the signs of the
    // line then choose the quadrant.
    if (tt_magnitude(line.y) > tt_magnitude(line.x)) std::swap(normal.x, normal.y);
    normal = {line.x < 0 ? -normal.x : normal.x, line.y < 0 ? -normal.y : normal.y};
    F26Dot6 distance = along(line, normal, Axis::neither);
    // Weighs how far the line's end is off the slope against how simple the slope is. An
    // angle_weight of 128 and a distance of 32 add 64 to the slope's own weight.
    int64_t cost = state_.angle_weight * tt_magnitude(distance) / 64 + slope.weight;
    if (cost >= best) continue;
    best = cost;
    off = distance;
    projection_ = normal;
  }
  charge(std::size(kSlopes));
  // The move has to be worked out along the chosen normal, so the machine is told of it first, and
  // again once the program's own projection is back.
  vectors_changed();
  move(p, tt_sub(0, off));
  projection_ = kept;
  vectors_changed();
}

// ---------------------------------------------------------------- shifting

TtMachine::Shift TtMachine::reference_shift(bool first) {
  // Finds how far the reference point has moved from its unhinted place, as a step along the
  // freedom vector. Its address is returned too, so that callers can leave it out of a shift.
  const TtPoint& p = first ? point(0, rp_[1]) : point(1, rp_[2]);
  return {&p, step_for(project(p.current - p.reference))};
}

void TtMachine::shift_points(TtVector by) {
  for_looped_points(2, [&](TtPoint& p) { shift(p, by); });
}

// The amount lies above the point numbers and goes straight along the freedom vector; the
// projection has no say.
void TtMachine::shift_by_pixels() {
  shift_points(times(pop(), freedom_));
}

void TtMachine::shift_contour(bool first) {
  // A negative number turns into a huge one and fails the test against the count of contours.
  auto contour = static_cast<uint32_t>(pop());
  const TtZone& zone = *zp_[2];
  if (contour >= zone.contour_ends.size()) return;
  // Contour ends are the numbers of last points. With ends 3 and 7, contour 1 starts at 4 and has
  // 7 + 1 - 4 = 4 points.
  size_t start = contour == 0 ? 0 : zone.contour_ends[contour - 1] + 1u;
  std::span<TtPoint> points = zone.points.subspan(start, zone.contour_ends[contour] + 1u - start);
  Shift moved = reference_shift(first);
  for (TtPoint& p : points) {
    // The reference point has made this move already and would otherwise make it twice.
    if (&p != moved.reference) shift(p, moved.by);
  }
  charge(points.size());
}

// The zone is named by the number on the stack, not by a zone pointer. Points behind the last
// contour's end stay where they are.
void TtMachine::shift_zone(bool first) {
  const TtZone& all = *zone(pop());
  Shift moved = reference_shift(first);
  if (all.contour_ends.empty() || astray_) return;
  for (TtPoint& p : all.points.first(all.contour_ends.back() + 1u)) {
    if (&p == moved.reference) continue;
    if (freedom_.y != 0) {
      shift(p, moved.by);
    } else {
      p.current = p.current + moved.by;  // along the x axis points stay untouched
    }
  }
  charge(all.points.size());
}

// ---------------------------------------------------------------- interpolation

void TtMachine::interpolate_points() {
  // One twilight point is enough to measure all of them by reference places, since the distances
  // must be in the same unit to be compared.
  bool twilight = is_twilight(0) || is_twilight(1) || is_twilight(2);
  TtVector TtPoint::*unhinted = twilight ? &TtPoint::reference : &TtPoint::unscaled;
  const TtPoint& from = point(0, rp_[1]);
  const TtPoint& to = point(1, rp_[2]);
  // Font units here, or pixels with a twilight zone. Only the ratio to `target` counts, so the
  // unit cancels out.
  int32_t old_range = dual_project(to.*unhinted - from.*unhinted);
  F26Dot6 range = project(to.current - from.current);
  for_looped_points(2, [&](TtPoint& p) {
    int32_t target = dual_project(p.*unhinted - from.*unhinted);
    if (old_range != 0) {
      // Keeps the proportion: with an old range of 1000 now 128 wide, a point that was 500 from
      // the start goes to 64.
      target = tt_long_mul_div(range, target, old_range);
    } else if (!twilight) {
      target = size_.scale(target);  // it keeps its distance
    }
    move(p, tt_sub(target, project(p.current - from.current)));
  });
}

namespace {

// The untouched points between two touched ones. They are placed from where they were before any
// instruction, since some fonts interpolate twice.
template <int32_t TtVector::*kAxis>
void interpolate_between(std::span<TtPoint> points, const TtPoint* low, const TtPoint* high) {
  if (points.empty()) return;
  // Ordered by the outline's coordinates, as the contour may run either way. The shifts below must
  // be taken after this swap.
  if (low->unscaled.*kAxis > high->unscaled.*kAxis) std::swap(low, high);
  const int32_t units = tt_sub(high->unscaled.*kAxis, low->unscaled.*kAxis);
  const F26Dot6 width = tt_sub(high->current.*kAxis, low->current.*kAxis);
  const F26Dot6 low_shift = tt_sub(low->current.*kAxis, low->reference.*kAxis);
  const F26Dot6 high_shift = tt_sub(high->current.*kAxis, high->reference.*kAxis);
  // Short spans divide each product by itself; long ones share one rounded ratio. The two ways can
  // differ in the last bit.
  const bool small = units < 32768 && width < 32768;
  const F16Dot16 ratio = small ? 0 : tt_fix_div(width, units);
  for (TtPoint& p : points) {
    F26Dot6& at = p.current.*kAxis;
    // Points beyond an end are not stretched but move along with that end.
    if (units != 0 && p.reference.*kAxis >= high->reference.*kAxis) {
      at = tt_add(p.reference.*kAxis, high_shift);
    } else if (units == 0 || p.reference.*kAxis <= low->reference.*kAxis) {
      at = tt_add(p.reference.*kAxis, low_shift);
    } else {
      // For 1000 units now 640 wide, a point 250 units in lands at (250 * 640 + 500) / 1000 = 160
      // from the low end.
      int32_t part = tt_sub(p.unscaled.*kAxis, low->unscaled.*kAxis);
      at = tt_add(low->current.*kAxis, small ? tt_wrap((int64_t{part} * width + units / 2) / units)
                                             : tt_fix_mul(part, ratio));
    }
  }
}

// One walk finds the touched points and fills the gap behind each. The gap across the contour's
// start is left for the end, when the first and the last touched point are known.
template <int32_t TtVector::*kAxis>
void interpolate_contour(std::span<TtPoint> contour, uint8_t touch) {
  TtPoint *first = nullptr, *last = nullptr;
  for (TtPoint& p : contour) {
    if (!(p.touched & touch)) continue;
    if (last) interpolate_between<kAxis>({last + 1, &p}, last, &p);
    if (!first) first = &p;
    last = &p;
  }
  if (!first) return;
  // A single touched point gives no range to stretch, so the rest of the contour takes over its
  // shift.
  if (first == last) {
    const F26Dot6 shift = tt_sub(first->current.*kAxis, first->reference.*kAxis);
    for (TtPoint& p : contour) {
      if (&p != first) p.current.*kAxis = tt_add(p.current.*kAxis, shift);
    }
    return;
  }
  // This one gap lies in two pieces of the array: behind the last touched point and before the
  // first.
  interpolate_between<kAxis>({last + 1, contour.data() + contour.size()}, last, first);
  interpolate_between<kAxis>({contour.data(), first}, last, first);
}

}  // namespace

// The axis comes from the caller, and the freedom vector plays no part. Points are moved here
// without being marked as touched.
void TtMachine::interpolate_untouched(bool x_axis) {
  const TtZone& zone = *zp_[2];
  size_t start = 0;
  for (size_t end : zone.contour_ends) {
    std::span<TtPoint> contour = zone.points.subspan(start, end + 1 - start);
    if (x_axis) {
      interpolate_contour<&TtVector::x>(contour, TtPoint::kTouchedX);
    } else {
      interpolate_contour<&TtVector::y>(contour, TtPoint::kTouchedY);
    }
    start = end + 1;
  }
  // After the loop `start` is one past the last contour's end, which is the number of points
  // walked.
  charge(start);
}

// ---------------------------------------------------------------- flags

void TtMachine::untouch() {
  TtPoint& p = point(0, pop());
  // Keeping only the other axis's mark clears this one. A slanted freedom vector runs both lines
  // and clears both.
  if (freedom_.x != 0) p.touched &= TtPoint::kTouchedY;
  if (freedom_.y != 0) p.touched &= TtPoint::kTouchedX;
}

void TtMachine::flip_points() {
  for_looped_points(0, [](TtPoint& p) { p.on_curve = !p.on_curve; });
}

// The last number lies above the first, and both ends are included. The test against INT32_MAX
// keeps ++i from overflowing when `last` is that large.
void TtMachine::flip_range(bool on_curve) {
  int32_t last = pop();
  for (int32_t i = pop(); i <= last && --memory_.budget >= 0 && i < INT32_MAX; ++i) {
    point(0, i).on_curve = on_curve;
  }
}

// ---------------------------------------------------------------- exceptions for single sizes

// The pairs of argument and target are sorted by size, so that the search can start near the right
// ones and stop behind them. Fonts in wide use count more pairs than they give.
void TtMachine::apply_exceptions(int first_size, bool to_points) {
  auto count = static_cast<uint32_t>(pop());
  count = std::min(count, static_cast<uint32_t>(depth() / 2));
  // The pairs are dropped at once but read where they still lie above the new top; nothing is
  // pushed before the loop is done.
  top_ -= 2 * count;
  const int32_t* pairs = top_;
  // An argument has four bits for the size, so one instruction reaches 16 sizes from delta_base +
  // first_size on.
  int64_t size = int64_t{stretched(size_.rounded_ppem)} - state_.delta_base - first_size;
  if (size < 0 || size > 15) return;
  uint32_t at = 0;
  // Steps count stack entries and stay even, so that `at` rests on an argument. The jumps shrink,
  // and go ahead only over pairs for smaller sizes; the loop below does the rest.
  for (uint32_t step = count & ~1u; step > 2; step = step / 2 & ~1u) {
    if (pairs[at + step] >> 4 < size) at += step;
  }
  for (; at < 2 * count && pairs[at] >> 4 <= size; at += 2) {
    if (pairs[at] >> 4 < size) continue;
    // The low four bits give -8 to -1 and 1 to 8, without a 0. Argument 0x2a is for size 2 with 10
    // - 7 = 3 steps; at a delta_shift of 3 that is 3 * 64 >> 3 = 24, or 3/8 of a pixel.
    int32_t steps = pairs[at] & 15;
    F26Dot6 amount =
        (steps < 8 ? steps - 8 : steps - 7) * 64 >> std::min<int>(state_.delta_shift, 31);
    if (to_points) {
      move(point(0, pairs[at + 1]), amount);
      // Lets the pairs that follow a wrong point number still take effect.
      astray_ = false;
    } else {
      F26Dot6& value = entry(memory_.control_values, pairs[at + 1]);
      value = tt_add(value, amount);
    }
  }
}

}  // namespace rip
