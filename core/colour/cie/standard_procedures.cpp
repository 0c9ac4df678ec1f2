// Recognising the standard procedures, and what they compute.
#include "core/colour/cie/standard_procedures.h"

#include <cmath>

#include "core/colour/cie/cie_stages.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/names.h"
#include "core/interp/number.h"
#include "core/interp/string_text.h"

namespace rip {
namespace {

// Spots the procedures that CIE dictionaries share, so that they can be computed here and needn't
// be interpreted. cie_builtin_procedure compares a procedure with those in the `switchcieprocs`
// dictionary and answers the key of the one that matches. That key is also the index into
// kFunctions, from which cie_builtin_function takes the function.
double power(double x, double exponent) {
  return x >= 0 ? std::pow(x, exponent) : 0;
}

// The position is the procedure's number. The three nulls are at 9 to 11, which must agree with
// kFirstWhiteScaling.
constexpr cie_function kFunctions[] = {
    [](double x) { return power(x, 1 / 0.45); },
    [](double x) { return 0.9505 * lab_factor(x); },
    [](double x) { return lab_factor(x); },
    [](double x) { return 1.089 * lab_factor(x); },
    [](double x) { return (x + 16) / 116; },
    [](double x) { return 0.002 * x; },
    [](double x) { return 0.005 * x; },
    [](double x) { return lab_factor((x + 16) / 116); },
    [](double x) { return power(x, 0.45); },
    nullptr,
    nullptr,
    nullptr,
    [](double x) { return 0.001 + 0.998 * x; },
    [](double x) { return power(x, 1.8); },
    [](double x) { return 0.9642 * lab_factor(x); },
    [](double x) { return 0.8249 * lab_factor(x); },
};

// What would be run; null unless that is an operator.
const operator_entry* operator_of(const ps_object& object) {
  bool named = object.is(PsType::name) && object.executable();
  // Looks the name up in the dictionary stack as it is now, so an operator's name that a job has
  // redefined no longer matches.
  const ps_object* meaning = named ? dict_stack_lookup(object) : &object;
  return meaning && meaning->is(PsType::operator_) ? meaning->op : nullptr;
}

// Whether it is bound, and how its numbers are written, makes no difference to a procedure.
bool procedures_alike(const ps_object& a, const ps_object& b, int depth) {
  constexpr double kTolerance = 1e-5;
  // An array may contain itself, and this limit ends the recursion. Deeper nesting counts as
  // unlike.
  if (depth < 0) return false;
  // Stands before the comparison of types, so that the integer 1 and the real 1.0 are alike.
  if (is_finite_number(a)) {
    return is_finite_number(b) && std::fabs(number_value(a) - number_value(b)) <= kTolerance;
  }
  if (a.executable() != b.executable()) return false;
  if (a.is(PsType::operator_) || (a.is(PsType::name) && a.executable())) {
    return operator_of(a) && operator_of(a) == operator_of(b);
  }
  if (a.is_array()) {
    if (!b.is_array() || a.length != b.length) return false;
    for (int i = 0; i < a.length; ++i) {
      if (!procedures_alike(a.array[i], b.array[i], depth - 1)) return false;
    }
    return true;
  }
  if (a.type() != b.type() || a.is(PsType::dict)) return false;
  if (a.is(PsType::string)) return string_text(a) == string_text(b);
  return a.bits == b.bits && a.length == b.length;
}

}  // namespace

int cie_builtin_procedure(const ps_object& procedure) {
  constexpr int kDeepest = 16;
  const ps_object* printer = dict_lookup(systemdict, sys::dollarprinterdict);
  if (!procedure.executable() || !printer || !printer->is(PsType::dict)) {
    return kNoStandardProcedure;
  }
  const ps_object* known = dict_lookup(*printer, sys::switchcieprocs);
  if (!known || !known->is(PsType::dict)) return kNoStandardProcedure;
  int number = kNoStandardProcedure;
  dict_each(*known, [&](const ps_object& key, const ps_object& value) {
    if (!procedures_alike(value, procedure, kDeepest)) return true;
    // The cast turns negative keys into large ones, so one comparison keeps the number within
    // kFunctions. A match under an unusable key still ends the search, with no number found.
    bool valid = key.is(PsType::integer) && uint32_t(key.integer) < std::size(kFunctions);
    if (valid) number = key.integer;
    return false;
  });
  return number;
}

cie_function cie_builtin_function(int number) {
  return number == kNoStandardProcedure ? nullptr : kFunctions[number];
}

}  // namespace rip
