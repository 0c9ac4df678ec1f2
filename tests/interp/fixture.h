// Runs PostScript on the bare interpreter: memory, stacks, permanent dictionaries and every
// operator under its name, without boot files, pages or devices. Errors end the run and are
// reported by name.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "core/interp/stack.h"

namespace rip {

class InterpreterTest : public testing::Test {
 protected:
  InterpreterTest();
  ~InterpreterTest() override;

  // What the operand stack holds afterwards, from the bottom, as the language writes it: "1 2.5 /a
  // (text) [1 2] {exec} -mark-". After an error that no `stopped` has caught, its name and the
  // offending command come first: "undefined: foo | 1 2". The stack is empty afterwards.
  std::string run(std::string_view program);

  // The same without clearing the stack, for tests that look at the objects themselves.
  std::string run_and_keep(std::string_view program);
};

std::string written(const ps_object& object);

}  // namespace rip
