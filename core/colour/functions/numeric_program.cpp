// Running the steps of a numeric program.
#include "core/colour/functions/numeric_program.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace rip {
namespace {

// Runs a program of numeric steps over up to 32 sets of numbers at once. run picks a width, and
// run_lanes gives every step a row of lanes, filled from the input, a constant, or rows of earlier
// steps through select_lanes or run_step. A step that cannot compute gives NaN rather than
// stopping, so the loops need no way out. Only after the last step are the output rows tested, and
// sets with a result that is not finite are reported and left unwritten.
constexpr float kFailed = std::numeric_limits<float>::quiet_NaN();
constexpr double kDegree = std::numbers::pi / 180;

// Comparing must not hide that an operand has failed.
float truth(bool holds, float a, float b) {
  // a - a is 0 for a finite number and NaN for NaN or an infinity. So 3 < 5 gives 1 + 0 + 0 = 1,
  // while an operand that came from a division by zero gives NaN instead of a plausible 0 or 1.
  return (holds ? 1.0f : 0.0f) + (a - a) + (b - b);
}

float angle_of(float a, float b) {
  if (a == 0 && b == 0) return kFailed;
  // atan2 answers from -180 to 180 degrees, and negative angles move up a full turn: -1 and 0 give
  // -90, hence 270.
  double angle = std::atan2(double{a}, double{b}) / kDegree;
  return static_cast<float>(angle < 0 ? angle + 360 : angle);
}

float element_at(std::span<const float> table, float index) {
  // A NaN index fails both comparisons and so never reaches the cast, which drops any fraction.
  return index >= 0 && index < float(table.size()) ? table[static_cast<uint32_t>(index)] : kFailed;
}

// Needs at least two samples, spread evenly over 0 to 1. With samples 0, 10, 20 and x = 0.75 the
// position is 1.5, so i = 1 and the result is 10 + 10 * 0.5 = 15.
float between_samples(std::span<const float> table, float x) {
  // NaN has to leave here: clamp would let it through and its cast to int is undefined.
  if (std::isnan(x)) return x;
  auto last = static_cast<int>(table.size()) - 1;
  double position = std::clamp<double>(x, 0, 1) * last;
  // At x = 1 the position is the last sample itself; holding i one lower keeps table[i + 1]
  // inside, and the fraction becomes 1.
  int i = std::min(static_cast<int>(position), last - 1);
  return static_cast<float>(table[i] + (double{table[i + 1]} - table[i]) * (position - i));
}

// The table holds all x, never falling, and then all y.
float between_points(std::span<const float> table, float x) {
  if (std::isnan(x)) return x;
  std::span<const float> xs = table.first(table.size() / 2), ys = table.last(table.size() / 2);
  if (x < xs.front()) return ys.front();
  if (x > xs.back()) return ys.back();
  // Starting at the second x keeps i - 1 valid when x equals the first one. The tests above
  // guarantee that some x is found.
  size_t i = size_t(std::lower_bound(xs.begin() + 1, xs.end(), x) - xs.begin());
  double x0 = xs[i - 1], x1 = xs[i], y0 = ys[i - 1], y1 = ys[i];
  // Equal neighbours are met only when x is the first x and the second repeats it; the second y is
  // taken and 0 / 0 avoided.
  return static_cast<float>(x1 == x0 ? y1 : y0 + (y1 - y0) * (x - x0) / (x1 - x0));
}

// `out` must not overlap the operands, which holds because a step writes its own row and reads
// earlier ones. A formula that takes doubles gets its floats widened, and its result is narrowed
// here.
template <int kCount, typename Formula>
void each_lane(const float* __restrict a, const float* __restrict b, float* __restrict out,
               Formula formula) {
  for (int i = 0; i < kCount; ++i) out[i] = static_cast<float>(formula(a[i], b[i]));
}

template <int kCount>
void select_lanes(const float* a, const float* b, const float* c, float* __restrict out) {
  for (int i = 0; i < kCount; ++i) {
    float yes = a[i], no = b[i];
    // Only the chosen arm reaches the result, so a failure in the other arm does no harm. A failed
    // condition does spread, through c - c.
    out[i] = (c[i] == 1 ? yes : no) + (c[i] - c[i]);
  }
}

template <int kCount>
void run_step(NumericOp op, std::span<const float> table, const float* as, const float* bs,
              float* out) {
  auto two = [&](auto formula) { each_lane<kCount>(as, bs, out, formula); };
  // The second operand is still read, then ignored, so `bs` must point to a valid row even for
  // these steps; an unset b names step 0.
  auto one = [&](auto formula) { two([&](float a, float) { return formula(a); }); };
  using enum NumericOp;
  // clang-format off
  switch (op) {
    case add: return two([](float a, float b) { return a + b; });
    case sub: return two([](float a, float b) { return a - b; });
    case mul: return two([](float a, float b) { return a * b; });
    case div: return two([](float a, float b) { return a / b; });
    case idiv: return two([](double a, double b) { return std::trunc(a / b); });
    case mod: return two([](float a, float b) { return std::fmod(a, b); });
    case neg: return one([](float a) { return -a; });
    case abs: return one([](float a) { return std::fabs(a); });
    case floor: return one([](float a) { return std::floor(a); });
    case ceiling: return one([](float a) { return std::ceil(a); });
    // Halves go up: 2.5 gives 3 and -2.5 gives -2. In double the sum is exact enough that a float
    // just below 0.5 is not lifted to 1.
    case round: return one([](double a) { return std::floor(a + 0.5); });
    case truncate: return one([](float a) { return std::trunc(a); });
    // The bound keeps the cast to int defined; NaN fails the comparison too.
    case cvi: return one([](float a) { return std::fabs(a) < 0x1p31f ? float(int(a)) : kFailed; });
    case sqrt: return one([](float a) { return std::sqrt(a); });
    case exp: return two([](double a, double b) { return std::pow(a, b); });
    case ln: return one([](double a) { return std::log(a); });
    case log: return one([](double a) { return std::log10(a); });
    case sin: return one([](double a) { return std::sin(a * kDegree); });
    case cos: return one([](double a) { return std::cos(a * kDegree); });
    case atan: return two(angle_of);
    case lt: return two([](float a, float b) { return truth(a < b, a, b); });
    case le: return two([](float a, float b) { return truth(a <= b, a, b); });
    case eq: return two([](float a, float b) { return truth(a == b, a, b); });
    case ne: return two([](float a, float b) { return truth(a != b, a, b); });
    case both: return two([](float a, float b) { return a * b; });
    // With truth as 1 or 0 this is "or": 1 and 1 give 1 + 1 - 1 = 1. NaN on either side stays NaN.
    case either: return two([](float a, float b) { return a + b - a * b; });
    case opposite: return one([](float a) { return 1 - a; });
    case get: return one([&](float a) { return element_at(table, a); });
    case interpop: return one([&](float a) { return between_samples(table, a); });
    case abcop: return one([&](float a) { return between_points(table, a); });
    // These need more than two operands and a table, so run_lanes handles them; here `out` keeps
    // what it held.
    case input: case constant: case select: break;
  }
  // clang-format on
}

}  // namespace

