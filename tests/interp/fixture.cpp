/*
 * Gives each test its own bare interpreter and turns what a program leaves into one line of text
 * to compare. run_and_keep() executes the text, puts the error and its command first if it failed,
 * and appends the operands through written(), which calls itself for the elements of arrays. run()
 * then also empties the operand stack, while definitions stay for the next program of the test.
 */
#include "tests/interp/fixture.h"

#include "core/interp/errors.h"
#include "core/interp/syntax/object_text.h"
#include "tests/interp/bare_interpreter.h"

namespace rip {
namespace {

// Nesting is followed without limit, so the array mustn't contain itself.
void append_elements(std::string& text, const ps_object& array) {
  for (int i = 0; i < array.length; ++i) text += (i ? " " : "") + written(array.array[i]);
}

}  // namespace

InterpreterTest::InterpreterTest() {
  EXPECT_TRUE(start_bare_interpreter());
}
InterpreterTest::~InterpreterTest() {
  stop_bare_interpreter();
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
  // A type without a text form shows its tag number, so a comparison still has something to print.
  return simple ? std::string(*simple) : "-" + std::to_string(object.tag) + "-";
}

std::string InterpreterTest::run_and_keep(std::string_view program) {
  std::string text;
  if (!run_text(program)) {
    text = std::string(last_error_name()) + ": ";
    // The error handlers leave the command on top. It is taken off here so that it stands before
    // the bar, as in "typecheck: --put-- | -dict- null 1".
    if (operand_count()) {
      text += written(operand(0));
      pop_operands(1);
    }
    text += operand_count() ? " | " : "";
  }
  // operand(0) is the top, so counting down writes the stack from the bottom up.
  for (int i = operand_count(); i-- > 0;) text += written(operand(i)) + (i ? " " : "");
  return text;
}

std::string InterpreterTest::run(std::string_view program) {
  std::string text = run_and_keep(program);
  pop_operands(operand_count());
  return text;
}

}  // namespace rip
