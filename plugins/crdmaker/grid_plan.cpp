// Planning a grid. Each segment has one step for certain; the spare ones are shared out by length,
// and the stretch between paper and yellow counts threefold in L* and a*.
#include "plugins/crdmaker/grid_plan.h"

#include <algorithm>
#include <optional>

#include "plugins/crdmaker/refusal.h"

namespace rip::plugin::crdmaker {
namespace {

constexpr double kApart = 0.001;
// With nine points each planner has at least three spare steps, so `threefold_share` never divides
// by 0 spare ones.
constexpr int kFewestPlanned = 9;

// Landmarks out of order give counts that make no sense; `is_sound` finds them.
int nearest(double x) {
  // A quotient that is huge, infinite or not a number can't be converted to int. The -1 becomes a
  // segment of 0 steps once its certain step is added, which `is_sound` rejects.
  return std::abs(x) < 1e6 ? int(x + 0.5) : -1;
}

// Where the tints of yellow swing out in a* beyond both paper and solid.
struct Bulge {
  bool below, above;
  Lab at;

  bool any() const { return below || above; }
};

// With paper at a* 0 and solid yellow at -5, a tint at -8 is a bulge below. The margin keeps paper
// and solid themselves from counting as one.
Bulge bulge_of(const Landmarks& marks) {
  const bool below = marks.ramp_least_a.a < std::min(marks.yellow.a, marks.white.a) - kApart;
  const bool above = marks.ramp_most_a.a > std::max(marks.yellow.a, marks.white.a) + kApart;
  return {below, above, below ? marks.ramp_least_a : marks.ramp_most_a};
}

// The result m makes (m + 1) : (spare - m) equal to 3 * length : rest before rounding. Length 10,
// rest 70 and 9 spare steps give (270 - 70) / 100 = 2, so 3 steps against 7. The first line
// catches the short stretches for which this would be 0 or less.
int threefold_share(double length, double rest, int spare) {
  if (length <= rest / (3 * spare)) return 0;
  return nearest((3 * length * spare - rest) / (rest + 3 * length));
}

// The stretch of the yellow ramp with so many spare steps. With a bulge one of them goes into a
// break at `split`; the part that the break is measured from is rounded first.
GridAxis ramp(double start, double end, int spare, const Bulge& bulge, double split,
              bool from_end = false) {
  if (spare <= 0 || !bulge.any()) return {{start, end, spare + 1}};
  // From 0 to 20 with a split at 5 and 5 spare steps, 4 are left to share: `own` is 4 * 5 / 20 =
  // 1, and the parts get 2 and 4 steps. That is 6 in all, as many as without a break.
  const int own = nearest((spare - 1) * (from_end ? end - split : split - start) / (end - start));
  const int first = from_end ? spare - 1 - own : own;
  return {{start, split, first + 1}, {split, end, spare - first}};
}

void append(GridAxis& axis, const GridAxis& segments) {
  axis.insert(axis.end(), segments.begin(), segments.end());
}

// The steps have to add up to `size` - 1. For 33 points with black at 10, yellow at 89 and white
// at 95, 28 are spare and `top` is 425 / 97, rounded to 4; the segments get 1, 25, 5 and 1 steps.
GridAxis plan_l(int size, const Landmarks& marks, const Bulge& bulge) {
  // An end segment is left out where black or white practically touches the end of the scale, as
  // it would have next to no length.
  const bool below_black = marks.black.l > kApart, above_white = marks.white.l < 100 - kApart;
  const double black = below_black ? marks.black.l : 0, white = above_white ? marks.white.l : 100;
  const double yellow = marks.yellow.l;
  const int spare = size - 3 - below_black - above_white;
  const int top = threefold_share(white - yellow, yellow - black, spare);
  GridAxis axis;
  if (below_black) axis.push_back({0, black, 1});
  axis.push_back({black, yellow, spare - top + 1});
  append(axis, ramp(yellow, white, top, bulge, bulge.at.l));
  if (above_white) axis.push_back({white, 100, 1});
  return axis;
}

GridAxis plan_a(int size, const Landmarks& marks, const Bulge& bulge) {
  require(!bulge.below || !bulge.above,
          "the tints of yellow swing to both sides, which only /CRDType 1 can render");
  const auto [lo, hi] = std::minmax(marks.yellow.a, marks.white.a);
  // A bulge widens the middle stretch to its outermost tint. The break in `ramp` then falls on
  // whichever of paper and yellow would otherwise lie inside the stretch without a grid line.
  const double start = bulge.below ? bulge.at.a : lo, end = bulge.above ? bulge.at.a : hi;
  const double least = marks.least_a.a, most = marks.most_a.a;
  const double sides = (start - least) + (most - end);
  // Paper and yellow may share their a*. The stretch between them is then dropped and its certain
  // step becomes a spare one.
  const bool has_middle = end - start >= kApart;
  const int spare = size - 5 - has_middle;
  const int middle = has_middle ? threefold_share(end - start, sides, spare) : 0;
  // Only this side is rounded; the other takes what remains, so the total stays right.
  const int low = nearest((spare - middle) * (start - least) / sides);
  GridAxis axis = {{kLowestLab.a, least, 1}, {least, start, low + 1}};
  if (has_middle) append(axis, ramp(start, end, middle, bulge, bulge.below ? lo : hi, bulge.above));
  append(axis, {{end, most, spare - middle - low + 1}, {most, kHighestLab.a, 1}});
  return axis;
}

// The stretch from paper to yellow isn't favoured here. For 17 points with least -45, white 0,
// yellow 90 and most 95, 11 are spare, `middle` is 7 and `high` 0; the segments get 1, 5, 8, 1 and
// 1 steps.
GridAxis plan_b(int size, const Landmarks& marks, const Bulge& bulge) {
  const double least = marks.least_b.b, white = marks.white.b, yellow = marks.yellow.b;
  const double most = marks.most_b.b, beyond = most - yellow;
  // Yellow is often itself the colour of highest b*, and nothing then lies between the two.
  const bool has_beyond = beyond > kApart;
  const int spare = size - 5 - has_beyond;
  const int middle = nearest(spare * (yellow - white) / (most - least));
  const int high = has_beyond ? nearest((spare - middle) * beyond / (beyond + (white - least))) : 0;
  GridAxis axis = {{kLowestLab.b, least, 1}, {least, white, spare - middle - high + 1}};
  append(axis, ramp(white, yellow, middle, bulge, bulge.at.b));
  if (has_beyond) axis.push_back({yellow, most, high + 1});
  axis.push_back({most, kHighestLab.b, 1});
  return axis;
}

// The interpreter has to tell the ends of each segment apart in single precision.
bool is_sound(const GridAxis& axis) {
  return std::ranges::all_of(axis, [](const AxisSegment& segment) {
    // Landmarks in the wrong order show up here as a segment of negative length.
    return segment.steps > 0 && segment.end - segment.start > kApart / 10;
  });
}

// Keeping paper and yellow off the extremes of a* leaves lengths to share steps by. The test sees
// the device's own colours; disorder that arises when `find_landmarks` converts them is left to
// `is_sound`.
bool is_printers_gamut(const Landmarks& m) {
  const auto apart = [](double x, double y) { return std::abs(x - y) >= kApart; };
  const auto within_a = [&](const Lab& c) {
    return apart(c.a, m.least_a.a) && apart(c.a, m.most_a.a);
  };
  return m.yellow.b > m.white.b && within_a(m.yellow) && within_a(m.white) &&
         apart(m.white.b, m.least_b.b) && m.least_a.a <= 0 && m.most_a.a >= 0 && m.least_b.b <= 0 &&
         m.most_b.b >= 0;
}

}  // namespace

Landmarks find_landmarks(const crd_transform& transform, const Overrides& overrides) {
  const crd_hull& hull = transform.hull;
  std::vector<Lab> tints;
  // The ramp runs from no ink to solid, both included, so the last tint is yellow itself.
  for (size_t step = 0; step <= transform.model.last_step(kYellow); ++step) {
    tints.push_back(transform.model.colour_at({0, 0, step, 0}));
  }
  Landmarks m = {.black = hull.least[0],
                 .white = hull.most[0],
                 .least_a = hull.least[1],
                 .most_a = hull.most[1],
                 .least_b = hull.least[2],
                 .most_b = hull.most[2],
                 .yellow = tints.back(),
                 .ramp_least_a = std::ranges::min(tints, {}, &Lab::a),
                 .ramp_most_a = std::ranges::max(tints, {}, &Lab::a)};
  require(is_printers_gamut(m),
          "the gamut does not lie around gray, or its third ink is no yellow");
  for (Lab* mark : {&m.black, &m.white, &m.least_a, &m.most_a, &m.least_b, &m.most_b, &m.yellow,
                    &m.ramp_least_a, &m.ramp_most_a}) {
    // The grid lies in the table's input, not in rendered colours, so each landmark is traced
    // back: first through the lightness curve, then through the overrides.
    const std::optional<Lab> input = crd_style_lightness_inverse(transform, *mark);
    require(input.has_value(), "the lightness curve does not reach all of the gamut");
    *mark = overrides.undo(*input);
  }
  return m;
}

Grid even_grid(const std::array<int, 3>& sizes) {
  Grid grid;
  for (int axis = 0; axis < 3; ++axis) {
    grid[axis] = {{kLowestLab[axis], kHighestLab[axis], sizes[axis] - 1}};
  }
  return grid;
}

Grid planned_grid(const std::array<int, 3>& sizes, const Landmarks& marks) {
  // The planners stand in the order of the axes in `Grid`.
  constexpr GridAxis (*kPlanners[])(int, const Landmarks&, const Bulge&) = {plan_l, plan_a, plan_b};
  Grid grid = even_grid(sizes);
  for (int axis = 0; axis < 3; ++axis) {
    if (sizes[axis] < kFewestPlanned) continue;
    GridAxis planned = kPlanners[axis](sizes[axis], marks, bulge_of(marks));
    // Each axis is judged by itself, so one may stay even while the others are planned.
    if (is_sound(planned)) grid[axis] = std::move(planned);
  }
  return grid;
}

std::vector<double> axis_values(const GridAxis& axis) {
  std::vector<double> values;
  for (const auto& [start, end, steps] : axis) {
    for (int step = 0; step < steps; ++step) {
      // Only the start of each segment is listed, since its end is the start of the next; the last
      // end is added after the loop. Segments {0, 10, 2} and {10, 40, 3} give 0, 5, 10, 20, 30,
      // 40. Step 0 yields `start` exactly, so landmarks fall on grid points.
      values.push_back(start + double(step) / steps * (end - start));
    }
  }
  values.push_back(axis.back().end);
  return values;
}

}  // namespace rip::plugin::crdmaker
