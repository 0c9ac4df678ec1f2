// Reading function objects: the keys that all of them have.
#include "core/colour/functions/function.h"

#include <algorithm>
#include <limits>

#include "core/colour/functions/function_types.h"
#include "core/devices/files/file_record.h"
#include "core/interp/access.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"

namespace rip {
namespace {

// Turns a dictionary or stream into a function object. function_read finds the dictionary, reads
// the common keys, has create pick the kind from FunctionType, stores domain and range, and only
// then calls the kind's own read, which counts on them. Nested functions come back through
// function_read with the depth that FunctionSource carries, one less per level. A failure raises
// an error and gives null or false, and the half-built function is freed by its owner. The
// remaining functions convert and check values for callers and read arrays and files for the
// kinds.
enum CommonKey { kType, kDomain, kRange, kCommonKeys };
constexpr DictKey kCommon[] = {
    {sys::FunctionType, {PsType::integer}, kRequired},
    {sys::Domain, kArrayValue, kRequired},
    {sys::Range, kArrayValue},
};

function_ptr create(int32_t type) {
  switch (type) {
    case 0:
      return sampled_function_create();
    case 2:
      return exponential_function_create();
    case 3:
      return stitching_function_create();
    case 4:
      return calculator_function_create();
    default:
      raise_error(PsError::rangecheck);
      return nullptr;
  }
}

bool find_source(const ps_object& object, int depth, FunctionSource& source) {
  // The count ends the recursion for a function that contains itself. With 32 to begin with, 32
  // levels are read and the next one arrives here with 0.
  if (depth == 0) return raise_error(PsError::undefinedresult);
  source = {object, ps_null(), depth - 1};
  if (object.is(PsType::file)) {
    if (!file_is_live(object) || !object.file->is_input()) return raise_error(PsError::ioerror);
    source.dict = file_stream_dict(object);
    source.stream = object;
  }
  // Catches an object that is neither dictionary nor file, and also a file whose stream dictionary
  // turns out not to be one.
  if (!source.dict.is(PsType::dict)) return raise_error(PsError::typecheck);
  return readable(source.dict) || raise_error(PsError::invalidaccess);
}

// Pairs of ends, the lower one first.
bool read_limits(const ps_object& array, PoolArray<Interval>& limits, int& count) {
  if (array.length == 0 || array.length % 2) return raise_error(PsError::rangecheck);
  count = array.length / 2;
  // function_evaluate keeps its values in arrays of this size, so an array of 514 numbers, which
  // is 257 pairs, has to stop here.
  if (count > kMostFunctionValues) return raise_error(PsError::limitcheck);
  if (!read_intervals(array, limits)) return false;
  // Equal ends are allowed. Kinds that divide by the width of a domain must look for that case
  // themselves.
  bool ordered = std::all_of(limits.get(), limits.get() + count,
                             [](Interval limit) { return limit.low <= limit.high; });
  return ordered || raise_error(PsError::rangecheck);
}

}  // namespace

bool function_operand_check(const ps_object& object) {
  if (object.is(PsType::dict)) return true;
  if (object.is(PsType::file)) {
    return (file_is_live(object) && object.file->is_input()) || raise_error(PsError::ioerror);
  }
  if (!object.is_array() || !object.executable()) return raise_error(PsError::typecheck);
  return may_execute(object) || raise_error(PsError::invalidaccess);
}

function_ptr function_read(const ps_object& object, int depth) {
  FunctionSource source;
  const ps_object* value[kCommonKeys];
  if (!find_source(object, depth, source) || !dictmatch(source.dict, kCommon, value)) {
    return nullptr;
  }
  function_ptr function = create(value[kType]->integer);
  // The order matters: the domain sets inputs and the range sets outputs before read runs. Without
  // Range, outputs is still 0, which read takes as not yet known: some kinds work it out from
  // their own keys, others refuse.
  if (!function || !read_limits(*value[kDomain], function->domain_, function->inputs) ||
      (value[kRange] && !read_limits(*value[kRange], function->range_, function->outputs)) ||
      !function->read(source)) {
    return nullptr;
  }
  return function;
}

void ps_function::clip_outputs(double* out) const {
  // Without Range the span is empty and the values stay as they are.
  for (size_t i = 0; i < range().size(); ++i) out[i] = clip(out[i], range()[i]);
}

bool function_evaluate(ps_function& function, const float* in, float* out) {
  double from[kMostFunctionValues], to[kMostFunctionValues];
  // The inputs are copied before anything is written, so in and out may be the same array.
  std::copy_n(in, function.inputs, from);
  if (!function.evaluate(from, to, Side::upper)) return false;
  // Converting a double beyond the range of float is undefined, so it is limited first. Infinity
  // becomes the largest float, and what is no number becomes the lowest, because clip gives the
  // lower end for it.
  constexpr double kLargest = std::numeric_limits<float>::max();
  std::transform(to, to + function.outputs, out, [](double value) {
    return static_cast<float>(clip(value, {-kLargest, kLargest}));
  });
  return true;
}

bool function_check_unit(const ps_function& function, double lowest) {
  // Only these exact intervals will do: a domain of 0 to 2 is refused although it covers 0 to 1.
  // Without Range the function passes, and its results are then not limited by clip_outputs.
  bool fits = function.inputs == 1 && function.outputs == 1 &&
              function.domain()[0] == Interval{0, 1} &&
              (function.range().empty() || function.range()[0] == Interval{lowest, 1});
  return fits || raise_error(PsError::rangecheck);
}

// ---------------------------------------------------------------- shared by the kinds

bool read_numbers(const ps_object& array, PoolArray<double>& numbers) {
  // At least one element is asked for, so that an empty array, such as the Bounds of a single
  // stitched function, still gives a block and null means failure.
  numbers = pool_array<double>(mm_pool_temp, std::max<size_t>(array.length, 1));
  if (!numbers) return false;
  for (int i = 0; i < array.length; ++i) {
    if (!array.array[i].is_number()) return raise_error(PsError::typecheck);
    numbers[i] = number_value(array.array[i]);
  }
  return true;
}

bool read_intervals(const ps_object& array, PoolArray<Interval>& intervals) {
  PoolArray<double> numbers;
  if (!read_numbers(array, numbers)) return false;
  // An odd number at the end would be dropped silently, so callers check the length beforehand.
  size_t count = array.length / 2u;
  intervals = pool_array<Interval>(mm_pool_temp, count);
  if (!intervals) return false;
  for (size_t i = 0; i < count; ++i) intervals[i] = {numbers[2 * i], numbers[2 * i + 1]};
  return true;
}

bool rewind_source(const ps_object& source, file_record*& file) {
  file = source.file;
  return (file_is_live(source) && file->is_input() && file->methods->set_position(file, 0)) ||
         raise_error(PsError::ioerror);
}

// ---------------------------------------------------------------- procedures

bool calculator_procedure_check(const ps_object& procedure, int depth) {
  // A name is judged by its flag alone and is not looked up. No error is raised here; the answer
  // is only yes or no.
  auto allowed = [](const name_record* name) { return name->flags & kNameForCalculator; };
  // Depth 0 still allows a flat procedure, but one nested inside it gets -1 and fails.
  if (depth < 0) return false;
  for (int i = 0; i < procedure.length; ++i) {
    const ps_object& element = procedure.array[i];
    bool fits = false;
    if (element.is(PsType::integer) || element.is(PsType::real) || element.is(PsType::boolean)) {
      fits = true;
    } else if (element.executable() && element.is(PsType::operator_)) {
      fits = allowed(element.op->name);
    } else if (element.executable() && element.is(PsType::name)) {
      fits = allowed(element.name);
    } else if (element.executable() && element.is_array()) {
      fits = calculator_procedure_check(element, depth - 1);
    }
    if (!fits) return false;
  }
  return true;
}

}  // namespace rip
