// The search. Angles are folded into 0 to 45 degrees, where no component of a cell is negative.
#include "core/halftone/spots/accurate_search.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <optional>
#include <vector>

#include "core/halftone/degrees.h"
#include "core/halftone/screen_log.h"
#include "core/halftone/spots/search_cache.h"
#include "core/interp/errors.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"

namespace rip {
namespace {

// Searches for supercells whose rounded corners come close to a wanted ruling and angle, while the
// screens of a set agree in ruling. `accurate_screen_find` folds the angle, lets `Search::find`
// look in the cache or search, and unfolds the answer. A search first settles one ruling for the
// whole set and then picks the cell for the angle at that ruling. `visit_cells` supplies the
// cells, each tried ruling being turned into whole pixels and measured by `measure_screen`.
// `stopped_` is shared by all steps: once it is set they wind up, and nothing found is cached.
constexpr double kSameAngle = 1e-5;
// Bounds the memory of a list; the walk ends when it is full.
constexpr size_t kMostCandidates = 1 << 16;

using Candidates = std::vector<found_screen>;

double fold_angle(double angle) {
  // For example 75 and 105 both become 15, while 135 becomes 45.
  double quarter = reduce_angle(angle, 90);
  return quarter > 45 ? 90 - quarter : quarter;
}

double root_mean_square(double a, double b) {
  // Equal values are returned untouched, since the square root could round them to something
  // slightly different.
  return a == b ? a : std::sqrt((a * a + b * b) / 2);
}

int32_t screen_angle_set_class() {
  const float* all = system_params.ScreenAngles;
  // The third system angle takes no part in a set.
  float set[3] = {all[0], all[1], all[3]};
  std::ranges::sort(set);
  // The two sets with a shorter search are 1 and 2. Other angles 30 degrees apart, such as 10, 40
  // and 70, give 0 and the rest -1; the search treats both alike.
  if (set[0] == 15 && set[1] == 45 && set[2] == 75) return 1;
  if (set[0] == 0 && set[1] == 30 && set[2] == 60) return 2;
  return std::abs(set[1] - set[0] - 30) < kSameAngle && std::abs(set[2] - set[1] - 30) < kSameAngle
             ? 0
             : -1;
}

// Polls may run anything, so it keeps what it was started with.
class Search {
 public:
  Search(device_resolution resolution, double frequency)
      : resolution_(resolution),
        frequency_(frequency),
        settings_{system_params.ScreenFrequencyAccuracy,
                  system_params.ScreenAngleAccuracy,
                  system_params.ScreenFrequencyDeviation,
                  system_params.MaxScreenTable,
                  screen_angle_set_class(),
                  system_params.ScreenWithinTolerance} {
    std::ranges::copy(system_params.ScreenAngles, angles_);
  }

  // None when no screen is good enough, or when stopped.
  std::optional<found_screen> find(double angle, ZeroAdjust zero);
  bool stopped() const { return stopped_; }

 private:
  struct Result {
    found_screen screen;
    // Whether the ruling is within the frequency accuracy.
    bool accurate;
  };
  struct Pair {
    found_screen first, second;
  };

  // Once stopped, it stays stopped and polls no more.
  bool go_on() { return !(stopped_ = stopped_ || (poll_due() && !poll())); }
  bool angle_fits(const found_screen& screen) const {
    return std::abs(screen.angle - screen.achieved_angle) < settings_.angle_accuracy;
  }
  search_request request(double angle, ZeroAdjust zero) const {
    // Outside the two standard sets the common ruling depends on all system angles, so their bits
    // become part of the cache key. For a standard set the class in the settings is enough, and
    // the order of its angles makes no difference.
    uint32_t hash = 0;
    for (float one : angles_) hash = hash * 0x9E3779B1u + std::bit_cast<uint32_t>(one);
    return {resolution_, frequency_, angle, zero, settings_.angle_set > 0 ? 0 : hash};
  }
  std::optional<found_screen> tolerated(const Result& result, double ruling) const;

