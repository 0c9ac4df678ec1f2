// Running a job's procedures for colours.
#include "core/colour/color_procedure.h"

#include <algorithm>
#include <bit>

#include "core/graphics/protected_call.h"
#include "core/interp/access.h"
#include "core/interp/elements.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

int procedures_running;  // one within the other

}  // namespace

bool color_procedure_is_running() {
  return procedures_running > 0;
}

bool color_procedure_check(const ps_object& procedure) {
  if (!procedure.is_array() || !procedure.executable()) return raise_error(PsError::typecheck);
  return may_run(procedure) || raise_error(PsError::invalidaccess);
}

bool color_procedure::set(const ps_object& procedure, int inputs, int outputs,
                          std::span<const ps_object> arrays) {
  if (!color_procedure_check(procedure)) return false;
  procedure_ = procedure;
  inputs_ = inputs;
  outputs_ = outputs;
  arrays_ = arrays;
  // No result is looked at here: `apply` asks whether the program was compiled and otherwise
  // interprets.
  program_.compile(procedure, arrays, inputs, outputs);
  return true;
}

bool color_procedure::push_arrays() const {
  for (size_t i = 0; i < arrays_.size(); ++i) {
    ps_object& copy = array_copies_[i];
    const uint8_t tag = ps_tag(PsType::array, kReadOnly);
    // A copy is made once and serves later calls too. It is read-only, so the procedure can't
    // change the numbers for the next colour.
    if (!copy.is_array() && !array_of(arrays_[i].array, arrays_[i].length, tag, copy)) return false;
    if (!push_operand(copy)) return false;
  }
  return true;
}

bool color_procedure::interpret(const float* in, float* out) const {
  constexpr int kDeepest = 16;  // it may ask for a colour, and so run itself
  if (procedures_running >= kDeepest) return raise_error(PsError::limitcheck);
  // What lies below belongs to the program that is running; only what is above this mark is
  // counted as input or cleared away.
  const int before = operand_count();
  bool done = push_arrays();
  for (int i = 0; done && i < inputs_; ++i) done = push_real(in[i]);
  // Raised around the call, so that the colour operators refuse while the procedure runs.
  ++procedures_running;
  done = done && call_protected(procedure_, operand_count() - before, outputs_) &&
         get_float_operands({out, size_t(outputs_)});
  --procedures_running;
  // Clears the results, or after an error whatever is left of inputs and arrays.
  if (operand_count() > before) pop_operands(operand_count() - before);
  return done;
}

bool color_procedure::apply(const float* in, int in_stride, float* out, int out_stride,
                            int count) const {
  constexpr int kLanes = numeric_program::kLanes;
  for (; count > 0; count -= kLanes, in += kLanes * in_stride, out += kLanes * out_stride) {
    int now = std::min(count, kLanes);
    // A set bit is a colour that the interpreter still has to do. Without a compiled program that
    // is all of them: with 32 lanes, 5 colours shift by 27 and leave 0x1f.
    uint32_t left = program_.compiled() ? program_.run(in, in_stride, out, out_stride, now)
                                        : ~0u >> (kLanes - now);
    // Each turn clears the lowest bit that is set, so the colours are done in ascending order.
    for (; left; left &= left - 1) {
      int i = std::countr_zero(left);
      if (!interpret(in + i * in_stride, out + i * out_stride)) return false;
    }
    if (count == now) break;  // before the pointers leave the colours
  }
  return true;
}

}  // namespace rip
