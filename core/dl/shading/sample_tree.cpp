// Building sample trees by halving, and looking tints up in them.
#include "core/dl/shading/sample_tree.h"

#include <algorithm>

#include "core/interp/errors.h"
#include "core/interp/vm.h"
#include "memory/growing_array.h"

namespace rip {

namespace {

// Samples the tint of one colorant over the domain of a shading's functions and keeps it as a tree
// that is interpolated when looked up. Each piece between two jumps is halved until a straight
// line between its ends is close enough; with two inputs, every sample along the first holds a
// tree along the second. Samples stay in order of position, and two at the same position mark a
// jump, which both the look-up and the search for jumps rely on. The finished tree lies in the
// display-list pool, and TreeFunction only refers to it, so it must not outlive that pool.
class TreeBuilder {
 public:
  TreeBuilder(const shading_params& params, size_t channel) : params_(params), channel_(channel) {}

  // Along one input, at the place of those before it.
  const sample_tree* shading_sample_tree_build(int input);

 private:
  using Samples = GrowingArray<tree_sample, 32>;

  bool shading_sample_tint(int input, double position, Side side, double& tint);
  bool test_linear(int input, Interval where, bool& linear);
  bool add_sample(int input, double position, Side side, Samples& samples);
  bool shading_sample_interval(int input, Interval where, int halvings, Samples& samples);

  const shading_params& params_;
  const size_t channel_;
  // Shared by the whole recursion: the place along the first input has to be set before anything
  // is sampled along the second.
  double inputs_[2] = {};
};

bool TreeBuilder::shading_sample_tint(int input, double position, Side side, double& tint) {
  uint16_t levels[kMostComponents];
  inputs_[input] = position;
  if (!shading_poll() || !shading_levels_at(params_, inputs_, side, levels)) return false;
  // Scaled to 0 to 1 by the channel's highest level: 51 of 255 becomes 0.2.
  tint = double(levels[channel_]) / params_.channels[channel_].top;
  return true;
}

// Between the places that are looked at it may stray further, so these have to do better.
bool TreeBuilder::test_linear(int input, Interval where, bool& linear) {
  // At least a little over one level, so that rounding to levels doesn't force more halving. With
  // 255 levels and a smoothness of 0.02 the tolerance is 0.01; with 0.002 it is about 0.0039.
  const double tolerance = std::max(params_.smoothness / 2, 1.001 / params_.channels[channel_].top);
  const Interval whole = params_.domain[input];
  // Long pieces get more tests. With one input and two kinks, the whole domain adds 36 places and
  // a quarter of it adds 9.
  const double share = (where.high - where.low) / (whole.high - whole.low);
  const bool has_next = input + 1 < params_.values;
  const int64_t tests = 2 + int64_t{std::max(vm->user.GouraudLinearity, vm->user.BlendLinearity)};
  const auto more =
      static_cast<int64_t>(share * (32 + 2.0 * params_.kinks.size())) + (has_next ? 16 : 0);
  linear = true;
  for (ps_point point : shading_test_points(tests + more)) {
    // The line has to fit everywhere along the second input, so that is varied too, and both ends
    // are sampled afresh for each place.
    if (has_next) inputs_[1] = std::lerp(params_.domain[1].low, params_.domain[1].high, point.y);
    double first, last, found;
    // The ends are taken from inside the piece, upper at the low end and lower at the high one. A
    // jump at its edge thus doesn't count as a bend.
    if (!shading_sample_tint(input, where.low, Side::upper, first) ||
        !shading_sample_tint(input, where.high, Side::lower, last) ||
        !shading_sample_tint(input, std::lerp(where.low, where.high, point.x), Side::upper,
                             found)) {
      return false;
    }
    linear = std::fabs(found - std::lerp(first, last, point.x)) <= tolerance;
    if (!linear) break;
  }
  return true;
}

// Fills either `next` or `tint`, depending on whether another input follows; readers tell which by
// `levels_below`.
bool TreeBuilder::add_sample(int input, double position, Side side, Samples& samples) {
  tree_sample sample = {position, {}};
  inputs_[input] = position;
  if (input + 1 < params_.values) {
    return (sample.next = shading_sample_tree_build(input + 1)) && samples.push(sample);
  }
  return shading_sample_tint(input, position, side, sample.tint) && samples.push(sample);
}

// Those inside.
bool TreeBuilder::shading_sample_interval(int input, Interval where, int halvings,
                                          Samples& samples) {
  // Bounds the work for functions that never get straight: a piece ends up in at most 8192 parts
  // with one input, 512 with two.
  const int most_halvings = params_.values == 1 ? 13 : 9;
  const double middle = (where.low + where.high) / 2;
  // A piece too narrow to have a middle of its own is not divided. That also keeps an empty domain
  // away from the division in test_linear.
  bool linear = halvings == most_halvings || middle <= where.low || middle >= where.high;
  if (!linear && !test_linear(input, where, linear)) return false;
  // Left half, middle, right half: this order keeps the samples sorted. The ends of the piece are
  // added by the caller.
  return linear || (shading_sample_interval(input, {where.low, middle}, halvings + 1, samples) &&
                    add_sample(input, middle, Side::upper, samples) &&
                    shading_sample_interval(input, {middle, where.high}, halvings + 1, samples));
}

// Needs at least one entry in `ends`, which holds the limits of the domain as well as the jumps.
const sample_tree* TreeBuilder::shading_sample_tree_build(int input) {
  const std::vector<double>& ends = params_.jumps[input];
  Samples samples;
  // Ends of 0, 0.5 and 1 give the pieces 0 to 0.5 and 0.5 to 1, so 0.5 is added twice, once from
  // each side. A single end still makes one piece, of no width.
  for (size_t i = 0; i == 0 || i + 1 < ends.size(); ++i) {
    const Interval piece = {ends[i], ends[std::min(i + 1, ends.size() - 1)]};
    if (!add_sample(input, piece.low, Side::upper, samples) ||
        !shading_sample_interval(input, piece, 0, samples) ||
        !add_sample(input, piece.high, Side::lower, samples)) {
      return nullptr;
    }
  }
  // Beyond the end it stays as on the end itself, which may be a jump away.
  if (params_.values == 1 && !add_sample(input, ends.back(), Side::upper, samples)) return nullptr;
  // With two inputs this is 1 for the outer tree and 0 for the inner ones.
  return sample_tree_make({samples.data(), samples.size()}, uint32_t(params_.values - input - 1));
}

class TreeFunction : public ps_function {
 public:
  explicit TreeFunction(const sample_tree& tree) : tree_(tree) {
    inputs = int(tree.levels_below) + 1;
    outputs = 1;
  }
  bool evaluate(const double* in, double* out, Side side) override {
    *out = shading_sample_lookup(tree_, in, side);
    return true;
  }
  // Only jumps along the first input are reported. Without one, `found` is left as it was, and
  // true merely says that no error occurred.
  bool find_break(int input, Interval where, FunctionBreak& found) override {
    if (input == 0 && shading_sample_discontinuity(tree_, where, found.position)) {
      found.kind = FunctionBreak::jump;
    }
    return true;
  }

