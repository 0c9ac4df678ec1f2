// Black generation. Each search begins where the one before has ended, so their order counts.
#include "plugins/crdmaker/black_generation.h"

#include <algorithm>
#include <optional>
#include <string>

#include "plugins/crdmaker/refusal.h"

namespace rip::plugin::crdmaker {
namespace {

// Finds inks for a colour by searching at fixed amounts of black. A conversion first looks for any
// level that converges, then comes in from both ends for the least and the most black that do, and
// at last takes the level nearest to a target between them. Conversions alter `order`, so threads
// must not share one object without a lock.
constexpr std::string_view kNames[] = {"Minimum", "Light", "Medium", "Heavy", "Maximum"};

struct Solution {
  size_t level;
  SearchResult result;
};

void count_success(std::vector<crd_black_generation::Try>& order, size_t position) {
  const int64_t count = ++order[position].successes;
  if (position == 0 || count < order[position - 1].successes) return;
  size_t low = 0, high = count >= order[0].successes ? 0 : position - 1;
  while (high - low > 1) {
    const size_t middle = (low + high) / 2;
    (count >= order[middle].successes ? high : low) = middle;
  }
  if (high == position - 1) return;
  std::rotate(&order[high], &order[position], &order[position] + 1);
}

// The first that converges, or else the nearest.
Solution crd_black_first(crd_black_generation& black, crd_device_model& model, const Lab& wanted) {
  crd_model_guess(model, wanted);
  Solution nearest = {};
  // Any finite distance is less, so the first miss already replaces the empty solution.
  double least = HUGE_VAL;
  for (size_t position = 0; position < black.order.size(); ++position) {
    const size_t level = black.order[position].level;
    const SearchResult result = crd_model_search_k(model, wanted, black.levels[level]);
    if (result.converged) {
      count_success(black.order, position);
      return {level, result};
    }
    if (const double distance = length(result.reached - wanted); distance < least) {
      least = distance;
      nearest = {level, result};
    }
  }
  return nearest;
}

// The first that converges on the way from a level to a known solution.
Solution outermost(const crd_black_generation& black, crd_device_model& model, const Lab& wanted,
                   size_t from, const Solution& known) {
  // Works in both directions, and stops short of the known level, which need not be searched
  // again. From 0 to a known 5 it tries 0 to 4.
  for (size_t level = from; level != known.level; from < known.level ? ++level : --level) {
    const SearchResult result = crd_model_search_k(model, wanted, black.levels[level]);
    if (result.converged) return {level, result};
  }
  return known;
}

double fade(const crd_black_generation& black, double lightness) {
  if (lightness <= black.fade_start) return 1;
  if (lightness >= black.fade_end) return 0;
  const double t = (lightness - black.fade_start) / (black.fade_end - black.fade_start);
  // Falls smoothly from 1 to 0 and is level at both ends; halfway it is 2 * 0.5 * 0.5 = 0.5. Where
  // start and end are the same, one of the returns above is taken and nothing is divided by 0.
  return (1 + 2 * t) * (1 - t) * (1 - t);
}

}  // namespace

crd_black_generation crd_black_generation_new(std::string_view name, size_t level_count,
                                              double threshold, double paper_lightness) {
  const std::string_view* found = std::ranges::find(kNames, name);
  if (found == std::end(kNames)) {
    throw Refusal("there is no black generation \"" + std::string(name) + "\"");
  }
  crd_black_generation black;
  for (size_t level = 0; level < level_count; ++level) {
    // Squaring crowds the levels near 0: five of them are 0, 0.0625, 0.25, 0.5625 and 1. There
    // must be at least two, as one would divide 0 by 0.
    const double root = double(level) / double(level_count - 1);
    black.levels.push_back(root * root);
    black.order.push_back({level, 0});
  }
  // The place in kNames sets the share, from 0 for "Minimum" in steps of 0.25 to 1 for "Maximum",
  // so the order of the names matters.
  black.share = 0.25 * double(found - kNames);
  black.fade_start = std::min(threshold, paper_lightness);
  // With a threshold of 70 and paper at 94 the share fades from 70 to 78.
  black.fade_end = black.fade_start + (paper_lightness - black.fade_start) / 3;
  return black;
}

SearchResult crd_black_convert(crd_black_generation& black, crd_device_model& model,
                               const Lab& wanted) {
  const Solution first = crd_black_first(black, model, wanted);
  if (!first.result.converged) {
    const Lab& nearest = first.result.reached;
    // The searches for the other levels have moved the starting point. The nearest colour is then
    // searched for in its own right, but the result still says that the wanted one was not
    // reached.
    crd_model_guess(model, wanted);
    return {false, nearest, crd_model_search_k(model, nearest, black.levels[first.level]).place};
  }
  const Solution least = outermost(black, model, wanted, 0, first);
  // The target would be the least itself, so the searches from the other end are spared.
  if (black.share == 0) return least.result;
  const Solution most = outermost(black, model, wanted, black.levels.size() - 1, first);

  const double low = black.levels[least.level], high = black.levels[most.level];
  // Between 0.0625 and 0.5625 a share of 0.5 without fading gives 0.3125, so 0.25 wins if it
  // converges. The minimum guards against rounding beyond `high`.
  const double target = std::min(low + (high - low) * fade(black, wanted.l) * black.share, high);
  Solution best = least;
  const auto is_better = [&](size_t level) {
    return std::abs(black.levels[level] - target) < std::abs(black.levels[best.level] - target);
  };
  // Levels between the two may still fail, so each must converge to count. Of two that are equally
  // near, the one with less black stays.
  for (size_t level = least.level + 1; level < most.level; ++level) {
    const SearchResult result = crd_model_search_k(model, wanted, black.levels[level]);
    if (result.converged && is_better(level)) best = {level, result};
  }
  return is_better(most.level) ? most.result : best.result;
}

}  // namespace rip::plugin::crdmaker
