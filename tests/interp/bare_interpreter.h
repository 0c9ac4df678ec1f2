// The interpreter without boot files, pages or devices: memory, stacks, permanent dictionaries, and
// every operator under its name. For tests and measurements.
#pragma once

#include <string_view>

#include "core/dl/display_list.h"
#include "core/graphics/gstate.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/low_memory.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/operators/idioms.h"
#include "core/interp/permanent_dictionaries.h"
#include "core/interp/run.h"
#include "core/interp/shadow.h"
#include "memory/mm.h"

namespace rip {

// errordict's handlers stop, which leaves the command on the stack and the name in last_error_name.
inline bool define_plain_error_handlers() {
  ps_object errors, details, params;
  if (!dict_create(64, errors) || !dict_create(8, details) || !dict_create(8, params)) return false;
  for (int name = sys::dictfull; name <= sys::tdlterror; ++name) {
    if (!dict_insert_name(errors, name, ps_operator(sys::stop))) return false;
  }
  return dict_insert_name(details, sys::ErrorParams, params) &&
         dict_insert_name(systemdict, sys::errordict, errors) &&
         dict_insert_name(systemdict, sys::dollarerror, details);
}

inline bool start_bare_interpreter(size_t memory = size_t{128} << 20) {
  if (!mm_init({2 * memory, memory, 0, false})) return false;
  low_memory_init();
  vm_context_init();
  if (!stacks_init() || !gstate_stack_init()) return false;
  name_table_init();
  idioms_init();
  shadows_init();
  system_names_register();
  if (!permanent_dictionaries_init()) return false;
  for (int number = 0; number < sys::kCount; ++number) {
    if (!operator_table[number].function) continue;
    if (!dict_insert_name(systemdict, number, ps_operator(number))) return false;
  }
  if (!define_plain_error_handlers()) return false;
  dictstack_pop();  // the second systemdict
  return true;
}

inline void stop_bare_interpreter() {
  dl_page = {};  // the next interpreter may have no page
  stacks_shutdown();
  mm_shutdown();
}

// With the save object on the operand stack. A text can't do it that is newer than the save.
inline bool restore_from_stack() {
  RestoresPass pass;
  return execute_object(ps_operator(sys::restore), true);
}

// Runs the text under `stopped`; false when it failed, with what `stopped` pushed taken off.
inline bool run_text(std::string_view program) {
  ps_object source;
  if (!make_string(program.data(), program.size(), source)) return false;
  source.set_executable(true);
  RestoresPass pass;  // to what earlier texts have saved
  if (!push_operand(source) || !execute_object(ps_operator(sys::stopped), true)) return false;
  bool stopped = operand_count() && operand(0).is(PsType::boolean) && operand(0).integer;
  if (operand_count()) pop_operands(1);
  return !stopped;
}

}  // namespace rip
