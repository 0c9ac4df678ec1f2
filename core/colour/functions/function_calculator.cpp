// Functions that are a procedure, kept as text in a stream.
#include "core/colour/functions/function_types.h"
#include "core/devices/files/file_record.h"
#include "core/graphics/protected_call.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/interp/syntax/scanner.h"

namespace rip {
namespace {

// Evaluates a function by running its procedure on the interpreter's operand stack. read scans the
// text once and keeps the procedure; evaluate then pushes the clipped inputs, runs it under
// protection and takes the results off again. The stack is shared with the running job, so results
// are counted against its height before the call.
class Calculator : public ps_function {
 public:
  bool evaluate(const double* in, double* out, Side) override {
    int before = operand_count();
    for (int i = 0; i < inputs; ++i) {
      if (!push_real(clip(in[i], domain()[i]))) return false;
    }
    if (!call_protected(procedure_, inputs, 0)) return false;
    // The procedure must use up its inputs and leave exactly the outputs: with 5 operands before
    // and 3 outputs, 8 must be there afterwards.
    if (operand_count() - before != outputs) return raise_error(PsError::rangecheck);
    if (!get_number_operands({out, static_cast<size_t>(outputs)})) return false;
    pop_operands(outputs);
    clip_outputs(out);
    return true;
  }

  // Leaves found untouched, so the function counts as smooth.
  bool find_break(int, Interval, FunctionBreak&) override { return true; }

 private:
  bool read(const FunctionSource& source) override {
    static constexpr DictKey kKeys[] = {{sys::DataSource, {PsType::file}, kRequired}};
    const ps_object* value[1] = {&source.stream};
    // The text doesn't tell how many results there will be, so Range is needed.
    if (outputs == 0) return raise_error(PsError::typecheck);
    if (source.stream.is(PsType::null) && !dictmatch(source.dict, kKeys, value)) return false;
    const ps_object text = *value[0];
    file_record* file;
    if (!rewind_source(text, file)) return false;
    // One procedure and nothing else: the data has no business running anything.
    Scanned scanned = scan_token(file, false);
    if (scanned == Scanned::failed) return false;
    if (scanned != Scanned::token) return raise_error(PsError::stackunderflow);
    procedure_ = operand(0);
    // Popped before it is checked, so that a wrong object doesn't stay on the stack.
    pop_operands(1);
    if (!procedure_.is_array() || !procedure_.executable()) return raise_error(PsError::typecheck);
    return rewind_source(text, file);
  }

  ps_object procedure_ = ps_null();
};

}  // namespace

function_ptr calculator_function_create() {
  return function_ptr(new Calculator);
}

}  // namespace rip