 private:
  // The tree is complete when the function is made, so there is nothing to read.
  bool read(const FunctionSource&) override { return true; }

  const sample_tree& tree_;
};

}  // namespace

const sample_tree* sample_tree_make(std::span<const tree_sample> samples, uint32_t levels_below) {
  // One block holds the header and, right behind it, the samples.
  void* block = mm_alloc(mm_pool_dl, sizeof(sample_tree) + samples.size_bytes());
  if (!block) return nullptr;
  auto* tree = new (block) sample_tree{static_cast<uint32_t>(samples.size()), levels_below};
  std::ranges::copy(samples, reinterpret_cast<tree_sample*>(tree + 1));
  return tree;
}

bool shading_sample_tables_build(shading_params& params) {
  // The tree is built for a single separation, which must be among the shading's channels.
  auto channel = std::ranges::find(params.channels, params.separation, &shading_channel::colorant);
  if (channel == params.channels.end()) return raise_error(PsError::configurationerror);
  TreeBuilder builder(params, size_t(channel - params.channels.begin()));
  return (params.tree = builder.shading_sample_tree_build(0));
}

double shading_sample_lookup(const sample_tree& tree, const double* inputs, Side side) {
  const std::span<const tree_sample> samples = tree.samples();
  auto value = [&](const tree_sample& sample) {
    return tree.levels_below ? shading_sample_lookup(*sample.next, inputs + 1, side) : sample.tint;
  };
  // The side decides at a jump. With positions 0, 0.5, 0.5 and 1, looking up 0.5 from above finds
  // the sample at 1 and starts from the second 0.5; from below it finds the first 0.5 and ends
  // there.
  const auto after = side == Side::upper
                         ? std::ranges::upper_bound(samples, *inputs, {}, &tree_sample::position)
                         : std::ranges::lower_bound(samples, *inputs, {}, &tree_sample::position);
  // Outside the samples the nearest one holds. There must be at least one.
  if (after == samples.begin()) return value(samples.front());
  if (after == samples.end()) return value(samples.back());
  // The divisor can't be zero: either search leaves the place strictly beyond one of the two
  // neighbours, so their positions differ.
  const double share = (*inputs - after[-1].position) / (after->position - after[-1].position);
  return std::lerp(value(after[-1]), value(*after), share);
}

bool shading_sample_discontinuity(const sample_tree& tree, Interval where, double& position) {
  const std::span<const tree_sample> samples = tree.samples();
  // Jumps on the edges of the interval are not reported. With 0, 0.5, 0.5 and 1, the interval 0 to
  // 1 finds 0.5, but 0.5 to 1 finds none. `position` is set only on success.
  auto at = std::ranges::upper_bound(samples, where.low, {}, &tree_sample::position);
  for (; samples.end() - at > 1 && at->position < where.high; ++at) {
    if (at->position == at[1].position) return position = at->position, true;
  }
  return false;
}

// Answers with a tint that stands for the range, not with the largest: the first one strictly
// between 0 and 1, if there is one.
double shading_sample_range_max(const sample_tree& tree, Interval where) {
  bool seen[2] = {};
  double between = -1;
  auto note = [&](double tint) {
    if (tint > 0 && tint < 1 && between < 0) between = tint;
    seen[tint >= 1] = true;
  };
  // Both edges are looked up from inside the interval, so a jump lying on one doesn't bring in the
  // tint beyond it.
  if (tree.levels_below == 0) note(shading_sample_lookup(tree, &where.low, Side::upper));
  for (const tree_sample& sample : tree.samples()) {
    if (tree.levels_below > 0) {
      // With a second input, `where` is not applied: every inner tree counts, over its full
      // length.
      note(shading_sample_range_max(*sample.next, {-HUGE_VAL, HUGE_VAL}));
    } else if (sample.position > where.low && sample.position < where.high) {
      note(sample.tint);
    }
  }
  if (tree.levels_below == 0) note(shading_sample_lookup(tree, &where.high, Side::lower));
  // Tints of 0, 0.3 and 1 give 0.3. With only 0 and 1 the answer is 0.5, since the range has both;
  // otherwise it is the one value seen, 0 or 1.
  return between >= 0 ? between : seen[0] && seen[1] ? 0.5 : seen[1];
}

function_ptr sample_tree_function(const sample_tree& tree) {
  return function_ptr(new TreeFunction(tree));
}

}  // namespace rip
