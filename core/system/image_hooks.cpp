// `setmischooks` and `currentmischooks`: what a job wants to know of images and fonts.
#include <algorithm>

#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// In the order of hook_params.
constexpr sys::Number kProcedures[] = {sys::ImageRGB, sys::CompressJPEG, sys::ImageLowRes,
                                       sys::FontBitmap};
// The place here is also the index into `vm->hooks.reals`: 0 for ImageLowLW, 1 for ImageLowCT.
constexpr sys::Number kThresholds[] = {sys::ImageLowLW, sys::ImageLowCT};

// Gives the key's place in the table, or -1. The key must be a name, since its `name` is read
// without a test.
template <size_t N>
int find(const sys::Number (&keys)[N], const ps_object& key) {
  auto found = std::find(keys, keys + N, key.name->system_number);
  return found == keys + N ? -1 : static_cast<int>(found - keys);
}

// Changes nothing, so that a whole dictionary can be checked before any of it is stored. The test
// for a name comes first because `find` relies on it.
bool check_entry(const ps_object& key, const ps_object& value) {
  if (!key.is(PsType::name)) return raise_error(PsError::undefinedresult);
  if (find(kProcedures, key) >= 0) return check_runnable(value);
  if (find(kThresholds, key) < 0) return raise_error(PsError::undefined);
  if (!value.is(PsType::integer) && !value.is(PsType::real)) {
    return raise_error(PsError::typecheck);
  }
  double threshold = number_value(value);
  // -1 is the one negative number that passes: 0 and 2.5 are taken, -0.5 raises rangecheck.
  return threshold >= 0 || threshold == -1 || raise_error(PsError::rangecheck);
}

// Only for entries that `check_entry` has passed: a key in neither table would give -1 as the
// index into `reals`.
void store_entry(const ps_object& key, const ps_object& value) {
  int procedure = find(kProcedures, key);
  if (procedure >= 0) {
    vm->hooks.objects[procedure] = value;
  } else {
    vm->hooks.reals[find(kThresholds, key)] = static_cast<float>(number_value(value));
  }
}

}  // namespace

namespace op {

// Goes through the dictionary twice, so that one bad entry leaves all hooks as they were. Hooks
// that the dictionary doesn't name keep their values.
bool setmischooks() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object& dict = operand(0);
  if (!dict.is(PsType::dict)) return raise_error(PsError::typecheck);
  if (!readable(dict)) return raise_error(PsError::invalidaccess);
  auto check = [](const ps_object& key, ps_object& value) { return check_entry(key, value); };
  if (!dict_each(dict, check)) return false;
  dict_each(dict, [](const ps_object& key, ps_object& value) {
    store_entry(key, value);
    return true;
  });
  // Popped only now: after an error the dictionary is still on the stack.
  pop_operands(1);
  return true;
}

bool currentmischooks() {
  ps_object dict;
  // Room for the four procedures and the two thresholds.
  if (!dict_create(6, dict)) return false;
  for (size_t i = 0; i < std::size(kProcedures); ++i) {
    if (!dict_insert_name(dict, kProcedures[i], vm->hooks.objects[i])) return false;
  }
  for (size_t i = 0; i < std::size(kThresholds); ++i) {
    if (!dict_insert_name(dict, kThresholds[i], ps_real(vm->hooks.reals[i]))) return false;
  }
  return push_operand(dict);
}

}  // namespace op
}  // namespace rip
