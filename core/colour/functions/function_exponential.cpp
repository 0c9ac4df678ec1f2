// Functions that go from one value to another along a power of the input.
#include <cmath>

#include "core/colour/functions/function_types.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"

namespace rip {
namespace {

// Computes C0 + x^N * (C1 - C0) for each output. read collects the exponent and both lists of
// values and refuses domains on which the power fails, so evaluate has nothing left to check. With
// C0 0, C1 1 and N 2, an input of 0.5 gives 0.25.
constexpr std::initializer_list<AllowedType> kNumberOrArray = {
    PsType::integer, PsType::real, {PsType::array, kReadOnly}, {PsType::packed_array, kReadOnly}};

class Exponential : public ps_function {
 public:
  bool evaluate(const double* in, double* out, Side) override {
    double power = std::pow(clip(in[0], domain()[0]), exponent_);
    for (int i = 0; i < outputs; ++i) out[i] = c0_[i] + power * (c1_[i] - c0_[i]);
    clip_outputs(out);
    return true;
  }

  bool find_break(int, Interval where, FunctionBreak& found) override {
    // The curve has no breaks of its own, so only the ends of the domain can be found.
    break_at_domain_end(where, domain()[0], found);
    return true;
  }

 private:
  bool read(const FunctionSource& source) override {
    static constexpr DictKey kKeys[] = {
        {sys::C0, kNumberOrArray},
        {sys::C1, kNumberOrArray},
        {sys::N, {PsType::integer, PsType::real}, kRequired},
    };
    const ps_object* value[3];
    if (!dictmatch(source.dict, kKeys, value)) return false;
    if (inputs != 1) return raise_error(PsError::rangecheck);
    exponent_ = number_value(*value[2]);
    // C0 has to come before C1. Without Range and C0, outputs becomes 1, and a C1 with three
    // elements is then refused.
    return read_values(value[0], 0, c0_) && read_values(value[1], 1, c1_) && check_domain();
  }

  // A single number when there is no array. The first list settles how many outputs there are.
  bool read_values(const ps_object* value, double otherwise, PoolArray<double>& values) {
    bool list = value && value->is_array();
    int count = list ? value->length : 1;
    if (outputs == 0) outputs = count;
    // An empty list needs its own test: it would set outputs to 0 and then agree with it.
    if (count == 0 || count != outputs) return raise_error(PsError::rangecheck);
    if (count > kMostFunctionValues) return raise_error(PsError::limitcheck);
    if (list) return read_numbers(*value, values);
    values = pool_array<double>(mm_pool_temp, 1);
    if (values) values[0] = value ? number_value(*value) : otherwise;
    return values != nullptr;
  }

  // The power must exist everywhere.
  bool check_domain() const {
    auto [low, high] = domain()[0];
    // With N -1, a domain of -1 to 1 contains 0, where the power is infinite. An end at 0 counts
    // too.
    bool pole = exponent_ < 0 && low <= 0 && high >= 0;
    // A fractional power of a negative number is not real: N 0.5 needs a domain that starts at 0
    // or above.
    bool root = exponent_ != std::trunc(exponent_) && low < 0;
    return !(pole || root) || raise_error(PsError::rangecheck);
  }

  PoolArray<double> c0_, c1_;
  double exponent_ = 1;
};

}  // namespace

function_ptr exponential_function_create() {
  return function_ptr(new Exponential);
}

}  // namespace rip