  template <typename Visit>
  bool scan_deviations(double frequency, double angle, int32_t multiplier, Visit&& visit);
  template <typename Visit>
  void visit_cells(double frequency, double angle, bool deviate, Visit&& visit);
  Candidates collect(double angle);
  Result screen_cell_search(double frequency, double angle, bool angle_too);
  std::optional<Pair> reference_screens(double first_angle, double second_angle);
  std::optional<double> common_screen_frequency(const Candidates (&lists)[3]);

  found_screen nearest_cell(double angle) const;
  std::optional<found_screen> in_standard_set(double angle, ZeroAdjust zero);
  std::optional<found_screen> in_other_set(double angle, ZeroAdjust zero);

  device_resolution resolution_;
  double frequency_;
  search_settings settings_;
  float angles_[4];
  bool stopped_ = false;
};

// The rulings around one at which a component of the cell has grown by half a pixel after the
// other.
template <typename Visit>
bool Search::scan_deviations(double frequency, double angle, int32_t multiplier, Visit&& visit) {
  double band = settings_.deviation * frequency;
  // Without a band there is nothing to try, which is no reason to end the walk.
  if (band <= kSameAngle) return true;
  // With equal resolutions the second axis would only repeat the rulings of the first.
  for (int axis = 0; axis < (resolution_.x == resolution_.y ? 1 : 2); ++axis) {
    double twice = 2 * (axis ? resolution_.y : resolution_.x);
    for (double step : {1.0, -1.0}) {
      for (double length : {twice * sin_degrees(angle), twice * cos_degrees(angle)}) {
        for (double k = step;; k += step) {
          // Solves for the ruling at which a side of the supercell is k half pixels longer. At 600
          // pixels an inch, 30 degrees, ruling 60 and multiplier 1, the side for the sine is 5
          // pixels and `length` is 600; k = 1 gives 36000 / 660 = 54.55, where the side is 5.5.
          double tried = length * frequency / (k * frequency / multiplier + length);
          // Each step leads further from the wanted ruling, so the first one outside the band ends
          // this direction. A side of length 0 gives a ruling of 0 and ends here at once, as does
          // a denominator that has reached zero or gone below it.
          if (!(tried > 0 && tried >= frequency - band && tried <= frequency + band)) break;
          if (!visit(tried)) return false;
        }
      }
    }
  }
  return true;
}

// Ever larger supercells, until `visit` answers false or they are too large.
template <typename Visit>
void Search::visit_cells(double frequency, double angle, bool deviate, Visit&& visit) {
  int64_t largest = std::min<int64_t>(settings_.largest_cell, kLargestCell);
  // There is no use in more dots than pixels.
  for (int32_t m = 1; m == 1 || int64_t{m} * m <= largest; ++m) {
    auto try_cell = [&](double tried) {
      found_screen screen = measure_screen(resolution_, tried, angle, m);
      // The single cell at the exact ruling is shown to `visit` however large it is, so there is
      // something to fall back on. Any other cell that is too large answers false, which ends the
      // whole walk and not just this multiplier.
      bool plain = m == 1 && tried == frequency;
      return go_on() && (plain || screen.pixels <= largest) && visit(screen);
    };
    if (!try_cell(frequency) || (deviate && !scan_deviations(frequency, angle, m, try_cell)))
      return;
  }
}

// All that have the angle, the finest first.
Candidates Search::collect(double angle) {
  Candidates list;
  visit_cells(frequency_, angle, true, [&](const found_screen& screen) {
    // Cells that rounding has left without pixels are dropped.
    if (screen.pixels > 0 && angle_fits(screen)) list.push_back(screen);
    return list.size() < kMostCandidates;
  });
  // `nearest_ruling` relies on this order. The sort is stable, so of equal rulings the one from
  // the smaller multiplier stays in front.
  std::ranges::stable_sort(list, std::greater(), &found_screen::achieved_frequency);
  return list;
}

// The first that is accurate, or else the one nearest in ruling.
Search::Result Search::screen_cell_search(double frequency, double angle, bool angle_too) {
  // Stays the answer, marked as inaccurate, if no cell has a fitting angle.
  Result best = {measure_screen(resolution_, frequency, angle, 1), false};
  double least = HUGE_VAL;
  visit_cells(frequency, angle, angle_too, [&](const found_screen& screen) {
    double error = std::abs(frequency - screen.achieved_frequency);
    // An equal error does not replace the earlier find, which has the same or a smaller
    // multiplier. With `angle_too` the angle is a condition and nearby rulings are tried as well;
    // without it only the ruling counts.
    if (error >= least || (angle_too && !angle_fits(screen))) return true;
    least = error;
    best = {screen, error < settings_.frequency_accuracy};
    return !best.accurate;
  });
  return best;
}

std::optional<found_screen> Search::tolerated(const Result& result, double ruling) const {
  // An inaccurate cell passes unless the settings insist on the tolerance.
  if (!result.accurate && settings_.within_tolerance) return std::nullopt;
  found_screen screen = result.screen;
  // Records the common ruling of the set, which the cell itself may miss by a little.
  screen.deviated_frequency = ruling;
  return screen;
}

// The ruling at the first angle that the smallest supercell has at the second, too.
std::optional<Search::Pair> Search::reference_screens(double first_angle, double second_angle) {
  auto first = search_cache_find(settings_, request(first_angle, ZeroAdjust::none));
  auto second = search_cache_find(settings_, request(second_angle, ZeroAdjust::none));
  // Not the plain cells that stand in where there is no set.
  if (first && second && angle_fits(*first) && second->frequency == first->achieved_frequency) {
    return Pair{*first, *second};
  }
  std::optional<Pair> best;
  std::tuple<bool, int32_t, int64_t> best_cost;
  for (found_screen candidate : collect(first_angle)) {
    candidate.deviated_frequency = candidate.achieved_frequency;
    Result other = screen_cell_search(candidate.achieved_frequency, second_angle, false);
    std::optional<found_screen> partner = tolerated(other, candidate.achieved_frequency);
    // Compared from left to right: an accurate partner comes first, then the smaller multiplier at
    // the second angle, then fewer pixels at the first. Thus (false, 9, 400) is better than (true,
    // 2, 100).
    std::tuple cost(!other.accurate, other.screen.multiplier, candidate.pixels);
    // Of equal costs the earlier candidate stays, which is the finer one because of the order of
    // the list.
    if (!partner || (best && cost >= best_cost)) continue;
    best = {candidate, *partner};
    best_cost = cost;
  }
  // After a stop the best so far may not be the real best, so it is neither returned nor cached.
  if (!best || stopped_) return std::nullopt;
  search_cache_insert(settings_, request(first_angle, ZeroAdjust::none), best->first);
  search_cache_insert(settings_, request(second_angle, ZeroAdjust::none), best->second);
  return best;
}

std::vector<double> rulings_within(const Candidates& list, int64_t pixels) {
  std::vector<double> rulings;
  // Keeps the order of the list, finest first.
  for (const found_screen& screen : list) {
    if (screen.pixels <= pixels) rulings.push_back(screen.achieved_frequency);
  }
  return rulings;
}

// Of some rulings, the finest first. Of two that are as near, the finer one.
double nearest_ruling(const std::vector<double>& rulings, double wanted) {
  // The list must not be empty. This finds the first ruling that is not finer than the wanted one:
  // of 62, 59 and 55 with 60 wanted it is 59, which wins by 1 against 2. With 60.5 wanted both are
  // 1.5 away and 62 is taken.
  auto coarser = std::ranges::lower_bound(rulings, wanted, std::greater());
  if (coarser == rulings.begin()) return *coarser;
  double finer = coarser[-1];
  return coarser == rulings.end() || finer - wanted <= wanted - *coarser ? finer : *coarser;
}

// Small cells are tried first. 0 when there are no three, none when they are not near enough.
std::optional<double> Search::common_screen_frequency(const Candidates (&lists)[3]) {
  // The limit on pixels grows in sixteenths of the largest cell, by at least one pixel, so a good
  // match among small cells ends the search early.
  int64_t step = std::max(settings_.largest_cell / 16, 1);
  double mean = 0, least = HUGE_VAL;
  for (int64_t pixels = step; pixels <= settings_.largest_cell; pixels += step) {
    if (!go_on()) return std::nullopt;
    const std::vector<double> second = rulings_within(lists[1], pixels),
                              third = rulings_within(lists[2], pixels);
    // No cell this small has the angle; a later round with larger cells may have one.
    if (second.empty() || third.empty()) continue;
    for (double a : rulings_within(lists[0], pixels)) {
      double b = nearest_ruling(second, a), c = nearest_ruling(third, a);
      double distance = std::sqrt((b - a) * (b - a) + (c - a) * (c - a));
      if (distance >= least) continue;
      least = distance;
      mean = (a + b + c) * (1.0 / 3);
      // The closeness of b and c to a chooses the three, but the spread between the highest and
      // the lowest decides. Rulings of 60, 60.1 and 59.95 spread by 0.15, and the answer is their
      // mean.
      if (std::max({a, b, c}) - std::min({a, b, c}) < settings_.frequency_accuracy) return mean;
    }
  }
  // When the tolerance is binding, having no three at all also gives none. Otherwise the mean of
  // the closest three is returned, or the 0 it began with.
  return settings_.within_tolerance ? std::nullopt : std::optional(mean);
}

found_screen Search::nearest_cell(double angle) const {
  found_screen screen = measure_screen(resolution_, frequency_, angle, 1);
  // No set stands behind this cell, so its own ruling takes the place of the common one.
  screen.deviated_frequency = screen.achieved_frequency;
  return screen;
}

found_screen at_ruling(double ruling, double angle) {
  return {ruling, angle, ruling, angle, ruling};
}

// Sets of which two screens are mirror images, so that two rulings must agree and not three.
std::optional<found_screen> Search::in_standard_set(double angle, ZeroAdjust zero) {
  // Folded, 75 becomes 15 and 60 becomes 30, so two angles describe a whole set: 15 and 45, or 30
  // and 0.
  double first_angle = settings_.angle_set == 1 ? 15 : 30;
  double second_angle = settings_.angle_set == 1 ? 45 : 0;
  std::optional<Pair> set = reference_screens(first_angle, second_angle);
  if (!set) return settings_.within_tolerance ? std::nullopt : std::optional(nearest_cell(angle));
  double ruling = set->first.achieved_frequency;
  if (zero == ZeroAdjust::from_set) return at_ruling(ruling, angle);
  // The angles of the set take the very cells on which the ruling was agreed. Only other angles,
  // such as 0 in the set of 15 and 45, need a search at that ruling.
  if (std::abs(angle - first_angle) < kSameAngle) return set->first;
  if (std::abs(angle - second_angle) < kSameAngle) return set->second;
  return tolerated(screen_cell_search(ruling, angle, false), ruling);
}

std::optional<found_screen> Search::in_other_set(double angle, ZeroAdjust zero) {
  const Candidates lists[3] = {collect(fold_angle(angles_[0])), collect(fold_angle(angles_[1])),
                               collect(fold_angle(angles_[3]))};
  std::optional<double> ruling = common_screen_frequency(lists);
  if (!ruling) return std::nullopt;
  if (*ruling == 0) return nearest_cell(angle);
  if (zero == ZeroAdjust::from_set) return at_ruling(*ruling, angle);
  // Here the cell must fit the angle too, and rulings around the common one may be tried to
  // achieve that.
  return tolerated(screen_cell_search(*ruling, angle, true), *ruling);
}

std::optional<found_screen> Search::find(double angle, ZeroAdjust zero) {
  std::optional<found_screen> found = search_cache_find(settings_, request(angle, zero));
  if (found) return found;
  if (!log_screen_search(frequency_)) {
    // A failed log has already raised its error. Treated as a stop, it makes the caller return
    // false without raising another.
    stopped_ = true;
  } else if (zero == ZeroAdjust::from_request) {
    found = nearest_cell(angle);
  } else {
    found = settings_.angle_set > 0 ? in_standard_set(angle, zero) : in_other_set(angle, zero);
  }
  if (stopped_) return std::nullopt;
  if (found) search_cache_insert(settings_, request(angle, zero), *found);
  return found;
}

}  // namespace

bool screen_cell_from_frequency(device_resolution resolution, double frequency, double angle,
                                int32_t multiplier, screen_cell& cell) {
  // The coarser direction is rounded first, so that the finer one can follow it closely.
  double coarse = std::min(resolution.x, resolution.y), per_inch = frequency / multiplier;
  // At 600 pixels an inch, ruling 60, 45 degrees and multiplier 1, both come to 7.07 and are
  // rounded to 7. With 1200 in the other direction, the finer side follows with 14.
  double sine = std::round(coarse * sin_degrees(angle) / per_inch);
  double cosine = std::round(coarse * cos_degrees(angle) / per_inch);
  auto along = [&](double pixels, double axis) {
    return static_cast<int32_t>(std::round(axis == coarse ? pixels : pixels * axis / coarse));
  };
  double longest =
      (std::abs(sine) + std::abs(cosine)) * std::max(resolution.x, resolution.y) / coarse;
  // Tested before anything is cast to 32 bits. Written this way round, it also refuses the
  // infinity or NaN that a ruling of zero brings about.
  if (!(longest <= kLongestCellSide)) return false;
  cell = {along(cosine, resolution.x), along(sine, resolution.y), along(cosine, resolution.y),
          along(sine, resolution.x)};
  return cell.fits();
}

found_screen measure_screen(device_resolution resolution, double frequency, double angle,
                            int32_t multiplier) {
  screen_cell cell;
  if (!screen_cell_from_frequency(resolution, frequency, angle, multiplier, cell)) {
    // The largest possible size keeps such a screen from passing any limit on pixels; the achieved
    // values merely repeat the wanted ones.
    return {frequency, angle, frequency, angle, frequency, multiplier, INT64_MAX};
  }
  auto ruling = [&](double pixels_an_inch, int32_t cosine, int32_t sine) {
    // The length of the cell measured along the wanted angle. With sides of 7 and 7 at 45 degrees
    // it is 9.90, which at 600 pixels an inch is a ruling of 60.61. A length of almost nothing
    // would divide by zero and gives the resolution instead.
    double length = cosine * cos_degrees(angle) + sine * sin_degrees(angle);
    return length < kSameAngle ? pixels_an_inch : multiplier * pixels_an_inch / length;
  };
  double achieved = root_mean_square(ruling(resolution.x, cell.cx, cell.sx),
                                     ruling(resolution.y, cell.cy, cell.sy));
  double turn = root_mean_square(atan2_degrees(cell.sx, cell.cx), atan2_degrees(cell.sy, cell.cy));
  return {frequency, angle, achieved, turn, frequency, multiplier, cell.pixels()};
}

bool accurate_screen_find(device_resolution resolution, double frequency, double angle,
                          ZeroAdjust zero, found_screen& found) {
  Search search(resolution, frequency);
  std::optional<found_screen> folded = search.find(fold_angle(angle), zero);
  // After a stop only false is returned; a search that ran to its end without a good enough screen
  // raises VMerror.
  if (!folded) return !search.stopped() && raise_error(PsError::VMerror);
  double quarter = reduce_angle(angle, 90);
  // Undoes the folding. For 105 an achieved 14.9 becomes 104.9; for 75, which was mirrored, it
  // becomes 75.1.
  auto unfold = [&](double one) { return (quarter > 45 ? 90 - one : one) + (angle - quarter); };
  found = *folded;
  found.angle = unfold(found.angle);
  found.achieved_angle = unfold(found.achieved_angle);
  return true;
}

}  // namespace rip