float numeric_step_value(NumericOp op, float a, float b) {
  float result = kFailed;
  run_step<1>(op, {}, &a, &b, &result);
  return result;
}

template <int kCount>
uint32_t numeric_program::run_lanes(const float* in, int in_stride, float* out, int out_stride,
                                    int count) const {
  // One row for each step, so a step may use any earlier result, but none from a later step.
  float lanes[kMostSteps][kCount];
  for (int s = 0; s < step_count_; ++s) {
    const numeric_step& step = steps_[s];
    if (step.op == NumericOp::input) {
      for (int i = 0; i < count; ++i) lanes[s][i] = in[i * in_stride + int(step.first)];
      // Steps compute all kCount lanes whatever the count, so the unused ones need a defined
      // value.
      std::fill(lanes[s] + count, lanes[s] + kCount, 0.0f);
    } else if (step.op == NumericOp::constant) {
      std::fill_n(lanes[s], kCount, step.value);
    } else if (step.op == NumericOp::select) {
      select_lanes<kCount>(lanes[step.a], lanes[step.b], lanes[step.c], lanes[s]);
    } else {
      std::span<const float> table = {tables_.get() + step.first, step.length};
      run_step<kCount>(step.op, table, lanes[step.a], lanes[step.b], lanes[s]);
    }
  }
  // Failures are gathered over all outputs before anything is written, so a set is stored whole or
  // not at all. The word has a bit for each of 32 lanes.
  uint32_t failed = 0;
  for (int j = 0; j < outputs_; ++j) {
    const float* result = lanes[results_[j]];
    for (int i = 0; i < count; ++i) {
      if (!std::isfinite(result[i])) failed |= 1u << i;
    }
  }
  for (int j = 0; j < outputs_; ++j) {
    const float* result = lanes[results_[j]];
    for (int i = 0; i < count; ++i) {
      if (!(failed >> i & 1)) out[i * out_stride + j] = result[i];
    }
  }
  return failed;
}

// count must not exceed kLanes. A single set takes the one-lane version and is spared the work on
// 31 idle lanes.
uint32_t numeric_program::run(const float* in, int in_stride, float* out, int out_stride,
                              int count) const {
  return count == 1 ? run_lanes<1>(in, in_stride, out, out_stride, 1)
                    : run_lanes<kLanes>(in, in_stride, out, out_stride, count);
}

}  // namespace rip
