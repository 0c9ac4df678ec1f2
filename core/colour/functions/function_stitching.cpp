// Functions of one number that are put together from others, each for a part of the domain.
#include <cmath>

#include "core/colour/functions/function_types.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"

namespace rip {
namespace {

// Splits the domain at Bounds and passes each input on to the function of the piece it lies in,
// mapped through that piece's Encode. The functions are read recursively and owned here, and each
// may be of a different kind. The side argument settles which piece counts at a bound and is
// handed down, so that nested functions decide alike. find_break looks at the bounds first and
// inside a single piece only when none is in the interval.
class Stitching : public ps_function {
 public:
  bool evaluate(const double* in, double* out, Side side) override {
    // A hair to the side that counts, so that rounding before a bound doesn't choose the other one.
    double hair = std::fabs(in[0]) * 0x1p-22;
    // Only the choice of the piece uses the nudged value; the mapping below starts from the input
    // itself. Clipping keeps it in the domain at the outer ends.
    double nudged = clip(in[0] + (side == Side::upper ? hair : -hair), domain()[0]);
    int i = piece_at(nudged, side);
    Interval part = piece(i), encode = encode_[i];
    // Equal bounds make a piece without width, which can't be interpolated over. Its value is then
    // taken at the end of Encode on the side that counts.
    double x = part.low == part.high ? (side == Side::upper ? encode.high : encode.low)
                                     : interpolate(clip(in[0], part), part, encode);
    // With Encode running from 1 to 0, a rising input falls within the piece, so its upper side is
    // the lower side for the inner function.
    if (encode.high < encode.low) side = side == Side::upper ? Side::lower : Side::upper;
    if (!functions_[i]->evaluate(&x, out, side)) return false;
    clip_outputs(out);
    return true;
  }

  bool find_break(int, Interval where, FunctionBreak& found) override {
    if (break_at_bound(where, found)) return true;
    Interval whole = domain()[0];
    // Outside the domain the input is clipped, so nothing changes there.
    if (whole.low >= where.high || whole.high <= where.low) return true;
    // No bound lies strictly inside the interval by now, so the piece in which it begins is the
    // only one to search.
    int i = static_cast<int>(
        std::upper_bound(bounds_.get(), bounds_.get() + count_ - 1, where.low) - bounds_.get());
    if (!break_in_piece(i, where, found)) return false;
    if (found.kind == FunctionBreak::none) break_at_domain_end(where, whole, found);
    return true;
  }

 private:
  bool read(const FunctionSource& source) override {
    static constexpr DictKey kKeys[] = {{sys::Functions, kArrayValue, kRequired},
                                        {sys::Bounds, kArrayValue, kRequired},
                                        {sys::Encode, kArrayValue, kRequired}};
    const ps_object* value[3];
    if (!dictmatch(source.dict, kKeys, value)) return false;
    const ps_object &functions = *value[0], &bounds = *value[1], &encode = *value[2];
    count_ = functions.length;
    // Three functions need two bounds and six numbers in Encode. A single function has an empty
    // Bounds.
    if (inputs != 1 || count_ == 0 || bounds.length != count_ - 1 || encode.length != 2 * count_) {
      return raise_error(PsError::rangecheck);
    }
    return read_numbers(bounds, bounds_) && check_bounds() && read_intervals(encode, encode_) &&
           read_functions(functions, source.depth);
  }

  bool check_bounds() const {
    double last = domain()[0].low;
    for (int i = 0; i < count_ - 1; ++i) {
      // Bounds may repeat or coincide with an end of the domain, but they may not go down, since
      // piece_at searches them as a sorted list.
      if (!(bounds_[i] >= last && bounds_[i] <= domain()[0].high)) {
        return raise_error(PsError::rangecheck);
      }
      last = bounds_[i];
    }
    return true;
  }

  bool read_functions(const ps_object& functions, int depth) {
    functions_ = pool_array<function_ptr>(mm_pool_temp, static_cast<size_t>(count_));
    if (!functions_) return false;
    for (int i = 0; i < count_; ++i) {
      // The depth was already lowered when this function's source was found.
      functions_[i] = function_read(functions.array[i], depth);
      if (!functions_[i]) return false;
      // Without Range the first function settles the number of outputs, and the others must agree.
      if (outputs == 0) outputs = functions_[i]->outputs;
      if (functions_[i]->outputs != outputs || functions_[i]->inputs != 1) {
        return raise_error(PsError::rangecheck);
      }
    }
    return true;
  }

  Interval piece(int i) const {
    return {i == 0 ? domain()[0].low : bounds_[i - 1],
            i == count_ - 1 ? domain()[0].high : bounds_[i]};
  }

  // A bound belongs to the piece on the side that counts.
  int piece_at(double x, Side side) const {
    // With a single bound at 0.5, an input of 0.5 gives piece 1 on the upper side and piece 0 on
    // the lower.
    const double *first = bounds_.get(), *last = first + count_ - 1;
    return static_cast<int>((side == Side::upper ? std::upper_bound(first, last, x)
                                                 : std::lower_bound(first, last, x)) -
                            first);
  }

  // The middle one of those inside the interval, since what is looked for is halved again.
  bool break_at_bound(Interval where, FunctionBreak& found) const {
    int low = 0, high = count_ - 2;
    while (low <= high) {
      int middle = (low + high) / 2;
      if (bounds_[middle] <= where.low) {
        low = middle + 1;
      } else if (bounds_[middle] >= where.high) {
        high = middle - 1;
      } else {
        found = {FunctionBreak::jump, bounds_[middle]};
        return true;
      }
    }
    return false;
  }

  // What lies at an end of the interval, to single precision, is none inside it.
  bool break_in_piece(int i, Interval where, FunctionBreak& found) const {
    Interval part = piece(i), encode = encode_[i];
    if (encode.low == encode.high || part.low == part.high) return true;
    // The interval in the inner function's own input. inner.low keeps belonging to where.low even
    // if Encode runs downwards, so it may be the larger number; ordered exists only for the call.
    Interval inner = {interpolate(where.low, part, encode), interpolate(where.high, part, encode)};
    while (inner.low != inner.high) {
      FunctionBreak candidate;
      bool turned = inner.low > inner.high;
      Interval ordered = turned ? Interval{inner.high, inner.low} : inner;
      if (!functions_[i]->find_break(0, ordered, candidate)) return false;
      if (candidate.kind == FunctionBreak::none) return true;
      double position = interpolate(candidate.position, encode, part);
      auto same = [&](double end) { return float(position) == float(end); };
      // A break that rounds to an end of the interval is not reported. That end of inner moves to
      // the break instead, and the search is repeated on what remains.
      if (!same(where.low) && !same(where.high)) {
        found = {candidate.kind, position};
        return true;
      }
      (same(where.low) ? inner.low : inner.high) = candidate.position;
    }
    return true;
  }

  int count_ = 0;
  PoolArray<double> bounds_;
  PoolArray<Interval> encode_;
  // Owns the inner functions.
  PoolArray<function_ptr> functions_;
};

}  // namespace

function_ptr stitching_function_create() {
  return function_ptr(new Stitching);
}

}  // namespace rip
