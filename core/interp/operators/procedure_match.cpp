// Comparing two procedures element by element.
#include "core/interp/operators/procedure_match.h"

#include <cmath>

#include "core/interp/dict.h"
#include "core/interp/number.h"
#include "core/interp/stack.h"

namespace rip {

namespace {

// Counts nested arrays and looked-up names alike, so a name that leads back to itself ends as a
// mismatch.
constexpr int kDeepestMatch = 16;
constexpr int kMostVariables = 3;

// The job's names go through the dictionary stack as it stands during the comparison, the known
// procedure's only through `definitions`.
const ps_object* defined_for_job(const ps_object& name) {
  for (int i = 0; i < dictionary_stack.count(); ++i) {
    if (const ps_object* value = dict_lookup(*stack_index(i, dictionary_stack), name)) return value;
  }
  return nullptr;
}

class Matcher {
 public:
  Matcher(const ps_object& definitions, ps_object& captured)
      : definitions_(definitions), captured_(captured) {}

  // Both objects are copies, because a defined name is replaced by its value and the comparison
  // starts again one level deeper.
  bool match(ps_object job, ps_object known, int depth) {
    for (; depth <= kDeepestMatch; ++depth) {
      if (job.is_number()) {
        // Allows for rounding: 0.3 and 0.300001 are the same. A number in the job never matches a
        // name in the known procedure.
        return known.is_number() && std::abs(number_value(job) - number_value(known)) < 1e-5;
      }
      // Comes before the job's names are looked up, so a free name is tied to what the job has
      // written there, not to its value.
      if (known.is(PsType::name)) {
        const ps_object* value = known.executable() ? dict_lookup(definitions_, known) : nullptr;
        if (!value) return match_variable(job, known);
        known = *value;
        continue;
      }
      if (!job.is(PsType::name)) return match_value(job, known, depth);
      const ps_object* value = job.executable() ? defined_for_job(job) : nullptr;
      if (!value) return false;
      job = *value;
    }
    return false;
  }

 private:
  bool match_value(const ps_object& job, const ps_object& known, int depth) {
    // Keeps an executable {...} from matching a literal [...].
    if (job.executable() != known.executable()) return false;
    if (job.is(PsType::operator_)) return known.is(PsType::operator_) && job.op == known.op;
    if (job.is(PsType::string)) return known.is(PsType::string) && match_string(job, known);
    if (!job.is_array() || !known.is_array() || job.length != known.length) return false;
    for (int i = 0; i < job.length; ++i) {
      if (!match(job.array[i], known.array[i], depth + 1)) return false;
    }
    return true;
  }

  bool match_string(const ps_object& job, const ps_object& known) {
    if (known.length) return true;
    // The first string sets the length for the rest: after one of 256 bytes, another of 255 is a
    // mismatch.
    if (captured_.is(PsType::null)) captured_ = job;
    return captured_.length == job.length;
  }

  // A name stands for one value, and a value has one name.
  bool match_variable(const ps_object& job, const ps_object& known) {
    for (int i = 0; i < count_; ++i) {
      bool same_name = variables_[i].known == known.bits,
           same_value = variables_[i].job == job.bits;
      // Fails when only one side is known: with a tied to x, neither a against y nor b against x
      // will do.
      if (same_name || same_value) return same_name && same_value;
    }
    if (count_ == kMostVariables) return false;
    variables_[count_++] = {known.bits, job.bits};
    return true;
  }

  struct Variable {
    uint64_t known;
    uint64_t job;
  };

  const ps_object& definitions_;
  ps_object& captured_;
  Variable variables_[kMostVariables];
  int count_ = 0;
};

}  // namespace

bool procedure_match(const ps_object& procedure, const ps_object& known,
                     const ps_object& definitions, ps_object& captured) {
  // Null tells match_string that no string has been taken yet, so this has to come before the
  // comparison.
  captured = ps_null();
  return Matcher(definitions, captured).match(procedure, known, 0);
}

}  // namespace rip
