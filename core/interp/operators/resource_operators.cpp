// The resource operators: procedures of internaldict, which fail as operators do.
#include "core/interp/dictionary_stack.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/shadow.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Set by the procedures when a stop comes from the job's procedure or from a resource's file.
ps_object* foreign_stop() {
  return dict_lookup(internaldict, "foreignstop");
}

// What the operator is to raise in its own name; `none` when the stop just goes on.
PsError own_error() {
  const ps_object* is_new = recorded_error("newerror");
  const ps_object* name = recorded_error("errorname");
  if (!is_new || !is_new->is(PsType::boolean) || !is_new->integer || !name) return PsError::none;
  PsError error = error_named(*name);
  bool from_outside = error == PsError::interrupt || error == PsError::timeout;
  return from_outside ? PsError::none : error;
}

class ResourceCall {
 public:
  explicit ResourceCall(int operands)
      : operands_(operands),
        below_(operand_count() - operands),
        dictionaries_(dictionary_stack.count()),
        global_(vm->global) {}
  ~ResourceCall() { pop_objects(held_, temporary_stack); }
  ResourceCall(const ResourceCall&) = delete;
  ResourceCall& operator=(const ResourceCall&) = delete;

  // `calls_job`: the job's own procedure runs, and what that leaves behind when it stops is its
  // own.
  bool run(const ps_object& procedure, bool calls_job) {
    for (; held_ < operands_; ++held_) {
      if (!push_object(operand(held_), temporary_stack)) return false;
    }
    if (ps_object* flag = foreign_stop()) flag->integer = false;
    bool stopped = false;
    if (!run_stopped(procedure, stopped)) return false;
    if (!stopped) return true;
    const ps_object* flag = foreign_stop();
    bool foreign = flag && flag->integer;
    if (!(foreign && calls_job) && !put_back()) return false;
    PsError error = foreign ? PsError::none : own_error();
    if (error == PsError::none) return push_execution(built_in_operator(sys::stop));
    recorded_error("newerror")->integer = false;  // the handler may decide that it is none
    return raise_error(error);
  }

 private:
  bool put_back() {
    clear_stacks_to(below_, dictionaries_);
    set_vm_mode(global_);
    for (int i = 0; i < operands_; ++i) {
      if (!push_operand(*stack_index(i, temporary_stack))) return false;
    }
    return true;
  }

  int operands_;
  int below_;
  int dictionaries_;
  bool global_;
  int held_ = 0;
};

bool run_resource_procedure(int system_name, int operands) {
  if (!has_operands(operands)) return raise_error(PsError::stackunderflow);
  const ps_object* procedure = dict_lookup(internaldict, system_name);
  if (!procedure) return raise_error(PsError::undefined);
  return ResourceCall(operands).run(*procedure, system_name == sys::resourceforall);
}

}  // namespace

namespace op {

bool findresource() {
  return run_resource_procedure(sys::findresource, 2);
}
bool defineresource() {
  return run_resource_procedure(sys::defineresource, 3);
}
bool undefineresource() {
  return run_resource_procedure(sys::undefineresource, 2);
}
bool resourcestatus() {
  return run_resource_procedure(sys::resourcestatus, 2);
}
bool resourceforall() {
  return run_resource_procedure(sys::resourceforall, 4);
}
bool definefont() {
  return run_resource_procedure(sys::definefont, 2);
}

}  // namespace op
}  // namespace rip
