#include "tests/interp/fixture.h"

#include "core/graphics/gstate.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/object_text.h"
#include "core/interp/operators.h"
#include "core/interp/permanent_dictionaries.h"
#include "core/interp/run.h"
#include "core/interp/vm.h"
#include "memory/mm.h"

namespace rip {
namespace {

// errordict's handlers stop, so that run() sees the command on the stack and the error's name here.
void define_error_handlers() {
  ps_object errors;
  ASSERT_TRUE(dict_create(64, errors));
  for (int name = sys::dictfull; name <= sys::tdlterror; ++name) {
    ASSERT_TRUE(dict_insert_name(errors, name, ps_operator(sys::stop)));
  }
  ps_object details, params;
  ASSERT_TRUE(dict_create(8, details) && dict_create(8, params));
  ASSERT_TRUE(dict_insert_name(details, sys::ErrorParams, params));
  ASSERT_TRUE(dict_insert_name(systemdict, sys::errordict, errors));
  ASSERT_TRUE(dict_insert_name(systemdict, sys::dollarerror, details));
}

void define_operators() {
  for (int number = 0; number < kOperatorCount; ++number) {
    if (!operator_table[number].function) continue;
    ASSERT_TRUE(dict_insert_name(systemdict, number, ps_operator(number)));
  }
}

void append_elements(std::string& text, const ps_object& array) {
  for (int i = 0; i < array.length; ++i) text += (i ? " " : "") + written(array.array[i]);
}

}  // namespace

InterpreterTest::InterpreterTest() {
  EXPECT_TRUE(mm_init({size_t{256} << 20, size_t{128} << 20, 0, false}));
  vm_context_init();
  EXPECT_TRUE(stacks_init());
  EXPECT_TRUE(gstate_stack_init());
  name_table_init();
  system_names_register();
  EXPECT_TRUE(permanent_dictionaries_init());
  define_operators();
  define_error_handlers();
  dictstack_pop();  // the systemdict on top
}

InterpreterTest::~InterpreterTest() {
  stacks_shutdown();
  mm_shutdown();
}

std::string written(const ps_object& object) {
  std::string text, scratch;
  switch (object.type()) {
    case PsType::name:
      return (object.executable() ? "" : "/") + std::string(object.name->text());
    case PsType::string:
      return "(" + std::string(*object_to_text(object, scratch)) + ")";
    case PsType::array:
    case PsType::packed_array:
      text = object.executable() ? "{" : "[";
      append_elements(text, object);
      return text + (object.executable() ? "}" : "]");
    case PsType::operator_:
      return "--" + std::string(object.op->name->text()) + "--";
    case PsType::mark:
      return "-mark-";
    case PsType::null:
      return "null";
    case PsType::dict:
      return "-dict-";
    case PsType::save:
      return "-save-";
    default:
      break;
  }
  auto simple = object_to_text(object, scratch);
  return simple ? std::string(*simple) : "-" + std::to_string(object.tag) + "-";
}

std::string InterpreterTest::run_and_keep(std::string_view program) {
  ps_object source;
  EXPECT_TRUE(make_string(program.data(), program.size(), source));
  source.set_executable(true);
  EXPECT_TRUE(push_operand(source));
  EXPECT_TRUE(execute_object(ps_operator(sys::stopped), true));
  std::string text;
  bool stopped = operand_count() && operand(0).is(PsType::boolean) && operand(0).integer;
  if (operand_count()) pop_operands(1);
  if (stopped) {
    text = std::string(last_error_name()) + ": ";
    if (operand_count()) {
      text += written(operand(0));
      pop_operands(1);
    }
    text += operand_count() ? " | " : "";
  }
  for (int i = operand_count(); i-- > 0;) text += written(operand(i)) + (i ? " " : "");
  return text;
}

std::string InterpreterTest::run(std::string_view program) {
  std::string text = run_and_keep(program);
  pop_operands(operand_count());
  return text;
}

}  // namespace rip
